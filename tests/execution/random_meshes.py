#!/usr/bin/env python3
"""Writes random mesh programs, with and without a task shader, and runs them.

  random_meshes.py ZGPU_EXEC FIRST_SEED COUNT [--libraries | --separate] [OPTION=VALUE ...]

Vertices and primitives have outputs of all types, written whole, in parts or by variable indices. Each component has a
number of its own, which grows with the vertex or primitive, the work-group, the view and the payload. Fragments show
some of them. Some outputs have initial values, which half of the vertices or primitives keep. Each third program asks for
robust access: what it doesn't write, also of the payload, must be 0. Programs that go wrong stay in /tmp/failed-programs.

  ctest random_meshes: ZGPU_EXEC 1 16
  ctest mesh_libraries: ZGPU_EXEC 1 8 --libraries
  ctest mesh_modules: ZGPU_EXEC 40 8 --libraries=modules
  ctest separate_meshes: ZGPU_EXEC 1 12 --separate
"""
import random
import struct
import sys

from random_spirv import encode, encode_text
from random_varyings import FRAGMENT, INPUT, KINDS, OUTPUT, Module, Varying, random_type, visit_components
from seeds import list_options, run_programs

TASK, MESH, PAYLOAD = 5364, 5365, 5402
FLAT, CENTROID, PER_PRIMITIVE, PER_VERTEX = 14, 16, 5271, 5285
MOST_SHOWN = 32  # components of eight colours
U32, F32, I32 = (('vector', kind, 1) for kind in ('u32', 'f32', 'i32'))
# What the hardware knows of vertices and primitives: the number in SPIR-V, and what the first component is numbered.
BUILTINS = {'place': (0, 0), 'clip': (3, 40), 'cull': (4, 50), 'primitive': (7, 60), 'layer': (9, 0), 'viewport': (10, 0),
            'view': (4440, 0), 'corner': (5286, 0), 'spot': (16, 0), 'is_culled': (5299, 0), 'rate': (4432, 0)}
# What the hardware mixes a fragment's value of: see ShaderTest.h. The middle of what is covered lies further inside.
WEIGHTS = (.625, .25, .125), (.25, .5, .25)


