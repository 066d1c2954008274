#!/usr/bin/env python3
"""Fuses several real shaders into one, in which each must compute what it computes alone, and runs that.

  fused_shaders.py 17                          prints the program of seed 17
  fused_shaders.py --run 1 200 [PROCESSES]     runs these seeds, with options of the driver by chance;
                                               prints those that fail
  --from FOLDER                                takes the shaders there, too
  --with FILE                                  fuses this shader with others each time

Whole shaders become functions, which run one after the other, in loops and in branches that differ from pixel to pixel.
So many more values live at once than in any of them. What is neither a matter of pixels nor of vertices also runs in
other stages: inputs and outputs then are attributes, varyings or buffers.

  ctest fused_shaders: --run 1 40
"""
import functools
import math
import os
import random
import re
import sys

import rewritten_shaders
from glsl_tree import GL_VARIABLES, NotRead, OPAQUE, matrix, split
from rewritten_shaders import BATCH, FOLDERS, find_programs, read_stage

ROWS = 16  # of inputs and results; shaders with fewer repeat theirs
MOST_TOKENS = 8000
MOST_OUTPUTS = {'frag': 8, 'vert': 14, 'comp': 10}
MOST_INPUTS = {'frag': 14, 'vert': 14, 'comp': 10}
MOST_BLOCKS = 8
MOST_TEXTURES = 16

# What depends on the neighbours, on the stage, or on the whole program. So do levels of textures.
LEFT_OUT = re.compile(r'dFd\w+|fwidth\w*|interpolateAt\w+|sample|invariant|precise|shared|buffer|[iu]?image\w+|atomic\w*')
# Lines of a test that can stand beside those of other shaders, and those that can't.
LINE = re.compile(r'//\s*(input|uniform|texture|result) (\S+) +(.*)')
SETTING = re.compile(r'//\s*(near|clamp) (.*)')
OTHER_LINE = re.compile(r'//\s*(buffer|image|constant|option|emits|invocation|view|capture\S*|memory|groups) |// .* \$')


always = []  # files that stand in each program


class Part:
    """A shader that can be fused with others: its variables, and its text for any prefix of their names."""

    def __init__(self, stage):
        self.tree, self.extension, self.lines, self.near, self.clamp = stage.tree, stage.extension, [], 0.001, ''
        for line in stage.test:
            if found := LINE.match(line):
                self.lines.append(found.groups())
            elif found := SETTING.match(line):
                self.near, self.clamp = (float(found[2]), self.clamp) if found[1] == 'near' else (self.near, found[2])
            if OTHER_LINE.match(line):
                raise NotRead(line)
        tokens, tree = set(self.tree.tokens), self.tree
        members = {m for s in tree.structures.values() for m in s or ()}
        self.blocks = {tree.tokens[tree.tokens.index('{', first) - 1] for kind, first, _, _ in tree.top if kind == 'block'}
        self.names = {*tree.globals, *tree.functions, *tree.structures, *self.blocks}
        if (tree.version < 300 or len(tree.directives) > 1 or self.names & members or any(map(LEFT_OUT.fullmatch, tokens))
                or any(re.search(r'\?|dropped|^\d+x\d+\+', text) for _, _, text in self.lines)):
            raise NotRead('bound to its stage')
        self.is_only_pixels = 'discard' in tokens
        types = [v.type for v in tree.globals.values() if OPAQUE.match(v.type)]
        self.textures = max(sum(math.prod(map(int, re.findall(r'\[(\d+)\]', t))) for t in types),
                            sum(kind == 'texture' for kind, _, _ in self.lines))  # some are in structures
        values = {name: kind for kind, name, _ in self.lines if kind in ('input', 'result')}
        self.inputs, self.outputs = {}, {}
        for name, variable in tree.globals.items():
            if {'in', 'out'} & set(variable.qualifiers):
                self.add(name, variable.type, 'out' in variable.qualifiers, values, variable.precision)
        for name in sorted(t for t in tokens if t.startswith('gl_') and not t.startswith('gl_Max')):
            self.add(name, GL_VARIABLES.get(name, ''), name in ('gl_Position', 'gl_PointSize'), values, 'highp')
            self.names.add(name)
        if not self.outputs:
            raise NotRead('nothing to compare')

    def add(self, name, type_, is_output, values, precision):
        base, size = split(type_)
        if base in (None, 'bool') or '[' in type_ or matrix(type_) or not (is_output or name in values):
            raise NotRead(f'{name}: {type_}')
        (self.outputs if is_output else self.inputs)[name] = type_, precision

    def write(self, prefix):
        """All but the variables that go in and out."""
        text = ['precision highp float; precision highp int;']  # until its own lines say otherwise
        for kind, first, last, more in self.tree.top:
            tokens = self.tree.tokens[first:last]
            if kind in ('default', 'again', 'nothing') or kind == 'variables' and more and (
                    more[0].name in self.inputs or more[0].name in self.outputs):
                continue
            if tokens[0] == 'layout':
                end = tokens.index(')')
                words = [t for t in ' '.join(tokens[2:end]).split(' , ') if not re.match('binding|location', t)]
                tokens[:end + 1] = [f'layout({", ".join(words)})'] if words else []
            text.append(' '.join(prefix + t if t in self.names and (not i or tokens[i - 1] != '.') else t
                                 for i, t in enumerate(tokens)))
        return '\n'.join(text)


