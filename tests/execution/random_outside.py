#!/usr/bin/env python3
"""Writes shaders that nobody trusts, in GLSL and SPIR-V. They read and write at any index, and where nobody has written yet.

  random_outside.py 17                         prints the shader of seed 17
  random_outside.py --run 1 200 [PROCESSES]    runs these seeds; prints those that fail

Arrays lie in private and shared memory, in tables, uniforms, blocks and textures. The executor reports accesses to what isn't the
shader's, and reads of what nobody has set. What comes out doesn't matter, but the shader must reach its end.

  ctest random_outside: --run 1 60
  ctest outside_known_row: --run 4444 4444
"""
import itertools
import random
import sys
import tempfile

import random_indices
import seeds
from random_copies import FUNCTION, PRIVATE, SCALARS, STORAGE, UNIFORM, WORKGROUP, get_type
from random_modules import CHIPS
from spirv_writer import encode

LARGEST = 1000
END = 30  # where a shader says that it has ended
TYPES = ['int', 'uint', 'float', 'vec4', 'ivec2', 'uvec3', 'S', 'mat2']
# The parts of a type that are numbers, and how one is made of a number.
PARTS = {'int': [''], 'uint': [''], 'float': [''], 'vec4': ['.x', '.w'], 'ivec2': ['.y'], 'uvec3': ['.x', '.z'],
         'S': ['.a', '.b[{}]', '.c.z'], 'mat2': ['[0].x', '[1][{} & 1]']}
MAKERS = {'int': '{}', 'uint': 'uint({})', 'float': 'float({})', 'vec4': 'vec4({})', 'ivec2': 'ivec2({})', 'uvec3': 'uvec3({})',
          'S': 'S({0}, int[3]({0}, {0}, {0}), vec3({0}))', 'mat2': 'mat2({0}, {0}, {0}, {0})'}
OPTIONS = ['EnableRobustBufferAccess', 'EnableRobustBufferAccess2', 'EnableLMOOBCheck']


def get_option(seed):
    return OPTIONS[seed % 3]


def choose_number(r):
    return r.choice([r.randrange(4), r.randrange(300), r.randrange(70000), -r.randrange(1, 9), r.randrange(-2**31, 2**31),
                     2**31 - 1, -2**31, 1 << r.randrange(31)])


