#!/usr/bin/env python3
"""Writes SPIR-V modules that carry a random structure from one buffer to another, by all ways that there are:
whole and in parts, through variables, functions, phis and selections, with different layouts on both sides.

  random_copies.py FOLDER 1 200              writes the modules of these seeds with their tests
  random_copies.py --run 1 200 [PROCESSES]   runs them; prints those that fail

  ctest random_copies: --run 1 24
"""
import os
import random
import struct
import sys
import tempfile

import seeds
from spirv_writer import ModuleWriter, encode, encode_text

# Storage classes.
UNIFORM, WORKGROUP, PRIVATE, FUNCTION, STORAGE = 2, 4, 6, 7, 12
# Kinds of scalars, by the instruction that declares them.
SCALARS = {'float': (22, 32), 'int': (21, 32, 1), 'uint': (21, 32, 0), 'half': (22, 16), 'short': (21, 16, 1),
           'ushort': (21, 16, 0), 'long': (21, 64, 1)}
USUAL = ['float', 'int', 'uint']


class Type:
    """A scalar has a kind, all others have children: a vector, matrix or array the same several times."""

    def __init__(self, form, children):
        self.form, self.children = form, children

    def is_aggregate(self):
        return self.form in ('array', 'struct')

    def holds_matrix(self):
        return self.form == 'matrix' or any(c.holds_matrix() for c in self.children)


def choose_type(r, depth, scalars):
    form = r.choice(['vector', 'vector', 'matrix', 'scalar', *(['array', 'struct', 'struct'] if depth else [])])
    if form == 'scalar':
        return Type(r.choice(scalars), [])
    if form == 'vector':
        return Type(form, [Type(r.choice(scalars), [])] * r.randint(2, 4))
    if form == 'matrix':
        scalar = r.choice([s for s in scalars if s in ('float', 'half')])
        return Type(form, [Type('vector', [Type(scalar, [])] * r.randint(2, 4))] * r.randint(2, 4))
    if form == 'array':
        return Type(form, [choose_type(r, depth - 1, scalars)] * r.randint(1, 4))
    return Type(form, [choose_type(r, depth - 1, scalars) for _ in range(r.randint(1, 4))])


class Layout:
    """Where a type lies in a buffer. Uniform blocks need strides of 16 bytes, packed ones nothing but whole numbers."""

    def __init__(self, r, type, is_uniform, matrix=None, is_packed=False):
        self.type, self.children, self.offsets, self.matrix = type, [], [], matrix
        unit = 16 if is_uniform and not is_packed else 1
        if not type.children:
            self.size = self.align = SCALARS[type.form][1] // 8
        elif type.form == 'vector':
            size = SCALARS[type.children[0].form][1] // 8
            self.align = size * (1 if is_packed else 2 if len(type.children) == 2 else 4)
            self.size = size * len(type.children)
            self.offsets = [size * i for i in range(len(type.children))]
            self.children = [Layout(r, c, is_uniform, None, is_packed) for c in type.children]
        elif type.form == 'matrix':
            stride, row_major = matrix
            rows = len(type.children[0].children)
            self.size, self.align = stride * (rows if row_major else len(type.children)), 16
        elif type.form == 'array':
            child = Layout(r, type.children[0], is_uniform, matrix, is_packed)
            self.align = max(child.align, unit)
            self.stride = round_up(child.size, self.align) + self.align * r.choice([0, 0, 0, 1])
            self.children = [child] * len(type.children)
            self.offsets = [self.stride * i for i in range(len(type.children))]
            self.size = self.stride * len(type.children)
        else:
            self.align, self.size = unit, 0
            for c in type.children:
                child = Layout(r, c, is_uniform, (16 * r.choice([1, 1, 2]), r.random() < 0.5), is_packed)
                self.align = max(self.align, child.align)
                self.size = round_up(self.size, child.align) + child.align * r.choice([0, 0, 0, 1])
                self.children.append(child)
                self.offsets.append(self.size)
                self.size += child.size
                if c.is_aggregate() and not is_packed:
                    self.size = round_up(self.size, 16)
            self.size = round_up(self.size, self.align)

    def place(self, value, memory, at=0):
        if not self.type.children:
            memory[at:at + self.size] = value.to_bytes(self.size, 'little')
        elif self.type.form == 'matrix':
            stride, row_major = self.matrix
            size = SCALARS[self.type.children[0].children[0].form][1] // 8
            for c, column in enumerate(value):
                for row, v in enumerate(column):
                    start = at + (row * stride + size * c if row_major else c * stride + size * row)
                    memory[start:start + size] = v.to_bytes(size, 'little')
        else:
            for child, offset, v in zip(self.children, self.offsets, value):
                child.place(v, memory, at + offset)