class Stage(Module):
    """A module with loops, and values that grow with their number."""

    def get_bytes(self, main, capabilities=(), extensions=()):
        words = [0x07230203, 0x10400, 0, self.next_id, 0]
        for c in (1, 9, 11, 22, 4436, *capabilities):
            words += encode(17, c)
        for name in extensions:
            words += encode(10, *encode_text(name))
        if self.instructions:
            words += encode(11, self.instructions, *encode_text('GLSL.std.450'))
        words += [*encode(14, 0, 1), *encode(15, self.stage, main, *encode_text('main'), *self.interface)]
        for mode in self.modes:
            words += encode(16, main, *mode)
        words += self.names + self.decorations + self.globals + self.body
        return b''.join(w.to_bytes(4, 'little') for w in words)

    def length(self, n, is_specialized):
        """Whole arrays are built here, which takes the right number from the start."""
        return self.declare(50, n, result=self.number('u32')) if is_specialized else self.constant('u32', n)

    def begin(self):
        void, main = self.declare(19), self.new_id()
        self.body += encode(54, void, main, 0, self.declare(33, void))
        self.label(self.new_id())
        return main

    def label(self, block):
        self.block = block
        self.do(248, block)

    def calculate(self, opcode, a, b):
        a, b = (x if isinstance(x, Id) else Id(self.constant('u32', x)) for x in (a, b))
        return Id(self.emit(opcode, self.number('u32'), a, b))

    def loop(self, first, end, step, body):
        """body(i) for each i."""
        header, inside, after, over, i = (self.new_id() for _ in range(5))
        following, before = self.new_id(), self.block
        self.do(249, header)
        self.label(header)
        self.body += encode(245, self.number('u32'), i, first, before, following, after)
        is_inside = self.emit(176, self.declare(20), i, end)
        self.do(246, over, after, 0)
        self.do(250, is_inside, inside, over)
        self.label(inside)
        body(Id(i))
        self.do(249, after)
        self.label(after)
        self.body += encode(128, self.number('u32'), following, i, step)
        self.do(249, header)
        self.label(over)

    def point(self, variable, storage, t, *path):
        path = [p if isinstance(p, Id) else self.constant('u32', p) for p in path]
        return self.emit(65, self.declare(32, storage, t), variable, *path) if path else variable

    def value(self, kind, base, number):
        """What the component with this number has."""
        bits = KINDS[kind]
        sum = self.calculate(128, base, self.calculate(132, number, 3))
        if bits == 16:
            sum = self.calculate(199, sum, 127)
        if kind[0] == 'f':
            return self.emit(112, self.number(kind), sum)
        if kind == 'u32':
            return sum
        if bits == 32:
            return self.emit(124, self.number(kind), sum)
        new = self.emit(113, self.number(f'u{bits}'), sum)
        if bits == 64:
            new = self.emit(132, self.number('u64'), new, self.constant('u64', 2**33 + 1))
        return new if kind[0] == 'u' else self.emit(124, self.number(kind), new)

    def to_u32(self, value, kind):
        """What `value` has made a number of."""
        if kind[0] == 'f':
            return self.emit(109, self.number('u32'), value)
        if kind[0] == 'i':
            value = self.emit(124, self.number('u' + kind[1:]), value)
        return value if KINDS[kind] == 32 else self.emit(113, self.number('u32'), value)

    def parts(self, t):
        """The types of what a composite consists of."""
        if t[0] == 'vector':
            return [('vector', t[1], 1)] * t[2]
        if t[0] == 'matrix':
            return [('vector', t[1], t[3])] * t[2]
        return [t[1]] * t[2] if t[0] == 'array' else t[1:]

    def build(self, t, base, number, tag=None):
        if t[0] == 'vector' and t[2] == 1:
            return self.value(t[1], base, number)
        parts = []
        for part in self.parts(t):
            parts.append(self.build(part, base, number, tag))
            number = self.calculate(128, number, count(part))
        return self.emit(80, self.type(t, tag), *parts)

    def build_constant(self, t, base, number, tag=None):
        """The same as `build`, when the base is a number."""
        if t[0] == 'vector' and t[2] == 1:
            value = get_value(t[1], base, number)
            if t[1] == 'f16':
                value, = struct.unpack('<H', struct.pack('<e', value))
            return self.constant(t[1], value * (2**33 + 1) if KINDS[t[1]] == 64 else value)
        parts = []
        for part in self.parts(t):
            parts.append(self.build_constant(part, base, number))
            number += count(part)
        return self.declare(44, *parts, result=self.type(t, tag))

    def write(self, r, variable, t, base, number, path, tag=None):
        """Stores a value whole, or its parts one by one, also in a loop that begins somewhere in the middle."""
        if t[0] == 'vector' and t[2] == 1 or r.random() < .3:
            storage = PAYLOAD if self.stage == TASK else OUTPUT
            self.do(62, self.point(variable, storage, self.type(t, tag), *path), self.build(t, base, number, tag))
        elif t[0] != 'struct' and r.random() < .5:
            part = self.parts(t)[0]
            zero, one, end = (self.constant('u32', n) for n in (0, 1, t[2]))
            begins_anywhere = r.random() < .5

            def write_part(i):
                if begins_anywhere:
                    i = self.calculate(137, self.calculate(128, i, base), t[2])
                self.write(r, variable, part, base, self.calculate(128, number, self.calculate(132, i, count(part))),
                           (*path, i), tag)

            self.loop(zero, end, one, write_part)
        else:
            for n, part in enumerate(self.parts(t)):
                self.write(r, variable, part, base, number, (*path, n), tag)
                number = self.calculate(128, number, count(part))


class Id(int):
    """Tells results of instructions from numbers."""


def count(t):
    return len(list(visit_components(t)))


def get_value(kind, base, number):
    value = base + 3 * number
    return value & 127 if KINDS[kind] == 16 else value


class Output(Varying):
    def __init__(self, r, location):
        super().__init__(r, location)
        self.of_primitive = r.random() < .3
        self.at_corners = not self.of_primitive and not self.is_block and r.random() < .2
        if self.of_primitive or self.at_corners:
            self.interpolation = None
        if self.blocks:
            self.type, self.blocks = self.type[1], 0
        is_mixed = not self.of_primitive and not self.at_corners and self.interpolation not in (FLAT, CENTROID)
        self.is_placed = is_mixed and r.random() < .2  # the fragment shader says where in the pixel
        self.initial = r.choice(['null', 'same', 'own']) if r.random() < .15 else None
        self.stays_empty = False  # as 'null', but only because the shader isn't trusted

    def get_initial_base(self, index):
        return {'same': 3, 'own': index * 5 + 1}[self.initial]