@functools.lru_cache(None)
def read_part(path):
    stage = read_stage(path)
    try:
        return stage and Part(stage)
    except (NotRead, LookupError):
        return None


def fit(text):
    """The same values for as many rows as all have."""
    kind, rows = text.split(None, 1)
    rows = [row.strip() for row in rows.split('|')]
    return kind, [rows[i % len(rows)] for i in range(ROWS)]


class Program:
    def __init__(self, seed, folders):
        self.random, self.extension = random.Random(f'fused {seed}'), kind_of(seed)
        self.test, self.head, self.before, self.after = [], [], [], []
        self.outputs = 0
        self.parts = self.choose_parts(folders)

    def choose_parts(self, folders):
        paths = [(files[0], weight) for kind in ('frag', 'vert') for files, weight in find_programs(folders)[kind,]]
        most, parts = self.random.choice([2, 3, 3, 4, 5, 6]), [read_part(path) for path in always]
        for _ in range(200):
            path, = self.random.choices([p for p, _ in paths], [max(w, 100) for _, w in paths])
            part = read_part(path)
            if not part or part in parts or (parts and part.clamp != parts[0].clamp) or (
                    part.is_only_pixels and self.extension != 'frag'):
                continue
            new = [*parts, part]
            if (sum(len(p.outputs) for p in new) <= MOST_OUTPUTS[self.extension]
                    and sum(len(p.inputs) for p in new) <= MOST_INPUTS[self.extension]
                    and sum(len(p.blocks) for p in new) <= MOST_BLOCKS
                    and sum(p.textures for p in new) <= MOST_TEXTURES
                    and sum(len(p.tree.tokens) for p in new) <= MOST_TOKENS):
                parts = new
            if len(parts) == most:
                break
        return parts

    # Variables

    def add_variable(self, way, name, type_, precision, kind, rows):
        """An input or output as this stage has them. In compute shaders, buffers keep the values."""
        base, size = split(type_)
        declared = f'{precision} {type_} {name};'.strip()
        if self.extension != 'comp':
            place = f'layout(location = {self.outputs}) ' if self.extension == 'frag' and way == 'out' else ''
            is_varying = (self.extension == 'frag') == (way == 'in')
            flat = 'flat ' if is_varying and base != 'float' else ''
            self.outputs += way == 'out'
            self.head.append(f'{place}{flat}{way} {declared}')
            if rows:
                self.test.append(f'// {"input" if way == "in" else "result"} {name} {kind} {" | ".join(rows)}')
            return
        self.head.append(declared)
        if not rows:
            return
        values, block = ' '.join(rows), f'B{name}'
        self.head.append(f'layout(std430) buffer {block} {{ highp {base} {name}Values[]; }};')
        self.test.append(f'// buffer {block} {kind} ' + (values if way == 'in' else f'{size * ROWS} * 0'))
        for i in range(size):
            part = name + (f'.{"xyzw"[i]}' if size > 1 else '')
            place = f'{name}Values[gl_LocalInvocationIndex * {size}u + {i}u]'
            if way == 'in':
                self.before.append(f'{part} = {place};')
            else:
                self.after.append(f'{place} = {part};')
        if way == 'out':
            self.test.append(f'// result {block} {kind} {values}')

    def add_part(self, number, part):
        prefix = f'p{number}'
        values = {name: text for kind, name, text in part.lines if kind in ('input', 'result')}
        for way, variables in ('in', part.inputs), ('out', part.outputs):
            for name, (type_, precision) in variables.items():
                self.add_variable(way, prefix + name, type_, precision, *(fit(values[name]) if name in values else ('', [])))
        self.test += [f'// {kind} {prefix}{name} {text}' for kind, name, text in part.lines if kind in ('texture', 'uniform')]
        return part.write(prefix)

    # The order of the parts: each runs once, for each pixel

    def write_calls(self, calls, depth=0):
        n, r = len(calls), self.random
        if n == 1:
            return r.choice(['{0}', '{0}', 'if (one == 1) {{ {0} }}', 'for (int i = 0; i < one; ++i) {{ {0} }}',
                             'for (int i = 0; i < 4; ++i) if (i == (own & 3)) {{ {0} }}',
                             'for (int i = own; ; ++i) {{ if (i > own + one) break; if (i == own) {{ {0} }} }}',
                             'do {{ {0} }} while (one != 1);']).format(calls[0])
        form = r.randrange(6)
        if form == 0:
            return ' '.join(calls)
        if form == 1:  # all orders, each for some of the pixels
            cases = ' '.join(f'case {i}: {call} break;' for i, call in enumerate(calls))
            start = r.choice(['own', 'one', '0'])
            return f'for (int i = 0; i < {n} * one; ++i) switch ((i + {start}) % {n}) {{ {cases} }}'
        if form == 2 and not depth:
            yes, no = self.write_calls(calls, 1), self.write_calls(r.sample(calls, n), 1)
            return f'if ((own & {r.choice([1, 2])}) == 0) {{ {yes} }} else {{ {no} }}'
        if form == 3:
            return ' '.join(self.write_calls([call], depth) for call in calls)
        at = r.randrange(1, n)
        return f'{self.write_calls(calls[:at], depth)} {self.write_calls(calls[at:], depth)}'

    def write(self):
        bodies = [self.add_part(i, part) for i, part in enumerate(self.parts)]
        self.add_variable('in', 'own', 'int', 'highp', 'i32', [str(self.random.randrange(4)) for _ in range(ROWS)])
        calls = self.write_calls([f'p{i}main();' for i in range(len(self.parts))])
        self.test += ['// uniform one i32 1', f'// near {1.5 * max(p.near for p in self.parts):g}']
        if self.parts[0].clamp:
            self.test.append(f'// clamp {self.parts[0].clamp}')
        self.head.append('uniform highp int one;')
        if self.extension == 'comp':
            self.head.append(f'layout(local_size_x = {ROWS}) in;')
        return '\n'.join(['#version 320 es', *self.test, 'precision highp float; precision highp int;', *self.head, *bodies,
                          'void main() {', *self.before, calls, *self.after, '}']) + '\n'


def kind_of(seed):
    return random.Random(f'kind {seed // BATCH}').choice(['frag', 'frag', 'frag', 'vert', 'comp'])


def write_program(seed, folders):
    program = Program(seed, folders)
    return {f'{seed}.{program.extension}': program.write()}


def main(words):
    always.extend(os.path.abspath(words[i + 1]) for i, word in enumerate(words) if word == '--with')
    if words[0] == '--run':
        return rewritten_shaders.run(write_program, FOLDERS, words)
    print(*write_program(int(words[0]), tuple(FOLDERS)).values())
    return 0


if __name__ == '__main__':
    sys.exit(main(sys.argv[1:]))
