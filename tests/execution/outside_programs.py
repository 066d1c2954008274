#!/usr/bin/env python3
"""Stands in for zgpu-exec in other scripts. It changes the indices in their shaders so that they lead out of arrays, vectors and
patches, and asks for robust access in one of its forms. Then nothing counts but accesses to what isn't the shader's, and reads of
what nobody has set.

  outside_programs.py --with random_meshes 1 200      runs what that script writes for these seeds
  outside_programs.py --run FIRST LAST [PROCESSES]    runs one of the programs that are here for each seed

  ctest outside_meshes: --with random_meshes 1 12
  ctest outside_varyings: --with random_varyings 1 12
  ctest outside_coordinates: --with random_varyings 5000373 1    # reads the bits of gl_TessCoord
  ctest outside_pipelines: --with random_pipelines 1 8
"""
import functools
import os
import random
import re
import subprocess
import sys
import tempfile
import zlib

import outside_texts
import rewritten_modules as modules
import seeds
import shader_files

HERE = os.path.dirname(os.path.realpath(__file__))
FOLDERS = [f'{HERE}/{folder}' for folder in ('programs', 'effects', 'frames', 'modules', '../../examples')]
OPTIONS = [['EnableRobustBufferAccess=1'], ['EnableRobustBufferAccess2=1'],
           ['EnableRobustBufferAccess=1', 'EnableRobustBufferAccess2=1']]
FOREIGN = re.compile("don't belong to the shader|which nobody has set|can't be run|has a place without a limit|"
                     "a check in the compiler has failed")
# What SPIR-V wants to be known.
MUST_BE_KNOWN = re.compile('must be known')
ADD, BITCAST, IN_BOUNDS_CHAIN, EXTRACT_ANY, INSERT_ANY = 128, 124, 66, 77, 78
MEMORY_MODEL, WITH_ADDRESSES, TO_SCENE = 14, 5348, 4447
STRIDES = {4457: 5, 4458: 4}  # of cooperative matrices that are read and written
DISTANCES = 3, 17, 1 << 16, 100000, 1 << 28, 1 << 30, 2**31 - 1, -1, -5


def find_indices(i, types, type_of, constants):
    """The places of an instruction's indices into arrays, vectors and matrices."""
    if i[0] in (EXTRACT_ANY, INSERT_ANY):
        yield len(i) - 1
    if i[0] in STRIDES and len(i) > STRIDES[i[0]]:
        yield STRIDES[i[0]]
    if i[0] not in (modules.CHAIN, IN_BOUNDS_CHAIN) or i[3] not in type_of:
        return
    type_ = types[type_of[i[3]]][3]
    for place in range(4, len(i)):
        if type_ not in types:  # scenes and the like
            return
        if types[type_][0] == modules.TYPE_STRUCT:
            type_ = types[type_][2 + constants[i[place]]]
        else:
            yield place
            type_ = types[type_][2]


def lead_out(module, rng):
    types = {i[1]: i for i in module.code if 19 <= i[0] <= 39}
    type_of = {i[2]: i[1] for i in module.code if i[0] > 40 and len(i) > 2 and i[1] in types}
    constants = {i[2]: i[3] for i in module.code if i[0] in (modules.CONSTANT, 50)}
    distances, code, unknown = {}, [], []

    def get_distance(type_):
        key = type_, rng.choice(DISTANCES)
        if key not in distances:
            distances[key] = module.new_id()
        return distances[key]

    for i in module.code:
        if i[0] == modules.LABEL:
            unknown = []  # numbers of the block that the compiler can't know
        for place in find_indices(i, types, type_of, constants):
            type_ = type_of.get(i[place])
            if type_ not in types or types[type_][0] != modules.TYPE_INT or types[type_][2] != 32:
                continue
            if i[place] in constants:
                if unknown and rng.random() < .15:
                    new = [module.new_id() for _ in range(2)]
                    code += [[BITCAST, type_, new[0], rng.choice(unknown)], [ADD, type_, new[1], new[0], get_distance(type_)]]
                    i[place] = new[1]
                elif rng.random() < .08:
                    i[place] = get_distance(type_)
            elif rng.random() < .5:
                new = module.new_id()
                code.append([ADD, type_, new, i[place], get_distance(type_)])
                i[place] = new
        code.append(i)
        if i[0] in (modules.LOAD, modules.EXTRACT) and types.get(i[1], i)[0] in (modules.TYPE_INT, modules.TYPE_FLOAT) and (
                types[i[1]][2] == 32):
            unknown.append(i[2])
    start = next(n for n, i in enumerate(code) if i[0] == modules.FUNCTION)
    code[start:start] = [[modules.CONSTANT, type_, new, distance] for (type_, distance), new in distances.items()]
    module.code = code


