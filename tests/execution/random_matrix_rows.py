#!/usr/bin/env python3
"""Writes vertex shaders that multiply matrices of all sizes in rows, and keep products in variables, members and arrays that
change later. All values are whole and small, so each result is exact in whatever order it is computed.

  random_matrix_rows.py 17                     prints the shader of seed 17
  random_matrix_rows.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance; prints those that fail

  ctest random_matrix_rows: --run 1 60
"""
import random

import random_shaders

VERTICES = 3
SCALAR = 1, 1  # all types are columns and rows


class Number:
    """With a bound for all that any order of its sums has on the way."""
    limit = 0

    def __init__(self, value, bound=None):
        self.value, self.bound = value, abs(value) if bound is None else bound
        if self.bound > Number.limit:
            raise random_shaders.TooLarge

    def __add__(self, other):
        return Number(self.value + other.value, self.bound + other.bound)

    def __mul__(self, other):
        return Number(self.value * other.value, self.bound * other.bound)


def dot(a, b):
    total = a[0] * b[0]
    for x, y in zip(a[1:], b[1:]):
        total += x * y
    return total


def transpose(a):
    return [list(row) for row in zip(*a)]


def is_matrix(type_):
    return type_[0] > 1


def multiply(a, b):
    """What `a * b` gives; each is a list of columns."""
    shapes = [(len(x), len(x[0])) for x in (a, b)]
    if SCALAR in shapes:
        scalar, other = (a, b) if shapes[0] == SCALAR else (b, a)
        return [[scalar[0][0] * x for x in column] for column in other]
    if not is_matrix(shapes[0]):
        return [[dot(a[0], column) for column in b]] if is_matrix(shapes[1]) else [[x * y for x, y in zip(a[0], b[0])]]
    return [[dot(row, column) for row in transpose(a)] for column in b]


def add(a, b):
    return [[x + y for x, y in zip(*both)] for both in zip(a, b)]


def write_type(type_):
    columns, rows = type_
    return 'float' if type_ == SCALAR else f'mat{columns}x{rows}' if is_matrix(type_) else f'vec{rows}'


class Variable:
    def __init__(self, name, type_, can_change=True):
        self.name, self.type, self.can_change, self.value = name, type_, can_change, None


