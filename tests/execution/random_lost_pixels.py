#!/usr/bin/env python3
"""Writes the programs of random_distances.py as fragment shaders, in which pixels are dropped between the exchanges. Dropped
pixels take no part in those that follow, whatever is computed for them as helpers.

  random_lost_pixels.py FOLDER 1 200              writes the modules of these seeds with their tests
  random_lost_pixels.py --run 1 200 [PROCESSES]   runs them; prints those that fail

  ctest random_lost_pixels: --run 1 40
"""
import sys

import random_distances
import random_subgroups
from random_subgroups import VALUES
from spirv_writer import encode, encode_text


class Drop:
    """Of some pixels, which may do other work first. All may ask the same in front of it and behind it."""

    def __init__(self, program):
        r = program.chooser
        question = program.choose_exchange()
        self.questions = [[('exchange', n, question)] if r.random() < .4 else [] for n in r.sample(range(VALUES), 2)]
        self.condition, self.stays = program.choose_condition(), r.random() < .3  # as a helper, and goes on
        self.body = program.choose_body(2, 0, False) if r.random() < .5 else []

    def run(self, state, active):
        state.run(self.questions[0], active)
        leaving = [lane for lane in active if state.test(self.condition, lane)]
        state.dropped.update(state.run(self.body, leaving))
        return state.run(self.questions[1], [lane for lane in active if lane not in leaving])

    def write(self, module):
        module.write(self.questions[0])
        inside, end = module.new_id(), module.new_id()
        test = module.test(self.condition)
        module.body += encode(247, end, 0) + encode(250, test, inside, end)
        module.start(inside)
        module.write(self.body)
        module.body += encode(5380) + encode(249, end) if self.stays else encode(252)
        module.start(end)
        module.write(self.questions[1])


class Program(random_distances.Program):
    def __init__(self, seed):
        super().__init__(seed)
        self.lanes = self.lanes // 4 * 4 if self.lanes <= random_subgroups.SUBGROUP else random_subgroups.SUBGROUP
        del self.inputs[self.lanes:]
        self.body.insert(self.chooser.randrange(len(self.body)), ('step', Drop(self)))
        self.has_notes = self.chooser.random() < .5  # else nothing but colours comes out

    def choose_step(self):
        return Drop(self) if self.chooser.random() < .5 else super().choose_step()


class Run(random_distances.Run):
    def __init__(self, program):
        self.dropped = set()
        super().__init__(program)


class Module(random_distances.Module):
    stage, capabilities = 4, (*random_subgroups.Module.capabilities, 5379)

    def declare_inputs(self):
        self.lane, *self.given = [self.declare_varying(1, n) for n in range(VALUES + 1)]
        self.colours = [self.declare_varying(3, n) for n in range(VALUES)]

    def declare_varying(self, storage, location):
        variable = self.add_global(59, storage, result=self.declare(32, storage, self.int))
        self.decorate(variable, 30, location)
        if storage == 1:
            self.decorate(variable, 14)
        self.names += encode(5, variable, *encode_text(f'{"ic"[storage == 3]}{location}'))
        self.inputs.append(variable)
        return variable

    def load_inputs(self):
        return map(self.load, self.given)

    def get_modes(self):
        return encode(16, self.main, 7)  # pixels count from the upper left

    def begin(self):
        for colour in self.colours:
            self.body += encode(62, colour, self.constant(0))

    def end(self):
        for colour, value in zip(self.colours, self.values):
            self.body += encode(62, colour, self.load(value))

    def note(self, place, value):
        if self.program.has_notes:
            super().note(place, value)


def write(seed):
    program = Program(seed)
    run = random_subgroups.play(program, Run)
    name, lanes, text = f'{seed}.frag.spv', range(program.lanes), ''
    for n in range(VALUES + 1):
        text += f'input i{n} i32 ' + ' | '.join(str(program.inputs[lane][n - 1] if n else lane) for lane in lanes) + '\n'
    has_colours = len(run.dropped) < program.lanes  # else the compiler may leave them out
    program.has_notes |= not has_colours
    for n in range(VALUES * has_colours):
        colours = ('dropped' if lane in run.dropped else str(run.results[lane][program.notes + n]) for lane in lanes)
        text += f'result c{n} i32 ' + ' | '.join(colours) + '\n'
    if program.has_notes:
        notes = [x for row in run.results for x in row]
        text += f'buffer 0.1 i32 {len(notes)} * 0\nresult 0.1 i32 {" ".join(map(str, notes))}\n'
    return {name: Module(program).get_bytes(), f'{name}.test': text}


if __name__ == '__main__':
    sys.exit(random_subgroups.main(write))
