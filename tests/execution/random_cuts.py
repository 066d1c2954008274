#!/usr/bin/env python3
"""Writes shaders and SPIR-V modules whose buffers end too early, and runs them with robust access.

  random_cuts.py FOLDER 1 200               writes the programs of these seeds with their tests
  random_cuts.py --run 1 200 [PROCESSES]    runs them; prints those that fail

Outside of them there are zeros, and what is written there is lost. The script does the same with its own words, and so
knows what each read gives and what the buffers hold in the end. A shader may still remember what it has written outside, so
it doesn't read that again.

A quarter runs without robust access. What leads behind the end stands in branches there that are never taken.

  ctest random_cuts: --run 1 60
"""
import random
import struct
import sys
import tempfile

import random_blocks
import random_indices
import random_subgroups
import seeds
from random_copies import SCALARS, STORAGE, UNIFORM

PARAMETERS = 12  # numbers that only run time knows
FAR = 1 << 24  # words; the compiler may take one element there for another


def get_bits(base, value):
    return struct.unpack('<I', struct.pack('<f', value))[0] if base == 'float' else value & 0xFFFFFFFF


class Block:
    def __init__(self, r, number, structures, is_robust):
        self.number, self.is_buffer, self.row_major = number, r.random() < .7, r.random() < .3
        self.rules = 'std140' if not self.is_buffer or r.random() < .3 else 'std430'
        self.type = random_blocks.Type(r, 0, structures)
        self.type.members = [(f'b{number}_{i}', random_blocks.Type(r, 2, structures)) for i in range(r.randint(0, 3))]
        self.open = None
        if self.is_buffer and (r.random() < .7 or not self.type.members):
            self.open = random_blocks.Type(r, 0, structures)
            self.open.element, self.open.count = random_blocks.Type(r, 1, structures), r.randint(1, 20)
            self.open.name = self.open.element.name
            self.type.members.append((f'b{number}_open', self.open))
        elif not self.type.members:
            self.type.members.append((f'b{number}_0', random_blocks.Type(r, 2, structures)))
        size = self.type.layout(self.rules, self.row_major)[1]
        self.places = list(self.type.scalars(self.rules, self.row_major, 0, ()))
        # Some are whole.
        self.size = size if r.random() < .2 or not is_robust else r.randint(1, size)
        if self.open and not is_robust:  # which wants a whole element at least
            self.size = self.get_open_start() + r.randint(1, self.open.count) * self.get_stride()
        self.words = [0] * self.size
        for _, base, word in self.places:
            if word < self.size:
                self.words[word] = get_bits(base, r.randint(1, 9999))
        self.first = list(self.words)
        self.lost, self.is_left = set(), False

    def get_stride(self):
        return self.open.layout(self.rules, self.row_major)[1] // self.open.count

    def get_open_start(self):
        return list(self.type.get_offsets(self.rules, self.row_major))[-1]

    def read(self, word):
        self.is_left |= not 0 <= word < self.size
        return self.words[word] if 0 <= word < self.size else 0

    def write(self, word, bits):
        self.is_left |= not 0 <= word < self.size
        if 0 <= word < self.size:
            self.words[word] = bits
        else:
            self.lost.add(min(word, FAR))

    def remembers(self, words):
        return any(min(word, FAR) in self.lost for word in words)

    def declare(self):
        lines = ''.join(f'  {t.declare(n)};\n' if t is not self.open else
                        '  ' + t.declare(n).replace(f'[{t.count}]', '[]', 1) + ';\n' for n, t in self.type.members)
        order = 'row_major' if self.row_major else 'column_major'
        return (f'layout({self.rules}, {order}, binding = {self.number}) {"buffer" if self.is_buffer else "uniform"} '
                f'B{self.number} {{\n{lines}}};\n')


