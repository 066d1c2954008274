#!/usr/bin/env python3
"""Runs the shaders in `shaders/` with zgpu-exec: real ones, that nobody here wrote, with the values that they must give.

  run_shaders.py ZGPU_EXEC [FOLDER]

Files that differ only in their stage are one program.
"""
import os
import re
import subprocess
import sys

STAGES = ['vert', 'tesc', 'tese', 'geom', 'frag', 'comp']
SHADER = re.compile(r'(.*)\.(%s)(\.spv)?' % '|'.join(STAGES))


def find_programs(folder):
    programs = {}
    for path, _, names in os.walk(folder):
        for name in names:
            if found := SHADER.fullmatch(name):
                stem = os.path.join(path, found[1] + (found[3] or ''))
                programs.setdefault(stem, []).append((STAGES.index(found[2]), os.path.join(path, name)))
    return [[name for _, name in sorted(files)] for _, files in sorted(programs.items())]


def main(tool, folder=os.path.join(os.path.dirname(os.path.abspath(__file__)), 'shaders')):
    programs = find_programs(folder)
    # Lone shaders share a process; a stage that is there already begins the next program.
    lone = {}
    for files in programs:
        if len(files) == 1:
            lone.setdefault(SHADER.fullmatch(files[0])[2], []).extend(files)
    runs = [files for files in programs if len(files) > 1] + list(lone.values())
    wrong = [files for files in runs if subprocess.run([tool, '--verify', *files]).returncode]
    print(f'{len(programs)} programs ran' + (', not all of them right' if wrong else ''))
    return bool(wrong)


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
