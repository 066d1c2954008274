#!/usr/bin/env python3
"""Does to SPIR-V what rewritten_shaders.py does to GLSL: the modules that are here must give the same after each rewrite.

  rewritten_modules.py 17 FOLDER                   writes the module of seed 17 into FOLDER
  rewritten_modules.py --run 1 200 [PROCESSES]     runs these seeds; prints those that fail
  --from FOLDER                                    takes the modules there, too

After an instruction its value takes a detour: through arithmetic that changes nothing, through memory, a function, or a PHI
whose other side never runs. What comes behind reads what is left of it.

  ctest rewritten_modules: --run 1 50
"""
import functools
import os
import random
import struct
import sys

import rewritten_shaders
import shader_files
from seeds import save
from spirv_writer import encode

FOLDERS = [f'{rewritten_shaders.HERE}/shaders', f'{rewritten_shaders.HERE}/programs']
HIDDEN_SET, HIDDEN_BINDING = 3, 77  # where no test has anything
HIDDEN = 'f32 1 0 2 0.5'  # what the compiler doesn't know: one, zero
MOST_WORDS = 30000

ENTRY_POINT, TYPE_BOOL, TYPE_INT, TYPE_FLOAT, TYPE_VECTOR, TYPE_ARRAY, TYPE_STRUCT, TYPE_POINTER, TYPE_FUNCTION = (
    15, 20, 21, 22, 23, 28, 30, 32, 33)
CONSTANT, CONSTANT_NULL, FUNCTION, PARAMETER, FUNCTION_END, CALL, VARIABLE, LOAD, STORE, CHAIN, DECORATE, MEMBER_DECORATE = (
    43, 46, 54, 55, 56, 57, 59, 61, 62, 65, 71, 72)
CONSTRUCT, EXTRACT, COPY, SELECT, PHI, LOOP_MERGE, SELECTION_MERGE, LABEL, BRANCH, BRANCH_IF, KILL, RETURN_VALUE = (
    80, 81, 83, 169, 245, 246, 247, 248, 249, 250, 252, 254)
F_GREATER = 186
UNIFORM, FUNCTION_STORAGE = 2, 7

# Constants that the driver sets, and what few chips have: matrices, values of a quad, and processed images.
LEFT_OUT = {*range(48, 53), 365, 366, 4456, *range(4480, 4504)}

# Where instructions read values: from this operand on, or these. All others keep what they read.
READS_FROM = {**{n: 2 for n in [*range(109, 116), 124, *range(126, 149), *range(154, 192), *range(194, 206), *range(207, 216),
                                CONSTRUCT]}, CALL: 3}
READS = {STORE: [1], RETURN_VALUE: [0], EXTRACT: [2], 79: [2, 3], 87: [3], 88: [3], BRANCH_IF: [0]}
POINTER_FUNCTIONS = 35, 51, 76, 77, 78  # of GLSL.std.450


class Module:
    def __init__(self, data):
        words = struct.unpack(f'<{len(data) // 4}I', data)
        self.head, self.code, at = list(words[:5]), [], 5
        while at < len(words):
            size = words[at] >> 16
            self.code.append([words[at] & 0xFFFF, *words[at + 1:at + size]])
            at += size
        self.hidden = None

    def pack(self):
        words = list(self.head)
        for opcode, *operands in self.code:
            words += encode(opcode, *operands)
        return struct.pack(f'<{len(words)}I', *words)

    def new_id(self):
        self.head[3] += 1
        return self.head[3] - 1

    def find(self, *words):
        """The id of a type, which has to be the only one of its kind."""
        return next((i[1] for i in self.code if i[0] == words[0] and i[2:] == list(words[1:])), None)

    def add_global(self, opcode, *operands, result=None):
        new = self.new_id()
        at = next(n for n, i in enumerate(self.code) if i[0] == FUNCTION)
        self.code.insert(at, [opcode, *([result] if result else []), new, *operands])
        return new

    def declare(self, *words):
        return self.find(*words) or self.add_global(*words)

    def constant(self, value):
        type_ = self.declare(TYPE_INT, 32, 0)
        return next((i[2] for i in self.code if i[0] == CONSTANT and i[1] == type_ and i[3] == value), None) or self.add_global(
            CONSTANT, value, result=type_)

    def decorate(self, *instructions):
        at = next(n for n, i in enumerate(self.code) if TYPE_BOOL - 1 <= i[0] <= 39)
        self.code[at:at] = map(list, instructions)

    def get_hidden(self):
        """The uniform block with the values that the compiler doesn't know."""
        if not self.hidden:
            four = self.declare(TYPE_VECTOR, self.declare(TYPE_FLOAT, 32), 4)
            block = self.add_global(TYPE_STRUCT, four)
            self.hidden = self.add_global(VARIABLE, UNIFORM, result=self.add_global(TYPE_POINTER, UNIFORM, block))
            self.decorate([DECORATE, block, 2], [MEMBER_DECORATE, block, 0, 35, 0],
                          [DECORATE, self.hidden, 34, HIDDEN_SET], [DECORATE, self.hidden, 33, HIDDEN_BINDING])
            if self.head[1] >= 0x10400:
                for i in self.code:
                    if i[0] == ENTRY_POINT:
                        i.append(self.hidden)
        return self.hidden


