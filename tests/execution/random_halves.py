#!/usr/bin/env python3
"""Writes compute shaders with medium arithmetic as games have it: bright pixels, small weights, positions far away, parts of
a size, some of them in highp variables. Some numbers come to light late, and some readers vanish late. The script knows how
far halves may be from the exact value when they are computed in the shader's order, and the compiler must not do worse.

  random_halves.py 17             prints the shader of seed 17
  random_halves.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance; prints those that fail

  ctest random_halves: --run 1 60
  ctest random_halves_late: --run 2685 2685
  ctest random_halves_lost: --run 1400000360 1400000360
"""
import math
import random
import struct
from collections import namedtuple

import random_shaders

COUNT = 24  # results of a shader
# Variables, and where their values come from
RANGES = {'bright': (2000, 60000), 'dark': (.01, 1), 'weight': (.05, 1), 'small': (.0005, .02), 'size': (100, 2000),
          'far': (1000, 1020), 'near': (1000, 1020), 'side': (512, 2048), 'light': (.1, 30000), 'gain': (.1, 10)}
NUMBERS = ['0.5', '2.0', '0.25', '0.1', '0.01', '0.001', '3.0', '10.0', '100.0', '255.0', '1000.0', '0.3', '1.0', '0.7', '4.0',
           '0.04', '16.0', '500.0', '0.002', '2000.0']
FORMS = (['({} * {})', '({} / {})'] * 6 + ['({} + {})', '({} - {})'] * 3 +
         ['(-{})', 'mix({}, {}, {})', 'fma({}, {}, {})', 'max({}, {})', 'min({}, {})', 'abs({})'])
FUNCTIONS_OF_SHADERS = '''highp float kept;
highp int which;
struct Twice { highp float a; highp float b[2]; };
highp float late(highp float v) {
  Twice s = Twice(v, float[2](v, v)), r = s;
  return r == s ? r.b[1] : s.a;
}
highp float lose(highp float v) {
  kept = v * late(0.0);
  return v + kept;
}
'''
LARGEST, SMALLEST = 65504, 2 ** -14
LARGEST_DIVISOR = 2 ** 14  # the GPU has no half reciprocal of more, and medium precision doesn't promise it


class Half(namedtuple('Half', 'value error')):
    """The exact value, and how far a half can be from it."""
    @staticmethod
    def round(value, error, digits=2 ** -11):
        if abs(value) + error > LARGEST * .99:
            raise OverflowError
        return Half(value, error + abs(value) * digits + (SMALLEST if abs(value) - error < 1.01 * SMALLEST else 0))

    def __add__(self, other):
        return self.round(self.value + other.value, self.error + other.error)

    def __neg__(self):
        return Half(-self.value, self.error)

    def __sub__(self, other):
        return self + -other

    def __mul__(self, other):
        error = abs(self.value) * other.error + abs(other.value) * self.error + self.error * other.error
        return self.round(self.value * other.value, error)

    def __truediv__(self, other):
        least = abs(other.value) - other.error
        if least < SMALLEST or abs(other.value) + other.error > LARGEST_DIVISOR:
            raise ZeroDivisionError
        value = self.value / other.value
        return self.round(value, (self.error + abs(value) * other.error) / least, 3 * 2 ** -11)

    def __abs__(self):
        return Half(abs(self.value), self.error)


ONE = Half(1, 0)
FUNCTIONS = {'mix': lambda a, b, t: a * (ONE - t) + b * t, 'fma': lambda a, b, c: a * b + c, 'abs': abs,
             'max': lambda a, b: Half(max(a.value, b.value), max(a.error, b.error)),
             'min': lambda a, b: Half(min(a.value, b.value), max(a.error, b.error))}


def make_half(value):
    return struct.unpack('e', struct.pack('e', value))[0]


class Shader:
    def __init__(self, seed):
        self.random = random.Random(seed)
        self.usual = self.random.choice([1, 50])
        self.variables = {name: Half(make_half(math.exp(self.random.uniform(*map(math.log, ends)))), 0)
                          for name, ends in RANGES.items()}

    def write_value(self, depth):
        """Its text, and what it is in the shader's order."""
        if not depth:
            if self.random.random() < .5:
                name = self.random.choice(list(self.variables))
                return self.random.choice([name, name, name, f'high_{name}']), self.variables[name]
            number = self.random.choice(NUMBERS)
            text = self.random.choice([number] * self.usual + [f'late({number})', f'float[2]({number}, {number})[which]'])
            return text, Half.round(float(number), 0)
        form = self.random.choice(FORMS)
        parts = [self.write_value(self.random.choice([0, depth - 1])) for _ in range(form.count('{}'))]
        names = [f'p{i}' for i in range(len(parts))]
        value = eval(form.format(*names), {**FUNCTIONS, **dict(zip(names, (part[1] for part in parts)))})
        text = form.format(*(part[0] for part in parts))
        return self.random.choice([text] * self.usual + [f'(kept = {text})', f'lose({text})']), value

    def choose_value(self):
        """One that halves can compute."""
        while True:
            try:
                text, half = self.write_value(self.random.randint(3, 6))
                half = Half.round(*half)
            except ArithmeticError:
                continue
            if any(name in text for name in self.variables) and half.error < abs(half.value) * .2:
                return text, half

    def write(self):
        declarations = tests = body = ''
        for i, (name, half) in enumerate(self.variables.items()):
            tests += f'// uniform any_{name} f32 {half.value!r}\n'
            declarations += f'uniform highp float any_{name};\n'
            source = self.random.choice([f'any_{name}', f'memory[{i}]'])
            body += f'  float {name} = {source};\n  highp float high_{name} = {name};\n'
        memory = ' '.join(repr(half.value) for half in self.variables.values())
        for i in range(COUNT):
            text, half = self.choose_value()
            body += (f'  float m{i} = {text};\n  highp float r{i} = m{i};\n'
                     f'  if (!(abs(r{i} - {half.value!r}) <= {half.error * 1.01!r})) wrong[{i}] = r{i};\n')
        return (f'#version 320 es\n{tests}// buffer Wrong f32 {COUNT} * 0\n// result Wrong f32 {COUNT} * 0\n// buffer Memory f32 {memory}\n'
                'precision mediump float;\nlayout(local_size_x = 1) in;\n'
                f'layout(std430, binding = 0) buffer Wrong {{ highp float wrong[{COUNT}]; }};\n'
                f'layout(std430, binding = 1) buffer Memory {{ highp float memory[{len(RANGES)}]; }};\n{declarations}'
                f'{FUNCTIONS_OF_SHADERS}void main() {{\n{body}}}\n')


if __name__ == '__main__':
    random_shaders.main(Shader, '.comp')