def round_up(n, unit):
    return (n + unit - 1) // unit * unit


def make_value(r, type):
    if type.children:
        return tuple(make_value(r, c) for c in type.children)
    n = r.randint(1, 99)
    code = {'float': 'f', 'half': 'e'}.get(type.form)
    return int.from_bytes(struct.pack('<' + code, n), 'little') if code else n


def replace(value, path, new):
    if not path:
        return new
    return (*value[:path[0]], replace(value[path[0]], path[1:], new), *value[path[0] + 1:])


def get(value, path):
    for index in path:
        value = value[index]
    return value


class TypedWriter(ModuleWriter):
    """Declares types and buffers, and makes their values. `relaxed` is the share of numbers with medium precision."""

    def __init__(self, rng, relaxed):
        super().__init__()
        self.random, self.relaxed, self.aggregates, self.numbers = rng, relaxed, {}, set()

    def relax(self, result, type):
        """Numbers may be cut to 16 bits, which all of ours survive."""
        if type in self.numbers and self.random.random() < self.relaxed:
            self.decorate(result, 0)

    def emit(self, opcode, type, *operands):
        result = super().emit(opcode, type, *operands)
        self.relax(result, type)
        return result

    def constant(self, n):
        return self.declare(43, n, result=self.declare(*SCALARS['uint']))

    def id(self, type, layout=None):
        """Of a type. What is laid out has ids of its own."""
        if not type.is_aggregate():
            result = (self.declare(23 if type.form == 'vector' else 24, self.id(type.children[0]), len(type.children))
                      if type.children else self.declare(*SCALARS[type.form]))
            self.numbers.add(result)
            return result
        if (type, layout) in self.aggregates:
            return self.aggregates[type, layout]
        inner = layout.children if layout else [None] * len(type.children)
        if type.form == 'array':
            operands = [self.id(type.children[0], inner[0]), self.constant(len(type.children))]
        else:
            operands = [self.id(c, l) for c, l in zip(type.children, inner)]
        result = self.aggregates[type, layout] = self.add_global(28 if type.form == 'array' else 30, *operands)
        if type.form == 'struct':
            for i, child in enumerate(type.children):
                if not child.is_aggregate() and self.random.random() < self.relaxed:
                    self.decorate_member(result, i, 0)
        if layout and type.form == 'array':
            self.decorate(result, 6, layout.stride)
        elif layout:
            for i, (child, offset) in enumerate(zip(inner, layout.offsets)):
                self.decorate_member(result, i, 35, offset)
                matrix = child.type
                while matrix.form == 'array':
                    matrix = matrix.children[0]
                if matrix.form == 'matrix':
                    self.decorate_member(result, i, 7, child.matrix[0])
                    self.decorate_member(result, i, 4 if child.matrix[1] else 5)
        return result

    def bind(self, variable, binding):
        self.decorate(variable, 34, 0)
        self.decorate(variable, 33, binding)
        return variable

    def compose(self, type, value):
        if not type.children:
            words = [value & 0xFFFFFFFF, value >> 32][:2 if type.form == 'long' else 1]
            return self.declare(43, *words, result=self.id(type))
        return self.emit(80, self.id(type), *(self.compose(c, v) for c, v in zip(type.children, value)))