class Plan:
    """What a program has and does."""

    def __init__(self, seed):
        r = self.random = random.Random(seed)
        self.size = r.choice([1, 3, 32, 64, 65, 128])
        self.corners = r.choice([3, 3, 3, 2, 1])
        self.vertices = r.choice([3, 4, 30, 64, 130])
        self.primitives = r.choice([1, 2, 33, 70, 126])
        self.groups = r.choice([(1, 1, 1), (2, 1, 1), (3, 2, 1), (1, 1, 2)])
        self.has_task, self.culls, self.has_layers = r.random() < .4, r.random() < .4, r.random() < .4
        self.views, self.changes_mind = r.choice([1, 1, 2, 3]), r.random() < .3
        self.has_fragments, self.omits_some = r.random() < .9, r.random() < .3
        self.shares_count, self.has_function = r.random() < .2, r.random() < .2
        self.has_rates, self.skips_tasks, self.leaves_early = r.random() < .2, r.random() < .3, r.random() < .2
        self.outputs, location = [], 0
        for _ in range(r.randint(1, 6)):
            o = Output(r, location + r.choice([0, 0, 0, 3]))
            if o.location + o.size > 14:
                continue
            self.outputs.append(o)
            location = o.location + o.size
            # Small ones can share a location.
            t = o.type
            if t[0] == 'vector' and KINDS[t[1]] == 32 and t[2] < 4 and r.random() < .3:
                other = Output(r, o.location)
                other.type, other.is_block, other.size, other.component = ('vector', t[1], r.randint(1, 4 - t[2])), False, 1, t[2]
                other.interpolation, other.of_primitive, other.at_corners = o.interpolation, o.of_primitive, o.at_corners
                other.is_placed = o.is_placed
                self.outputs.append(other)
        self.is_robust = seed % 3 == 0
        for o in self.outputs:
            if self.is_robust and not o.initial and random.Random(f'{seed} {o.location}').random() < .3:
                o.initial, o.stays_empty = 'null', True
        self.writes_payload = not self.is_robust or seed % 2 > 0
        self.distances = dict(zip(('clip', 'cull'), r.choice([(0, 0), (0, 0), (1, 0), (0, 2), (3, 4), (4, 4), (6, 0), (8, 0)])))
        self.numbers_primitives, self.has_blocks = r.random() < .3, r.random() < .4
        known = [(name, i) for name, count in self.distances.items() for i in range(count)]
        known += [('primitive', 0)] * self.numbers_primitives + [('layer', 0), ('viewport', 0), ('view', 0)]
        known += [('corner', i) for i in range(3)] + [('spot', i) for i in range(2 * (self.corners == 1))]
        self.shown_builtins = r.sample(known, r.randint(0, min(len(known), 4)))
        components = [(n, number, path, kind) for n, o in enumerate(self.outputs) if o.is_read
                      for number, (path, kind) in enumerate(visit_components(o.type))]
        most = MOST_SHOWN - len(self.shown_builtins)
        self.shown = [(*c, r.randrange(3)) for c in r.sample(components, min(len(components), most))]
        self.payload = 'struct', U32, ('array', U32, 3, False), random_type(r)
        self.read_payload = r.sample(list(enumerate(visit_components(self.payload))), 3)

    def get_base(self, index, group, payload, view):
        return index * 5 + group[0] * 7 + group[1] * 11 + group[2] * 13 + payload + view * 17

    def count_primitives(self, group):
        """Some work-groups leave the last primitive out, or make nothing."""
        if self.leaves_early and group[0] == 1:
            return 0
        return self.primitives - (self.omits_some and group[0] & 1)

    def get_output(self, n, number, kind, index, base):
        """What a vertex or primitive has of an output."""
        initial = self.outputs[n].initial
        if initial and index % 2:
            if initial == 'null':
                return 0
            base = self.outputs[n].get_initial_base(index)
        return get_value(kind, base, n + number)

    def get_payload(self, x):
        return sum(get_value(kind, x, number) for number, (_, kind) in self.read_payload) if self.writes_payload else 0


