#!/usr/bin/env python3
"""Compares random C programs on this computer and, as kernels, on the GPU, that compute with vectors of 2 to 16 elements
of all types.

  random_c_vectors.py FIRST COUNT [PROCESSES]     programs FIRST to FIRST + COUNT - 1
  ctest random_c_vectors: 1 12

Programs that fail stay in /tmp/random-c.
"""
import sys

import random_c
from vector_parts import Parts


def write(seed, choices):
    invocations, results = choices.choice([1, 1, 4, 40]), choices.randint(1, 2)
    return random_c.write_program(Parts(choices).write(results), invocations, results)


if __name__ == '__main__':
    sys.exit(random_c.main(write))
