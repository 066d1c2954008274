#!/usr/bin/env python3
"""Writes SPIR-V that multiplies cooperative matrices of random kinds and sizes, and runs it.

  random_matrices.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...]

On their way the matrices are changed as a whole or in loops over their elements, go through functions and shared
memory, and become other kinds of numbers. All values are whole, so each result is exact. Modules that go wrong stay in
/tmp/failed-programs.

  ctest random_matrices: ZGPU_EXEC 1 16
"""
import random
import struct
import sys

import seeds
from spirv_writer import ModuleWriter, encode, encode_text

KINDS = {'f16': 16, 'f32': 32, 's8': 8, 'u8': 8, 's16': 16, 'u16': 16, 's32': 32, 'u32': 32}
PRODUCTS = [(('f16',), ('f16', 'f32')), (('f32',), ('f32',)), (('s8', 'u8'), ('s32', 'u32')),
            (('s16', 'u16'), ('s32', 'u32')), (('s32', 'u32'), ('s32', 'u32'))]
STORAGE, WORKGROUP, FUNCTION, LANES = 12, 4, 7, 64


def wrap(value, kind):
    if kind[0] == 'f':
        return value
    value &= (1 << KINDS[kind]) - 1
    return value - (1 << KINDS[kind]) if kind[0] == 's' and value >> KINDS[kind] - 1 else value


def get_words(values, kind):
    """The memory of a buffer, as a test has it."""
    letter = {'f16': 'e', 'f32': 'f', 's8': 'b', 'u8': 'B', 's16': 'h', 'u16': 'H', 's32': 'i', 'u32': 'I'}[kind]
    data = struct.pack(f'<{len(values)}{letter}', *values)
    data += bytes(-len(data) % 4)
    return ' '.join(hex(word) for word in struct.unpack(f'<{len(data) // 4}I', data))


class Matrix:
    """An id, and what it stands for. The use is 0 and 1 for the factors, 2 for the sum."""

    def __init__(self, value, kind, use, rows):
        self.value, self.kind, self.use, self.rows = value, kind, use, rows

    def get_shape(self):
        return len(self.rows), len(self.rows[0])


