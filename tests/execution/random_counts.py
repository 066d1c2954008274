#!/usr/bin/env python3
"""Writes shaders whose invocations count at places of a buffer, in branches and in loops that they leave in different rounds.

  random_counts.py 17                         prints the shader of seed 17
  random_counts.py --run 1 200 [PROCESSES]    runs these seeds; prints those that fail

The driver's options let one invocation count for all that count at the same place. So a value that only looks the same for all
gives wrong numbers. The same text runs in Python, one invocation after the other.

  ctest random_counts: --run 720 800
"""
import random
import sys
import tempfile

import seeds

LANES, PLACES, MOST_ROUNDS = 32, 64, 6
OPTIONS = ['--chip', 'q100v1', '--option', 'Convert32BitAtomicAddByOneToAggregatedAtomicInc=1']


class Shader:
    def __init__(self, seed):
        self.random = r = random.Random(seed)
        self.given = [r.randrange(8) for _ in range(8)]
        self.glsl, self.python, self.counters, self.loops, self.depth, self.left = [], [], [], [], 1, 30
        for _ in range(r.randint(2, 5)):
            self.add_statement(3)
            self.count()

    def add(self, glsl, python):
        self.glsl.append('  ' * self.depth + glsl)
        self.python.append('  ' * self.depth + python)

    def choose_value(self):
        """Most are the same for all invocations."""
        r = self.random
        return r.choice([f'p[{r.randrange(8)}]', f'p[{r.randrange(8)}]', 'x', 'y', *self.counters, *self.counters,
                         f'(id & {r.randint(1, 7)})'])

    def choose_condition(self):
        """Half of them divide the invocations, the others often the rounds of a loop."""
        r = self.random
        if r.random() < .5:
            return f'(id & {r.randint(1, 7)}) {r.choice(["==", "!=", ">"])} {r.randrange(3)}'
        return f'{self.choose_value()} {r.choice(["<", ">", "==", "!=", ">="])} {r.choice([f"p[{r.randrange(8)}]", r.randrange(6)])}'

    def count(self, value=None):
        place = f'({value or self.choose_value()} + {self.random.randrange(PLACES)}) & {PLACES - 1}'
        self.add(f'atomicAdd(o[{place}], 1);', f'o[{place}] += 1')

    def add_block(self, head, levels, first=None, last=None):
        self.add(*head)
        self.depth += 1
        if first:
            self.add(*first)
        for _ in range(self.random.randint(1, 5)):
            self.add_statement(levels)
        if last:
            self.add(*last)
        self.depth -= 1
        self.glsl.append('  ' * self.depth + '}')

    def add_loop(self, levels):
        """It ends at its head, or only behind its last statement."""
        r, counter = self.random, f'n{len(self.counters)}'
        limit = r.choice([f'p[{r.randrange(8)}]', r.randint(2, MOST_ROUNDS)])
        self.counters.append(counter)
        self.add(f'{counter} = 0;', f'{counter} = 0')
        self.loops.append(counter)
        step = f'++{counter};', f'{counter} += 1'
        if r.random() < .5:
            self.add_block((f'while ({counter} < {limit}) {{', f'while {counter} < {limit}:'), levels, step)
        else:
            end = f'{counter} >= {limit}'
            self.add_block(('while (true) {', 'while True:'), levels, step, (f'if ({end}) break;', f'if {end}: break'))
        self.loops.pop()
        self.count(counter)

    def add_statement(self, levels):
        r, self.left = self.random, self.left - 1
        way = r.random() if self.left > 0 else 1
        if levels and way < .3:
            self.add_loop(levels - 1)
        elif levels and way < .6:
            condition = self.choose_condition()
            self.add_block((f'if ({condition}) {{', f'if {condition}:'), levels - 1)
        elif way < .7 and self.loops:
            condition = self.choose_condition()
            self.add(f'if ({condition}) break;', f'if {condition}: break')
        elif way < .8 and self.loops:  # some rounds go to their end
            condition = f'{self.loops[-1]} < {r.choice([f"p[{r.randrange(8)}]", r.randint(1, MOST_ROUNDS)])}'
            self.add(f'if ({condition}) continue;', f'if {condition}: continue')
        elif way < .85:
            variable, value = r.choice('xy'), self.choose_value()
            self.add(f'{variable} = {value};', f'{variable} = {value}')
        else:
            self.count()

    @property
    def variables(self):
        return ['x', 'y', *self.counters]

    def get_results(self):
        names, o = {}, [0] * PLACES
        exec('\n'.join([f'def main(id, p, o):\n  {" = ".join(self.variables)} = 0', *self.python]), names)
        for lane in range(LANES):
            names['main'](lane, self.given, o)
        return o

    def get_text(self):
        blocks = ' '.join(f'{n} 0 0 0' for n in self.given)
        return f'''#version 310 es
// run {" ".join(OPTIONS)}
// uniform P i32 {blocks}
// buffer Out i32 {PLACES} * 0
// result Out i32 {" ".join(map(str, self.get_results()))}
layout(local_size_x = {LANES}) in;
layout(std140, binding = 2) uniform P {{ int p[8]; }};
layout(std430, binding = 0) buffer Out {{ int o[]; }};
void main() {{
  int id = int(gl_LocalInvocationID.x), {", ".join(f"{name} = 0" for name in self.variables)};
''' + '\n'.join(self.glsl) + '\n}\n'


def run_batch(batch):
    with tempfile.TemporaryDirectory() as folder:
        files = {f'{seed}.comp': Shader(seed).get_text() for seed in batch}
        seeds.save(files, folder)
        return seeds.run_together(OPTIONS, [[name] for name in files], folder)


if __name__ == '__main__':
    if sys.argv[1:2] == ['--run']:
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, 40, *(processes or [2]), 'shaders')))
    print(Shader(int(sys.argv[1])).get_text(), end='')