def write_task(p):
    m = Stage(TASK)
    u32, u32x3 = m.number('u32'), m.type(('vector', 'u32', 3))
    main = m.begin()
    payload = m.variable(PAYLOAD, m.type(p.payload), 'payload')
    group = m.emit(61, u32x3, m.builtin(INPUT, u32x3, 26))
    x = Id(m.emit(81, u32, group, 0))
    if p.writes_payload:
        m.write(p.random, payload, p.payload, x, Id(m.constant('u32', 0)), ())
    count = m.calculate(128, x, 1)
    if p.skips_tasks:
        count = m.calculate(132, count, m.calculate(199, count, 1))
    if p.skips_tasks and p.random.random() < .5:
        starts, ends = m.new_id(), m.new_id()
        is_empty = m.emit(170, m.declare(20), count, m.constant('u32', 0))
        m.do(247, starts, 0)
        m.do(250, is_empty, ends, starts)
        m.label(ends)
        m.do(253)
        m.label(starts)
    m.do(5294, count, m.constant('u32', 2), m.constant('u32', 1), payload)
    m.do(56)
    m.modes.append((17, 1, 1, 1))
    return m.get_bytes(main, [5283], ['SPV_EXT_mesh_shader'])


def write_mesh(p):
    m, r = Stage(MESH), p.random
    u32, u32x3, f32 = m.number('u32'), m.type(('vector', 'u32', 3)), m.number('f32')
    main = m.begin()
    invocation = m.emit(61, u32, m.builtin(INPUT, u32, 29))
    group = m.emit(61, u32x3, m.builtin(INPUT, u32x3, 26))
    base = Id(m.constant('u32', 0))
    for n, factor in enumerate((7, 11, 13)):
        base = m.calculate(128, base, m.calculate(132, Id(m.emit(81, u32, group, n)), factor))
    if p.has_task:
        payload = m.variable(PAYLOAD, m.type(p.payload), 'payload')
        for _, (path, kind) in p.read_payload:
            part = m.emit(61, m.number(kind), m.point(payload, PAYLOAD, m.number(kind), *path))
            base = m.calculate(128, base, Id(m.to_u32(part, kind)))
    if p.views > 1:
        base = m.calculate(128, base, m.calculate(132, Id(m.emit(61, u32, m.builtin(INPUT, u32, 4440))), 17))

    def variable(t, length, *decorations, tag=None, initial=()):
        new = m.variable(OUTPUT, m.declare(28, t, m.constant('u32', length)), tag or decorations, *initial)
        for d in decorations:
            m.decorate(new, *d)
        return new

    outs = []
    for n, o in enumerate(p.outputs):
        t = m.type(o.type, n if o.is_block else None)
        if o.is_block:
            m.decorate(t, 2)
        extra = [(PER_PRIMITIVE,)] if o.of_primitive else []
        extra += [(31, o.component)] if o.component else []
        length, initial = p.primitives if o.of_primitive else p.vertices, []
        if o.initial and not o.stays_empty:
            all = m.declare(28, t, m.constant('u32', length))
            parts = [m.build_constant(o.type, o.get_initial_base(i), n, n if o.is_block else None)
                     for i in range(length if o.initial != 'null' else 0)]
            initial = [m.declare(44, *parts, result=all) if parts else m.declare(46, result=all)]
        outs.append(variable(t, length, (30, o.location), *extra, tag=n, initial=initial))

    step = m.constant('u32', p.size)
    if p.leaves_early:
        leaves = m.emit(170, m.declare(20), Id(m.emit(81, u32, group, 0)), m.constant('u32', 1))
        left, after = m.new_id(), m.new_id()
        m.do(247, after, 0)
        m.do(250, leaves, left, after)
        m.label(left)
        m.do(253)
        m.label(after)
    num_primitives = m.constant('u32', p.primitives)
    if p.omits_some:
        num_primitives = m.calculate(130, p.primitives, m.calculate(199, Id(m.emit(81, u32, group, 0)), 1))
    if p.shares_count:  # the first invocation tells the others
        boolean, shared = m.declare(20), m.variable(4, u32, 'shared')
        is_first = m.emit(170, boolean, invocation, m.constant('u32', 0))
        told, after = m.new_id(), m.new_id()
        m.do(247, after, 0)
        m.do(250, is_first, told, after)
        m.label(told)
        m.do(62, shared, num_primitives)
        m.do(249, after)
        m.label(after)
        m.do(224, m.constant('u32', 2), m.constant('u32', 2), m.constant('u32', 0x108))
        num_primitives = m.emit(61, u32, shared)
    m.do(5295, m.constant('u32', p.vertices), num_primitives)
    places = {}

    def add_builtins(length, types, *decorations):
        """As variables of their own, or as members of a block."""
        if p.has_blocks:
            block = m.declare(30, *types.values(), tag='block')
            m.decorate(block, 2)
            for member, name in enumerate(types):
                for d in ((11, BUILTINS[name][0]), *decorations):
                    m.decorate_member(block, member, *d)
            new = variable(block, length, tag=tuple(types))
        for member, (name, t) in enumerate(types.items()):
            places[name] = (new, member) if p.has_blocks else (variable(t, length, (11, BUILTINS[name][0]), *decorations),)

    def write_builtin(name, index, t, own):
        variable, *path = places[name]
        m.write(r, variable, t, own, Id(m.constant('u32', BUILTINS[name][1])), (index, *path))

    vertex_types = {'place': ('vector', 'f32', 4)}
    vertex_types.update({name: ('array', F32, count, False) for name, count in p.distances.items() if count})
    add_builtins(p.vertices, {name: m.type(t) for name, t in vertex_types.items()})

    def write_outputs(of_primitive, index, own):
        for n, o in enumerate(p.outputs):
            if o.of_primitive == of_primitive and not o.initial:
                m.write(r, outs[n], o.type, own, Id(m.constant('u32', n)), (index,), n if o.is_block else None)
        if not any(o.of_primitive == of_primitive and o.initial for o in p.outputs):
            return
        written, after = m.new_id(), m.new_id()
        is_even = m.emit(170, boolean, m.calculate(137, index, 2), m.constant('u32', 0))
        m.do(247, after, 0)
        m.do(250, is_even, written, after)
        m.label(written)
        for n, o in enumerate(p.outputs):
            if o.of_primitive == of_primitive and o.initial:
                m.write(r, outs[n], o.type, own, Id(m.constant('u32', n)), (index,), n if o.is_block else None)
        m.do(249, after)
        m.label(after)

    def write_vertex(v):
        own = m.calculate(128, base, m.calculate(132, v, 5))
        for name, t in vertex_types.items():
            write_builtin(name, v, t, own)
        write_outputs(False, v, own)

    def write_primitive(i):
        own = m.calculate(128, base, m.calculate(132, i, 5))
        corners = [m.calculate(137, m.calculate(128, i, n), p.vertices) for n in range(p.corners)]
        t = m.type(('vector', 'u32', p.corners))
        if p.corners > 1 and r.random() < .3:
            for n, corner in enumerate(corners):
                m.do(62, m.point(indices, OUTPUT, u32, i, n), corner)
        else:
            m.do(62, m.point(indices, OUTPUT, t, i), m.emit(80, t, *corners) if p.corners > 1 else corners[0])
        write_outputs(True, i, own)
        def store(name, t, value):
            variable, *path = places[name]
            m.do(62, m.point(variable, OUTPUT, t, i, *path), value)

        if p.changes_mind:
            for name, known in [('is_culled', p.culls), ('layer', p.has_layers), ('viewport', p.has_layers)]:
                if known:
                    store(name, types[name], m.declare(41, result=boolean) if name == 'is_culled' else m.constant('i32', 7))
        if p.culls:
            store('is_culled', boolean, m.emit(170, boolean, m.calculate(137, i, 3), m.constant('u32', 1)))
        if p.has_layers:
            store('layer', i32, m.emit(124, i32, m.calculate(137, i, 5)))
            store('viewport', i32, m.emit(124, i32, m.calculate(137, i, 3)))
        if p.numbers_primitives:
            write_builtin('primitive', i, I32, own)
        if p.has_rates:
            store('rate', i32, m.emit(124, i32, m.calculate(199, i, 5)))

    i32, boolean = m.number('i32'), m.declare(20)
    indices = variable(m.type(('vector', 'u32', p.corners)), p.primitives, (11, 5293 + p.corners))
    types = {'is_culled': boolean} if p.culls else {}
    types.update({'layer': i32, 'viewport': i32} if p.has_layers else {})
    types.update({'primitive': i32} if p.numbers_primitives else {})
    types.update({'rate': i32} if p.has_rates else {})
    if types:
        add_builtins(p.primitives, types, (PER_PRIMITIVE,))
    m.loop(invocation, m.constant('u32', p.vertices), step, write_vertex)
    m.loop(invocation, num_primitives, step, write_primitive)
    m.do(253)
    m.do(56)
    if p.has_function:
        function, main = main, m.begin()
        m.emit(57, m.declare(19), function)
        m.do(253)
        m.do(56)
    m.modes += [(17, p.size, 1, 1), (26, p.vertices), (5270, p.primitives), ({1: 27, 2: 5269, 3: 5298}[p.corners],)]
    return m.get_bytes(main, [32, 33, 5283, *([4439] if p.views > 1 else []), *([4422] if p.has_rates else [])],
                       ['SPV_EXT_mesh_shader', 'SPV_KHR_fragment_shading_rate'])


