#!/usr/bin/env python3
"""Writes random GLSL programs in which features meet, and runs them: what random_fragments.py has, in each stage, with
textures, images, blocks and their arrays, shared and global variables. Whatever holds values can be read, written, copied,
and handed to a function; whatever asks for a number gets it from anywhere.

  random_features.py 17                          prints the program of seed 17
  random_features.py --run 1 200 [PROCESSES]     runs these seeds; prints those that fail

  ctest random_features: --run 1 40
"""
import copy
import re
import struct
import sys
import tempfile
from collections import Counter

import random_blocks
import seeds
from feature_rows import TEXEL_PLACES
from feature_statements import LANES, Statements
from feature_types import (TEXELS, Place, Type, find, is_vector, list_uniforms, make_array, make_value, make_vector, to_word,
                           write_uniform)
from random_fragments import Dropped, Ended
from random_modules import CHIPS
from random_shaders import BATCH, CONSTANTS, choose_options, to_int, to_uint

RESULTS = 16
CHAINS = {'comp': ['comp'], 'frag': ['frag'], 'vert': ['vert', 'frag'], 'geom': ['vert', 'geom', 'frag'],
          'tesc': ['vert', 'tesc', 'tese', 'frag'], 'tese': ['vert', 'tesc', 'tese', 'frag']}
HEADS = {**dict.fromkeys(('vert', 'frag'), ''), 'comp': f'layout(local_size_x = {LANES}) in;\n',
         'tesc': 'layout(vertices = 3) out;\n', 'tese': 'layout(triangles) in;\n',
         'geom': 'layout(triangles) in;\nlayout(triangle_strip, max_vertices = 3) out;\n'}
TOGETHER = {'frag': 'write_derivative', 'comp': 'write_exchange'}  # statements that all invocations must reach
FORMATS = {'float': 'rgba32f', 'int': 'rgba32i', 'uint': 'rgba32ui'}


class Program(Statements):
    def __init__(self, seed):
        super().__init__(seed)
        self.tests = []
        self.shapes = []  # structures for places
        self.bindings = 2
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

    def write_texels(self, name, t, value):
        size, order = TEXEL_PLACES.get(t.base.split()[-1], ('2x1', [0, 1]))
        texels = ' | '.join(' '.join(repr(v if isinstance(v, float) else struct.unpack('<f', struct.pack('<I', v))[0])
                                     for v in value[n]) for n in order)
        self.tests.append(f'{"image" if "image" in t.base else "texture"} {name} {size} {texels}')

    def add_uniform(self):
        t, name = self.choose_shape(2, True), self.new_name()
        while any(part.element and part.element.element and not part.holds_opaque() for _, part in t.get_parts()):
            t = self.choose_shape(2, True)
        value = make_value(self.random, t)
        opaque = Counter()
        for path, leaf, v in list_uniforms(t, value, name):
            inner = leaf
            while inner.element:
                inner = inner.element
            if inner.base in TEXELS:
                whole = re.sub(r'(\[\d+\])+$', '', path)  # an array of arrays is one array for the driver
                for texels in (v if leaf.element else [v]):
                    self.write_texels(f'{whole}[{opaque[whole]}]' if leaf.element or path != whole else whole, inner, texels)
                    opaque[whole] += 1
            else:
                self.tests.append(write_uniform(path, leaf, v))
        if sum(opaque.values()) > self.textures:
            self.tests = [test for test in self.tests if f' {name}' not in test]
            return self.add_uniform()
        self.textures -= sum(opaque.values())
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
        for seed in batch:
            seeds.save({f'{seed}.{stage}': text for stage, text in Program(seed).write().items()}, folder)
        files = [[f'{seed}.{stage}' for stage in CHAINS[Program(seed).stage]] for seed in batch]
        return seeds.run_together(options, files, folder)


if __name__ == '__main__':
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, processes[0] if processes else 2, 'programs')))
    for stage, text in Program(int(sys.argv[1])).write().items():
        print(f'// {stage}\n{text}')
