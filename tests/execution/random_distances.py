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
from random_subgroups import SUBGROUP, VALUES

ABOVE, BELOW, ACROSS = 128, 130, 198  # how the distance is added
NOBODY = 7  # what is read where nobody is


def find(way, lane, distance):
    place = lane % SUBGROUP
    other = place + distance if way == ABOVE else place - distance if way == BELOW else place ^ distance
    return lane - place + other % SUBGROUP


class Program(random_repeats.Program):
    def __init__(self, seed):
        self.missing = set()  # exchanges in which somebody isn't there
        super().__init__(seed)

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
        if set(found) - set(active):
            self.program.missing.add(what)
        return [self.values[lane][x] if lane in active else NOBODY for lane in found]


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
        place = self.emit(199, self.int, self.emit(way, self.int, own, away), self.constant(SUBGROUP - 1))
        if what not in self.program.missing:
            return self.emit(346, self.int, group, self.read(x), away) if way == ACROSS and mask != 3 else \
                self.emit(345, self.int, group, self.read(x), place)
        active = self.emit(339, self.ballot, group, self.declare(41, result=self.bool))
        is_there = self.emit(341, self.bool, group, active, place)
        value = self.emit(345, self.int, group, self.read(x), self.emit(169, self.int, is_there, place, own))
        return self.emit(169, self.int, is_there, value, self.constant(NOBODY))


write = functools.partial(random_repeats.write, program=Program, run=Run, module=Module)

if __name__ == '__main__':
    sys.exit(random_subgroups.main(write))
