#!/usr/bin/env python3
"""Runs random programs with some peephole rules only: each rule alone, then random sets of them. A rule that is right only
because another one follows it, or that hides what another does, shows itself here.

  random_rules.py FIRST COUNT [PROCESSES]   batches of 20 programs each; prints what is wrong

A batch's number decides its rules, its kind of program and its seeds, so it can be run again by itself.
"""
import concurrent.futures
import os
import pathlib
import random
import re
import subprocess
import sys
import tempfile

import seeds

HERE = pathlib.Path(__file__).resolve().parent
ROOT = HERE.parent.parent
SIZE = 20
GENERATORS = ['random_modules', 'random_shaders', 'random_modules', 'random_fragments', 'random_spirv', 'random_features',
              'random_modules', 'random_subgroups']


def read_rules():
    """The names, each with the options that its condition asks for."""
    text = (ROOT / 'lib/Backend/Peephole/Rules.def').read_text()
    copied = {name: name for name in re.findall(r'^(?:PASS|CHIP)_OPTION\(\d+, \w+, (\w+)', (ROOT / 'include/zcc/LlcOptions.def').read_text(), re.M)}
    copied |= dict(re.findall(r'CplOpts\.(\w+) =\s+Options\.(\w+)', (ROOT / 'lib/Backend/CodeGen/CompileOptionsSetup.cpp').read_text()))
    rules = {}
    for name, condition in re.findall(r'^(?:RULE|STEP)\(\w+, (\w+),(.*?)\)$', text, re.M | re.S):
        fields = re.findall(r'(?<!!)P\.Options\.(\w+)', condition) + ['EnableSPMLMode'] * ('mayReadLocalInPlace' in condition)
        rules.setdefault(name, set()).update(copied[field] for field in fields if field in copied)
    return rules


def choose(number, rules):
    """The rules of a batch, as the switch takes them."""
    r = random.Random(f'rules of {number}')
    names = sorted(rules)
    if number % 2:
        return r.sample(names, r.randrange(2, len(names)))
    return [names[number // 2 % len(names)]]


def write_options(names, rules, is_module):
    """Each option in every second batch that could have it; modules want its number."""
    numbers = {name: number for number, name in re.findall(r'^\w*OPTION\((\d+), \w+, (\w+)', (ROOT / 'include/zcc/LlcOptions.def').read_text(), re.M)}
    options = sorted(set().union(*(rules[name] for name in names)))
    return [f'--option {numbers[option] if is_module else option}=1' for option in options if option in numbers]


def run(generator, first, words):
    """What the generator says of these seeds when all are run with these words; nothing when they are right."""
    with tempfile.TemporaryDirectory() as folder:
        tool = pathlib.Path(folder) / 'zgpu-exec'
        tool.write_text(f'#!/bin/sh\nexec {seeds.find_tool()} {" ".join(words)} "$@"\n')
        tool.chmod(0o755)
        last = SIZE if generator == 'random_modules' else first + SIZE - 1
        done = subprocess.run([sys.executable, HERE / f'{generator}.py', '--run', str(first), str(last), '1'],
                              capture_output=True, text=True, env={**os.environ, 'ZGPU_EXEC': str(tool)})
    return done.stdout + done.stderr if done.returncode else ''


def run_batch(number, rules):
    generator = GENERATORS[number // 2 % len(GENERATORS)]
    names = choose(number, rules)
    switch = f'--switch peepholes={",".join(names)}'
    options = write_options(names, rules, generator == 'random_modules') if number % 4 != 3 else []
    first = 1_000_000 + SIZE * number
    report = run(generator, first, [switch, *options])
    # Some options of the driver ask for what tests don't give: then no rule is to blame. Without options all must be right.
    if not report or options and run(generator, first, [*options, '--switch peepholes=joinMasks']) and not run(generator, first, []):
        return ''
    return f'batch {number}, {generator}, {switch} {" ".join(options)}\n{report}'


def main(first, count, processes=2):
    rules, bad = read_rules(), 0
    with concurrent.futures.ThreadPoolExecutor(processes) as pool:
        for report in pool.map(lambda number: run_batch(number, rules), range(first, first + count)):
            if report:
                bad += 1
                print(report[:3000], flush=True)
    print(f'{SIZE * count} programs, {bad} batches with wrong ones')
    return bad


if __name__ == '__main__':
    sys.exit(bool(main(*map(int, sys.argv[1:]))))
