#!/usr/bin/env python3
"""Writes random Vulkan programs whose stages hand values on to one another, and runs them.

  random_varyings.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...] [--separate | --libraries | --stored]

They have what GLSL can't say: numbers of 16 and 64 bits, arrays of blocks and of arrays, several variables in a location,
arrays whose size is a specialization constant. Most have clip and cull distances, a layer or other built-ins, which need
places among the varyings. Each component has a value of its own for each vertex. The stages between copy it, some as
values of a patch, and the fragment shader gives 0, or the number of a component that didn't arrive. Programs that go wrong stay in /tmp/failed-programs.

  ctest random_varyings: ZGPU_EXEC 1 32
  ctest random_varyings_separate: ZGPU_EXEC 1 12 --separate
  ctest random_varyings_libraries: ZGPU_EXEC 1 12 --libraries
  ctest random_varyings_stored: ZGPU_EXEC 1 12 --stored
  ctest nested_long_varyings: ZGPU_EXEC 70054 1 --separate    # three 64-bit integers in an array of an array of blocks
  ctest shared_patches: ZGPU_EXEC 41 1 --separate    # outputs of a patch that share a location
  ctest long_patches: ZGPU_EXEC 500437 1    # outputs of a patch with 64 bits, which need two locations
"""
import random
import struct
import sys

import seeds
from spirv_writer import ModuleWriter, encode, encode_text

VERTEX, CONTROL, EVALUATION, GEOMETRY, FRAGMENT = range(5)
ENDINGS = ['vert', 'tesc', 'tese', 'geom', 'frag']
CHAINS = [[VERTEX, FRAGMENT], [VERTEX, FRAGMENT], [VERTEX, GEOMETRY, FRAGMENT], [VERTEX, CONTROL, EVALUATION, FRAGMENT]]
INPUT, OUTPUT = 1, 3
SPREAD = 300  # between the values of two vertices; numbers of 16 bits hold all of them
MOST_LOCATIONS = 14
KINDS = {'f32': 32, 'i32': 32, 'u32': 32, 'f16': 16, 'i16': 16, 'u16': 16, 'i64': 64, 'u64': 64}

# A type is ('vector', kind, size), ('matrix', kind, columns, rows), ('array', type, length, is_specialized)
# or ('struct', types...).


def count_locations(t):
    if t[0] == 'vector':
        return 2 if KINDS[t[1]] == 64 and t[2] > 2 else 1
    if t[0] == 'matrix':
        return t[2]
    if t[0] == 'array':
        return t[2] * count_locations(t[1])
    return sum(count_locations(m) for m in t[1:])


def get_kinds(t):
    if t[0] in ('vector', 'matrix'):
        return {t[1]}
    return set().union(*(get_kinds(m) for m in ([t[1]] if t[0] == 'array' else t[1:])))


def random_type(r, depth=0, is_member=False):
    choice = r.random()
    if choice < .2 and depth < 2:
        return 'array', random_type(r, depth + 1, is_member), r.randint(1, 3), not is_member and not depth and r.random() < .15
    if choice < .3:
        return 'matrix', r.choice(['f32', 'f32', 'f16']), r.randint(2, 4), r.randint(2, 4)
    if choice < .4 and not depth:
        return 'struct', *[random_type(r, 1, True) for _ in range(r.randint(1, 3))]
    return 'vector', r.choice(list(KINDS)), r.randint(1, 4)


class Varying:
    def __init__(self, r, location):
        self.is_block = r.random() < .25
        self.blocks = r.randint(2, 3) if self.is_block and r.random() < .3 else 0
        self.type = ('struct', *[random_type(r, 1, True) for _ in range(r.randint(1, 3))]) if self.is_block else random_type(r)
        if self.blocks:
            self.type = 'array', self.type, self.blocks, False
        self.location, self.component = location, 0
        self.size = count_locations(self.type)
        is_float = get_kinds(self.type) <= {'f32', 'f16'}
        self.interpolation = r.choice([None, None, 13, 14, 16]) if is_float else 14  # noperspective, flat, centroid
        self.is_read = r.random() < .85
        self.writer = None  # the control shader's invocation that writes it for the whole patch


# Built-in variables by their numbers in SPIR-V.
POSITION, POINT_SIZE, CLIP, CULL, PRIMITIVE, LAYER, VIEWPORT = 0, 1, 3, 4, 7, 9, 10


