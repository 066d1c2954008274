#!/usr/bin/env python3
"""Makes specialization constants of the constants in SPIR-V modules. They have another value until the program is linked, and
what comes out must stay the same.

  specialized_modules.py 17 FOLDER                   writes the program of seed 17 into FOLDER
  specialized_modules.py --run 1 200 [PROCESSES]     runs these seeds; prints those that fail

The modules are those of the tests and of other random scripts, for all stages. Each program is linked at once, through
pipeline libraries, or loaded from its binary.

  ctest specialized_modules: --run 1 40
"""
import functools
import os
import random
import sys
import tempfile

import random_flow
import random_matrices
import random_meshes
import random_pipelines
import random_subgroups
import random_varyings
import rewritten_modules
import rewritten_shaders
import seeds
import shader_files
from rewritten_modules import (CHAIN, CONSTANT, DECORATE, TYPE_ARRAY, TYPE_BOOL, TYPE_FLOAT, TYPE_FUNCTION, TYPE_INT,
                               TYPE_POINTER, TYPE_STRUCT, TYPE_VECTOR, Module)

TRUE, FALSE, COMPOSITE, SPEC_TRUE, SPEC_CONSTANT, SPEC_COMPOSITE, SPEC_OP = 41, 42, 44, 48, 50, 51, 52
ADD, SUBTRACT, XOR, TYPE_MATRIX = 128, 130, 198, 4456
EXECUTION_MODE, LOCAL_SIZE, WORKGROUP_SIZE = 16, 17, 25
WAYS = [[], [], ['--stored'], ['--libraries'], ['--libraries=modules'], ['--replayed']]

# Where the mask of an image operation stands. Behind it are levels, offsets and samples.
IMAGE_MASKS = {**{n: 5 for n in (87, 88, 91, 92, 95, 98)}, **{n: 6 for n in (89, 90, 93, 94, 96, 97)}}
GATHER, BARRIERS = 96, (224, 225)
# Operands of subgroup operations that may be constants: values, other invocations, sizes of clusters.
GROUP_READS = {**{n: [4, 5] for n in (337, 345, 346, 347, 348, 365, 366)}, **{n: [5, 6] for n in range(349, 365)}, 4431: [4, 5, 6]}


