#!/usr/bin/env python3
"""Writes compute shaders that choose values by arithmetic, as shaders do with what they hit: `mix(far, near, hit)`. Weights are
0 or 1, so the results are as exact as small numbers are, however large the values are that aren't chosen. Nothing is left of
a large value without itself, as `far - max(far, near)`.

  random_blends.py 17             prints the shader of seed 17
  random_blends.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance; prints those that fail

  ctest random_blends: --run 1 60
  ctest random_blends_negated: --run 2500010911 2500010911
"""
import random

import random_shaders

COUNT = 24  # results of a shader
VALUES = {'none': 1e10, 'far': -3e7, 'near': 3.25, 'dark': .001, 'light': 70000.5, 'small': -1e-6, 'one': 1.0}
WEIGHTS = {'yes': 1, 'no': 0, 'float(hit)': 1, 'float(!hit)': 0, 'step(0.5, yes)': 1, 'smoothstep(0.2, 0.7, no)': 0,
           'clamp(near, 0.0, 1.0)': 1, 'clamp(far, 0.0, 1.0)': 0, '(hit ? 1.0 : 0.25)': 1, 'min(yes * 2.0, 1.0)': 1}
FORMS = ['mix({x}, {y}, {w})', '({x} * (1.0 - {w}) + {y} * {w})', '({y} * {w} + (1.0 - {w}) * {x})',
         '({y} * {w} + {x} * (-{w} + 1.0))', '(({x} * (-({w} - 1.0)) / two + {y} * {w} / two) * 2.0)',
         '(({x} * (1.0 - {w}) * two + {y} * {w} * two) * 0.5)', 'fma({y}, {w}, {x} * (1.0 - {w}))']
OF_VARIABLES = ['({y} * {w} + ({x} - {x} * {w}))', 'fma({y}, {w}, {x} - {x} * {w})']

ITSELF = ['max({x}, lowest)', 'min({x}, highest)', 'clamp({x}, lowest, highest)', '(hit ? {x} : near)', 'floor({x})', 'round({x})',
          'floor({x} + 0.5)', 'max(min({x}, highest), lowest)', 'float(hit ? {x} : {y})', 'mix({y}, {x}, hit)', '({x} * yes)']
INTEGERS = ['float(int({x}))', 'float(int({x} + 0.25))']
WITH_NOTHING = ['({y} + ({x} - {same}))', '(({x} - {same}) + {y})', '({y} - ({x} - {same}))', '({y} - ({same} - {x}))',
                '(({same} - {x}) * two + {y})']


class Shader:
    def __init__(self, seed):
        self.random = random.Random(seed)

    def write_weight(self):
        text = self.random.choice(list(WEIGHTS))
        return self.random.choice([(text, WEIGHTS[text]), (f'(1.0 - {text})', 1 - WEIGHTS[text])])

    def write_value(self, depth):
        """Its text, and what it is."""
        if not depth:
            text = self.random.choice(list(VALUES))
            return self.random.choice([text, text, repr(VALUES[text])]), VALUES[text]
        (x, first), (y, second) = (self.write_value(self.random.choice([0, depth - 1])) for _ in range(2))
        weight, is_second = self.write_weight()
        forms = FORMS + (OF_VARIABLES if x in VALUES and '-' not in weight else [])
        if is_second:
            forms = forms + ['({x} * (1.0 - {w}) + {y})']  # a penalty for all others
        text, value = self.random.choice(forms).format(x=x, y=y, w=weight), float(second if is_second else first)
        change, factor = self.random.choice([('{}', 1)] * 6 + [('({} * 2.0)', 2), ('({} * 0.5)', .5), ('(-{})', -1)])
        text = change.format(text)
        if self.random.random() < .2:
            x = self.random.choice(['none', 'far'])
            same = self.random.choice(ITSELF + INTEGERS * (x == 'far')).format(x=x, y=self.random.choice(list(VALUES)))
            text = self.random.choice(WITH_NOTHING).format(x=x, y=text, same=same)
        return text, value * factor

    def write(self):
        body = ''
        for i in range(COUNT):
            text, value = self.write_value(self.random.randint(1, 2))
            body += f'  float r{i} = {text};\n  if (abs(r{i} - {value!r}) > {max(abs(value) * 1e-6, 1e-6)!r}) wrong[{i}] = r{i};\n'
        if self.random.random() < .5:
            body = f'  for (int i = 0; i < rounds; ++i) {{\n{body}  }}\n'
        uniforms = {**VALUES, 'yes': 1, 'no': 0, 'two': 2, 'lowest': -1e30, 'highest': 1e30}
        return ('#version 320 es\n' + ''.join(f'// uniform {name} f32 {value!r}\n' for name, value in uniforms.items()) +
                f'// uniform hit i32 1\n// uniform rounds i32 2\n// buffer Wrong f32 {COUNT} * 0\n// result Wrong f32 {COUNT} * 0\n'
                'precision highp float;\nlayout(local_size_x = 1) in;\n'
                f'layout(std430, binding = 0) buffer Wrong {{ float wrong[{COUNT}]; }};\n'
                f'uniform float {", ".join(uniforms)};\nuniform bool hit;\nuniform int rounds;\nvoid main() {{\n{body}}}\n')


if __name__ == '__main__':
    random_shaders.main(Shader, '.comp')
