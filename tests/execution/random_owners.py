#!/usr/bin/env python3
"""Writes GLSL programs that nobody trusts: each kind of thing that a stage can have is read and written at any index, from any
source. The rows below say what there is. The executor reports whatever belongs to somebody else.

  random_owners.py 17                         prints the program of seed 17
  random_owners.py --run 1 200 [PROCESSES]    runs these seeds; prints those that fail

  ctest random_owners: --run 1 20
"""
import random
import re
import sys
import tempfile

import seeds
from outside_programs import OPTIONS
from random_modules import CHIPS
from random_outside import choose_number

# Stages; what is declared; lines of the test; what reads a number with the indices {i}, {j} and {k}; what writes one.
ANY = 'vert tesc tese geom frag comp'
ROWS = [
    ('frag comp', 'layout(binding = 0, offset = 16) uniform atomic_uint @c[3];', 'buffer counters i32 16 * 5',
     ['atomicCounterIncrement(@c[{i}])', 'atomicCounterDecrement(@c[{i}])', 'atomicCounter(@c[{i}])'], []),
    (ANY, 'uniform vec4 @u[3];', 'uniform @u f32 12 * 7', ['@u[{i}][{j}]', '@u[{i}].z'], []),
    (ANY, 'uniform mat3x4 @m; uniform int @n[2][5];', 'uniform @n i32 10 * 7', ['@m[{i}][{j}]', '@n[{i}][{j}]'], []),
    (ANY, 'struct @S { vec3 a[2]; ivec2 b; mat2 c; }; uniform @S @s[3];', '', ['@s[{i}].a[{j}][{k}]', '@s[{i}].c[{j}][{k}]'], []),
    (ANY, 'layout(std140, row_major) uniform @B { mat4x3 @m; vec4 @v[4]; };', 'uniform @B f32 32 * 7', ['@m[{i}][{j}]', '@v[{i}][{j}]'], []),
    (ANY, 'layout(std140) uniform @B { vec4 v[2]; float x[3]; } @b[3];',
     'uniform @B[0] f32 20 * 7\nuniform @B[1] f32 20 * 7\nuniform @B[2] f32 20 * 7', ['@b[{u}].v[{i}][{j}]', '@b[{u}].x[{i}]'], []),
    ('frag comp', 'layout(std430) buffer @B { mat3 @m[2]; int @x[]; };', 'buffer @B i32 64 * 7',
     ['@m[{i}][{j}][{k}]', '@x[{i}]', 'atomicAdd(@x[{i}], 1)'], ['@m[{i}][{j}][{k}]', '@x[{i}]']),
    (ANY, 'uniform sampler2D @t[3];', 'texture @t[0] 1x1 1 2 3 4\ntexture @t[1] 1x1 1 2 3 4\ntexture @t[2] 1x1 1 2 3 4',
     ['textureLod(@t[{u}], vec2(0.5), 0.0)[{i}]', 'texelFetch(@t[{u}], ivec2({i}, {j}), {k}).x', 'textureSize(@t[{u}], {i})[{j}]'], []),
    ('frag comp', 'layout(r32i, binding = 3) uniform highp iimage2D @t;', 'image @t 2x2 16 * 5',
     ['imageLoad(@t, ivec2({i}, {j}))[{k}]', 'imageAtomicAdd(@t, ivec2({i}, {j}), 1)'], []),
    ('comp', 'shared int @s[5]; shared mat3 @m[2]; shared vec3 @v;', '', ['@s[{i}]', '@m[{i}][{j}][{k}]', '@v[{i}]', 'atomicMax(@s[{i}], 4)'],
     ['@s[{i}]', '@m[{i}][{j}][{k}]', '@v[{i}]']),
    (ANY, 'int @a[70]; mat4x2 @m[2]; vec3 @v; ivec2 @w[3][2];', '', ['@a[{i}]', '@m[{i}][{j}][{k}]', '@v[{i}]', '@w[{i}][{j}][{k}]'],
     ['@a[{i}]', '@m[{i}][{j}][{k}]', '@v[{i}]', '@w[{i}][{j}][{k}]']),
    (ANY, 'const int @t[9] = int[9](1, 2, 3, 4, 5, 6, 7, 8, 9); const mat3 @m = mat3(2.0);', '', ['@t[{i}]', '@m[{i}][{j}]'], []),
    ('comp', '', '', ['gl_WorkGroupSize[{i}]', 'gl_LocalInvocationID[{i}]', 'gl_NumWorkGroups[{i}]', 'gl_GlobalInvocationID[{i}]'], []),
    # Between the stages
    ('tesc tese geom', '', '', ['gl_in[{i}].gl_Position[{j}]', 'gl_in[{i}].gl_ClipDistance[{j}]'], []),
    ('tesc', '', '', ['gl_out[{i}].gl_Position[{j}]'], ['gl_out[gl_InvocationID].gl_Position[{i}]',
                                                       'gl_out[gl_InvocationID].gl_ClipDistance[{i}]', 'gl_TessLevelOuter[{i}]',
                                                       'gl_TessLevelInner[{i}]']),
    ('tese', '', '', ['gl_TessCoord[{i}]', 'gl_TessLevelOuter[{i}]', 'gl_TessLevelInner[{i}]'], []),
    ('vert tese geom', '', '', [], ['gl_Position[{i}]', 'gl_ClipDistance[{i}]']),
    ('tesc tese geom', '', '', ['v_{before}[{i}][{j}]', 'a_{before}[{i}][{j}][{k}]', 'm_{before}[{i}][{j}][{k}]'], []),
    ('frag', '', '', [f'interpolateAt{how}' for v in ('v_{before}[{i}]', 'a_{before}[{i}][{j}]', 'm_{before}[{i}][{j}]') for how in (
        f'Centroid({v})', f'Sample({v}, {{k}})', f'Offset({v}, vec2(0.25))')], []),
    ('frag', '', '', ['v_{before}[{i}]', 'a_{before}[{i}][{j}]', 'm_{before}[{i}][{j}]', 'interpolateAtCentroid(a_{before}[{i}])[{j}]'], []),
    ('frag', '', '', ['gl_FragCoord[{i}]', 'gl_SampleMaskIn[{i}]', 'gl_SamplePosition[{i}]', 'gl_PointCoord[{i}]', 'gl_ClipDistance[{i}]'],
     ['gl_SampleMask[{i}]', 'colour[{i}]']),
    ('vert', 'in vec4 @a;', 'input @a f32 1 2 3 4 | 1 2 3 4 | 1 2 3 4', ['@a[{i}]'], []),
    ('vert tese geom', '', '', ['v_{own}[{i}]', 'a_{own}[{i}][{j}]'], ['v_{own}[{i}]', 'a_{own}[{i}][{j}]', 'm_{own}[{i}][{j}]']),
    ('tesc', '', '', ['v_{own}[{i}][{j}]', 'a_{own}[{i}][{j}][{k}]', 'patch_p[{i}][{j}]'],
     ['v_{own}[gl_InvocationID][{i}]', 'a_{own}[gl_InvocationID][{i}][{j}]', 'm_{own}[gl_InvocationID][{i}][{j}]', 'patch_p[{i}][{j}]']),
    ('tese', '', '', ['patch_p[{i}][{j}]'], []),
]
CHAINS = ['comp'], ['vert', 'frag'], ['vert', 'geom', 'frag'], ['vert', 'tesc', 'tese', 'frag'], ['vert', 'tesc', 'tese', 'geom', 'frag']
POINT = 'gl_PerVertex { vec4 gl_Position; float gl_ClipDistance[2]; }'
HEADS = {'comp': 'layout(local_size_x = 4) in;\n', 'vert': f'in vec4 start;\nout {POINT};\n',
         'tesc': f'layout(vertices = 3) out;\npatch out vec3 patch_p[2];\nin {POINT} gl_in[gl_MaxPatchVertices];\nout {POINT} gl_out[];\n',
         'tese': f'layout(triangles) in;\npatch in vec3 patch_p[2];\nin {POINT} gl_in[gl_MaxPatchVertices];\nout {POINT};\n',
         'geom': f'layout(triangles) in;\nlayout(triangle_strip, max_vertices = 3) out;\nin {POINT} gl_in[];\nout {POINT};\n',
         'frag': 'layout(location = 0) out vec4 colour;\nlayout(location = 1) out int end;\nin float gl_ClipDistance[2];\n'}
