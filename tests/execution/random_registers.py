#!/usr/bin/env python3
"""Writes the programs of random_pressure.py with up to 600 values and arrays of up to 64 elements, for each number of
registers that a driver may allow, and for each family of chips. None may be refused.

  random_registers.py FOLDER 1 200              writes the modules of these seeds with their tests
  random_registers.py --run 1 200 [PROCESSES]   runs them; prints those that fail

  ctest random_registers: --run 1 30
  ctest random_registers_fetches: --run 89501688 89501688  # jump threading copies the place of a texture without a sampler
  ctest random_registers_two_arrays: --run 90703264 90703264  # two arrays of 64 elements, and 25 registers of four
"""
import random
import sys

import random_pressure
import random_subgroups
from random_modules import CHIPS


class Program(random_pressure.Program):
    WORDS, LENGTHS = [12, 40, 80, 150, 300, 600], [8, 16, 32, 64]


def write(seed):
    return random_pressure.write(seed, Program)


def choose_options(number):
    r = random.Random(f'registers of {number}')
    chip, options = r.choice(CHIPS), [f'StageAvailableGprLimits={r.randint(8, 64)}']
    if chip == 'p240v1':  # the programs want subgroups of 64
        options += ['ForceWaveSize=1', 'DoubleWaveSize=1']
    return ['--chip', chip, *(word for option in options for word in ('--option', option))]


if __name__ == '__main__':
    random_subgroups.BATCH = 5
    sys.exit(random_subgroups.main(write, choose=choose_options))
