#!/usr/bin/env python3
"""Writes random shaders that reach the same memory through several buffers, and runs them.

  random_aliases.py 17             prints the shader of seed 17
  random_aliases.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance;
                                               prints those that fail

The memory is a row of numbers. Each buffer has its own type for it, and some can only be read. A buffer that is
`restrict` has memory of its own.

  ctest random_aliases: --run 1 40
"""
import random
import re
import sys

import random_pressure
import seeds
from random_shaders import BATCH, CHIPS, choose_options, run_with, to_int

WORDS = 16
# A row: what stands in the block, and the text for each word, or for one whose number the shader computes.
VIEWS = [
    ('int {0}[16];', lambda n, i: f'{n}[{i}]'),
    ('ivec4 {0}[4];',
     lambda n, i: f'{n}[{i // 4}].{"xyzw"[i % 4]}' if isinstance(i, int) else f'{n}[({i}) >> 2][({i}) & 3]'),
    ('ivec2 {0}[];', lambda n, i: f'{n}[{i // 2}].{"xy"[i % 2]}' if isinstance(i, int) else f'{n}[({i}) >> 1][({i}) & 1]'),
    ('int {0}0; int {0}1; int {0}[14];',
     lambda n, i: f'{n}{i}' if i in (0, 1) else f'{n}[{i - 2}]' if isinstance(i, int) else None),
    ('ivec4 {0}0; ivec2 {0}1[2]; int {0}[];',
     lambda n, i: None if not isinstance(i, int) else f'{n}0.{"xyzw"[i]}' if i < 4 else
     f'{n}1[{(i - 4) // 2}].{"xy"[i % 2]}' if i < 8 else f'{n}[{i - 8}]'),
]


