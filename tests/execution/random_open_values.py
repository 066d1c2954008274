#!/usr/bin/env python3
"""Writes random fragment shaders in which values that GLSL leaves open are everywhere, and runs them: quotients with 0, shifts
by too much, floats that no integer can hold, elements that a vector or an array doesn't have, variables without a value.

  random_open_values.py 17                          prints the shader of seed 17
  random_open_values.py --run 1 200 [PROCESSES]     runs these seeds; prints those that fail

The shaders of random_fragments.py compute such values in functions, loops, branches and constants, and branch on them. That
never changes anything else, whatever the values are; so all other results are known, and nothing of them may be lost.

  ctest random_open_values: --run 1 40
  ctest unwritten_parts: --run 1750008275 1750008275    # arrays that lack an element are chosen from in unrolled loops
  ctest unwritten_sums: --run 993005607 993005607    # without optimisation, a sum of nothing ends a loop
"""
import random_shaders
from random_fragments import Fragment

# What gives an open value for some of its operands: integers, unsigned ones and floats. Elements that an array doesn't have are
# asked for only by numbers that the optimiser finds out. Others may lead anywhere.
FORMS = [
    '{i} / {i}', '{i} / {i}', '{i} % {i}', 'int({u} / {u})', 'int({u} % {u})', '{i} << {i}', '{i} >> {i}', 'int({u} >> {u})',
    'int({f})', 'int({f})', 'int(uint({f}))', 'int({f} / {f})', 'int(sqrt({f}))', 'int(log2({f}))', 'int(pow({f}, {f}))',
    'bitfieldExtract({i}, {i}, {i})', 'int(bitfieldExtract({u}, {i}, {i}))', 'bitfieldInsert({i}, {i}, {i}, {i})',
    'abs({i})', '(-{i})', '{i} * {i}', '{i} + {i}', '{i} - {i}', 'clamp({i}, {i}, {i})', 'findMSB({i})',
    'ivec4(1, 2, 3, 4)[same({i})]', 'int(vec3(1.0, {f}, 2.0)[same({i})])', 'int(mat2({f}, 1, 2, 3)[same({i})].x)',
    'spare[same({n})]', 'spare[{i} & 3]', 'int[3](5, 6, {i})[same({n})]', 'int(ldexp({f}, {i}))', 'min({i} / {i}, {i})',
    '(ivec2({i}, {i}) / ivec2({i}, {i})).x', '(ivec3({i}) % ivec3({i}, 3, {i})).z', '({i} < {i} ? {i} : {i} / {i})']
SMALLEST = '(-2147483647 - 1)'
NUMBERS = {'i': ['0', '0', '(-1)', '(-1)', SMALLEST, SMALLEST, '2147483647', '1', '2', '31', '32', '33', '(-5)', '100'],
           'u': ['0u', '0u', '1u', '32u', '4294967295u', '2147483648u'],
           'f': ['0.0', '-1.0', '1.0e20', '-1.0e20', '0.5', '4294967296.0', '(1.0 / 0.0)', '3.0e9']}
KINDS = {'i': 'int', 'u': 'uint', 'f': 'float'}


