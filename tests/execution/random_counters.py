#!/usr/bin/env python3
"""Writes fragment shaders with loops that count in any way: from anywhere, to a limit that may never come, by steps that may lead
away from it, begin anew at the other end of the type, or be too small for the float. Who is there leaves them in time. A pixel
that was dropped can't, and his neighbours need him in the next loop.

  random_counters.py 17                     prints the shader of seed 17
  random_counters.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance; prints those that fail

  ctest random_counters: --run 1 60
"""
import operator
import random
import struct

import random_shaders

COMPARISONS = {'<': operator.lt, '<=': operator.le, '>': operator.gt, '>=': operator.ge, '!=': operator.ne}
MIRRORED = {'<': '>', '<=': '>=', '>': '<', '>=': '<=', '!=': '!='}
NEAR = {'int': [0, 1, 5, 100, -3], 'uint': [0, 1, 5, 100], 'float': [0, 1, 5.5, 100, -3]}
FAR = {'int': [2 ** 31 - 1, -2 ** 31, 10 ** 6, -10 ** 6, 2 ** 31 - 20, 70000], 'uint': [2 ** 32 - 1, 2 ** 32 - 10, 2 ** 31, 10 ** 6, 70000],
       'float': [1e10, -1e10, 1e6, 3e38, 1e7, 1.7e7]}
STEPS = {'int': [1, 1, 1, 2, 3, 5, 7, 1000], 'uint': [1, 1, 1, 2, 3, 5, 7, 1000], 'float': [1, .5, .1, 2, .001, 100]}
MOST_ROUNDS = 300  # more count as endless
FORMS = ['for ({type} i = {start}; {goes_on} && {stays}; {step}) {{ {work} }}',
         'for ({type} i = {start}; {goes_on}; {step}) {{ if (!({stays})) break; {work} }}',
         '{{ {type} i = {start}; while (true) {{ if (!({goes_on}) || !({stays})) break; {work} {step}; }} }}',
         '{{ {type} i = {start}; do {{ {work} {step}; }} while ({goes_on} && {stays}); }}']
MANY_LOOPS = '''#define LOOP for (float t = 0.0; t < m; t += 1.0) { if (sum > 1e4) break; sum += texture(s, vec2(sum)).x; }
#define FOUR(x) x x x x
'''


def wrap(type_, x):
    if type_ == 'float':
        return struct.unpack('f', struct.pack('f', x))[0] if abs(x) < 3.4e38 else x
    return x % 2 ** 32 - (2 ** 32 if type_ == 'int' and x % 2 ** 32 >= 2 ** 31 else 0)


class Shader:
    def __init__(self, seed):
        self.random = r = random.Random(f'counters of {seed}')
        self.uniforms = {'int': r.choice([1, 3, 7, 9, 12]), 'float': r.choice([1, 2, 5, 9, 20])}
        self.results = []

    def choose_number(self, type_):
        """And its text."""
        r = self.random
        number = wrap(type_, r.choice(FAR[type_] if r.random() < .4 else NEAR[type_]))
        if r.random() < .15:
            number = self.uniforms['float' if type_ == 'float' else 'int']
            return number, {'int': 'n', 'uint': 'uint(n)', 'float': 'm'}[type_]
        return number, f'{type_}({number})' if number != -2 ** 31 else '(-2147483647 - 1)'

    def write_loop(self, component):
        r, type_ = self.random, self.random.choice(['int', 'uint', 'float'])
        (start, start_text), (limit, limit_text) = self.choose_number(type_), self.choose_number(type_)
        step, form = wrap(type_, r.choice(STEPS[type_])), r.choice(FORMS)
        down = r.random() < .5
        way = r.choice(['>', '>='] if down else ['<', '<=']) if r.random() < .8 else r.choice(list(COMPARISONS))
        rounds, i = 0, start
        while rounds <= MOST_ROUNDS and (COMPARISONS[way](i, limit) or (form == FORMS[-1] and not rounds)):
            rounds, i = rounds + 1, wrap(type_, i - step if down else i + step)
        goes_on = f'i {way} {limit_text}' if r.random() < .7 else f'{limit_text} {MIRRORED[way]} i'
        stays, work = 'true', f'o.{component} += dFdx(v);'
        if rounds > MOST_ROUNDS or r.random() < .5:
            last = r.randint(1, 5)
            rounds = min(rounds, last)
            stays, work = f'o.{component} != {last}.0', f'if (v < 3.0) o.{component} += 1.0;'
        self.results.append(rounds)
        return form.format(type=type_, start=start_text, goes_on=goes_on, stays=stays, work=work,
                           step=f'i {"-" if down else "+"}= {type_}({step})')

    def write(self):
        loops = '\n  '.join(self.write_loop(component) for component in 'xyzw')
        has_many = self.random.random() < .3  # the compiler asks in another way then
        results = ' '.join(map(str, self.results))
        return f'''#version 320 es
// input v f32 0 | 1 | 2 | 3
// uniform m f32 {self.uniforms['float']}
// uniform n i32 {self.uniforms['int']}
// texture s 1x1 1 1 1 1
// result o f32 {results} | {results} | {results} | dropped
precision highp float;
precision highp int;
uniform float m;
uniform int n;
uniform sampler2D s;
in float v;
out vec4 o;
{MANY_LOOPS * has_many}void main() {{
  if (v == 3.0) discard;
  float sum = 0.0;
  {'FOUR(FOUR(FOUR(LOOP LOOP LOOP)))' * has_many}
  o = vec4(sum * 0.0);
  {loops}
  if (dFdx(v) != 1.0) o = vec4(-1);
}}
'''


if __name__ == '__main__':
    random_shaders.main(Shader, '.frag')
