#!/usr/bin/env python3
"""Writes GLSL shaders with declarations of every kind, which meet types and qualifiers that they seldom have.

  random_declarations.py 17                       prints the shader of seed 17
  random_declarations.py --run 1 200 [PROCESSES]  compiles these seeds; prints those that go wrong, and keeps them in damaged/

Many of them break a rule of the language. The compiler must refuse those with a message that names the cause, and compile and
link the others. It must not crash or hang, refuse a shader without a reason, or answer with a failed check of its own.

  ctest random_declarations: --run 1 180
"""
import itertools
import random
import re
import sys
import tempfile

import damaged_shaders
import seeds
from feature_rows import READS
from feature_types import Type, make_array, make_vector
from random_modules import CHIPS

BATCH, SECONDS, GIGABYTES = 60, 20, 4
FAULTS = re.compile(f"{damaged_shaders.FAULTS.pattern}|.*(out of registers|doesn't say why).*")

VECTORS = {'float': 'vec', 'int': 'ivec', 'uint': 'uvec', 'bool': 'bvec'}
# How variables are read that hold no numbers themselves. {0} is the variable, {1} an index.
OPAQUE = {name: [row[0] for row in rows] for name, rows in READS.items()}
OPAQUE['atomic_uint'] = [f'uvec4(atomicCounter{way}({{0}}))' for way in ('', 'Increment', 'Decrement')]
OLD_OPAQUE = {'highp sampler2D': ['texture2D({0}, vec2(0.5))'], 'highp samplerCube': ['textureCube({0}, vec3(0.5))']}
SAMPLERS = [name for name in READS if 'sampler' in name]
IMAGES = [name for name in READS if 'image' in name]
FORMATS = {'i': ['r32i', 'rgba8i'], 'u': ['r32ui', 'rgba16ui'], '': ['r32f', 'rgba8', 'rgba16f']}

# Each vertex of a patch or primitive has its own.
PER_VERTEX = {('tesc', 'in'): 32, ('tesc', 'out'): 3, ('tese', 'in'): 32, ('geom', 'in'): 3}
PATCHES = ('tesc', 'out'), ('tese', 'in')
HEADS = {'comp': 'layout(local_size_x = 4) in;\nlayout(std430, binding = 7) buffer Result { float result[]; };\n',
         'tesc': 'layout(vertices = 3) out;\n', 'tese': 'layout(triangles) in;\n',
         'geom': 'layout(triangles) in;\nlayout(triangle_strip, max_vertices = 3) out;\n',
         'frag': 'layout(location = 0) out vec4 result;\n', 'vert': ''}
INDICES = {'vert': 'gl_VertexID', 'frag': 'int(gl_FragCoord.x)', 'comp': 'int(gl_LocalInvocationIndex)',
           'geom': 'gl_PrimitiveIDIn', 'tesc': 'gl_InvocationID', 'tese': 'int(gl_TessCoord.x * 3.0)'}
RESULTS = {'vert': 'gl_Position = vec4(x);', 'frag': 'result = vec4(x);', 'comp': 'result[gl_LocalInvocationIndex] = x;',
           'geom': 'gl_Position = vec4(x); EmitVertex();', 'tese': 'gl_Position = vec4(x);',
           'tesc': 'gl_out[gl_InvocationID].gl_Position = vec4(x); gl_TessLevelOuter[0] = 1.0;'}

# What the language itself declares, and a shader may declare again.
POSITION, CORNERS = 'out gl_PerVertex { vec4 gl_Position; };', 'in gl_PerVertex { vec4 gl_Position; }'
BUILT_INS = {
    'vert': ['invariant gl_Position;', 'invariant gl_PointSize;', 'precise gl_Position;', 'out highp vec4 gl_Position;',
             'out float gl_ClipDistance[2];', 'out gl_PerVertex { vec4 gl_Position; float gl_PointSize; };'],
    'frag': ['in float gl_ClipDistance[2];', 'precise gl_FragDepth;', 'out float gl_FragDepth;', 'in vec4 gl_FragCoord;',
             'layout(depth_any) out float gl_FragDepth;'],
    'geom': [POSITION, f'{CORNERS} gl_in[];', 'out float gl_ClipDistance[3];', 'invariant gl_Position;'],
    'tesc': [f'{CORNERS} gl_in[gl_MaxPatchVertices];', 'out gl_PerVertex { vec4 gl_Position; } gl_out[];',
             'patch out float gl_TessLevelOuter[4];'],
    'tese': [POSITION, f'{CORNERS} gl_in[gl_MaxPatchVertices];', 'patch in float gl_TessLevelOuter[4];',
             'invariant gl_Position;']}


