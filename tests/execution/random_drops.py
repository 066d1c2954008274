#!/usr/bin/env python3
"""Writes fragment shaders whose loops end only for pixels that weren't dropped, or in whose rounds neighbours need those that
were, with textures, derivatives and writes to buffers all around, and runs them. What the others must give is computed here.

  random_drops.py 17                          prints the shader of seed 17
  random_drops.py --run 1 200 [PROCESSES]     runs these seeds; prints those that fail

  ctest random_drops: --run 41 80
"""
import random
import struct

import random_shaders
from statement_writer import Statements, run_round

MOST_STEPS = 400
GOOD = [1.0, 2.0, 3.0]
BAD = {'x': [0.0, -1.0, -2.0, 0.75], 'n': [2e9, -3.0, 0.0, 1e6]}
# Where the numbers are that all pixels share.
SHARED = {
    'uniform': 'uniform int u, j;\nuniform float k;',
    'buffer': 'layout(std430, binding = 1) readonly buffer N { int u, j; float k; };',
    'list': 'layout(std430, binding = 1) buffer N { int numbers[]; };\n'
            '#define u numbers[0]\n#define j numbers[u - 1]\n#define k intBitsToFloat(numbers[2])',
    'texture': 'uniform highp sampler2D numbers;\n#define u int(texelFetch(numbers, ivec2(0), 0).x)\n'
               '#define j int(texelFetch(numbers, ivec2(0), 0).y)\n#define k texelFetch(numbers, ivec2(0), 0).z'}


class Dropped(Exception):
    """The pixel was discarded."""


class Endless(Exception):
    """The pixel needs too many steps."""