class BuiltIns:
    """What the last stage in front of the rasteriser writes, and what the fragment shader reads of it."""

    def __init__(self, r, chain):
        clip = r.choice([0, 0, r.randint(1, 4), r.randint(1, 8)])
        cull = r.choice([0, 0, r.randint(0, 8 - clip)])
        self.sizes = {b: n for b, n in ((CLIP, clip), (CULL, cull)) if n}
        self.has_point_size, self.is_block = r.random() < .3, r.random() < .5
        self.numbers = {b: b + 20 for b in (LAYER, VIEWPORT) if r.random() < .3}
        if GEOMETRY in chain and r.random() < .3:
            self.numbers[PRIMITIVE] = 27
        self.read_sizes = {b: r.choice([n, r.randint(1, n)]) for b, n in self.sizes.items() if r.random() < .7}
        for b in (CLIP, CULL):
            if b not in self.sizes and clip + cull < 8 and r.random() < .15:  # nobody writes them
                self.read_sizes = {b: r.randint(1, 8 - clip - cull), **self.read_sizes}
                break
        self.read_numbers = [b for b in (LAYER, VIEWPORT) if r.random() < .3]
        if (PRIMITIVE in self.numbers or GEOMETRY not in chain) and r.random() < .3:
            self.read_numbers.append(PRIMITIVE)

    def get_members(self):
        return [POSITION] + [POINT_SIZE] * self.has_point_size + list(self.sizes)