def split_array(t):
    """The type of the innermost elements, and the lengths from the outermost to the innermost."""
    lengths = []
    while t.element:
        lengths.append(t.count)
        t = t.element
    return t, lengths


def write_lengths(lengths):
    return ''.join(f'[{length}]' for length in lengths)


class Shader:
    """In `main` and the functions, there are an integer `i` and a float `x`."""

    def __init__(self, seed):
        self.seed, self.random = seed, random.Random(seed)
        r = self.random
        self.is_vulkan = r.random() < .3
        self.version = r.choice([310, 320] if self.is_vulkan else [100, 300, 310, 310, 320, 320, 320])
        self.stage = r.choice(['vert', 'frag'] if self.version < 310 else list(HEADS))
        self.globals, self.functions, self.body, self.numbers = [], [], [], []
        self.names = self.bindings = 0
        self.structures, self.locations = [], {'in': 0, 'out': 1, 'uniform': 0}
        kinds = [self.add_constant, self.add_variable, self.add_variable, self.add_uniform, self.add_interface,
                 self.add_interface, self.add_block, self.add_block, self.add_function, self.add_function, self.add_opaque,
                 self.add_structures, self.add_built_in]
        for _ in range(r.choice([1, 1, 1, 2, 3])):
            r.choice(kinds)()

    def chance(self, probability):
        return self.random.random() < probability

    def new_name(self, letter='v'):
        self.names += 1
        return f'{letter}{self.names}'

    # Types

    def choose_type(self, depth=2, opaque=()):
        choice = self.random.random()
        if depth and choice < .3:
            element = self.choose_type(depth - 1, opaque)
            return element if element.element and self.version < 310 else make_array(element, self.random.randint(1, 4))
        if depth and choice < .5:
            return self.choose_structure(depth, opaque)
        if opaque and choice < .8:
            name = self.random.choice(opaque)
            return Type(name, name)
        rows, columns = self.random.randint(1, 4), self.random.randint(2, 4)
        if rows > 1 and self.chance(.3):
            return Type(f'mat{columns}' if self.version < 300 else f'mat{columns}x{rows}', 'float',
                        columns if self.version < 300 else rows, columns)
        base = self.random.choice([base for base in VECTORS if base != 'uint' or self.version >= 300])
        return Type(f'{VECTORS[base]}{rows}', base, rows) if rows > 1 else make_vector(base, 1)

    def choose_structure(self, depth, opaque=()):
        if self.structures and not opaque and self.chance(.4):
            return self.random.choice(self.structures)
        members = [(f'm{n}', self.choose_type(depth - 1, opaque)) for n in range(self.random.randint(1, 3))]
        new = Type(self.new_name('S'), members=members)
        self.globals.append(f'struct {new.name} {{ {self.declare_members(members)} }};')
        if not opaque:
            self.structures.append(new)
        return new

    def declare(self, t, name, is_open=False):
        """The inner lengths of an array can stand behind its type, the others behind its name. The first can be open."""
        inner, lengths = split_array(t)
        if is_open and lengths:
            lengths[0] = ''
        elif lengths and self.chance(.01):
            lengths[0] = self.random.choice([0, -1, '1 + 1', 70000, 2**31, 2**32 - 1])
        first = len(lengths)
        if self.version >= 300 and self.chance(.4):
            first = self.random.randint(0, first)
        has_precision = inner.base in ('float', 'int', 'uint')
        precision = self.random.choice(['', '', 'highp ', 'mediump ', 'lowp ']) if has_precision else ''
        return f'{precision}{inner.name}{write_lengths(lengths[first:])} {name}{write_lengths(lengths[:first])}'

    def declare_members(self, members):
        return ' '.join(f'{self.declare(t, name)};' for name, t in members)

    # Values

    def write_way(self, name, steps):
        for step in steps:
            if isinstance(step, str):
                name += f'.{step}'
            else:
                name += f'[i % {step}]' if self.version >= 300 and self.chance(.5) else f'[{self.random.randrange(step)}]'
        return name

    def make_value(self, t, number):
        inner, lengths = split_array(t)
        parts = [t.element] * t.count if t.element else [part for _, part in t.members or ()]
        if lengths and self.chance(.2):
            lengths[0] = ''
        return f'{inner.name}{write_lengths(lengths)}({", ".join(self.make_value(part, number) for part in parts) or number})'

    def read(self, name, t):
        """The shader's result depends on some part of the variable."""
        opaque = OPAQUE if self.version >= 300 else OLD_OPAQUE
        parts = list(t.get_parts())
        arrays = [steps for steps, part in parts if part.element]
        if arrays and self.version >= 300 and self.chance(.1):
            self.numbers.append(f'float({self.write_way(name, self.random.choice(arrays))}.length())')
            return
        steps, part = self.random.choice([(steps, part) for steps, part in parts if not part.element and part.members is None
                                          and part.rows == part.columns == 1])
        text = self.write_way(name, steps)
        if part.base in OPAQUE:
            text = self.random.choice(opaque[part.base]).format(text, 'i') + '.x'
        self.numbers.append(f'float({text})')

    def write(self, name, t):
        steps, part = self.random.choice([(steps, part) for steps, part in t.get_parts()
                                          if self.version >= 300 or part.members is None and not part.element])
        return f'{self.write_way(name, steps)} = {self.make_value(part, self.random.choice(["x", "2.0", "float(i)"]))};'

    # Qualifiers

    def choose_words(self, **probabilities):
        return ''.join(f'{word} ' for word, probability in probabilities.items() if self.chance(probability))

    def choose_number(self, right):
        return self.random.choice([-1, 0, 7, 100, 99999, '0x10', '1 + 1']) if self.chance(.1) else right

    def write_layout(self, *words):
        """Each with its probability."""
        chosen = [word for word, probability in words if self.chance(probability)]
        self.random.shuffle(chosen)
        return f'layout({", ".join(chosen)}) ' if chosen else ''

    def write_binding(self, *words):
        self.bindings += 1
        binding = f'binding = {self.choose_number(self.bindings)}', 1 if self.is_vulkan else .6
        return self.write_layout(binding, ('set = 0', .3 * self.is_vulkan), *words)

    def write_location(self, direction, size=4):
        location = self.locations[direction]
        self.locations[direction] += size
        is_known = self.version >= 310 or (self.stage, direction) in (('vert', 'in'), ('frag', 'out'))
        return self.write_layout((f'location = {self.choose_number(location)}', 1 if self.is_vulkan else .4 * is_known),
                                 (f'component = {self.choose_number(0)}', .02))

    # Declarations

    def add_constant(self):
        t, name = self.choose_type(), self.new_name()
        if self.version < 300:
            t = make_vector('float', 3)
        place = self.random.choice([self.globals, self.body])
        place.append(f'const {self.declare(t, name, self.chance(.3))} = {self.make_value(t, "0.5")};')
        self.read(name, t)

    def add_variable(self):
        t, name = self.choose_type(), self.new_name()
        is_global, is_set = self.chance(.5), self.version >= 300 and self.chance(.5)
        is_shared = self.stage == 'comp' and is_global and not is_set
        word = 'shared ' if is_shared else self.choose_words(precise=.1 * (self.version > 310))
        value = f' = {self.make_value(t, "0.5" if is_global else "x")}' if is_set else ''
        (self.globals if is_global else self.body).append(f'{word}{self.declare(t, name, is_set and self.chance(.3))}{value};')
        self.body.append(self.write(name, t))
        self.read(name, t)

    def add_uniform(self):
        opaque = self.random.choice([(), (), SAMPLERS, SAMPLERS + IMAGES]) if self.version >= 300 else ()
        t, name = self.choose_type(opaque=opaque), self.new_name()
        location = self.write_location('uniform', 60) if self.version >= 310 else ''
        self.globals.append(f'{location}uniform {self.declare(t, name)};')
        self.read(name, t)

    def add_opaque(self):
        """Textures, images and counters. A function can get them, too."""
        kinds = list(OLD_OPAQUE) if self.version < 300 else self.random.choice([SAMPLERS, IMAGES, ['atomic_uint']])
        kind, name = self.random.choice(kinds), self.new_name()
        t, words = Type(kind, kind), []
        if self.chance(.4):
            t = make_array(t, self.random.randint(1, 4))
        if 'image' in kind:
            texels = re.search('([iu]?)image', kind)[1]
            words = [(self.random.choice(FORMATS[texels]), .97)]
        binding = self.write_binding(*words) if self.version >= 310 else ''
        self.globals.append(f'{binding}uniform {self.declare(t, name)};'.replace('uniform readonly', 'readonly uniform'))
        if self.chance(.3):
            function = self.new_name('f')
            self.read('taken', t)
            self.functions.append(f'float {function}({self.declare(t, "taken")}) {{ return {self.numbers.pop()}; }}')
            self.numbers.append(f'{function}({name})')
        else:
            self.read(name, t)

    def add_interface(self):
        """An input or output."""
        direction, t, name = self.random.choice(['in', 'out']), self.choose_type(self.random.randint(0, 2)), self.new_name()
        if self.version < 300:
            words = {'vertin': 'attribute', 'vertout': 'varying', 'fragin': 'varying', 'fragout': 'varying'}
            self.globals.append(f'{self.choose_words(invariant=.1)}{words[self.stage + direction]} {self.declare(t, name)};')
        else:
            is_patch = (self.stage, direction) in PATCHES and self.chance(.4)
            is_per_vertex = not is_patch and (self.stage, direction) in PER_VERTEX
            declared = make_array(t, PER_VERTEX[self.stage, direction]) if is_per_vertex else t
            words = [self.write_location(direction), self.choose_flat(t, direction), 'patch ' * is_patch,
                     self.choose_words(centroid=.1, sample=.05, invariant=.1 * (direction == 'out'), precise=.03)]
            if self.chance(.3):
                self.random.shuffle(words)
            kind = 'inout' if (self.stage, direction) == ('frag', 'out') and self.chance(.3) else direction
            self.globals.append(f'{"".join(words)}{kind} {self.declare(declared, name, is_per_vertex and self.chance(.5))};')
            if direction == 'out' and self.chance(.1):
                self.globals.append(f'{self.random.choice(["invariant", "precise"])} {name};')
            name += '[gl_InvocationID]' if is_per_vertex and direction == 'out' else '[1]' if is_per_vertex else ''
        self.use_interface(direction, name, t)

    def choose_flat(self, t, direction):
        """Integers between stages must be flat."""
        if (self.stage, direction) in (('vert', 'in'), ('frag', 'out')):
            return self.choose_words(flat=.02)
        must_be_flat = t.members is not None or split_array(t)[0].base != 'float'
        return self.choose_words(flat=.97) if must_be_flat else self.choose_words(flat=.1, smooth=.1)

    def use_interface(self, direction, name, t):
        if direction == 'out':
            self.body.append(self.write(name, t))
        if direction == 'in' or self.chance(.3):
            self.read(name, t)

    def add_block(self):
        """Of uniforms, a buffer, or between stages."""
        if self.version < 300:
            return
        kind, name = self.random.choice(['uniform', 'uniform', 'buffer', 'buffer', 'in', 'out']), self.new_name('b')
        is_interface = kind in ('in', 'out')
        members = [(f'{name}m{n}', self.choose_type(self.random.randint(0, 2))) for n in range(self.random.randint(1, 3))]
        is_patch = (self.stage, kind) in PATCHES and self.chance(.3)
        is_per_vertex = not is_patch and (self.stage, kind) in PER_VERTEX
        if is_interface:
            head = self.write_location(kind, 12) + 'patch ' * is_patch
        else:
            rules = ['std140', 'std140', 'shared', 'packed'] + ['std430'] * (kind == 'buffer')
            head = self.write_binding((self.random.choice(rules), .7), (self.choose_order(), .3),
                                      ('push_constant', .1 * self.is_vulkan))
            head += self.choose_words(readonly=.1, coherent=.1, restrict=.1) if kind == 'buffer' else ''
        is_open = kind == 'buffer' and members[-1][1].element and self.chance(.5)
        lines = ''
        for n, (member, t) in enumerate(members):
            words = (self.choose_flat(t, kind) if is_interface else
                     self.write_layout((self.choose_order(), .2), (f'offset = {n * 64}', .03)))
            words += self.choose_words(readonly=.05, volatile=.1) if kind == 'buffer' else ''
            lines += f'{words}{self.declare(t, member, is_open and n == len(members) - 1)}; '
        has_instance = is_per_vertex or self.chance(.6)
        lengths = [self.random.choice(['', 3])] if is_per_vertex else [2] if has_instance and self.chance(.3) else []
        instance = f' {name}{write_lengths(lengths)}' if has_instance else ''
        self.globals.append(f'{head}{kind} {name.upper()} {{ {lines}}}{instance};')
        index = '[gl_InvocationID]' if is_per_vertex and kind == 'out' else '[1]' if lengths else ''
        member, t = self.random.choice(members)
        self.use_interface({'uniform': 'in', 'buffer': self.random.choice(['in', 'out'])}.get(kind, kind),
                           f'{name}{index}.{member}' if has_instance else member, t)

    def choose_order(self):
        return self.random.choice(['row_major', 'column_major'])

    def add_function(self):
        name, result = self.new_name('f'), self.choose_type()
        if self.version < 300:
            result = make_vector('float', 2)
        parameters, arguments, body = [], [], ''
        for n in range(self.random.randint(0, 3)):
            way = self.random.choice(['', 'in ', 'const ', 'const in ', 'out ', 'inout '])
            t, argument = self.choose_type(), self.new_name()
            parameters.append(f'{way}{self.declare(t, f"p{n}")}')
            if 'out' in way or self.version < 300:
                self.body += [f'{self.declare(t, argument)};', self.write(argument, t)]
                arguments.append(argument)
            else:
                arguments.append(self.make_value(t, 'x'))
            if 'const' not in way:
                body += self.write(f'p{n}', t) + ' '
            self.read(f'p{n}', t)
            body += f'x += {self.numbers.pop()}; '
            if 'out' in way:
                self.read(argument, t)
        inner, lengths = split_array(result)
        head = f'{inner.name}{write_lengths(lengths)} {name}({", ".join(parameters)})'
        if self.chance(.3):
            self.globals.append(f'{head};')
        self.functions.append(f'{head} {{ {body}return {self.make_value(result, "x")}; }}')
        self.read(f'{name}({", ".join(arguments)})', result)

    def add_structures(self):
        """A structure, and variables of it in the same declaration."""
        name, t = self.new_name('S'), self.choose_type()
        structure, variables = Type(name, members=[('m', t)]), [self.new_name(), self.new_name()]
        is_uniform = self.chance(.4)
        place = self.globals if is_uniform or self.chance(.5) else self.body
        place.append(f'{"uniform " * is_uniform}struct {name} {{ {self.declare_members(structure.members)} }} '
                     f'{variables[0]}, {variables[1]}[2];')
        for variable, whole in zip(variables, (structure, make_array(structure, 2))):
            if not is_uniform:
                self.body.append(self.write(variable, whole))
            self.read(variable, whole)

    def add_built_in(self):
        if self.version >= 300 and self.stage in BUILT_INS:
            self.globals.append(self.random.choice(BUILT_INS[self.stage]))

    # The shader

    def get_text(self):
        stage, is_old = self.stage, self.version < 300
        head = f'#version {self.version}{"" if is_old else " es"}\n'
        if self.version == 310 and self.chance(.8):
            head += '#extension GL_ANDROID_extension_pack_es31a : enable\n'
        if not is_old and stage == 'frag':
            head += '#extension GL_EXT_shader_framebuffer_fetch : enable\n'
        if not is_old and stage != 'comp':
            head += '#extension GL_EXT_clip_cull_distance : enable\n'
        head += f'precision highp float; precision highp int;\n{"" if is_old else HEADS[stage]}int i; float x;\n'
        index = '1' if is_old else INDICES[stage].replace('VertexID', 'VertexIndex' if self.is_vulkan else 'VertexID')
        result = RESULTS[stage].replace('result', 'gl_FragColor') if is_old else RESULTS[stage]
        body = [f'i = {index}; x = float(i);', *self.body, f'x = {" + ".join(self.numbers) or "1.0"};', result]
        return head + '\n'.join([*self.globals, *self.functions, 'void main() {', *(f'  {line}' for line in body), '}\n'])


def get_group(shader):
    """Those of a group share a process. Different stages would make a program, and Vulkan is an option of the driver."""
    return shader.is_vulkan, shader.stage


def run_batch(batch):
    number, reports = batch[0] // BATCH, []
    shaders = sorted(map(Shader, batch), key=get_group)
    for (is_vulkan, stage), group in itertools.groupby(shaders, get_group):
        options = ['--chip', CHIPS[number % len(CHIPS)], f'-O{number % 4}', *['--option', 'GLAPIType=1'] * is_vulkan]
        with tempfile.TemporaryDirectory() as folder:
            files = {f'{shader.seed}.{stage}': shader.get_text() for shader in group}
            seeds.save(files, folder)
            reports += seeds.compile_damaged([f'{folder}/{name}' for name in files], options, SECONDS, GIGABYTES, FAULTS)
    return reports


if __name__ == '__main__':
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'shaders')))
    sys.stdout.write(Shader(int(sys.argv[1])).get_text())
