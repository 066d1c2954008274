#!/usr/bin/env python3
"""Writes programs like random_subgroups.py, in which branches, cases and loops begin and end with the same exchanges.
Loops have few rounds, so that they are unrolled; cases fall through, and lead out of the loops around them.

  random_repeats.py FOLDER 1 200              writes the modules of these seeds with their tests
  random_repeats.py --run 1 200 [PROCESSES]   runs them; prints those that fail

  ctest random_repeats: --run 1 40
  ctest random_repeats_in_turn: --run 1500000268 1500000268  # a scan whose lanes go on with the next round of a loop
  ctest random_repeats_compared: --run 352 352  # two calls of a function compare more values than there are uniform registers
  ctest random_repeats_sides: --run 1700007513 1700007513  # both sides of a branch begin with the same sum, one of them behind a join
  ctest random_repeats_nested: --run 90901286 90901286  # jump threading merges the beginnings of two loops
  ctest random_repeats_votes: --run 85803583 85803583  # a side of a vote is a sum, which shares a register with the other side
"""
import random
import sys

import random_subgroups
from random_subgroups import VALUES
from spirv_writer import encode

MOST_STEPS = 14  # short loops and switches of a program


class Nothing:
    def run(self, _state, active):
        return active

    def write(self, module):
        pass


class ShortLoop:
    def __init__(self, program, depth):
        r = program.chooser
        self.rounds, self.body, self.tests_last = r.randint(1, 5), program.choose_body(4, depth, True), r.random() < .5
        self.counter = program.counters
        program.counters += 1

    def run(self, state, active):
        state.left.append(([], []))
        for _ in range(self.rounds):
            active = sorted(state.run(self.body, active) + state.left[-1][1])
            state.left[-1][1].clear()
        return sorted(active + state.left.pop()[0])

    def write(self, module):
        head, first, inside, following, end = (module.new_id() for _ in range(5))
        counter = module.counters[self.counter]
        has_more = lambda: module.emit(176, module.bool, module.load(counter), module.constant(self.rounds))
        module.body += encode(62, counter, module.constant(0)) + encode(249, head)
        module.start(head)
        module.body += encode(246, end, following, 0) + encode(249, first)
        module.start(first)
        module.body += encode(249, inside) if self.tests_last else encode(250, has_more(), inside, end)
        module.start(inside)
        module.left.append((end, following))
        if module.write(self.body):
            module.body += encode(249, following)
        module.left.pop()
        module.start(following)
        module.count_round(counter)
        module.body += encode(250, has_more(), head, end) if self.tests_last else encode(249, head)
        module.start(end)


class Switch:
    def __init__(self, program, depth, in_loop):
        r = program.chooser
        self.value = r.randrange(VALUES)
        self.cases = [program.choose_body(3, depth, in_loop) for _ in range(r.randint(2, 5))]
        self.falls = [r.random() < .4 for _ in self.cases[1:]] + [False]
        self.has_default = r.random() < .5  # the last case

    def run(self, state, active):
        last = len(self.cases) - 1
        chosen = {lane: state.values[lane][self.value] & 7 for lane in active}
        if self.has_default:
            chosen = {lane: min(n, last) for lane, n in chosen.items()}
        done, here = [lane for lane in active if chosen[lane] > last], []
        for n, case in enumerate(self.cases):
            here = state.run(case, sorted(here + [lane for lane in active if chosen[lane] == n]))
            if not self.falls[n]:
                done, here = done + here, []
        return sorted(done)

    def write(self, module):
        labels, end = [module.new_id() for _ in self.cases], module.new_id()
        value = module.emit(199, module.int, module.read(self.value), module.constant(7))
        numbered = labels[:-1] if self.has_default else labels
        module.body += encode(247, end, 0) + encode(251, value, labels[-1] if self.has_default else end,
                                                    *(word for pair in enumerate(numbered) for word in pair))
        for n, case in enumerate(self.cases):
            module.start(labels[n])
            if module.write(case):
                module.body += encode(249, labels[n + 1] if self.falls[n] else end)
        module.start(end)


class Program(random_subgroups.Program):
    def __init__(self, seed):
        r = self.chooser = random.Random(f's{seed}')
        self.steps, self.shared, self.place, self.num_steps = r.choice([.1, .25]), [], (0, False), 0
        self.share = r.choice([0, .5, .8])  # of the bodies that have something in common
        super().__init__(seed)

    def choose_body(self, size, depth, in_loop):
        r, around, self.place = self.chooser, self.place, (depth, in_loop)
        body = super().choose_body(size, depth, in_loop)
        self.place = around
        if r.random() < self.share and not (body and body[-1][0] in ('break', 'continue', 'return')):
            if r.random() < .5:
                body = self.get_shared() + body
            if r.random() < .5:
                body = body + self.get_shared()
        return body

    def get_shared(self):
        r = self.chooser
        if not self.shared:
            self.shared = [[('exchange', r.randrange(2), self.choose_exchange()) if r.random() < .6 else
                            ('set', r.randrange(2), r.randrange(5), r.randrange(2), r.randrange(VALUES + 2))
                            for _ in range(r.randint(1, 3))] for _ in range(2)]
        return r.choice(self.shared)

    def choose_step(self):
        self.num_steps += 1
        depth, in_loop = self.place
        if depth <= 0 or self.num_steps > MOST_STEPS:
            return Nothing()
        return ShortLoop(self, depth - 1) if self.chooser.random() < .5 else Switch(self, depth - 1, in_loop)


class Run(random_subgroups.Run):
    most_work = 12000


def write(seed, program=Program, run=Run, module=random_subgroups.Module):
    program = program(seed)
    results = random_subgroups.play(program, run).results
    name, line = f'{seed}.comp.spv', lambda rows: ' '.join(str(x) for row in rows for x in row)
    return {name: module(program).get_bytes(),
            f'{name}.test': f'groups 1 1 1\nbuffer 0.0 i32 {line(program.inputs)}\n'
                            f'buffer 0.1 i32 {len(results) * len(results[0])} * 0\nresult 0.1 i32 {line(results)}\n'}


if __name__ == '__main__':
    sys.exit(random_subgroups.main(write))
