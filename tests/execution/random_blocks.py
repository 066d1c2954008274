#!/usr/bin/env python3
"""Writes shaders that read random uniform blocks and storage buffers, and runs them.

  random_blocks.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...]

Each seed gives a fragment shader with blocks laid out as std140 and std430, and a SPIR-V module that has scalar ones
too. Each number in a block has a value of its own, at the place that the layout gives it. The shader gives 0, or the
value that it didn't find. Shaders that go wrong stay in /tmp/failed-programs.

  ctest blocks: ZGPU_EXEC 1 6
"""
import random
import struct
import sys

import seeds
from spirv_writer import ModuleWriter, encode, encode_text


class Type:
    """A scalar, vector, matrix, structure, or an array of one of them."""

    def __init__(self, rng, depth, structures):
        kind = rng.random()
        self.element, self.count, self.members = None, 0, None
        if depth and kind < .25:
            self.element, self.count = Type(rng, depth - 1, structures), rng.randint(1, 4)
            self.name = self.element.name
        elif depth and kind < .4:
            self.members = [(f'm{i}', Type(rng, depth - 1, structures)) for i in range(rng.randint(1, 4))]
            self.name = f'S{len(structures)}'
            structures.append(self)
        elif kind < .6:
            self.columns, self.rows, self.base = rng.randint(2, 4), rng.randint(2, 4), 'float'
            self.name = f'mat{self.columns}x{self.rows}'
        else:
            self.columns, self.rows, self.base = 1, rng.randint(1, 4), rng.choice(['float', 'int', 'uint'])
            prefix = {'float': '', 'int': 'i', 'uint': 'u'}[self.base]
            self.name = self.base if self.rows == 1 else f'{prefix}vec{self.rows}'

    def declare(self, name):
        sizes, t = '', self
        while t.element:
            sizes, t = f'{sizes}[{t.count}]', t.element
        return f'{t.name} {name}{sizes}'

    def is_matrix(self):
        return not self.element and not self.members and self.columns > 1

    def get_matrix_stride(self, rules, row_major):
        width = self.columns if row_major else self.rows
        return width if rules == 'scalar' else 4 if rules == 'std140' or width > 2 else width

    def layout(self, rules, row_major):
        """(alignment, size) in words."""
        if self.element:
            align, size = self.element.layout(rules, row_major)
            if rules == 'std140':
                align = -(-align // 4) * 4
            return align, self.count * (-(-size // align) * align)
        if self.members:
            align, place = 1, 0
            for _, t in self.members:
                a, size = t.layout(rules, row_major)
                align, place = max(align, a), -(-place // a) * a + size
            if rules == 'std140':
                align = -(-align // 4) * 4
            return align, -(-place // align) * align
        if self.columns > 1:
            stride = self.get_matrix_stride(rules, row_major)
            return 1 if rules == 'scalar' else stride, (self.rows if row_major else self.columns) * stride
        return (1 if rules == 'scalar' else 4 if self.rows == 3 else self.rows), self.rows

    def get_offsets(self, rules, row_major):
        """Where the members of a structure lie, in words."""
        place = 0
        for _, t in self.members:
            align, size = t.layout(rules, row_major)
            place = -(-place // align) * align
            yield place
            place += size

    def scalars(self, rules, row_major, place, path):
        """(path, base type, word) of each number. A path has the names of members and the numbers of elements."""
        if self.element:
            size = self.layout(rules, row_major)[1] // self.count
            for i in range(self.count):
                yield from self.element.scalars(rules, row_major, place + i * size, (*path, i))
        elif self.members:
            for (name, t), offset in zip(self.members, self.get_offsets(rules, row_major)):
                yield from t.scalars(rules, row_major, place + offset, (*path, name))
        elif self.columns > 1:
            stride = self.get_matrix_stride(rules, row_major)
            for c in range(self.columns):
                for r in range(self.rows):
                    yield (*path, c, r), 'float', place + (r * stride + c if row_major else c * stride + r)
        else:
            for r in range(self.rows):
                yield (*path, r) if self.rows > 1 else path, self.base, place + r


def get_words(numbers, size):
    """What a block holds, for the test."""
    words = [0] * size
    for word, (base, value) in numbers.items():
        words[word] = struct.unpack('<I', struct.pack('<f', value))[0] if base == 'float' else value
    return ' '.join(map(str, words))


def write(seed):
    rng = random.Random(seed)
    tests, declarations, body, value = [], '', '', 0
    structures = []
    buffers = 8  # have a place in a stage
    for number in range(rng.randint(1, 3)):
        is_buffer, row_major = rng.random() < .4, rng.random() < .4
        rules = 'std140' if not is_buffer or rng.random() < .4 else 'std430'
        block = Type(rng, 0, structures)
        block.members = [(f'b{number}_{i}', Type(rng, 2, structures)) for i in range(rng.randint(1, 5))]
        copies = rng.randint(2, 3) if rng.random() < .25 else 0
        copies = min(copies, buffers) if is_buffer else copies
        buffers -= is_buffer and max(copies, 1)
        qualifiers = f'{rules}, {"row_major" if row_major else "column_major"}'
        lines = ''.join(f'  {t.declare(name)};\n' for name, t in block.members)
        instance = f' i{number}' + (f'[{copies}]' if copies else '') if copies or rng.random() < .5 else ''
        declarations += (f'layout({qualifiers}{f", binding = {4 * number}" if is_buffer else ""}) '
                         f'{"readonly buffer" if is_buffer else "uniform"} B{number} {{\n{lines}}}{instance};\n')
        for copy in range(copies or 1):
            words = {}
            owner = f'i{number}' + (f'[{copy}]' if copies else '') + '.' if instance else ''
            for path, base, word in block.scalars(rules, row_major, 0, ()):
                value += 1
                words[word] = (base, value)
                name = path[0]
                for part in path[1:]:
                    index = f'zero + {part}' if rng.random() < .1 else part # one that the compiler doesn't know
                    name += f'[{index}]' if isinstance(part, int) else f'.{part}'
                body += f'  if ({owner}{name} != {base}({value})) colour = {value}.0;\n'
            name = f'B{number}' + (f'[{copy}]' if copies else '')
            tests.append((is_buffer, name, get_words(words, block.layout(rules, row_major)[1])))
    text = '#version 320 es\n// result colour f32 0\n// uniform zero i32 0\n'
    for is_buffer, name, given in tests:
        text += f'// {"buffer" if is_buffer else "uniform"} {name} i32 {given}\n'
    text += 'precision highp float;\nprecision highp int;\nuniform int zero;\nout float colour;\n'
    for s in structures:
        text += f'struct {s.name} {{\n' + ''.join(f'  {t.declare(n)};\n' for n, t in s.members) + '};\n'
    return text + declarations + 'void main() {\n  colour = 0.0;\n' + body + '}\n'


class Module(ModuleWriter):
    """A SPIR-V module that does the same, with each number read by an access chain and a part of what that finds."""

    def __init__(self, seed):
        super().__init__()
        self.rng, self.types = random.Random(seed), {}
        self.uint, self.int = self.declare(21, 32, 0), self.declare(21, 32, 1)
        self.test, value = 'buffer 0.0 i32 0 0\nresult 0.0 i32 0 0\n', 0
        output = Type(self.rng, 0, [])
        output.columns, output.rows, output.base = 1, 1, 'uint'
        array = Type(self.rng, 0, [])
        array.element, array.count = output, 2
        results = self.declare_block([('r', array)], 'std430', False, 12, 0)
        places = [self.access(results, 12, self.uint, [self.constant('int', 0), self.constant('int', i)])
                  for i in range(2)]
        zero, found = self.emit(61, self.uint, places[1]), self.constant('uint', 0)
        for number in range(1, self.rng.randint(2, 4)):
            storage, row_major = self.rng.choice([2, 12]), self.rng.random() < .5
            rules = self.rng.choice(['std140', 'std430', 'scalar', 'scalar'])
            block = Type(self.rng, 0, [])
            block.members = [(f'm{i}', Type(self.rng, 2, [])) for i in range(self.rng.randint(1, 5))]
            variable, words = self.declare_block(block.members, rules, row_major, storage, number), {}
            for path, base, word in block.scalars(rules, row_major, 0, ()):
                value += 1
                words[word] = (base, value)
                number_read = self.read(variable, storage, block, path, zero)
                differs = self.emit(183 if base == 'float' else 171, self.declare(20), number_read,
                                    self.constant(base, value))
                found = self.emit(169, self.uint, differs, self.constant('uint', value), found)
            self.test += (f'{"buffer" if storage == 12 else "uniform"} 0.{number} i32 '
                          f'{get_words(words, block.layout(rules, row_major)[1])}\n')
        void, main, label = self.declare(19), self.new_id(), self.new_id()
        self.body = [*encode(54, void, main, 0, self.declare(33, void)), *encode(248, label), *self.body,
                     *encode(62, places[0], found), *encode(253), *encode(56)]
        self.head = [*encode(17, 1), *encode(14, 0, 1), *encode(15, 5, main, *encode_text('main')),
                     *encode(16, main, 17, 1, 1, 1)]

    def get_bytes(self):
        return self.pack(self.head, self.decorations, self.globals, self.body)

    def constant(self, base, value):
        bits = struct.unpack('<I', struct.pack('<f', value))[0] if base == 'float' else value
        return self.declare(43, bits, result=self.get_scalar(base))

    def get_scalar(self, base):
        return {'float': lambda: self.declare(22, 32), 'int': lambda: self.int, 'uint': lambda: self.uint}[base]()

    def get_type(self, t, rules, row_major):
        """Arrays and structures have a type of their own at each place, since layouts belong to the type."""
        if t.element:
            element = self.get_type(t.element, rules, row_major)
            new = self.add_global(28, element, self.constant('uint', t.count))
            self.decorate(new, 6, t.layout(rules, row_major)[1] // t.count * 4)
        elif t.members:
            members = [self.get_type(member, rules, row_major) for _, member in t.members]
            new = self.add_global(30, *members)
            for i, offset in enumerate(t.get_offsets(rules, row_major)):
                self.decorate_member(new, i, 35, offset * 4)
                inner = t.members[i][1]
                while inner.element:
                    inner = inner.element
                if inner.is_matrix():
                    self.decorate_member(new, i, 7, inner.get_matrix_stride(rules, row_major) * 4)
                    self.decorate_member(new, i, 4 if row_major else 5)
        else:
            new = self.get_scalar(t.base)
            if t.rows > 1:
                new = self.declare(23, new, t.rows)
            if t.columns > 1:
                new = self.declare(24, new, t.columns)
        self.types[id(t)] = new
        return new

    def declare_block(self, members, rules, row_major, storage, binding):
        block = Type(self.rng, 0, [])
        block.members = members
        struct_type = self.get_type(block, rules, row_major)
        variable = self.add_global(59, storage, result=self.declare(32, storage, struct_type))
        self.decorate(struct_type, 2)
        self.decorate(variable, 34, 0)
        self.decorate(variable, 33, binding)
        return variable

    def access(self, variable, storage, pointee, indices):
        return self.emit(65, self.declare(32, storage, pointee), variable, *indices)

    def read(self, variable, storage, block, path, zero):
        """Some of the way goes through memory, the rest through the value that is loaded there."""
        levels, t, in_column = [], block, False
        for part in path:
            is_member = isinstance(part, str)
            number = [name for name, _ in t.members].index(part) if is_member else part
            if is_member:
                t = t.members[number][1]
                pointee = self.types[id(t)]
            elif t.element:
                t = t.element
                pointee = self.types[id(t)]
            else:
                pointee = self.get_scalar(t.base)
                if t.is_matrix() and not in_column:
                    pointee, in_column = self.declare(23, pointee, t.rows), True
            levels.append((is_member, number, pointee))
        depth = len(levels) - (self.rng.randint(0, min(2, len(levels) - 1)) if self.rng.random() < .4 else 0)
        indices = []
        for is_member, number, _ in levels[:depth]:
            index = self.constant('uint', number)
            if not is_member and self.rng.random() < .2:
                index = self.emit(128, self.uint, zero, index)
            indices.append(index)
        value = self.emit(61, levels[depth - 1][2], self.access(variable, storage, levels[depth - 1][2], indices))
        if depth < len(levels):
            value = self.emit(81, levels[-1][2], value, *[number for _, number, _ in levels[depth:]])
        return value


def write_programs(seed):
    module = Module(seed)
    return [{f'b{seed}.frag': write(seed)}, {f'b{seed}.spv': module.get_bytes(), f'b{seed}.spv.test': module.test}]


def main(tool, first, count, *options):
    return seeds.run_programs(write_programs, tool, first, count, seeds.list_options(options))


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
