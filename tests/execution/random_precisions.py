#!/usr/bin/env python3
"""Writes random compute shaders that mix mediump and highp everywhere, and runs them.

  random_precisions.py 17             prints the shader of seed 17
  random_precisions.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance;
                                                  prints those that fail

All numbers fit into 16 bits, also those in between, so that no precision changes a result. To know that, the script computes
each piece while it writes it, and writes another one when it wouldn't be exact.

  ctest random_precisions: --run 1 40
  ctest mixed_sums: --run 1050003191 1050003191  # a sum becomes a half behind a branch, where the chip adds products to floats
  ctest wide_integers: --run 33810669 33810669  # what is cut out of a larger number has no sign of its own
  ctest wide_products: --run 33810900 33810900  # x * 65535 of 16 bits is -x
"""
import copy
import random
import re

import random_blocks
import random_shaders
from feature_rows import ATOMICS, OUT_ROWS, ROWS
from feature_types import Type, find, list_uniforms, make_array, make_value, to_word, write_uniform
from random_shaders import COMPARISONS, OPERATIONS, combine, components, name_type

NUMBERS = {'float': [0.0, 1.0, 2.0, 3.0, -1.0, 0.5, 0.25, -1.5, 4.0, -2.0, 7.0, 2.5, -0.75, 31.0],
           'int': [0, 1, 2, 3, -1, -2, 5, 7, -9, 16, 100, -300, 1000, 20000, 32767, -32768],
           'uint': [0, 1, 2, 3, 5, 7, 16, 100, 255, 4000, 32768, 65535], 'bool': [False, True]}
# What needs more than 16 bits in between
WIDE = re.compile(r'\d{5}|& 31|< 32|> 31|8, 12|clamp\(floor')
NARROW_ROWS = {kind: [row for row in OPERATIONS.get(kind, []) + ROWS[kind] if not WIDE.search(row[0])] for kind in ROWS}
NARROW_ROWS['float'] += [('({} * {})', '= 1', lambda a, b: a * b), ('({} * {})', '1 =', lambda a, b: a * b)]
NARROW_ROWS['uint'] += [('{type}(abs({}))', 'small', lambda a: int(abs(a)))]
CHANGES = {'+': lambda a, b: a + b, '-': lambda a, b: a - b, '*': lambda a, b: a * b, '&': lambda a, b: a & b,
           '|': lambda a, b: a | b, '^': lambda a, b: a ^ b}


class Inexact(Exception):
    """16 bits don't hold a number."""


def check(kind, x):
    """Floats are small enough for sums and products in any order."""
    if kind == 'float' and (abs(x) > 64 or x * 8 % 1):
        raise Inexact
    if kind == 'int' and not -32768 <= x < 32768 or kind == 'uint' and not 0 <= x < 65536:
        raise Inexact
    return x


def add_products(a, b):
    products = [check('float', x * y) for x, y in zip(a, b)]
    check('float', sum(map(abs, products)))
    return sum(products)


def multiply(a, b):
    """Matrices are lists of columns."""
    return [[add_products(row, column) for row in zip(*a)] for column in b]


def make_vector(kind, size):
    return Type(name_type(kind, size), kind, size)


def make_matrix(columns, rows):
    return Type(f'mat{columns}x{rows}', 'float', rows, columns)


def is_vector(t):
    return not t.element and t.members is None and t.columns == 1


def get_items(t):
    """The types of what a constructor takes."""
    if t.members is not None:
        return [member for _, member in t.members]
    if t.element:
        return [t.element] * t.count
    return [make_vector(t.base, t.rows)] * t.columns if t.columns > 1 else [make_vector(t.base, 1)] * t.rows