class Shader:
    def __init__(self, seed):
        self.random = r = random.Random(seed)
        self.option = get_option(seed)
        self.is_compute = r.random() < .7
        self.invocations = r.choice([1, 8, 40, 64]) if self.is_compute else 1
        self.globals, self.locals, self.test, self.body = [], [], [], []
        self.arrays = []  # name, lengths, type, whether it can be written, whether any index will do
        self.textures = 0
        self.given = [choose_number(r) for _ in range(16)]
        for n in range(r.randint(1, 5)):
            self.add_array(f'a{n}')
        for _ in range(r.randint(2, 12)):
            self.add_statement()

    def add_array(self, name):
        r = self.random
        place = r.choice(['private', 'private', 'private', 'table', 'uniform', 'block', 'texture'] +
                         ['shared', 'shared', 'buffer', 'buffer'] * self.is_compute)
        type, lengths = r.choice(TYPES), [r.choice([1, 2, 3, 7, 16, 33, 64, 130]) for _ in range(r.choice([1, 1, 1, 2]))]
        lengths[1:] = [r.randint(1, 4) for _ in lengths[1:]]
        suffix = ''.join(f'[{n}]' for n in lengths)
        if place == 'texture':
            if self.textures + lengths[0] > 12:
                return
            self.textures += lengths[0]
            self.globals.append(f'uniform sampler2D {name}[{lengths[0]}];')
            self.test += [f'texture {name}[{n}] 1x1 {n} 1 2 3' for n in range(lengths[0])]
            self.arrays.append((name, lengths[:1], 'texture', False, True))
            return
        if place in ('table', 'uniform', 'block', 'buffer'):  # with plain numbers
            type = r.choice(['int', 'uint', 'float'])
        count = lengths[0] * (lengths[1] if len(lengths) > 1 else 1)
        letter = {'int': 'i32', 'uint': 'u32', 'float': 'f32'}.get(type)
        if place == 'table':
            lengths, count = lengths[:1], lengths[0]
            values = ', '.join(f'{type}({r.randrange(LARGEST)})' for _ in range(count))
            self.globals.append(f'const {type} {name}[{count}] = {type}[]({values});')
        elif place == 'uniform':
            lengths = lengths[:1]
            self.globals.append(f'uniform {type} {name}[{lengths[0]}];')
            self.test.append(f'uniform {name} {letter} {lengths[0]} * {r.randrange(LARGEST)}')
        elif place in ('block', 'buffer'):
            lengths = lengths[:1]
            kind, words = ('uniform', 4 * lengths[0]) if place == 'block' else ('buffer', lengths[0])
            layout = 'std140' if place == 'block' else 'std430'
            self.globals.append(f'layout({layout}, binding = {len(self.arrays) + 1}) {kind} {name.upper()} {{ '
                                f'{type} {name}[{lengths[0]}]; }};')
            self.test.append(f'{kind} {name.upper()} {letter} {words} * {r.randrange(LARGEST)}')
        elif place == 'shared':
            if 4 * 8 * count > 8000:
                return
            self.globals.append(f'shared {type} {name}{suffix};')
        else:
            (self.locals if r.random() < .7 else self.globals).append(f'{type} {name}{suffix};')
        # Only robust access says something about buffers and uniforms.
        is_free = place in ('private', 'table', 'shared') or self.option != 'EnableLMOOBCheck'
        # Several waves would write to the same places.
        is_writable = place == 'private' or (place in ('shared', 'buffer') and self.invocations <= 32)
        self.arrays.append((name, lengths, type, is_writable, is_free))

    def make_index(self, length, is_free, is_uniform=False):
        r = self.random
        index = f'g[{r.randrange(16)}].x'
        if not is_uniform:
            index = r.choice([index, index, f'({index} + id)', f'(id * {r.randint(1, 50)})', f'({index} * 3)', 'found',
                              f'({index} >> 3)',                              f'g[{index} & 15].x', f'({index} - {r.randrange(20)})'])
        return index if is_free else f'int(uint({index}) % {length}u)'

    def choose_element(self):
        name, lengths, type, is_writable, is_free = self.random.choice(self.arrays)
        path = ''.join(f'[{self.make_index(n, is_free, type == "texture")}]' for n in lengths)
        return name + path, type, is_writable, is_free

    def get_part(self, type):
        r = self.random
        part = r.choice(PARTS[type])
        return part.format(self.make_index(3, True) if type == 'S' else 'id')

    def add_statement(self):
        r = self.random
        if not self.arrays:
            return
        element, type, is_writable, is_free = self.choose_element()
        way = r.random()
        if type == 'texture':
            self.body.append(f'look(texture({element}, vec2(0.5)).x);')
        elif is_writable and way < .4:
            value = f'(({self.make_index(9, True)}) & 511)'
            if r.random() < .5 and type != 'mat2':
                part = self.get_part(type)
                kind = {'S.c': 'float', 'vec': 'float', 'uve': 'uint', 'uin': 'uint', 'flo': 'float'}.get(
                    'S.c' if part.startswith('.c') else type[:3], 'int')
                self.body.append(f'{element}{part} = {kind}({value});')
            else:
                self.body.append(f'{element} = {MAKERS[type].format(value)};')
        elif way < .5 and is_writable and is_free:
            first = r.randrange(4)
            text = f'{element.split("[")[0]}[i * {r.randint(1, 3)}]' if element.count('[') == 1 else element
            self.body.append(f'for (int i = {first}; i < (g[{r.randrange(16)}].x & 63) + {first}; ++i) '
                             f'{text} = {MAKERS[type].format("(i & 255)")};')
        elif self.is_compute and way < .6:
            self.body.append('barrier();')
        else:
            self.body.append(f'look({element}{self.get_part(type)});')

    def get_text(self):
        look = ''.join(f'void look({t} x) {{ found = int(x); all ^= found; }}\n' for t in ['int', 'uint', 'float'])
        own = [f'run --option {self.option}=1', f'result {"End" if self.is_compute else "end"} i32 1',
               f'uniform G i32 {" ".join(f"{n} 0 0 0" for n in self.given)}', *self.test]
        if self.is_compute:
            own += [f'buffer Result i32 {self.invocations} * 7', 'buffer End i32 0']
            head = (f'layout(local_size_x = {self.invocations}) in;\n'
                    'layout(std430, binding = 0) buffer Result { int result[]; };\n'
                    f'layout(std430, binding = {END}) buffer End {{ int end; }};\n')
            first, last = 'int id = int(gl_LocalInvocationIndex);', 'result[id] = all; end = 1;'
        else:
            head = 'layout(location = 0) out int colour; layout(location = 1) out int end;\n'
            first, last = 'int id = int(gl_FragCoord.x);', 'colour = all; end = 1;'
        return ('#version 320 es\n' + ''.join(f'// {line}\n' for line in own) +
                'precision highp float; precision highp int;\n' + head +
                'struct S { int a; int b[3]; vec3 c; };\nlayout(std140) uniform G { ivec4 g[16]; };\nint found = 0, all = 0;\n' +
                '\n'.join(self.globals) + '\n' + look + 'void main() {\n  ' +
                '\n  '.join([first, *self.locals, *self.body, last]) + '\n}\n')