class Module(ModuleWriter):
    def __init__(self, seed):
        super().__init__()
        self.rng = random.Random(seed)
        self.functions, self.interface, self.test = [], [], ''
        self.uint = self.get_number('u32')
        factors, sums = self.rng.choice(PRODUCTS)
        m, k, n = (self.rng.choice([4, 8, 16, 32]) for _ in range(3))
        a, b = self.load(self.rng.choice(factors), 0, m, k), self.load(self.rng.choice(factors), 1, k, n)
        c = self.load(self.rng.choice(sums), 2, m, n)
        a, b, c = (self.change(x) for x in (a, b, c))
        product = self.multiply(a, b, c)
        # Products in a row share factors, as those of tiles do, or add to one another.
        for _ in range(self.rng.choice([0, 0, 1, 3])):
            a, b = self.rng.choice([(a, b), (self.change(a), b), (a, self.change(b))])
            other = self.multiply(a, b, self.rng.choice([c, product]))
            product = self.add(product, other)
        self.store(self.convert(self.change(product)))

    def multiply(self, a, b, c):
        signs = sum(1 << i for i, x in enumerate((a, b, c, c)) if x.kind[0] == 's')
        columns = list(zip(*b.rows))
        rows = [[wrap(sum(x * y for x, y in zip(row, column)) + start, c.kind) for column, start in zip(columns, starts)]
                for row, starts in zip(a.rows, c.rows)]
        return Matrix(self.emit(4459, self.get_type(c), a.value, b.value, c.value, signs), c.kind, 2, rows)

    def add(self, a, b):
        """Only a, where a half has no room for all digits of the sum."""
        rows = [[wrap(x + y, a.kind) for x, y in zip(*both)] for both in zip(a.rows, b.rows)]
        if a.kind == 'f16' and max(abs(x) for matrix in (rows, b.rows) for row in matrix for x in row) > 1000:
            return a
        return Matrix(self.emit(129 if a.kind[0] == 'f' else 128, self.get_type(a), a.value, b.value), a.kind, 2, rows)

    def get_number(self, kind):
        return self.declare(22, KINDS[kind]) if kind[0] == 'f' else self.declare(21, KINDS[kind], kind[0] == 's')

    def get_constant(self, kind, value):
        bits = struct.unpack('<I', struct.pack('<f', value) if kind == 'f32' else struct.pack('<exx', value))[0] \
            if kind[0] == 'f' else value
        return self.declare(43, bits, result=self.get_number(kind))

    def get_uint(self, value):
        return self.get_constant('u32', value)

    def get_type(self, matrix):
        subgroup = 3
        return self.declare(4456, self.get_number(matrix.kind),
                            *map(self.get_uint, (subgroup, *matrix.get_shape(), matrix.use)))

    def get_buffer(self, kind, binding):
        """A pointer to its first element."""
        array = self.add_global(29, self.get_number(kind))
        block = self.add_global(30, array)
        buffer = self.add_global(59, STORAGE, result=self.declare(32, STORAGE, block))
        self.interface.append(buffer)
        self.decorate(array, 6, KINDS[kind] // 8)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        self.decorate(buffer, 34, 0)
        self.decorate(buffer, 33, binding)
        zero = self.get_uint(0)
        return self.emit(65, self.declare(32, STORAGE, self.get_number(kind)), buffer, zero, zero)

    def choose_layout(self, shape):
        """By rows or by columns, with gaps: the words of an access, and where each element is."""
        by_columns = self.rng.randint(0, 1)
        stride = shape[1 - by_columns] + self.rng.choice([0, 0, 4])
        places = [[j * stride + i if by_columns else i * stride + j for j in range(shape[1])] for i in range(shape[0])]
        return (self.get_uint(by_columns), self.get_uint(stride)), places, stride * shape[by_columns]

    def load(self, kind, use, rows, columns):
        layout, places, size = self.choose_layout((rows, columns))
        values = [self.rng.randint(0 if kind[0] == 'u' else -2, 2) for _ in range(size)]
        self.test += f'buffer 0.{use} i32 {get_words(values, kind)}\n'
        matrix = Matrix(None, kind, use, [[values[place] for place in row] for row in places])
        matrix.value = self.emit(4457, self.get_type(matrix), self.get_buffer(kind, use), *layout)
        return matrix

    def store(self, matrix):
        layout, places, size = self.choose_layout(matrix.get_shape())
        values = [0] * size
        for row, numbers in zip(places, matrix.rows):
            for place, number in zip(row, numbers):
                values[place] = number
        self.body += encode(4458, self.get_buffer(matrix.kind, 3), matrix.value, *layout)
        self.test += f'buffer 0.3 i32 {get_words([0] * size, matrix.kind)}\n'
        self.test += f'result 0.3 i32 {get_words(values, matrix.kind)}\n'

    def change(self, matrix):
        how = self.rng.choice([None, self.double, self.subtract, self.divide, self.call, self.share, self.change_elements,
                               self.change_elements])
        if not how:
            return matrix
        value, compute = how(matrix)
        return Matrix(value, matrix.kind, matrix.use,
                      [[wrap(compute(number), matrix.kind) for number in row] for row in matrix.rows])

    def double(self, matrix):
        return self.emit(143, self.get_type(matrix), matrix.value, self.get_constant(matrix.kind, 2)), lambda x: 2 * x

    def subtract(self, matrix):
        two = self.declare(44, self.get_constant(matrix.kind, 2), result=self.get_type(matrix))
        opcode = 131 if matrix.kind[0] == 'f' else 130
        return self.emit(opcode, self.get_type(matrix), matrix.value, two), lambda x: x - 2

    def divide(self, matrix):
        """By itself. What happens before it doesn't suffer from a 0, which is divided by 1."""
        if matrix.kind[0] == 'f':
            return self.double(matrix)
        opcode = 135 if matrix.kind[0] == 's' else 134
        return self.emit(opcode, self.get_type(matrix), matrix.value, matrix.value), lambda x: int(x != 0)

    def call(self, matrix):
        """A function that adds a matrix to itself."""
        t, (function, parameter, label, result) = self.get_type(matrix), (self.new_id() for _ in range(4))
        self.functions += [*encode(54, t, function, 0, self.declare(33, t, t)), *encode(55, t, parameter),
                           *encode(248, label),
                           *encode(129 if matrix.kind[0] == 'f' else 128, t, result, parameter, parameter),
                           *encode(254, result), *encode(56)]
        return self.emit(57, t, function, matrix.value), lambda x: 2 * x

    def share(self, matrix):
        layout, _, size = self.choose_layout(matrix.get_shape())
        number = self.get_number(matrix.kind)
        shared = self.add_global(59, WORKGROUP, result=self.declare(
            32, WORKGROUP, self.declare(28, number, self.get_uint(size))))
        self.interface.append(shared)
        first = self.emit(65, self.declare(32, WORKGROUP, number), shared, self.get_uint(0))
        self.body += encode(4458, first, matrix.value, *layout)
        workgroup, acquire_release_shared = self.get_uint(2), self.get_uint(0x108)
        self.body += encode(224, workgroup, workgroup, acquire_release_shared)
        return self.emit(4457, self.get_type(matrix), first, *layout), lambda x: x

    def change_elements(self, matrix):
        """A loop with a short or a long body."""
        t, number = self.get_type(matrix), self.get_number(matrix.kind)
        variable = self.add_local(t)
        self.body += encode(62, variable, matrix.value)
        length = self.emit(4460, self.uint, t)
        before, head, test, body, step, end, index, following = (self.new_id() for _ in range(8))
        self.body += [*encode(249, before), *encode(248, before), *encode(249, head), *encode(248, head),
                      *encode(245, self.uint, index, self.get_uint(0), before, following, step),
                      *encode(246, end, step, 0), *encode(249, test), *encode(248, test)]
        self.body += [*encode(250, self.emit(176, self.declare(20), index, length), body, end), *encode(248, body)]
        element = self.emit(65, self.declare(32, FUNCTION, number), variable, index)
        new = self.emit(61, number, element)
        add, subtract, is_less = {'f': (129, 131, 184), 's': (128, 130, 177), 'u': (128, 130, 176)}[matrix.kind[0]]
        limits = [i % 3 + 1 for i in range(self.rng.choice([1, 4, 30]))]
        for limit in limits:
            one = self.get_constant(matrix.kind, 1)
            is_small = self.emit(is_less, self.declare(20), new, self.get_constant(matrix.kind, limit))
            choices = self.emit(add, number, new, one), self.emit(subtract, number, new, one)
            new = self.emit(169, number, is_small, *choices)
        self.body += [*encode(62, element, new), *encode(249, step), *encode(248, step),
                      *encode(128, self.uint, following, index, self.get_uint(1)), *encode(249, head),
                      *encode(248, end)]

        def compute(x):
            for limit in limits:
                x += 1 if x < limit else -1
            return x
        return self.emit(61, t, variable), compute

    def convert(self, matrix):
        """To a kind that has all the numbers."""
        largest = max(abs(number) for row in matrix.rows for number in row)
        kind = self.rng.choice(list(KINDS))
        source, target = matrix.kind[0], kind[0]
        if 'f' in (source, target):
            limit = {'f16': 2048, 'f32': 1 << 24}.get(kind, 1 << KINDS[kind] - 1)
            opcode = {'ff': 115, 'fs': 110, 'fu': 109, 'sf': 111, 'uf': 112}[source + target]
            fits = largest < limit and (target != 'u' or min(map(min, matrix.rows)) >= 0)
        else:
            opcode = 124 if KINDS[matrix.kind] == KINDS[kind] else 114 if source == 's' else 113
            fits = opcode != 113 or target == 'u'
        if kind == matrix.kind or not fits:
            return matrix
        new = Matrix(None, kind, 2, [[wrap(number, kind) for number in row] for row in matrix.rows])
        new.value = self.emit(opcode, self.get_type(new), matrix.value)
        return new

    def get_bytes(self):
        main, label, void = self.new_id(), self.new_id(), self.declare(19)
        function = self.declare(33, void)
        capabilities = 1, 9, 22, 39, 4433, 4448, 5345, 6022
        head = [word for number in capabilities for word in encode(17, number)]
        for name in ('SPV_KHR_cooperative_matrix', 'SPV_KHR_vulkan_memory_model', 'SPV_KHR_8bit_storage'):
            head += encode(10, *encode_text(name))
        head += [*encode(14, 0, 3), *encode(15, 5, main, *encode_text('main'), *self.interface),
                 *encode(16, main, 17, LANES, 1, 1)]
        code = [*encode(54, void, main, 0, function), *encode(248, label), *self.locals, *self.body, *encode(253),
                *encode(56), *self.functions]
        return self.pack(head, self.decorations, self.globals, code, version=0x10600)


def write_programs(seed):
    module = Module(seed)
    return [{f'm{seed}.comp.spv': module.get_bytes(), f'm{seed}.comp.spv.test': module.test}]


def main(tool, first, count, *options):
    words = seeds.list_options(['EnableNative8bSSBO=1', *options])
    return seeds.run_programs(write_programs, tool, first, count, lambda seed: [f'-O{seed % 4}', *words])


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