class Shader:
    def __init__(self, seed):
        self.random = random.Random(seed)
        self.medium = self.random.choice([.2, .5, .5, .8, 1])
        self.count, self.bindings = 0, 3
        self.structures, self.constants, self.texels = [], {}, {}
        self.tests, self.globals, self.functions = ['uniform zero i32 0'], '', ''
        self.types, self.values = {}, {}  # of the variables that can be read
        self.world = set()  # those that functions can read, too
        self.fixed, self.shared = set(), set()  # that can't be written; that atomic operations can change

    def chance(self, share):
        return self.random.random() < share

    def new_name(self):
        self.count += 1
        return f'v{self.count}'

    def declare(self, t, name):
        inner = t
        while inner.element:
            inner = inner.element
        if inner.members is not None or inner.base == 'bool' or self.chance(.1):
            return t.declare(name)
        return f'{self.choose_precision()} {t.declare(name)}'

    def choose_precision(self):
        return 'mediump' if self.chance(self.medium) else 'highp'

    def choose_type(self, depth=2, has_bool=True):
        choice = self.random.random()
        if depth and choice < .15:
            return make_array(self.choose_type(depth - 1, has_bool), self.random.randint(1, 3))
        if depth and choice < .3:
            old = [s for s in self.structures if has_bool or all(t.base != 'bool' for _, t in s.get_parts())]
            if old and self.chance(.6):
                return self.random.choice(old)
            members = [(f'm{i}', self.choose_type(depth - 1, has_bool)) for i in range(self.random.randint(1, 4))]
            new = Type(f'S{len(self.structures)}', members=members)
            self.structures.append(new)
            lines = ''.join(f'  {self.declare(t, name)};\n' for name, t in members)
            self.globals += f'struct {new.name} {{\n{lines}}};\n'
            return new
        if choice < .45:
            return make_matrix(self.random.randint(2, 4), self.random.randint(2, 4))
        return make_vector(self.random.choice(['float', 'int', 'uint', 'bool'][:3 + has_bool]), self.random.randint(1, 4))

    def add_variable(self, name, t, value):
        self.types[name], self.values[name] = t, copy.deepcopy(value)

    # What the shader is given

    def add_uniform(self):
        t, name = self.choose_type(has_bool=False), self.new_name()
        value = make_value(self.random, t, NUMBERS)
        self.tests += [write_uniform(*uniform) for uniform in list_uniforms(t, value, name)]
        self.globals += f'uniform {self.declare(t, name)};\n'
        self.add_variable(name, t, value)
        self.fixed.add(name)

    def add_block(self):
        number, is_buffer = self.bindings, self.chance(.6)
        self.bindings += 1
        rules, row_major = 'std430' if is_buffer and self.chance(.6) else 'std140', self.chance(.3)
        members = [(f'b{number}m{i}', self.choose_type(has_bool=False)) for i in range(self.random.randint(1, 4))]
        block = Type(f'B{number}', members=members)
        value = make_value(self.random, block, NUMBERS)
        words = {word: ('uint', to_word(base, find(value, path)))
                 for path, base, word in block.scalars(rules, row_major, 0, ())}
        kind = 'buffer' if is_buffer else 'uniform'
        self.tests.append(f'{kind} B{number} i32 {random_blocks.get_words(words, block.layout(rules, row_major)[1])}')
        lines = ''.join(f'  {self.declare(t, name)};\n' for name, t in members)
        instance = f'b{number}' if self.chance(.5) else ''
        self.globals += (f'layout({rules}, {"row" if row_major else "column"}_major, binding = {number}) {kind} B{number} '
                         f'{{\n{lines}}} {instance};\n')
        for name, t in members:
            path = f'{instance}.{name}' if instance else name
            self.add_variable(path, t, value[name])
            (self.shared if is_buffer else self.fixed).add(path)

    def add_memory(self):
        """A global or shared variable. Returns the statement that sets it."""
        t, name, is_shared = self.choose_type(), self.new_name(), self.chance(.6)
        text, value = self.write_expression(t, 1)
        self.globals += f'{"shared " if is_shared else ""}{self.declare(t, name)};\n'
        self.add_variable(name, t, value)
        if is_shared:
            self.shared.add(name)
        return f'{name} = {text};\n'

    # Parts of variables

    def choose_part(self, is_right, names):
        """The text of a part whose type is right, its path in self.values, and its type."""
        names = self.random.sample(names, len(names))
        for name in names:
            parts = [part for part in self.types[name].get_parts() if is_right(part[1])]
            if parts:
                break
        else:
            raise Inexact
        steps, t = self.random.choice(parts)
        text, path = name, [name]
        for step in steps:
            path.append(step if isinstance(step, str) else self.random.randrange(step))
            index = isinstance(step, int) and self.write_number(self.random.choice(['int', 'uint']), path[-1])
            text += f'[{index}]' if index else f'.{step}'
        return text, path, t

    def choose_target(self, is_right, names=None):
        """The text of something that can be written, its type and its path."""
        if names is None:
            names = [name for name in self.types if name not in self.fixed]
        text, path, t = self.choose_part(is_right, names)
        return text, t, path

    def store(self, path, value):
        find(self.values, path[:-1])[path[-1]] = copy.deepcopy(value)

    # Expressions. Each is a text and its value.

    def write_number(self, kind, value):
        if kind == 'bool' and self.chance(.5):
            return f'({self.write_number("int", int(value))} == 1)'
        if kind == 'bool' or self.chance(.5):
            text = str(value).lower() + ('u' if kind == 'uint' else '')
            return f'({text})' if text[0] == '-' else text
        key = kind, value, self.random.randrange(2)
        if key not in self.constants:
            name = self.constants[key] = f'c{len(self.constants)}'
            self.tests.append(write_uniform(name, make_vector(kind, 1), value))
        return self.constants[key]

    def write_constant(self, t, value):
        if is_vector(t) and t.rows == 1:
            return self.write_number(t.base, value)
        values = value.values() if isinstance(value, dict) else value
        return f'{t.declare("")}({", ".join(self.write_constant(*item) for item in zip(get_items(t), values))})'

    def write_expression(self, t, depth):
        for _ in range(20 if depth else 0):
            try:
                return self.write_operation(t, depth - 1)
            except Inexact:
                pass
        if self.chance(.8):
            try:
                text, path, _ = self.choose_part(t.is_same, list(self.types))
                return text, copy.deepcopy(find(self.values, path))
            except Inexact:
                pass
        value = make_value(self.random, t, NUMBERS)
        return self.write_constant(t, value), value

    def write_operation(self, t, depth):
        if self.chance(.2):
            return self.write_expression(t, 0)
        if is_vector(t) and self.chance(.7):
            return self.write_row(t, depth)
        text, types, function = self.random.choice(self.list_forms(t))
        arguments = [self.write_expression(argument, depth) for argument in types]
        return text.format(*(a[0] for a in arguments)), function(*(a[1] for a in arguments))

    def write_row(self, t, depth):
        text, parameters, function, *sizes = self.random.choice(NARROW_ROWS[t.base])
        if sizes and t.rows not in sizes[0]:
            raise Inexact
        texts, values = [], []
        for parameter in parameters.split():
            kind, _, size = parameter.partition(':')
            size = int(size or (1 if kind == '1' else t.rows))
            argument = make_vector({'=': t.base, '1': t.base, 'small': 'float'}.get(kind, kind), size)
            new, value = self.write_expression(argument, depth)
            if kind == 'small':
                new, value = f'clamp(floor({new}), -8.0, 8.0)', combine(lambda x: max(-8.0, min(8.0, x // 1)), value)
            texts.append(new)
            values.append(value)
        value = function(*values) if ':' in parameters else combine(function, *values)
        return text.format(*texts, type=t.name), combine(lambda x: check(t.base, x), value)

    def list_forms(self, t):
        """Rows of a text, the types of its arguments, and what it gives: operations for more than vectors."""
        forms = [(f'{t.declare("")}({", ".join(["{}"] * len(get_items(t)))})', get_items(t),
                  lambda *a: dict(zip((name for name, _ in t.members), a)) if t.members is not None else
                  a[0] if is_vector(t) and t.rows == 1 else list(a))]
        if not t.element:
            forms.append(('({} ? {} : {})', [make_vector('bool', 1), t, t], lambda test, a, b: a if test else b))
        size = self.random.randint(2, 4)
        if is_vector(t):
            places = [self.random.randrange(size) for _ in range(t.rows)]
            forms.append((f'{{}}.{"".join("xyzw"[i] for i in places)}', [make_vector(t.base, size)],
                          lambda a: [a[i] for i in places] if t.rows > 1 else a[places[0]]))
            if t.base == 'bool':
                return forms + (self.list_comparisons() if t.rows == 1 else [])
            if t.base == 'float' and t.rows > 1:
                vector = make_vector('float', size)
                forms += [('({} * {})', [make_matrix(size, t.rows), vector], lambda a, b: multiply(a, [b])[0]),
                          ('({} * {})', [vector, make_matrix(t.rows, size)], lambda a, b: [add_products(a, c) for c in b])]
            if t.base == 'float' and t.rows == 4 and self.texels:
                name, place = self.random.choice(list(self.texels)), self.random.randrange(2)
                at = f'ivec2({self.write_number("int", place)}, 0)'
                forms += [(f'texelFetch({name}, {at}, 0)', [], lambda: list(self.texels[name][place]))] * 3
        elif not t.element and t.members is None:
            scalar, column, row = (make_vector('float', n) for n in (1, t.rows, t.columns))

            def each(function):
                return lambda *m: [[check('float', function(*x)) for x in zip(*c)] for c in zip(*m)]
            forms += [('({} + {})', [t, t], each(lambda a, b: a + b)), ('({} - {})', [t, t], each(lambda a, b: a - b)),
                      ('(-{})', [t], each(lambda a: -a)), ('matrixCompMult({}, {})', [t, t], each(lambda a, b: a * b)),
                      ('({} * {})', [t, scalar], lambda m, s: each(lambda a: a * s)(m)),
                      ('transpose({})', [make_matrix(t.rows, t.columns)], lambda m: [list(c) for c in zip(*m)]),
                      ('outerProduct({}, {})', [column, row], lambda a, b: multiply([a], [[x] for x in b])),
                      ('({} * {})', [make_matrix(size, t.rows), make_matrix(t.columns, size)], multiply)]
        return forms

    def list_comparisons(self):
        sign, _, function = self.random.choice(COMPARISONS)
        number = make_vector(self.random.choice(['float', 'int', 'uint']), 1)
        whole = self.types[self.random.choice(list(self.types))] if self.types else number
        return [(f'({{}} {sign} {{}})', [number, number], function), ('({} == {})', [whole, whole], lambda a, b: a == b)]

    # Statements

    def write_statement(self, depth):
        writers = [self.write_declaration, self.write_assignment, self.write_assignment, self.write_change, self.write_atomic,
                   self.write_outputs, self.write_copy]
        if depth:
            writers += [self.write_branch, self.write_branch, self.write_call, self.write_call]
        while True:
            types, values = dict(self.types), copy.deepcopy(self.values)
            try:
                return self.random.choice(writers)(depth)
            except Inexact:
                self.types, self.values = types, values

    def write_declaration(self, _):
        t, name = self.choose_type(), self.new_name()
        text, value = self.write_expression(t, 3)
        self.add_variable(name, t, value)
        return f'{self.declare(t, name)} = {text};\n'

    def write_assignment(self, _):
        target, t, path = self.choose_target(lambda t: True)
        if is_vector(t) and t.rows > 1 and self.chance(.5):
            places = self.random.sample(range(t.rows), self.random.randint(1, t.rows))
            text, value = self.write_expression(make_vector(t.base, len(places)), 3)
            for place, x in zip(places, components(value)):
                self.store([*path, place], x)
            return f'{target}.{"".join("xyzw"[i] for i in places)} = {text};\n'
        text, value = self.write_expression(t, 3)
        self.store(path, value)
        return f'{target} = {text};\n'

    def write_change(self, _):
        target, t, path = self.choose_target(lambda t: is_vector(t) and t.base != 'bool')
        sign = self.random.choice('+-*' if t.base == 'float' else list(CHANGES))
        text, value = self.write_expression(make_vector(t.base, self.random.choice([1, t.rows])), 2)
        self.store(path, combine(lambda a, b: check(t.base, CHANGES[sign](a, b)), find(self.values, path), value))
        return f'{target} {sign}= {text};\n'

    def write_atomic(self, _):
        names = [name for name in self.types if name in self.shared]
        target, t, path = self.choose_target(lambda t: is_vector(t) and t.rows == 1 and t.base in ('int', 'uint'), names)
        operation, (_, function) = self.random.choice(list(ATOMICS.items()))
        text, value = self.write_expression(t, 2)
        old, name = find(self.values, path), self.new_name()
        self.store(path, check(t.base, function(old, value)))
        self.add_variable(name, t, old)
        return f'{self.declare(t, name)} = atomic{operation}({target}, {text});\n'

    def write_outputs(self, _):
        """A function that gives several results."""
        text, results, parameters, function = self.random.choice(OUT_ROWS)
        kinds, size = results.split(), self.random.randint(1, 4)
        arguments = [self.write_expression(make_vector('float' if kind == 'small' else kind, size), 2)
                     for kind in parameters.split()]
        rows = [function(*values) for values in zip(*(components(a[1]) for a in arguments))]
        targets = [self.choose_target(make_vector(kind, size).is_same) for kind in kinds[1:]]
        if len({path[0] for _, _, path in targets}) < len(targets):
            raise Inexact
        values = [None if kind == 'void' else [check(kind, x) for x in column] for kind, column in zip(kinds, zip(*rows))]
        values = [value if size > 1 or value is None else value[0] for value in values]
        for (_, _, path), value in zip(targets, values[1:]):
            self.store(path, value)
        call = text.format(*(a[0] for a in arguments), *(target for target, _, _ in targets))
        if kinds[0] == 'void':
            return f'{call};\n'
        t, name = make_vector(kinds[0], size), self.new_name()
        self.add_variable(name, t, values[0])
        return f'{self.declare(t, name)} = {call};\n'

    def write_copy(self, _):
        """A loop that copies an array or a matrix."""
        target, t, path = self.choose_target(lambda t: t.element or t.members is None and t.columns > 1)
        source, old, _ = self.choose_part(t.is_same, list(self.types))
        self.store(path, find(self.values, old))
        counter, kind = self.new_name(), self.random.choice(['int', 'uint'])
        end = self.write_number(kind, t.count if t.element else t.columns)
        return (f'for ({self.declare(make_vector(kind, 1), counter)} = {kind}(0); {counter} < {end}; ++{counter})\n'
                f'{target}[{counter}] = {source}[{counter}];\n')

    def write_block(self, depth, is_run=True):
        types, values = self.types, copy.deepcopy(self.values)
        self.types = dict(types)
        text = ''.join(self.write_statement(depth - 1) for _ in range(self.random.randint(1, 3)))
        self.types = types
        if not is_run:
            self.values = values
        return f'{{\n{text}}}'

    def write_branch(self, depth):
        test, value = self.write_expression(make_vector('bool', 1), 2)
        return f'if ({test}) {self.write_block(depth, value)} else {self.write_block(depth, not value)}\n'

    def write_call(self, depth):
        """A function of its own, which changes some of its arguments and global variables."""
        parameters, arguments, results, begin = [], [], [], ''
        own = {name: t for name, t in self.types.items() if name in self.world}
        for _ in range(self.random.randint(1, 4)):
            way, name = self.random.choice(['in', 'const in', 'out', 'inout']), self.new_name()
            if way in ('out', 'inout'):
                text, t, path = self.choose_target(lambda t: True)
                if path[0] in [old[0] for old, _ in results]:
                    continue
                results.append((path, name))
                value = find(self.values, path)
            else:
                t = self.choose_type()
                text, value = self.write_expression(t, 2)
            arguments.append((name, t, value, way))
            parameters.append((f'{way} {self.declare(t, name)}', text))
        for name, t, value, way in arguments:
            if way != 'out':
                self.add_variable(name, t, value)
                own[name] = t
            if way == 'const in':
                self.fixed.add(name)
        outer, self.types = self.types, own
        for name, t, _, way in arguments:
            if way == 'out':
                text, value = self.write_expression(t, 2)
                self.add_variable(name, t, value)
                begin += f'{name} = {text};\n'
        body = ''.join(self.write_statement(depth - 1) for _ in range(self.random.randint(0, 2)))
        t, name, result = self.choose_type(), self.new_name(), self.new_name()
        text, value = self.write_expression(t, 2)
        self.functions += (f'{self.declare(t, "")} {name}({", ".join(p[0] for p in parameters)}) {{\n{begin}{body}'
                           f'return {text};\n}}\n')
        self.types = {name: t for name, t in outer.items() if name not in [a[0] for a in arguments]}
        for path, parameter in results:
            self.store(path, self.values[parameter])
        self.add_variable(result, t, value)
        return f'{self.declare(t, result)} = {name}({", ".join(p[1] for p in parameters)});\n'

    # The shader

    def add_texture(self):
        name = self.new_name()
        self.texels[name] = make_value(self.random, make_array(make_vector('float', 4), 2), NUMBERS)
        self.tests.append(f'texture {name} 2x1 ' + ' | '.join(' '.join(map(str, texel)) for texel in self.texels[name]))
        self.globals += f'uniform {self.choose_precision()} sampler2D {name};\n'

    def write(self):
        for _ in range(self.random.randint(0, 2)):
            self.add_texture()
        for _ in range(self.random.randint(1, 3)):
            self.random.choice([self.add_uniform, self.add_block, self.add_block])()
        body = ''.join(self.add_memory() for _ in range(self.random.randint(0, 3)))
        self.world = set(self.types)
        body += ''.join(self.write_statement(2) for _ in range(self.random.randint(3, 12)))
        results = {'float': [], 'int': [], 'uint': []}
        for name in self.random.sample(list(self.types), min(len(self.types), 6)):
            for path, base, _ in self.types[name].scalars('scalar', False, 0, ()):
                kind = 'int' if base == 'bool' else base
                text = name + ''.join(f'.{step}' if isinstance(step, str) else f'[{step}]' for step in path)
                body += f'r_{kind}[{len(results[kind])}] = {kind}({text});\n'
                results[kind].append(find(self.values[name], path))
        buffers = ''
        for binding, (kind, values) in enumerate(results.items()):
            values = values or [0]
            numbers = ' '.join(str(x + 0 if kind == 'float' else int(x)) for x in values)
            self.tests += [f'buffer R{binding} i32 {len(values)} * 0',
                           f'result R{binding} {"f32" if kind == "float" else "i32"} {numbers}']
            buffers += (f'layout(std430, binding = {binding}) buffer R{binding} '
                        f'{{ highp {kind} r_{kind}[{len(values)}]; }};\n')
        constants = ''.join(f'uniform {self.choose_precision()} {kind} {name};\n'
                            for (kind, *_), name in self.constants.items())
        tests = ''.join(f'// {test}\n' for test in self.tests)
        return (f'#version 320 es\n{tests}precision {self.choose_precision()} float;\nprecision {self.choose_precision()} int;\n'
                f'layout(local_size_x = 1) in;\nuniform int zero;\n{buffers}{constants}{self.globals}{self.functions}'
                f'void main() {{\n{body}}}\n')


if __name__ == '__main__':
    random_shaders.main(Shader, '.comp')
