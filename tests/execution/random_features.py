#!/usr/bin/env python3
"""Writes random GLSL programs in which features meet, and runs them: what random_fragments.py has, in each stage, with
textures, images, blocks and their arrays, shared and global variables. Whatever holds values can be read, written, copied,
and handed to a function; whatever asks for a number gets it from anywhere.

  random_features.py 17                          prints the program of seed 17
  random_features.py --run 1 200 [PROCESSES]     runs these seeds with $ZGPU_EXEC; prints those that fail
"""
import copy
import os
import struct
import subprocess
import sys
import tempfile

import random_blocks
import random_fragments
import random_shaders
import seeds
from feature_rows import ATOMICS, OPEN_ROWS, OUT_ROWS, READS, ROWS
from random_fragments import Dropped, Ended
from random_modules import CHIPS
from random_shaders import BATCH, CONSTANTS, bound, choose_options, combine, components, name_type, to_int, to_uint

LANES, RESULTS = 4, 16
CHAINS = {'comp': ['comp'], 'frag': ['frag'], 'vert': ['vert', 'frag'], 'geom': ['vert', 'geom', 'frag'],
          'tesc': ['vert', 'tesc', 'tese', 'frag'], 'tese': ['vert', 'tesc', 'tese', 'frag']}
HEADS = {**dict.fromkeys(('vert', 'frag'), ''), 'comp': f'layout(local_size_x = {LANES}) in;\n',
         'tesc': 'layout(vertices = 3) out;\n', 'tese': 'layout(triangles) in;\n',
         'geom': 'layout(triangles) in;\nlayout(triangle_strip, max_vertices = 3) out;\n'}
NUMBERS = {'float': [0.0, 1.0, -2.0, 0.5, -3.5, 16.0, 7.0], 'int': [0, 1, -1, 3, 70000, -123456],
           'uint': [0, 1, 2, 31, 70000, 2**32 - 1]}
TOGETHER = {'frag': 'write_derivative', 'comp': 'write_exchange'}  # statements that all invocations must reach
PREFIXES = {'float': 'vec', 'int': 'ivec', 'uint': 'uvec'}
# The kind of an opaque variable's texels
TEXELS = {name: reads[0][1] for name, reads in READS.items()}
FORMATS = {'float': 'rgba32f', 'int': 'rgba32i', 'uint': 'rgba32ui'}


class Type(random_blocks.Type):
    """The same with types that a caller chooses. Those of TEXELS are scalars."""

    def __init__(self, name, base=None, rows=1, columns=1, element=None, count=0, members=None):
        self.name, self.base, self.rows, self.columns = name, base, rows, columns
        self.element, self.count, self.members = element, count, members

    def is_opaque(self):
        return self.element.is_opaque() if self.element else bool(self.members is None and self.base in TEXELS)

    def holds_opaque(self):
        if self.members is not None:
            return any(t.holds_opaque() for _, t in self.members)
        return self.element.holds_opaque() if self.element else self.base in TEXELS

    def is_same(self, other):
        if self.element or other.element:
            return bool(self.element and other.element) and self.count == other.count and self.element.is_same(other.element)
        return self.name == other.name

    def get_parts(self):
        """(steps, type) of everything in it. A step is a member's name, or the number of elements."""
        yield [], self
        if self.element:
            inner = [(self.count, self.element)]
        elif self.members is not None:
            inner = self.members
        elif self.columns > 1:
            inner = [(self.columns, make_vector('float', self.rows))]
        else:
            inner = [(self.rows, make_vector(self.base, 1))] if self.rows > 1 else []
        for step, t in inner:
            for steps, part in t.get_parts():
                yield [step, *steps], part


def make_vector(base, rows):
    return Type(base if rows == 1 else f'{PREFIXES[base]}{rows}', base, rows)


def make_array(element, count):
    return Type(element.name, element=element, count=count)


def make_value(rng, t):
    """Numbers for all that is in it."""
    if t.element:
        return [make_value(rng, t.element) for _ in range(t.count)]
    if t.members is not None:
        return {name: make_value(rng, m) for name, m in t.members}
    if t.base in TEXELS:
        kind = TEXELS[t.base]
        numbers = [n for n in NUMBERS[kind] if kind == 'float' or 0 <= n < 2**23]
        return [[rng.choice(numbers) for _ in range(4)] for _ in range(2)]
    if t.columns > 1:
        return [[rng.choice(NUMBERS['float']) for _ in range(t.rows)] for _ in range(t.columns)]
    value = [rng.choice(NUMBERS[t.base]) for _ in range(t.rows)]
    return value if t.rows > 1 else value[0]


def to_word(base, value):
    return struct.unpack('<I', struct.pack('<f', value))[0] if base == 'float' else to_uint(value)


def find(value, path):
    for step in path:
        value = value[step]
    return value


class Returned(Exception):
    """A function has ended, with this value."""


class Place:
    """Something with a type. Its value is looked up by `get` in the variables of the invocation."""

    def __init__(self, type_, get, is_written=False, is_uniform=False, is_fixed=False, name=None):
        self.is_fixed = is_fixed
        self.type, self.get, self.is_written, self.is_uniform, self.name = type_, get, is_written, is_uniform, name
        self.parts = list(type_.get_parts())
        self.vectors = {}  # by kind and size
        for steps, t in self.parts:
            if is_vector(t):
                self.vectors.setdefault((t.base, t.rows), []).append((steps, t))