class Shader:
    def __init__(self, seed, is_robust):
        self.r = r = random.Random(seed)
        self.structures, self.body, self.checks, self.names = [], [], 0, 0
        self.parameters = [r.choice([0, 0, 1, 2, 3, 5, 17, 100, 5000, -1, -2, -3]) for _ in range(PARAMETERS)]
        self.blocks = [Block(r, n + 2, self.structures, is_robust) for n in range(r.randint(1, 4))]
        for _ in range(r.randint(4, 25)):
            if is_robust:
                self.add_statement()
            else:
                self.add_safely()

    def add_safely(self):
        """Nobody gets to what leads behind the end."""
        start, words = len(self.body), [list(b.words) for b in self.blocks]
        self.add_statement()
        if any(b.is_left for b in self.blocks):
            p = self.r.randrange(PARAMETERS)
            self.body[start:] = [f'if (p[{p}] != {self.parameters[p]}) {{', *self.body[start:], '}']
            for block, old in zip(self.blocks, words):
                block.words, block.lost, block.is_left = old, set(), False

    def make_index(self, number):
        """The number, in a way that the compiler may or may not see through."""
        r = self.r
        if r.random() < .5:
            return str(number)
        p = r.randrange(PARAMETERS)
        distance = number - self.parameters[p]
        return f'p[{p}]' if not distance else f'(p[{p}] {"-" if distance < 0 else "+"} {abs(distance)})'

    def choose_place(self, block):
        """A number: its text, its type and its word. In an open array it may lie anywhere."""
        r = self.r
        path, base, word = r.choice(block.places)
        name = path[0]
        for i, part in enumerate(path[1:]):
            if i == 0 and block.open and name.endswith('open'):
                new = r.choice([part, part, r.randrange(30), r.randrange(3000), r.randrange(1 << 31), 1 << r.randrange(31)])
                word += (new - part) * block.get_stride()
                name += f'[{self.make_index(new)}]'
            else:
                name += f'[{self.make_index(part)}]' if isinstance(part, int) else f'.{part}'
        return name, base, word

    def check(self, text, base, bits):
        self.checks += 1
        text = f'floatBitsToUint({text})' if base == 'float' else f'uint({text})'
        self.body.append(f'if ({text} != {bits}u && found == 0) found = {self.checks};')

    def make_value(self, base):
        value = self.r.randint(1, 9999)
        text = self.make_index(value)
        return (text if base == 'int' else f'{base}({text})'), get_bits(base, value)

    def add_statement(self):
        r = self.r
        block = r.choice(self.blocks)
        way = r.random()
        name, base, word = self.choose_place(block)
        if block.remembers([word]):
            return
        if way < .1 and block.open:
            length = max(0, block.size - block.get_open_start()) // block.get_stride()
            self.check(f'b{block.number}_open.length()', 'int', length)
        elif way < .3 and block.is_buffer:
            text, bits = self.make_value(base)
            self.body.append(f'{name} = {text};')
            block.write(word, bits)
        elif way < .45 and block.is_buffer and base != 'float' and not name.endswith(('.x', '.y')):
            text, bits = self.make_value(base)
            old = block.read(word)
            function, new = r.choice([('atomicAdd', (old + bits) & 0xFFFFFFFF), ('atomicExchange', bits),
                                      ('atomicOr', old | bits)])
            self.check(f'{function}({name}, {text})', base, old)
            block.write(word, new)
        elif way < .6:
            self.add_copy()
        elif way < .7 and block.open:
            self.add_loop(block)
        elif way < .8 and block.open and block.is_buffer:
            self.add_row(block)
        else:
            self.check(name, base, block.read(word))

    def add_row(self, block):
        """Changes elements behind one another, which may begin in front of the buffer."""
        r = self.r
        path, base, word = r.choice([place for place in block.places if place[0][0].endswith('open') and place[0][1] == 0])
        rest = ''.join(f'[{part}]' if isinstance(part, int) else f'.{part}' for part in path[2:])
        p = r.randrange(PARAMETERS)
        first = self.parameters[p] + r.randint(0, 2)
        words = [word + i * block.get_stride() for i in range(first, first + r.randint(2, 5))]
        if base == 'float' or (first < 0 and block.get_open_start()) or block.remembers(words):
            return
        for i, word in enumerate(words, first - self.parameters[p]):
            value = r.randint(1, 9999)
            self.body.append(f'{path[0]}[p[{p}] + {i}]{rest} += {base}({value});')
            block.write(word, (block.read(word) + value) & 0xFFFFFFFF)

    def add_copy(self):
        """A whole member, or an element of an open array, by way of a variable."""
        r = self.r
        block = r.choice(self.blocks)
        offsets = list(block.type.get_offsets(block.rules, block.row_major))
        n = r.randrange(len(offsets))
        (name, t), start = block.type.members[n], offsets[n]
        if t is block.open:
            i = r.choice([r.randrange(t.count), r.randrange(40), r.randrange(1 << 31), 1 << r.randrange(31)])
            name, t, start = f'{name}[{self.make_index(i)}]', t.element, start + i * block.get_stride()
        places = list(t.scalars(block.rules, block.row_major, start, ()))
        if block.remembers(word for _, _, word in places):
            return
        self.names += 1
        local = f'v{self.names}'
        self.body.append(f'{t.declare(local)} = {name};')
        values = [block.read(word) for _, _, word in places]
        for n in r.sample(range(len(places)), min(3, len(places))):
            path, base, word = places[n]
            text = local + ''.join(f'[{part}]' if isinstance(part, int) else f'.{part}' for part in path)
            if r.random() < .5:
                self.check(text, base, values[n])
            else:
                new, values[n] = self.make_value(base)
                self.body.append(f'{text} = {new};')
        if block.is_buffer and r.random() < .6:
            self.body.append(f'{name} = {local};')
            for (_, _, word), value in zip(places, values):
                block.write(word, value)

    def add_loop(self, block):
        """Some elements behind one another."""
        r = self.r
        places = [(path, base, word) for path, base, word in block.places if path[0].endswith('open') and path[1] == 0]
        path, base, word = r.choice(places)
        first, count = r.randrange(6), r.randint(1, 30)
        rest = ''.join(f'[{part}]' if isinstance(part, int) else f'.{part}' for part in path[2:])
        text = f'{path[0]}[i]{rest}'
        head = f'for (int i = {self.make_index(first)}; i < {self.make_index(first + count)}; ++i)'
        words = [word + i * block.get_stride() for i in range(first, first + count)]
        if r.random() < .5 and not block.remembers(words):
            self.names += 1
            bits = f'floatBitsToUint({text})' if base == 'float' else f'uint({text})'
            self.body.append(f'uint v{self.names} = 0u; {head} v{self.names} += {bits};')
            self.check(f'v{self.names}', 'uint', sum(map(block.read, words)) & 0xFFFFFFFF)
        else:
            self.body.append(f'{head} {text} = {base}(i);')
            for i, word in enumerate(words):
                block.write(word, get_bits(base, first + i))

    def get_text(self):
        def join(words):
            return ' '.join(str(w if w < 1 << 31 else w - (1 << 32)) for w in words)
        lines = [f'uniform p i32 {join(self.parameters)}', 'buffer Found i32 77', 'result Found i32 0']
        for b in self.blocks:
            lines.append(f'{"buffer" if b.is_buffer else "uniform"} B{b.number} i32 {join(b.first)}')
            if b.is_buffer:
                lines.append(f'result B{b.number} i32 {join(b.words)}')
        return ('#version 320 es\n' + ''.join(f'// {line}\n' for line in lines) +
                'precision highp float; precision highp int;\nlayout(local_size_x = 1) in;\n'
                f'uniform int p[{PARAMETERS}];\nlayout(std430, binding = 0) buffer Found {{ int result; }};\n' +
                ''.join(f'struct {s.name} {{\n' + ''.join(f'  {t.declare(n)};\n' for n, t in s.members) + '};\n'
                        for s in self.structures) +
                ''.join(b.declare() for b in self.blocks) +
                'void main() {\n  int found = 0;\n  ' + '\n  '.join(self.body) + '\n  result = found;\n}\n')


