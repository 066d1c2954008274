#!/usr/bin/env python3
"""Writes random programs whose stages hand values on to one another, and runs them.

  random_interfaces.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...] [--separate]

With --separate, all varyings have locations, and each stage is linked by itself.

Each varying has a value of its own for each vertex. The stages between copy it, in functions, loops and branches, and the
fragment shader gives the number of the vertex, or of a component that didn't arrive. Programs that go wrong stay in
/tmp/failed-programs.

  ctest random_interfaces: ZGPU_EXEC 1 24 ForceBinningShader=1 EnableBinningShader=1 EnableTessellationBinning=1
  ctest separate_stages: ZGPU_EXEC 1 16 --separate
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


ADDING = ''.join(f'void add(inout {t} x, {t} y) {{ x += y; }}\n' for t in ('float', 'int', 'uint'))


class Shape:
    """Which vertices the stages read and emit, one for each of three rows. Every value is SPREAD larger than that of the
    vertex before, and the fragment shader is told whose values it gets."""
    SPREAD = 50
    INPUTS = {'points': 1, 'lines': 2, 'triangles': 3, 'lines_adjacency': 4, 'triangles_adjacency': 6}

    def __init__(self, rng, chain):
        self.has_corners = rng.random() < .6
        self.control_points, self.shift, self.read = rng.randint(1, 4), rng.randint(0, 2), rng.randint(0, 3)
        self.read %= self.control_points
        self.domain = rng.choice(['triangles', 'triangles', 'quads', 'isolines'])
        self.topology = (rng.choice(list(self.INPUTS)) if 'tesc' not in chain else
                         'lines' if self.domain == 'isolines' else 'triangles')
        self.strip = rng.choice(['points', 'line_strip', 'triangle_strip'])
        self.invocations = rng.choice([1, 1, 1, 2, 4])
        self.order = [rng.randrange(self.INPUTS[self.topology]) for _ in range(rng.randint(3, 5))]
        self.emits = [rng.randrange(len(self.order)) for _ in range(3)] if 'geom' in chain else []
        self.invoked = [rng.randrange(self.invocations) for _ in self.emits]
        self.vertices = self.INPUTS[self.topology] if chain[1] == 'geom' else 3
        self.corners = [0, 1, 2]
        if 'geom' in chain:
            self.corners = [(self.order[e] + i) % self.INPUTS[self.topology] for e, i in zip(self.emits, self.invoked)]
        if 'tesc' in chain:  # it evaluates several vertices only for a geometry shader
            self.corners = [((self.read + v * ('geom' in chain)) % self.control_points + self.shift) % 3 for v in self.corners]
        if not self.has_corners:
            self.corners = [0, 0, 0]

    def head(self, stage):
        if stage == 'tesc':
            return f'layout(vertices = {self.control_points}) out;\n'
        if stage == 'tese':
            return f'layout({self.domain}) in;\n'
        if stage == 'geom':
            return (f'layout({self.topology}, invocations = {self.invocations}) in;\n'
                    f'layout({self.strip}, max_vertices = {len(self.order)}) out;\n')
        return 'in vec4 one;\n' if stage == 'vert' else 'out highp float colour;\n'

    def vertex(self, stage, previous):
        """The vertex that `at` is in a stage."""
        return {'vert': f'gl_VertexID % {self.vertices}' if self.has_corners else '0',
                'tese': f'({self.read} + int(gl_TessCoord.x * 8.0) - 2) % {self.control_points}',
                'tesc': f'(gl_InvocationID + {self.shift}) % 3',
                'frag': f'int(state_{previous}.x)' if self.has_corners else '0'}[stage]


def change(rng, output, scalar):
    """Reads an output and writes it again, which leaves its value."""
    steps = [f'  {output} += {scalar}(yes);\n', f'  add({output}, {scalar}(yes));\n'], [f'  {output} -= {scalar}(yes);\n']
    return ''.join(rng.choice(ways) for ways in steps)


def arrange(rng, stage, previous, shape, statements):
    """Functions and a `main` as people write them, with all statements. These see the vertex `at`; `yes` is 1."""
    text, calls = '', []
    while statements:
        count = rng.choice([1, 3, 10, len(statements)])
        part, statements = statements[:count], statements[count:]
        if rng.random() < .3:
            part.insert(rng.randint(0, len(part)), '  if (yes == 0) return;\n')
        if rng.random() < .5:
            text += f'void part{len(calls)}(int at) {{\n{"".join(part)}}}\n'
            part = [f'  part{len(calls)}(at);\n']
        calls.append(''.join(part))
    body = ''.join(calls)
    if rng.random() < .2:  # each in a round of its own
        cases = ''.join(f'  case {n}: {{\n{call}  break; }}\n' for n, call in enumerate(calls))
        body = f'  for (int k = 0; k < {len(calls)} * yes; ++k) switch (k) {{\n{cases}  }}\n'
    if stage != 'geom':
        start = '  colour = float(at);\n' if stage == 'frag' else ''
        return f'{text}void main() {{\n  int at = {shape.vertex(stage, previous)};\n{start}{body}}}\n'

    vertex = f'({{}} + gl_InvocationID) % {shape.INPUTS[shape.topology]}'
    cut = rng.choice(['', '  EndPrimitive();\n'])
    order, count = ', '.join(map(str, shape.order)), len(shape.order)
    text += f'const int order[{count}] = int[]({order});\n'
    body += '  EmitVertex();\n'
    way = rng.choice(['straight', 'loop', 'endless', 'inside'])
    if way == 'inside':
        return (f'{text}void main() {{\n  for (int i = 0; i < {count}; ++i) {{\n'
                f'  int at = {vertex.format("order[i]")};\n{body}  }}\n{cut}}}\n')
    text += f'void emit(int at) {{\n{body}}}\nvoid main() {{\n'
    if way == 'straight':
        return text + ''.join(f'  emit({vertex.format(o)});\n' for o in shape.order) + cut + '}\n'
    if way == 'loop':
        return f'{text}  for (int i = 0; i < {count}; ++i) emit({vertex.format("order[i]")});\n{cut}}}\n'
    return (f'{text}  int i = 0;\n  while (true) {{\n  emit({vertex.format("order[i]")});\n'
            f'  if (++i == {count} * yes) return;\n  }}\n}}\n')


def write(seed, is_separate):
    rng = random.Random(seed)
    chain = rng.choice(CHAINS)
    builtins = BuiltIns(random.Random(f'built-ins {seed}'), chain)
    forms = random.Random(f'forms {seed}')
    shape = Shape(forms, chain)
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
    # The vertex whose values these are, and what the evaluation shader has found wrong with those of the patch.
    has_state = shape.has_corners or bool(patches)
    last = f'layout(location = {MOST_LOCATIONS + 1}) ' if is_separate else ''
    spread = shape.SPREAD * shape.has_corners
    files = {}
    for position, stage in enumerate(chain):
        text = '#version 320 es\n#extension GL_EXT_clip_cull_distance : require\n'
        if stage == 'vert':
            text += '// input one f32 1 1 1 1 | 1 1 1 1 | 1 1 1 1\n// uniform yes i32 1\n'
        if stage == 'geom':
            text += f'// emits {" ".join(map(str, shape.emits))}\n// invocation {" ".join(map(str, shape.invoked))}\n'
        if stage == 'frag':
            text += f'// result colour f32 {" | ".join(map(str, shape.corners))}\n'
        if stage == chain[-2] and captured:
            names = [name for v in captured for name in v.capture_names(stage[0] + stage[-1])]
            rows = [' '.join(str(value + spread * corner) for v in captured for _, _, _, value in v.components())
                    for corner in shape.corners]
            text += f'// capture {" ".join(names)}\n'
            text += f'// result captured {"i32" if with_integers else "f32"} {" | ".join(rows)}\n'
        text += 'precision highp float;\nprecision highp int;\nuniform highp int yes;\nint wrong = 0;\n' + ADDING + shape.head(stage)
        if stage == chain[-2]:
            text += builtins.declare('out')
        elif stage == 'frag' and builtins.is_read:
            text += builtins.declare('in')
        previous = chain[position - 1][0] + chain[position - 1][-1] if position else ''
        own = stage[0] + stage[-1]
        body = []
        is_arrayed = stage in ('tesc', 'tese', 'geom')
        for v in varyings:
            text += v.structure()
            if position and (v.is_read or stage != 'frag'):
                text += v.declare('in', previous, '[]' if is_arrayed else '')
            if stage != 'frag':
                text += v.declare('out', own, '[]' if stage == 'tesc' else '')
            to = '[gl_InvocationID]' if stage == 'tesc' else ''
            source = '[at]' if is_arrayed else ''
            for number, (name, path, type_name, value) in enumerate(v.components()):
                scalar = 'int' if type_name[0] == 'i' else 'uint' if type_name[0] == 'u' else 'float'
                expected = f'float({value} + {spread} * at)'
                if stage == 'frag':
                    if v.is_read:
                        body.append(f'  if (abs(float({v.access(previous, name, path)}) - {expected}) > 0.01) '
                                    f'colour = {100 * v.number + number + 100}.0;\n')
                elif stage == 'vert':
                    body.append(f'  {v.access(own, name, path)} = {scalar}({expected} * one.x);\n')
                else:
                    body.append(f'  {v.access(own, name, path, to)} = {v.access(previous, name, path, source)};\n')
                if stage != 'frag' and forms.random() < .1:
                    body.append(change(forms, v.access(own, name, path, to), scalar))
        for p in orders.get(stage, []):
            text += f'layout(location = {places[p]}) ' if is_separate else ''
            text += f'patch {"out" if stage == "tesc" else "in"} {shapes[p]} p{p};\n'
            writer = forms.randrange(shape.control_points)
            for number, component in enumerate(SHAPES[shapes[p]]):
                if stage == 'tesc':
                    again = change(forms, f'p{p}{component}', 'float') if forms.random() < .3 else ''
                    body.append(f'  if (gl_InvocationID == {writer}) {{\n  p{p}{component} = {p + number}.0;\n{again}  }}\n')
                else:
                    body.append(f'  if (p{p}{component} != {p + number}.0) wrong = {1000 + 10 * p + number};\n')
        if has_state:
            text += f'{last}flat in vec2 state_{previous}{"[]" if is_arrayed else ""};\n' if position else ''
            text += f'{last}flat out vec2 state_{own}{"[]" if stage == "tesc" else ""};\n' if stage != 'frag' else ''
            body.append({'vert': f'  state_{own} = vec2(at, 0);\n',
                         'tesc': f'  state_{own}[gl_InvocationID] = state_{previous}[at];\n',
                         'tese': f'  state_{own} = vec2(state_{previous}[at].x, wrong);\n',
                         'geom': f'  state_{own} = state_{previous}[at];\n',
                         'frag': f'  if (state_{previous}.y != 0.0) colour = state_{previous}.y;\n'}[stage])
        if stage == chain[-2]:
            body.append(builtins.write(stage))
        body.append({'vert': '  gl_Position = one;\n',
                     'tesc': '  gl_out[gl_InvocationID].gl_Position = gl_in[at].gl_Position;\n'
                             '  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = 1.0;\n'
                             '  gl_TessLevelInner[0] = 1.0;\n',
                     'tese': '  gl_Position = gl_in[at].gl_Position;\n',
                     'geom': '  gl_Position = gl_in[at].gl_Position;\n',
                     'frag': builtins.check()}[stage])
        files[stage] = text + arrange(forms, stage, previous, shape, body)
    return files


def main(tool, first, count, *options):
    is_separate = '--separate' in options
    arguments = seeds.list_options(options)
    return seeds.run_programs(
        lambda seed: [{f'i{seed}.{stage}': text for stage, text in write(seed, is_separate).items()}],
        tool, first, count, arguments)


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
