#!/usr/bin/env python3
"""Writes compute shaders of short loops deep in one another, many of a single round: searches that such a round ends, switches
that ask for counters, and every way out. The same text runs here as C.

  random_rounds.py 17             prints the shader of seed 17
  random_rounds.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance; prints those that fail

  ctest random_rounds: --run 1 100
"""
import random
import subprocess
import tempfile

import random_shaders

INVOCATIONS, PLACES = 8, 4
SHARED = '#define D(i) made[me * 4 + i]\n'  # places of an invocation; the last one is for the sum of all that it has noted
WORK = '''void note(int v) { COUNT; sum = sum * 1664525u + uint(v); sum ^= sum >> 13; }
void work(int x, int y) { int z = 0; %s note(x); note(y); note(z); }
void run() { sum = 1u; for (int i = 0; i < 4; i++) a[i] = i;
  work(me %% 5, me / 3); for (int i = 0; i < 4; i++) note(a[i]); D(3) = int(sum); }
'''
GLSL = '''#version 310 es
// buffer Made i32 {}
// result Made i32 {}
layout(local_size_x = 8) in;
layout(std430, binding = 0) buffer Made {{ int made[]; }};
int me, a[4]; uint sum;
#define COUNT
{}void main() {{ me = int(gl_LocalInvocationIndex); run(); }}
'''
C = '''#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
typedef unsigned uint;
static int me, a[4], steps, made[] = {{ {} }}; static uint sum;
#define uint(x) (uint)(x)
#define int(x) (int)(x)
#define COUNT if (++steps > 20000) exit(1)
{}int main(void) {{
  for (; me < 8; me++) run();
  for (int i = 0; i < 32; i++) printf("%d ", made[i]);
}}
'''


class Shader:
    def __init__(self, seed):
        self.random = random.Random(seed)

    def write_value(self):
        r, names = self.random, [*self.names, 'D(0)', 'D(1)']
        a, b = r.choice(names), r.choice(self.names)
        return r.choice([a, a, f'{a} + {r.randrange(4)}', f'({a} & 3)', f'({a} ^ {b})', f'{a} * {b}', str(r.randrange(6))])

    def write_condition(self):
        r = self.random
        return f'{r.choice([*self.names, "D(0)", "D(2)"])} {r.choice(["<", "==", "!=", ">"])} {r.randrange(5)}'

    def write_block(self, depth):
        return '{\n' + ''.join(self.write_statement(depth) for _ in range(self.random.randint(1, 3))) + '}\n'

    def write_statement(self, depth):
        r, kind = self.random, self.random.random()
        if not depth or kind < .25:
            place = r.choice(['x', 'y', 'z', 'D(0)', 'D(1)', 'D(2)', 'a[x & 3]', 'a[z & 3]', 'a[1]'])
            return r.choice([f'{place} = {self.write_value()};\n', f'{place} += {self.write_value()};\n', f'note({self.write_value()});\n'])
        if kind < .33:
            return f'if ({self.write_condition()}) {self.write_block(depth - 1)}' + r.choice(['', f'else {self.write_block(depth - 1)}'])
        if kind < .43 and self.is_in_loop:
            return f'if ({self.write_condition()}) {r.choice(["break", "break", "continue", "return"])};\n'
        if kind < .58:
            cases = [f'case {n}:' for n in r.sample([0, 1, 2, 3, 4, 5, 6, 7, 45, 100, -1], r.randint(1, 6))] + ['default:'] * r.randrange(2)
            return (f'switch ({self.write_value()}) {{\n'
                    + ''.join(case + self.write_block(depth - 1) + r.choice(['break;\n', 'break;\n', '']) for case in cases) + '}\n')
        return self.write_loop(depth)

    def write_loop(self, depth):
        r, outer, was_in_loop = self.random, list(self.names), self.is_in_loop
        self.count += 1
        i, first, rounds, step = f'i{self.count}', r.randrange(4), r.choice([1, 1, 1, 2, 3, 4]), r.choice([1, 1, 1, 2, 3])
        limit = r.choice([f'(({self.write_value()}) & 3)', f'({r.choice(outer)} & 3)'])
        self.names, self.is_in_loop = [*outer, i], True
        body = self.write_block(depth - 1)
        self.names, self.is_in_loop = outer, was_in_loop
        search = (f'bool more{i} = false;\nfor (int in{i} = 0; in{i} < {r.choice([1, 1, 2])}; in{i}++) {{\n'
                  f'if ({i} < {limit}) {{ more{i} = true; {r.choice(["break;", "continue;", ""])} }}\n{body}}}\nif (!more{i}) break;\n}}\n')
        return r.choice([f'for (int {i} = {first}; {i} < {first + rounds * step}; {i} += {step}) {body}',
                         f'for (int {i} = {first + rounds}; {i} > {first}; {i}--) {body}',
                         f'for (int {i} = 0; {i} < {limit}; {i}++) {body}',
                         f'{{ int {i} = {first}; do {body} while (++{i} < {first + rounds}); }}\n',
                         f'for (int {i} = 0; {i} < 5; {i}++) {{ {search}',
                         f'for (int {i} = 0;; {i}++) {{ if ({i} > 4) break;\n{search}'])

    def write(self):
        while True:
            self.names, self.is_in_loop, self.count = ['x', 'y', 'z'], False, 0
            text = SHARED + WORK % ''.join(self.write_statement(self.random.randint(3, 6)) for _ in range(2))
            given = [self.random.randrange(7) for _ in range(INVOCATIONS * PLACES)]
            with tempfile.TemporaryDirectory() as folder:
                subprocess.run(['clang-14', '-w', '-fwrapv', '-xc', '-', '-o', f'{folder}/here'], check=True, text=True,
                               input=C.format(', '.join(map(str, given)), text))
                here = subprocess.run(['bash', '-c', f'ulimit -t 2; {folder}/here'], capture_output=True, text=True)
            if not here.returncode:  # others take too many steps
                return GLSL.format(' '.join(map(str, given)), here.stdout, text)


if __name__ == '__main__':
    random_shaders.main(Shader, '.comp')