class Module(TypedWriter):
    def __init__(self, seed):
        r = random.Random(seed)
        super().__init__(r, r.choice([0, 0.3, 0.8]))
        self.main, self.functions, self.locals = self.new_id(), [], []
        scalars = r.choice([USUAL, list(SCALARS)])
        type = self.type = Type('struct', [choose_type(r, 2, scalars) for _ in range(r.randint(1, 4))])
        is_uniform = r.random() < 0.4
        self.source = Layout(r, type, is_uniform)
        self.target = Layout(r, type, False)
        self.value = make_value(r, type)
        self.buffers = [self.buffer(self.source, 0, UNIFORM if is_uniform else STORAGE),
                        self.buffer(self.target, 1, STORAGE)]
        self.in_class = UNIFORM if is_uniform else STORAGE
        # Each variable with its storage class and what it holds by now.
        self.variables = [[self.variable(c, type), c, None]
                          for c in r.sample([FUNCTION, FUNCTION, PRIVATE, WORKGROUP], 3)]
        self.write()

    def buffer(self, layout, binding, storage):
        block = self.id(self.type, layout)
        self.decorate(block, 2)
        return self.bind(self.add_global(59, storage, result=self.declare(32, storage, block)), binding)

    def variable(self, storage, type):
        pointer = self.declare(32, storage, self.id(type))
        if storage != FUNCTION:
            return self.add_global(59, storage, result=pointer)
        result = self.new_id()
        self.locals += encode(59, pointer, result, storage)
        return result

    #--- Steps

    def choose_path(self, type, longest=9):
        path = []
        while type.children and len(path) < longest and self.random.random() < 0.75:
            path.append(self.random.randrange(len(type.children)))
            type = type.children[path[-1]]
        return path, type

    def chain(self, base, storage, type, path, layout=None):
        """A pointer to a part. Some indices are only known when the shader runs."""
        indices, near_matrix = [], False
        for index in path:
            near_matrix |= type.form == 'matrix'
            i = self.constant(index)
            if type.form != 'struct' and self.random.random() < 0.5:
                i = self.emit(128, self.declare(*SCALARS['uint']), i, self.zero)
            indices.append(i)
            type = type.children[index]
            layout = layout.children[index] if layout and layout.children else None
        pointer = self.declare(32, storage, self.id(type, layout))
        result = self.emit(65, pointer, base, *indices) if indices else base
        # A pointer of which the compiler can't know where it leads has to stay away from matrices.
        if storage == STORAGE and not near_matrix and not type.holds_matrix() and self.random.random() < 0.3:
            result = self.emit(169, pointer, self.truth, result, result)
        return result, layout

    def convert(self, value, type, to, of):
        """The same value in a type with another layout."""
        return self.emit(400, self.id(type, to), value) if type.is_aggregate() and to is not of else value

    def read_source(self, path, type):
        pointer, layout = self.chain(self.buffers[0], self.in_class, self.type, path, self.source)
        return self.convert(self.emit(61, self.id(type, layout), pointer), type, None, layout)

    def pass_on(self, value, type):
        """Changes nothing, in some way."""
        way = self.random.choice(['call', 'phi', 'select', 'insert', 'copy', 'nothing', 'nothing'])
        kind = self.id(type)
        if way == 'copy':
            return self.emit(83, kind, value)
        if way == 'insert' and type.children:
            path, part = self.choose_path(type, 3)
            if path:
                element = self.emit(81, self.id(part), value, *path)
                return self.emit(82, kind, element, value, *path)
        if way == 'select':
            return self.emit(169, kind, self.truth, value, self.declare(46, result=kind))
        if way == 'phi':
            labels = [self.new_id() for _ in range(3)]
            self.body += encode(247, labels[2], 0) + encode(250, self.truth, labels[0], labels[1])
            self.body += encode(248, labels[0]) + encode(249, labels[2])
            self.body += encode(248, labels[1]) + encode(249, labels[2]) + encode(248, labels[2])
            return self.emit(245, kind, value, labels[0], self.declare(46, result=kind), labels[1])
        if way == 'call':
            function, parameter = self.new_id(), self.new_id()
            signature = self.declare(33, kind, kind)
            self.relax(function, kind)
            self.relax(parameter, kind)
            self.functions += (encode(54, kind, function, 0, signature) + encode(55, kind, parameter) +
                               encode(248, self.new_id()) + encode(254, parameter) + encode(56))
            return self.emit(57, kind, function, value)
        return value

    def write(self):
        r, type = self.random, self.type
        uint, boolean = self.declare(*SCALARS['uint']), self.declare(20)
        group = self.declare(23, uint, 3)
        local = self.local = self.add_global(59, 1, result=self.declare(32, 1, group))
        self.decorate(local, 11, 27)
        self.zero = self.emit(81, uint, self.emit(61, group, local), 0)
        self.truth = self.emit(170, boolean, self.zero, self.constant(0))

        for v in self.variables:  # whole or by its members
            if r.random() < 0.5:
                self.body += encode(62, v[0], self.pass_on(self.read_source([], type), type))
            else:
                for i, member in enumerate(type.children):
                    pointer, _ = self.chain(v[0], v[1], type, [i])
                    self.body += encode(62, pointer, self.pass_on(self.read_source([i], member), member))
            v[2] = self.value
        for _ in range(r.randint(3, 12)):
            path, part = self.choose_path(type)
            to, of = r.choice(self.variables), r.choice(self.variables)
            pointer, _ = self.chain(to[0], to[1], type, path)
            way = r.choice(['source', 'load', 'memory', 'new'])
            if way == 'source':
                new = get(self.value, path)
                self.body += encode(62, pointer, self.pass_on(self.read_source(path, part), part))
            elif way == 'new':
                new = make_value(r, part)
                self.body += encode(62, pointer, self.compose(part, new))
            else:
                other, _ = self.chain(of[0], of[1], type, path)
                new = get(of[2], path)
                if way == 'memory':
                    self.body += encode(63, pointer, other)
                else:
                    self.body += encode(62, pointer, self.pass_on(self.emit(61, self.id(part), other), part))
            to[2] = replace(to[2], path, new)

        last = r.choice(self.variables)
        self.result = last[2]
        paths = [[]] if r.random() < 0.5 else [[i] for i in range(len(type.children))]
        for path in paths:
            part = get_type(type, path)
            value = self.emit(61, self.id(part), self.chain(last[0], last[1], type, path)[0])
            pointer, layout = self.chain(self.buffers[1], STORAGE, type, path, self.target)
            self.body += encode(62, pointer, self.convert(value, part, layout, None))

    def get_bytes(self):
        void = self.declare(19)
        signature = self.declare(33, void)
        interface = [self.local, *self.buffers, *(v[0] for v in self.variables if v[1] != FUNCTION)]
        # Shader, numbers of 16 and 64 bits, buffers that hold them, pointers as values.
        capabilities = 1, 9, 11, 22, 4433, 4434, 4441, 4442
        start = self.new_id()
        return self.pack(*(encode(17, c) for c in capabilities), encode(14, 0, 1),
                         encode(15, 5, self.main, *encode_text('main'), *interface),
                         encode(16, self.main, 17, 1, 1, 1), self.decorations, self.globals, self.functions,
                         encode(54, void, self.main, 0, signature), encode(248, start), self.locals, self.body,
                         encode(253), encode(56), version=0x10400)

    def get_test(self):
        source, before, after = (bytearray(round_up(l.size, 16)) for l in (self.source, self.target, self.target))
        self.source.place(self.value, source)
        self.target.place(self.result, after)
        kind = 'uniform' if self.in_class == UNIFORM else 'buffer'
        return ''.join(f'{name} i32 {" ".join(map(str, struct.unpack(f"<{len(data) // 4}I", data)))}\n' for name, data in
                       ((f'{kind} 0.0', source), ('buffer 0.1', before), ('result 0.1', after)))


def get_type(type, path):
    for index in path:
        type = type.children[index]
    return type


def write(folder, seed):
    module = Module(seed)
    path = os.path.join(folder, f'{seed}.comp.spv')
    with open(path, 'wb') as f:
        f.write(module.get_bytes())
    with open(path + '.test', 'w') as f:
        f.write(module.get_test())
    return path


def run(seed):
    with tempfile.TemporaryDirectory() as folder:
        path = write(folder, seed)
        done = seeds.run_limited([seeds.find_tool(), path], 100)
        if not done:
            return f'{seed}: takes too long'
        text = (done.stdout + done.stderr).replace(folder + '/', '').strip()
        return f'{seed}: {text or done.returncode}' if done.returncode or text else None


def main(arguments):
    first, last = int(arguments[1]), int(arguments[2])
    if arguments[0] != '--run':
        os.makedirs(arguments[0], exist_ok=True)
        for seed in range(first, last + 1):
            write(arguments[0], seed)
        return 0
    processes = int(arguments[3]) if len(arguments) > 3 else 1
    return bool(seeds.run_batches(lambda batch: [p for p in map(run, batch) if p], first, last, 1, processes, 'modules'))


if __name__ == '__main__':
    sys.exit(main(sys.argv[1:]))
