"""Reads a GLSL shader into a tree with the types of its expressions and the variables that each name stands for.

It is for shaders that are known to be right. What it doesn't know raises a NotRead.
"""
import re

TOKEN = re.compile(r'''(?:\s+|//[^\n]*|/\*.*?\*/)|((?:\d+\.\d*|\.\d+)(?:[eE][-+]?\d+)?[fF]?|\d+[eE][-+]?\d+[fF]?
  |0[xX][0-9a-fA-F]+[uU]?|\d+[uU]?|[A-Za-z_]\w*|<<=|>>=|\+\+|--|<<|>>|[<>=!]=|&&|\|\||\^\^|[-+*/%&|^]=|.)''', re.S | re.X)
NAME = re.compile(r'[A-Za-z_]\w*')

VECTORS = {'float': 'vec', 'int': 'ivec', 'uint': 'uvec', 'bool': 'bvec'}
BASES = {prefix: base for base, prefix in VECTORS.items()}
TYPES = {'void', *VECTORS, *(f'{v}{n}' for v in BASES for n in (2, 3, 4)), *(f'mat{n}' for n in (2, 3, 4)),
         *(f'mat{c}x{r}' for c in (2, 3, 4) for r in (2, 3, 4))}
OPAQUE = re.compile(r'[iu]?(sampler|image)[23CB]\w*|atomic_uint')
QUALIFIERS = set('''const in out inout uniform buffer shared attribute varying flat smooth noperspective centroid sample patch
  invariant precise highp mediump lowp coherent volatile restrict readonly writeonly'''.split())
PRECISIONS = 'highp', 'mediump', 'lowp'

LEVELS = [['||'], ['^^'], ['&&'], ['|'], ['^'], ['&'], ['==', '!='], ['<', '>', '<=', '>='], ['<<', '>>'], ['+', '-'],
          ['*', '/', '%']]
BINARY = {sign: level for level, signs in enumerate(LEVELS) for sign in signs}
ASSIGNMENTS = {'=', '+=', '-=', '*=', '/=', '%=', '&=', '|=', '^=', '<<=', '>>='}

GL_VARIABLES = {'gl_FragCoord': 'vec4', 'gl_Position': 'vec4', 'gl_PointSize': 'float', 'gl_VertexID': 'int',
                'gl_InstanceID': 'int', 'gl_FragColor': 'vec4', 'gl_FragDepth': 'float', 'gl_LocalInvocationIndex': 'uint',
                'gl_GlobalInvocationID': 'uvec3', 'gl_LocalInvocationID': 'uvec3', 'gl_WorkGroupID': 'uvec3',
                'gl_FrontFacing': 'bool', 'gl_PointCoord': 'vec2', 'gl_TessCoord': 'vec3', 'gl_InvocationID': 'int',
                'gl_PrimitiveID': 'int', 'gl_FragData': 'vec4[4]'}

# Functions that look at the neighbours, or that all invocations must reach together.
TOGETHER = re.compile(r'dFd\w+|fwidth\w*|barrier|memoryBarrier\w*|groupMemoryBarrier|texture(Proj)?(Offset)?|texture(2D|Cube|3D)\w*')
EFFECTS = re.compile(r'atomic\w*|image(Store|Atomic\w*)|Emit\w*|End\w*|.*[bB]arrier\w*')
# Functions that take variables, constants or opaque things at some places, so that these must stay what they are.
BOUND = re.compile(r'interpolateAt\w+|atomic\w*|image\w+|textureGather\w*|tex\w*Offset\w*|frexp|modf|uaddCarry|usubBorrow|.mulExtended')


class NotRead(Exception):
    pass


class Variable:
    def __init__(self, name, type_, qualifiers, role, statement=None):
        self.name, self.type, self.qualifiers, self.role, self.statement = name, type_, qualifiers, role, statement
        self.precision = next((q for q in qualifiers if q in PRECISIONS), '')


