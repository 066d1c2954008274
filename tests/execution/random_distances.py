#!/usr/bin/env python3
"""Writes the programs of random_repeats.py with invocations that also read what others have at some distance from them. The
distances are values of the program: the same for all, or not since loops have ended in different rounds.

  random_distances.py FOLDER 1 200              writes the modules of these seeds with their tests
  random_distances.py --run 1 200 [PROCESSES]   runs them; prints those that fail

  ctest random_distances: --run 1 40
"""
import functools
import sys

import random_repeats
import random_subgroups
from random_subgroups import MASK, SUBGROUP, VALUES

ABOVE, BELOW, ACROSS = 128, 130, 198  # how the distance is added
NOBODY = 7  # what is read where nobody is


def find(way, lane, distance):
    """The place that is asked for, and the invocation that is there."""
    own = lane % SUBGROUP
    place = (own + distance if way == ABOVE else own - distance if way == BELOW else own ^ distance) & MASK
    return place, lane - own + place % SUBGROUP


class Program(random_repeats.Program):
    def __init__(self, seed):
        self.missing = set()  # exchanges in which somebody isn't there
        super().__init__(seed)
        r = self.chooser
        if r.random() < .5:  # a whole subgroup takes distances out of a loop
            self.inputs, self.lanes = (self.inputs * SUBGROUP)[:SUBGROUP], SUBGROUP
            taken, x = r.sample(range(VALUES), 2)
            self.body[:0] = [('loop', self.counters, r.randrange(VALUES), [('exchange', taken, (r.choice(['first', 'last']), x))]),
                             ('exchange', r.randrange(VALUES), ('distance', r.choice([ABOVE, BELOW, ACROSS]), 63, taken, x))]
            self.counters += 1

    def choose_exchange(self):
        r = self.r
        if r.random() < .5:
            return super().choose_exchange()
        return 'distance', r.choice([ABOVE, BELOW, ACROSS]), r.choice([1, 3, 7, 63]), r.randrange(VALUES), r.randrange(VALUES)


class Run(random_repeats.Run):
    def __init__(self, program):
        self.program = program
        super().__init__(program)

    def exchange(self, what, active):
        if what[0] != 'distance':
            return super().exchange(what, active)
        _, way, mask, distance, x = what
        found = [find(way, lane, self.values[lane][distance] & mask) for lane in active]
        if {lane for _, lane in found} - set(active):
            self.program.missing.add(what)
        return [place ^ (self.values[lane][x] if lane in active else NOBODY) for place, lane in found]


class Module(random_subgroups.Module):
    def prepare(self):
        self.own_place = self.add_global(59, 1, result=self.declare(32, 1, self.int))
        self.decorate(self.own_place, 11, 41)
        self.inputs.append(self.own_place)

    def exchange(self, what):
        if what[0] != 'distance':
            return super().exchange(what)
        _, way, mask, distance, x = what
        group, away = self.constant(3), self.emit(199, self.int, self.read(distance), self.constant(mask))
        own = self.load(self.own_place)
        sought = self.emit(way, self.int, own, away)  # the results have it, too: else it loses bits, and looks different
        place = self.emit(199, self.int, sought, self.constant(SUBGROUP - 1))
        if what not in self.program.missing:
            value = self.emit(346, self.int, group, self.read(x), away) if way == ACROSS and mask != 3 else \
                self.emit(345, self.int, group, self.read(x), place)
            return self.emit(198, self.int, sought, value)
        active = self.emit(339, self.ballot, group, self.declare(41, result=self.bool))
        is_there = self.emit(341, self.bool, group, active, place)
        value = self.emit(345, self.int, group, self.read(x), self.emit(169, self.int, is_there, place, own))
        return self.emit(198, self.int, sought, self.emit(169, self.int, is_there, value, self.constant(NOBODY)))


write = functools.partial(random_repeats.write, program=Program, run=Run, module=Module)

if __name__ == '__main__':
    sys.exit(random_subgroups.main(write))
