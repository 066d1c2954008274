#!/usr/bin/env python3
"""Checks the list of driver options that nothing reads, tools/zcc/UnreadOptions.def.

An option counts as read when a line of lib/ takes its field. What is handed on to the code generator must be read there, too;
listings and dumps of options don't count.

  unread_options.py           prints what is missing or wrong in the list, and fails when there is anything
  unread_options.py --list    prints its rows as they should be

  ctest unread_options:
"""
import os
import re
import sys

ROOT = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
DUMPS = ['Program/Stages/ListedOptions.def', 'Program/Stages/RequestDumps.cpp']
LIST = 'tools/zcc/UnreadOptions.def'
HANDING_ON = 'Program/Stages/BackendOptions.cpp'
COPYING = 'Backend/CodeGen/CompileOptionsSetup.cpp'
FIELD = r'(?:\.|->)\s*(\w+)'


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


def find_backend_reads(text):
    """The fields that the code generator reads. One that is only copied counts when its copy is read."""
    taken = set(re.findall(FIELD, text))
    copying = read('lib/' + COPYING)
    copy = re.compile(r'\b(?:Cpl)?Opts\.(\w+) =([^=;][^;]*);')
    taken |= set(re.findall(FIELD, copy.sub('', copying)))
    for field, value in copy.findall(copying):
        if field in taken:
            taken |= set(re.findall(FIELD, value))
    return taken


def find_unread():
    backend, others = read_sources()
    options = re.findall(r'^\w*OPTION\(\d+, [^,]+, (\w+)', read('include/zcc/LlcOptions.def'), re.M)
    options += re.findall(r'^DIRECT_OPTION\(\d+, \d+, \w+, (\w+)', read('include/zcc/DirectOptions.def'), re.M)
    backend_reads = find_backend_reads(backend) & set(options)

    reads = set(re.findall(FIELD, others))
    reads |= set(re.findall(r'STRUCTURE_(?:LIST_)?OPTION\((\w+)', others))
    reads |= set(re.findall(r'== CompileOption::(\w+)', others)) - {'VMShaderName'}
    # An option is handed on by its name, unless something else is always sent in its place.
    handing_on = read('lib/' + HANDING_ON)
    reads |= backend_reads - set(re.findall(r'^  (?:flag|count)\(LlcOption::(\w+)', handing_on, re.M))
    call = re.compile(r'(?:flag|count)\(LlcOption::(\w+),(.*?)\);', re.S)
    for option, value in call.findall(handing_on):
        if option in backend_reads:
            reads |= set(re.findall(r'(?:Own|Data)\.(\w+)', value))
    reads |= set(re.findall(r'(?:Own|Data)\.(\w+)', call.sub('', handing_on)))

    rows = re.findall(r'^OPTION\((\d+), (\w+), \w+, (\w+)', read('include/zcc/Options.def'), re.M)
    rows += [(tag, name, '') for tag, name in
             re.findall(r'^DIRECT_OPTION\((\d+), \d+, \w+, (\w+)', read('include/zcc/DirectOptions.def'), re.M)]
    return [(int(tag), name) for tag, name, scope in rows if scope != 'NoField' and name not in reads]


def main(arguments):
    unread = [name for _, name in sorted(find_unread())]
    if arguments == ['--list']:
        print('\n'.join(f'UNREAD_OPTION({name})' for name in unread))
        return 0
    marked = re.findall(r'^UNREAD_OPTION\((\w+)\)', read(LIST), re.M)
    for name in marked:
        if name not in unread:
            print(f'{name} is read: take it out of {LIST}')
    for name in unread:
        if name not in marked:
            print(f'nobody reads {name}: it belongs into {LIST}')
    return int(marked != unread)


if __name__ == '__main__':
    sys.exit(main(sys.argv[1:]))