def rewrite(name, target, number):
    """The same each time."""
    rng = random.Random(f'{os.path.basename(name)} {number}')
    with open(name, 'rb') as file:
        data = file.read()
    if name.endswith('.spv'):
        module = modules.Module(data)
        if not any(i[:2] == [MEMORY_MODEL, WITH_ADDRESSES] or i[0] == TO_SCENE for i in module.code):  # addresses have no limits
            lead_out(module, rng)
        data = module.pack()
    else:
        data = outside_texts.lead_out(data.decode(), name.rsplit('.', 1)[1], rng).encode()
    os.remove(target)
    with open(target, 'wb') as file:
        file.write(data)


def run(arguments, number=None):
    """A call of zgpu-exec with other indices, and a form of robust access for each number. Returns what is wrong."""
    with tempfile.TemporaryDirectory() as folder:
        words = list(arguments)
        for place, name in enumerate(arguments):
            if not name.endswith('.spv') and not shader_files.SHADER.fullmatch(name):
                continue
            own = os.path.join(folder, os.path.basename(os.path.dirname(name)) or 'own')
            if not os.path.exists(own):  # tests find other files beside the shader
                os.mkdir(own)
                for entry in os.scandir(os.path.dirname(name) or '.'):
                    os.symlink(os.path.abspath(entry.path), os.path.join(own, entry.name))
            words[place] = os.path.join(own, os.path.basename(name))
            rewrite(name, words[place], place if number is None else number)
        names = ' '.join(os.path.basename(name) for name, word in zip(arguments, words) if name != word)
        robust = OPTIONS[(zlib.crc32(names.encode()) if number is None else number) % len(OPTIONS)]
        tool = os.environ.get('OUTSIDE_TOOL') or seeds.find_tool()
        done = subprocess.run([tool, '--seconds', '120', '--verify', *words, *seeds.list_options(robust)], capture_output=True,
                              text=True, errors='replace')
    lines = [line for line in (done.stdout + done.stderr).splitlines() if FOREIGN.search(line) and not MUST_BE_KNOWN.search(line)]
    has_ended = done.returncode in (0, 1)  # by itself, and not for a wrong call
    if lines or not has_ended:
        return '\n'.join([' '.join(robust), *lines[:3], '' if has_ended else f'ends with {done.returncode} {done.stderr[-300:]}'])
    return ''


def run_batch(batch):
    """One of the programs that are here for each seed, all in one process."""
    programs = {seed: random.Random(seed).choice(find_programs()) for seed in batch}
    if not run([name for files in programs.values() for name in files], batch[0]):
        return []
    return [f'{seed}: {os.path.relpath(files[0])} {problem}' for seed, files in programs.items() if (problem := run(files, batch[0]))]


@functools.cache
def find_programs():
    return [program for folder in FOLDERS for program in shader_files.find_programs(folder)]


def run_with(script, arguments):
    """Runs another script, which takes this one for zgpu-exec."""
    here = os.path.realpath(__file__)
    tool = [] if arguments[0] == '--run' else [here]
    environment = {**os.environ, 'OUTSIDE_TOOL': seeds.find_tool(), 'ZGPU_EXEC': here}
    return subprocess.run([sys.executable, os.path.join(HERE, script + '.py'), *tool, *arguments], env=environment).returncode


if __name__ == '__main__':
    if sys.argv[1] == '--with':
        sys.exit(run_with(sys.argv[2], sys.argv[3:]))
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, 10, *(processes or [2]), 'programs')))
    problem = run(sys.argv[1:])
    print(problem)
    sys.exit(bool(problem))
