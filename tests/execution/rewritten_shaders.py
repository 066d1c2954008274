#!/usr/bin/env python3
"""Rewrites real shaders at random in ways that can't change what they compute, and runs them.

  rewritten_shaders.py 17                          prints the program of seed 17
  rewritten_shaders.py --run 1 200 [PROCESSES]     runs these seeds, with options of the driver by chance;
                                                   prints those that fail
  --from FOLDER                                    takes the shaders there, too

A rewrite changes one place. Up to thirty stand on top of each other: code moves into conditions, loops, functions and
arrays, values live in blocks of any layout, in buffers, in shared memory and between stages, uniforms hide constants, macros
stand for expressions, and code of other shaders stands where it never runs.

  ctest rewritten_shaders: --run 100 169
"""
import functools
import math
import os
import random
import re
import struct
import sys
import tempfile

import shader_files
import seeds
from glsl_tree import NotRead, OPAQUE, Tree, matrix, split, vector
from random_modules import CHIPS
from random_shaders import choose_options

HERE = os.path.dirname(os.path.realpath(__file__))
FOLDERS = [f'{HERE}/effects', f'{HERE}/frames', f'{HERE}/shaders', f'{HERE}/programs', f'{HERE}/../../examples']
MOST_TOKENS = 8000
MOST_COPIED = 200  # tokens of code that is written twice
MOST_COMPONENTS = 1 << 16  # that a variable can have
MOST_CARRIED = 64  # components of a value that is copied in each round of a loop

# Uniforms whose values the compiler doesn't know: their types, and their values as a test has them.
HIDDEN = {'m_one': ('highp float', 'f32 1'), 'm_zero': ('highp float', 'f32 0'), 'm_i0': ('highp int', 'i32 0'),
          'm_i1': ('highp int', 'i32 1'), 'm_i2': ('highp int', 'i32 2'), 'm_yes': ('bool', 'i32 1'),
          'm_no': ('bool', 'i32 0')}
TRUE = ['m_one > 0.5', 'm_yes', 'm_i1 == 1', 'm_i0 < m_i1', 'm_one == 1.0', '!m_no', 'm_i2 - m_i1 > m_i0', 'm_zero < m_one']
FALSE = ['m_one < 0.5', 'm_no', 'm_i1 != 1', 'm_i0 >= m_i1', 'm_zero != 0.0', '!m_yes', 'm_i2 < 0', 'm_zero > m_one']
# The same, but the compiler must think that invocations differ; and conditions in which they do.
OWN_TRUE = {'frag': ['gl_FragCoord.x > -1.0'], 'vert': ['gl_VertexID >= 0'], 'comp': ['gl_LocalInvocationIndex < 4096u']}
OWN_FALSE = {'frag': ['gl_FragCoord.y < -1.0'], 'vert': ['gl_VertexID < 0'], 'comp': ['gl_LocalInvocationIndex > 4096u']}
EITHER = {'frag': ['gl_FragCoord.x < 20.0', 'fract(gl_FragCoord.y * 0.5) < 0.5'], 'vert': ['(gl_VertexID & 1) == 0'],
          'comp': ['(gl_LocalInvocationIndex & 1u) == 0u', 'gl_LocalInvocationIndex < 3u']}


def numeric(type_):
    """highp, for types that have a precision."""
    base = type_.split('[')[0]
    return 'highp ' if matrix(base) or split(base)[0] in ('float', 'int', 'uint') else ''


# Shaders that depend on their lines or on options, those with a variable that has the name of its type, those that would
# copy long arrays again and again or hand on what nobody has written, those with textures that no options may bring to light,
# those with names that other versions don't allow, those that few chips can run, those whose bytes hang on the last bit of a
# division or of a sine, and those whose loops must do nothing but wait or count, would take a lock in a branch, or have far limits that the
# text must tell, since a uniform's aren't taken for far.
LEFT_OUT = re.compile(r'^\s*#\s*(if|undef|error|line)|__LINE__|constant_id|result profile|gl_ClipDistance|capture-apart|out of reach'
                      r'|have words for these names|is a free name|has had his turn|waits for the one behind it'
                      r'|atomic(CompSwap|Exchange)|\b(?P<type>[A-Za-z]\w*) (?P=type) =|\[\d{4,}\]|calcBlockInfo|goes on to the end'
                      r'|takes algebra|43758|stay in a loop that counts|the shader begins with those|neighbours in a loop that counts'
                      r'|dropped at several places of two loops|nobody can tell whether all have the same|neighbours still read the first level|a loop that has no end for it|share a location, and each|Two planes of bytes|local_size_x_id|GLAPIType=1|An array without a length'
                      r'|Rows of operators can be long|Elements that nobody has written|nothing stays in memory|a limit that nobody reaches|with all its bits|Floats that don.t count the rounds|Counters that (begin anywhere|have a way to go)', re.M)


def layout_text(tokens):
    return re.sub(r'(?<=[;{}]) ', '\n', ' '.join(tokens))


class Stage:
    """The text of one shader while it changes: directives, lines of its test, and tokens."""

    def __init__(self, path):
        self.extension = path.rsplit('.', 1)[1]
        with open(path) as file:
            text = file.read()
        self.test = [line for line in text.split('\n') if line.startswith('//')]
        if os.path.exists(f'{path}.test'):
            with open(f'{path}.test') as file:
                self.test += [line if line.startswith('//') else f'// {line}' for line in file.read().split('\n') if line]
        self.read(text)
        self.names, self.is_alone, self.vertices = 0, False, None
        self.normalize()

    def read(self, text):
        self.tree = Tree(text, self.extension)

    def write(self, tokens=None):
        body = layout_text(tokens or self.tree.tokens)
        return '\n'.join([*self.tree.directives[:1], *self.test, *self.tree.directives[1:], body]) + '\n'

    def edit(self, edits):
        """The tokens behind edits. Each: first token, last token, the text instead. An insertion has no tokens."""
        result, at = [], 0
        for first, last, text in sorted(edits, key=lambda e: (e[0], e[1])):
            result += [*self.tree.tokens[at:first], text]
            at = last
        return result + self.tree.tokens[at:]

    def apply(self, edits):
        self.read(self.write(self.edit(edits)))

    def normalize(self):
        """Braces around all bodies, and a declaration for each variable."""
        edits = []
        for node in self.tree.statements:
            if node.kind in ('if', 'for', 'while', 'do'):
                for body in node.parts:
                    if hasattr(body, 'around') and body.kind != 'block' and body is not (node.kind == 'for' and node.parts[0]):
                        edits += [(body.first, body.first, '{'), (body.last, body.last, '}')]
        self.apply(edits)
        edits = []
        for block in self.tree.statements:
            for node in block.parts if block.kind == 'block' else []:
                if node.kind == 'declaration' and len(node.variables) > 1:
                    head = ' '.join(self.tree.tokens[node.first:node.variables[0].token])
                    edits += [(v.token - 1, v.token, f'; {head}') for v in node.variables[1:]]
        self.apply(edits)

    def write_macros(self, rng):
        """The text with macros for some expressions, with lines that go on, comments and conditions."""
        tokens, macros, names = list(self.tree.tokens), [], 0
        nodes = [n for n in self.tree.expressions if n.function and n.kind != 'comma' and 1 <= n.last - n.first < 40]
        for node in rng.sample(nodes, min(len(nodes), rng.choice([1, 5, 20]))):
            if None in tokens[node.first:node.last] or any('#' in t or 'm_macro' in t for t in tokens[node.first:node.last]):
                continue
            names += 1
            name, inside = f'm_macro{names}', [p for p in node.parts if p.kind != 'comma' and p.last > p.first]
            used = rng.sample(inside, rng.randrange(len(inside) + 1)) if node.kind != 'brackets' else []
            text, arguments, at = [], [], node.first
            for i, part in enumerate(sorted(used, key=lambda n: n.first)):
                text += [*tokens[at:part.first], f'p{i}_']
                arguments.append(' '.join(tokens[part.first:part.last]))
                at = part.last
            text += tokens[at:node.last]
            head = f'{name}({", ".join(f"p{i}_" for i in range(len(arguments)))})' if arguments or rng.random() < .3 else name
            call = f'{name} ({rng.choice([" , ", ",", " /* ) */ , "]).join(arguments)})' if '(' in head else name
            space = rng.choice([' ', ' ', ' /* , */ ', ' \\\n ' if self.tree.version >= 300 else '\t'])
            macros.append(f'#define {head} {space.join(text)}')
            if rng.random() < .3:
                macros[-1] = f'#if !defined({name}) && (__VERSION__ >= 100 || m_nothing)\n{macros[-1]}\n#else\n#error no\n#endif'
            tokens[node.first:node.last] = [call] + [None] * (node.last - node.first - 1)
        body = layout_text([t for t in tokens if t is not None])
        return '\n'.join([*self.tree.directives[:1], *self.test, *self.tree.directives[1:], *macros, body]) + '\n'

    def new_name(self):
        self.names += 1
        return f'm_{self.extension}{self.names}'

    def hide(self, type_, value):
        """A new uniform with this value."""
        name = self.new_name()
        self.test.append(f'// uniform {name} {value}')
        self.apply([(0, 0, f'uniform {type_} {name};')])
        return name

    def declare_hidden(self):
        tokens = set(self.tree.tokens)
        new = [name for name in HIDDEN if name in tokens and name not in self.tree.globals]
        self.test += [f'// uniform {name} {HIDDEN[name][1]}' for name in new]
        if new:
            self.apply([(0, 0, ' '.join(f'uniform {HIDDEN[name][0]} {name};' for name in new))])


