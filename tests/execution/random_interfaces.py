#!/usr/bin/env python3
"""Writes random programs whose stages hand values on to one another, and runs them.

  random_interfaces.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...] [--separate]

With --separate, all varyings have locations, and each stage is linked by itself.

Each varying has a value of its own. The stages between copy it, and the fragment shader gives 0, or the number of a
component that didn't arrive. Programs that go wrong stay in /tmp/failed-programs.
"""
import random
import sys

import seeds

SHAPES = {'float': [''], 'int': [''], 'uint': ['']}
for base, prefix in (('float', ''), ('int', 'i'), ('uint', 'u')):
    for n in (2, 3, 4):
        SHAPES[f'{prefix}vec{n}'] = ['.' + c for c in 'xyzw'[:n]]
for columns in (2, 3, 4):
    for rows in (2, 3, 4):
        name = f'mat{columns}' if columns == rows else f'mat{columns}x{rows}'
        SHAPES[name] = [f'[{c}].{"xyzw"[r]}' for c in range(columns) for r in range(rows)]

CHAINS = [['vert', 'frag'], ['vert', 'frag'], ['vert', 'geom', 'frag'], ['vert', 'tesc', 'tese', 'frag'],
          ['vert', 'tesc', 'tese', 'geom', 'frag']]
MOST_LOCATIONS = 14


def locations(type_name):
    return int(type_name[3]) if type_name.startswith('mat') else 1


def is_integer(type_name):
    return type_name[0] in 'iu'


class Varying:
    """One output of the vertex shader: a variable, a structure or a block."""

    def __init__(self, number, rng):
        self.number, self.kind = number, rng.choice(['plain', 'plain', 'plain', 'array', 'struct', 'block'])
        self.members = []
        for m in range(1 if self.kind in ('plain', 'array') else rng.randint(1, 3)):
            type_name = rng.choice(list(SHAPES))
            size = rng.randint(1, 3) if self.kind == 'array' or (self.kind == 'block' and rng.random() < .3) else 0
            precision = rng.choice(['highp', 'mediump', ''])
            self.members.append((f'm{m}', type_name, size, precision))
        has_integers = any(is_integer(t) for _, t, _, _ in self.members)
        self.flat = 'flat ' if has_integers or rng.random() < .2 else rng.choice(['', '', 'smooth ', 'centroid '])
        self.is_read = rng.random() < .85
        self.has_instance = rng.random() < .7
        self.is_patch = False
        self.size = sum(locations(t) * max(s, 1) for _, t, s, _ in self.members)
        self.base = rng.randint(0, 40)
        self.layout = ''

    def components(self):
        """(path, type, value) of each number in it."""
        value = self.base
        for name, type_name, size, _ in self.members:
            for element in ([f'[{e}]' for e in range(size)] if size else ['']):
                for shape in SHAPES[type_name]:
                    value += 1
                    yield (name, element + shape, type_name, value)

    def access(self, stage, name, path, index='', is_output=True):
        """The text for a component in a stage's own variable."""
        if self.kind in ('plain', 'array'):
            return f'{stage}{self.number}{index}{path}'
        if self.kind == 'block' and not self.has_instance and not index:
            return f'n{stage}{self.number}{name}{path}'
        return f'{stage}{self.number}{index}.{self.member_name(stage, name)}{path}'

    def member_name(self, stage, name):
        return f'n{stage}{self.number}{name}' if self.kind == 'block' else name

    def declare(self, direction, stage, index='', qualifier=None):
        flat = self.flat if qualifier is None else qualifier
        if self.kind in ('plain', 'array'):
            name, type_name, size, precision = self.members[0]
            array = f'[{size}]' if size else ''
            return f'{self.layout}{flat}{direction} {precision} {type_name} {stage}{self.number}{index}{array};\n'
        if self.kind == 'struct':
            return f'{self.layout}{flat}{direction} S{self.number} {stage}{self.number}{index};\n'
        lines = ''.join(f'  {flat}{precision} {type_name} {self.member_name(stage, name)}{f"[{size}]" if size else ""};\n'
                        for name, type_name, size, precision in self.members)
        instance = f' {stage}{self.number}{index}' if self.has_instance or index else ''
        return f'{self.layout}{direction} B{stage}{self.number} {{\n{lines}}}{instance};\n'

    def capture_names(self, stage):
        if self.kind in ('plain', 'array'):
            return [f'{stage}{self.number}']
        owner = f'{stage}{self.number}.' if self.kind == 'struct' else f'B{stage}{self.number}.' if self.has_instance else ''
        return [owner + self.member_name(stage, name) for name, _, _, _ in self.members]

    def structure(self):
        if self.kind != 'struct':
            return ''
        lines = ''.join(f'  {precision} {type_name} {name};\n' for name, type_name, _, precision in self.members)
        return f'struct S{self.number} {{\n{lines}}};\n'