class Shader(random_shaders.Retrying):
    """What writes text also returns how to run it. `seen` is a list of variables; parts of structures and arrays are such, too."""

    def __init__(self, seed):
        self.random = random.Random(seed)

    def chance(self, share):
        return self.random.random() < share

    def new_name(self, letter):
        self.names += 1
        return f'{letter}{self.names}'

    # Expressions: a text that can be a factor, and a function that gives the value.

    def write_value(self, type_, seen, depth):
        choice = self.random.random()
        if depth <= 0 or choice < .35:
            found = [v for v in seen if v.type == type_]
            local = [v for v in found if v.can_change]
            if found:
                v = self.random.choice(local if local and self.chance(.7) else found)
                return v.name, lambda: v.value
            number = self.random.choice([1, 2])
            return f'{number}.0', lambda: [[Number(number)]]
        if choice < .7:
            text, run = self.write_row(type_, seen, depth)
            return f'({text})', run
        if choice < .76:
            (a, x), (b, y) = (self.write_row(type_, seen, depth - 1) for _ in range(2))
            return f'({a} + {b})', lambda: add(x(), y())
        if choice < .8:
            a, x = self.write_value(type_, seen, depth - 1)
            return f'(-{a})', lambda: multiply([[Number(-1)]], x())
        if choice < .84 and is_matrix(type_):
            a, x = self.write_row(type_[::-1], seen, depth - 1)
            return f'transpose({a})', lambda: transpose(x())
        if choice < .88 and is_matrix(type_):
            parts = [self.write_row((1, type_[1]), seen, depth - 1) for _ in range(type_[0])]
            return f'{write_type(type_)}({", ".join(a for a, _ in parts)})', lambda: [x()[0] for _, x in parts]
        if choice < .92:
            self.conditions += 1
            (c, test), (a, x), (b, y) = self.write_test(seen), *(self.write_row(type_, seen, depth - 1) for _ in range(2))
            self.conditions -= 1
            return f'({c} ? {a} : {b})', lambda: x() if test() else y()
        functions = [f for f in self.functions if f[1] == type_]
        if functions and choice < .95:
            name, _, parameters, call = self.random.choice(functions)
            arguments = [self.write_row(p.type, seen, depth - 1) for p in parameters]
            return f'{name}({", ".join(a for a, _ in arguments)})', lambda: call([x() for _, x in arguments])
        if self.conditions:
            return self.write_value(type_, seen, depth - 1)
        new = Variable(self.new_name('e'), type_)
        a, x = self.write_row(type_, seen, depth - 1)
        self.fresh.append(new)

        def run():
            new.value = x()
            return new.value
        return self.random.choice([f'({new.name} = {a})', f'({new.name} = {a}, {new.name})']), run

    def write_row(self, type_, seen, depth):
        """`a * 2.0 * b * v`, without brackets."""
        count, size = self.random.choice([0, 1, 1, 2, 2, 3]), lambda: self.random.choice(self.sizes)
        if type_ == SCALAR:
            types = [SCALAR]
        elif is_matrix(type_) or self.chance(.75):
            places = [type_[1], *(size() for _ in range(count)), type_[0]]
            types = [(b, a) for a, b in zip(places, places[1:])]
        else:
            places = [*(size() for _ in range(count)), type_[1]]
            types = [(1, places[0]), *((b, a) for a, b in zip(places, places[1:]))]
        while self.chance(.2):
            types.insert(self.random.randint(0, len(types)), SCALAR)
        factors = [self.write_value(t, seen, depth - 1) for t in types]
        texts = [a for a, _ in factors]

        def run():
            value = factors[0][1]()
            for _, x in factors[1:]:
                value = multiply(value, x())
            return value
        if len(texts) > 1 and self.chance(.1):
            return f'MUL({" * ".join(texts[:-1])}, {texts[-1]})', run
        return ' * '.join(texts), run

    def write_test(self, seen):
        (a, x), limit = self.write_value(SCALAR, seen, 0), self.random.randint(-1, 2)
        return f'{a} > {limit}.0', lambda: x()[0][0].value > limit

    # Statements: a text, and a function that runs it.

    def write_block(self, seen, depth):
        seen, parts = list(seen), [None] * self.random.randint(1, 5)
        for i in range(len(parts)):
            self.fresh = []
            text, run, new = self.write_statement(seen, depth)
            declared = ''.join(f'{write_type(v.type)} {v.name};\n' for v in self.fresh)
            parts[i] = declared + text, run
            seen += new + self.fresh
            self.fresh = []

        def run_all():
            for _, run in parts:
                run()
        return ''.join(text + '\n' for text, _ in parts), run_all

    def choose_type(self):
        return self.random.choice(self.types)

    def write_precision(self):
        return self.random.choice(['', 'mediump ', 'highp ']) if self.is_medium else ''

    def write_statement(self, seen, depth):
        choice = self.random.random()
        places = [v for v in seen if v.can_change]
        if choice < .35 or not places:
            return self.write_declaration(seen)
        v = self.random.choice(places)
        if choice < .5:
            a, x = self.write_row(v.type, seen, 2)

            def run():
                v.value = x()
            return f'{v.name} = {a};', run, []
        if choice < .55:
            a, x = self.write_row(v.type, seen, 2)

            def run():
                old = v.value
                v.value = add(old, x())
            return f'{v.name} += {a};', run, []
        if choice < .6:
            a, x = self.write_row((v.type[0],) * 2 if is_matrix(v.type) and self.chance(.5) else SCALAR, seen, 1)

            def run():
                old = v.value
                v.value = multiply(old, x())
            return f'{v.name} *= {a};', run, []
        if choice < .7 and is_matrix(v.type):
            return self.write_part(v, seen)
        if choice < .8 or depth <= 0:
            return self.write_output(seen)
        fresh, self.fresh = self.fresh, []
        c, test = self.write_test(seen)
        (a, x), (b, y) = (self.write_block(seen, depth - 1) for _ in range(2))
        self.fresh = fresh
        if choice < .86:
            return f'if ({c}) {{\n{a}}}', lambda: test() and x(), []
        if choice < .9:
            return f'if ({c}) {{\n{a}}} else {{\n{b}}}', lambda: x() if test() else y(), []
        if choice < .94:
            def run():
                if test():
                    x()
                y()
            return f'switch (int({c})) {{\ncase 1: {{\n{a}}}\ndefault: {{\n{b}}}\n}}', run, []
        count = self.random.randint(1, 3)

        def run():
            for _ in range(count):
                x()
        i = self.new_name('i')
        return self.random.choice([f'for (int {i} = 0; {i} < {count}; ++{i}) {{\n{a}}}',
                                   f'int {i} = 0;\ndo {{\n{a}}} while (++{i} < {count});']), run, []

    def write_declaration(self, seen):
        choice, new = self.random.random(), Variable(self.new_name('m'), self.choose_type())
        declared = f'{self.write_precision()}{write_type(new.type)} {new.name}'
        if choice < .2:
            parts = [Variable(f'{new.name}[{i}]', new.type) for i in range(2)]
        elif choice < .35:
            parts, declared = [Variable(f'{new.name}.{name}', t) for name, t in self.members], f'S {new.name}'
        else:
            parts = [new]
        values = [self.write_row(v.type, seen, 2) for v in parts]

        def run():
            for v, new in zip(parts, [x() for _, x in values]):
                v.value = new
        texts = [a for a, _ in values]
        if choice < .35:
            kind = 'S' if choice >= .2 else write_type(new.type) + '[2]'
            array = '[2]' if choice < .2 else ''
            if self.chance(.5):
                return f'{declared}{array} = {kind}({", ".join(texts)});', run, parts
            return f'{declared}{array};\n' + '\n'.join(f'{v.name} = {a};' for v, a in zip(parts, texts)), run, parts
        if choice < .5:
            self.conditions += 1
            (c, test), (b, y) = self.write_test(seen), self.write_row(new.type, seen, 2)
            self.conditions -= 1

            def choose():
                run()
                if not test():
                    new.value = y()
            if not self.fresh:  # what one side sets the other leaves open
                return f'{declared};\nif ({c}) {new.name} = {texts[0]}; else {new.name} = {b};', choose, parts
            return f'{declared} = {texts[0]};\nif (!({c})) {new.name} = {b};', choose, parts
        return (f'{declared};\n{new.name} = {texts[0]};' if choice < .6 else f'{declared} = {texts[0]};'), run, parts

    def write_part(self, v, seen):
        i, j = self.random.randrange(v.type[0]), self.random.randrange(v.type[1])
        if self.chance(.5):
            a, x = self.write_row((1, v.type[1]), seen, 2)

            def run():
                column = x()[0]
                v.value = [*v.value[:i], column, *v.value[i + 1:]]
            return f'{v.name}[{i}] = {a};', run, []
        a, x = self.write_row(SCALAR, seen, 2)

        def run():
            new, v.value = x()[0][0], [list(column) for column in v.value]
            v.value[i][j] = new
        return f'{v.name}[{i}]' + self.random.choice([f'[{j}]', f'.{"xyzw"[j]}']) + f' = {a};', run, []

    def write_output(self, seen):
        out = self.random.choice(self.outputs)
        a, x = self.write_row(out.type, seen, 3)

        def run():
            out.value = add(out.value, x())
        return f'{out.name} += {a};', run, []

    def write_function(self, globals_):
        parameters = [Variable(self.new_name('p'), self.choose_type()) for _ in range(self.random.randint(0, 2))]
        type_, name, outputs = self.choose_type(), self.new_name('f'), self.outputs
        self.outputs = [Variable(self.new_name('o'), (1, self.sizes[0]))]
        seen = [v for v in globals_ if not v.can_change] + parameters + self.outputs
        start = self.outputs[0]
        body, run = self.write_block(seen, 1)
        self.fresh = []
        self.conditions += 1
        a, x = self.write_row(type_, seen, 2)
        self.conditions -= 1
        self.outputs = outputs

        def call(values):
            for p, value in zip(parameters, values):
                p.value = value
            start.value = [[Number(0)] * start.type[1]]
            run()
            return x()
        words = ', '.join(f'{write_type(p.type)} {p.name}' for p in parameters)
        text = f'{write_type(type_)} {name}({words}) {{\n{write_type(start.type)} {start.name} = {write_type(start.type)}(0.0);\n'
        self.functions.append((name, type_, parameters, call))
        return f'{text}{body}return {a};\n}}\n'

    def choose_numbers(self, type_):
        return [[Number(self.random.choice([-1, 0, 1, 1, 2])) for _ in range(type_[1])] for _ in range(type_[0])]

    def try_to_write(self):
        self.names = self.conditions = 0
        self.functions, self.fresh = [], []
        self.is_medium = self.chance(.2)
        Number.limit = 1 << (11 if self.is_medium else 24)
        self.sizes = self.random.choice([[2], [3], [4], [4], [2, 3], [3, 4], [2, 4]])
        self.types = [(a, b) for a in self.sizes for b in self.sizes]
        self.members = [('a', self.choose_type()), ('b', self.choose_type())]
        head, text, uniforms = '', '', []

        def set_uniform(name, type_):
            uniforms.append(Variable(name, type_, can_change=False))
            uniforms[-1].value = self.choose_numbers(type_)
            return ' '.join(str(x.value) for column in uniforms[-1].value for x in column)
        for type_ in self.types:
            for _ in range(2):
                name = self.new_name('u')
                head += f'// uniform {name} f32 {set_uniform(name, type_)}\n'
                text += f'uniform {self.write_precision()}{write_type(type_)} {name};\n'
            name = self.new_name('t')
            head += f'// uniform {name} f32 {set_uniform(f"{name}[0]", type_)} {set_uniform(f"{name}[1]", type_)}\n'
            text += f'uniform {write_type(type_)} {name}[2];\n'
        text += f'struct S {{ {" ".join(f"{write_type(t)} {name};" for name, t in self.members)} }};\nuniform S s;\n'
        for name, type_ in self.members:
            head += f'// uniform s.{name} f32 {set_uniform(f"s.{name}", type_)}\n'
        block, words = '', []
        for type_ in self.types:
            name, by_rows = self.new_name('b'), self.chance(.5)
            set_uniform(name, type_)
            block += f'layout({"row" if by_rows else "column"}_major) {write_type(type_)} {name}; '
            for line in transpose(uniforms[-1].value) if by_rows else uniforms[-1].value:
                words += [*(x.value for x in line), 0, 0][:4] if len(line) < 4 else [x.value for x in line]
        head += f'// uniform Block f32 {" ".join(map(str, words))}\n'
        text += f'layout(std140) uniform Block {{ {block}}};\n'
        head += f'// uniform k f32 {set_uniform("k", SCALAR)}\n'
        text += 'uniform float k;\n'
        inputs = [Variable(self.new_name('v'), (1, size), can_change=False) for size in self.sizes for _ in range(2)]
        given = [[self.choose_numbers(v.type) for v in inputs] for _ in range(VERTICES)]
        for i, v in enumerate(inputs):
            numbers = ' '.join(str(x.value) for vertex in given for x in vertex[i][0])
            head += f'// input {v.name} f32 {numbers}\n'
            text += f'in {write_type(v.type)} {v.name};\n'
        self.outputs = [Variable(f'o{n}', (1, self.random.choice(self.sizes))) for n in range(3)]
        text += ''.join(f'out {write_type(v.type)} {v.name};\n' for v in self.outputs)
        if self.chance(.1):
            text += 'precise gl_Position;\n'
        if self.chance(.1):
            text += 'invariant gl_Position;\n'
        globals_ = [Variable(self.new_name('g'), self.choose_type()) for _ in range(2)]
        values = [self.random.choice([u for u in uniforms if u.type == g.type]) for g in globals_]
        text += ''.join(f'{write_type(g.type)} {g.name};\n' for g in globals_)
        text += ''.join(self.write_function(uniforms + inputs) for _ in range(self.random.choice([0, 0, 1, 2])))
        body, run = self.write_block(uniforms + inputs + globals_, 2)
        self.fresh = []
        last = [self.write_output(uniforms + inputs + globals_) for _ in range(2)]
        results = []
        for vertex in given:
            for v, value in zip(inputs, vertex):
                v.value = value
            for g, u in zip(globals_, values):
                g.value = u.value
            for out in self.outputs:
                out.value = [[Number(0)] * out.type[1]]
            run()
            for _, step, _ in last:
                step()
            results.append([out.value[0] for out in self.outputs])
        for i, out in enumerate(self.outputs):
            head += f'// result {out.name} f32 {" ".join(str(x.value) for vertex in results for x in vertex[i])}\n'
        starts = ''.join(f'{g.name} = {u.name};\n' for g, u in zip(globals_, values))
        starts += ''.join(f'{o.name} = {write_type(o.type)}(0.0);\n' for o in self.outputs)
        ends = ''.join(f'{write_type(v.type)} {v.name};\n' for v in self.fresh) + ''.join(f'{a}\n' for a, _, _ in last)
        return (f'#version 320 es\n{head}#define MUL(a, b) a * b\n{text}void main() {{\n{starts}{body}{ends}'
                'gl_Position = vec4(0.0);\n}\n')


if __name__ == '__main__':
    random_shaders.main(Shader, '.vert')
