"""Leads the indices of a GLSL shader out of its arrays, vectors and matrices, for outside_programs.py.

Each index gets a distance that the running shader learns, and some components of vectors become indices, too.
"""
import re

DISTANCES = 0, 1, 2, 3, 4, 5, 7, 17, 64, 1 << 16, 100000, 1 << 28, 1 << 30, 2**31 - 1, -1, -2, -5, -2**31
CONSTANT_LINE = re.compile(r'\s*(const|layout|#|//|case|precision)\b|\s*(#|//)')
NO_TYPE = 'return', 'else', 'do', 'in'  # words in front of an expression
COMPONENT = re.compile(r'(?<=[\w\])])\.([xyzw])\b(?!\s*\()')
# What GLSL wants to be known. Arrays of blocks, images and outputs of fragment shaders keep their plain numbers.
LITERAL = re.compile(r'\s*\d+u?\s*')


def find_end(text, start):
    depth = 0
    for at in range(start, len(text)):
        depth += {'[': 1, ']': -1}.get(text[at], 0)
        if not depth:
            return at
    return len(text)


def find_begin(text, end):
    """Where the expression begins that has an index behind it."""
    at, depth = end, 0
    while at and (depth or re.match(r'[\w.\])]', text[at - 1])):
        at -= 1
        depth += {']': 1, ')': 1, '[': -1, '(': -1}.get(text[at], 0)
    return at


def is_declaration(text, begin, end):
    """Is it a type, or what a declaration names?"""
    before = re.search(r'(\w+|[\]}])\s*$', text[:begin])
    return (bool(before) and before[1] not in NO_TYPE) or bool(re.match(r'\s*[\w(]', text[end + 1:end + 20]))


def lead_out_line(line, rng, chance, name):
    """The line with other indices, from the inner ones to the outer ones."""
    def add_distance(index):
        return f'int({index}) + {name}.{rng.choice("xyzw")}'
    at = len(line)
    while (at := line.rfind('[', 0, at)) >= 0:
        end = find_end(line, at)
        begin, index = find_begin(line, at), line[at + 1:end]
        if index.strip() and not LITERAL.fullmatch(index) and not is_declaration(line, begin, end) and rng.random() < chance:
            line = f'{line[:at + 1]}{add_distance(index)}{line[end:]}'
    return COMPONENT.sub(
        lambda m: f'[{add_distance("xyzw".index(m[1]))}]' if rng.random() < chance / 4 else m[0], line)


def lead_out(text, stage, rng):
    """Only newer versions take any index."""
    if not re.match(r'\s*#version 3\d0 es', text):
        return text
    name, chance = f'outside_{stage}', rng.choice([.15, .5, 1])
    version, _, rest = text.partition('\n')
    lines = [line if CONSTANT_LINE.match(line) else lead_out_line(line, rng, chance, name) for line in rest.split('\n')]
    first = next((n for n, line in enumerate(lines) if line.strip() and not re.match(r'\s*(#|//)', line)), len(lines))
    lines.insert(first, f'uniform highp ivec4 {name};')
    numbers = ' '.join(str(rng.choice(DISTANCES)) for _ in range(4))
    return '\n'.join([version, f'// uniform {name} i32 {numbers}', *lines])