VARYINGS = [('vec3', 'v', ''), ('vec4', 'a', '[2]'), ('mat3', 'm', '')]
EXTENSIONS = '#extension GL_EXT_clip_cull_distance : require\n'


class Program:
    def __init__(self, seed):
        self.random = r = random.Random(seed)
        self.chain = r.choice(CHAINS)
        self.stage = r.choice(self.chain)
        self.given = [choose_number(r) if r.random() < .7 else r.randrange(-3, 9) for _ in range(16)]

    def write_index(self):
        r = self.random
        index = f'g[{r.randrange(4)}].{r.choice("xyzw")}'
        return r.choice([index, index, f'({index} + found)', f'({index} * 3)', 'found', 'turn(found)', f'g[{index} & 3].x', 'round',
                         f'int(float({index}))', f'({index} >> 2)', f'({index} & 7)', str(r.randrange(2))])

    def fill(self, pattern, names):
        text = pattern.format(i=self.write_index(), j=self.write_index(), k=self.write_index(), u=f'g[{self.random.randrange(4)}].x', **names)
        return re.sub(r'(gl_SampleMask\w*)\[1\]', r'\1[0]', text)  # a known index must be right

    def write_body(self, before, own):
        """Declarations, lines of the test, statements."""
        r, names = self.random, {'before': before, 'own': own}
        declarations, test, body = '', '', ''
        rows = [row for row in ROWS if self.stage in row[0].split()]
        for number, (_, declaration, lines, reads, writes) in enumerate(r.sample(rows, min(len(rows), r.randint(1, 5)))):
            declarations += declaration.replace('@', f'x{number}') + '\n'
            test += lines.replace('@', f'x{number}') + '\n' if lines else ''
            for _ in range(r.randint(1, 4)):
                if writes and r.random() < .5:
                    place = self.fill(r.choice(writes), names)
                    statement = f'{place} = {self.get_type(place, declaration)}(found);'
                elif reads:
                    statement = f'look(int({self.fill(r.choice(reads), names)}));'
                else:
                    continue
                statement = statement.replace('@', f'x{number}')
                form = r.choice(['{}', '{}', 'for (int round = 0; round < (g[1].y & 7); ++round) {{ {} }}', 'if (found > g[2].z) {{ {} }}'])
                body += form.format(statement).replace('round]', 'round]' if 'for' in form else 'found]') + '\n'
        return declarations, test, body

    def get_type(self, place, declaration):
        is_whole = any(word in place for word in ('@s[', '@x[', '@a[', '@w[', 'gl_SampleMask'))
        return 'int' if is_whole else 'float'

    def write(self):
        files = {}
        for number, stage in enumerate(self.chain):
            own, before = stage[0] + stage[-1], self.chain[number - 1][0] + self.chain[number - 1][-1]
            is_main = stage == self.stage
            declarations, test, body = self.write_body(before, own) if is_main else ('', '', '')
            head, start, end = HEADS.get(stage, ''), '', ''
            each = '[gl_InvocationID]' if stage == 'tesc' else ''
            for type_, name, length in VARYINGS if stage != 'comp' else ():
                if number:
                    head += f'in {type_} {name}_{before}{"[]" if stage in ("tesc", "tese", "geom") else ""}{length};\n'
                if stage != 'frag':
                    head += f'out {type_} {name}_{own}{"[]" if each else ""}{length};\n'
                    start += ''.join(f'{name}_{own}{each}{part} = {type_}(2.0);\n' for part in (('[0]', '[1]') if length else ('',)))
            position = {'vert': 'gl_Position', 'tese': 'gl_Position', 'geom': 'gl_Position', 'tesc': 'gl_out[gl_InvocationID].gl_Position'}
            distance = {'tesc': 'gl_out[gl_InvocationID].'}.get(stage, '')
            if stage == 'vert':
                test += 'input start f32 1 2 3 4 | 1 2 3 4 | 1 2 3 4\n'
            if stage in position:
                start += f'{position[stage]} = {"start" if stage == "vert" else "vec4(0.0, 0.0, 0.0, 1.0)"};\n'
                start += f'{distance}gl_ClipDistance[0] = {distance}gl_ClipDistance[1] = 1.0;\n'
            if stage == 'tesc':
                start += ('patch_p[0] = patch_p[1] = vec3(1.0);\n'
                          'gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = gl_TessLevelInner[0] = 1.0;\n')
            if stage == 'geom':
                body = f'for (int v = 0; v < 3; ++v) {{\n{start}{body}EmitVertex();\n}}\n'
                start = ''
            if stage == 'frag':
                test += 'result end i32 1 | 1 | 1\n'
                end += 'colour.x += float(all); end = 1;\n'
                start += 'colour = vec4(0.0);\n'
            if stage == 'comp':
                test += 'buffer Result i32 0\nbuffer End i32 0\nresult End i32 1\n'
                head += 'layout(std430, binding = 0) buffer Result { int result; };\nlayout(std430, binding = 1) buffer End { int end; };\n'
                end += 'result = all; end = 1;\n'
            if is_main:
                test += f'uniform G i32 {" ".join(map(str, self.given))}\n'
                head += ('layout(std140) uniform G { ivec4 g[4]; };\nint found = 0, all = 0, round = 0;\n'
                         'void look(int x) { found = x; all ^= x; }\nint turn(int x) { return x * 5 + g[3].w; }\n')
            elif end:
                head += 'int all = 0;\n'
            lines = ''.join(f'// {line}\n' for line in test.splitlines())
            files[stage] = (f'#version 320 es\n{EXTENSIONS if stage != "comp" else ""}{lines}precision highp float; precision highp int;\n'
                            f'{head}{declarations}void main() {{\n{start}{body}{end}}}\n')
        return files


def run_batch(batch):
    """All with the same options, in one process."""
    number = batch[0] // BATCH
    robust = OPTIONS[number // len(CHIPS) % len(OPTIONS)]  # each chip has all of them
    options = ['--verify', '--chip', CHIPS[number % len(CHIPS)], f'-O{number // 3 % 4}', *seeds.list_options(robust)]
    with tempfile.TemporaryDirectory() as folder:
        programs = []
        for seed in batch:
            files = {f'{seed}.{stage}': text for stage, text in Program(seed).write().items()}
            seeds.save(files, folder)
            programs.append(list(files))
        return seeds.run_together(options, programs, folder)


BATCH = 20

if __name__ == '__main__':
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'programs')))
    for stage, text in Program(int(sys.argv[1])).write().items():
        print(f'// {stage}\n{text}')