class Lost(int):
    """What was written behind the end, and whatever is computed with it."""

    def __add__(self, _):
        return self

    __radd__ = __add__


class Values(list):
    """What the blocks of a place hold."""

    def __init__(self, place):
        super().__init__(place.first)
        self.place = place

    def __setitem__(self, i, value):
        super().__setitem__(i, self.place.cut(value, lambda n, bits: Lost(n & (1 << bits) - 1) if n else n))


class Place(random_indices.Place):
    def shorten(self, r):
        """Only some words of its blocks are there."""
        size = -(-self.layout.size // 4)
        self.size = size if r.random() < .2 else r.randint(1, size)
        self.first = [self.cut(value, lambda n, bits: n & (1 << bits) - 1) for value in self.first]
        self.values = Values(self)

    def cut(self, value, change):
        """Numbers lose what lies behind the end, and then change."""
        def visit_number(n, at, size):
            there = max(0, min(self.size * 4 - at, size))
            return n if there == size else change(n, there * 8)

        def visit(layout, value, at):
            if not layout.type.children:
                return visit_number(value, at, layout.size)
            if layout.type.form != 'matrix':
                return tuple(visit(c, v, at + o) for c, v, o in zip(layout.children, value, layout.offsets))
            stride, row_major = layout.matrix
            size = SCALARS[layout.type.children[0].children[0].form][1] // 8
            return tuple(tuple(visit_number(n, at + (row * stride + size * c if row_major else c * stride + size * row), size)
                               for row, n in enumerate(column)) for c, column in enumerate(value))
        return visit(self.layout, value, 0)

    def get_words(self, value):
        return ' '.join(super().get_words(value).split()[:self.size])


class Module(random_indices.Module):
    """Reads and writes the places of random_indices.py."""
    storages = {STORAGE: 4, UNIFORM: 3}

    def write(self):
        for p in self.places:
            p.__class__ = Place
            p.shorten(self.random)
        super().write()

    def check(self, type, found, wanted):
        if not holds_lost(wanted):
            super().check(type, found, wanted)


def write_ends(places):
    """Where each binding ends, for buffers that each draw binds elsewhere."""
    ends = [0, 0, *(4 * p.size for p in places for _ in range(p.count or 1))]
    return f'uniform $DynamicDescriptorUpperBound i32 {" ".join(map(str, ends))}\n'


def holds_lost(value):
    return isinstance(value, Lost) or (isinstance(value, tuple) and any(map(holds_lost, value)))


def is_robust(seed):
    return seed % 4 != 0


def write(seed):
    """The files of a seed. The first is the program."""
    if seed % 2 == 0:
        return {f'{seed}.comp': Shader(seed, is_robust(seed)).get_text()}
    module = Module(seed)
    files = random_indices.write_files(seed, module)
    files[f'{seed}.comp.spv.test'] += write_ends(module.places)
    return files


def run_batch(batch):
    reports = []
    for kinds, options in (([0], []), ([2], [ROBUST]), ([1, 3], [ROBUST, 'Use64BitAddr=1'])):
        programs = [write(seed) for seed in batch if seed % 4 in kinds]
        with tempfile.TemporaryDirectory() as folder:
            for files in programs:
                seeds.save(files, folder)
            words = [*random_subgroups.choose_usual_options(batch[0] // BATCH), *seeds.list_options(options)]
            reports += seeds.run_together(words, [[next(iter(files))] for files in programs], folder)
    return reports


ROBUST = 'EnableRobustBufferAccess2=1'
BATCH = 40

if __name__ == '__main__':
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'programs')))
    for seed in range(int(sys.argv[2]), int(sys.argv[3]) + 1):
        seeds.save(write(seed), sys.argv[1])
