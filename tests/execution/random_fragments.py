#!/usr/bin/env python3
"""Writes random fragment shaders that use more of GLSL than random_shaders.py, and runs them: arrays, structures,
matrices, `inout`, constant tables, derivatives, `discard`, early ends, all kinds of loops, and all precisions.

  random_fragments.py 17                          prints the shader of seed 17
  random_fragments.py --run 1 200 [PROCESSES]     runs these seeds; prints those that fail

Each shader draws four pixels that lie together. Statements in main() run for all of them before the next one does, since
derivatives look at the neighbours.

  ctest random_fragments: --run 1 40
"""
import copy

import random_shaders
from random_shaders import CONSTANTS, bound, combine, components, name_type, to_int, to_uint

MOST_RESULTS = 16


class Dropped(Exception):
    """The pixel was discarded."""


class Ended(Exception):
    """main() has returned early."""


class Broken(Exception):
    """A `break`."""


class Continued(Exception):
    """A `continue`."""


def small(x):
    """Elements of matrices: their products are exact in 16 bits."""
    return max(-4.0, min(4.0, float(x)))


def multiply(matrix, vector):
    return [sum(column[row] * x for column, x in zip(matrix, vector)) for row in range(len(matrix[0]))]


def transpose(matrix):
    return [list(row) for row in zip(*matrix)]


