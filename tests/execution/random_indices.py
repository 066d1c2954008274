#!/usr/bin/env python3
"""Writes SPIR-V modules that find numbers in blocks, arrays of blocks and variables by indices of 8 to 64 bits, and runs them.

  random_indices.py FOLDER 1 200              writes the modules of these seeds with their tests
  random_indices.py --run 1 200 [PROCESSES]   runs them; prints those that fail

Indices come out of arithmetic that wraps, and out of loops that go up or down. Each number has a value of its own. The module
gives 0, or which of its reads found another one; what it writes shows in the buffers.

  ctest random_indices: --run 1 40
"""
import random
import struct
import sys

import random_subgroups
from random_copies import (FUNCTION, PRIVATE, SCALARS, STORAGE, UNIFORM, USUAL, WORKGROUP, Layout, Type, TypedWriter,
                           choose_type, get, get_type, replace, round_up)
from spirv_writer import encode, encode_text

PUSH, PHYSICAL = 9, 5349
FIRST_ADDRESS = 0x540000000  # of physical memory; each place has a part of it
WIDTHS = [32, 32, 32, 16, 64, 8]
LARGEST = 2000  # that a half holds, too
LARGEST_PUSH = 128  # bytes
ADD, SUB, MUL, SREM, SMOD, UMOD, SELECT, SHIFT_RIGHT, SHIFT_LEFT, XOR, AND, NOT, NEGATE = (
    128, 130, 132, 138, 139, 137, 169, 194, 196, 198, 199, 200, 126)


class Place:
    """A block, an array of blocks or a variable, with what it holds in the beginning and by now."""

    def __init__(self, r, storage, binding, scalars, fill):
        members = [choose_type(r, 2, scalars) for _ in range(r.randint(1, 3))]
        self.type = Type('struct', [Type('array', [m] * r.randint(1, 9)) if r.random() < .7 else m for m in members])
        self.storage, self.binding = storage, binding
        is_block = storage in (STORAGE, UNIFORM, PUSH, PHYSICAL)
        self.address = FIRST_ADDRESS + (binding << 16)
        self.layout = Layout(r, self.type, storage == UNIFORM, None, r.random() < .3) if is_block else None
        if storage == PUSH and self.layout.size > LARGEST_PUSH:
            self.storage = STORAGE
        self.count = r.randint(1, 4) if storage in (STORAGE, UNIFORM) and r.random() < .3 else 0
        self.first = [fill(self.type) for _ in range(self.count or 1)]
        self.values = list(self.first)

    def get_bytes(self, value):
        data = bytearray(round_up(self.layout.size, 16))
        self.layout.place(value, data)
        return bytes(data)

    def get_words(self, value):
        data = self.get_bytes(value)
        return ' '.join(map(str, struct.unpack(f'<{len(data) // 4}I', data)))

    def write_test(self, seed):
        if self.storage == PHYSICAL:
            yield f'memory {self.address:#x} {seed}.{self.binding}.bin\n'
            return
        name = 'push' if self.storage == PUSH else f'0.{self.binding}'
        for i in range(self.count or 1) if self.layout else []:
            element = f'{name}[{i}]' if self.count else name
            yield f'{"buffer" if self.storage == STORAGE else "uniform"} {element} i32 {self.get_words(self.first[i])}\n'
            if self.storage == STORAGE:
                yield f'result {element} i32 {self.get_words(self.values[i])}\n'


