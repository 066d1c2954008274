#!/usr/bin/env python3
"""Stands in for zgpu-exec in other scripts. It changes the indices in their SPIR-V so that they lead out of arrays, vectors and
patches, and asks for robust access. Then nothing counts but accesses to what isn't the shader's, and reads of what nobody has set.

  outside_programs.py --with random_meshes 1 200    runs what that script writes for these seeds

  ctest outside_meshes: --with random_meshes 1 12
  ctest outside_varyings: --with random_varyings 1 12
  ctest outside_pipelines: --with random_pipelines 1 8
"""
import os
import random
import re
import subprocess
import sys

import rewritten_modules as modules
import seeds

FOREIGN = re.compile("don't belong to the shader|which nobody has set|can't be run|a check in the compiler has failed")
# What SPIR-V wants to be known.
MUST_BE_KNOWN = re.compile('must be known')
ADD, IN_BOUNDS_CHAIN, EXTRACT_ANY, INSERT_ANY = 128, 66, 77, 78
DISTANCES = 3, 17, 1 << 16, 100000, 1 << 28, 1 << 30, 2**31 - 1, -1, -5


def find_indices(i, types, type_of, constants):
    """The places of an instruction's indices into arrays, vectors and matrices."""
    if i[0] in (EXTRACT_ANY, INSERT_ANY):
        yield len(i) - 1
    if i[0] not in (modules.CHAIN, IN_BOUNDS_CHAIN) or i[3] not in type_of:
        return
    type_ = types[type_of[i[3]]][3]
    for place in range(4, len(i)):
        if types[type_][0] == modules.TYPE_STRUCT:
            type_ = types[type_][2 + constants[i[place]]]
        else:
            yield place
            type_ = types[type_][2]


def lead_out(module, rng):
    types = {i[1]: i for i in module.code if 19 <= i[0] <= 39}
    type_of = {i[2]: i[1] for i in module.code if i[0] > 40 and len(i) > 2 and i[1] in types}
    constants = {i[2]: i[3] for i in module.code if i[0] in (modules.CONSTANT, 50)}
    distances, code = {}, []

    def get_distance(type_):
        key = type_, rng.choice(DISTANCES)
        if key not in distances:
            distances[key] = module.new_id()
        return distances[key]

    for i in module.code:
        for place in find_indices(i, types, type_of, constants):
            type_ = type_of.get(i[place])
            if type_ not in types or types[type_][0] != modules.TYPE_INT or types[type_][2] != 32:
                continue
            if i[place] in constants:
                if rng.random() < .08:
                    i[place] = get_distance(type_)
            elif rng.random() < .5:
                new = module.new_id()
                code.append([ADD, type_, new, i[place], get_distance(type_)])
                i[place] = new
        code.append(i)
    start = next(n for n, i in enumerate(code) if i[0] == modules.FUNCTION)
    code[start:start] = [[modules.CONSTANT, type_, new, distance] for (type_, distance), new in distances.items()]
    module.code = code


def run(arguments):
    for number, name in enumerate(arguments):
        if name.endswith('.spv'):
            with open(name, 'rb') as file:
                module = modules.Module(file.read())
            lead_out(module, random.Random(f'{os.path.basename(name)} {number}'))
            with open(name, 'wb') as file:
                file.write(module.pack())
    done = subprocess.run([seeds.find_tool(), '--seconds', '60', '--option', 'EnableRobustBufferAccess2=1', *arguments],
                          capture_output=True, text=True, errors='replace')
    lines = [line for line in (done.stdout + done.stderr).splitlines() if FOREIGN.search(line) and not MUST_BE_KNOWN.search(line)]
    has_ended = done.returncode in (0, 1)  # by itself, and not for a wrong call
    print(*lines[:3], '' if has_ended else f'ends with {done.returncode} {done.stderr[-300:]}', sep='\n')
    return bool(lines) or not has_ended


if __name__ == '__main__':
    if sys.argv[1] == '--with':
        here = os.path.realpath(__file__)
        script = os.path.join(os.path.dirname(here), sys.argv[2] + '.py')
        sys.exit(subprocess.run([sys.executable, script, here, *sys.argv[3:]]).returncode)
    sys.exit(run(sys.argv[1:]))