class Detour:
    """New instructions behind one that gives `value`."""

    def __init__(self, module, rng, at, label):
        self.module, self.random, self.label = module, rng, label
        self.type, self.value = module.code[at][1:3]
        self.new, self.variables, self.functions = [], [], []
        kinds = {i[1]: i for i in module.code if TYPE_BOOL <= i[0] <= TYPE_VECTOR}
        self.kind = kinds.get(self.type)
        self.size = 1
        if self.kind and self.kind[0] == TYPE_VECTOR:
            self.size, self.kind = self.kind[3], kinds.get(self.kind[2])
        self.is_possible = bool(self.kind) and (self.kind[0] == TYPE_BOOL or self.kind[2] == 32)

    def emit(self, opcode, type_, *operands):
        new = self.module.new_id()
        self.new.append([opcode, type_, new, *operands])
        return new

    def load_hidden(self, component):
        m = self.module
        float_ = m.declare(TYPE_FLOAT, 32)
        place = self.emit(CHAIN, m.add_global(TYPE_POINTER, UNIFORM, float_), m.get_hidden(), m.constant(0), m.constant(component))
        return self.emit(LOAD, float_, place)

    def spread(self, value):
        return value if self.size == 1 else self.emit(CONSTRUCT, self.type, *[value] * self.size)

    def load_truth(self):
        one, zero = self.load_hidden(0), self.load_hidden(1)
        return self.emit(F_GREATER, self.module.declare(TYPE_BOOL), one, zero)

    def write_arithmetic(self):
        if self.kind[0] == TYPE_FLOAT:
            opcode, component = self.random.choice([(133, 0), (131, 1), (136, 0), (127, None)])
        elif self.kind[0] == TYPE_INT:
            opcode, component = self.random.choice([(128, 1), (130, 1), (198, 1), (132, 0), (200, None), (126, None)])
        else:
            return self.emit(168, self.type, self.emit(168, self.type, self.value))
        if component is None:
            return self.emit(opcode, self.type, self.emit(opcode, self.type, self.value))
        other = self.load_hidden(component)
        if self.kind[0] == TYPE_INT:
            other = self.emit(110 if self.kind[3] else 109, self.kind[1], other)
        return self.emit(opcode, self.type, self.value, self.spread(other))

    def write_choice(self):
        null = self.module.add_global(CONSTANT_NULL, result=self.type)
        truth = self.load_truth()
        if self.size > 1:
            truth = self.emit(CONSTRUCT, self.module.declare(TYPE_VECTOR, self.module.declare(TYPE_BOOL), self.size), *[truth] * self.size)
        return self.emit(SELECT, self.type, truth, self.value, null)

    def write_memory(self):
        """An array, whose index nobody knows."""
        m = self.module
        array = m.add_global(TYPE_ARRAY, self.type, m.constant(self.random.choice([2, 3, 5])))
        variable = m.new_id()
        self.variables.append([VARIABLE, m.add_global(TYPE_POINTER, FUNCTION_STORAGE, array), variable, FUNCTION_STORAGE])
        pointer = m.add_global(TYPE_POINTER, FUNCTION_STORAGE, self.type)
        places = [m.constant(1), self.emit(109, m.declare(TYPE_INT, 32, 0), self.load_hidden(0))]
        self.random.shuffle(places)
        self.new.append([STORE, self.emit(CHAIN, pointer, variable, places[0]), self.value])
        return self.emit(LOAD, self.type, self.emit(CHAIN, pointer, variable, places[1]))

    def write_parts(self):
        if self.size == 1:
            return self.emit(COPY, self.type, self.value)
        parts = [self.emit(EXTRACT, self.kind[1], self.value, i) for i in range(self.size)]
        return self.emit(CONSTRUCT, self.type, *parts)

    def write_call(self):
        m = self.module
        function, parameter = m.new_id(), m.new_id()
        kind = m.declare(TYPE_FUNCTION, self.type, self.type)
        self.functions += [[FUNCTION, self.type, function, 0, kind], [PARAMETER, self.type, parameter], [LABEL, m.new_id()],
                           [RETURN_VALUE, parameter], [FUNCTION_END]]
        return self.emit(CALL, self.type, function, self.value)

    def write_branch(self):
        """The block ends here. What follows it belongs to a new one."""
        truth, dead, rest = self.load_truth(), self.module.new_id(), self.module.new_id()
        self.new += [[SELECTION_MERGE, rest, 0], [BRANCH_IF, truth, rest, dead], [LABEL, dead]]
        null = self.module.add_global(CONSTANT_NULL, result=self.type)
        self.new += [[BRANCH, rest], [LABEL, rest]]
        former, self.label = self.label, rest
        return self.emit(PHI, self.type, self.value, former, null, dead)