class Node:
    """Tokens from `first` up to `last`. A statement also knows the variables that can be seen at its beginning."""

    def __init__(self, kind, first, parts=(), type_=None, value=None):
        self.kind, self.first, self.last, self.parts, self.type, self.value = kind, first, None, list(parts), type_, value
        self.is_fixed = False  # it is written to, or must stay a constant

    def walk(self):
        yield self
        for part in self.parts:
            yield from part.walk()


class Function:
    def __init__(self, name, type_, parameters, first):
        self.name, self.type, self.parameters, self.first, self.body = name, type_, parameters, first, None


def split(type_):
    """'vec3' is ('float', 3); a matrix, a structure or an array isn't anything."""
    if type_ in VECTORS:
        return type_, 1
    if type_ and type_[:-1] in BASES:
        return BASES[type_[:-1]], int(type_[-1])
    return None, 0


def vector(base, size):
    return base if size == 1 else f'{VECTORS[base]}{size}'


def matrix(type_):
    """Columns and rows."""
    found = re.fullmatch(r'mat(\d)(?:x(\d))?', type_ or '')
    return (int(found[1]), int(found[2] or found[1])) if found else None


def element(type_):
    """What an index gives."""
    if type_ and '[' in type_:
        at = type_.index('[')
        return type_[:at] + type_[type_.index(']') + 1:]
    if matrix(type_):
        return f'vec{matrix(type_)[1]}'
    base, size = split(type_)
    return base if size > 1 else None


def expand(text):
    """Replaces macros. Returns the directives that stay, and tokens."""
    directives, tokens, macros = [], [], {}
    for line in re.sub(r'/\*.*?\*/', ' ', re.sub(r'//[^\n]*', '', text.replace('\\\n', ' ')), flags=re.S).split('\n'):
        line = line.strip()
        if not line.startswith('#'):
            tokens += substitute([m[1] for m in TOKEN.finditer(line) if m[1]], macros)
            continue
        found = re.fullmatch(r'#\s*(\w+)\s*(.*)', line)
        if found and found[1] in ('version', 'extension', 'pragma'):
            directives.append(line)
            continue
        found = re.fullmatch(r'#\s*define\s+(\w+)(\([\w\s,]*\))?\s*(.*)', line)
        if not found:
            raise NotRead(line)
        parameters = re.findall(r'\w+', found[2]) if found[2] else None
        macros[found[1]] = parameters, [m[1] for m in TOKEN.finditer(found[3]) if m[1]]
    return directives, tokens


def substitute(tokens, macros, depth=0):
    if not macros or depth > 20:
        return tokens
    result, i = [], 0
    while i < len(tokens):
        parameters, body = macros.get(tokens[i], (None, None))
        i += 1
        if body is None:
            result.append(tokens[i - 1])
            continue
        if parameters is not None:
            arguments, nesting, i = [[]], 1, i + 1
            while nesting:
                nesting += {'(': 1, ')': -1}.get(tokens[i], 0)
                if tokens[i] == ',' and nesting == 1:
                    arguments.append([])
                elif nesting:
                    arguments[-1].append(tokens[i])
                i += 1
            chosen = dict(zip(parameters, arguments))
            body = [word for token in body for word in chosen.get(token, [token])]
        result += substitute(body, macros, depth + 1)
    return result