class Program(random_fragments.Fragment):
    def __init__(self, seed):
        super().__init__(seed)
        self.stage = self.random.choice(['comp', 'comp', 'frag', 'frag', 'vert', 'geom', 'tesc', 'tese'])
        self.places, self.tests, self.globals = {}, [], ''
        self.shapes = []  # structures for places
        self.worlds, self.lane = [{} for _ in range(LANES)], 0
        self.is_pure = False  # a function that is called in an expression changes nothing but its own variables
        self.bindings = 2
        self.nesting = 0  # of indices in indices
        self.guards = None  # what must hold for the indices of an access, if they may lie outside
        self.pictures = {}  # images with a texel for each invocation: their kinds
        self.textures = 16  # that the stage can still have
        self.free = 8  # slots that a stage has by itself for buffers and images
        self.common, self.sums = '', {}  # what other stages read, too: declarations; an expression and its value for each

    # Places

    def choose_shape(self, depth, has_samplers=False):
        choice = self.random.random()
        if depth and choice < .3:
            return make_array(self.choose_shape(depth - 1, has_samplers), self.random.randint(1, 4))
        if depth and choice < .6:
            if self.shapes and self.chance(.4):
                old = self.random.choice(self.shapes)
                if has_samplers or not old.holds_opaque():
                    return old
            members = [(f'm{i}', self.choose_shape(depth - 1, has_samplers)) for i in range(self.random.randint(1, 3))]
            new = Type(f'T{len(self.shapes)}', members=members)
            self.shapes.append(new)
            return new
        if has_samplers and choice > .7:
            name = self.random.choice([name for name in TEXELS if 'sampler' in name])
            return Type(name, name)
        if choice < .7:
            columns, rows = self.random.randint(2, 4), self.random.randint(2, 4)
            return Type(f'mat{columns}x{rows}', 'float', rows, columns)
        return make_vector(self.random.choice(['float', 'int', 'uint']), self.random.randint(1, 4))

    def add_world(self, name, t, value, **marks):
        for world in self.worlds:
            world[name] = copy.deepcopy(value)
        self.places[name] = Place(t, lambda env: self.worlds[self.lane][name], name=name, **marks)

    def list_uniforms(self, t, value, name):
        """(name, type, value) of what has a name of its own for the driver."""
        if t.members is not None:
            for member, inner in t.members:
                yield from self.list_uniforms(inner, value[member], f'{name}.{member}')
        elif t.element and (t.element.element or t.element.members is not None):
            for i in range(t.count):
                yield from self.list_uniforms(t.element, value[i], f'{name}[{i}]')
        else:
            yield name, t, value

    def write_texels(self, name, t, value):
        size = '1x1' if 'Array' in t.base else '2x1'
        texels = ' | '.join(' '.join(repr(v if isinstance(v, float) else struct.unpack('<f', struct.pack('<I', v))[0])
                                     for v in texel) for texel in value)
        self.tests.append(f'{"image" if "image" in t.base else "texture"} {name} {size} {texels}')

    def add_uniform(self):
        t, name = self.choose_shape(2, True), self.new_name()
        while any(part.element and part.element.element and not part.holds_opaque() for _, part in t.get_parts()):
            t = self.choose_shape(2, True)
        value = make_value(self.random, t)
        opaque, is_alone = 0, t.is_opaque()
        for path, leaf, v in self.list_uniforms(t, value, name):
            inner = leaf
            while inner.element:
                inner = inner.element
            if inner.base in TEXELS:
                # Those in structures are an array of their own.
                for texels in (v if leaf.element else [v]):
                    whole = name if is_alone else f'{name}$nestedSamplers'
                    self.write_texels(f'{whole}[{opaque}]' if t.element or not is_alone else whole, inner, texels)
                    opaque += 1
            else:
                flat = [v]
                while any(isinstance(x, list) for x in flat):
                    flat = [y for x in flat for y in (x if isinstance(x, list) else [x])]
                self.tests.append(f'uniform {path} i32 {" ".join(str(to_word(inner.base, x)) for x in flat)}')
        if opaque > self.textures:
            self.tests = [test for test in self.tests if f' {name}' not in test]
            return self.add_uniform()
        self.textures -= opaque
        self.globals += f'uniform {t.declare(name)};\n'
        self.add_world(name, t, value, is_uniform=t.holds_opaque())

    def add_image(self):
        name, count = self.new_name(), self.random.choice([1, 1, 2, 3])
        if count > self.free:
            return
        self.free -= count
        kind = self.random.choice([name for name in TEXELS if 'image' in name])
        t = Type(kind, kind)
        value = make_value(self.random, make_array(t, count))
        for i, texels in enumerate(value):
            self.write_texels(name + (f'[{i}]' if count > 1 else ''), t, texels)
        self.globals += (f'layout({FORMATS[TEXELS[kind]]}, binding = {self.bindings}) {kind.replace(" ", " uniform ", 1)} {name}'
                         + (f'[{count}]' if count > 1 else '') + ';\n')
        self.bindings += count
        self.add_world(name, make_array(t, count) if count > 1 else t, value if count > 1 else value[0], is_uniform=True)

    def add_block(self):
        """A uniform block or a buffer, often several of a kind."""
        number, count = self.bindings, self.random.choice([1, 1, 2, 3])
        is_buffer = count <= self.free and self.chance(.5)
        self.free -= is_buffer * count
        self.bindings += 3
        rules = 'std140' if not is_buffer or self.chance(.4) else 'std430'
        row_major = self.chance(.3)
        members = [(f'b{number}m{i}', self.choose_shape(2)) for i in range(self.random.randint(1, 3))]
        block, name = Type(f'B{number}', members=members), f'b{number}'
        values = [make_value(self.random, block) for _ in range(count)]
        for i, value in enumerate(values):
            words = {word: (base, find(value, path)) for path, base, word in block.scalars(rules, row_major, 0, ())}
            words = {word: (base, v if base == 'float' else to_uint(v)) for word, (base, v) in words.items()}
            self.tests.append(f'{"buffer" if is_buffer else "uniform"} B{number}{f"[{i}]" if count > 1 else ""} i32 '
                              + random_blocks.get_words(words, block.layout(rules, row_major)[1]))
        lines = ''.join(f'  {t.declare(n)};\n' for n, t in members)
        has_instance = count > 1 or self.chance(.5)
        self.globals += (f'layout({rules}, {"row" if row_major else "column"}_major, binding = {number}) '
                         f'{"readonly buffer" if is_buffer else "uniform"} B{number} {{\n{lines}}}'
                         + (f' {name}' if has_instance else '') + (f'[{count}]' if count > 1 else '') + ';\n')
        if count > 1:
            self.add_world(name, make_array(block, count), values, is_uniform=True, is_fixed=is_buffer)
        else:
            for n, t in members:
                self.add_world(f'{name}.{n}' if has_instance else n, t, values[0][n])

    def add_common_sums(self):
        """Some of the other stages read the same variables."""
        self.is_pure, self.variables = True, {}
        for stage in CHAINS[self.stage]:
            if stage != self.stage and self.chance(.4):
                text, run = self.write_expression('int', 1, 3)
                self.sums[stage] = text, run({})
        self.is_pure = False
        self.common = self.globals

    def add_inputs(self):
        """What the stage is given besides the numbers of write()."""
        def add(name, t, value, **marks):
            self.places[name] = Place(t, lambda env: value(self.lane), name=name, **marks)
        if self.stage == 'comp':
            add('gl_LocalInvocationIndex', make_vector('uint', 1), lambda lane: lane)
            add('gl_GlobalInvocationID', make_vector('uint', 3), lambda lane: [lane, 0, 0])
            add('gl_NumWorkGroups', make_vector('uint', 3), lambda lane: [1, 1, 1])
        elif self.stage in ('tesc', 'tese', 'geom'):
            corner = Type('gl_PerVertex', members=[('gl_Position', make_vector('float', 4))])
            add('gl_in', make_array(corner, 3), lambda lane: [{'gl_Position': [0.0, 0.0, 0.0, 1.0]}] * 3)
            self.places['gl_in'].parts = [part for part in self.places['gl_in'].parts if is_vector(part[1])]

    def add_memory(self):
        """What an invocation can write: its own element of a buffer or of shared memory, or a global variable. It begins as
        a copy of something else. Other stages may run several times for a row, so their buffers would be shared."""
        sources = [(p, steps, t) for p in self.places.values() for steps, t in p.parts
                   if not t.holds_opaque() and p.type.name[0] != 'B' or steps and not t.holds_opaque()]
        sources = [s for s in sources if not (s[2].members is not None and s[2].name[0] == 'B')]
        if not sources:
            return ''
        source, steps, t = self.random.choice(sources)
        text, path = self.write_way(source, steps)
        kinds = {'comp': ['global', 'buffer', 'shared'], 'frag': ['global', 'buffer']}.get(self.stage, ['global'])
        kind = self.random.choice([k for k in kinds if k != 'buffer' or self.free])
        self.free -= kind == 'buffer'
        name = self.new_name()
        if kind == 'global':
            self.globals += f'{t.declare(name)};\n'
        elif kind == 'shared':
            self.globals += f'shared {make_array(t, LANES).declare(name)};\n'
            name += '[lane]'
        else:
            self.globals += (f'layout(std430, binding = {self.bindings}) {self.choose_memory()}buffer B{self.bindings} '
                             f'{{ {make_array(t, LANES).declare(name)}; }};\n')
            size = make_array(t, LANES).layout('std430', False)[1]
            self.tests.append(f'buffer B{self.bindings} i32 {size} * 0')
            self.bindings += 1
            name += '[lane]'
        self.add_world(name, t, None, is_written=True)
        for lane, world in enumerate(self.worlds):
            self.lane = lane
            world[name] = copy.deepcopy(find(source.get({}), path({})))
        return f'{name} = {text};\n'

    def add_picture(self):
        """An image that invocations write, each its own texel."""
        name, kind = self.new_name(), self.random.choice(['float', 'int', 'uint'])
        self.pictures[name] = kind
        self.tests.append(f'image {name} {LANES}x1 {4 * LANES} * 0')
        form, letter = {'float': ('r32f', ''), 'int': ('r32i', 'i'), 'uint': ('r32ui', 'u')}[kind]
        self.globals += (f'layout({form}, binding = {self.bindings}) {self.choose_memory()}uniform highp {letter}image2D '
                         f'{name};\n')
        self.bindings += 1
        for world in self.worlds:
            world[name] = 0.0 if kind == 'float' else 0

    def choose_memory(self):
        return self.random.choice(['', '', 'coherent ', 'volatile ', 'restrict '])

    # Ways to the parts of places

    def write_place(self, count, is_uniform, is_fixed=False):
        """An index of an array of so many elements."""
        if self.guards is not None and not is_fixed:
            return self.write_guarded_index(count, is_uniform)
        number = self.random.randrange(count)
        if is_fixed or self.chance(.4):
            return str(number), lambda env: number
        counters = [n for n in self.variables if n in self.fixed]
        if is_uniform and counters and self.chance(.5):
            counter = self.random.choice(counters)
            return f'{counter} % {count}', lambda env: env[counter] % count
        if is_uniform:
            return self.random.choice([f'zero + {number}', f'{number} * one', f'int(uint(zero + {number}) % {count}u)']), (
                lambda env: number)
        index = self.write_inner_index()
        return f'int(uint({index[0]}) % {count}u)', lambda env: to_uint(index[1](env)) % count

    def write_guarded_index(self, count, is_uniform):
        """Any number, with a guard that says whether it is an index."""
        guards, self.guards = self.guards, None
        if is_uniform:
            number = self.random.randrange(2 * count)
            index = f'zero + {number}', lambda env: number
        else:
            inner = self.write_inner_index()
            index = f'{inner[0]} + zero', inner[1]  # a constant would have to be right
        guards.append((f'uint({index[0]}) < {count}u', lambda env: to_uint(index[1](env)) < count))
        self.guards = guards
        return index

    def write_guarded_way(self, *wanted):
        """choose_way with any numbers as indices, and what must hold for them: text and test."""
        self.guards = []
        way = self.choose_way(*wanted)
        guards, self.guards = self.guards, None
        return way, ' && '.join(g[0] for g in guards), lambda env: all(g[1](env) for g in guards)

    def write_inner_index(self):
        self.nesting += 1
        index = self.write_expression('int', 1, int(self.nesting < 2))
        self.nesting -= 1
        return index

    def write_index(self, count):
        index = self.write_inner_index()
        return f'{index[0]} & {count - 1}', lambda env: index[1](env) & (count - 1)

    def write_way(self, place, steps):
        """The text for a part, and what finds its path. Textures and blocks have the same index for all."""
        text, path = place.name, []
        for step in steps:
            if isinstance(step, str):
                text += f'.{step}'
                path.append(lambda env, step=step: step)
            else:
                index = self.write_place(step, place.is_uniform, place.is_fixed and not path)
                text += f'[{index[0]}]'
                path.append(index[1])
        return text, lambda env: [step(env) for step in path]

    def choose_way(self, is_right, is_written=False):
        """(place, text, path, type) of a part that is right: a test of its type, or the kind and size of a vector."""
        places = [p for p in self.places.values()
                  if not is_written or p.is_written and not (self.is_pure and p.name in self.worlds[0])]
        self.random.shuffle(places)
        for place in places:
            ways = place.vectors.get(is_right, []) if isinstance(is_right, tuple) else [
                way for way in place.parts if is_right(way[1])]
            if ways:
                steps, t = self.random.choice(ways)
                return place, *self.write_way(place, steps), t
        return None

    # Expressions

    def write_expression(self, kind, size, depth):
        if depth <= 0 or self.chance(.75):
            return super().write_expression(kind, size, depth)
        rows = [row for row in ROWS[kind] if len(row) < 4 or size in row[3]]
        text, parameters, function, *sizes = self.random.choice(rows)
        arguments = [self.write_argument(parameter, kind, size, depth - 1) for parameter in parameters.split()]

        def run(env):
            values = [a[1](env) for a in arguments]
            return function(*values) if ':' in parameters else combine(function, *values)
        return text.format(*(a[0] for a in arguments), type=name_type(kind, size)), run

    def write_argument(self, parameter, kind, size, depth):
        name, _, own_size = parameter.partition(':')
        size = int(own_size or (1 if name == '1' else size))
        if name != 'small':
            return self.write_expression(kind if name in '=1' else name, size, depth)
        text, run = self.write_expression('float', size, depth)
        return f'clamp(floor({text}), -8.0, 8.0)', lambda env: combine(
            lambda x: max(-8.0, min(8.0, float(x // 1))), run(env))

    def write_leaf(self, kind, size):
        if self.chance(.5) and self.nesting < 2:
            fetch = self.write_fetch(kind, size) if self.chance(.4) else None
            if fetch:
                return fetch
            if self.chance(.2):
                way, guard, holds = self.write_guarded_way((kind, size))
            else:
                way, guard, holds = self.choose_way((kind, size)), '', None
            if way:
                place, text, path, _ = way
                read = text, lambda env: copy.copy(find(place.get(env), path(env)))
                if not guard:
                    return read
                other = random_shaders.Shader.write_leaf(self, kind, size)
                return f'({guard} ? {text} : {other[0]})', lambda env: (read if holds(env) else other)[1](env)
            names = [name for name, k in self.pictures.items() if k == kind and size == 1]
            if names:
                name = self.random.choice(names)
                return f'imageLoad({name}, ivec2(lane, 0)).x', lambda env: self.worlds[self.lane][name]
        if self.nesting > 1:
            return random_shaders.Shader.write_leaf(self, kind, size)
        return super().write_leaf(kind, size)

    def write_fetch(self, kind, size):
        way = self.choose_way(lambda t: t.is_opaque() and not t.element and any(r[1] == kind for r in READS[t.base]))
        if not way:
            return None
        place, text, path, t = way
        form, _, read = self.random.choice([r for r in READS[t.base] if r[1] == kind])
        index = self.write_place(2, False)
        swizzle = [self.random.randrange(4) for _ in range(size)]

        def run(env):
            texel = read(find(place.get(env), path(env)), index[1](env))
            return [texel[i] for i in swizzle] if size > 1 else texel[swizzle[0]]
        return f'{form.format(text, index[0])}.{"".join("xyzw"[i] for i in swizzle)}', run

    # Statements

    def write_change(self):
        """A part of a place gets a new value, or a copy of its like."""
        way, guard, holds = self.write_guarded_way(lambda t: not t.holds_opaque(), True)
        if not way:
            return self.write_new_place()
        place, text, path, t = way
        if is_vector(t):
            value = self.write_value(t.base, t.rows)
        else:
            source = self.choose_way(t.is_same)
            value = source[1], lambda env: copy.deepcopy(find(source[0].get(env), source[2](env)))

        def run(env):
            if holds(env):
                where, new = path(env), value[1](env)
                self.set_part(place, env, where, new)
        return f'{f"if ({guard}) " if guard else ""}{text} = {value[0]};', run

    def set_part(self, place, env, where, new):
        if where:
            find(place.get(env), where[:-1])[where[-1]] = copy.deepcopy(new)
        elif place.name in self.worlds[0]:
            self.worlds[self.lane][place.name] = copy.deepcopy(new)
        else:
            env[place.name] = copy.deepcopy(new)

    def write_new_place(self):
        way = self.choose_way(lambda t: not t.holds_opaque() and not is_vector(t) and t.name[0] != 'B')
        if not way:
            return self.write_declaration()
        place, text, path, t = way
        name = self.new_name()
        self.places[name] = Place(t, lambda env: env[name], is_written=True, name=name)
        return (f'{t.declare(name)} = {text};',
                lambda env: env.update({name: copy.deepcopy(find(place.get(env), path(env)))}))

    def write_atomic(self):
        """An atomic operation on what belongs to this invocation alone."""
        way = None if self.is_pure else self.choose_way(lambda t: is_vector(t, size=1) and t.base != 'float', True)
        if not way or '[lane]' not in way[0].name:
            return self.write_change()
        place, text, path, t = way
        wrap = to_int if t.base == 'int' else to_uint
        name, (_, do) = self.random.choice(list(ATOMICS.items()))
        value, new = self.write_expression(t.base, 1, 2), self.new_name()

        def run(env):
            where = path(env)
            env[new] = find(place.get(env), where)
            self.set_part(place, env, where, wrap(do(env[new], value[1](env))))
        self.variables[new] = t.base, 1
        return f'{t.base} {new} = atomic{name}({text}, {value[0]});', run

    def write_picture(self):
        """Stores a texel, or changes it at once."""
        if not self.pictures or self.is_pure:
            return self.write_change()
        name, kind = self.random.choice(list(self.pictures.items()))
        if kind == 'float' or self.chance(.5):
            value = self.write_value(kind, 1)
            return (f'imageStore({name}, ivec2(lane, 0), {name_type(kind, 4)}({value[0]}));',
                    lambda env: self.worlds[self.lane].update({name: value[1](env)}))
        wrap = to_int if kind == 'int' else to_uint
        word, (_, do) = self.random.choice(list(ATOMICS.items()))
        value, new = self.write_expression(kind, 1, 2), self.new_name()

        def run(env):
            env[new] = self.worlds[self.lane][name]
            self.worlds[self.lane][name] = wrap(do(env[new], value[1](env)))
        self.variables[new] = kind, 1
        return f'{kind} {new} = imageAtomic{word}({name}, ivec2(lane, 0), {value[0]});', run

    def write_out_values(self):
        """Functions with more than one result. The first one of those in parameters may go to a part of a place."""
        text, results, parameters, function = self.random.choice(OUT_ROWS)
        size, (shown, *kinds) = self.random.randint(1, 4), results.split()
        arguments = [self.write_argument(p, None, size, 2) for p in parameters.split()]
        names, declared = [self.new_name() for _ in kinds], ''
        way = self.choose_way((kinds[0], size), True) if self.chance(.5) else None
        for name, kind in list(zip(names, kinds))[bool(way):]:
            declared += f'{name_type(kind, size)} {name};\n'
            self.variables[name] = kind, size
        call = text.format(*(a[0] for a in arguments), *([way[1]] if way else names[:1]), *names[1:])
        new = self.new_name() if shown != 'void' else None
        if new:
            self.variables[new] = shown, size

        def run(env):
            where = way[2](env) if way else None
            values = [components(a[1](env)) for a in arguments]
            rows = [function(*row) for row in zip(*values)]
            first, *others = [[row[i] for row in rows] if size > 1 else rows[0][i] for i in range(len(rows[0]))]
            env.update(zip(names, others))
            if new:
                env[new] = first
            if way:
                self.set_part(way[0], env, where, env.pop(names[0]))
        return f'{declared}{f"{name_type(shown, size)} {new} = " if new else ""}{call};', run

    def write_open_value(self):
        """A value that nobody may know is computed, but not used."""
        kind, parameters, value, test, function = self.random.choice(OPEN_ROWS)
        arguments = [self.write_argument(p, None, 1, 1) for p in parameters.split()]
        new, texts = self.new_name(), [a[0] for a in arguments]
        self.variables[new] = kind, 1
        return (f'{kind} {new} = {value.format(*texts)};\nif ({test.format(*texts)}) {new} = {texts[-1]};',
                lambda env: env.update({new: function(*(a[1](env) for a in arguments))}))

    def write_exchange(self):
        """Invocations of a work-group tell each other their values, or sum them up."""
        names = [n for n, t in self.variables.items() if t[0] != 'bool']
        if not names:
            return self.write_declaration()
        old, new, memory = self.random.choice(names), self.new_name(), self.new_name()
        kind, size = self.variables[new] = self.variables[old]
        if kind == 'float' or size > 1 or self.chance(.5):
            step = self.random.randint(1, LANES - 1)
            self.globals += f'shared {name_type(kind, size)} {memory}[{LANES}];\n'
            return (f'{memory}[lane] = {old};\nbarrier();\n'
                    f'{name_type(kind, size)} {new} = {memory}[(lane + {step}) % {LANES}];',
                    lambda env: env.update({new: copy.copy(env['quad'][(env['place'] + step) % LANES][old])}))
        word, (start, do) = self.random.choice([a for a in ATOMICS.items() if a[0] != 'Exchange'])
        wrap = to_int if kind == 'int' else to_uint
        self.globals += f'shared {kind} {memory};\n'

        def run(env):
            env[new] = wrap(start)
            for other in env['quad']:
                env[new] = wrap(do(env[new], other[old]))
        return (f'if (lane == 0) {memory} = {kind}({start});\nbarrier();\natomic{word}({memory}, {old});\nbarrier();\n'
                f'{kind} {new} = {memory};', run)

    def write_statement(self, depth):
        choice = self.random.random()
        if choice < .1:
            return self.write_change()
        if choice < .16:
            return self.write_new_place()
        if choice < .2:
            return self.write_atomic()
        if choice < .23:
            return self.write_picture()
        if choice < .26:
            return self.write_out_values()
        if choice < .29:
            return self.write_open_value()
        return super().write_statement(depth)

    def write_leave(self):
        if self.in_function and self.chance(.6):
            return self.write_return()
        if self.stage != 'frag' and self.in_function and not self.in_loop:
            return self.write_change()  # there is nothing to leave but the pixel
        new = super().write_leave()
        while self.stage != 'frag' and 'discard;' in new[0]:
            new = super().write_leave()
        return new

    def write_return(self):
        test = self.write_expression('bool', 1, 2)
        value = self.write_value(*self.result) if self.result else ('', lambda env: None)

        def run(env):
            if test[1](env):
                raise Returned(value[1](env))
        return f'if ({test[0]}) return {value[0]};', run

    def write_block(self, depth):
        places = dict(self.places)
        block = super().write_block(depth)
        self.places = places
        return block

    def write_call(self):
        """Parts of places can be arguments that come back. Where they lie is decided before the call."""
        if not self.procedures or self.is_pure:
            return self.write_part()
        name, parameters, run = self.random.choice(self.procedures)
        arguments, taken = [], set()
        for _, t, direction in parameters:
            if isinstance(t, Type):
                way = self.choose_way(t.is_same, direction != 'in')
            elif direction == 'in':
                value = self.write_value(*t)
                arguments.append((value[0], lambda env, value=value: (value[1](env), None)))
                continue
            else:
                way = self.choose_way(t, True)
            if not way or (direction != 'in' and way[0].name in taken):
                return self.write_change()
            place, text, path, _ = way
            if direction != 'in':
                taken.add(place.name)

            def read(env, place=place, path=path):
                where = path(env)
                return copy.deepcopy(find(place.get(env), where)), (place, where)
            arguments.append((text, read))

        def call(env):
            given = [a[1](env) for a in arguments]
            inner = {p[0]: g[0] for p, g in zip(parameters, given)}
            run({**self.constants, **inner}, back := {})
            for p, g in zip(parameters, given):
                if p[2] != 'in':
                    self.set_part(*g[1][:1], env, g[1][1], back[p[0]])
        return f'{name}({", ".join(a[0] for a in arguments)});', call

    # Functions

    def write_function(self):
        places, self.is_pure = dict(self.places), True
        text = super().write_function()
        self.places, self.is_pure, self.result = places, False, None
        *head, inner = self.functions.pop()

        def run(env):
            try:
                return inner(env)
            except Returned as end:
                return end.args[0]
        self.functions.append((*head, run))
        return text

    def write_procedure(self):
        """Its parameters can be all that a place holds, also textures."""
        places, parameters = dict(self.places), []
        for _ in range(self.random.randint(1, 4)):
            way = self.choose_way(lambda t: not t.base == 'block' and t.name[0] != 'B') if self.chance(.7) else None
            name = self.new_name()
            if way and (way[3].holds_opaque() or not is_vector(way[3])):
                direction = 'in' if way[3].holds_opaque() else self.random.choice(['in', 'inout'])
                parameters.append((name, way[3], direction))
            else:
                parameters.append((name, self.choose_vector(), self.random.choice(['in', 'out', 'inout', 'inout'])))
        self.variables = {n: t for n, t, direction in parameters if not isinstance(t, Type) and direction != 'out'}
        for n, t, direction in parameters:
            if isinstance(t, Type):
                self.places[n] = Place(t, lambda env, n=n: env[n], is_written=not t.holds_opaque(),
                                       is_uniform=t.holds_opaque(), name=n)
        first = [(n, self.write_short_value(*t)) for n, t, direction in parameters if direction == 'out']
        self.variables = {n: t for n, t, _ in parameters if not isinstance(t, Type)}
        self.in_function = True
        body, name = self.write_block(2), self.new_name()
        self.in_function, self.places = False, places

        def run(env, back):
            for n, value in first:
                env[n] = value[1](env)
            try:
                body[1](env)
            except Returned:
                pass
            back.update({n: env[n] for n, _, _ in parameters})
        self.procedures.append((name, parameters, run))
        declared = ', '.join(f'{"" if isinstance(t, Type) and t.holds_opaque() else direction} '
                             + (t.declare(n) if isinstance(t, Type) else f'{name_type(*t)} {n}')
                             for n, t, direction in parameters)
        return f'void {name}({declared}) {{\n' + ''.join(f'{n} = {v[0]};\n' for n, v in first) + f'{body[0]}\n}}\n'

    def choose_vector(self):
        return self.random.choice(['float', 'int', 'uint']), self.random.choice([1, 1, 2, 3, 4])

    # The program

    def write_stage(self):
        """The text of the stage with all that is interesting, without its inputs and outputs; what each invocation gets
        and what it must give."""
        for _ in range(self.random.randint(1, 4)):
            self.random.choice([self.add_uniform, self.add_uniform, self.add_block, self.add_block, self.add_image])()
        self.add_common_sums()
        self.add_inputs()
        begin = ''.join(self.add_memory() for _ in range(self.random.randint(0, 3)))
        if self.stage in ('comp', 'frag') and self.free and self.chance(.4):
            self.add_picture()
        structures = ''.join(self.write_structure() for _ in range(self.random.randint(0, 2)))
        self.constants = dict(self.write_table() for _ in range(self.random.randint(0, 1)))
        tables, functions = dict(self.objects), ''
        for _ in range(self.random.randint(0, 4)):
            if self.chance(.6):
                functions += self.write_procedure()
            else:
                self.objects = {}
                functions += self.write_function()
            self.objects = dict(tables)

        lanes, loads, self.variables = [], '', {}
        for place in range(LANES):
            lanes.append({'place': place, 'quad': lanes, **self.constants})
        words = [[] for _ in lanes]
        for kind, count in ('float', 4), ('int', 3), ('uint', 2):
            for i in range(count):
                name = self.new_name()
                self.variables[name] = kind, 1
                loads += f'{kind} {name} = {"f" if kind == "float" else "i" if kind == "int" else "u"}.{"xyzw"[i]};\n'
                for env, row in zip(lanes, words):
                    env[name] = self.random.choice(CONSTANTS[kind])
                    row.append(env[name])
        body, results = '', [None] * LANES
        for _ in range(self.random.randint(4, 12)):
            is_shared = self.stage in TOGETHER and not self.has_left and self.chance(.1)
            new = getattr(self, TOGETHER[self.stage])() if is_shared else self.write_statement(3)
            body += new[0] + '\n'
            for self.lane, env in enumerate(lanes):
                if results[self.lane]:
                    continue
                try:
                    new[1](env)
                except (Dropped, Ended) as end:
                    results[self.lane] = ['dropped' if isinstance(end, Dropped) else 0] * RESULTS
        shown = []
        for _ in range(RESULTS):
            kind = self.random.choice(['float', 'int', 'uint'])
            shown.append(self.write_leaf(kind, 1))
        for self.lane, env in enumerate(lanes):
            results[self.lane] = results[self.lane] or [to_int(int(read(env))) for _, read in shown]
        stores = ''.join(f'r{i // 4}.{"xyzw"[i % 4]} = int({text});\n' for i, (text, _) in enumerate(shown))
        for world in self.worlds:
            world.clear()
        shapes = ''.join(f'struct {s.name} {{\n' + ''.join(f'  {t.declare(n)};\n' for n, t in s.members) + '};\n'
                         for s in self.shapes)
        text, self.common = f'{shapes}{self.globals}{structures}{self.tables}{functions}', shapes + self.common
        return text, begin + loads + body + stores, words, results

    def write(self):
        """The files of the program."""
        text, body, words, results = self.write_stage()
        chain, files = CHAINS[self.stage], {}
        inputs, zeros = ('f', 'i', 'u'), ''.join(f'r{i} = ivec4(0);\n' for i in range(4))
        texts = {'f': 'vec4', 'i': 'ivec4', 'u': 'uvec2'}
        rows = [[str(v if isinstance(v, float) else to_int(v)) for v in row] for row in words]
        given = {'f': [row[:4] for row in rows], 'i': [[*row[4:7], str(n)] for n, row in enumerate(rows)],
                 'u': [row[7:] for row in rows]}
        is_before = True
        for stage, (_, value) in self.sums.items():
            if chain.index(stage) < chain.index(self.stage):
                for row in given['i']:
                    row[0] = str(int(row[0]) ^ value)
            else:
                for row in results:
                    row[0] ^= value
        for position, stage in enumerate(chain):
            own, before = stage[0] + stage[-1], chain[position - 1][0] + chain[position - 1][-1]
            test, head, start, end = '', '', '', ''
            is_main = stage == self.stage
            source = {'tesc': '[gl_InvocationID]', 'tese': '[0]', 'geom': '[0]'}.get(stage, '')
            target = '[gl_InvocationID]' if stage == 'tesc' else ''
            if stage == 'comp':
                test += f'buffer In i32 {" ".join(str(to_word("float", float(v)) if n == 0 else v) for r in range(LANES) for n, k in enumerate(inputs) for v in [*given[k][r], *["0"] * (k == "u") * 2])}\n'
                test += f'result Out i32 {" ".join(str(v) for row in results for v in row)}\n'
                head += ('struct Given { vec4 f; ivec4 i; uvec4 u; };\nlayout(std430, binding = 0) buffer In { Given given[]; };\n'
                         'layout(std430, binding = 1) buffer Out { ivec4 taken[]; };\nvec4 f; ivec4 i; uvec4 u; ivec4 r0, r1, r2, r3;\n')
                start = 'f = given[gl_LocalInvocationIndex].f; i = given[gl_LocalInvocationIndex].i; u = given[gl_LocalInvocationIndex].u;\n'
                end = ''.join(f'taken[gl_LocalInvocationIndex * 4u + {n}u] = r{n};\n' for n in range(4))
            else:
                for n, k in enumerate(inputs if is_before else ()):
                    flat = 'flat ' if position or stage == 'frag' else ''
                    name = f'{k}_{before}' if position else f'{k}_in'
                    head += f'layout(location = {n}) {flat}in {texts[k]} {name}{"[]" if source else ""};\n'
                    if not position:
                        test += f'input {name} {"f32" if k == "f" else "i32"} {" | ".join(" ".join(r) for r in given[k])}\n'
                    if is_main:
                        head += f'{texts[k]} {k};\n'
                        start += f'{k} = {name}{source};\n'
                    else:
                        head += f'layout(location = {n}) flat out {texts[k]} {k}_{own}{"[]" if target else ""};\n'
                        start += f'{k}_{own}{target} = {name}{source};\n'
                for n in range(4):
                    if not is_before:
                        head += f'layout(location = {n}) flat in ivec4 r{n}_{before}{"[]" if source else ""};\n'
                        end += f'r{n}_{own}{target} = r{n}_{before}{source};\n'
                    elif is_main:
                        head += f'ivec4 r{n};\n'
                        end += f'r{n}_{own}{target} = r{n};\n'
                    if not is_before or is_main:
                        flat = '' if stage == 'frag' else 'flat '
                        head += f'layout(location = {n}) {flat}out ivec4 r{n}_{own}{"[]" if target else ""};\n'
                if stage == 'frag':
                    for n in range(4):
                        test += f'result r{n}_{own} i32 ' + ' | '.join(
                            'dropped' if row[0] == 'dropped' else ' '.join(map(str, row[4 * n:4 * n + 4])) for row in results) + '\n'
            if stage in self.sums:
                head += f'uniform int zero, one;\n{self.common}'
                changed = f'{"i" if is_before else "r0"}_{own}{target}.x ^= {self.sums[stage][0]};\n'
                start, end = (start + changed, end) if is_before else (start, end + changed)
            if stage == 'vert':
                end += 'gl_Position = vec4(0.0, 0.0, 0.0, 1.0);\n'
            if stage == 'tesc':
                end += ('gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;\n'
                        'gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = gl_TessLevelInner[0] = 1.0;\n')
            if stage == 'tese':
                end += 'gl_Position = gl_in[0].gl_Position;\n'
            if stage == 'geom':
                end = f'for (int v = 0; v < 3; ++v) {{\n{end}gl_Position = gl_in[v].gl_Position;\nEmitVertex();\n}}\n'
            full = '#version 320 es\n' + ''.join(f'// {line}\n' for line in test.splitlines())
            if is_main:
                full += ''.join(f'// {line}\n' for line in ['uniform zero i32 0', 'uniform one i32 1', *self.tests])
            full += 'precision highp float;\nprecision highp int;\n' + HEADS[stage] + head
            if is_main:
                full += 'uniform int zero, one;\nint lane;\n' + text
                is_inline = 'return;' not in body and self.chance(.5)
                full += '' if is_inline else f'void run() {{\n{body}}}\n'
                start += f'lane = i.w;\n{zeros}{body if is_inline else "run();"}\n'
                is_before = False
            files[stage] = f'{full}void main() {{\n{start}{end}}}\n'
        return files


def is_vector(t, kind=None, size=None):
    return (not t.element and t.members is None and t.columns == 1 and t.base in PREFIXES and kind in (None, t.base)
            and size in (None, t.rows))


def is_whole(seed):
    """A value outside of main() may discard the fragment; then there is nothing to compare."""
    try:
        return bool(Program(seed).write())
    except Dropped:
        return False


def run_batch(batch):
    """Runs the programs of these seeds with the same options, all in one process. Returns a line for each that fails."""
    batch = [seed for seed in batch if is_whole(seed)]
    if not batch:
        return []
    number = batch[0] // BATCH
    options = ['--chip', CHIPS[number // 4 % len(CHIPS)], f'-O{number % 4}', *choose_options(batch[0])]
    with tempfile.TemporaryDirectory() as folder:
        files = {seed: [f'{seed}.{stage}' for stage in CHAINS[Program(seed).stage]] for seed in batch}
        for seed in batch:
            seeds.save({f'{seed}.{stage}': text for stage, text in Program(seed).write().items()}, folder)

        def end(some, seconds):
            names = [name for seed in some for name in files[seed]]
            try:
                done = subprocess.run([os.environ['ZGPU_EXEC'], *options, *names], cwd=folder, capture_output=True,
                                      text=True, timeout=seconds)
                return done.returncode and f'{" ".join([*options, *names])}: {(done.stdout + done.stderr)[-400:]}'
            except subprocess.TimeoutExpired:
                return f'{" ".join([*options, *names])}: takes more than {seconds} seconds'
        return [report for seed in batch if (report := end([seed], 60))] if end(batch, 600) else []


if __name__ == '__main__':
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, processes[0] if processes else 2, 'programs')))
    for stage, text in Program(int(sys.argv[1])).write().items():
        print(f'// {stage}\n{text}')
