#!/usr/bin/env python3
"""Writes compute shaders that calculate with numbers in the text and with truth values. These have no precision of their own,
but that of what the result is for, or else the default. Some numbers come from medium variables of another kind. What is highp
by these rules must be the same below all defaults.

  random_numbers.py 17             prints the shader of seed 17
  random_numbers.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance; prints those that fail

  ctest random_numbers: --run 1 60
  ctest random_numbers_lost: --run 41000117 41000117
"""
import random
import re

import random_shaders
from random_shaders import name_type

# Some need more than 16 bits, and sums and products of the others do.
NUMBERS = {'float': ['43758.5453', '0.1', '2.0', '-3.7', '1234.567', '300.25', '0.001', '1.0'],
           'int': ['70001', '-5', '2', '123457', '300', '1', '-40000'], 'uint': ['70001u', '5u', '2u', '123457u', '300u', '40000u']}
# 16 bits hold these, but not what they give together. A larger one makes all around it highp.
SMALL = {'float': ['300.25', '2.0', '-3.7', '1234.567', '0.1', '20001.0'], 'int': ['300', '181', '-5', '2', '20011', '-301'],
         'uint': ['300u', '255u', '2u', '40001u', '5u']}
TRUTHS = ['b', '!b', 'c', '(b && c)', '(b != c)']
ANY = ['({} + {})', '({} - {})', '({} * {})', '(- {})', 'max({}, {})', 'min({}, {})', 'clamp({}, {}, {})']
# At 0.0 and 1.0 a `mix` of a large number and a small one may leave what the large one's last place holds.
FORMS = {'float': ANY + ['abs({})', 'floor({})', 'mix({}, {}, clamp({}, 0.25, 0.75))', 'fract({})', 'sqrt(abs({}))', 'step({}, {})'],
         'int': ANY + ['({} & {})', '({} | {})', '({} ^ {})', '({} >> 1)', '(~{})'],
         'uint': ANY + ['({} & {})', '({} | {})', '({} ^ {})', '({} >> 1)', '(~{})']}
# From another kind of number, all of whose bits may count, but for the last ones of a float: the order of operations changes them.
# They are rounded off, not cut off: 2.0 and the number just below it are the same. So are 0.0 and -0.0.
CONVERSIONS = {'float': ['{type}({int})', '{type}({uint})', '{type}(dot({float}, {float}))',
                         'uintBitsToFloat(floatBitsToUint({float}))'],
               'int': ['{type}({float})', '{type}({uint})', '(floatBitsToInt(abs({float})) + 128 >> 8)'],
               'uint': ['{type}({int})', '(floatBitsToUint(abs({float})) + 128u >> 8)']}
# Of variables that are medium in one half of the shader. 16 bits hold them, but not as another kind of number. None is close to
# a number above: the order of operations may decide about all digits of their difference.
VARIABLES = {'float': [40960.0, 65504.0, 33024.0, 2.5], 'int': [30001, -5, -32767, 23003],
             'uint': [41003, 65533, 32768, 4099]}
# What the result is for: what stands outside, and what sets `x`.
USES = [('', 'highp {type} y = {value}; x = y;'), ('', 'x = {value};'), ('', 'x = {one} * {value};'), ('', 'x = {value} * {one};'),
        ('', 'x = {type}({one}); x += {value};'), ('', 'highp {type} y[2] = {type}[2]({value}, {value}); x = y[int(one)];'),
        ('struct S_{i} {{ highp {type} a; }};', 'S_{i} s = S_{i}({value}); x = s.a;'),
        ('highp {type} f_{i}(highp {type} p) {{ return p * {one}; }}', 'x = f_{i}({value});'),
        ('highp {type} f_{i}() {{ return {value}; }}', 'x = f_{i}();')]
# Here nothing but the default says how precise the first element is.
CONDITIONS = ['x = {type}({first} > {limit} ? 3 : 5);', 'if ({first} < {limit}) x = {type}(3);',
              'x = {type}({first} == {kind}({limit}));', 'bool y = {limit} >= {first}; x = {type}(y);',
              'x = {type}(1); while ({first} > {limit} && x{x} < {kind}(3)) ++x;']