class Module(ModuleWriter):
    def __init__(self, stage):
        super().__init__()
        self.stage, self.names, self.interface, self.modes, self.instructions = stage, [], [], [], None

    def do(self, opcode, *operands):
        self.body += encode(opcode, *operands)

    def number(self, kind):
        return self.declare(22, KINDS[kind]) if kind[0] == 'f' else self.declare(21, KINDS[kind], int(kind[0] == 'i'))

    def constant(self, kind, value):
        if kind == 'f32':
            words = struct.unpack('<I', struct.pack('<f', value))
        else:
            words = [value & 0xFFFFFFFF, value >> 32 & 0xFFFFFFFF][:max(KINDS[kind] // 32, 1)]
        return self.declare(43, *words, result=self.number(kind))

    def type(self, t, tag=None):
        """Blocks have a tag, since each has decorations of its own."""
        if t[0] == 'vector':
            return self.declare(23, self.number(t[1]), t[2]) if t[2] > 1 else self.number(t[1])
        if t[0] == 'matrix':
            return self.declare(24, self.type(('vector', t[1], t[3])), t[2])
        if t[0] == 'array':
            return self.declare(28, self.type(t[1], tag), self.length(t[2], t[3]))
        return self.declare(30, *[self.type(m) for m in t[1:]], tag=tag)

    def length(self, n, is_specialized):
        if not is_specialized:
            return self.constant('u32', n)
        new = self.declare(50, n % 3 + 1, result=self.number('u32'))  # the link gives the right number
        self.decorate(new, 1, n)
        return new

    def variable(self, storage, type_id, tag, *initial):
        new = self.declare(59, storage, *initial, result=self.declare(32, storage, type_id), tag=tag)
        if new not in self.interface:
            self.interface.append(new)
        return new

    def varying(self, v, number, storage, vertices):
        """Vertices: how many of them the stage has in an array."""
        is_patch = v.writer is not None and (self.stage, storage) in ((CONTROL, OUTPUT), (EVALUATION, INPUT))
        vertices = 0 if is_patch else vertices
        inner = self.type(v.type, number if v.is_block else None)
        block = self.type(v.type[1] if v.blocks else v.type, number if v.is_block else None)
        if v.is_block:
            self.decorate(block, 2)
        type_id = self.declare(28, inner, self.constant('u32', vertices)) if vertices else inner
        new = self.variable(storage, type_id, (number, storage))
        self.decorate(new, 30, v.location)
        if is_patch:
            self.decorate(new, 15)
        if v.component:
            self.decorate(new, 31, v.component)
        if v.interpolation and (self.stage == FRAGMENT or storage == OUTPUT) and self.stage != CONTROL:
            self.decorate(new, v.interpolation)
        return new

    def builtin(self, storage, type_id, number):
        new = self.variable(storage, type_id, ('builtin', number))
        self.decorate(new, 11, number)
        return new

    def member_type(self, b, builtins):
        f32 = self.number('f32')
        if b in builtins.sizes:
            return self.declare(28, f32, self.constant('u32', builtins.sizes[b]))
        return self.type(('vector', 'f32', 4)) if b == POSITION else f32

    def per_vertex(self, storage, builtins, vertices):
        members = builtins.get_members()
        block = self.declare(30, *[self.member_type(b, builtins) for b in members], tag=('per vertex', storage))
        self.decorate(block, 2)
        for n, b in enumerate(members):
            self.decorate_member(block, n, 11, b)
        type_id = self.declare(28, block, self.constant('u32', vertices)) if vertices else block
        return self.variable(storage, type_id, ('per vertex', storage))

    def get_bytes(self, main):
        # Shader, ClipDistance, CullDistance, Float16, Int64, Int16, StorageInputOutput16, ShaderViewportIndexLayer
        capabilities = {1, 32, 33, 9, 11, 22, 4436, 5254}
        capabilities |= {CONTROL: {3}, EVALUATION: {3}, GEOMETRY: {2, 24, 57}}.get(self.stage, set())
        instructions = encode(11, self.instructions, *encode_text('GLSL.std.450')) if self.instructions else []
        capabilities |= {52} if self.instructions else set()  # interpolates at places of its choice
        return self.pack(*(encode(17, c) for c in sorted(capabilities)),
                         encode(10, *encode_text('SPV_EXT_shader_viewport_index_layer')), instructions, encode(14, 0, 1),
                         encode(15, self.stage, main, *encode_text('main'), *self.interface),
                         *(encode(16, main, *mode) for mode in self.modes),
                         self.names, self.decorations, self.globals, self.body)


def visit_components(t, path=()):
    """(path, kind) of each number in a type."""
    if t[0] == 'vector':
        yield from (((*path, c) if t[2] > 1 else path, t[1]) for c in range(t[2]))
    elif t[0] == 'matrix':
        yield from (((*path, c, row), t[1]) for c in range(t[2]) for row in range(t[3]))
    elif t[0] == 'array':
        for i in range(t[2]):
            yield from visit_components(t[1], (*path, i))
    else:
        for i, member in enumerate(t[1:]):
            yield from visit_components(member, (*path, i))


def convert(m, value, kind):
    """A float to a number of a kind. Those of 64 bits have something in both halves."""
    if kind == 'f32':
        return value
    if kind == 'f16':
        return m.emit(115, m.number('f16'), value)
    new = m.emit(110 if kind[0] == 'i' else 109, m.number(kind), value)
    return m.emit(132, m.number(kind), new, m.constant(kind, 2**33 + 1)) if kind[1:] == '64' else new


class Corners:
    """Which vertex each stage reads, and so whose values arrive."""

    def __init__(self, r, chain):
        self.control_points, self.shift, self.read = r.randint(1, 3), r.randint(0, 2), r.randint(0, 2)
        self.turn, self.emitted = r.randint(0, 2), r.randint(0, 2)
        self.last = (self.emitted + self.turn) % 3 if GEOMETRY in chain else 0
        if CONTROL in chain:
            self.last = ((self.last + self.read) % self.control_points + self.shift) % 3

    def get_value(self, v):
        """What the values of a varying have more than those of the first vertex."""
        return SPREAD * (self.last if v.writer is None else (v.writer + self.shift) % 3)


def rotate(m, index, by, count):
    """(index + by) % count"""
    u32 = m.number('u32')
    return m.emit(137, u32, m.emit(128, u32, index, m.constant('u32', by)), m.constant('u32', count))


def point_at_run_time(m, variable, storage, t, path, zero, *vertex):
    """A pointer to a component. Its indices aren't known before the shader runs, but for those of members."""
    indices = []
    for i in path:
        indices.append(m.constant('u32', i))
        if t[0] != 'struct':
            indices[-1] = m.emit(128, m.number('u32'), indices[-1], zero)
        t = t[1 + i] if t[0] == 'struct' else t[1] if t[0] == 'array' else ('vector', t[1], t[-1])
    if not indices and not vertex:
        return variable
    return m.emit(65, m.declare(32, storage, m.number(t[1])), variable, *vertex, *indices)


def write_patch(m, r, v, source, target, type_id, zero):
    """Copies a varying to the patch. Then reads some components again and writes them, which leaves their values."""
    m.do(62, target, m.emit(61, type_id, source))
    for path, kind in visit_components(v.type):
        if r.random() < .4:
            number, is_float = m.number(kind), kind[0] == 'f'
            one = m.constant(kind, 0x3C00 if kind == 'f16' else 1)
            for opcode in (129, 131) if is_float else (128, 130):
                place = point_at_run_time(m, target, OUTPUT, v.type, path, zero)
                m.do(62, place, m.emit(opcode, number, m.emit(61, number, place), one))


def prepare_vertex(m, builtins, one, next_stage, vertices, control_points=0):
    """Declares the built-in outputs. Returns what writes them: copies of an input vertex, if those have them."""
    f32, i32 = m.number('f32'), m.number('i32')
    members = builtins.get_members()
    if builtins.is_block:
        source = m.per_vertex(INPUT, builtins, vertices) if vertices else None
        target = m.per_vertex(OUTPUT, builtins, control_points)
    elif m.stage == CONTROL:
        return lambda *_: None
    else:
        source, target = None, {b: m.builtin(OUTPUT, m.member_type(b, builtins), b) for b in members}
    numbers = {b: m.builtin(OUTPUT, i32, b) for b in builtins.numbers} if next_stage == FRAGMENT else {}

    def write(from_vertex, *to_vertex):
        for n, b in enumerate(members):
            type_id = m.member_type(b, builtins)
            index = m.constant('u32', n)
            pointer = (m.emit(65, m.declare(32, OUTPUT, type_id), target, *to_vertex, index) if builtins.is_block
                       else target[b])
            if source:
                value = m.emit(61, type_id, m.emit(65, m.declare(32, INPUT, type_id), source, from_vertex, index))
            elif b in builtins.sizes:
                value = m.emit(80, type_id, *[m.emit(133, f32, one, m.constant('f32', 100.0 * b + i))
                                              for i in range(builtins.sizes[b])])
            else:
                value = m.emit(80, type_id, one, one, one, one) if b == POSITION else one
            m.do(62, pointer, value)
        for b, pointer in numbers.items():
            value = m.emit(133, f32, one, m.constant('f32', float(builtins.numbers[b])))
            m.do(62, pointer, m.emit(110, i32, value))

    return write


def read_builtins(m, builtins):
    """(value, what it should be) of each that the fragment shader reads. Nobody may have written it."""
    f32, i32 = m.number('f32'), m.number('i32')
    for b, size in builtins.read_sizes.items():
        array = m.builtin(INPUT, m.declare(28, f32, m.constant('u32', size)), b)
        for i in range(size):
            place = m.emit(65, m.declare(32, INPUT, f32), array, m.constant('u32', i))
            yield m.emit(61, f32, place), 100.0 * b + i if b in builtins.sizes else 0.0
    for b in builtins.read_numbers:
        number = m.builtin(INPUT, i32, b)
        m.decorate(number, 14)
        yield m.emit(111, f32, m.emit(61, i32, number)), float(builtins.numbers.get(b, 0))


def write(seed):
    """The modules of a program, by the endings of their names."""
    r = random.Random(seed)
    chain = r.choice(CHAINS)
    patches = random.Random(f'patches {seed}')
    if CONTROL in chain and patches.random() < .5:
        chain = [*chain[:-1], GEOMETRY, FRAGMENT]
    corners = Corners(patches, chain)
    varyings, location = [], 0
    for _ in range(r.randint(1, 8)):
        v = Varying(r, location + r.choice([0, 0, 1]))
        if v.location + v.size > MOST_LOCATIONS:
            continue
        varyings.append(v)
        location = v.location + v.size
        # Small ones can share a location.
        t = v.type
        if t[0] == 'vector' and KINDS[t[1]] == 32 and t[2] < 4 and r.random() < .5:
            w = Varying(r, v.location)
            w.type, w.is_block, w.blocks, w.size = ('vector', t[1], r.randint(1, 4 - t[2])), False, 0, 1
            w.component, w.interpolation = t[2], v.interpolation
            varyings.append(w)
    if CONTROL in chain:
        for place in {v.location: v for v in varyings}:
            writer = patches.choice([None, patches.randrange(corners.control_points)])
            for v in varyings:
                v.writer = writer if v.location == place else v.writer
    builtins = BuiltIns(random.Random(f'built-ins {seed}'), chain)
    calls, files = random.Random(f'calls {seed}'), {}
    for position, stage in enumerate(chain):
        m = Module(stage)
        void, f32, u32 = m.declare(19), m.number('f32'), m.number('u32')
        v4 = m.type(('vector', 'f32', 4))
        vertices = {CONTROL: 3, EVALUATION: 32, GEOMETRY: 3}.get(stage, 0)
        ins = {n: m.varying(v, n, INPUT, vertices) for n, v in enumerate(varyings)
               if position and (v.is_read or stage != FRAGMENT)}
        control_points = corners.control_points if stage == CONTROL else 0
        outs = {n: m.varying(v, n, OUTPUT, control_points) for n, v in enumerate(varyings)
                if stage != FRAGMENT}
        functions, are_called = [], calls.random() < .5

        def begin():
            functions.append(m.new_id())
            m.body += encode(54, void, functions[-1], 0, m.declare(33, void))
            m.do(248, m.new_id())

        def end():
            m.do(253)
            m.do(56)

        begin()
        one = m.constant('f32', 1.0)

        def point(variable, storage, type_id, *path):
            return m.emit(65, m.declare(32, storage, type_id), variable, *[m.constant('u32', p) for p in path])

        if stage == VERTEX:
            attribute = m.variable(INPUT, v4, 'one')
            m.decorate(attribute, 30, 0)
            one = m.emit(81, f32, m.emit(61, v4, attribute), 0)
            corner = m.constant('f32', 0.0)
            if len(chain) > 2:
                corner = m.emit(112, f32, rotate(m, m.emit(61, u32, m.builtin(INPUT, u32, 42)), 0, 3))
            spread = m.emit(133, f32, corner, m.constant('f32', float(SPREAD)))
        if stage == EVALUATION:  # where the vertex lies: at 2/8, or 3/8 and 4/8 for more vertices of a geometry shader
            v3 = m.type(('vector', 'f32', 3))
            coordinate = m.emit(81, f32, m.emit(61, v3, m.builtin(INPUT, v3, 13)), 0)
            zero = m.emit(109, u32, coordinate)
            number = m.emit(109, u32, m.emit(133, f32, coordinate, m.constant('f32', 8.0)))
            at = rotate(m, number, corners.read + 2 * corners.control_points - 2, corners.control_points)
        for n, v in enumerate(varyings):
            type_id = m.type(v.type, n if v.is_block else None)
            if stage == VERTEX:
                for number, (path, kind) in enumerate(visit_components(v.type)):
                    value = m.emit(133, f32, one, m.constant('f32', 10 * n + number + 1.0))
                    value = m.emit(129, f32, value, spread)
                    target = point(outs[n], OUTPUT, m.number(kind), *path) if path else outs[n]
                    m.do(62, target, convert(m, value, kind))
            elif stage == EVALUATION:
                vertex = [at] if v.writer is None else []
                if patches.random() < .5:
                    for path, kind in visit_components(v.type):
                        place = point_at_run_time(m, ins[n], INPUT, v.type, path, zero, *vertex)
                        target = point(outs[n], OUTPUT, m.number(kind), *path) if path else outs[n]
                        m.do(62, target, m.emit(61, m.number(kind), place))
                else:
                    place = m.emit(65, m.declare(32, INPUT, type_id), ins[n], at) if vertex else ins[n]
                    m.do(62, outs[n], m.emit(61, type_id, place))
        if stage == CONTROL:
            invocation = m.emit(61, u32, m.builtin(INPUT, u32, 8))
            vertex = rotate(m, invocation, corners.shift, 3)
            zero = m.emit(130, u32, m.emit(61, u32, m.builtin(INPUT, u32, 14)), m.constant('u32', 3))
            for n, v in enumerate(varyings):
                type_id = m.type(v.type, n if v.is_block else None)
                source = m.emit(65, m.declare(32, INPUT, type_id), ins[n], vertex)
                if v.writer is not None:
                    then, behind = m.new_id(), m.new_id()
                    is_writer = m.emit(170, m.declare(20), invocation, m.constant('u32', v.writer))
                    m.do(247, behind, 0)
                    m.do(250, is_writer, then, behind)
                    m.do(248, then)
                    write_patch(m, patches, v, source, outs[n], type_id, zero)
                    m.do(249, behind)
                    m.do(248, behind)
                    continue
                target = m.emit(65, m.declare(32, OUTPUT, type_id), outs[n], invocation)
                m.do(62, target, m.emit(61, type_id, source))
            for builtin, count in ((11, 4), (12, 2)):
                levels = m.builtin(OUTPUT, m.declare(28, f32, m.constant('u32', count)), builtin)
                m.decorate(levels, 15)
                for i in range(count):
                    m.do(62, point(levels, OUTPUT, f32, i), one)
            m.modes.append((26, control_points))
        if stage == EVALUATION and seed % 2:  # the control shader's levels are all 1
            levels = m.builtin(INPUT, m.declare(28, f32, m.constant('u32', 2)), 12)
            m.decorate(levels, 15)
            one = m.emit(61, f32, point(levels, INPUT, f32, 1))
        write_vertex = prepare_vertex(m, builtins, one, chain[position + 1], vertices, control_points) if stage != FRAGMENT else None
        if stage == CONTROL:
            write_vertex(invocation, invocation)
        if stage in (VERTEX, EVALUATION):
            write_vertex(at if stage == EVALUATION else None)
        if stage == EVALUATION:
            m.modes += [(22,), (1,), (4,)]
        if stage == GEOMETRY:
            for i in range(3):
                for n, v in enumerate(varyings):
                    type_id = m.type(v.type, n if v.is_block else None)
                    m.do(62, outs[n], m.emit(61, type_id, point(ins[n], INPUT, type_id, (i + corners.turn) % 3)))
                write_vertex(m.constant('u32', i))
                m.do(218)
                if are_called:
                    end()
                    begin()
            m.do(219)
            m.modes += [(22,), (29,), (26, 3), (0, 1)]
        if stage == FRAGMENT:
            colour = m.variable(OUTPUT, f32, 'colour')
            m.decorate(colour, 30, 0)
            m.names += encode(5, colour, *encode_text('colour'))
            wrong, boolean = m.constant('f32', 0.0), m.declare(20)
            for n, v in enumerate(varyings):
                if n not in ins:
                    continue
                is_placed = v.interpolation != 14 and r.random() < .3
                for number, (path, kind) in enumerate(visit_components(v.type)):
                    place = point(ins[n], INPUT, m.number(kind), *path) if path else ins[n]
                    if kind == 'f32' and is_placed:
                        m.instructions = m.instructions or m.new_id()
                        value = m.emit(12, f32, m.instructions, 78, place, m.declare(46, result=m.type(('vector', 'f32', 2))))
                    else:
                        value = m.emit(61, m.number(kind), place)
                    expected = 10 * n + number + 1 + corners.get_value(v)
                    if kind in ('f32', 'f16'):
                        value = value if kind == 'f32' else m.emit(115, f32, value)
                        difference = m.emit(131, f32, value, m.constant('f32', float(expected)))
                        near = m.emit(184, boolean, m.emit(133, f32, difference, difference), m.constant('f32', .01))
                    else:
                        near = m.emit(170, boolean, value,
                                      m.constant(kind, expected * (2**33 + 1) if kind[1:] == '64' else expected))
                    wrong = m.emit(169, f32, near, wrong, m.constant('f32', 100.0 * n + number + 1))
            for number, (value, expected) in enumerate(read_builtins(m, builtins)):
                same = m.emit(180, boolean, value, m.constant('f32', expected))
                wrong = m.emit(169, f32, same, wrong, m.constant('f32', 9000.0 + number))
            m.do(62, colour, wrong)
            m.modes.append((7,))
        end()
        if are_called:  # a `main` without anything else
            begin()
            for function in functions[:-1]:
                m.emit(57, void, function)
            end()
        files[ENDINGS[stage]] = m.get_bytes(functions[-1])
    return files, corners.emitted


def write_program(seed):
    modules, emitted = write(seed)
    files = {f'v{seed}.{ending}.spv': data for ending, data in modules.items()}
    lengths = ''.join(f'// constant {n} i32 {n}\n' for n in (1, 2, 3))
    return [{**files, f'v{seed}.vert.spv.test': f'{lengths}// emits {emitted} {emitted} {emitted}\n'
                                        '// input v_loc0 f32 1 1 1 1 | 1 1 1 1 | 1 1 1 1\n',
             f'v{seed}.frag.spv.test': '// result colour f32 0 | 0 | 0\n'}]


def main(tool, first, count, *options):
    return seeds.run_programs(write_program, tool, first, count, seeds.list_options(options))


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
