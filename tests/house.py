#!/usr/bin/env python3
"""Keeps the folders of lib/ in order: who may include whom, that every pass has somebody who makes it, that nobody
writes the name of a module's mark by hand, that a function has at most 100 lines, and that no two types share a name: the
linker would take the functions of one for both.

  house.py      prints what breaks a rule

  ctest house:
"""
import pathlib
import re
import sys

LIB = pathlib.Path(__file__).resolve().parent.parent / 'lib'

# A room includes from these, besides Foundation. What stands below knows nothing of what stands above.
ROOMS = {
    'Foundation': [], 'ShaderObject': [], 'Request': [], 'Analysis': [],
    'Symbols': ['ShaderObject', 'Request'],
    'Optimizer': ['Analysis'],
    'Assembly': ['ShaderObject'],
    'Backend': ['ShaderObject', 'Analysis', 'Optimizer', 'Assembly'],
    'Frontend': ['Request', 'Symbols', 'Optimizer/Support'],
    'Metadata': ['ShaderObject', 'Assembly', 'Request', 'Symbols'],
}
ABOVE = ['ShaderObject', 'Request', 'Analysis', 'Symbols', 'Optimizer', 'Assembly', 'Frontend', 'Metadata']
ROOMS |= {'Program': ABOVE, 'RayPipeline': ABOVE + ['Program'], 'Interface': ABOVE + ['Program', 'RayPipeline']}

# In the back end: Target is the ground, Machine comes next, then all others side by side, and CodeGen on top. The
# schedulers ask Latency what a wait costs.
BACKEND = {'Target': [], 'Machine': ['Target'], 'Scheduling': ['Target', 'Machine', 'Latency']}


MOST_LINES = 100


def may_include(room, path):
    return path.startswith((room + '/', 'Foundation/')) or any(path.startswith(known + '/') for known in ROOMS[room])


def may_include_in_backend(room, path):
    other = path.split('/')[1]
    return room in ('CodeGen', other) or other in BACKEND.get(room, ['Target', 'Machine'])


def find_written_names():
    """What stands in a module has one name, a constant. A mistake in a second text would be silent."""
    table = (LIB / 'Foundation/ModuleNames.def').read_text()
    names = re.findall(r'^(?:MODULE|INSTRUCTION)_\w+\(\w+, "([^"]+)"', table, re.M)
    # Words like "uniform" are also words of the languages; there only who writes and reads marks counts.
    words = '|'.join(name for name in names if name.isalpha())
    written = re.compile('"(' + '|'.join(re.escape(name) for name in names if not name.isalpha()) + ')"'
                         rf'|(?:etMetadata|getFunction)\("({words})"|getName\(\) [!=]= "({words})"')
    for file in sorted([*LIB.rglob('*.cpp'), *LIB.rglob('*.h'), *LIB.rglob('*.def')]):
        if file.name != 'ModuleNames.def':
            for found in written.finditer(re.sub(r'//.*', '', file.read_text())):
                yield f'{file.relative_to(LIB)} writes {found[0]}: take the constant of ModuleNames.def'


def find_long_functions(text):
    """Their lines and heads. Functions begin and end in the first column, as clang-format writes them."""
    head, start = '', None
    for number, line in enumerate(text.splitlines(), 1):
        if start:
            if line == '}':
                if number - start >= MOST_LINES:
                    yield start, head
                head, start = '', None
        elif re.match(r'[A-Za-z]', line) and not line.endswith(':') or head and line.startswith(' '):
            head += line
            if re.search(r'\).*{$', head) and not re.match(r'(namespace|struct|class|enum|union|extern)\b', head):
                start = number
            elif re.search(r'[;{}]$', line):
                head = ''
        else:
            head = ''


def find_types(text):
    """Those that other files could mean, with their namespaces."""
    spaces = []
    for line in text.splitlines():
        if found := re.match(r'(?:inline )?namespace ?([\w:]*) {(?!.*})', line):
            spaces.append(found[1])
        elif re.match(r'} +// namespace', line):
            spaces.pop()
        elif '' not in spaces and (found := re.match(r'(?:struct|class|union|enum class) (\w+)(?: final)?(?: :[^:].*)? {', line)):
            yield '::'.join([*spaces, found[1]])


def main():
    faults, created, used, types = [], {}, '', {}
    for file in sorted([*LIB.rglob('*.cpp'), *LIB.rglob('*.h')]):
        name, text = file.relative_to(LIB), file.read_text()
        faults += [f'{name}:{line} has more than {MOST_LINES} lines: {head[:60]}'
                   for line, head in find_long_functions(text)]
        for type_ in find_types(text):
            if types.setdefault(type_, name) != name:
                faults.append(f'{name} and {types[type_]} both have a type {type_}')
        for path in re.findall(r'^#include "([A-Z]\w+/[^"]+)"', text, re.M):
            if not may_include(name.parts[0], path):
                faults.append(f'{name} includes {path}, which stands above it')
            elif name.parts[0] == 'Backend' and path.startswith('Backend/') and len(name.parts) > 2:
                if not may_include_in_backend(name.parts[1], path):
                    faults.append(f'{name} includes {path}, which stands beside it or above')
        if name.name.endswith('Passes.h'):
            for function in re.findall(r'Pass \*(create\w+)\(', text):
                created[function] = name
        else:
            used += re.sub(r'Pass \*create\w+\(', '', text)
    faults += find_written_names()
    calls = set(re.findall(r'\bcreate\w+', used))
    faults += [f'{name} has {function}, and nobody calls it' for function, name in created.items()
               if function not in calls]
    print('\n'.join(faults))
    return bool(faults)


if __name__ == '__main__':
    sys.exit(main())