class Run:
    """Statements that follow one another in a block."""

    def __init__(self, tree, block, start, end):
        self.nodes, self.block = block.parts[start:end], block
        self.first, self.last = self.nodes[0].first, self.nodes[-1].last
        self.function, self.around, self.locals = block.function, self.nodes[0].around, self.nodes[0].locals
        self.text = ' '.join(tree.tokens[self.first:self.last])
        self.jumps = set().union(*map(tree.jumps, self.nodes))
        self.is_together = any(tree.is_together(n) for node in self.nodes for n in node.walk())
        self.is_end = block is block.function.body and end == len(block.parts)

    def uses(self, tree):
        return [u for u in tree.uses if self.first <= u.first < self.last]

    def outer(self, tree):
        """The function's own variables that come from outside."""
        inside = {v for node in self.nodes for n in node.walk() for v in getattr(n, 'variables', [])}
        return list(dict.fromkeys(u.value for u in self.uses(tree) if u.value.role != 'global' and u.value not in inside))


class Rewriter:
    def __init__(self, stage, rng, donors):
        self.stage, self.tree, self.random, self.donors = stage, stage.tree, rng, donors
        self.extension = stage.extension

    def chance(self, share):
        return self.random.random() < share

    # Choices

    def choose_run(self, accept=lambda run: True):
        """Statements whose variables nobody needs behind them."""
        blocks = [n for n in self.tree.statements if n.kind == 'block' and n.parts]
        for _ in range(12 if blocks else 0):
            block = self.random.choice(blocks)
            start = self.random.randrange(len(block.parts))
            end = min(start + self.random.choice([1, 1, 2, 3, 5, 100]), len(block.parts))
            if any(n.kind in ('case', 'structure') for n in block.parts[start:end]):
                continue
            run = Run(self.tree, block, start, end)
            new = {v for n in run.nodes if n.kind == 'declaration' for v in n.variables}
            if any(u.value in new and u.first >= run.last for u in self.tree.uses):
                continue
            if self.extension == 'tesc' and 'barrier' in run.text.split():
                continue
            if accept(run):
                return run
        return None

    def is_opaque(self, type_, tree=None):
        """A sampler, or a structure that has one."""
        members = (tree or self.tree).structures.get(type_.split('[')[0], {})
        return bool(OPAQUE.match(type_)) or any(self.is_opaque(member, tree) for member in members.values())

    def choose_expression(self, accept=lambda node: True):
        nodes = [n for n in self.tree.expressions if n.function and n.type not in (None, 'void') and not n.type.startswith('block')
                 and not self.is_opaque(n.type) and not n.is_fixed
                 and n.kind != 'comma' and accept(n)]
        return self.random.choice(nodes) if nodes else None

    def is_together(self, node):
        return any(self.tree.is_together(n) for n in node.walk())

    def true(self, is_together=True):
        return self.random.choice(TRUE + ([] if is_together or self.tree.version == 100 else OWN_TRUE.get(self.extension, []) * 4))

    def false(self, is_together=True):
        return self.random.choice(FALSE + ([] if is_together or self.tree.version == 100 else OWN_FALSE.get(self.extension, []) * 4))

    def either(self, is_together):
        """A condition that nobody knows. Invocations that count together keep their order."""
        own = [] if is_together or 'atomicAdd' in self.tree.tokens or self.tree.version == 100 else EITHER.get(self.extension, [])
        return self.random.choice(own or [*TRUE, *FALSE])

    def find_locals(self, node):
        """The variables that can be seen at an expression."""
        around = [s for s in self.tree.statements if s.first <= node.first and node.last <= s.last]
        return max(around, key=lambda s: s.first).locals if around else {}

    def write_other(self, node):
        """Another expression of this type, that isn't needed."""
        choices = [v.name for v in self.find_locals(node).values() if v.type == node.type]
        if self.tree.is_pure(node) and node.last - node.first < MOST_COPIED:
            tokens = self.tree.tokens[node.first:node.last]
            places = [i for i, t in enumerate(tokens) if t in '+-*<>' or re.fullmatch(r'\d+(\.\d*)?', t)]
            if places:
                at = self.random.choice(places)
                tokens[at] = {'+': '-', '-': '+', '*': '+', '<': '>', '>': '<'}.get(tokens[at], tokens[at].replace('1', '2'))
            if not any(p.kind in ('index', 'constructor') or matrix(p.type) or (p.kind == 'call' and p.value in self.tree.functions)
                       for p in node.walk()):
                choices += [' '.join(tokens)] * 2
        if split(node.type)[0]:
            choices.append(f'{node.type}({self.random.choice(["0", "1", "m_one", "m_i2"])})')
        return self.random.choice(choices) if choices else self.tree.text(node)

    def parameters(self, variables, written):
        """How a new function takes these variables, or None when it can't."""
        words = []
        for v in variables:
            if ('const' in v.qualifiers and v.role == 'local') or '[]' in v.type or self.is_opaque(v.type) or (
                    v.type.split('[')[0] in self.tree.local_types) or ('[' in v.type and self.tree.version < 300):
                return None
            way = 'in' if 'const' in v.qualifiers or (v not in written and self.chance(.7)) else 'inout'
            words.append(f'{way} {v.precision} {v.type} {v.name}')
        return ', '.join(words)

    def before(self, function):
        """Where new functions and global variables stand."""
        return next(first for kind, first, last, f in self.tree.top if f is function)

    # Statements

    def put_in_condition(self):
        run = self.choose_run()
        if not run:
            return None
        form = self.random.choice(['if ({yes}) {{ {text} }}', 'if ({no}) {{ }} else {{ {text} }}',
                                   'if ({either}) {{ {text} }} else {{ {text} }}'])
        if len(run.text) > 1500 and 'either' in form:
            return None
        together = run.is_together
        return [(run.first, run.last, form.format(yes=self.true(together), no=self.false(together),
                                                  either=self.either(together), text=run.text))]

    def put_in_loop(self):
        run = self.choose_run(lambda run: not run.jumps & {'break', 'continue'})
        if not run:
            return None
        i, together = self.stage.new_name(), run.is_together
        forms = ['for (int {i} = 0; {i} < m_i1; ++{i}) {{ {text} }}', 'for (int {i} = m_i2; {i} > m_i1; {i}--) {{ {text} }}',
                 'for (int {i} = 0; {i} < 3; ++{i}) {{ if ({i} != m_i1) continue; {text} }}',
                 'for (int {i} = 0; {i} < 4; ++{i}) {{ if ({i} == m_i2) {{ {text} break; }} }}']
        if not (together and 'discard' in run.jumps):  # dropped pixels leave a loop that doesn't count
            forms += ['do {{ {text} }} while ({no});', 'while (true) {{ {text} if ({yes}) break; }}']
        if self.tree.version == 100:
            forms = ['for (int {i} = 0; {i} < 1; ++{i}) {{ {text} }}',
                     'for (int {i} = 0; {i} < 3; ++{i}) {{ if ({i} != m_i1) continue; {text} }}']
        return [(run.first, run.last, self.random.choice(forms).format(
            i=i, text=run.text, yes=self.true(together), no=self.false(together)))]

    def put_in_switch(self):
        run = self.choose_run(lambda run: 'break' not in run.jumps)
        if not run or self.tree.version == 100:
            return None
        dead = self.write_dead(run.nodes[0]) or 'break;'
        return [(run.first, run.last, self.random.choice([
            'switch (m_i2) {{ case 0: {{ {dead} }} case 2: {{ {text} }} break; default: {{ {dead} }} }}',
            'switch (m_i0) {{ default: {{ {text} }} break; case 1: {{ {dead} }} }}',
            'switch (m_i1) {{ case 1: case 3: {{ {text} }} }}',
            'switch (m_i1) {{ case 1: if ({no}) break; {{ {text} }} break; case 70: {{ {dead} }} }}',
        ]).format(text=run.text, dead=dead, no=self.false(run.is_together)))]

    def put_in_function(self):
        run = self.choose_run(lambda run: not run.jumps & {'break', 'continue'})
        if not run:
            return None
        variables = run.outer(self.tree)
        written = {u.value for u in run.uses(self.tree) if u.is_written}
        parameters = self.parameters(variables, written)
        if parameters is None:
            return None
        name, arguments = self.stage.new_name(), ', '.join(v.name for v in variables)
        type_, place = run.function.type, self.before(run.function)
        # The code may declare a variable with the name of a parameter.
        if 'return' not in run.jumps:
            return [(place, place, f'void {name}({parameters}) {{ {{ {run.text} }} }}'),
                    (run.first, run.last, f'{name}({arguments});')]
        if run.is_end:
            word = '' if type_ == 'void' else 'return '
            return [(place, place, f'{numeric(type_)}{type_} {name}({parameters}) {{ {{ {run.text} }} }}'),
                    (run.first, run.last, f'{word}{name}({arguments});')]
        # The function says whether its caller has to return.
        tokens, at, result = [], run.first, self.stage.new_name()
        for node in sorted((n for s in run.nodes for n in s.walk() if n.kind == 'return'), key=lambda n: n.first):
            value = f'{result} = {self.tree.text(node.parts[0])}; ' if node.parts else ''
            tokens += [*self.tree.tokens[at:node.first], f'{{ {value}return true; }}']
            at = node.last
        text = ' '.join(tokens + self.tree.tokens[at:run.last])
        if type_ != 'void':
            if '[' in type_:
                return None
            parameters = ', '.join(filter(None, [parameters, f'out {numeric(type_)}{type_} {result}']))
            arguments = ', '.join(filter(None, [arguments, result]))
        call = (f'if ({name}({arguments})) return;' if type_ == 'void' else
                f'{{ {numeric(type_)}{type_} {result}; if ({name}({arguments})) return {result}; }}')
        return [(place, place, f'bool {name}({parameters}) {{ {{ {text} }} return false; }}'), (run.first, run.last, call)]

    def write_dead(self, target):
        """Code of this shader for a place where it never runs, with the variables that are there."""
        run = self.choose_run(lambda run: run.function.first <= target.function.first and len(run.text) < 1500)
        if not run or ('return' in run.jumps and run.function.type != target.function.type):
            return None
        if 'return' in run.jumps and self.extension == 'tesc' and 'barrier' in self.tree.tokens:
            return None  # no barrier may follow it
        if ('continue' in run.jumps and 'loop' not in target.around) or ('break' in run.jumps and not target.around):
            return None
        if any(u.value.role == 'global' and (u.value.name in target.locals or 'shared' in u.value.qualifiers)
               for u in run.uses(self.tree)):
            return None  # what nobody has set yet may be loaded in front of a loop
        if self.tree.declared & set(run.text.split()):  # it might call itself
            return None
        names, head, words = {}, '', set(run.text.split())
        for v in run.outer(self.tree):
            if self.parameters([v], set()) is None:
                return None
            alike = [w.name for w in target.locals.values()
                     if w.type == v.type and 'const' not in w.qualifiers and w.name not in words]
            if alike and self.chance(.7):
                names[v] = self.random.choice(alike)
            else:
                names[v] = self.stage.new_name()
                head += f'{v.precision} {v.type} {names[v]}; '
        tokens = self.tree.tokens[run.first:run.last]
        for u in run.uses(self.tree):
            if u.value in names:
                tokens[u.first - run.first] = names[u.value]
        return head + ' '.join(tokens)

    def insert_dead(self):
        target = self.choose_run(lambda run: run.block.parts[0].kind != 'case')
        text = target and self.write_dead(target.nodes[0])
        if not text:
            return None
        return [(target.first, target.first, f'if ({self.false(self.chance(.5))}) {{ {text} }}')]

    def insert_donor(self):
        """The whole code of another shader."""
        target = self.choose_run()
        text = target and self.write_donor(f'{self.stage.new_name()}x')
        if not text:
            return None
        place, word = self.before(target.function), text[0]
        return [(place, place, text[1]), (target.first, target.first, f'if ({self.false()}) {{ {word}(); }}')]

    def write_donor(self, prefix):
        """The name of its main function, and its text with names of its own."""
        donor = self.random.choice(self.donors(self.extension)).tree
        names = {*donor.globals, *donor.functions, *donor.structures}
        members = {m for s in donor.structures.values() for m in s or ()}
        if ((donor.version == 100) != (self.tree.version == 100) or donor.version > self.tree.version or names & members
                or not set(donor.directives[1:]) <= set(self.tree.directives[1:])
                # Its textures have no texels, and a preamble may fetch what the shader never asks for.
                or any(t == 'gl_FragData' or t.startswith(('interpolateAt', 'texelFetch')) for t in donor.tokens)
                or any(v.type.startswith('block') or {'buffer', 'inout'} & set(v.qualifiers) or 'image' in v.type or '[]' in v.type
                       or 'atomic' in v.type for v in donor.globals.values())):
            return None
        names |= {'gl_FragColor'}
        text = f'highp vec4 {prefix}gl_FragColor;'
        for kind, first, last, more in donor.top:
            if kind == 'block':
                text += ''.join(f'{numeric(t)}{t} {prefix}{m};' for m, t in more[0].items())
                continue
            if kind in ('default', 'again', 'nothing'):
                continue
            tokens = donor.tokens[first:last]
            if kind == 'variables':
                while tokens[0] == 'layout':
                    del tokens[:tokens.index(')') + 1]
                if more and not self.is_opaque(more[0].type, donor):
                    tokens = [t for t in tokens if t not in ('uniform', 'in', 'out', 'attribute', 'varying', 'flat', 'smooth',
                                                             'centroid', 'sample', 'patch', 'invariant', 'shared')]
            text += ' '.join(prefix + t if t in names and (not i or tokens[i - 1] != '.') else t
                             for i, t in enumerate(tokens))
        own = [' '.join(self.tree.tokens[first:last]) for kind, first, last, _ in self.tree.top if kind == 'precision']
        # Without a word, integers have all their bits.
        own = ['precision highp int;' if self.extension == 'frag' else 'precision highp float; precision highp int;'] + own
        return f'{prefix}main', f'{text} {" ".join(own)}'

    def turn_leave(self):
        """`if (c) return x; rest` to `if (c) return x; else { rest }`."""
        places = [(b, i) for b in self.tree.statements if b.kind == 'block' for i, n in enumerate(b.parts[:-1])
                  if n.kind == 'if' and len(n.parts) == 2 and n.parts[1].kind == 'block' and n.parts[1].parts
                  and n.parts[1].parts[-1].kind in ('return', 'break', 'continue', 'discard')
                  and not any(p.kind == 'case' for p in b.parts[i:])
                  and not ('discard' in self.tree.jumps(n) and any(map(self.is_together, b.parts[i:])))]
        if not places:
            return None
        block, i = self.random.choice(places)
        return [(block.parts[i].last, block.parts[i].last, 'else {'), (block.last - 1, block.last - 1, '}')]

    def turn_condition(self):
        places = [n for n in self.tree.statements if n.kind == 'if' and len(n.parts) == 3]
        if not places:
            return None
        test, yes, no = self.random.choice(places).parts
        return [(test.first, test.last, f'!({self.tree.text(test)})'), (yes.first, yes.last, f'{{ {self.tree.text(no)} }}'),
                (no.first, no.last, self.tree.text(yes))]

    def change_loop(self):
        """Takes the first round out, makes two loops of one, or writes it in another form."""
        if self.tree.version == 100:
            return None
        loops = [n for n in self.tree.statements if n.kind in ('for', 'while', 'do') and n.last - n.first < 2 * MOST_COPIED]
        if not loops:
            return None
        loop = self.random.choice(loops)
        body = next(p for p in loop.parts[1 if loop.kind == 'for' else 0:] if hasattr(p, 'around'))
        jumps = self.tree.jumps(body)
        if loop.kind == 'do':
            first, test, step = '', loop.parts[1], ''
        elif loop.kind == 'while':
            first, test, step = '', loop.parts[0], ''
        else:
            first, test, step = self.tree.text(loop.parts[0]), loop.parts[1], self.tree.text(loop.parts[2])
        is_pure, test, body = self.tree.is_pure(test), self.tree.text(test) or 'true', self.tree.text(body)
        i, forms = self.stage.new_name(), []
        if loop.kind == 'do':
            if not jumps & {'break', 'continue'}:
                forms = ['{{ {body} }} while ({test}) {{ {body} }}']
        else:
            if 'continue' not in jumps:
                forms += ['{{ {first} while ({test}) {{ {body} {step}; }} }}',
                          '{{ {first} for (;;) {{ if (!({test})) break; {body} {step}; }} }}']
                if 'break' not in jumps:
                    forms += ['{{ {first} if ({test}) {{ {body} {step}; for (; {test}; {step}) {body} }} }}',
                              '{{ {first} if ({test}) do {{ {body} {step}; }} while ({test}); }}']
            if 'break' not in jumps and is_pure:
                forms += ['{{ {first} int {i} = 0; for (; {i} < m_i2 && ({test}); {step} {comma} ++{i}) {body}'
                          ' for (; {test}; {step}) {body} }}']
        if not forms:
            return None
        first = first or ';'
        text = self.random.choice(forms).format(first=first, test=test, step=step, body=body, i=i, comma=',' if step else '')
        return [(loop.first, loop.last, text)]

    def swap(self):
        """Two statements that don't need each other."""
        if any('one-memory' in line for line in self.stage.test):
            return None
        places = [(a, b) for block in self.tree.statements if block.kind == 'block' for a, b in zip(block.parts, block.parts[1:])
                  if a.kind in ('expression', 'declaration') and b.kind in ('expression', 'declaration')]
        self.random.shuffle(places)
        for a, b in places:
            nodes = [list(n.walk()) for n in (a, b)]
            if any(n.kind == 'call' and (self.tree.has_effect(n) or n.value in self.tree.functions) for part in nodes for n in part):
                continue
            used = [{n.value.name if n.value else self.tree.text(n) for n in part if n.kind == 'name'} for part in nodes]
            new = [{v.name for v in getattr(n, 'variables', [])} for n in (a, b)]
            written = [{n.value.name if n.value else self.tree.text(n) for n in part if n.kind == 'name'
                        and (n.is_written or not n.value)} | names for part, names in zip(nodes, new)]
            if not written[0] & (used[1] | new[1]) and not written[1] & (used[0] | new[0]):
                return [(a.first, b.last, f'{self.tree.text(b)} {self.tree.text(a)}')]
        return None

    # Variables

    def count_components(self, type_):
        base, *sizes = type_.split('[')
        members = self.tree.structures.get(base)
        columns, rows = matrix(base) or (1, split(base)[1])
        count = sum(map(self.count_components, members.values())) if members else columns * rows
        return count * math.prod(int(n) for size in sizes for n in re.findall(r'\d+', size))

    def move_variable(self):
        """A local variable becomes part of an array, a structure, a vector or a matrix, or global."""
        places = [s.variables[0] for b in self.tree.statements if b.kind == 'block' for s in b.parts
                  if s.kind == 'declaration' and len(s.variables) == 1 and not {'const', 'precise'} & set(s.qualifiers)]
        places = [v for v in places if '[]' not in v.type and v.type.split('[')[0] not in self.tree.local_types]
        if not places or self.tree.version == 100:
            return None
        v = self.random.choice(places)
        old, name, precision, node = v.name, self.stage.new_name(), v.precision, v.statement
        base, size = split(v.type)
        index = self.random.choice(['m_i0', 'm_i1', 'm_i2', '1'])
        forms = [('', f'{precision} {v.type} {name};', name),
                 ('', f'struct S_{name} {{ float x; {precision} {v.type} y; int z; }}; S_{name} {name};', f'{name}.y')]
        if ('[' not in v.type or self.tree.version >= 310) and 3 * self.count_components(v.type) <= MOST_COMPONENTS:
            declared = v.type.split('[')[0] + '[3]' + v.type[len(v.type.split('[')[0]):]
            forms += [(f'{precision} {declared} {name};', '', f'{name}[{index}]')] * 3
        if size == 1 and base != 'bool':
            forms += [(f'{precision} {vector(base, 4)} {name};', '', f'{name}[{index}]'),
                      (f'{precision} {vector(base, 3)} {name};', '', f'{name}.y')]
        if base == 'float' and size > 1:
            forms.append((f'{precision} mat3x{size} {name};', '', f'{name}[{index}]'))
        here, outside, new = self.random.choice(forms)
        if outside and self.chance(.3) and 'struct' not in outside:
            here, outside = outside, ''
        place = self.before(node.function)
        edits = [(place, place, outside)] if outside else []
        value = f'{new} = {self.tree.text(node.parts[0])};' if node.parts else ''
        uses = [u for u in self.tree.uses if u.value is v]
        if value and any(node.first <= u.first < node.last for u in uses):
            return None
        return edits + [(node.first, node.last, f'{here} {value}')] + [(u.first, u.last, new) for u in uses] if old else None

    # Expressions

    def keep_value(self):
        """Arithmetic that changes nothing."""
        node = self.choose_expression(lambda n: split(n.type)[0] or matrix(n.type))
        if not node:
            return None
        text, (base, size) = f'({self.tree.text(node)})', split(node.type)
        if matrix(node.type):
            forms = ['{0} * m_one', '{0} / m_one', '-(-{0})', 'm_one * {0}']
        elif base == 'float':
            forms = ['{0} * m_one', '{0} / m_one', '{0} - m_zero', '-(-{0})', 'm_one * {0}', 'm_zero + {0}']
            if self.tree.is_pure(node) and node.last - node.first < MOST_COPIED:
                forms += ['max({0}, {0})', 'min({0}, {0})']
        elif base == 'bool':
            forms = ['{0} && m_yes', 'm_yes && {0}', '{0} || m_no', '{0} ^^ m_no', '{0} == m_yes', '!!{0}', '{0} ? m_yes : m_no']
            if size > 1:
                forms = ['not(not({0}))', 'notEqual({0}, {1}(m_no))', 'equal({0}, {1}(true))']
        else:
            zero, one = ('m_i0', 'm_i1') if base == 'int' else ('uint(m_i0)', 'uint(m_i1)')
            forms = ['{0} + ' + zero, '{0} - ' + zero, '{0} * ' + one, '{0} / ' + one]
            if self.tree.version >= 300:
                forms += ['{0} ^ ' + zero, '{0} | ' + zero, '{0} << ' + zero, '{0} >> ' + zero, '~~{0}', '-(-{0})']
        return [(node.first, node.last, f'({self.random.choice(forms).format(text, node.type)})')]

    def choose_value(self):
        """`yes ? x : something else`."""
        node = self.choose_expression(lambda n: '[' not in n.type)
        if not node:
            return None
        text, other, together = self.tree.text(node), self.write_other(node), self.is_together(node)
        if split(node.type)[0] == 'float' and self.tree.version >= 300 and self.chance(.3):
            _, size = split(node.type)
            word = vector('bool', size)
            return [(node.first, node.last, f'mix({text}, {other}, {word}({self.false(together)}))')]
        if self.chance(.5):
            return [(node.first, node.last, f'({self.true(together)} ? ({text}) : ({other}))')]
        return [(node.first, node.last, f'({self.false(together)} ? ({other}) : ({text}))')]

    def pass_value(self):
        """Through a function that takes a value apart and puts it together again."""
        node = self.choose_expression(lambda n: not ('[' in n.type and (self.tree.version == 100 or '[]' in n.type))
                                      and n.type.split('[')[0] not in self.tree.local_types)
        if not node:
            return None
        if '[' in node.type and any(n.value and {'shared', 'buffer'} & set(n.value.qualifiers)
                                    for n in node.walk() if n.kind == 'name'):
            return None  # others write to it at the same time
        type_, (base, size), shape = node.type, split(node.type), matrix(node.type)
        precise = numeric(type_) + type_
        forms = [f'{precise} a = v; return a;', f'if ({self.true()}) return v; return v;']
        if self.tree.version >= 300:
            if '[' not in type_:
                forms += [f'{precise} a[3]; a[m_i1] = v; a[m_i0] = a[m_i1]; return a[m_i0];',
                          f'{precise} a[2] = {type_}[2](v, v); return a[m_i1];']
            else:
                forms.append(f'{precise} a; for (int i = 0; i < a.length(); ++i) a[i] = v[i]; return a;')
            if size > 1:
                forms += [f'{precise} a; for (int i = 0; i < {size}; ++i) a[i] = v[i]; return a;',
                          f'{precise} a; for (int i = 0; i < m_i2; ++i) a[i] = v[i];'
                          f'for (int i = m_i2; i < {size}; i++) a[i] = v[i]; return a;']
            if base == 'float':
                forms += ['return intBitsToFloat(floatBitsToInt(v));', 'return uintBitsToFloat(floatBitsToUint(v));']
                if size > 1:
                    forms += [f'highp mat{size} m = mat{size}(m_one); m[m_i1] = v; return m[m_i1];', f'return mat{size}(1.0) * v;',
                              f'highp mat2x{size} m; m[0] = v; m[m_i1] = m[m_i0]; return transpose(transpose(m))[1];']
            if base == 'int':
                forms.append(f'return {type_}({vector("uint", size)}(v));')
        if size > 1:
            forms += [f'return {type_}({", ".join(f"v.{c}" for c in "xyzw"[:size])});',
                      f'return v.{"xyzw"[:size][::-1]}.{"xyzw"[:size][::-1]};',
                      f'{precise} a = v; a.x = v.y; a.{"yx"} = v.yx; return a;']
            if size > 2:
                forms.append(f'return {type_}(v.x, v.{"yzw"[:size - 1]});')
        if shape:
            columns = ', '.join(f'v[{i}]' for i in range(shape[0]))
            forms.append(f'return {type_}({columns});')
            if self.tree.version >= 300:
                forms += ['return transpose(transpose(v));',
                          f'{precise} m; for (int i = 0; i < {shape[0]}; ++i) for (int j = 0; j < {shape[1]}; ++j) m[i][j] = v[i][j]; return m;']
        name, place = self.stage.new_name(), self.before(node.function)
        return [(place, place, f'{precise} {name}({precise} v) {{ {self.random.choice(forms)} }}'),
                (node.first, node.last, f'{name}({self.tree.text(node)})')]

    def hide_expression(self):
        """In a function of its own."""
        node = self.choose_expression(lambda n: n.kind not in ('name', 'literal') and '[]' not in n.type
                                      and n.type.split('[')[0] not in self.tree.local_types)
        if not node or ('[' in node.type and self.tree.version == 100):
            return None
        names = [n for n in node.walk() if n.kind == 'name' and n.value and n.value.role != 'global']
        variables = list(dict.fromkeys(n.value for n in names))
        parameters = self.parameters(variables, {n.value for n in names if n.is_written})
        if parameters is None:
            return None
        # A loop's first variables are declared inside the statement, but not inside an expression.
        name, place = self.stage.new_name(), self.before(node.function)
        return [(place, place, f'{numeric(node.type)}{node.type} {name}({parameters}) {{ return {self.tree.text(node)}; }}'),
                (node.first, node.last, f'{name}({", ".join(v.name for v in variables)})')]

    def hide_constant(self):
        node = self.choose_expression(lambda n: n.kind == 'literal' and n.type != 'bool')
        if not node:
            return None
        value = node.value.rstrip('fFuU') if not node.value.lower().startswith('0x') else node.value.rstrip('uU')
        name = self.stage.new_name()
        self.stage.test.append(f'// uniform {name} {"f32" if node.type == "float" else "i32"} {value}')
        return [(0, 0, f'uniform highp {node.type} {name};'), (node.first, node.last, name)]

    def show_constant(self):
        """The value of a uniform instead of the uniform. A number has no precision that it could lend to others, and takes theirs:
        with medium precision, a large one loses its fraction."""
        lends = 'mediump' in self.tree.tokens
        places = [u for u in self.tree.uses if 'uniform' in u.value.qualifiers and u.function and not u.is_fixed
                  and not (lends and u.value.precision == 'highp')]
        self.random.shuffle(places)
        for node in places:
            text = self.write_uniform(node.value)
            if text and not (lends and re.search(r'(?<![\d.])\d{4}', text)):
                return [(u.first, u.last, text) for u in places if u.value is node.value]
        return None

    def write_uniform(self, variable):
        """Its value in the test, as an expression."""
        block, members = self.tree.members.get(variable.name, (None, None))
        values = [line.split()[2:] for line in self.stage.test if line.split()[1:3] == ['uniform', block or variable.name]]
        if len(values) != 1 or '|' in values[0] or '*' in values[0]:
            return None
        kind, words = values[0][1], values[0][2:]
        bits = [struct.unpack('I', struct.pack('f', float(w)))[0] if kind == 'f32' else int(w, 0) & 0xFFFFFFFF for w in words]
        type_ = variable.type
        count, base = re.fullmatch(r'\w+\[(\d+)\]', type_), type_.split('[')[0]
        if ('[' in type_ and not count) or (count and self.tree.version == 100) or not split(base)[0]:
            return None
        at, stride = 0, split(base)[1]
        if block:
            for member, t in members.items():  # std140, with words as units
                b, array = t.split('[')[0], re.fullmatch(r'\w+\[(\d+)\]', t)
                size = split(b)[1]
                if not size or ('[' in t and not array):
                    return None
                align = 4 if array or size > 2 else size
                at = (at + align - 1) // align * align
                if member == variable.name:
                    break
                at += 4 * int(array[1]) if array else size
            stride = 4
        elif (kind == 'f32') != (split(base)[0] == 'float'):
            return None
        parts = []
        for i in range(int(count[1]) if count else 1):
            values = bits[at + i * stride:at + i * stride + split(base)[1]]
            if len(values) < split(base)[1] or None in (texts := [write_scalar(split(base)[0], v) for v in values]):
                return None
            parts.append(texts[0] if len(texts) == 1 else f'{base}({", ".join(texts)})')
        return f'{type_}({", ".join(parts)})' if count else parts[0]

    def change_behind(self):
        """A variable has another value as soon as an operand to its right is there, and its own again behind the expression."""
        def choose(node):
            *left, last = node.parts
            walk = list(node.walk())
            written = {n.value for n in walk if n.kind == 'name' and n.is_written}
            if last.is_fixed or last.type in (None, 'void') or '[' in last.type or self.is_opaque(last.type) or (
                    any(n.kind == 'name' and n.is_written for n in last.walk())):
                return []
            return [n.value for part in left for n in part.walk() if n.kind == 'name' and n.value and n.value not in written
                    and n.value.role != 'global' and 'const' not in n.value.qualifiers and split(n.value.type)[0]]
        node = self.tree.version >= 300 and self.choose_expression(
            lambda n: n.kind in ('binary', 'call', 'constructor') and len(n.parts) > 1 and '[' not in n.type and choose(n)
            and not {n.type, n.parts[-1].type} & set(self.tree.local_types))
        if not node:
            return None
        v, last, name, place = self.random.choice(choose(node)), node.parts[-1], self.stage.new_name(), self.before(node.function)
        types = {'own': v.type, 'last': last.type, 'result': node.type}
        return [(place, place, ' '.join(f'{numeric(t)}{t} {name}{n};' for n, t in types.items())),
                (node.first, node.first, f'({name}own = {v.name}, {name}result = ('),
                (last.first, last.last, f'({name}last = ({self.tree.text(last)}), {v.name} = {v.type}(m_i2), {name}last)'),
                (node.last, node.last, f'), {v.name} = {name}own, {name}result)')]

    def split_operation(self):
        """`a + b` component by component."""
        node = self.choose_expression(
            lambda n: n.kind == 'binary' and n.value in '+-*/' and split(n.type)[1] > 1 and self.tree.is_pure(n)
            and all(split(p.type)[0] for p in n.parts) and n.last - n.first < MOST_COPIED)
        if not node:
            return None
        def part(operand, i):
            return f'({self.tree.text(operand)})' + (f'.{"xyzw"[i]}' if split(operand.type)[1] > 1 else '')
        parts = [f'{part(node.parts[0], i)} {node.value} {part(node.parts[1], i)}' for i in range(split(node.type)[1])]
        return [(node.first, node.last, f'{node.type}({", ".join(parts)})')]

    def turn_operation(self):
        """`a < b` to `b > a`, `a && b` to `!(!a || !b)`."""
        turned = {'<': '>', '>': '<', '<=': '>=', '>=': '<=', '==': '==', '!=': '!=', '+': '+', '*': '*'}
        node = self.choose_expression(lambda n: n.kind == 'binary' and (n.value in turned or n.value in ('&&', '||'))
                                      and self.tree.is_pure(n) and not any(map(matrix, (p.type for p in n.parts))))
        if not node:
            return None
        a, b = (f'({self.tree.text(p)})' for p in node.parts)
        if node.value in turned:
            return [(node.first, node.last, f'({b} {turned[node.value]} {a})')] if None not in [p.type for p in node.parts] else None
        return [(node.first, node.last, f'(!(!{a} {"||" if node.value == "&&" else "&&"} !{b}))')]


    # Where values live

    def take_uniforms(self):
        """Some plain uniforms whose values the test has: [(first token, last token, variable, words)]."""
        found = []
        for kind, first, last, variables in self.tree.top:
            v = variables[0] if kind == 'variables' and len(variables or ()) == 1 else None
            if not v or 'uniform' not in v.qualifiers or not re.fullmatch(r'\w+(\[\d+\])?', v.type):
                continue
            count = self.count_components(v.type)
            values = [line.split()[3:] for line in self.stage.test if line.split()[1:3] == ['uniform', v.name]]
            if count and len(values) == 1 and len(values[0]) == count + 1 and not {'|', '*'} & set(values[0]):
                found.append((first, last, v, read_words(*values[0])))
        return self.random.sample(found, min(len(found), self.random.choice([1, 3, 9])))

    def put_in_block(self):
        """Uniforms become members of a uniform or storage block, in a layout of its own."""
        found = self.stage.is_alone and self.tree.version >= 300 and self.take_uniforms()
        if not found:
            return None
        block, pad = self.stage.new_name(), self.stage.new_name()
        in_buffer = self.tree.version >= 310 and self.extension != 'vert' and self.chance(.4)
        layout = 'std430' if in_buffer and self.chance(.6) else 'std140'
        is_row, words, members = self.chance(.4), [], f'highp {self.random.choice(["float", "vec2", "vec3"])} {pad};'
        words = [7] * split(members.split()[1])[1]
        form = self.random.choice(['plain', 'named', 'structure', 'array'])
        if form in ('structure', 'array'):
            inner, align = [], 4 if layout == 'std140' else 1
            for _, _, v, values in found:
                align = max(align, lay_out(inner, v.type, values, layout, is_row))
            pad_words(inner, align)
            pad_words(words, align)
            words += inner * (3 if form == 'array' else 1)
        else:
            for _, _, v, values in found:
                lay_out(words, v.type, values, layout, is_row)
        text = ' '.join(f'{v.precision} {v.type} {v.name};' for _, _, v, _ in found)
        head = f'layout({layout}, {"row_major" if is_row else "column_major"}) {"readonly buffer" if in_buffer else "uniform"} {block}'
        if form == 'plain':
            text, prefix = f'{head} {{ {members} {text} }};', ''
        elif form == 'named':
            text, prefix = f'{head} {{ {members} {text} }} {block}b;', f'{block}b.'
        else:
            size, index = ('[3]', f'[{self.random.choice(["m_i0", "m_i1", "2"])}]') if form == 'array' else ('', '')
            text = f'struct {block}s {{ {text} }}; {head} {{ {members} {block}s {block}m{size}; }} {block}b;'
            prefix = f'{block}b.{block}m{index}.'
        names = {v.name for _, _, v, _ in found}
        self.stage.test = [line for line in self.stage.test if line.split()[1:2] != ['uniform'] or line.split()[2] not in names]
        self.stage.test.append(f'// {"buffer" if in_buffer else "uniform"} {block} i32 {" ".join(map(hex, words))}')
        place, variables = min(first for first, _, _, _ in found), {v for _, _, v, _ in found}
        return ([(place, place, text)] + [(first, last, '') for first, last, _, _ in found]
                + [(u.first, u.last, prefix + u.value.name) for u in self.tree.uses if prefix and u.value in variables])

    def copy_uniform(self):
        """Into a global variable, when main begins."""
        uses = [u for u in self.tree.uses if 'uniform' in u.value.qualifiers and not self.is_opaque(u.value.type)
                and not u.value.type.startswith('block') and '[]' not in u.value.type and u.function]
        if not uses or (self.tree.version == 100 and '[' in uses[0].value.type):
            return None
        v, name = self.random.choice(uses).value, self.stage.new_name()
        uses = [u for u in uses if u.value is v]
        main = next(f for f in self.tree.bodies if f.name == 'main')
        place = self.before(uses[0].function)
        if any(u.is_fixed for u in uses) or ('[' in v.type and self.tree.version == 100) or self.before(main) < place:
            return None
        return [(place, place, f'{numeric(v.type)}{v.type} {name};'), (main.body.first + 1, main.body.first + 1, f'{name} = {v.name};'),
                *((u.first, u.last, name) for u in uses)]

    def pass_between(self):
        """The vertices hand a uniform's value to the pixels."""
        source = self.stage.vertices
        found = source and self.tree.version >= 300 and source.tree.version == self.tree.version and self.take_uniforms()
        found = [f for f in found or [] if split(f[2].type.split('[')[0])[0] != 'bool' and f[2].name not in source.tree.tokens]
        if not found or 'layout ( location' in source.write():
            return None
        _, _, v, _ = found[0]
        uses, name = [u for u in self.tree.uses if u.value is v], self.stage.new_name()
        if any(u.is_fixed for u in uses):
            return None
        is_float = matrix(v.type.split('[')[0]) or split(v.type.split('[')[0])[0] == 'float'
        way = self.random.choice(['flat', 'centroid', 'smooth', '']) if is_float else 'flat'
        member, before, after = f'highp {v.type} {name};', '', ''
        if self.tree.version >= 320 and self.chance(.5):
            member, before, after = f'{name}B {{ highp vec3 {name}p; {way} {member} }}', '', ';'
            if self.chance(.5):
                before, after = f'{name}b.', f' {name}b;'
            way = ''
        source.test += [line for line in self.stage.test if line.split()[1:3] == ['uniform', v.name]]
        main = next(f for f in source.tree.bodies if f.name == 'main')
        place = next(first for kind, first, _, f in source.tree.top if f is main)
        source.apply([(0, 0, f'uniform highp {v.type} {v.name};'), (place, place, f'{way} out {member}{after}'),
                      (main.body.first + 1, main.body.first + 1, f'{before}{name} = {v.name};')])
        place = next(first for _, first, _, more in self.tree.top if isinstance(more, list) and v in more)
        return [(place, place, f'{way} in {member}{after}'), *((u.first, u.last, f'{before}{name}') for u in uses)]

    def share_variable(self):
        """A local variable lives in shared memory or in a buffer, at a place of its own."""
        group = [int(n) for n in re.findall(r'local_size_[xyz] = (\d+)', ' '.join(self.tree.tokens))]
        places = [s.variables[0] for b in self.tree.statements if b.kind == 'block' for s in b.parts
                  if s.kind == 'declaration' and len(s.variables) == 1 and not {'const', 'precise'} & set(s.qualifiers)]
        places = [v for v in places if '[]' not in v.type and v.type.split('[')[0] not in self.tree.local_types]
        places = [v for v in places if v.statement.parts]  # nobody may read what nobody has set
        if self.extension != 'comp' or not places:
            return None
        v, name, invocations = self.random.choice(places), self.stage.new_name(), math.prod(group)
        node, index = v.statement, 'gl_LocalInvocationIndex'
        base = v.type.split('[')[0]
        declared = lambda count: f'{v.precision} {base}[{count}]{v.type[len(base):]}'
        uses = [u for u in self.tree.uses if u.value is v]
        if any(node.first <= u.first < node.last for u in uses):
            return None
        groups = [int(n) for line in self.stage.test if line.split()[1:2] == ['groups'] for n in line.split()[2:5]]
        all_ = invocations * math.prod(groups)
        size = 4 * self.count_components(v.type)
        if self.chance(.5) and invocations * size <= 2048:
            text = f'shared {declared(invocations)} {name};'
            self.stage.test.append('// padding')  # it may be loaded in front of the loop that sets it
        elif all_ * size <= 1 << 14 and self.tree.version >= 310:
            layout = self.random.choice(['std140', 'std430', 'std430, row_major', 'std140, row_major'])
            text = f'layout({layout}) buffer {name}B {{ highp vec2 {name}p; {declared(all_)} {name}; }};'
            self.stage.test.append(f'// buffer {name}B i32 {all_ * size * 4 + 8} * 0')
            index = (f'(gl_LocalInvocationIndex + {invocations}u * (gl_WorkGroupID.x + gl_NumWorkGroups.x * '
                     '(gl_WorkGroupID.y + gl_NumWorkGroups.y * gl_WorkGroupID.z)))')
        else:
            return None
        place, new = self.before(node.function), f'{name}[{index}]'
        value = f'{new} = {self.tree.text(node.parts[0])};' if node.parts else ''
        return [(place, place, text), (node.first, node.last, value or ';'), *((u.first, u.last, new) for u in uses)]

    # Other words for the same

    def write_constant(self):
        """A number as a constant expression, also where one is needed."""
        nodes = [n for n in self.tree.expressions if n.kind == 'literal' and not (n.is_fixed and self.tree.tokens[n.first - 1] == '[')]
        if not nodes:
            return None
        node = self.random.choice(nodes)
        type_, text, name = node.type, node.value, self.stage.new_name()
        zero = {'float': '0.5', 'int': '7', 'uint': '7u', 'bool': 'true'}[type_]
        forms = [f'{type_}({text})', f'(true ? {text} : {zero})', f'{vector(type_, 3)}({zero}, {text}, {zero}).y',
                 f'{vector(type_, 2)}({text})[1]']
        outside = [(f'const {numeric(type_)}{type_} {name} = {text};', name),
                   (f'const {numeric(type_)}{vector(type_, 3)} {name} = {vector(type_, 3)}({zero}, {zero}, {text});', f'{name}.z'),
                   (f'struct {name}s {{ bool a; {numeric(type_)}{type_} b; }}; const {name}s {name} = {name}s(true, {text});', f'{name}.b')]
        if type_ == 'float':
            forms += [f'max({text}, {text})', f'mat2({text})[1][1]', f'dot(vec2({text}, {zero}), vec2(1, 0))', f'-(-{text})']
            if re.fullmatch(r'\d{1,6}\.0*', text):
                forms += [f'float({text.split(".")[0]})'] * 2
        elif type_ == 'int' and re.fullmatch(r'0|[1-9]\d{0,6}', text):
            forms += [f'int({text}.0)', f'int({text}.25)', f'({text} + 3 - 3)', f'({text} * 4 / 4)']
        if self.tree.version >= 300:
            forms.append(f'{type_}[]({zero}, {text})[1]')
            if self.tree.version >= 310:
                forms.append(f'{type_}[2][1]({type_}[1]({zero}), {type_}[1]({text}))[1][0]')
            outside += [(f'const {numeric(type_)}{type_} {name}[3] = {type_}[3]({zero}, {text}, {zero});', f'{name}[1]')]
            if not node.is_fixed and self.tree.tokens[node.first - 1] != '[':
                outside += [(f'const {numeric(type_)}{type_} {name}[3] = {type_}[3]({zero}, {text}, {zero});', f'{name}[m_i1]')] * 2
        if self.chance(.5):
            return [(node.first, node.last, self.random.choice(forms))]
        declaration, new = self.random.choice(outside)
        place = next(first for _, first, last, _ in self.tree.top if first <= node.first < last)
        return [(place, place, declaration), (node.first, node.last, new)]

    def write_arguments(self):
        """A constructor's numbers in other types."""
        places = [p for n in self.tree.expressions if n.kind == 'constructor' and split(n.type)[0] for p in n.parts
                  if p.kind == 'literal' and re.fullmatch(r'(0|[1-9]\d{0,6})(\.0*)?u?', p.value)]
        if not places:
            return None
        node = self.random.choice(places)
        number = node.value.rstrip('u').split('.')[0]
        forms = [number, f'{number}.0'] + ([f'{number}u'] if self.tree.version >= 300 else [])
        forms += ['true' if number == '1' else 'false'] * 2 if number in '01' else []
        return [(node.first, node.last, self.random.choice(forms))]

    def change_assignment(self):
        """Components one by one, in another order, or with the operation apart."""
        places = [n for s in self.tree.statements if s.kind == 'expression' and s.parts for n in [s.parts[0]]
                  if n.kind == 'assignment' and n.type and all(
                      self.tree.is_pure(p) for q in n.parts[0].walk() if q.kind == 'index' for p in q.parts[1:])]
        if not places:
            return None
        node = self.random.choice(places)
        (left, right), (a, b) = node.parts, map(self.tree.text, node.parts)
        base, size = split(left.type)
        forms = []
        if node.value == '=':
            if (right.kind == 'binary' and right.value in '+-*/%&|^' and self.tree.text(right.parts[0]) == a
                    and left.type == right.type):
                forms.append(f'{a} {right.value}= {self.tree.text(right.parts[1])}')
            if size > 1 and right.type == left.type:
                order = self.random.sample('xyzw'[:size], size)
                letters = ''.join(order)
                other = letters.translate(str.maketrans('xyzw', self.random.choice(['rgba', 'stpq'])))
                forms += [f'{a}.{letters} = ({b}).{other}', f'{a}.{other} = ({b}).{letters}', f'({a}) = {b}',
                          f'{a}.{letters}.{letters[::-1]} = ({b}).{letters}.{letters[::-1]}']
            if right.kind == 'choice' and right.type:
                test, yes, no = map(self.tree.text, right.parts)
                return [(node.first, node.last + 1, f'if ({test}) {a} = ({yes}); else {a} = ({no});')]
            if self.chance(.4) and left.kind != 'name' or not forms:
                forms.append(f'{a} = ({b}, {b})' if self.tree.is_pure(right) and '[' not in left.type and right.last - right.first < 60
                             else f'({a} = {b})')
        elif node.value[:-1] in '+-*/%&|^' and not (matrix(right.type) and node.value == '/='):
            forms.append(f'{a} = {a} {node.value[:-1]} ({b})')
        return [(node.first, node.last, self.random.choice(forms))] if forms else None

    def put_in_list(self):
        """The last of a list, or one of two choices."""
        node = self.choose_expression(lambda n: '[]' not in n.type and not (self.tree.version == 100 and '[' in n.type))
        if not node:
            return None
        text, name, place = self.tree.text(node), self.stage.new_name(), self.before(node.function)
        if self.chance(.4) and '[' not in node.type and self.tree.is_pure(node) and len(text) < 8 * MOST_COPIED:
            return [(node.first, node.last, f'({self.true(self.is_together(node))} ? {text} : {text})')]
        if '[' in node.type and any(n.value and {'shared', 'buffer'} & set(n.value.qualifiers) for n in node.walk() if n.kind == 'name'):
            return None  # others write to it at the same time
        return [(place, place, f'highp int {name};'), (node.first, node.last, f'({name}++, {text})')]

    def rename_components(self):
        """`v.x` as `v.r`, `v.s` or `v[0]`."""
        nodes = [n for n in self.tree.expressions if n.kind == 'member' and split(n.parts[0].type)[1] > 1]
        if not nodes:
            return None
        node = self.random.choice(nodes)
        places = [next(s.index(c) for s in ('xyzw', 'rgba', 'stpq') if c in s) for c in node.value]
        forms = [''.join(s[i] for i in places) for s in ('xyzw', 'rgba', 'stpq')]
        text = self.tree.text(node.parts[0])
        forms = [f'{text}.{f}' for f in forms]
        inside = node.is_fixed and (self.tree.version == 100 or any(
            'out' in u.value.qualifiers for u in node.walk() if u.kind == 'name' and u.value))
        if len(places) == 1 and not inside:
            forms += [f'{text}[{places[0]}]'] * 2
            if places[0] < 3 and not node.is_fixed and self.tree.version >= 300 and not any(p.is_fixed for p in node.walk()):
                forms += [f'{text}[m_i{places[0]}]'] * 2
        return [(node.first, node.last, self.random.choice(forms))]

    def join_statements(self):
        """`a = 1; b = 2;` to `a = 1, b = 2;`, also with declarations of one type."""
        places = []
        for block in self.tree.statements:
            for a, b in zip(block.parts, block.parts[1:]) if block.kind == 'block' else []:
                if a.kind == b.kind == 'expression':
                    places.append([(a.last - 1, a.last, ',')])
                elif a.kind == b.kind == 'declaration' and a.type == b.type and a.qualifiers == b.qualifiers and b.variables:
                    places.append([(a.last - 1, b.variables[0].token, ',')])
        return self.random.choice(places) if places else None

    def change_if(self):
        """To a switch, to a loop that runs once, or to two conditions."""
        places = [n for n in self.tree.statements if n.kind == 'if' and n.last - n.first < 2 * MOST_COPIED]
        if not places or self.tree.version == 100:
            return None
        node = self.random.choice(places)
        test, yes = node.parts[0], f'{{ {self.tree.text(node.parts[1])} }}'  # it may be an `if`, which would take the `else`
        no = self.tree.text(node.parts[2]) if len(node.parts) > 2 else ''
        text, jumps, forms = self.tree.text(test), self.tree.jumps(node), []
        if 'break' not in jumps:
            forms += [f'switch (int({text})) {{ case 1: {yes} break; case 0: {no or "{ }"} }}',
                      f'switch (({text}) ? 5u : 9u) {{ default: {no or "{ }"} break; case 5u: {yes} }}']
            if 'continue' not in jumps:
                forms += [f'do {{ if (!({text})) {{ {no} break; }} {yes} }} while (false);']
                if not no:
                    b = self.stage.new_name()
                    forms += [f'while ({text}) {{ {yes} break; }}', f'for (bool {b} = {text}; {b}; {b} = false) {yes}']
        if test.kind == 'binary' and test.value == '&&':
            a, b = map(self.tree.text, test.parts)
            forms += [f'if ({a}) {{ if ({b}) {yes} {"else " + no if no else ""} }} {"else " + no if no else ""}'] * 3
        if test.kind == 'binary' and test.value == '||' and not no:
            a, b = map(self.tree.text, test.parts)
            forms += [f'if ({a}) {yes} else if ({b}) {yes}'] * 3
        return [(node.first, node.last, self.random.choice(forms))] if forms else None

    def rename_variable(self):
        """To the name of a function that is built in, here or elsewhere, or to a word of other languages."""
        places = [s.variables[0] for b in self.tree.statements if b.kind == 'block' for s in b.parts
                  if s.kind == 'declaration' and len(s.variables) == 1]
        if not places:
            return None
        v = self.random.choice(places)
        name = self.random.choice('''mix min max texture texture2D dot length sin fma saturate frac lerp float4 half3 int8_t
            size_t main_ entry result undef ptr i32 x xyzw auto_ register_ delete_ define defined line s0 r1 c2 packed_ std140
            shared_ binding location triangles points local_size_x isnan abs sign inverse barrier imageLoad'''.split())
        if name in self.tree.tokens:
            return None
        return [(v.token, v.token + 1, name)] + [(u.first, u.last, name) for u in self.tree.uses if u.value is v]

    def carry_value(self):
        """Through `out` and `inout` parameters that are parts of something, structures and their arrays."""
        node = self.choose_expression(lambda n: '[' not in n.type and n.type.split('[')[0] not in self.tree.local_types)
        if not node or self.tree.version == 100 or self.count_components(node.type) > MOST_CARRIED:
            return None
        type_, (base, size), shape, name = node.type, split(node.type), matrix(node.type), self.stage.new_name()
        t = numeric(type_) + type_
        head = f'void {name}o({t} v, out {t} a) {{ a = v; }} void {name}i(inout {t} a, inout {t} b) {{ {t} c = b; b = a; a = c; }}'
        head += f' struct {name}s {{ bool x; {t} a; {t} b[2]; }};'
        forms = [f'{t} a[3]; {name}o(v, a[m_i1]); {name}i(a[m_i1], a[m_i2]); return a[2];',
                 f'{name}s s; {name}o(v, s.b[m_i1]); {name}i(s.a, s.b[m_i1]); return s.a;',
                 f'{name}s s = {name}s(m_yes, v, {type_}[2](v, v)); {name}s r[2]; r[m_i1] = s; s = r[1]; return s.b[m_i0];',
                 f'{name}s s[2]; s[0].a = v; s[m_i1] = s[m_i0]; {name}s q = m_yes ? s[1] : s[0]; return q.a;',
                 f'{t} a; {t} b = v; return ({name}i(a, b), a);']
        if not self.is_opaque(type_) and not self.tree.structures.get(type_):
            forms += [f'{name}s s = {name}s(true, v, {type_}[2](v, v)); {name}s r = s; return r == s ? r.b[1] : s.a;']
        if base:
            wide = vector(base, 4)
            p = numeric(type_)
            if size == 1:
                forms += [f'{p}{wide} a; {name}o(v, a.z); {name}i(a.z, a.x); return a.x;',
                          f'{p}{wide} a; {name}o(v, a[m_i2]); {name}i(a[m_i2], a.w); return a[3];']
                if base in ('int', 'uint'):
                    forms.append(f'{p}{wide} a = {wide}(v); {p}{type_} b = a[m_i1]++; a.y--; return b == a.y ? a.y : v;')
            elif size < 4:
                letters = ''.join(self.random.sample('xyzw', size))
                forms += [f'{p}{wide} a; {name}o(v, a.{letters}); return a.{letters};'] * 2
            if base == 'float' and size > 1:
                forms += [f'highp mat3x{size} m; {name}o(v, m[m_i1]); {name}i(m[m_i1], m[2]); return m[2];',
                          f'highp mat{size}x3 m = mat{size}x3(0.0); for (int i = 0; i < {size}; ++i) m[i][m_i1] = v[i]; return transpose(m)[1];',
                          f'return outerProduct(v, vec3(0, 1, 0))[m_i1];']
            if base == 'float' and size == 1:
                forms += ['highp mat3 m; m[m_i1][m_i2] = v; m[2] = m[m_i1]; return transpose(m)[2].z;', 'return vec2(v, m_one).x;']
            if base == 'bool':
                one = vector('float', size)
                forms += [f'mediump {one} a = {one}(v); return {type_}(a);', f'lowp {vector("int", size)} a = {vector("int", size)}(v); return {type_}(a);',
                          f'mediump {vector("uint", size)} a[2]; a[m_i1] = {vector("uint", size)}(v); return {type_}(a[1]);']
        if shape:
            forms += [f'{t} m; for (int i = 0; i < {shape[0]}; ++i) m[i] = v[i]; return m == v ? m : v;',
                      f'{t} m; for (int i = 0; i < {shape[0]}; ++i) {name}c(v[i], m[i]); return m;']
            column = f'highp vec{shape[1]}'
            head += f' void {name}c({column} v, out {column} a) {{ a = v; }}'
        place = self.before(node.function)
        return [(place, place, f'{head} {t} {name}({t} v) {{ {self.random.choice(forms)} }}'),
                (node.first, node.last, f'{name}({self.tree.text(node)})')]


