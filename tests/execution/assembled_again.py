#!/usr/bin/env python3
"""Is a listing the whole program? Each shader of the tests is compiled, printed and assembled again: the same bytes must come out.

  assembled_again.py          each shader for one chip, as if they took turns
  assembled_again.py --all    each for all of these chips

  ctest assembled_again:
"""
import concurrent.futures
import os
import subprocess
import sys
import tempfile

import seeds

PROGRAMS = os.path.join(os.path.dirname(os.path.realpath(__file__)), 'programs')
ENDINGS = ('vert', 'tesc', 'tese', 'geom', 'frag', 'comp', 'spv')
PREAMBLE = ['--option', 'EnablePreamble=1']
# One of each architecture.
WAYS = [['--chip', 'q100v1'], ['--chip', 'q100v1', *PREAMBLE], ['--chip', 'o100v1', *PREAMBLE], ['--chip', 'p240v1', *PREAMBLE],
        ['--chip', 'p1100v1', *PREAMBLE]]
BATCH = 20  # shaders that one process turns into files


def turn(zcc, pairs, options=()):
    """Makes the second file of each pair of the first. Some shaders can't be compiled alone, or for this chip."""
    for way in range(0, len(pairs), BATCH):
        words = [word for source, result in pairs[way:way + BATCH] for word in (source, '-o', result)]
        subprocess.run([zcc, *options, *words], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)


def find_difference(first, second):
    """The first instruction that isn't the same; the header has a checksum, and the code is what differs behind it."""
    if not os.path.exists(second):
        return "the listing can't be assembled"
    with open(first, 'rb') as one, open(second, 'rb') as other:
        one, other = one.read(), other.read()
    if one == other:
        return None
    words = [at for at in range(0, len(one), 8) if one[at:at + 8] != other[at:at + 8]]
    return ', '.join(f'{one[at:at + 8][::-1].hex()} became {other[at:at + 8][::-1].hex()}' for at in words[:4])


def check(zcc, way, names):
    with tempfile.TemporaryDirectory() as folder:
        files = {name: os.path.join(folder, str(number)) for number, name in enumerate(names)}
        turn(zcc, [(os.path.join(PROGRAMS, name), path + '.zgo') for name, path in files.items()], way)
        files = {name: path for name, path in files.items() if os.path.exists(path + '.zgo')}
        turn(zcc, [(path + '.zgo', path + '.asm') for path in files.values()])
        turn(zcc, [(path + '.asm', path + '.again.zgo') for path in files.values()])
        found = [(name, find_difference(path + '.zgo', path + '.again.zgo')) for name, path in files.items()]
        return len(files), [f'{name} {" ".join(way)}: {difference}' for name, difference in found if difference]


def main():
    zcc = seeds.find_tool('zcc')
    names = sorted(name for name in os.listdir(PROGRAMS) if name.endswith(ENDINGS))
    jobs = [(zcc, way, names if '--all' in sys.argv else names[number::len(WAYS)]) for number, way in enumerate(WAYS)]
    with concurrent.futures.ThreadPoolExecutor(4) as pool:
        results = list(pool.map(lambda job: check(*job), jobs))
    differences = [line for _, lines in results for line in lines]
    print('\n'.join(differences + [f'{sum(count for count, _ in results)} programs, {len(differences)} differ']))
    return bool(differences) or not all(count for count, _ in results)


if __name__ == '__main__':
    sys.exit(main())