class Fragment(random_shaders.Shader):
    def __init__(self, seed):
        super().__init__(seed)
        self.objects = {}  # name: ('array', kind, size, count), ('structure', name) or ('matrix', columns, rows)
        self.structures = {}  # name: {member: type, as above or (kind, size)}
        self.procedures = []  # name, [(name, type, direction)], run
        self.in_function = False
        self.in_loop = False
        self.has_left = False  # a pixel may be gone, so that its neighbours can't ask it
        self.tables, self.constants = '', {}

    def chance(self, share):
        return self.random.random() < share

    # What is inside objects

    def write_index(self, count):
        index = self.write_expression('int', 1, 1)
        return f'{index[0]} & {count - 1}', lambda env: index[1](env) & (count - 1)

    def list_parts(self, type_, kind, size):
        """The ways from an object to a value of this kind: lists of members and counts of elements."""
        if type_[0] == 'array':
            if type_[1:3] == (kind, size):
                return [[type_[3]]]
            return []
        if type_[0] == 'matrix':
            if kind != 'float':
                return []
            ways = [[type_[1]]] if type_[1] in (2, 4) and type_[2] == size else []
            return ways + ([[type_[1], type_[2]]] if size == 1 and {type_[1], type_[2]} <= {2, 4} else [])
        if type_[0] == 'structure':
            return [[member, *way] for member, t in self.structures[type_[1]].items()
                    for way in self.list_parts(t, kind, size)]
        return [[]] if type_ == (kind, size) else []

    def choose_part(self, kind, size, is_written=False):
        """A piece of an object: its text, how to read it, how to write it. None when there isn't any."""
        ways = [(name, way) for name, t in self.objects.items() for way in self.list_parts(t, kind, size)
                if not (is_written and (name in self.fixed or t[0] == 'matrix'))]
        if not ways:
            return None
        name, way = self.random.choice(ways)
        text, steps = name, []
        for step in way:
            if isinstance(step, str):
                text += f'.{step}'
                steps.append(lambda env, step=step: step)
            else:
                index = self.write_index(step)
                text += f'[{index[0]}]'
                steps.append(index[1])

        def read(env):
            value = env[name]
            for step in steps:
                value = value[step(env)]
            return value

        def write(env, new):
            value = env[name]
            for step in steps[:-1]:
                value = value[step(env)]
            value[steps[-1](env)] = copy.deepcopy(new)
        return text, read, write

    def write_leaf(self, kind, size):
        part = self.choose_part(kind, size) if self.chance(.4) else None
        return part[:2] if part else super().write_leaf(kind, size)

    def write_expression(self, kind, size, depth):
        if kind == 'float' and depth > 0 and self.chance(.08):
            product = self.write_product(size, depth - 1)
            if product:
                return product
        return super().write_expression(kind, size, depth)

    def write_comparison(self, size, depth):
        """Arrays, structures and matrices are compared as a whole, too."""
        pairs = [(a, b) for a, t in self.objects.items() for b, u in self.objects.items() if t == u and a != b]
        if size > 1 or not pairs or self.chance(.8):
            return super().write_comparison(size, depth)
        a, b = self.random.choice(pairs)
        sign = self.random.choice(['==', '!='])
        return f'({a} {sign} {b})', lambda env: (env[a] == env[b]) == (sign == '==')

    def write_product(self, size, depth):
        """A matrix times a vector, or the other way round."""
        matrices = [(n, t) for n, t in self.objects.items() if t[0] == 'matrix' and size in t[1:]]
        if not matrices or size == 1:
            return None
        name, (_, columns, rows) = self.random.choice(matrices)
        is_left = rows == size and (columns != size or self.chance(.5))
        vector = self.write_expression('float', columns if is_left else rows, depth)
        text = f'clamp(floor({vector[0]}), -64.0, 64.0)'

        def run(env):
            value = combine(bound, vector[1](env))
            return multiply(env[name] if is_left else transpose(env[name]), value)
        return (f'({name} * {text})' if is_left else f'({text} * {name})'), run

    # New objects

    def write_structure(self):
        name, members = f'S{len(self.structures)}', {}
        for i in range(self.random.randint(1, 4)):
            members[f'm{i}'] = ('array', *self.choose_type(), self.random.choice([2, 4])) if self.chance(.3) else (
                ('structure', self.random.choice(list(self.structures)))
                if self.structures and self.chance(.25) else self.choose_type())
        self.structures[name] = members
        fields = ''.join(f'{self.name_object(t)} {m};' for m, t in members.items())
        return f'struct {name} {{ {fields} }};\n'

    def name_object(self, t):
        if t[0] == 'array':
            return f'{name_type(*t[1:3])}[{t[3]}]'
        if t[0] == 'matrix':
            return f'mat{t[1]}x{t[2]}'
        return t[1] if t[0] == 'structure' else name_type(*t)

    def write_object(self, t, write_value):
        """A constructor for an object of this type."""
        if t[0] == 'matrix':
            parts = [self.write_expression('float', t[2], 1) for _ in range(t[1])]
            return (f'mat{t[1]}x{t[2]}({", ".join(f"clamp(floor({p[0]}), -4.0, 4.0)" for p in parts)})',
                    lambda env: [combine(lambda x: small(x // 1), p[1](env)) for p in parts])
        if t[0] == 'array':
            parts = [write_value(*t[1:3]) for _ in range(t[3])]
            return (f'{self.name_object(t)}({", ".join(p[0] for p in parts)})',
                    lambda env: [copy.copy(p[1](env)) for p in parts])
        if t[0] == 'structure':
            members = self.structures[t[1]]
            parts = [self.write_object(m, write_value) for m in members.values()]
            return (f'{t[1]}({", ".join(p[0] for p in parts)})',
                    lambda env: {m: copy.copy(p[1](env)) for m, p in zip(members, parts)})
        return write_value(*t)

    def choose_object_type(self):
        choice = self.random.random()
        if choice < .4:
            return 'array', *self.choose_type(), self.random.choice([2, 4, 4, 8])
        if choice < .7 and self.structures:
            return 'structure', self.random.choice(list(self.structures))
        return 'matrix', self.random.choice([2, 3, 4]), self.random.choice([2, 3, 4])

    def write_short_value(self, kind, size):
        text, run = self.write_expression(kind, size, 1)
        if kind != 'float':
            return text, run
        return f'clamp(floor({text}), -64.0, 64.0)', lambda env: combine(bound, run(env))

    def write_new_object(self):
        alike = [n for n in self.objects if n not in self.fixed]
        if alike and self.chance(.3):
            old = self.random.choice(alike)
            t, value = self.objects[old], (old, lambda env: copy.deepcopy(env[old]))
        else:
            t = self.choose_object_type()
            value = self.write_object(t, self.write_short_value)
        name = self.new_name()
        self.objects[name] = t
        return f'{self.name_object(t)} {name} = {value[0]};', lambda env: env.update({name: value[1](env)})

    def write_table(self):
        """A constant array, indexed at run time."""
        kind, size = self.random.choice(['float', 'int', 'uint']), self.random.choice([1, 1, 2, 4])
        t, name = ('array', kind, size, self.random.choice([4, 8, 16])), self.new_name()
        value = self.write_object(t, lambda kind, size: random_shaders.Shader.write_leaf(self, kind, size))
        self.objects[name] = t
        self.fixed.add(name)
        self.tables += f'const {self.name_object(t)} {name} = {value[0]};\n'
        return name, value[1]({})

    # Statements

    def write_declaration(self):
        text, run = super().write_declaration()
        if text.split('[')[0].startswith(('float', 'vec')) and self.chance(.4):
            text = f'{self.random.choice(["highp", "mediump"])} {text}'
        return text, run

    def write_part(self):
        kind, size = self.choose_type()
        part = self.choose_part(kind, size, is_written=True)
        if not part:
            return self.write_new_object()
        value = self.write_value(kind, size)

        def run(env):
            part[2](env, value[1](env))
        return f'{part[0]} = {value[0]};', run

    def write_step(self):
        """`x += y` and the like, for integers."""
        names = [n for n, t in self.variables.items() if t[0] in ('int', 'uint') and n not in self.fixed]
        if not names:
            return self.write_declaration()
        name = self.random.choice(names)
        kind, size = self.variables[name]
        wrap = to_int if kind == 'int' else to_uint
        if self.chance(.3):
            sign, step = self.random.choice([('++', 1), ('--', -1)])
            return ((f'{name}{sign};' if self.chance(.5) else f'{sign}{name};'),
                    lambda env: env.update({name: combine(lambda x: wrap(x + step), env[name])}))
        sign, do = self.random.choice([('+', lambda a, b: a + b), ('-', lambda a, b: a - b), ('*', lambda a, b: a * b),
                                       ('^', lambda a, b: a ^ b), ('|', lambda a, b: a | b)])
        value = self.write_expression(kind, self.random.choice([1, size]), 2)
        return (f'{name} {sign}= {value[0]};',
                lambda env: env.update({name: combine(lambda a, b: wrap(do(a, b)), env[name], value[1](env))}))

    def write_call(self):
        """Calls a procedure whose parameters go in, out, or both ways. Each variable is there once."""
        if not self.procedures:
            return self.write_part()
        name, parameters, run = self.random.choice(self.procedures)
        free, arguments = [n for n in self.variables if n not in self.fixed], []
        for _, t, direction in parameters:
            alike = [n for n in free if self.variables[n] == t]
            if direction == 'in':
                arguments.append(self.write_value(*t))
            elif alike:
                chosen = self.random.choice(alike)
                free.remove(chosen)
                arguments.append((chosen, lambda env, chosen=chosen: env[chosen]))
            else:
                return self.write_declaration()

        def call(env):
            inner = {p[0]: copy.copy(a[1](env)) if p[2] != 'out' else None for p, a in zip(parameters, arguments)}
            run({**self.constants, **inner}, back := {})
            env.update({a[0]: back[p[0]] for p, a in zip(parameters, arguments) if p[2] != 'in'})
        return f'{name}({", ".join(a[0] for a in arguments)});', call

    def write_leave(self):
        test, other = (self.write_expression('bool', 1, 2) for _ in range(2))
        kinds = [('discard', Dropped)] + ([] if self.in_function else [('return', Ended)])
        kinds += [('break', Broken), ('continue', Continued)] * 3 if self.in_loop else []
        word, what = self.random.choice(kinds)
        self.has_left |= what in (Dropped, Ended)

        def run(env):
            if test[1](env) and other[1](env):
                raise what
        return f'if ({test[0]} && {other[0]}) {word};', run

    def write_loop(self, depth):
        """At most seven rounds: a counter sees to that."""
        end, counter = self.write_expression('int', 1, 1), self.new_name()
        outer, objects, was_in_loop = dict(self.variables), dict(self.objects), self.in_loop
        self.variables[counter] = 'int', 1
        self.fixed.add(counter)
        self.in_loop = True
        body = self.write_block(min(depth - 1, 1))
        self.in_loop = was_in_loop
        self.variables, self.objects = outer, objects
        form, limit = self.random.choice(['for', 'while', 'do']), self.new_name()

        def run(env):
            env[counter], most = 0, end[1](env) & 7
            while form == 'do' or env[counter] < most:
                env[counter] += form != 'for'
                try:
                    body[1](env)
                except Broken:
                    break
                except Continued:
                    pass
                env[counter] += form == 'for'
                if form == 'do' and env[counter] >= most:
                    break
        head = f'int {limit} = {end[0]} & 7;\n'
        if form == 'for':
            return f'{head}for (int {counter} = 0; {counter} < {limit}; ++{counter}) {body[0]}', run
        if form == 'while':
            return f'{head}int {counter} = 0;\nwhile ({counter}++ < {limit}) {body[0]}', run
        return f'{head}int {counter} = 0;\ndo {{\n++{counter};\n{body[0]}\n}} while ({counter} < {limit});', run

    def write_block(self, depth):
        objects = dict(self.objects)
        block = super().write_block(depth)
        self.objects = objects
        return block

    def write_statement(self, depth):
        choice = self.random.random()
        if choice < .08:
            return self.write_new_object()
        if choice < .2:
            return self.write_part()
        if choice < .28:
            return self.write_step()
        if choice < .34:
            return self.write_call()
        if choice < .37:
            return self.write_leave()
        if depth <= 0 or choice < .6:
            return self.write_assignment() if choice < .5 else self.write_declaration()
        return self.write_loop(depth) if choice < .75 else self.write_switch(depth) if choice < .85 else self.write_if(depth)

    def write_if(self, depth):
        test, yes = self.write_expression('bool', 1, 2), self.write_block(depth - 1)
        no = self.write_block(depth - 1) if self.chance(.6) else ('{}', lambda env: None)
        return f'if ({test[0]}) {yes[0]} else {no[0]}', lambda env: (yes if test[1](env) else no)[1](env)

    def write_switch(self, depth):
        """Some cases fall through, and the default stands anywhere."""
        chosen, was_in_loop = self.write_expression('int', 1, 2), self.in_loop
        self.in_loop = False  # a `break` would leave the switch
        labels = self.random.sample([0, 1, 2, 3, 'default'], 4)
        cases = [(label, self.write_block(depth - 1), self.chance(.7) or label == labels[-1]) for label in labels]
        self.in_loop = was_in_loop

        def run(env):
            value = chosen[1](env) & 3
            is_running = False
            for label, block, ends in cases:
                is_running |= label == (value if value in labels else 'default')
                if is_running:
                    block[1](env)
                    if ends:
                        return
        text = ''.join(f'{label if label == "default" else f"case {label}"}: {block[0]} {"break;" if ends else ""}\n'
                       for label, block, ends in cases)
        return f'switch ({chosen[0]} & 3) {{\n{text}}}', run

    # Functions

    def write_function(self):
        self.in_function = True
        text = super().write_function()
        self.in_function = False
        return text

    def write_procedure(self):
        parameters = [(self.new_name(), self.choose_type(), self.random.choice(['in', 'out', 'inout', 'inout']))
                      for _ in range(self.random.randint(1, 3))]
        self.variables = {n: t for n, t, direction in parameters if direction != 'out'}
        first = [(n, self.write_short_value(*t)) for n, t, direction in parameters if direction == 'out']
        self.variables = {n: t for n, t, _ in parameters}
        self.in_function = True
        body, name = self.write_block(2), self.new_name()
        self.in_function = False

        def run(env, back):
            for n, value in first:
                env[n] = value[1](env)
            body[1](env)
            back.update({n: env[n] for n, _, _ in parameters})
        self.procedures.append((name, parameters, run))
        declared = ', '.join(f'{direction} {name_type(*t)} {n}' for n, t, direction in parameters)
        return (f'void {name}({declared}) {{\n' + ''.join(f'{n} = {v[0]};\n' for n, v in first) + f'{body[0]}\n}}\n')

    def write_derivative(self):
        """How a variable differs from that of the neighbour, in a row or in a column."""
        names = [n for n, t in self.variables.items() if t[0] == 'float']
        if not names:
            return self.write_declaration()
        old, new = self.random.choice(names), self.new_name()
        size, (word, bit) = self.variables[old][1], self.random.choice([('dFdx', 1), ('dFdy', 2)])
        self.variables[new] = 'float', size

        def run(env):
            quad, place = env['quad'], env['place']
            env[new] = combine(lambda a, b: bound(b - a), quad[place & ~bit][old], quad[place | bit][old])
        return f'{name_type("float", size)} {new} = clamp(floor({word}({old})), -64.0, 64.0);', run

    def write(self):
        structures = ''.join(self.write_structure() for _ in range(self.random.randint(0, 2)))
        self.constants = dict(self.write_table() for _ in range(self.random.randint(0, 2)))
        tables = dict(self.objects)
        functions = ''
        for _ in range(self.random.randint(0, 4)):
            if self.chance(.5):
                functions += self.write_procedure()
            else:
                self.objects = {}
                functions += self.write_function()
            self.objects = dict(tables)

        quad, loads, words = [], '', [[] for _ in range(4)]
        for place in range(4):
            quad.append({'place': place, 'quad': quad, **self.constants})
        self.variables = {}
        for kind, count in ('float', 4), ('int', 4), ('uint', 2):
            for i in range(count):
                name, source = self.new_name(), {'float': 'f', 'int': 'i', 'uint': 'u'}[kind]
                self.variables[name] = kind, 1
                loads += f'{kind} {name} = {source}.{"xyzw"[i]};\n'
                for env, row in zip(quad, words):
                    env[name] = self.random.choice(CONSTANTS[kind])
                    row.append(env[name])

        body, results = '', [None] * 4
        for _ in range(self.random.randint(5, 14)):
            new = self.write_derivative() if not self.has_left and self.chance(.15) else self.write_statement(3)
            body += new[0] + '\n'
            for place, env in enumerate(quad):
                if results[place]:
                    continue
                try:
                    new[1](env)
                except (Dropped, Ended) as end:
                    results[place] = ['dropped' if isinstance(end, Dropped) else 0] * MOST_RESULTS
        shown = [(n + (f'.{"xyzw"[i]}' if size > 1 else ''), n, i)
                 for n, (_, size) in self.variables.items() for i in range(size)]
        shown = self.random.sample(shown, min(MOST_RESULTS, len(shown)))
        for place, env in enumerate(quad):
            values = [to_int(int(components(env[n])[i])) for _, n, i in shown] if not results[place] else []
            results[place] = results[place] or values + [0] * (MOST_RESULTS - len(values))
        stores = ''.join(f'r{i // 4}.{"xyzw"[i % 4]} = int({text});\n' for i, (text, _, _) in enumerate(shown))

        def write_inputs(first, last):
            return ' | '.join(' '.join(str(v if isinstance(v, float) else to_int(v)) for v in row[first:last])
                              for row in words)
        outputs = range(MOST_RESULTS // 4)
        tests = ''.join(f'// result r{i} i32 '
                        + ' | '.join('dropped' if row[0] == 'dropped' else ' '.join(map(str, row[4 * i:4 * i + 4]))
                                     for row in results) + '\n' for i in outputs)
        precision = self.random.choice(['highp', 'mediump'])
        return f'''#version 320 es
// input f f32 {write_inputs(0, 4)}
// input i i32 {write_inputs(4, 8)}
// input u i32 {write_inputs(8, 10)}
{tests}precision {precision} float;
precision highp int;
layout(location = 0) in vec4 f;
layout(location = 1) flat in ivec4 i;
layout(location = 2) flat in uvec2 u;
{''.join(f'layout(location = {i}) out ivec4 r{i};' + chr(10) for i in outputs)}{structures}{self.tables}{functions}
void main() {{
{''.join(f'r{i} = ivec4(0);' + chr(10) for i in outputs)}{loads}{body}{stores}}}
'''


if __name__ == '__main__':
    random_shaders.main(Fragment, '.frag')