class OpenValues(Fragment):
    def __init__(self, seed):
        super().__init__(seed)
        self.open = ['left']  # variables that may hold anything

    def write_operand(self, kind):
        choice = self.random.random()
        if choice < .35:
            number = self.random.choice(NUMBERS[kind])
            return f'same({number})' if kind == 'i' and self.chance(.7) else number
        counters = [n for n in self.variables if n in self.fixed] if kind == 'i' else []
        if counters and choice < .65:
            return self.random.choice(['{0}', '({0} - 1)', '({0} - 2)', '(-{0})', '(2147483647 + {0})']).format(
                self.random.choice(counters))
        if kind == 'i' and choice < .7:
            return self.random.choice(self.open)
        if kind == 'i' and choice < .75:
            return f'({self.random.choice(NUMBERS[kind])} + none)'
        functions, self.functions = self.functions, []  # they might drop the pixel
        value = self.write_expression(KINDS[kind], 1, 1)[0]
        self.functions = functions
        return value

    def write_open(self):
        """An integer with any value."""
        form = self.random.choice(FORMS)
        while '{n}' in form:
            form = form.replace('{n}', self.random.choice(NUMBERS['i']), 1)
        for kind in 'iuf':
            while f'{{{kind}}}' in form:
                form = form.replace(f'{{{kind}}}', self.write_operand(kind), 1)
        return f'({form})'

    def write_open_test(self):
        value = self.random.choice([self.write_open(), self.random.choice(self.open)])
        return f'{value} {self.random.choice(["==", "!=", "<", ">="])} {self.random.choice(["0", "1000", "-1", "none", "7"])}'

    def write_expression(self, kind, size, depth):
        """Some values are the same whatever an open one is."""
        new = super().write_expression(kind, size, depth)
        if depth < 2 or self.chance(.9):
            return new
        forms = ['({test} ? {x} : {x})', '(({open} | 1) != 0 ? {x} : {other})', '(({open} & 3) > 3 ? {other} : {x})',
                 '(none != 0 && {test} ? {other} : {x})', '({test} && none != 0 ? {other} : {x})',
                 '({test} || none == 0 ? {x} : {other})']
        if kind == 'int':
            forms += ['({x} + ({open} & none))', '({x} ^ ({open} * none))', '({x} - min({open} & 7, 0))']
        return self.random.choice(forms).format(
            x=new[0], test=self.write_open_test(), open=self.write_open(), other=self.write_leaf(kind, size)[0]), new[1]

    def write_open_statement(self, depth=2):
        """Changes nothing but open values."""
        name, form = self.random.choice(self.open), self.random.randrange(8 if depth else 3)
        inner = [self.write_open_statement(depth - 1) for _ in range(2)] if form > 2 else []
        if form == 0:
            return f'{name} = {self.write_open()};'
        if form == 1:
            return f'{name} {self.random.choice("+-^|/%")}= {self.write_open()};'
        if form == 2:
            return f'spare[{self.write_operand("i")} & 3] = {self.write_open()};'
        if form == 3:
            return f'if ({self.write_open_test()}) {{ {inner[0]} }}'
        if form == 4:
            return f'if ({self.write_open_test()}) {{ {inner[0]} }} else {{ {inner[1]} }}'
        if form == 5:
            return f'switch ({self.write_open()}) {{ case 0: {inner[0]} break; case 1000: {inner[1]} default: break; }}'
        counter = self.new_name()
        if form == 6:
            return f'for (int {counter} = 0; {counter} < ({self.write_open()} & 3); ++{counter}) {{ {inner[0]} }}'
        self.variables[counter] = 'int', 1
        self.fixed.add(counter)
        body = self.write_open_statement(depth - 1)
        del self.variables[counter]
        return f'for (int {counter} = -2; {counter} < 2; ++{counter}) {{ {body} }}'

    def write_same_value(self):
        """A known variable gets the value that it has, if an open one says so."""
        names = [n for n, t in self.variables.items() if t == ('int', 1) and n not in self.fixed]
        if not names:
            return self.write_open_statement()
        name = self.random.choice(names)
        return f'if ({self.write_open_test()}) {name} {self.random.choice("+-^|")}= none;'

    def write_statement(self, depth):
        choice = self.random.random()
        if choice > .3:
            return super().write_statement(depth)
        if choice < .1:
            name, value = self.new_name(), self.write_open()
            text = f'int {name}{self.random.choice(["", f" = {value}", f" = {value}"])};'
            self.open.append(name)
            return text, lambda env: None
        return self.write_same_value() if choice < .15 else self.write_open_statement(), lambda env: None

    def write_block(self, depth):
        outer = list(self.open)
        block = super().write_block(depth)
        self.open = outer
        return block

    def write(self):
        return super().write().replace('precision highp int;\n', '''precision highp int;
uniform int none;
int left, spare[4];
int same(int x) { return x; }  // the front end doesn't know it, the optimiser does
''', 1).replace('\n', '\n// uniform none i32 0\n', 1)


if __name__ == '__main__':
    random_shaders.main(OpenValues, '.frag')