class Module(TypedWriter):
    storages = {STORAGE: 4, UNIFORM: 3, PUSH: 1, PHYSICAL: 1, WORKGROUP: 1, PRIVATE: 1, FUNCTION: 1}  # how often

    def __init__(self, seed):
        r = random.Random(seed)
        super().__init__(r, 0)
        self.locals, self.words, self.parameters, self.number, self.checks = [], [], [], 0, 0
        self.main, self.glsl, self.uint = self.new_id(), self.new_id(), self.declare(*SCALARS['uint'])
        self.result, self.given = self.declare_words(0), self.declare_words(1)
        storages = r.choices(list(self.storages), self.storages.values(), k=r.randint(1, 4))
        if storages.count(PUSH) > 1:  # there is only one such block
            storages = [STORAGE if s == PUSH else s for s in storages]
        scalars = r.choice([USUAL, USUAL, list(SCALARS)])
        self.places = [Place(r, s, 2 + i, scalars, self.fill) for i, s in enumerate(storages)]
        for place in self.places:
            self.declare_place(place)
        self.write()

    def fill(self, type):
        """A new number for each scalar."""
        if type.children:
            return tuple(self.fill(c) for c in type.children)
        self.number = self.number % LARGEST + 1
        code = {'float': 'f', 'half': 'e'}.get(type.form)
        return int.from_bytes(struct.pack(f'<{code}', self.number), 'little') if code else self.number

    #--- Variables

    def declare_words(self, binding):
        array = self.add_global(29, self.uint)
        self.decorate(array, 6, 4)
        block = self.add_global(30, array)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        self.words.append(self.bind(self.add_global(59, STORAGE, result=self.declare(32, STORAGE, block)), binding))
        return self.words[-1]

    def get_word(self, variable, number):
        return self.emit(65, self.declare(32, STORAGE, self.uint), variable, self.constant(0), self.constant(number))

    def declare_place(self, p):
        type = self.id(p.type, p.layout)
        if p.layout:
            self.decorate(type, 2)
        if p.count:
            type = self.add_global(28, type, self.constant(p.count))
        pointer = self.declare(32, p.storage, type)
        if p.storage == PHYSICAL:
            p.variable = self.emit(120, pointer, self.read_number(p.address, 64, False))
        elif p.storage == FUNCTION:
            p.variable = self.new_id()
            self.locals += encode(59, pointer, p.variable, p.storage)
        else:
            p.variable = self.add_global(59, p.storage, result=pointer)
        if p.storage in (STORAGE, UNIFORM):
            self.bind(p.variable, p.binding)

    #--- Indices, each a value with its width and whether it has a sign

    def declare_integer(self, width, is_signed):
        return self.declare(21, width, int(is_signed))

    def make_integer(self, n, width, is_signed):
        """A constant, or a number that only the running shader knows."""
        n &= (1 << width) - 1
        if self.random.random() < .6:
            if width < 32 and is_signed and n >> width - 1:
                n -= 1 << width
            words = [n & 0xFFFFFFFF, n >> 32][:2 if width == 64 else 1]
            return self.declare(43, *words, result=self.declare_integer(width, is_signed))
        return self.read_number(n, width, is_signed)

    def read_number(self, n, width, is_signed):
        parts = []
        for word in [n & 0xFFFFFFFF, n >> 32][:2 if width == 64 else 1]:
            self.parameters.append(word)
            parts.append(self.emit(61, self.uint, self.get_word(self.given, len(self.parameters) - 1)))
        if width == 64:
            return self.emit(124, self.declare_integer(64, is_signed), self.emit(80, self.declare(23, self.uint, 2), *parts))
        return self.resize(parts[0], (32, False), (width, is_signed))

    def resize(self, x, old, new):
        if old[0] != new[0]:
            return self.emit(114 if new[1] else 113, self.declare_integer(*new), x)
        return self.emit(124, self.declare_integer(*new), x) if old != new else x

    def disguise(self, x, width, is_signed):
        """x, which is from 0 to 15, on a longer way, perhaps as an integer of another kind."""
        r = self.random
        for _ in range(r.choice([0, 0, 1, 1, 2, 3, 5])):
            def number(n):
                return self.make_integer(n, width, is_signed)

            def compute(opcode, *operands):
                return self.emit(opcode, self.declare_integer(width, is_signed), *operands)
            k = r.choice([r.randrange(10), r.getrandbits(width), (1 << width - 1) - r.randrange(3), -r.randrange(10),
                          1 << r.randrange(width)]) & (1 << width) - 1
            way = r.choice(['add', 'add', 'add', 'sub', 'mul', 'xor', 'not', 'shift', 'type', 'type', 'type', 'select', 'mask',
                            'min', 'rest', 'negate'])
            if way == 'add':
                x = compute(ADD, x, number(k))
                x = compute(ADD, number(-k), x) if r.random() < .5 else compute(SUB, x, number(k))
            elif way == 'sub':
                x = compute(SUB, number(k), compute(SUB, number(k), x))
            elif way == 'mul':
                x = compute(MUL, compute(MUL, x, number(k | 1)), number(pow(k | 1, -1, 1 << width)))
            elif way == 'xor':
                x = compute(XOR, compute(XOR, x, number(k)), number(k))
            elif way in ('not', 'negate'):
                opcode = NOT if way == 'not' else NEGATE
                x = compute(opcode, compute(opcode, x))
            elif way == 'shift':
                distance = number(r.randrange(width - 4))
                x = compute(SHIFT_RIGHT, compute(SHIFT_LEFT, x, distance), distance)
            elif way == 'type':
                old, (width, is_signed) = (width, is_signed), (r.choice(WIDTHS), r.random() < .5)
                x = self.resize(x, old, (width, is_signed))
            elif way == 'mask':
                x = compute(AND, x, number(k | 15))
            elif way == 'rest':
                x = compute(r.choice([SREM, SMOD]) if is_signed else UMOD, x, number(max(k >> 1, 16)))
            elif way == 'select':
                x = compute(SELECT, self.truth, x, number(k))
            else:
                x = compute(12, self.glsl, 39 if is_signed else 38, x, number(16 + r.randrange(100)))
        return x

    def make_index(self, n):
        kind = self.random.choice(WIDTHS), self.random.random() < .5
        return self.disguise(self.make_integer(n, *kind), *kind)

    #--- Reads and writes

    def choose_path(self, type, ends_early):
        path = []
        while type.children and not (ends_early and not type.is_aggregate() and self.random.random() < .3):
            path.append(self.random.randrange(len(type.children)))
            type = type.children[path[-1]]
        return path, type

    def chain(self, p, copy, path, known=None):
        """A pointer to a part. `known` is an index that is there already, by its place in the path."""
        base, indices, type, layout = p.variable, [self.make_index(copy)] if p.count else [], p.type, p.layout
        for at, n in enumerate(path):
            # Some pointers go to another element first, and then step to the right one.
            steps = type.form == 'array' and p.storage in (STORAGE, PHYSICAL) and not known and self.random.random() < .15
            first, stride = (self.random.randrange(len(type.children)), layout.stride) if steps else (n, None)
            indices.append(known[at] if known and at in known else
                           self.constant(n) if type.form == 'struct' else self.make_index(first))
            type, layout = type.children[n], layout.children[n] if layout and layout.children else None
            if steps or at == len(path) - 1 or (type.is_aggregate() and self.random.random() < .15):
                pointer = self.declare(32, p.storage, self.id(type, layout), tag=stride)
                base, indices = self.emit(65, pointer, base, *indices), []
            if steps:
                self.decorate(pointer, 6, stride)
                base = self.emit(67, pointer, base, self.make_integer(n - first, self.random.choice(WIDTHS), True))
        return base

    def load(self, p, type, pointer):
        return self.emit(61, self.id(type), pointer, *self.get_access(p, type))

    def store(self, p, type, pointer, value):
        self.body += encode(62, pointer, value, *self.get_access(p, type))

    def get_access(self, p, type):
        """Physical memory wants to know how pointers are aligned."""
        while type.children:
            type = type.children[0]
        return (2, SCALARS[type.form][1] // 8) if p.storage == PHYSICAL else ()

    def check(self, type, found, wanted):
        """Keeps the number of this check when they differ."""
        self.checks += 1
        while type.children:
            i = self.random.randrange(len(type.children))
            is_chosen = type.form == 'vector' and self.random.random() < .5
            found = self.emit(77 if is_chosen else 81, self.id(type.children[i]), found, self.make_index(i) if is_chosen else i)
            type, wanted = type.children[i], wanted[i]
        differs = self.emit(183 if type.form in ('float', 'half') else 171, self.declare(20), found, self.compose(type, wanted))
        self.found = self.emit(SELECT, self.uint, differs, self.constant(self.checks), self.found)

    def fill_variable(self, p):
        self.body += encode(62, p.variable, self.compose(p.type, p.first[0]))

    def add_loop(self, p, copy):
        """Adds the numbers of an array, from its end to its beginning or the other way."""
        r = self.random
        path, type = self.choose_path(p.type, False)
        arrays = [i for i in range(len(path)) if get_type(p.type, path[:i]).form != 'struct']
        if not arrays or type.form not in ('int', 'uint'):
            return
        at, step = r.choice(arrays), r.choice([-1, -1, -2, -3, 1, 2])
        count = len(get_type(p.type, path[:at]).children)
        order = range(count - 1, -1, step) if step < 0 else range(0, count, step)
        kind, distance = (r.choice(WIDTHS), True), r.choice([0, 0, r.randint(-100, 100)])
        first, end, step_id, back = (self.make_integer(n, *kind)
                                     for n in (order[0] + distance, order[-1] + step + distance, step, -distance))
        before, head, test, body, rest, behind, i, next_i, sum_id, next_sum = (self.new_id() for _ in range(10))
        index_type = self.declare_integer(*kind)
        self.body += (encode(249, before) + encode(248, before) + encode(249, head) + encode(248, head) +
                      encode(245, index_type, i, first, before, next_i, rest) +
                      encode(245, self.uint, sum_id, self.constant(0), before, next_sum, rest) +
                      encode(246, behind, rest, 0) + encode(249, test) + encode(248, test))
        goes_on = self.emit(r.choice([171, 173 if step < 0 else 177]), self.declare(20), i, end)
        self.body += encode(250, goes_on, body, behind) + encode(248, body)
        index = self.disguise(self.emit(ADD, index_type, i, back), *kind)
        value = self.load(p, type, self.chain(p, copy, path, {at: index}))
        value = self.emit(124, self.uint, value) if type.form == 'int' else value
        self.body += (encode(ADD, self.uint, next_sum, sum_id, value) + encode(249, rest) + encode(248, rest) +
                      encode(ADD, index_type, next_i, i, step_id) + encode(249, head) + encode(248, behind))
        self.check(Type('uint', []), sum_id, sum(get(p.values[copy], [*path[:at], n, *path[at + 1:]]) for n in order))

    def write(self):
        r = self.random
        self.found = self.constant(0)
        self.truth = self.emit(170, self.declare(20), self.read_number(0, 32, False), self.constant(0))
        for p in self.places:
            if not p.layout:
                self.fill_variable(p)
        for _ in range(r.randint(3, 14)):
            p = r.choice(self.places)
            copy = r.randrange(p.count or 1)
            if r.random() < .25:
                self.add_loop(p, copy)
                continue
            path, type = self.choose_path(p.type, True)
            old = get(p.values[copy], path)
            if r.random() > .3 or p.storage in (UNIFORM, PUSH):
                self.check(type, self.load(p, type, self.chain(p, copy, path)), old)
                continue
            if type.form in ('int', 'uint') and p.storage in (STORAGE, PHYSICAL, WORKGROUP):
                new = old + 1
                self.check(type, self.emit(234, self.id(type), self.chain(p, copy, path), self.constant(1), self.constant(0),
                                           self.compose(type, 1)), old)
            else:
                new = self.fill(type)
                self.store(p, type, self.chain(p, copy, path), self.compose(type, new))
            p.values[copy] = replace(p.values[copy], path, new)
        self.body += encode(62, self.get_word(self.result, 0), self.found)

    def get_bytes(self):
        void = self.declare(19)
        signature = self.declare(33, void)
        interface = [*self.words, *(p.variable for p in self.places if p.storage not in (FUNCTION, PHYSICAL))]
        # Shader, numbers of 8, 16 and 64 bits, buffers that hold them, arrays of blocks, pointers that move, physical memory.
        capabilities = 1, 9, 11, 22, 39, 4433, 4434, 4435, 28, 30, 4441, 4442, 5347
        return self.pack(*(encode(17, c) for c in capabilities), encode(11, self.glsl, *encode_text('GLSL.std.450')),
                         encode(14, 5348, 1), encode(15, 5, self.main, *encode_text('main'), *interface),
                         encode(16, self.main, 17, 1, 1, 1), self.decorations, self.globals,
                         encode(54, void, self.main, 0, signature), encode(248, self.new_id()), self.locals, self.body,
                         encode(253), encode(56), version=0x10500)


def write(seed):
    files = write_files(seed, Module(seed))
    # For buffers that each draw binds elsewhere. All are there to their end.
    files[f'{seed}.comp.spv.test'] += 'uniform $DynamicDescriptorUpperBound i32 20 * 1000000\n'
    return files


def write_files(seed, module):
    test = ''.join(line for p in module.places for line in p.write_test(seed))
    return {f'{seed}.comp.spv': module.get_bytes(),
            **{f'{seed}.{p.binding}.bin': p.get_bytes(p.first[0]) for p in module.places if p.storage == PHYSICAL},
            f'{seed}.comp.spv.test': 'buffer 0.0 i32 0\nresult 0.0 i32 0\n'
                                     f'buffer 0.1 i32 {" ".join(map(str, module.parameters))}\n{test}'}


def choose_options(number):
    """With robust access nothing changes for indices that are right."""
    robust = ['--option', 'EnableRobustBufferAccess2=1'] if number % 3 == 1 else []
    return [*random_subgroups.choose_usual_options(number), *robust]


if __name__ == '__main__':
    sys.exit(random_subgroups.main(write, '--option', 'Use64BitAddr=1', choose=choose_options))
