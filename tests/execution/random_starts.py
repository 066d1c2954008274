#!/usr/bin/env python3
"""Writes short shaders without a variable: their loops, branches and cases ask memory, and the first one begins at once. Where
nothing stands in front of a loop, and nothing behind it, passes have no block to put anything into.

  random_starts.py 17                         prints the shader of seed 17
  random_starts.py --run 1 200 [PROCESSES]    runs these seeds; prints those that fail

  ctest random_starts: --run 1 400
"""
import random
import sys
import tempfile

import seeds
from random_subgroups import choose_usual_options

LANES, COUNTERS, SUMS = 4, 48, 6
BATCH = 20  # shaders that are compiled at the same level


class Shader:
    """A statement is a tuple: its kind, and what that needs. Each condition has a counter of its own, and so ends its loop."""

    def __init__(self, seed):
        self.random = r = random.Random(f'starts of {seed}')
        self.counters = 0
        self.name = r.choice(['own[gl_LocalInvocationIndex].n', 'own[gl_LocalInvocationID.x].n', 'own[0].n'])
        self.lanes = 1 if '[0]' in self.name else LANES
        self.is_function = r.random() < .2
        first = r.choice([self.choose_loop, self.choose_loop, self.choose_branch, self.choose_switch])
        self.body = [first(3, False)] + [self.choose(2, False) for _ in range(r.choice([0, 0, 1, 2]))]

    def choose_condition(self):
        self.counters += 1
        limit = self.random.choice(['1u', '2u', '3u', 'gl_LocalInvocationIndex', 'gl_LocalInvocationIndex + 1u'])
        return self.counters - 1, limit

    def choose_body(self, levels, in_loop):
        return [self.choose(levels, in_loop) for _ in range(self.random.choice([0, 1, 1, 1, 2, 3]))]

    def choose_loop(self, levels, _):
        kind = self.random.choice(['while', 'do', 'ever', 'ever'])
        return kind, self.choose_condition(), self.choose_body(levels - 1, True), self.choose_body(levels - 1, True)

    def choose_branch(self, levels, in_loop):
        return 'if', self.choose_condition(), self.choose_body(levels - 1, in_loop), self.choose_body(levels - 1, in_loop)

    def choose_switch(self, levels, in_loop):
        r = self.random
        labels = r.sample(range(4), r.randint(1, 3))
        cases = [(label, self.choose_body(levels - 1, in_loop), r.random() < .7) for label in [*labels, None]]
        return 'switch', self.choose_condition(), cases

    def choose(self, levels, in_loop):
        r = self.random
        if levels and r.random() < .5 and self.counters < COUNTERS // 2:
            return r.choice([self.choose_loop, self.choose_branch, self.choose_branch, self.choose_switch])(levels, in_loop)
        if r.random() < (.3 if in_loop else .1) and self.counters < COUNTERS - 4:
            return 'leave', self.choose_condition(), r.choice(['break', 'continue', 'continue', 'return'] if in_loop else ['return'])
        return 'count', r.randrange(SUMS), r.random() < .5

    # Runs it

    def test(self, condition, lane, n):
        counter, limit = condition
        n[SUMS + counter] += 1
        return n[SUMS + counter] <= eval(limit.replace('u', '').replace('gl_LocalInvocationIndex', str(lane)))

    def run(self, statements, lane, n):
        """Returns what leaves them, if anything."""
        for kind, what, *more in statements:
            if kind == 'count':
                n[what] += 1
                left = None
            elif kind == 'leave':
                left = more[0] if self.test(what, lane, n) else None
            elif kind == 'if':
                left = self.run(more[0] if self.test(what, lane, n) else more[1], lane, n)
            elif kind == 'switch':
                left = self.run_switch(what, more[0], lane, n)
            else:
                left = self.run_loop(kind, what, more, lane, n)
            if left:
                return left
        return None

    def run_switch(self, condition, cases, lane, n):
        value = n[SUMS + condition[0]] & 3
        n[SUMS + condition[0]] += 1
        labels = [label for label, _, _ in cases]
        for _, body, ends in cases[labels.index(value if value in labels else None):]:
            if left := self.run(body, lane, n):
                return None if left == 'break' else left
            if ends:
                break
        return None

    def run_loop(self, kind, condition, bodies, lane, n):
        if kind == 'while' and not self.test(condition, lane, n):
            return None
        while True:
            left = self.run(bodies[0], lane, n)
            if left in ('break', 'return'):
                return left if left == 'return' else None
            if kind == 'ever' and left:  # the next round begins without a test
                continue
            if not self.test(condition, lane, n):
                return None
            if kind == 'ever' and (left := self.run(bodies[1], lane, n)) in ('break', 'return'):
                return left if left == 'return' else None

    # Writes it

    def ask(self, condition):
        return f'{self.name}[{SUMS + condition[0]}]++ < {condition[1]}'

    def write(self, statements, depth=1):
        lines = []
        indent = '  ' * depth
        block = lambda head, body: lines.extend([f'{indent}{head} {{', *self.write(body, depth + 1), indent + '}'])
        for kind, what, *more in statements:
            if kind == 'count':
                place = f'{self.name}[{what}]'
                lines.append(indent + (f'atomicAdd({place}, 1u);' if more[0] else f'{place}++;'))
            elif kind == 'leave':
                lines.append(f'{indent}if ({self.ask(what)}) {more[0]};')
            elif kind == 'if':
                block(f'if ({self.ask(what)})', more[0])
                if more[1]:
                    block('else', more[1])
            elif kind == 'switch':
                lines.append(f'{indent}switch ({self.name}[{SUMS + what[0]}]++ & 3u) {{')
                for label, body, ends in more[0]:
                    lines.append(indent + ('default:' if label is None else f'case {label}u:'))
                    lines += self.write(body, depth + 1) + [indent + ('  break;' if ends or label is None else '  ;')]
                lines.append(indent + '}')
            elif kind == 'while':
                block(f'while ({self.ask(what)})', more[0])
            elif kind == 'do':
                block('do', more[0])
                lines[-1] += f' while ({self.ask(what)});'
            else:
                lines += [f'{indent}while (true) {{', *self.write(more[0], depth + 1),
                          f'{indent}  if (!({self.ask(what)})) break;', *self.write(more[1], depth + 1), indent + '}']
        return lines

    def get_text(self):
        results = [[0] * (SUMS + COUNTERS) for _ in range(self.lanes)]
        for lane, n in enumerate(results):
            self.run(self.body, lane, n)
        body = '\n'.join(self.write(self.body))
        text = f'void main() {{\n{body}\n}}' if not self.is_function else f'void work() {{\n{body}\n}}\nvoid main() {{\n  work();\n}}'
        return f'''#version 310 es
// buffer Own u32 {self.lanes * (SUMS + COUNTERS)} * 0
// result Own u32 {' '.join(str(number) for n in results for number in n)}
layout(local_size_x = {self.lanes}) in;
struct Numbers {{ uint n[{SUMS + COUNTERS}]; }};
layout(std430, binding = 0) buffer Own {{ Numbers own[{self.lanes}]; }};
{text}
'''


def run_batch(batch):
    with tempfile.TemporaryDirectory() as folder:
        files = {f'{seed}.comp': Shader(seed).get_text() for seed in batch}
        seeds.save(files, folder)
        return seeds.run_together(choose_usual_options(batch[0] // BATCH), [[name] for name in files], folder)


if __name__ == '__main__':
    if sys.argv[1:2] == ['--run']:
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'shaders')))
    print(Shader(int(sys.argv[1])).get_text(), end='')
