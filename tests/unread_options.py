#!/usr/bin/env python3
"""Checks the marks of driver options that nothing reads: the OPTION_UNREAD rows of include/zcc/Options.def.

An option counts as read when a line of lib/ takes its field. What is handed on to the code generator must be read there, too;
listings and dumps of options don't count.

  unread_options.py           prints the marks that are wrong. Only a missing one is a failure: who makes an option work
                              shouldn't have to know of this, though the mark can go then
  unread_options.py --list    prints all options that need one

  ctest unread_options:
"""
import os
import re
import sys

ROOT = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
DUMPS = ['Program/Stages/ListedOptions.def', 'Program/Stages/RequestDumps.cpp']
HANDING_ON = 'Program/Stages/BackendOptions.cpp'
COPYING = 'Backend/Target/CompileOptions.def'


def read(path):
    with open(os.path.join(ROOT, path), encoding='utf-8', errors='replace') as file:
        return re.sub(r'//.*', '', file.read())


def read_sources():
    """All text of the code generator, and that of everybody else."""
    texts = {True: [], False: []}
    for folder, _, names in os.walk(os.path.join(ROOT, 'lib')):
        for name in names:
            path = os.path.relpath(os.path.join(folder, name), os.path.join(ROOT, 'lib'))
            if name.endswith(('.cpp', '.h', '.def')) and path not in DUMPS + [HANDING_ON, COPYING]:
                texts[path.startswith('Backend')].append(read('lib/' + path))
    return '\n'.join(texts[True]), '\n'.join(texts[False])


def find_unread():
    backend, others = read_sources()
    # The code generator copies most of its options into fields with names of their own.
    copies = {option: field for field, option in
              re.findall(r'^(?:COPIED|GATED)\(\w+, (\w+), [^,]+, (\w+)', read('lib/' + COPYING), re.M)}
    backend_options = re.findall(r'^OPTION\(\d+, [^,]+, (\w+)', read('include/zcc/LlcOptions.def'), re.M)
    taken = set(re.findall(r'(?:\.|->)(\w+)', backend))
    named = set(re.findall(r'LlcOption::(\w+)', backend))
    backend_reads = {name for name in backend_options if copies.get(name, name) in taken or name in named}

    reads = set(re.findall(r'(?:\.|->)\s*(\w+)', others))
    reads |= set(re.findall(r'STRUCTURE_(?:LIST_)?OPTION\((\w+)', others))
    reads |= set(re.findall(r'== CompileOption::(\w+)', others)) - {'VMShaderName'}
    reads |= backend_reads
    handing_on = read('lib/' + HANDING_ON)
    call = re.compile(r'(?:flag|count)\(LlcOption::(\w+),(.*?)\);', re.S)
    for option, value in call.findall(handing_on):
        if option in backend_reads:
            reads |= set(re.findall(r'(?:Own|Data)\.(\w+)', value))
    reads |= set(re.findall(r'(?:Own|Data)\.(\w+)', call.sub('', handing_on)))

    rows = re.findall(r'^OPTION\((\d+), (\w+), \w+, (\w+)', read('include/zcc/Options.def'), re.M)
    return [(int(tag), name) for tag, name, scope in rows if scope != 'NoField' and name not in reads]


def main(arguments):
    unread = find_unread()
    if arguments == ['--list']:
        print('\n'.join(f'OPTION_UNREAD({tag}, {name})' for tag, name in sorted(unread)))
        return 0
    marked = set(re.findall(r'^OPTION_UNREAD\(\d+, (\w+)\)', read('include/zcc/Options.def'), re.M))
    names = {name for _, name in unread}
    for name in sorted(marked - names):
        print(f'{name} is read now: its OPTION_UNREAD can go out of Options.def')
    for name in sorted(names - marked):
        print(f'nobody reads {name}: mark it in Options.def')
    return int(not names <= marked)


if __name__ == '__main__':
    sys.exit(main(sys.argv[1:]))