class Shader(Statements):
    def __init__(self, seed):
        self.random, self.count = random.Random(f'drops {seed}'), 0
        self.has_numbers = seed % 2  # loops that count by numbers of all pixels, which may be 0 when all are dropped before
        self.place = self.random.choice(list(SHARED))

    def write_value(self):
        """A small whole number, as a text and a function."""
        r = self.random
        name = r.choice('aabbxp')
        if r.random() < 0.5:
            return name, lambda env: env[name]
        number = float(r.randrange(5))
        return f'({name} + {number})', lambda env: env[name] + number

    def write_condition(self):
        (left, a), (right, b) = self.write_value(), self.write_value()
        if self.has_numbers and self.random.random() < 0.3:
            return 'x < 2.0', lambda env: env['x'] < 2
        if self.random.random() < 0.5:
            return f'{left} < {right}', lambda env: a(env) < b(env)
        return f'mod({left}, 4.0) == 1.0', lambda env: a(env) % 4 == 1

    def write_discard(self):
        text, test = self.random.choice([
            ('k <= 0.0', lambda env: env['k'] <= 0), ('j <= 0', lambda env: env['j'] <= 0),
            ('k <= 0.0 || j <= 0 || x < 1.0', lambda env: min(env['k'], env['j']) <= 0 or env['x'] < 1),
            ('(k <= 0.0 || j <= 0) && x < 2.0', lambda env: min(env['k'], env['j']) <= 0 and env['x'] < 2)] * self.has_numbers + [
            ('x < 1.0', lambda env: env['x'] < 1), ('n > 100.0 || n <= 0.0', lambda env: not 0 < env['n'] <= 100),
            ('x < 1.0 || n > 100.0 || n <= 0.0', lambda env: env['x'] < 1 or not 0 < env['n'] <= 100)])

        def run(env):
            if test(env):
                raise Dropped
        return f'if ({text}) discard;', run

    def write_assignment(self):
        name, (text, value) = self.random.choice('ab'), self.write_value()
        kind = self.random.randrange(6)
        if kind == 5:  # always 1, but pixels that are dropped may not have it
            return self.random.choice(['w = u - 1;', 'w = 1;', 'if (a < 3.0) w = u / 2;']), lambda env: None
        if kind == 0:
            def run(env):
                env[name] = (env[name] + 1) % 32
            return f'{name} = mod({name} + texture(s, vec2({text})).x, 32.0);', run
        if kind == 1:
            place = self.random.randrange(4)

            def run(env):
                env['c'][place] += 1
            return f'atomicAdd(c[{place}], 1);', run
        if kind == 2:
            def run(env):
                env['c'][4 + int(env['p'])] = int(value(env))
            return f'c[4 + int(p)] = int({text});', run
        if kind == 3:
            def run(env):
                place = 8 + int(env['p'])
                env[name] = float(env['c'][place] & 3)
                env['c'][place] += 1
            return f'{name} = float(atomicAdd(c[8 + int(p)], 1) & 3);', run

        def run(env):
            env[name] = (env[name] * 2 + value(env)) % 32
        return f'{name} = mod({name} * 2.0 + {text}, 32.0);', run

    def write_loop(self, depth, ways_out):
        r = self.random
        self.count += 1
        t = f't{self.count}'
        body = self.write_block(depth - 1, ['break', 'continue', *ways_out])
        start, test, step, first, goes_on, further = r.choice([
            (f'float {t} = 0.0', f'{t} != x', f'{t} += 1.0', lambda e: 0, lambda e, v: v != e['x'], lambda e, v: v + 1),
            (f'float {t} = 0.0', f'{t} < 6.0', f'{t} += x', lambda e: 0, lambda e, v: v < 6, lambda e, v: v + e['x']),
            (f'float {t} = n', f'{t} > 0.0', f'{t} -= x', lambda e: e['n'], lambda e, v: v > 0, lambda e, v: v - e['x']),
            (f'int {t} = 0', f'{t} < int(n)', f'++{t}', lambda e: 0, lambda e, v: v < int(e['n']), lambda e, v: v + 1),
            (f'int {t} = 0', f'{t} != int(x)', f'++{t}', lambda e: 0, lambda e, v: v != int(e['x']), lambda e, v: v + 1),
            (f'int {t} = 0', f'{t} < 7', f'{t} += int(x)', lambda e: 0, lambda e, v: v < 7, lambda e, v: v + int(e['x'])),
            (f'int {t} = int(n)', f'{t} > 0', f'--{t}', lambda e: int(e['n']), lambda e, v: v > 0, lambda e, v: v - 1),
            (f'int {t} = 0', f'{t} < 3', f'++{t}', lambda e: 0, lambda e, v: v < 3, lambda e, v: v + 1),
            (f'int {t} = 0', f'{t} < u', f'++{t}', lambda e: 0, lambda e, v: v < 2, lambda e, v: v + 1),
            (f'int {t} = 0', f'{t} < 4', f'{t} += w', lambda e: 0, lambda e, v: v < 4, lambda e, v: v + 1),
            (f'float {t} = 0.0', f'{t} < 4.0', f'{t} += float(w)', lambda e: 0, lambda e, v: v < 4, lambda e, v: v + 1),
            (f'float {t} = 0.0', f'{t} < 5.0 && {t} != x', f'{t} += 1.0', lambda e: 0, lambda e, v: 5 > v != e['x'], lambda e, v: v + 1),
            (f'float {t} = 0.0', f'{t} > -5.0 && {t} != x', f'{t} += 1.0', lambda e: 0, lambda e, v: v != e['x'], lambda e, v: v + 1),
            (f'int {t} = 0', f'{t} < 3 * u && {t} < int(n)', f'++{t}', lambda e: 0, lambda e, v: v < min(6, int(e['n'])),
             lambda e, v: v + 1),
            (f'int {t} = u', f'{t} > 0 && float({t} - 1) != x', f'++{t}', lambda e: 2, lambda e, v: v - 1 != e['x'], lambda e, v: v + 1),
            (f'int {t} = 0', f'!({t} >= 3 * u || float({t}) == x)', f'{t} += w', lambda e: 0, lambda e, v: v < 6 and v != e['x'],
             lambda e, v: v + 1)] + self.has_numbers * [
            (f'float {t} = 0.0', f'{t} < 4.0', f'{t} += k', lambda e: 0, lambda e, v: v < 4, lambda e, v: v + e['k']),
            (f'float {t} = 4.0', f'{t} > 0.0', f'{t} -= 0.5 * k', lambda e: 4, lambda e, v: v > 0, lambda e, v: v - e['k'] / 2),
            (f'float {t} = k', f'{t} < 16.0', f'{t} *= 2.0', lambda e: e['k'], lambda e, v: v < 16, lambda e, v: v * 2),
            (f'float {t} = 4.0', f'{t} >= k', f'{t} *= 0.5', lambda e: 4, lambda e, v: v >= e['k'], lambda e, v: v / 2),
            (f'float {t} = 0.0', f'{t} < 6.0 / k', f'{t} += 1.0', lambda e: 0, lambda e, v: v * e['k'] < 6, lambda e, v: v + 1),
            (f'int {t} = 0', f'{t} < 4', f'{t} += j', lambda e: 0, lambda e, v: v < 4, lambda e, v: v + e['j']),
            (f'int {t} = 0', f'{t} < int(4.0 / k)', f'++{t}', lambda e: 0, lambda e, v: v * e['k'] < 4, lambda e, v: v + 1),
            (f'uint {t} = 0u', f'{t} < uint(j) - 1u', f'++{t}', lambda e: 0, lambda e, v: v < (e['j'] - 1) % 2 ** 32, lambda e, v: v + 1),
            (f'uint {t} = uint(j) - 1u', f'{t} > 0u', f'--{t}', lambda e: (e['j'] - 1) % 2 ** 32, lambda e, v: v > 0,
             lambda e, v: (v - 1) % 2 ** 32)])
        form = r.randrange(4)

        def run(env):
            value, is_first = first(env), True
            while form == 2 and is_first or goes_on(env, value):
                is_first = False
                env['steps'] += 1
                if env['steps'] > MOST_STEPS:
                    raise Endless
                if form:
                    value = further(env, value)
                if not run_round(body[1], env):
                    break
                if not form:
                    value = further(env, value)
        if form == 0:
            return f'for ({start}; {test}; {step}) {{\n{body[0]}}}', run
        if form == 1:
            return f'{start};\nwhile ({test}) {{\n{step};\n{body[0]}}}', run
        if form == 2:
            return f'{start};\ndo {{\n{step};\n{body[0]}}} while ({test});', run
        return f'{start};\nfor (;;) {{\nif (!({test})) break;\n{step};\n{body[0]}}}', run

    def write_rounds(self):
        """A loop in which all neighbours are there in each round, also those that were dropped."""
        self.count += 1
        t = f'r{self.count}'
        body = self.write_block(2)
        head = self.random.choice([f'int {t} = 0; {t} < 2; ++{t}', f'int {t} = 0; {t} < u; ++{t}', f'int {t} = u; {t} > 0; --{t}',
                                   f'float {t} = 0.0; {t} < 2.0; ++{t}', f'float {t} = 0.0; {t} < float(u); {t} += 1.0',
                                   f'int {t} = 0; {t} < u && a < 99.0; ++{t}'])

        def run(env):
            for _ in range(2):
                body[1](env)
                env['a'] = (env['a'] + 1) % 32
        return f'for ({head}) {{\n{body[0]}a = mod(a + dFdx(p), 32.0);\n}}', run

    def write_switch(self, depth, ways_out):
        (text, value), cases = self.write_value(), [self.write_block(depth - 1, ways_out) for _ in range(3)]

        def run(env):
            cases[min(int(value(env)) & 3, 2)][1](env)
        return (f'switch (int({text}) & 3) {{\ncase 0: {cases[0][0]}break;\ncase 1: {cases[1][0]}break;\n'
                f'default: {cases[2][0]}}}', run)

    def write_statement(self, depth, ways_out):
        choice = self.random.random()
        if depth == 3 and choice < 0.1:  # in main() itself, where all neighbours are there
            return f'a += dFdx({self.write_value()[0]}) > 1e30 ? 1.0 : 0.0;', lambda env: None
        if depth == 3 and choice < 0.2:
            return self.write_rounds()
        if depth and choice < 0.35:
            return self.write_loop(depth, [way for way in ways_out if way == 'return'])
        if depth and choice < 0.45:
            return self.write_branch(depth, ways_out)
        if depth and choice < 0.5:
            return self.write_switch(depth, [way for way in ways_out if way != 'break'])
        if choice < 0.6:
            return self.write_discard()
        if choice < 0.66 and ways_out:
            return self.write_jump(ways_out)
        if self.functions and choice < 0.72:
            return self.write_call()
        return self.write_assignment()

    def write(self):
        while True:
            texts = self.write_functions(self.random.randrange(3), 2)
            body, run = self.write_block(3, most=7)
            for _ in range(5):
                if test := self.find_results(run):
                    return f'''#version 320 es
{test}precision highp float;
precision highp int;
in float x, n, p;
out vec2 o;
uniform sampler2D s;
{SHARED[self.place]}
layout(std430, binding = 0) buffer C {{ int c[12]; }};
float a = 0.0, b = 1.0;
int w = 1;
{texts}void main() {{
o = vec2(0);
{body}o = vec2(a, b);
}}
'''

    def find_results(self, run):
        """The test for some pixels, or nothing when it would be of no use."""
        r, buffer, results, rows = self.random, [0] * 12, [], []
        numbers = {name: r.choice([0, 0, 0, 1, 2]) for name in 'kj' * self.has_numbers}
        for place in range(4):
            env = {'x': r.choice(GOOD), 'n': r.choice(GOOD), 'p': float(place), 'a': 0.0, 'b': 1.0, 'c': buffer, 'steps': 0, **numbers}
            if r.random() < 0.5:
                for name in r.choice(['x', 'n', 'xn']):
                    env[name] = r.choice(BAD[name])
            rows.append([env['x'], env['n'], env['p']])
            try:
                run(env)
                results.append(f'{env["a"]} {env["b"]}')
            except Dropped:
                results.append('dropped')
            except Endless:
                return None
        if 'dropped' not in results:
            return None
        inputs = ''.join(f'// input {name} f32 ' + ' | '.join(str(row[i]) for row in rows) + '\n' for i, name in enumerate('xnp'))
        j, k = numbers.get('j', 0), numbers.get('k', 0)
        inputs += {'uniform': f'// uniform u i32 2\n// uniform j i32 {j}\n// uniform k f32 {k}\n',
                   'texture': f'// texture numbers 1x1 2 {j} {k} 0\n'}.get(
                       self.place, f'// buffer N i32 2 {j} {struct.unpack("i", struct.pack("f", k))[0]}\n')
        return (f'{inputs}// texture s 2x2 {" | ".join(["1 1 1 1"] * 4)}\n// buffer C i32 12 * 0\n'
                f'// result C i32 {" ".join(map(str, buffer))}\n// result o f32 {" | ".join(results)}\n')


if __name__ == '__main__':
    random_shaders.main(Shader, '.frag')