PLACE = '{first} >> 15 & {kind}(3)'
PLACES = ['const highp {kind} y[4] = {kind}[4]({kind}(7), {kind}(70001), {kind}(5), {kind}(3)); x = {type}(y[PLACE]);',
          'highp vec4 y = vec4(1.0, 2.0, 4.0, 8.0); x = {type}(y[PLACE]);',
          'switch (PLACE) {{ case {kind}(0): x = {type}(3); break; case {kind}(1): x = {type}(5); }}',
          'for ({kind} y = {kind}(0); y < (PLACE); ++y) x += {type}(3);',
          'x = {type}(float({first}) * 0.25);', 'highp float y = float({first}); x = {type}(y * 0.25);']
COUNT = 8


class Shader:
    def __init__(self, seed):
        self.random = random.Random(seed)
        # Below what the other half stands
        self.float, self.int = self.random.choice([('mediump', 'mediump'), ('mediump', 'highp'), ('highp', 'mediump')])
        self.precise = [kind for kind in NUMBERS if (self.float if kind == 'float' else self.int) == 'highp']

    def choose_variable(self, kind):
        return f'own_{self.random.choice([other for other in VARIABLES if other != kind])}'

    def write_conversion(self, kind, size):
        """From variables of other kinds, and nothing else."""
        if self.random.random() < .3:
            return f'({self.random.choice(TRUTHS)} ? {self.write_conversion(kind, size)} : {self.write_conversion(kind, size)})'
        parts = [self.choose_variable(kind) for _ in range(self.random.choice([1, size]))]
        return f'{name_type(kind, size)}({", ".join(parts)})'

    def write_part(self, kind, own_kind, size, depth, sources):
        """A value of `own_kind` that becomes one of `kind`."""
        value = self.write_value(own_kind, size, depth, sources)
        if kind != 'float' and own_kind == 'float':
            self.floats.append(value)
        if kind == 'float' and own_kind == 'uint':
            self.uints.append(f'{name_type(kind, size)}({value})')
        return value

    def write_value(self, kind, size, depth, sources):
        """`sources` are the kinds of numbers that it may be made of."""
        choice, truth, type_ = self.random.random(), self.random.choice(TRUTHS), name_type(kind, size)
        if kind in self.precise and self.random.random() < .1:
            return self.write_conversion(kind, size)
        if size > 1 and (not depth or choice < .2):
            kinds = [other for other in sources if (kind, other) != ('uint', 'float')]
            parts = [self.write_part(kind, self.random.choice([kind, kind, *kinds]), 1, max(depth - 1, 0), sources)
                     for _ in range(self.random.choice([1, size]))]
            return f'{type_}({", ".join(parts)})'
        if not depth:
            return self.random.choice(self.numbers[kind]) if choice < .7 else f'{kind}({truth})'
        if choice < .4:
            values = [self.write_value(kind, size, depth - 1, sources) for _ in range(2)]
            return f'({truth} ? {values[0]} : {values[1]})'
        if size == 1 and choice < .5:
            longer = self.random.randint(2, 4)
            return f'{self.write_value(kind, longer, depth - 1, sources)}.{self.random.choice("xyzw"[:longer])}'
        if choice < .65:
            forms = [form for form in CONVERSIONS[kind] if all(k in sources or f'{{{k}}}' not in form for k in NUMBERS)]
            if forms:
                form = self.random.choice(forms)
                values = {k: self.write_part(kind, k, size, depth - 1, sources) for k in sources if f'{{{k}}}' in form}
                return form.format(type=type_, **values)
        form = self.random.choice(FORMS[kind])
        return form.format(*(self.write_value(kind, size, depth - 1, sources) for _ in range(form.count('{}'))))

    def choose_use(self, kind, size):
        """A value, and what it is for."""
        self.numbers, self.floats, self.uints = self.random.choice([NUMBERS, SMALL]), [], []
        if kind in self.precise and self.random.random() < .4:
            uses = CONDITIONS if kind == 'float' else CONDITIONS + PLACES
            return self.write_value(kind, size, self.random.randint(1, 3), self.precise), ('', self.random.choice(uses))
        if self.random.random() < .1:
            return self.write_conversion(kind, size), self.random.choice(USES[:2])
        return self.write_value(kind, size, self.random.randint(1, 3), list(NUMBERS)), self.random.choice(USES)

    def write(self):
        globals_, bodies, checks = {'highp': '', 'mediump': ''}, {'highp': '', 'mediump': ''}, ''
        for i in range(COUNT):
            kind, size = self.random.choice(['float', 'float', 'int', 'uint']), self.random.choice([1, 1, 2, 3])
            type_, one = name_type(kind, size), 'one' if kind == 'float' else f'{kind}(one)'
            (value, (outside, use)), limit = self.choose_use(kind, size), self.random.choice(NUMBERS[kind])
            for precision in bodies:
                name, own = f'{precision}{i}', value.replace('own_', f'{precision}_')
                words = {'type': type_, 'kind': kind, 'one': one, 'value': own, 'i': name, 'limit': limit,
                         'x': '.x' * (size > 1), 'first': own + '.x' * (size > 1)}
                globals_[precision] += f'highp {type_} {name};\n{outside.format(**words)}\n'
                text = use.replace('PLACE', PLACE).format(**words)
                bodies[precision] += f'  {{ highp {type_} x = {type_}(0); {text} {name} = x; }}\n'
            # What becomes of a float that no int holds is open, and so is a medium one that no half holds. A uint below zero
            # may be infinite as one.
            fits = ''.join(f' && length({part}) < {"65504.0" if "own_" in part else "2e9"}' for part in self.floats)
            fits += ''.join(f' && length({part}) < 2e9' for part in self.uints)
            fits = fits.replace('own_', 'highp_')
            for part in ([''] if size == 1 else ['.x', '.y', '.z'][:size]):
                high, medium = f'highp{i}{part}', f'mediump{i}{part}'
                # An int that was a float has its digits. What is computed has those of a half, and so has any number that a
                # medium variable makes medium.
                is_medium = re.search(r'\b(dot|mix)\(', value) or self.float == 'mediump' and 'own_' in value
                digits = '0.001' if is_medium else '0.00002'
                differs = (f'abs(float({high}) - float({medium})) > abs(float({high})) * {digits}'
                           if kind == 'float' or self.floats else f'{high} != {medium}')
                checks += f'  if ({differs}{fits}) ++wrong[{i}];\n'
        defaults = {'highp': ('highp', 'highp'), 'mediump': (self.float, self.int)}
        halves = ''.join('precision {} float;\nprecision {} int;\n'.format(*defaults[precision]) +
                         f'{globals_[precision]}void compute_{precision}() {{\n{bodies[precision]}}}\n' for precision in bodies)
        tests = uniforms = starts = ''
        for kind, values in VARIABLES.items():
            tests += f'// uniform any_{kind} {"f32" if kind == "float" else "i32"} {self.random.choice(values)}\n'
            uniforms += f'uniform highp {kind} any_{kind};\n'
            for precision in bodies:
                uniforms += f'{precision} {kind} {precision}_{kind};\n'
                starts += f'  {precision}_{kind} = any_{kind};\n'
        return (f'#version 310 es\n// uniform b i32 {self.random.randrange(2)}\n// uniform c i32 {self.random.randrange(2)}\n'
                f'// uniform one f32 1\n{tests}// buffer Wrong i32 {COUNT} * 0\n// result Wrong i32 {COUNT} * 0\n'
                'precision highp float;\n'
                f'layout(local_size_x = 1) in;\nlayout(std430, binding = 0) buffer Wrong {{ int wrong[{COUNT}]; }};\n'
                f'uniform bool b, c;\nuniform highp float one;\n{uniforms}{halves}'
                'precision highp float;\nprecision highp int;\nvoid main() {\n'
                f'{starts}  compute_highp();\n  compute_mediump();\n{checks}}}\n')


if __name__ == '__main__':
    random_shaders.main(Shader, '.comp')