class Specializer:
    def __init__(self, data, rng, first_id):
        self.module, self.random, self.spec_id, self.lines = Module(data), rng, first_id, []
        code = self.module.code
        self.types = {i[1]: i for i in code if TYPE_BOOL <= i[0] <= TYPE_POINTER or i[0] == TYPE_MATRIX}
        first = next(n for n, i in enumerate(code) if TYPE_BOOL - 1 <= i[0] <= TYPE_FUNCTION)
        self.type_of = {i[2]: i[1] for i in code[first:] if len(i) > 2 and i[0] > TYPE_FUNCTION and i[1] in self.types}
        self.constants = {i[2]: i for i in code if i[0] in (TRUE, FALSE, CONSTANT)}

    def run(self):
        share = self.random.choice([0.05, 0.2, 0.5])
        for instruction in list(self.module.code):
            for place in self.list_places(instruction):
                if instruction[place] in self.constants and self.random.random() < share:
                    # Drivers count resources themselves, and ours computes nothing.
                    may_compute = instruction[0] != TYPE_ARRAY or self.types[instruction[2]][0] <= TYPE_VECTOR
                    instruction[place] = self.specialize(instruction[place], may_compute)
        # What holds such a constant is one itself.
        special = set()
        for i in self.module.code:
            if i[0] == COMPOSITE and special.intersection(i[3:]):
                i[0] = SPEC_COMPOSITE
            if SPEC_TRUE <= i[0] <= SPEC_OP:
                special.add(i[2])
        self.specialize_group()
        return self.module.pack()

    def list_places(self, instruction):
        """Where a constant may be one that the driver sets."""
        opcode = instruction[0]
        if opcode in (TYPE_ARRAY, COMPOSITE):
            return range(3, len(instruction))
        if opcode in BARRIERS:  # scopes, and kinds of memory
            return range(1, len(instruction))
        if opcode in GROUP_READS:
            return [p for p in GROUP_READS[opcode] if p < len(instruction)]
        if opcode in IMAGE_MASKS:
            mask = IMAGE_MASKS[opcode]
            return [mask - 1] * (opcode == GATHER) + list(range(mask + 1, len(instruction)))
        if opcode in (CHAIN, CHAIN + 1):
            return self.list_indices(instruction)
        if opcode == 12:
            return range(5, len(instruction)) if instruction[4] not in rewritten_modules.POINTER_FUNCTIONS else []
        if opcode in rewritten_modules.READS:
            return [p + 1 for p in rewritten_modules.READS[opcode]]
        return range(rewritten_modules.READS_FROM.get(opcode, len(instruction)) + 1, len(instruction))

    def list_indices(self, chain):
        """Members of structures are fixed."""
        places, inner = [], self.types[self.type_of[chain[3]]][3]
        for place in range(4, len(chain)):
            kind = self.types[inner]
            if kind[0] == TYPE_STRUCT:
                inner = kind[2 + self.constants[chain[place]][3]]
            else:
                inner = kind[2]
                places.append(place)
        return places

    def add(self, number, *instruction):
        """Behind the constant `number`, so that it stands in front of all who read that."""
        code = self.module.code
        at = next(n for n, i in enumerate(code) if len(i) > 2 and i[2] == number and TRUE <= i[0] <= SPEC_OP) + 1
        new = self.module.new_id()
        code.insert(at, [*instruction[:2], new, *instruction[2:]])
        return new

    def declare_special(self, number, kind, value, default):
        """The driver gives `value`, a list of words. Without it the constant has `default`."""
        name = self.types[kind][0]
        if name == TYPE_BOOL:
            new = self.add(number, SPEC_TRUE + (not default[0]), kind)
        else:
            new = self.add(number, SPEC_CONSTANT, kind, *default)
        self.spec_id += 1
        self.module.decorate([DECORATE, new, 1, self.spec_id])
        if value != default:
            self.lines.append(f'constant {self.spec_id} i32 {" ".join(map(str, value))}')
        return new

    def specialize(self, number, may_compute=True):
        """Returns a constant of the same value that the compiler learns with the link."""
        r, original = self.random, self.constants[number]
        kind, words = original[1], original[3:] or [int(original[0] == TRUE)]
        name, *form = self.types[kind]
        if name == TYPE_BOOL:
            return self.declare_special(number, kind, words, [r.randrange(2)])
        if name == TYPE_FLOAT:
            return self.declare_special(number, kind, words, r.choice([words, [0x3C00] if form[1] == 16 else [0x40A00000]]))
        # Lengths and sizes need more than 0, and clusters a power of 2.
        default = r.choice([words, [r.choice([1, 2, 4, 8])] + [0] * (len(words) - 1)])
        if form[1] != 32 or not may_compute or r.random() < 0.6:
            return self.declare_special(number, kind, words, default)
        other = r.choice([1, 2, 3, 64, 1 << 31])
        opcode = r.choice([ADD, SUBTRACT, XOR])
        undone = {ADD: words[0] - other, SUBTRACT: words[0] + other, XOR: words[0] ^ other}[opcode] & 0xFFFFFFFF
        undone_default = {ADD: default[0] - other, SUBTRACT: default[0] + other, XOR: default[0] ^ other}[opcode] & 0xFFFFFFFF
        first = self.declare_special(number, kind, [undone], [undone_default])
        second = self.add(number, CONSTANT, kind, other)  # it stands in front of `first`
        return self.add(first, SPEC_OP, kind, opcode, first, second)

    def specialize_group(self):
        """The sides of the work-group."""
        m = self.module
        mode = next((i for i in m.code if i[0] == EXECUTION_MODE and i[2] == LOCAL_SIZE), None)
        has_own = any(i[0] == DECORATE and i[2:] == [11, WORKGROUP_SIZE] for i in m.code)
        if not mode or has_own or self.random.random() < 0.4:
            return
        uint = m.declare(TYPE_INT, 32, 0)
        vector = m.declare(TYPE_VECTOR, uint, 3)
        self.types = {i[1]: i for i in m.code if TYPE_BOOL <= i[0] <= TYPE_POINTER or i[0] == TYPE_MATRIX}
        sides = []
        for side in mode[3:]:
            number = m.add_global(CONSTANT, side, result=uint)
            self.constants[number] = [CONSTANT, uint, number, side]
            sides.append(self.specialize(number) if self.random.random() < 0.7 else number)
        m.decorate([DECORATE, m.add_global(SPEC_COMPOSITE, *sides, result=vector), 11, WORKGROUP_SIZE])