REWRITES = [Rewriter.put_in_condition, Rewriter.put_in_loop, Rewriter.put_in_switch, Rewriter.put_in_function,
            Rewriter.insert_dead, Rewriter.insert_donor, Rewriter.turn_leave, Rewriter.turn_condition, Rewriter.change_loop,
            Rewriter.swap, Rewriter.move_variable, Rewriter.move_variable, Rewriter.keep_value, Rewriter.choose_value,
            Rewriter.pass_value, Rewriter.hide_expression, Rewriter.hide_constant, Rewriter.show_constant,
            Rewriter.split_operation, Rewriter.turn_operation, Rewriter.change_behind,
            Rewriter.put_in_block, Rewriter.copy_uniform, Rewriter.share_variable, Rewriter.pass_between, Rewriter.write_constant,
            Rewriter.write_arguments, Rewriter.change_assignment, Rewriter.rename_components, Rewriter.put_in_list,
            Rewriter.join_statements, Rewriter.change_if, Rewriter.rename_variable, Rewriter.carry_value]


# Values in blocks, as words

def read_words(kind, *texts):
    return [struct.unpack('I', struct.pack('f', float(t)))[0] if kind == 'f32' else int(t, 0) & 0xFFFFFFFF for t in texts]


def pad_words(words, align):
    words += [0x7FC00007] * (-len(words) % align)


