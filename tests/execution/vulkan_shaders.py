#!/usr/bin/env python3
"""Turns the OpenGL ES shaders that are here into GLSL for Vulkan, which must compute the same, and runs them.

  vulkan_shaders.py 17                        prints the program of seed 17
  vulkan_shaders.py --run 1 450 [PROCESSES]   runs these seeds, with options of the driver by chance; prints those that fail
  --from FOLDER                               takes the shaders there, too

Plain uniforms come to lie in blocks or in push constants, resources have sets and bindings, textures are apart from their
samplers, and what stages hand on has locations. Some constants get their values only from the driver. Each seed takes the next
program, and chooses anew which of these it does.

  ctest vulkan_shaders: --run 1 100
"""
import functools
import os
import random
import re
import sys

import random_blocks
import rewritten_shaders
import seeds
import shader_files
from glsl_tree import NotRead, OPAQUE, element, matrix, split
from rewritten_shaders import FOLDERS, Stage, read_words

MOST_CONSTANTS = 20
MOST_COLOURS = 8
# Inputs that no stage before writes lie behind all that one does.
UNWRITTEN = 20
INDICES = {'gl_VertexID': 'gl_VertexIndex', 'gl_InstanceID': 'gl_InstanceIndex'}

# Shaders that are for Vulkan already, and those with what only OpenGL ES has: captured outputs, the vertices that a geometry
# shader emits, counters, blend equations, names that later versions have words for, blocks that are described beforehand, the
# colours and the depth of a pixel, subsampled textures, and more digits of medium numbers than halves have.
# And one that compares what nobody has written: constants unroll its loops.
LEFT_OUT = re.compile(r'GLAPIType|constant_id|\bset *=|^// (capture|emits)|atomic_uint|__LINE__|blend_support|calcBlockInfo'
                      r'|inoutSampler|subsampled|have words for these names|out of reach|^// result profile'
                      r'|Rows of operators can be long|A number of the text is as exact|Elements that nobody has written', re.M)


class Type(random_blocks.Type):
    """A type of a shader. `members` are those of a block."""

    def __init__(self, tree, name, members=None):
        self.element, self.members, self.columns = None, None, 1
        members = members or tree.structures.get(name)
        if members:
            self.members = [(member, Type(tree, type_)) for member, type_ in members.items()]
        elif '[' in name:
            count = re.search(r'\[\s*(\d+)\s*\]', name)
            if not count:
                raise NotRead(f'the size of {name}')
            self.element, self.count = Type(tree, element(name)), int(count[1])
        elif matrix(name):
            self.columns, self.rows = matrix(name)
            self.base = 'float'
        else:
            self.base, self.rows = split(name)
            if not self.base:
                raise NotRead(f'values of {name}')

    def count_locations(self):
        if self.element:
            return self.count * self.element.count_locations()
        return sum(type_.count_locations() for _, type_ in self.members) if self.members else self.columns


def write_layout(qualifiers, words, replaced):
    """The qualifiers with these words in their layout, and without those that they replace."""
    old = [word for q in qualifiers if q.startswith('layout') for word in q[len('layout('):-1].split(',')]
    words = [*words, *(word for word in old if not re.match(replaced, word))]
    return ' '.join([f'layout({", ".join(words)})', *(q for q in qualifiers if not q.startswith('layout'))])