class Tree:
    def __init__(self, text, stage):
        self.stage = stage
        self.directives, self.tokens = expand(text)
        version = re.search(r'#\s*version\s+(\d+)', text)
        self.version = int(version[1]) if version else 100
        self.tokens.append('')
        self.at = 0
        self.structures, self.functions, self.globals = {}, {}, {}
        self.scopes, self.function = [self.globals], None
        self.bodies, self.statements, self.expressions, self.uses = [], [], [], []
        self.local_types = set()
        self.members = {}  # of blocks without a name: the block's name, for a uniform's value
        self.top = []  # each global declaration: kind, first token, last token, more
        while self.tokens[self.at]:
            first = self.at
            what = self.read_global()
            self.top.append((what[0], first, self.at, what[1]))
        self.find_behaviour()

    # Tokens

    def next(self):
        self.at += 1
        return self.tokens[self.at - 1]

    def accept(self, token):
        if self.tokens[self.at] == token:
            self.at += 1
            return True
        return False

    def expect(self, token):
        if not self.accept(token):
            raise NotRead(f'{" ".join(self.tokens[max(self.at - 8, 0):self.at + 4])}: {token} expected')

    def text(self, node):
        return ' '.join(self.tokens[node.first:node.last])

    # Declarations

    def is_type(self, token):
        return token in TYPES or token in self.structures or bool(OPAQUE.fullmatch(token))

    def read_qualifiers(self):
        qualifiers = []
        while True:
            if self.accept('layout'):
                start = self.at
                self.skip_brackets('(', ')')
                qualifiers.append('layout' + ''.join(self.tokens[start:self.at]))
            elif self.tokens[self.at] in QUALIFIERS:
                qualifiers.append(self.next())
            else:
                return qualifiers

    def skip_brackets(self, left, right):
        self.expect(left)
        nesting = 1
        while nesting:
            token = self.next()
            if not token:
                raise NotRead('an open bracket')
            nesting += (token == left) - (token == right)

    def read_sizes(self):
        sizes = ''
        while self.accept('['):
            start = self.at
            if not self.accept(']'):
                self.fix(self.read_expression())
                self.expect(']')
            sizes += '[' + ''.join(self.tokens[start:self.at])
        return sizes

    def read_type(self):
        name = self.next()
        if name == 'struct':
            name = self.next() if NAME.fullmatch(self.tokens[self.at]) else f'unnamed at {self.at}'
            self.structures[name] = None
            self.structures[name] = self.read_members()
        elif not self.is_type(name):
            raise NotRead(f'{name} is no type')
        return name + self.read_sizes()

    def read_members(self):
        self.expect('{')
        members = {}
        while not self.accept('}'):
            self.read_qualifiers()
            type_ = self.read_type()
            while True:
                name = self.next()
                members[name] = self.add_sizes(type_)
                if self.accept(';'):
                    break
                self.expect(',')
        return members

    def add_sizes(self, type_):
        """`vec2[3] a[4]` is a vec2[4][3]."""
        sizes = self.read_sizes()
        base = type_.split('[')[0]
        return base + sizes + type_[len(base):]

    def read_global(self):
        if self.accept('precision'):
            self.at += 3
            return 'precision', None
        if self.accept(';'):
            return 'nothing', None
        qualifiers = self.read_qualifiers()
        if self.accept(';'):
            return 'default', None
        token = self.tokens[self.at]
        if not self.is_type(token) and token != 'struct':
            if self.tokens[self.at + 1] == '{':
                return 'block', self.read_block(qualifiers)
            while not self.accept(';'):  # `invariant gl_Position;`
                self.at += 1
            return 'again', None
        type_ = self.read_type()
        if self.tokens[self.at + 1] == '(':
            return 'function', self.read_function(type_)
        return 'variables', self.read_declarators(type_, qualifiers, 'global')

    def read_block(self, qualifiers):
        name, members = self.next(), self.read_members()
        if self.accept(';'):
            for member, type_ in members.items():
                self.globals[member] = Variable(member, type_, qualifiers, 'global')
                self.members[member] = name, members
            return members, None
        instance = self.next()
        self.structures[f'block {name}'] = members
        self.globals[instance] = Variable(instance, self.add_sizes(f'block {name}'), qualifiers, 'global')
        self.expect(';')
        return members, instance

    def read_declarators(self, type_, qualifiers, role, statement=None):
        """Up to the semicolon."""
        variables = []
        while not self.accept(';'):
            if variables:
                self.expect(',')
            name = self.next()
            if not NAME.fullmatch(name):
                raise NotRead(f'{name} is no name')
            token = self.at - 1
            variable = Variable(name, self.add_sizes(type_), qualifiers, role, statement)
            variable.token = token
            if self.accept('='):
                value = self.read_initializer()
                if 'const' in qualifiers or role == 'global':
                    self.fix(value)
                if statement:
                    statement.parts.append(value)
            self.scopes[-1][name] = variable
            variables.append(variable)
        return variables

    def read_initializer(self):
        if self.tokens[self.at] == '{':
            raise NotRead('a list in braces')
        return self.read_assignment()

    def read_function(self, type_):
        first, name = self.at, self.next()
        self.expect('(')
        parameters, scope = [], {}
        while not self.accept(')'):
            if parameters:
                self.expect(',')
            elif self.accept('void'):
                continue
            qualifiers = self.read_qualifiers()
            parameter_type, parameter = self.read_type(), ''
            if NAME.fullmatch(self.tokens[self.at]):
                parameter = self.next()
            variable = Variable(parameter, self.add_sizes(parameter_type), qualifiers, 'parameter')
            parameters.append(variable)
            scope[parameter] = variable
        function = Function(name, type_, parameters, first)
        self.functions.setdefault(name, []).append(function)
        if self.accept(';'):
            return function
        self.function, self.scopes = function, [self.globals, scope]
        function.body = self.read_statement(set())
        self.bodies.append(function)
        self.scopes = [self.globals]
        return function

    # Statements

    def read_statement(self, around):
        """`around`: 'loop' and 'switch' when this stands in one."""
        node = Node('expression', self.at)
        node.locals = {name: v for scope in self.scopes[1:] for name, v in scope.items()}
        node.function, node.around = self.function, around
        self.statements.append(node)
        token, word = self.tokens[self.at], self.tokens[self.at]
        if word == '{':
            node.kind = 'block'
            self.next()
            self.scopes.append({})
            while not self.accept('}'):
                node.parts.append(self.read_statement(around))
            self.scopes.pop()
        elif word == 'if':
            node.kind = 'if'
            self.next()
            self.read_condition(node)
            node.parts.append(self.read_scoped(around))
            if self.accept('else'):
                node.parts.append(self.read_scoped(around))
        elif word == 'while':
            node.kind = 'while'
            self.next()
            self.scopes.append({})
            self.read_condition(node)
            node.parts.append(self.read_scoped(around | {'loop'}))
            self.scopes.pop()
        elif word == 'do':
            node.kind = 'do'
            self.next()
            node.parts.append(self.read_scoped(around | {'loop'}))
            self.expect('while')
            self.read_condition(node)
            self.expect(';')
        elif word == 'for':
            self.read_for(node, around)
        elif word == 'switch':
            node.kind = 'switch'
            self.next()
            self.read_condition(node)
            node.parts.append(self.read_statement(around | {'switch'}))
        elif word in ('case', 'default'):
            node.kind = 'case'
            self.next()
            if word == 'case':
                node.parts.append(self.fix(self.read_expression()))
            self.expect(':')
        elif word in ('return', 'break', 'continue', 'discard'):
            node.kind = word
            self.next()
            if not self.accept(';'):
                node.parts.append(self.read_expression())
                self.expect(';')
        elif word == ';':
            node.kind = 'nothing'
            self.next()
        elif word == 'precision':
            raise NotRead('a precision inside a function')
        elif token in QUALIFIERS or token == 'struct' or (self.is_type(token) and self.is_declaration()):
            self.read_declaration(node)
        else:
            node.parts.append(self.read_expression())
            self.expect(';')
        node.last = self.at
        return node

    def is_declaration(self):
        at = self.at + 1
        while self.tokens[at] == '[':
            at = self.tokens.index(']', at) + 1
        return bool(NAME.fullmatch(self.tokens[at]))

    def read_declaration(self, node):
        node.kind = 'declaration'
        node.qualifiers = self.read_qualifiers()
        if self.tokens[self.at] == 'struct':
            node.kind = 'structure'
            self.local_types.add(self.tokens[self.at + 1])
        node.type = self.read_type()
        node.variables = self.read_declarators(node.type, node.qualifiers, 'local', node)

    def read_scoped(self, around):
        self.scopes.append({})
        node = self.read_statement(around)
        self.scopes.pop()
        return node

    def read_condition(self, node):
        self.expect('(')
        if self.tokens[self.at] in QUALIFIERS or (self.is_type(self.tokens[self.at]) and self.is_declaration()):
            raise NotRead('a declaration in a condition')
        node.parts.append(self.read_expression())
        self.expect(')')

    def read_for(self, node, around):
        """Parts: the beginning, the condition and the step, which may be nothing, and the body."""
        node.kind = 'for'
        self.next()
        self.expect('(')
        self.scopes.append({})
        node.parts.append(self.read_statement(around))
        self.statements.remove(node.parts[0])
        for end in ';', ')':
            part = Node('nothing', self.at) if self.tokens[self.at] == end else self.read_expression()
            part.last = self.at
            self.expect(end)
            node.parts.append(part)
        if self.version == 100:
            for part in node.parts:
                self.fix(part)
        node.parts.append(self.read_scoped(around | {'loop'}))
        self.scopes.pop()

    # Expressions

    def fix(self, node):
        for part in node.walk():
            part.is_fixed = True
        return node

    def write_to(self, node):
        """Marks what is written. Indices in it are read."""
        node.is_fixed = True
        if node.kind == 'name' and node.value:
            node.value.is_written = node.is_written = True
        if node.parts and node.kind in ('index', 'member', 'brackets'):
            self.write_to(node.parts[0])

    def end(self, node):
        node.last = self.at
        self.expressions.append(node)
        node.function = self.function
        return node

    def read_expression(self):
        node = self.read_assignment()
        while self.accept(','):
            node = Node('comma', node.first, [node, self.read_assignment()])
            node.type = node.parts[1].type
            self.end(node)
        return node

    def read_assignment(self):
        left = self.read_choice()
        if self.tokens[self.at] not in ASSIGNMENTS:
            return left
        sign = self.next()
        self.write_to(left)
        return self.end(Node('assignment', left.first, [left, self.read_assignment()], left.type, sign))

    def read_choice(self):
        test = self.read_binary(0)
        if not self.accept('?'):
            return test
        yes = self.read_expression()
        self.expect(':')
        no = self.read_assignment()
        return self.end(Node('choice', test.first, [test, yes, no], yes.type if yes.type == no.type else None))

    def read_binary(self, level):
        left = self.read_unary()
        while (sign := self.tokens[self.at]) in BINARY and BINARY[sign] >= level:
            self.next()
            right = self.read_binary(BINARY[sign] + 1)
            left = self.end(Node('binary', left.first, [left, right], self.combine(sign, left.type, right.type), sign))
        return left

    def combine(self, sign, left, right):
        if BINARY[sign] in (0, 1, 2, 6, 7):
            return 'bool'
        if sign in ('<<', '>>') or left == right:
            if sign == '*' and matrix(left):
                return left if matrix(left)[0] == matrix(left)[1] else None
            return left
        if not left or not right:
            return None
        if matrix(left) and matrix(right) and sign == '*':
            columns, rows = matrix(right)[0], matrix(left)[1]
            return f'mat{columns}' if columns == rows else f'mat{columns}x{rows}'
        for a, b, side in (left, right, 1), (right, left, 0):
            if matrix(a):
                return a if split(b)[1] == 1 else f'vec{matrix(a)[side]}' if sign == '*' else None
        (a, m), (b, n) = split(left), split(right)
        if not a or not b:
            return None
        return vector(a if a == b else 'float' if 'float' in (a, b) else 'uint', max(m, n))

    def read_unary(self):
        first, sign = self.at, self.tokens[self.at]
        if sign not in ('+', '-', '!', '~', '++', '--'):
            return self.read_postfix()
        self.next()
        node = self.read_unary()
        if sign in ('++', '--'):
            self.write_to(node)
        return self.end(Node('step' if sign in ('++', '--') else 'unary', first, [node], node.type, sign))

    def read_postfix(self):
        node = self.read_primary()
        first = node.first
        while True:
            if self.accept('['):
                index = self.read_expression()
                self.expect(']')
                self.check_index(node, index)
                node = self.end(Node('index', first, [node, index], element(node.type)))
            elif self.accept('.'):
                name = self.next()
                if self.accept('('):
                    self.expect(')')
                    node = self.end(Node('length', first, [self.fix(node)], 'int'))
                else:
                    node = self.end(Node('member', first, [node], self.find_member(node.type, name), name))
            elif self.tokens[self.at] in ('++', '--'):
                self.write_to(node)
                node = self.end(Node('step', first, [node], node.type, self.next()))
            else:
                return node

    def check_index(self, node, index):
        """Some indices have to be constant, or a certain variable."""
        root = node
        while root.parts:
            root = root.parts[0]
        variable = root.value if root.kind == 'name' else None
        type_ = node.type or ''
        if (self.version == 100 or OPAQUE.match(type_) or type_.startswith('block')
                or (variable and {'out', 'inout'} & set(variable.qualifiers) and self.stage in ('frag', 'tesc') and variable.role == 'global')
                or (root.kind == 'name' and self.tokens[root.first].startswith('gl_'))):
            self.fix(index)

    def find_member(self, type_, name):
        base, size = split(type_)
        if size > 1:
            return vector(base, len(name))
        members = self.structures.get(type_)
        return members.get(name) if members else None

    def read_primary(self):
        first, token = self.at, self.next()
        if token == '(':
            node = Node('brackets', first, [self.read_expression()])
            node.type = node.parts[0].type
            self.expect(')')
            return self.end(node)
        if token[0].isdigit() or token[0] == '.':
            is_float = re.search(r'[.eE]', token) and not token.lower().startswith('0x')
            type_ = 'float' if is_float else 'uint' if token[-1] in 'uU' else 'int'
            return self.end(Node('literal', first, type_=type_, value=token))
        if token in ('true', 'false'):
            return self.end(Node('literal', first, type_='bool', value=token))
        if self.is_type(token) and self.tokens[self.at] in '([':
            self.at = first
            type_ = self.read_type()
            node = Node('constructor', first, self.read_arguments(), type_)
            return self.end(node)
        if not NAME.fullmatch(token):
            raise NotRead(f'{" ".join(self.tokens[max(first - 8, 0):self.at])} is no expression')
        if self.tokens[self.at] == '(':
            return self.read_call(first, token)
        variable = next((scope[token] for scope in reversed(self.scopes) if token in scope), None)
        node = Node('name', first, type_=variable.type if variable else GL_VARIABLES.get(token), value=variable)
        node.is_written = False
        if variable:
            self.uses.append(node)
        if variable and OPAQUE.match(variable.type):
            node.is_fixed = True
        return self.end(node)

    def read_arguments(self):
        self.expect('(')
        arguments = []
        while not self.accept(')'):
            if arguments:
                self.expect(',')
            elif self.accept('void'):
                continue
            arguments.append(self.read_assignment())
        return arguments

    def read_call(self, first, name):
        arguments = self.read_arguments()
        node = Node('call', first, arguments, value=name)
        alike = [f for f in self.functions.get(name, []) if len(f.parameters) == len(arguments)]
        if alike:
            for i, argument in enumerate(arguments):
                if any(set(f.parameters[i].qualifiers) & {'out', 'inout'} for f in alike):
                    self.write_to(argument)
            exact = [f for f in alike if [p.type for p in f.parameters] == [a.type for a in arguments]]
            types = {f.type for f in exact or alike}
            node.type = types.pop() if len(types) == 1 else None
        else:
            if BOUND.fullmatch(name):
                for argument in arguments:
                    self.fix(argument)
                    for part in argument.walk():
                        if part.kind == 'name':
                            self.write_to(part)
            node.type = self.find_result(name, [a.type for a in arguments])
        return self.end(node)

    def find_result(self, name, types):
        """Of a built-in function."""
        if not types or None in types:
            return None
        base, size = max(map(split, types), key=lambda t: t[1])
        if sampler := re.fullmatch(r'([iu]?)sampler(\w+)', types[0]):
            if name.startswith(('textureSize', 'textureQuery')):
                return None
            return 'float' if 'Shadow' in sampler[2] and 'Gather' not in name else f'{sampler[1]}vec4'
        if name in ('length', 'distance', 'dot', 'determinant'):
            return 'float'
        if name in ('any', 'all'):
            return 'bool'
        if name == 'cross':
            return 'vec3'
        if name in ('lessThan', 'lessThanEqual', 'greaterThan', 'greaterThanEqual', 'equal', 'notEqual', 'isnan', 'isinf'):
            return vector('bool', size)
        if name in ('floatBitsToInt', 'bitCount', 'findLSB', 'findMSB'):
            return vector('int', size)
        if name == 'floatBitsToUint':
            return vector('uint', size)
        if name in ('intBitsToFloat', 'uintBitsToFloat'):
            return vector('float', size)
        if name in ('not', 'bitfieldExtract', 'bitfieldInsert', 'bitfieldReverse'):
            return vector(base, size) if size else None
        chooses = name == 'mix' and split(types[-1])[0] == 'bool'
        if chooses or name in ('abs', 'sign', 'min', 'max', 'clamp'):  # the others turn whole numbers into floats
            bases = {split(type_)[0] for type_ in types[:2 if chooses else None]}
            base = next((base for base in ('float', 'uint') if base in bases), base)
            return vector(base, size) if size else None
        if name in '''radians degrees sin cos tan asin acos atan sinh cosh tanh asinh acosh atanh pow exp log exp2 log2 sqrt
                inversesqrt floor trunc round roundEven ceil fract mod mix step smoothstep normalize faceforward reflect refract
                fma dFdx dFdy fwidth'''.split():
            return vector('float', size) if size else None
        return None

    # What functions and statements do

    def find_behaviour(self):
        """Which functions look at neighbours, write to what others see, or end the whole invocation."""
        # Functions with a prototype, which stand behind callers, and all that call them: they may do anything.
        self.declared = {name for name, functions in self.functions.items() if any(f.body is None for f in functions)}
        self.together, self.effects = set(), set()
        for function in self.bodies:  # others stand before their callers
            nodes = list(function.body.walk())
            if any(n.kind == 'call' and n.value in self.declared for n in nodes):
                self.declared.add(function.name)
            if any(self.is_together(n) for n in nodes):
                self.together.add(function.name)
            if any(self.has_effect(n) or n.kind == 'discard' for n in nodes):
                self.effects.add(function.name)
            if any('out' in q or 'inout' in q for q in (p.qualifiers for p in function.parameters)):
                self.effects.add(function.name)
        self.together |= self.declared
        self.effects |= self.declared

    def is_together(self, node):
        return node.kind == 'call' and (node.value in self.together or bool(TOGETHER.fullmatch(node.value)))

    def has_effect(self, node):
        """Other than on a function's own variables."""
        if node.kind == 'call':
            return node.value in self.effects or bool(EFFECTS.fullmatch(node.value))
        return node.kind == 'name' and node.is_written and (not node.value or node.value.role == 'global')

    def is_pure(self, node):
        return not any(n.kind in ('assignment', 'step') or self.has_effect(n) for n in node.walk())

    def jumps(self, node):
        """What leaves this statement: break, continue, return, discard."""
        inside = {jump for part in node.parts if hasattr(part, 'around') for jump in self.jumps(part)}
        if node.kind in ('return', 'break', 'continue', 'discard'):
            inside.add(node.kind)
        if node.kind in ('for', 'while', 'do'):
            inside -= {'break', 'continue'}
        if node.kind == 'switch':
            inside -= {'break'}
        return inside