def lay_out(words, type_, values, layout, is_row):
    """Adds a member to a block, and returns its alignment."""
    base, *count = re.findall(r'\w+', type_)
    columns, rows = matrix(base) or (1, split(base)[1])
    count = int(count[0]) if count else 1
    vectors = [values[i * rows:i * rows + rows] for i in range(count * columns)]
    if matrix(base) and is_row:
        vectors = [[column[r] for column in vectors[i * columns:i * columns + columns]] for i in range(count) for r in range(rows)]
    align = len(vectors[0]) if len(vectors[0]) < 3 else 4
    is_array = '[' in type_ or matrix(base)
    if is_array and layout == 'std140':
        align = 4
    pad_words(words, align)
    for v in vectors:
        words += v
        if is_array:
            pad_words(words, align)
    return align


def write_scalar(base, bits):
    if base == 'bool':
        return 'true' if bits else 'false'
    if base == 'uint':
        return f'{bits}u'
    if base == 'int':
        value = bits - (1 << 32) if bits >> 31 else bits
        return str(value) if value >= 0 else f'({value})' if value > -(1 << 31) else None
    value = struct.unpack('f', struct.pack('I', bits))[0]
    if value != value or abs(value) == float('inf'):
        return None
    return repr(value) if value >= 0 and bits != 1 << 31 else f'({value!r})'