def write_fragment(p):
    m = Stage(FRAGMENT)
    f32, v4, u32 = m.number('f32'), m.type(('vector', 'f32', 4)), m.number('u32')
    main = m.begin()
    ins = {}
    for n, o in enumerate(p.outputs):
        if not o.is_read:
            continue
        t = m.type(o.type, n if o.is_block else None)
        if o.is_block:
            m.decorate(t, 2)
        ins[n] = m.variable(INPUT, m.declare(28, t, m.constant('u32', 3)) if o.at_corners else t, n)
        m.decorate(ins[n], 30, o.location)
        if o.component:
            m.decorate(ins[n], 31, o.component)
        for decoration in ([PER_PRIMITIVE, FLAT] if o.of_primitive else [PER_VERTEX] if o.at_corners else
                           [o.interpolation] if o.interpolation else []):
            m.decorate(ins[n], decoration)
    values = []
    for n, number, path, kind, corner in p.shown:
        path = (corner, *path) if p.outputs[n].at_corners else path
        place = m.point(ins[n], INPUT, m.number(kind), *path)
        if p.outputs[n].is_placed and kind == 'f32':
            m.instructions = m.instructions or m.new_id()
            value = m.emit(12, f32, m.instructions, 78, place, m.declare(46, result=m.type(('vector', 'f32', 2))))
        else:
            value = m.emit(61, m.number(kind), place)
        bits = KINDS[kind]
        if bits == 64:
            low, high = (m.emit(113, u32, m.emit(124, m.number('u64'), x) if kind[0] == 'i' else x) for x in (
                value, m.emit(194, m.number(kind), value, m.constant('u32', 33))))
            same = m.emit(170, m.declare(20), low, high)
            value = m.emit(169, f32, same, m.emit(112, f32, low), m.constant('f32', -1.0))
        elif kind != 'f32':
            value = m.emit({'f': 115, 'i': 111, 'u': 112}[kind[0]], f32, value)
        values.append(value)
    for name, i in p.shown_builtins:
        t = m.number('i32')
        if name in p.distances:
            t = m.declare(28, f32, m.constant('u32', p.distances[name]))
        elif name in ('corner', 'spot'):
            t = m.type(('vector', 'f32', 3 if name == 'corner' else 2))
        variable = m.builtin(INPUT, t, BUILTINS[name][0])
        if name in p.distances or name in ('corner', 'spot'):
            values.append(m.emit(61, f32, m.point(variable, INPUT, f32, i)))
            continue
        for decoration in [FLAT] + [PER_PRIMITIVE] * (name != 'view' and p.has_blocks):
            m.decorate(variable, decoration)
        values.append(m.emit(111, f32, m.emit(61, t, variable)))
    values += [m.constant('f32', 0.0)] * (-len(values) % 4 or 4 * (not values))
    for i in range(0, len(values), 4):
        colour = m.variable(OUTPUT, v4, ('colour', i))
        m.decorate(colour, 30, i // 4)
        m.names += encode(5, colour, *encode_text(f'colour{i // 4}'))
        m.do(62, colour, m.emit(80, v4, *values[i:i + 4]))
    m.modes.append((7,))
    m.do(253)
    m.do(56)
    return m.get_bytes(main, [2, 32, 33, 52, 4439, 5283, 5284],
                       ['SPV_EXT_mesh_shader', 'SPV_KHR_fragment_shader_barycentric'])


def write_test(p):
    """Returns the lines of the test."""
    colours = [[] for _ in range(max(1, (len(p.shown) + len(p.shown_builtins) + 3) // 4))]
    places, layers, viewports = [], [], []
    dispatches = [(p.groups, 0)]
    if p.has_task:
        dispatches = [((x + 1 if x % 2 == 0 or not p.skips_tasks else 0, 2, 1), p.get_payload(x)) for _ in range(p.groups[1] * p.groups[2]) for x in range(p.groups[0])]
    groups = [((x, y, z), payload) for size, payload in dispatches
              for z in range(size[2]) for y in range(size[1]) for x in range(size[0])]
    for view in range(p.views):
        for group, payload in groups:
            for i in range(p.count_primitives(group)):
                if p.culls and i % 3 == 1:
                    continue
                corners = [(i + min(n, p.corners - 1)) % p.vertices for n in range(3)]
                bases = [p.get_base(v, group, payload, view) for v in corners]
                own = p.get_base(i, group, payload, view)
                layers.append(i % 5 if p.has_layers else 0)
                viewports.append(i % 3 if p.has_layers else 0)
                places += [b + 3 * c for b in bases for c in range(4)]

                def mix(weights, values):
                    return sum(w * v for w, v in zip(weights, values))

                row = []
                for n, number, path, kind, corner in p.shown:
                    o = p.outputs[n]
                    values = [p.get_output(n, number, kind, v, b) for v, b in zip(corners, bases)]
                    if o.of_primitive:
                        row.append(p.get_output(n, number, kind, i, own))
                    elif o.interpolation == FLAT:
                        row.append(values[0])
                    elif o.at_corners:
                        row.append(values[corner])
                    else:
                        row.append(mix(WEIGHTS[o.interpolation == CENTROID], values))
                known = {'layer': layers[-1], 'viewport': viewports[-1], 'view': view, 'spot': .5}
                for name, n in p.shown_builtins:
                    number = BUILTINS[name][1] + n
                    row.append(mix(WEIGHTS[0], [b + 3 * number for b in bases]) if name in p.distances else
                               WEIGHTS[0][n] if name == 'corner' else known.get(name, own + 3 * number))
                row += [0] * (4 * len(colours) - len(row))
                for c, values in enumerate(colours):
                    values += row[4 * c:4 * c + 4]
    lines = ['groups %d %d %d' % p.groups, 'result gl_Position f32 ' + ' '.join(map(str, places)),
             'result gl_Layer i32 ' + ' '.join(map(str, layers)),
             'result gl_ViewportIndex i32 ' + ' '.join(map(str, viewports))]
    if p.has_fragments:
        lines += [f'result colour{n} f32 ' + ' '.join(map(str, values)) for n, values in enumerate(colours)]
    return ''.join(f'// {line}\n' for line in lines).encode()


def write(seed):
    p = Plan(seed)
    files = {'task.spv': write_task(p)} if p.has_task else {}
    files['mesh.spv'] = write_mesh(p)
    if p.has_fragments:
        files['frag.spv'] = write_fragment(p)
    files[f'{list(files)[-1]}.test'] = write_test(p)
    yield {f'm{seed}.{name}': data for name, data in files.items()}


def list_view_options(views):
    return [f'NumViews={views}', f'GLViewMask={2 ** views - 1 if views > 1 else 0}']


def main(tool, first, count, *options):
    words = [o for o in options if o.startswith('--')]
    settings = [o for o in options if o not in words]
    if words:  # a fragment shader that comes alone can't know that a mesh shader gives it the view's number
        settings.append('EnableHWStereoRendering=1')

    def get_options(seed):
        plan = Plan(seed)
        return [*words, *list_options([*settings, *list_view_options(plan.views), f'EnableRobustBufferAccess={int(plan.is_robust)}'])]
    return run_programs(write, tool, first, count, get_options)


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