class Shader:
    def __init__(self, seed):
        self.random = random.Random(seed)
        self.locals = self.random.choice([4, 6, 6, 40])
        self.depth, self.nesting, self.functions = 0, 0, []
        self.views = []
        for n in range(self.random.randint(2, 4)):
            self.views.append((f'b{n}', *self.random.choice(VIEWS), self.random.random() < .25 and n > 0))
        if self.random.random() < .5:
            self.views.append(('own', *VIEWS[0], False))

    def choose_place(self, is_written):
        """The text of a word in memory, which memory it is, and a function that gives the word's number."""
        while True:
            name, _, write, is_readonly = self.random.choice(self.views)
            if is_readonly and is_written:
                continue
            kind, number = self.random.random(), self.random.randrange(WORDS)
            if kind < .6:
                index, run = number, lambda env: number
            elif kind < .8 and self.depth:
                counter = f'i{self.random.randint(1, self.depth)}'
                index, run = f'{counter} + {number % 12}', lambda env: env[counter] + number % 12
            else:
                local = self.choose_local()
                index, run = f'{local} & 15', lambda env: env[local] & 15
            text = write(name, index)
            if text:
                return text, 'own' if name == 'own' else 'memory', run

    def choose_local(self):
        return f'v{self.random.randrange(self.locals)}'

    def write_load(self):
        (text, memory, place), local = self.choose_place(False), self.choose_local()
        if self.random.random() < .3:
            return f'{local} += {text};', lambda env: env.update({local: to_int(env[local] + env[memory][place(env)])})
        return f'{local} = {text};', lambda env: env.update({local: env[memory][place(env)]})

    def write_first_load(self, i):
        text, memory, place = self.choose_place(False)
        return (f'v{i} = {text} * v{max(i - 1, 0)} + {i};\n',
                lambda env: env.update({f'v{i}': to_int(env[memory][place(env)] * env[f'v{max(i - 1, 0)}'] + i)}))

    def write_store(self):
        (text, memory, place), local, number = self.choose_place(True), self.choose_local(), self.random.randint(0, 9)

        def run(env):
            env[memory][place(env)] = to_int(env[local] * 3 + number)
        return f'{text} = {local} * 3 + {number};', run

    def write_copy(self):
        (to, to_memory, to_place), (text, memory, place) = self.choose_place(True), self.choose_place(False)

        def run(env):
            env[to_memory][to_place(env)] = env[memory][place(env)]
        return f'{to} = {text};', run

    def write_update(self):
        """The old value of one place is added to another, in one expression."""
        (text, memory, place), (other, other_memory, other_place) = self.choose_place(True), self.choose_place(False)
        local = self.choose_local()

        def run(env):
            at = place(env)
            old = env[memory][at]
            env[memory][at] = to_int(old + 1)
            env[local] = to_int(old + env[other_memory][other_place(env)])
        return f'{local} = {text}++ + {other};', run

    def write_call(self):
        """A function gets the value of one place, and stores another one before it returns."""
        (text, memory, place), (other, other_memory, other_place) = self.choose_place(True), self.choose_place(True)
        name, number = f'f{len(self.functions)}', self.random.randint(1, 9)
        if re.search('[iv]', other):  # it has an index that the function doesn't know
            return self.write_copy()
        self.functions.append(f'void {name}(inout int p) {{ {other} = p + {number}; p = p * 2 + {other}; }}\n')

        def run(env):
            at = place(env)
            p = env[memory][at]
            env[other_memory][other_place(env)] = to_int(p + number)
            env[memory][at] = to_int(p * 2 + env[other_memory][other_place(env)])
        return f'{name}({text});', run

    def write_vector(self):
        """Four words at once."""
        rows = [v[0] for v in self.views if v[1] == VIEWS[1][0]]
        writable = [v[0] for v in self.views if v[1] == VIEWS[1][0] and not v[3]]
        if not writable:
            return self.write_copy()
        to, source, a, b = self.random.choice(writable), self.random.choice(rows), *self.random.sample(range(4), 2)

        def run(env):
            env['memory'][4 * a:4 * a + 4] = env['memory'][4 * b:4 * b + 4]
        return f'{to}[{a}] = {source}[{b}];', run

    def write_atomic(self):
        (text, memory, place), local, other = self.choose_place(True), self.choose_local(), self.choose_local()

        def run(env):
            at = place(env)
            old = env[memory][at]
            env[memory][at] = to_int(old + env[other])
            env[local] = old
        return f'{local} = atomicAdd({text}, {other});', run

    def write_if(self):
        local, yes, no = self.choose_local(), self.write_block(), self.write_block()
        return (f'if (({local} & 1) == 0) {{\n{yes[0]}}} else {{\n{no[0]}}}',
                lambda env: (no if env[local] & 1 else yes)[1](env))

    def write_loop(self):
        self.depth += 1
        counter, rounds, body = f'i{self.depth}', self.random.randint(1, 4), self.write_block()
        self.depth -= 1

        def run(env):
            for env[counter] in range(rounds):
                body[1](env)
        rounds_text = f'rounds[{rounds}]' if self.random.random() < .4 else rounds
        return f'for (int {counter} = 0; {counter} < {rounds_text}; ++{counter}) {{\n{body[0]}}}', run

    def write_block(self, least=1, most=5):
        self.nesting += 1
        kinds = [self.write_load] * 5 + [self.write_store] * 4 + [self.write_copy] * 3
        kinds += [self.write_atomic, self.write_update, self.write_call, self.write_vector]
        kinds += [self.write_if, self.write_loop] if self.nesting < 4 else []
        parts = [self.random.choice(kinds)() for _ in range(self.random.randint(least, most))]
        self.nesting -= 1

        def run(env):
            for part in parts:
                part[1](env)
        return '\n'.join(p[0] for p in parts) + '\n', run

    def write(self):
        text, run = self.write_block(6, 30)
        # Many variables are needed at once.
        loads = [self.write_first_load(i) for i in range(self.locals)] if self.locals > 6 else []
        memory, own = ([self.random.randint(-99, 99) for _ in range(WORDS)] for _ in range(2))
        env = {f'v{i}': 0 for i in range(self.locals)}
        env.update(memory=list(memory), own=list(own))
        for load in loads:
            load[1](env)
        run(env)
        names = [name for name, *_ in self.views if name != 'own']
        has_own = len(names) != len(self.views)
        blocks = ''
        for n, (name, members, _, is_readonly) in enumerate(self.views):
            qualifier = 'restrict ' if name == 'own' else 'readonly ' if is_readonly else ''
            blocks += f'layout(std430, binding = {n + 1}) {qualifier}buffer B{name} {{ {members.format(name)} }};\n'
        row = lambda words: ' '.join(map(str, words))
        head = f'// buffer Bb0 i32 {row(memory)}\n// one-memory {" ".join("B" + n for n in names)}\n'
        head += ''.join(f'// result B{n} i32 {row(env["memory"])}\n' for n in names)
        head += f'// buffer Bown i32 {row(own)}\n// result Bown i32 {row(env["own"])}\n' if has_own else ''
        locals_ = [env[f'v{i}'] for i in range(self.locals)]
        return f'''#version 320 es
{head}// uniform rounds i32 0 1 2 3 4
// result Locals i32 {row(locals_)}
precision highp int;
uniform int rounds[5];
layout(local_size_x = 1) in;
layout(std430, binding = 0) restrict writeonly buffer Locals {{ int r[{self.locals}]; }};
{blocks}{"".join(self.functions)}void main() {{
int {", ".join(f"v{i} = rounds[0]" for i in range(self.locals))};
{"".join(load[0] for load in loads)}{text}{"".join(f"r[{i}] = v{i};" for i in range(self.locals))}
}}
'''


def run_batch(batch):
    """One batch has options of the driver, the next one switches of schedulers and allocators."""
    number = batch[0] // BATCH
    if number % 2:
        options = random_pressure.choose_options(number)
        if not any('live-range-evac' in word for word in options):
            options += ['--switch', 'live-range-evac-by=20']
    else:
        options = ['--chip', CHIPS[number // 8 % len(CHIPS)], f'-O{number // 2 % 4}', *choose_options(batch[0])]
    return run_with(options, Shader, '.comp', batch)


def main():
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        return bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'shaders'))
    print(Shader(int(sys.argv[1])).write())
    return False


if __name__ == '__main__':
    sys.exit(main())