# Programs

@functools.lru_cache(None)
def find_programs(folders):
    """Those with results to compare, by their stages: [(files, weight)]."""
    found = {}
    for folder in folders:
        for files in shader_files.find_programs(folder):
            if any(f.endswith('.spv') for f in files):
                continue
            text = ''
            for name in files:
                for path in (name, f'{name}.test'):
                    if os.path.exists(path):
                        with open(path) as file:
                            text += file.read()
            if re.search(r'^//\s*result|^result', text, re.M) and not LEFT_OUT.search(text):
                kind = tuple(f.rsplit('.', 1)[1] for f in files)
                found.setdefault(kind if len(kind) == 1 else 'several', []).append((files, min(len(text), 6000) - 150))
    return found


@functools.lru_cache(2000)
def read_stage(path):
    try:
        return Stage(path)
    except NotRead:
        return None


def connect(stages):
    if len(stages) == 1:
        stages[0].is_alone = True
    elif [stage.extension for stage in stages] == ['vert', 'frag']:
        stages[1].vertices = stages[0]


class Program:
    """What a seed stands for. `steps` leaves out all other rewrites."""

    def __init__(self, kind, seed, folders, steps=None):
        rng = random.Random(f'program {seed}')
        programs = find_programs(folders)
        programs = programs.get(kind) or programs['frag',]
        self.files = rng.choices([p for p, _ in programs], [w for _, w in programs])[0]
        self.stages = []
        for name in self.files:
            stage = read_stage(name)
            self.stages.append(stage and Stage(name))
        self.used, self.random = [], rng
        if None in self.stages:
            self.stages = []
            return
        connect(self.stages)
        count = rng.choice([1, 3, 6, 10, 20, 30])

        def donors(extension):
            choices = find_programs(folders).get((extension,), []) or [(self.files, 1)]
            for _ in range(20):
                files, _ = donor_random.choice(choices)
                stage = next((read_stage(f) for f in files if f.endswith(extension)), None)
                if stage:
                    return [stage]
            return [self.stages[0]]
        for step in range(count) if steps is None else steps:
            own = donor_random = random.Random(f'{seed}.{step}')
            stage = own.choice(self.stages)
            rewrite = own.choice(REWRITES)
            stage.names = 100 * step
            edits = rewrite(Rewriter(stage, own, donors))
            if not edits:
                continue
            stage.apply(edits)
            stage.declare_hidden()
            self.used.append((step, rewrite.__name__))
            if len(stage.tree.tokens) > MOST_TOKENS:
                break

    def write(self):
        return [(stage.extension, stage.write_macros(self.random) if self.random.random() < .3 else stage.write())
                for stage in self.stages]


