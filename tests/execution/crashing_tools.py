#!/usr/bin/env python3
"""Do the random scripts notice when the compiler crashes? Each gets tools that end by a signal, without a word.

  crashing_tools.py    prints the scripts that call this right

  ctest crashing_tools:
"""
import concurrent.futures
import os
import shutil
import subprocess
import sys
import tempfile

import run_random

SEED, COUNT = 7, 2


def get_commands(tools):
    """By the name of the script."""
    commands = {script: run_random.get_command(script, SEED, COUNT, tools) for script in run_random.SEEDS}
    for script, words in {'optimised_modules': ['--run', 1, 10], 'random_passes': [tools, 1, 1], 'random_rules': [1, 1],
                          'exact_values': ['findMSB'], 'function_values': ['atan'],
                          'outside_programs': ['--with', 'random_varyings', 1, 1]}.items():
        commands[script] = [sys.executable, os.path.join(run_random.HERE, script + '.py'), *words]
    if not shutil.which('spirv-opt'):  # then this one has nothing to run
        del commands['optimised_modules']
    return commands


def main():
    with tempfile.TemporaryDirectory() as folder, concurrent.futures.ThreadPoolExecutor(2) as pool:
        environment = dict(os.environ, TMPDIR=folder)  # what they keep of programs that go wrong
        for tool in ('zgpu-exec', 'zgpu-run', 'zcc'):
            path = os.path.join(folder, tool)
            with open(path, 'w', encoding='utf-8') as file:
                file.write('#!/bin/sh\nkill -SEGV $$\n')
            os.chmod(path, 0o755)
            environment[tool.upper().replace('-', '_')] = path

        def is_blind(command):
            done = subprocess.run(list(map(str, command)), cwd=folder, env=environment, capture_output=True)
            return not done.returncode or b'Traceback' in done.stderr  # the script's own fault
        commands = get_commands(folder)
        blind = [script for script, found in zip(commands, pool.map(is_blind, commands.values())) if found]
    print(f'{len(commands)} scripts, {len(blind)} of them blind: {" ".join(blind)}')
    return bool(blind)


if __name__ == '__main__':
    sys.exit(main())