HEADS = {'vert': 'in vec4 one;\n', 'tesc': 'layout(vertices = 3) out;\n', 'tese': 'layout(triangles) in;\n',
         'geom': 'layout(triangles) in;\nlayout(triangle_strip, max_vertices = 3) out;\n',
         'frag': 'out highp float colour;\n'}


class BuiltIns:
    """What the last stage in front of the rasteriser writes for the fragment shader. Only geometry shaders have a layer
    and a number for their primitives; else both are 0."""

    def __init__(self, rng, chain):
        clip = rng.choice([0, 0, rng.randint(1, 8)])
        cull = rng.choice([0, 0, rng.randint(0, 8 - clip)])
        self.distances = [('gl_ClipDistance', clip, 501), ('gl_CullDistance', cull, 601)]
        self.numbers = {name: value if 'geom' in chain and rng.random() < .5 else 0
                        for name, value in (('gl_Layer', 3), ('gl_PrimitiveID', 5))}
        self.is_read = rng.random() < .7
        self.reads_layer = rng.random() < .3
        self.reads_primitive = rng.random() < .3 and ('geom' not in chain or self.numbers['gl_PrimitiveID'])

    def declare(self, direction):
        return ''.join(f'{direction} float {name}[{size}];\n' for name, size, _ in self.distances if size)

    def write(self, stage):
        one = ' * one.x' if stage == 'vert' else ''
        text = ''.join(f'  {name}[{i}] = {first + i}.0{one};\n' for name, size, first in self.distances for i in range(size))
        return text + ''.join(f'  {name} = {value};\n' for name, value in self.numbers.items() if value)

    def check(self):
        text = ''.join(f'  if (abs({name}[{i}] - {first + i}.0) > 0.01) colour = {10 * (first + i)}.0;\n'
                       for name, size, first in self.distances if self.is_read for i in range(size))
        for name, is_read in (('gl_Layer', self.reads_layer), ('gl_PrimitiveID', self.reads_primitive)):
            text += f'  if ({name} != {self.numbers[name]}) colour = 7000.0;\n' if is_read else ''
        return text