BATCH = 10
KINDS = [('frag',), ('frag',), ('frag',), ('comp',), ('vert',), 'several', 'several']


def kind_of(seed):
    return KINDS[seed // BATCH % len(KINDS)]


def options_of(seed):
    number = seed // BATCH
    return ['--chip', CHIPS[number // 4 % len(CHIPS)], f'-O{number % 4}', *choose_options(seed // BATCH * BATCH)]


def write_program(seed, folders):
    """The contents of its files by their names."""
    return {f'{seed}.{extension}': text for extension, text in Program(kind_of(seed), seed, folders).write()}


def run_batch(write, folders, batch, options_of):
    """Runs these seeds with the same options, all in one process. Returns a line for each that fails."""
    reports, files = [], {}
    with tempfile.TemporaryDirectory() as folder:
        for seed in batch:
            try:
                seeds.save(new := write(seed, folders), folder)
                if new:  # nothing when the shader can't be read
                    files[seed] = [name for name in new if not name.endswith('.test')]
            except (NotRead, LookupError) as error:
                reports.append(f"{seed}: can't be written: {type(error).__name__} {error}")
        if files:
            reports += seeds.run_together(options_of(batch[0]), list(files.values()), folder)
    return reports


def run(write, folders, words, options_of=options_of):
    """--run FIRST LAST [PROCESSES] [--from FOLDER]"""
    folders = tuple(folders + [words[i + 1] for i, word in enumerate(words) if word == '--from'])
    first, last, processes = (*(int(word) for word in words[1:4] if word.isdigit()), 2)[:3]
    return bool(seeds.run_batches(lambda batch: run_batch(write, folders, batch, options_of), first, last, BATCH, processes,
                                  'programs'))


def main(words):
    if words[0] == '--run':
        return run(write_program, FOLDERS, words)
    for name, text in write_program(int(words[0]), tuple(FOLDERS)).items():
        print(f'// {name}\n{text}')
    return 0


if __name__ == '__main__':
    sys.exit(main(sys.argv[1:]))