def read_program(files):
    program = {}
    for path in files:
        for name in (path, f'{path}.test'):
            if os.path.exists(name):
                with open(name, 'rb') as file:
                    program[os.path.basename(name)] = file.read() if name == path else file.read().decode()
    return program


@functools.lru_cache(None)
def find_programs():
    """The tests of several stages, all in SPIR-V, that need no options."""
    found = []
    for folder in rewritten_modules.FOLDERS:
        for files in shader_files.find_programs(folder):
            if len(files) > 1 and all(f.endswith('.spv') for f in files):
                texts = [t for name, t in read_program(files).items() if name.endswith('.test')]
                if texts and not any('run ' in t for t in texts):
                    found.append(files)
    return found


BATCH = 10


def is_new_hardware(seed):
    """Matrices, mesh shaders and rays, which only some chips have."""
    return seed // BATCH % 5 == 4


def decode_tests(files):
    return {name: data.decode() if isinstance(data, bytes) and name.endswith('.test') else data for name, data in files.items()}


def choose_program(seed):
    """The files of a program."""
    rng = random.Random(f'special {seed}')
    if is_new_hardware(seed):
        kind = rng.random()
        if kind < .3:
            return random_matrices.write_programs(seed)[0]
        if kind < .5:
            while not (pipelines := random_pipelines.write(seed)):
                seed += 1000000
            return decode_tests(pipelines[0])
        while (plan := random_meshes.Plan(seed)).views > 1 or plan.is_robust:  # which would need options of its own
            seed += 1000000
        return decode_tests(next(random_meshes.write(seed)))
    way = rng.randrange(6)
    if way < 2:
        return random_flow.write(seed)
    if way == 2:
        return random_subgroups.write(seed)
    if way == 3:
        return random_varyings.write_program(seed)[0]
    lone = rewritten_modules.find_modules(tuple(rewritten_modules.FOLDERS))
    return read_program([rng.choice(lone)] if way == 4 else rng.choice(find_programs()))


def write(seed):
    rng = random.Random(f'specialized {seed}')
    files, lines = choose_program(seed), []
    for stage, name in enumerate(n for n in files if n.endswith('.spv')):
        specializer = Specializer(files[name], rng, 10000 * (stage + 1))
        files[name] = specializer.run()
        lines += specializer.lines
    test = next(name for name in files if name.endswith('.test'))
    mark = '// ' if files[test].startswith('//') else ''
    files[test] = files[test].rstrip('\n') + '\n' + ''.join(f'{mark}{line}\n' for line in lines)
    return {name if name[0].isdigit() else f'{seed}.{name}': data for name, data in files.items()}


# Options by which programs have no colours, or capture in another way.
OTHER_RESULTS = ['HasNoColorAttachment', 'TFDataIsInterleaved']


def run_batch(batch):
    kinds = [[seed for seed in batch if is_new_hardware(seed) == is_new] for is_new in (False, True)]
    return [report for kind in kinds if kind for report in run_alike(kind)]


def run_alike(batch):
    """All in one process, with the same options."""
    way = WAYS[batch[0] // BATCH % len(WAYS)]
    options = [f'-O{batch[0] // BATCH % 4}', '--option', 'EnableNative8bSSBO=1']
    if not is_new_hardware(batch[0]):
        options = rewritten_shaders.options_of(batch[0])
    for name in OTHER_RESULTS:
        if f'{name}=1' in options:
            at = options.index(f'{name}=1')
            del options[at - 1:at + 1]
    if '--libraries' in ' '.join(way):  # the driver has its own options for these
        options = options[:3]
    with tempfile.TemporaryDirectory() as folder:
        files = []
        for seed in batch:
            seeds.save(program := write(seed), folder)
            files.append([name for name in program if not name.endswith('.test')])
        return seeds.run_together([*options, *way], files, folder)


if __name__ == '__main__':
    if sys.argv[1][0] != '-':
        seeds.save(write(int(sys.argv[1])), sys.argv[2])
    else:
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'programs')))