def write(seed, is_separate):
    rng = random.Random(seed)
    chain = rng.choice(CHAINS)
    builtins = BuiltIns(random.Random(f'built-ins {seed}'), chain)
    varyings, used = [], 0
    for number in range(rng.randint(1, 9)):
        v = Varying(number, rng)
        if used + v.size <= MOST_LOCATIONS:
            varyings.append(v)
            used += v.size
    if is_separate or rng.random() < .3:
        location, gaps = 0, MOST_LOCATIONS - used
        for v in rng.sample(varyings, len(varyings)):
            gap = rng.randint(0, min(gaps, 2))
            location, gaps = location + gap, gaps - gap
            v.layout = f'layout(location = {location}) '
            location += v.size
    # Values of a patch, declared in another order by each of the two stages.
    patches = rng.sample(range(1, 40), rng.randint(0, 5)) if 'tesc' in chain else []
    shapes = {p: rng.choice(['float', 'vec2', 'vec3', 'vec4', 'mat2', 'mat3x4']) for p in patches}
    places = {p: sum(locations(shapes[q]) for q in patches[:i]) for i, p in enumerate(patches)}
    orders = {'tesc': rng.sample(patches, len(patches)), 'tese': rng.sample(patches, len(patches))}
    # Transform feedback, of floats or of integers.
    captured, with_integers = [], rng.random() < .3
    for v in varyings:
        if rng.random() < .25 and all(is_integer(t) == with_integers for _, t, _, _ in v.members):
            captured.append(v)
    files = {}
    for position, stage in enumerate(chain):
        text = '#version 320 es\n#extension GL_EXT_clip_cull_distance : require\n'
        if stage == 'vert':
            text += '// input one f32 1 1 1 1 | 1 1 1 1 | 1 1 1 1\n'
        if stage == 'frag':
            text += '// result colour f32 0 | 0 | 0\n'
        if stage == chain[-2] and captured:
            names, values = [], []
            for v in captured:
                names += v.capture_names(stage[0] + stage[-1])
                values += [str(value) for _, _, _, value in v.components()]
            text += f'// capture {" ".join(names)}\n'
            text += f'// result captured {"i32" if with_integers else "f32"} {" | ".join([" ".join(values)] * 3)}\n'
        text += 'precision highp float;\nprecision highp int;\n' + HEADS[stage]
        if stage == chain[-2]:
            text += builtins.declare('out')
        elif stage == 'frag' and builtins.is_read:
            text += builtins.declare('in')
        previous = chain[position - 1][0] + chain[position - 1][-1] if position else ''
        own = stage[0] + stage[-1]
        body = ''
        for v in varyings:
            text += v.structure()
            is_arrayed = stage in ('tesc', 'tese', 'geom')
            if position and (v.is_read or stage != 'frag'):
                text += v.declare('in', previous, '[]' if is_arrayed else '')
            if stage != 'frag':
                text += v.declare('out', own, '[]' if stage == 'tesc' else '')
            to = '[gl_InvocationID]' if stage == 'tesc' else ''
            source = '[gl_InvocationID]' if stage == 'tesc' else '[1]' if stage == 'tese' else '[i]' if stage == 'geom' else ''
            for number, (name, path, type_name, value) in enumerate(v.components()):
                scalar = 'int' if type_name[0] == 'i' else 'uint' if type_name[0] == 'u' else 'float'
                if stage == 'frag':
                    if v.is_read:
                        body += (f'  if (abs(float({v.access(previous, name, path)}) - {value}.0) > 0.01) '
                                 f'colour = {100 * v.number + number + 1}.0;\n')
                elif stage == 'vert':
                    body += f'  {v.access(own, name, path)} = {scalar}({value}.0 * one.x);\n'
                else:
                    body += f'  {v.access(own, name, path, to)} = {v.access(previous, name, path, source)};\n'
        for p in orders.get(stage, []):
            text += f'layout(location = {places[p]}) ' if is_separate else ''
            text += f'patch {"out" if stage == "tesc" else "in"} {shapes[p]} p{p};\n'
            for number, shape in enumerate(SHAPES[shapes[p]]):
                if stage == 'tesc':
                    body += f'  p{p}{shape} = {p + number}.0;\n'
                else:
                    body += f'  if (p{p}{shape} != {p + number}.0) wrong = {1000 + 10 * p + number}.0;\n'
        # What the evaluation shader has found goes on to the fragment shader.
        if patches and stage in ('tese', 'geom'):
            last = f'layout(location = {MOST_LOCATIONS + 1}) ' if is_separate else ''
            text += f'{last}flat out float wrong_{own};\n'
            if stage == 'tese':
                body = '  float wrong = 0.0;\n' + body + f'  wrong_{own} = wrong;\n'
            else:
                text += f'{last}flat in float wrong_{previous}[];\n'
                body += f'  wrong_{own} = wrong_{previous}[i];\n'
        if patches and stage == 'frag':
            text += f'layout(location = {MOST_LOCATIONS + 1}) ' if is_separate else ''
            text += f'flat in float wrong_{previous};\n'
            body += f'  if (wrong_{previous} != 0.0) colour = wrong_{previous};\n'
        if stage == chain[-2]:
            body += builtins.write(stage)
        if stage == 'vert':
            body += '  gl_Position = one;\n'
        elif stage == 'tesc':
            body += ('  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;\n'
                     '  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = 1.0;\n'
                     '  gl_TessLevelInner[0] = 1.0;\n')
        elif stage == 'tese':
            body += '  gl_Position = gl_in[0].gl_Position;\n'
        elif stage == 'geom':
            body = ('  for (int i = 0; i < 3; ++i) {\n' + body +
                    '  gl_Position = gl_in[i].gl_Position;\n  EmitVertex();\n  }\n')
        else:
            body = '  colour = 0.0;\n' + body + builtins.check()
        files[stage] = text + 'void main() {\n' + body + '}\n'
    return files


def main(tool, first, count, *options):
    is_separate = '--separate' in options
    arguments = seeds.list_options(options)
    return seeds.run_programs(
        lambda seed: [{f'i{seed}.{stage}': text for stage, text in write(seed, is_separate).items()}],
        tool, first, count, arguments)


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
