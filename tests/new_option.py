#!/usr/bin/env python3
"""A new option is one row: this adds one to each table, with the next free numbers, and lets the compiler look at all who read them.

  new_option.py BUILD       BUILD is a folder with compile_commands.json

  ctest new_option: TOOLS
"""
import json
import pathlib
import re
import shlex
import subprocess
import sys
import tempfile

ROOT = pathlib.Path(__file__).resolve().parent.parent
READERS = ['Request/Options/OptionTable.cpp', 'Program/Stages/BackendOptions.cpp', 'Backend/CodeGen/LlcOptions.cpp',
           'Backend/CodeGen/CompileOptionsSetup.cpp']


def add_rows(folder):
    """Copies of the tables with new rows. The compiler finds them first."""
    texts = {name: (ROOT / 'include/zcc' / name).read_text() for name in ('Options.def', 'DirectOptions.def', 'LlcOptions.def')}
    options, direct, numbered = texts.values()
    tag = max(map(int, re.findall(r'^(?:DIRECT_)?OPTION\((\d+),', options + direct, re.M))) + 1
    number = max(map(int, re.findall(r'^\w*OPTION\((\d+),', numbered, re.M) + re.findall(r'^DIRECT_OPTION\(\d+, (\d+)', direct, re.M))) + 1
    rows = {'Options.def': f'OPTION({tag}, NewOption, Flag, Global, bool, Stored, Driver, Boolean, "false", "")\n',
            'DirectOptions.def': f'DIRECT_OPTION({tag + 1}, {number}, bool, NewFlag, "")\n'
                                 f'DIRECT_OPTION({tag + 2}, {number + 1}, unsigned, NewCount, "")\n'}
    (folder / 'zcc').mkdir()
    for name, row in rows.items():
        end = {'Options.def': '#undef OPTION\n', 'DirectOptions.def': '#undef DIRECT_OPTION\n'}[name]
        (folder / 'zcc' / name).write_text(texts[name].replace(end, row + end, 1))


def main(build):
    commands = {command['file']: command for command in json.loads((pathlib.Path(build) / 'compile_commands.json').read_text())}
    with tempfile.TemporaryDirectory() as folder:
        add_rows(pathlib.Path(folder))
        jobs = []
        for reader in READERS:
            command = commands[str(ROOT / 'lib' / reader)]
            words = shlex.split(command['command'])
            words[words.index('-o'):words.index('-o') + 2] = ['-fsyntax-only', '-include', 'zcc/LoadZCC.h']
            first = next(i for i, word in enumerate(words) if word.startswith('-'))
            jobs.append(subprocess.Popen(words[:first] + [f'-I{folder}'] + words[first:], cwd=command['directory']))
        return int(any([job.wait() for job in jobs]))


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