class Module(random_indices.Module):
    """SPIR-V that reads and writes the places of random_indices.py by any index."""

    def __init__(self, seed):
        self.storages = {WORKGROUP: 3, PRIVATE: 3, FUNCTION: 4}
        if get_option(seed) != 'EnableLMOOBCheck':  # it says nothing about buffers
            self.storages |= {STORAGE: 2, UNIFORM: 2}
        super().__init__(seed)

    def make_index(self, _):
        width, is_signed = self.random.choice(random_indices.WIDTHS), self.random.random() < .5
        return self.disguise(self.make_integer(choose_number(self.random), width, is_signed), width, is_signed)

    def write(self):
        super().write()
        self.body += encode(62, self.get_word(self.declare_words(END), 0), self.constant(1))

    def chain(self, p, copy, path, known=None):
        """Some pointers to shared memory are chosen from two, and step on from there."""
        pointer = super().chain(p, copy, path, known)
        if p.storage != WORKGROUP:
            return pointer
        type = self.declare(32, p.storage, self.id(get_type(p.type, path)))
        if self.random.random() < .3:
            pointer = self.emit(random_indices.SELECT, type, self.truth, pointer, super().chain(p, copy, path, known))
        is_element = path and get_type(p.type, path[:-1]).form == 'array'
        return self.emit(67, type, pointer, self.make_index(0)) if is_element and self.random.random() < .5 else pointer

    def fill_variable(self, p):
        if self.random.random() < .6:
            super().fill_variable(p)

    def check(self, type, found, wanted):
        """It only has to read."""
        while type.children:
            i = self.random.randrange(len(type.children))
            found, type = self.emit(81, self.id(type.children[i]), found, i), type.children[i]
        is_equal = 180 if type.form in ('float', 'half') else 170
        is_first = self.emit(is_equal, self.declare(20), found, self.compose(type, self.number))
        self.found = self.emit(random_indices.SELECT, self.declare(*SCALARS['uint']), is_first, self.constant(1), self.found)


def write(seed):
    """The files of a seed. The first is the program."""
    if seed % 4 == 0:
        module = Module(seed)
        test = ''.join(line for p in module.places for line in p.write_test(seed) if not line.startswith('result'))
        return {f'{seed}.comp.spv': module.get_bytes(),
                f'{seed}.comp.spv.test': f'run --option {get_option(seed)}=1\nbuffer 0.0 i32 0\n'
                                         f'buffer 0.{END} i32 0\nresult 0.{END} i32 1\n'
                                         f'buffer 0.1 i32 {" ".join(map(str, module.parameters))}\n{test}'}
    shader = Shader(seed)
    return {f'{seed}.{"comp" if shader.is_compute else "frag"}': shader.get_text()}


def run_batch(batch):
    """A third of them has the same option. Every other batch of modules may find buffers by their addresses."""
    reports, number = [], batch[0] // BATCH
    for option, is_module in itertools.product(OPTIONS, (False, True)):
        programs = [write(seed) for seed in batch if get_option(seed) == option and (seed % 4 == 0) == is_module]
        if not programs:
            continue
        options = ['--chip', CHIPS[number % len(CHIPS)], f'-O{number % 4}', '--option', f'{option}=1']
        if is_module and number % 2:
            options += ['--option', 'EnableBindlessRWBuffer=1', '--option', 'EnableDirectSSBOViaPhyAddr=1']
        with tempfile.TemporaryDirectory() as folder:
            for files in programs:
                seeds.save(files, folder)
            reports += seeds.run_together(options, [[next(iter(files))] for files in programs], folder)
    return reports


BATCH = 30

if __name__ == '__main__':
    if sys.argv[1:2] == ['--run']:
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'shaders')))
    sys.stdout.write(list(write(int(sys.argv[1])).values())[-1])