class Program:
    """The stages of a program while they change one after the other."""

    def __init__(self, files, seed):
        self.random = random.Random(f'vulkan {seed}')
        self.stages = [Stage(name) for name in files]
        self.options = seeds.read_needed_options(files)
        self.has_push_constants, self.has_instances, self.has_samplers, self.has_constants = (
            self.random.random() < share for share in (.5, .4, .5, .7))
        self.set = self.binding = self.constants = 0
        self.places, self.outputs = {}, None  # by name; the outputs are those of the stage before
        self.values, self.lines = self.take_values(), {}
        self.texts = [self.convert(stage) for stage in self.stages]
        self.pixels = self.show_outputs(self.stages[-1]) if self.stages[-1].extension in ('tese', 'geom') else []

    def take_values(self):
        """The words of each uniform in the test."""
        values = {}
        for stage in self.stages:
            for line in stage.test:
                _, what, *words = line.split() if line.startswith('// uniform ') else ('', '')
                if what:
                    values[words[0]] = self.read_values(words[1:])
            stage.test = [line for line in stage.test if not line.startswith(('// uniform ', '// run'))]
        return values

    @staticmethod
    def read_values(words):
        values, kind = [], None
        for word in words:
            if re.fullmatch('[fiu](8|16|32|64)', word):
                kind = word
            elif kind not in ('f32', 'i32', 'u32') or word in '|*':
                raise NotRead(f'values such as {kind} {word}')
            else:
                values += read_words(kind, word)
        return values

    def convert(self, stage):
        if stage.tree.version < 300:
            raise NotRead('an old version')
        stage.tree.directives[0] = '#version 320 es'
        if self.has_constants:
            stage.apply(self.open_constants(stage.tree))
            stage.apply(self.open_literals(stage.tree))
        stage.apply(self.put_in_blocks(stage))
        stage.apply(self.place_blocks(stage.tree))
        stage.apply(self.place_varyings(stage))
        return stage.edit(self.place_textures(stage.tree) + [
            (i, i + 1, INDICES[token]) for i, token in enumerate(stage.tree.tokens) if token in INDICES])

    def write(self):
        self.stages[0].test += [' '.join(['// run', *self.options, '--option', 'GLAPIType=1']), *self.lines.values()]
        return [(stage.extension, stage.write(text)) for stage, text in zip(self.stages, self.texts)] + self.pixels

    # Constants whose values the driver gives. The shader has others.

    def add_constant(self, type_, text):
        """Its layout, and the value in the shader."""
        self.constants += 1
        number = text.rstrip('uf')
        if type_ == 'bool':
            kind, number, other = 'i32', int(text == 'true'), 'true'
        elif type_ == 'float':
            kind, other = 'f32', f'{float(number) + 1}'
        else:
            kind, other = 'i32', f'{int(number, 0) + 1}{"u" if type_ == "uint" else ""}'
        self.lines['constant', self.constants] = f'// constant {self.constants} {kind} {number}'
        return f'layout(constant_id = {self.constants})', other

    def open_constants(self, tree):
        edits = []
        for kind, first, last, variables in tree.top:
            if kind != 'variables' or len(variables) != 1 or 'const' not in variables[0].qualifiers:
                continue
            v, value = variables[0], tree.tokens[variables[0].token + 2:last - 1]
            if split(v.type)[1] == 1 and len(value) == 1 and re.fullmatch(r'\d[\d.]*[uf]?|true|false', value[0]):
                layout, other = self.add_constant(v.type, value[0])
                edits += [(first, first, layout), (last - 2, last - 1, other)]
        return edits

    def open_literals(self, tree):
        """Numbers in functions."""
        edits = []
        for node in tree.expressions:
            if (node.kind == 'literal' and node.function and not node.is_fixed and self.constants < MOST_CONSTANTS
                    and re.fullmatch(r'\d+\.\d*|[1-9]\d{0,4}u?', node.value) and self.random.random() < .08):
                layout, other = self.add_constant(node.type, node.value)
                name = f'chosen{self.constants}'
                edits += [(0, 0, f'{layout} const highp {node.type} {name} = {other};'), (node.first, node.last, name)]
        return edits

    # Blocks

    def put_in_blocks(self, stage):
        """Plain uniforms that follow one another, as members of a block."""
        tree, groups, edits = stage.tree, [[]], []
        for kind, first, last, more in tree.top:
            if kind in ('function', 'block') or more == []:  # a structure can be the type of what follows
                groups.append([])
            elif kind == 'variables' and 'uniform' in more[0].qualifiers and not OPAQUE.match(more[0].type):
                groups[-1].append((first, last, more))
        for number, group in enumerate(filter(None, groups)):
            name = f'Uniforms{number}{stage.extension}'
            text = ' '.join(' '.join(tree.tokens[first:last]) for first, last, _ in group)
            if 'struct ' in text:
                raise NotRead('a structure in a uniform')
            text = re.sub(r'\buniform |layout \( [^)]*\) ', '', text)
            head, instance = 'uniform', ''
            if self.has_push_constants:
                self.has_push_constants, head = False, 'layout(push_constant) uniform'
            if self.has_instances:
                instance, variables = f'the{name}', {v for _, _, more in group for v in more}
                edits += [(u.first, u.last, f'{instance}.{u.value.name}') for u in tree.uses if u.value in variables]
            edits += [(*group[0][:2], f'{head} {name} {{ {text} }} {instance};'), *((*g[:2], '') for g in group[1:])]
        return edits

    def place(self, name):
        """The same for all stages."""
        if name not in self.places:
            self.places[name] = f'set = {self.set}', f'binding = {self.binding}'
            self.binding += self.random.choice([1, 1, 1, 3])
            if self.random.random() < .2:
                self.set, self.binding = self.set + 1, self.random.randrange(3)
        return self.places[name]

    def place_blocks(self, tree):
        edits = []
        for kind, first, last, more in tree.top:
            if kind != 'block':
                continue
            members, instance = more
            qualifiers = tree.globals[instance or next(iter(members))].qualifiers
            if not {'uniform', 'buffer'} & set(qualifiers):
                continue
            end = tree.tokens.index('{', first) - 1
            name, is_push = tree.tokens[end], 'layout(push_constant)' in qualifiers
            rules = 'std430' if is_push or any('std430' in q for q in qualifiers) else 'std140'
            if 'uniform' in qualifiers:
                self.fill_block(name, Type(tree, name, members), rules, 'row_major' in tree.tokens)
            if not is_push:
                edits.append((first, end, write_layout(qualifiers, [*self.place(name), rules], 'set|binding|std|shared|packed')))
        return edits

    def fill_block(self, name, block, rules, has_rows):
        """Its words in the test, which may have them already, or those of its members."""
        whole = [other for other in self.values if other.split('[')[0] == name]
        for other in whole:
            self.lines[other] = f'// uniform {other} i32 {" ".join(map(str, self.values[other]))}'
        if whole or name in self.lines:
            return
        if has_rows:
            raise NotRead('members by rows')
        words = [0] * (-(-block.layout(rules, False)[1] // 4) * 4)
        values = {other: iter(numbers) for other, numbers in self.values.items()}
        for path, _, place in block.scalars(rules, False, 0, ()):
            member = ''.join(f'[{part}]' if isinstance(part, int) else f'.{part}' for part in path)[1:]
            parts = [member[:end.start()] for end in re.finditer(r'[.[]|$', member)]
            given = next((values[n] for part in parts for n in (part, f'{name}.{part}') if n in values), iter(()))
            words[place] = next(given, 0)
        self.lines[name] = f'// uniform {name} i32 {" ".join(map(str, words))}'

    # What stages hand on

    def place_varyings(self, stage):
        """Locations for inputs and outputs. An input has that of the output with its name."""
        tree, found, edits = stage.tree, [], []
        taken, outputs = {'in': set(), 'out': set()}, {}
        for kind, first, last, more in tree.top:
            if kind == 'block':
                members, instance = more
                end = tree.tokens.index('{', first) - 1
                qualifiers = tree.globals[instance or next(iter(members))].qualifiers
                things = [(tree.tokens[end], Type(tree, '', members), '')] if {'in', 'out'} & set(qualifiers) else []
            elif kind == 'variables' and more and {'in', 'out'} & set(more[0].qualifiers):
                end, qualifiers = last, more[0].qualifiers
                things = [(v.name, Type(tree, self.get_own_type(stage, v)), f'{v.type} {v.name};') for v in more]
            else:
                continue
            way = 'in' if 'in' in qualifiers else 'out'
            location = re.search(r'location=(\d+)', ' '.join(qualifiers))
            for name, type_, text in things if things and things[0][0] != 'gl_PerVertex' else []:
                found.append((name, type_.count_locations(), way, location and int(location[1]), first, end, qualifiers, text))
        # Those that have a location keep it.
        for name, count, way, location, first, end, qualifiers, text in sorted(found, key=lambda f: f[3] is None):
            if location is None:
                location = 0 if way == 'out' or self.outputs is None else self.outputs.get(name, UNWRITTEN)
                while (way == 'out' or name not in (self.outputs or ())) and taken[way] & {*range(location, location + count)}:
                    location += 1
            taken[way] |= {*range(location, location + count)}
            if way == 'out':
                outputs[name] = location
            edits.append((first, end, f'{write_layout(qualifiers, [f"location = {location}"], "location")} {text}'))
        self.outputs = outputs
        return edits

    @staticmethod
    def get_own_type(stage, variable):
        """Without the array of the vertices."""
        is_array = stage.extension in (('tesc', 'tese', 'geom') if 'in' in variable.qualifiers else ('tesc',))
        return element(variable.type) if is_array and 'patch' not in variable.qualifiers else variable.type

    def show_outputs(self, stage):
        """Vulkan has no names for the outputs of these stages, so a fragment shader hands on what the test compares."""
        head, body = ['#version 320 es', 'precision highp float; precision highp int;'], []
        for test, i, line in [(other.test, i, line) for other in self.stages for i, line in enumerate(other.test)]:
            name = line.split()[2] if line.startswith('// result ') else ''
            if name not in self.outputs:
                if re.split(r'[.[]', name)[0] in self.outputs:
                    raise NotRead('a part of an output')
                continue
            v = stage.tree.globals[name]
            if split(v.type)[0] in (None, 'bool') or len(body) == MOST_COLOURS:
                raise NotRead('an output that is no colour')
            flat = '' if split(v.type)[0] == 'float' and 'flat' not in v.qualifiers else 'flat '
            head += [f'layout(location = {self.outputs[name]}) {flat}in {v.type} {name};',
                     f'layout(location = {len(body)}) out {v.type} shown_{name};']
            body.append(f'shown_{name} = {name};')
            test[i] = line.replace(f' {name} ', f' shown_{name} ', 1)
        return [('frag', '\n'.join([*head, f'void main() {{ {" ".join(body)} }}']) + '\n')] if body else []

    # Textures

    def place_textures(self, tree):
        """Also images. Textures can be apart from their samplers, of which there is one of each kind."""
        edits, samplers = [], set()
        for kind, first, last, more in tree.top:
            if kind != 'variables' or not more or 'uniform' not in more[0].qualifiers:
                continue
            text = ''
            for v in more:
                base, sizes = re.fullmatch(r'(\w+)(.*)', v.type).groups()
                uses = [u for u in tree.uses if u.value is v]
                if sizes:  # whole arrays can't be put together
                    uses = [n for n in tree.expressions if n.kind == 'index' and n.parts[0] in uses]
                head = write_layout(v.qualifiers, self.place(v.name), 'set|binding|location')
                if not self.has_samplers or 'sampler' not in base or 'Buffer' in base or sizes.count('[') > 1:
                    text += f'{head} {base} {v.name}{sizes};'
                    continue
                sampler = 'samplerShadow' if 'Shadow' in base else 'sampler'
                if sampler not in samplers:
                    samplers.add(sampler)
                    text += f'{write_layout([], self.place(sampler), "")} uniform {sampler} the_{sampler};'
                text += f'{head} {base.replace("sampler", "texture").replace("Shadow", "")} {v.name}{sizes};'
                edits += [edit for u in uses for edit in ((u.first, u.first, f'{base}('), (u.last, u.last, f', the_{sampler})'))]
            edits.append((first, last, text))
        return edits


@functools.lru_cache(None)
def find_programs(folders):
    """The files of each that can be turned."""
    programs = []
    for files in (files for folder in folders for files in shader_files.find_programs(folder)):
        text = ''
        for name in files if not files[0].endswith('.spv') else []:
            for path in (name, f'{name}.test'):
                if os.path.exists(path):
                    with open(path) as file:
                        text += file.read()
        if re.search(r'^(// )?result', text, re.M) and not LEFT_OUT.search(text):
            programs.append(files)
    return programs


def write_program(seed, folders):
    """The contents of its files by their names."""
    programs = find_programs(folders)
    files = programs[seed % len(programs)]
    try:
        stages = Program(files, seed).write()
    except NotRead:
        return {}
    return {f'{seed}.{extension}': text for extension, text in stages}


def options_of(seed):
    """Vulkan links stages alone only when there is no other: zgpu-exec --separate does that."""
    options = rewritten_shaders.options_of(seed)
    alone = options.index('IsSSO=1') if 'IsSSO=1' in options else len(options) + 1
    return [*options[:alone - 1], *options[alone + 1:]]


def main(words):
    if words[0] == '--run':
        return rewritten_shaders.run(write_program, FOLDERS, words, options_of)
    for name, text in write_program(int(words[0]), tuple(FOLDERS)).items():
        print(f'// {name}\n{text}')
    return 0


if __name__ == '__main__':
    sys.exit(main(sys.argv[1:]))