def rewrite(module, rng):
    """Returns whether there was a place for it."""
    start = next(n for n, i in enumerate(module.code) if i[0] == FUNCTION)
    valued = {*range(109, 116), 124, *range(126, 149), *range(154, 192), *range(194, 201), EXTRACT, CONSTRUCT, LOAD, CALL, PHI, 12,
              79, 87, 88}
    places = [n for n in range(start, len(module.code)) if module.code[n][0] in valued]
    if not places:
        return False
    at = rng.choice(places)
    label = next(module.code[n] for n in range(at, start, -1) if module.code[n][0] == LABEL)
    detour = Detour(module, rng, at, label[1])
    if not detour.is_possible:
        return False
    # The instruction itself, since what the detour needs is declared in front of it.
    definition = module.code[at]
    behind = next(i for i in module.code[at + 1:] if i[0] != PHI)
    end = next(i for i in module.code[at:] if i[0] in (LOOP_MERGE, *range(BRANCH, 256)))
    kinds = [Detour.write_arithmetic, Detour.write_choice, Detour.write_memory, Detour.write_parts, Detour.write_call]
    value = rng.choice(kinds + [Detour.write_branch] * 3 * (end[0] != LOOP_MERGE))(detour)

    where = next(n for n, i in enumerate(module.code) if i is behind)
    entry = max(n for n in range(where) if module.code[n][0] == FUNCTION)
    last = next(n for n in range(where, len(module.code)) if module.code[n][0] == FUNCTION_END)
    for n in range(where, last):
        replace_reads(module.code[n], definition[2], value)
    if detour.label != label[1]:
        for i in module.code[entry:last]:
            if i[0] == PHI:
                i[4::2] = [detour.label if w == label[1] else w for w in i[4::2]]
    module.code[where:where] = detour.new
    first = next(n for n in range(entry, len(module.code)) if module.code[n][0] == LABEL) + 1
    module.code[first:first] = detour.variables
    module.code += detour.functions
    return True


def replace_reads(instruction, old, new):
    opcode = instruction[0]
    if opcode == 12:
        places = range(5, len(instruction)) if instruction[4] not in POINTER_FUNCTIONS else []
    elif opcode in READS:
        places = [p + 1 for p in READS[opcode]]
    else:
        places = range(READS_FROM.get(opcode, len(instruction)) + 1, len(instruction))
    for place in places:
        if instruction[place] == old:
            instruction[place] = new


@functools.lru_cache(None)
def find_modules(folders):
    """Lone modules with results to compare."""
    # What relaxed.comp gives depends on which values have 16 bits. Seven need options, or a chip that can trace rays or
    # count a subgroup's cycles. The last two use elements behind an array's end, which spirv-opt may guard.
    left_out = ('relaxed.comp.spv', 'bytes.comp.spv', 'image-samples.comp.spv', 'judged-rays.comp.spv',
                'address-of-buffer.comp.spv', 'two-views.comp.spv', 'offsets-of-draws.comp.spv',
                'subgroup-clock.comp.spv', 'int_ulessthan.comp.spv', 'uint_umulextended.comp.spv')
    found = []
    for folder in folders:
        for files in shader_files.find_programs(folder):
            if (len(files) == 1 and files[0].endswith('.spv') and os.path.exists(f'{files[0]}.test')
                    and os.path.basename(files[0]) not in left_out):
                with open(f'{files[0]}.test') as test, open(files[0], 'rb') as module:
                    codes = {i[0] for i in Module(module.read()).code}
                    text = test.read()
                    # Separate stages have their distances elsewhere. A file of memory would have to come along.
                    is_fit = 'result' in text and 'result distances' not in text and 'memory 0x' not in text
                    if is_fit and not codes & LEFT_OUT:
                        found.append(files[0])
    return found


def write(seed, folders, steps=None):
    rng = random.Random(f'module {seed}')
    extension = ['frag', 'frag', 'comp', 'frag', 'vert'][seed // rewritten_shaders.BATCH % 5]
    modules = [m for m in find_modules(folders) if m.endswith(f'{extension}.spv')] or find_modules(folders)
    if 'IsSSO=1' in rewritten_shaders.options_of(seed):  # stages linked alone hand on their cull distances in another order
        modules = [m for m in modules if 'distances' not in m]
    path = rng.choice(modules)
    with open(path, 'rb') as file:
        module = Module(file.read())
    with open(f'{path}.test') as file:
        test = file.read()
    for step in range(rng.choice([1, 3, 10, 30, 60])) if steps is None else steps:
        rewrite(module, random.Random(f'{seed}.{step}'))
        if sum(map(len, module.code)) > MOST_WORDS:
            break
    if module.hidden:
        mark = '// ' if test.startswith('//') else ''
        test = test.rstrip('\n') + f'\n{mark}uniform {HIDDEN_SET}.{HIDDEN_BINDING} {HIDDEN}\n'
    name = f'{seed}.{path.rsplit(".", 2)[1]}.spv'
    return {name: module.pack(), f'{name}.test': test}


if __name__ == '__main__':
    if sys.argv[1][0] != '-':
        save(write(int(sys.argv[1]), tuple(FOLDERS)), sys.argv[2])
    else:
        sys.exit(rewritten_shaders.run(write, FOLDERS, sys.argv[1:]))
