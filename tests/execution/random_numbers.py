#!/usr/bin/env python3
"""Writes compute shaders that calculate with numbers in the text and with truth values alone. These have no precision of their
own, but that of what the result is for. So for something highp, they must give the same below a default of mediump as below highp.

  random_numbers.py 17             prints the shader of seed 17
  random_numbers.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance; prints those that fail

  ctest random_numbers: --run 1 60
"""
import random

import random_shaders
from random_shaders import name_type

# Some need more than 16 bits, and sums and products of the others do.
NUMBERS = {'float': ['43758.5453', '0.1', '2.0', '-3.7', '1234.567', '300.25', '0.001', '1.0'],
           'int': ['70001', '-5', '2', '123457', '300', '1', '-40000'], 'uint': ['70001u', '5u', '2u', '123457u', '300u', '40000u']}
TRUTHS = ['b', '!b', 'c', '(b && c)', '(b != c)']
ANY = ['({} + {})', '({} - {})', '({} * {})', '(- {})', 'max({}, {})', 'min({}, {})', 'clamp({}, {}, {})']
FORMS = {'float': ANY + ['abs({})', 'floor({})', 'mix({}, {}, {})', 'fract({})', 'sqrt(abs({}))', 'step({}, {})'],
         'int': ANY + ['({} & {})', '({} | {})', '({} ^ {})', '({} >> 1)', '(~{})'],
         'uint': ANY + ['({} & {})', '({} | {})', '({} ^ {})', '({} >> 1)', '(~{})']}
# From another kind of number, all of whose bits may count.
CONVERSIONS = {'float': ['float({int})', 'float({uint})', 'uintBitsToFloat(floatBitsToUint({float}))', 'dot({float}, {float})'],
               'int': ['int({float})', 'int({uint})', 'floatBitsToInt({float})'], 'uint': ['uint({int})', 'floatBitsToUint({float})']}
# What the result is for: what stands outside, and what sets `x`.
USES = [('', 'highp {type} y = {value}; x = y;'), ('', 'x = {value};'), ('', 'x = {one} * {value};'), ('', 'x = {value} * {one};'),
        ('', 'x = {type}({one}); x += {value};'), ('', 'highp {type} y[2] = {type}[2]({value}, {value}); x = y[int(one)];'),
        ('struct S_{i} {{ highp {type} a; }};', 'S_{i} s = S_{i}({value}); x = s.a;'),
        ('highp {type} f_{i}(highp {type} p) {{ return p * {one}; }}', 'x = f_{i}({value});'),
        ('highp {type} f_{i}() {{ return {value}; }}', 'x = f_{i}();')]
COUNT = 8


class Shader:
    def __init__(self, seed):
        self.random = random.Random(seed)

    def write_value(self, kind, size, depth):
        choice, truth = self.random.random(), self.random.choice(TRUTHS)
        if size > 1 and (not depth or choice < .2):
            parts = [self.write_value(kind, 1, max(depth - 1, 0)) for _ in range(self.random.choice([1, size]))]
            return f'{name_type(kind, size)}({", ".join(parts)})'
        if not depth:
            return self.random.choice(NUMBERS[kind]) if choice < .7 else f'{kind}({truth})'
        if choice < .4:
            return f'({truth} ? {self.write_value(kind, size, depth - 1)} : {self.write_value(kind, size, depth - 1)})'
        if size == 1 and choice < .5:
            longer = self.random.randint(2, 4)
            return f'{self.write_value(kind, longer, depth - 1)}.{self.random.choice("xyzw"[:longer])}'
        if size == 1 and choice < .65:
            return self.random.choice(CONVERSIONS[kind]).format(**{k: self.write_value(k, 1, depth - 1) for k in NUMBERS})
        form = self.random.choice(FORMS[kind])
        return form.format(*(self.write_value(kind, size, depth - 1) for _ in range(form.count('{}'))))

    def write(self):
        globals_, bodies, checks = {'highp': '', 'mediump': ''}, {'highp': '', 'mediump': ''}, ''
        for i in range(COUNT):
            kind, size = self.random.choice(['float', 'float', 'int', 'uint']), self.random.choice([1, 1, 2, 3])
            type_, one = name_type(kind, size), 'one' if kind == 'float' else f'{kind}(one)'
            value, forms = self.write_value(kind, size, self.random.randint(1, 3)), self.random.choice(USES)
            for precision in bodies:
                name = f'{precision}{i}'
                outside, use = (form.format(type=type_, one=one, value=value, i=name) for form in forms)
                globals_[precision] += f'highp {type_} {name};\n{outside}\n'
                bodies[precision] += f'  {{ highp {type_} x; {use} {name} = x; }}\n'
            for part in ([''] if size == 1 else ['.x', '.y', '.z'][:size]):
                high, medium = f'highp{i}{part}', f'mediump{i}{part}'
                differs = f'abs({high} - {medium}) > abs({high}) * 0.00002' if kind == 'float' else f'{high} != {medium}'
                checks += f'  if ({differs}) ++wrong[{i}];\n'
        halves = ''.join(f'precision {precision} float;\nprecision {precision} int;\n{globals_[precision]}'
                         f'void compute_{precision}() {{\n{bodies[precision]}}}\n' for precision in bodies)
        return (f'#version 310 es\n// uniform b i32 {self.random.randrange(2)}\n// uniform c i32 {self.random.randrange(2)}\n'
                f'// uniform one f32 1\n// buffer Wrong i32 {COUNT} * 0\n// result Wrong i32 {COUNT} * 0\nprecision highp float;\n'
                f'layout(local_size_x = 1) in;\nlayout(std430, binding = 0) buffer Wrong {{ int wrong[{COUNT}]; }};\n'
                f'uniform bool b, c;\nuniform highp float one;\n{halves}void main() {{\n'
                f'  compute_highp();\n  compute_mediump();\n{checks}}}\n')


if __name__ == '__main__':
    random_shaders.main(Shader, '.comp')
