#!/usr/bin/env python3
"""Writes SPIR-V with one instruction whose operands and result are of any kinds, and compiles it. Most such modules are wrong,
and the compiler must say so: it never crashes, hangs or ends without a message. What spirv-val calls valid must compile.

  wrong_kinds.py 17                              prints the words of the module of seed 17
  wrong_kinds.py --run FIRST LAST [PROCESSES]    compiles these seeds; keeps the bad ones in damaged/
  wrong_kinds.py --exchange FIRST LAST [PROCESSES] [MODULE...]
                                                 does so with modules of all stages in which some words are exchanged

The instructions come from the compiler's tables. Each has operands of one kind by chance; the result and some of the operands
are of another one. Every eighth module calculates with specialization constants. The other modules are those that are here:
an id stands for another one of any type, a number for any other, an instruction for another of its category.

  ctest wrong_kinds: --run 1 150
  ctest exchanged_kinds: --exchange 1 300
"""
import collections
import functools
import os
import random
import re
import sys
import tempfile

import changed_shaders
import growing_shaders
import rewritten_modules as modules
import seeds
from spirv_writer import FUNCTION, ModuleWriter, encode, encode_text

TABLES = os.path.join(os.path.dirname(os.path.realpath(__file__)), '../../lib/Frontend/SPIRV/')
BATCH = 100
TYPES = {*range(19, 40), 4456, 4472, 5341}
CAPABILITIES = [1, 9, 10, 11, 12, 22, 25, 39, 43, 44, 50, 51, 52, 55, 56, *range(61, 69), 4423, 4431, 4442, 5629, 6016, 6018, 6019, 6026]
EXTENSIONS = ['SPV_KHR_shader_ballot', 'SPV_KHR_subgroup_vote', 'SPV_KHR_expect_assume', 'SPV_KHR_subgroup_rotate']
# What no chip has, and casts of pointers to variables, which spirv-val lets pass.
MISSING = re.compile('Floats of 64 bits are not supported|take integers of 32 bits|a bit cast takes numbers')
NUMBERS = ['f32', 'u32', 'i32'] * 4 + ['bool'] * 2 + ['f16', 'u16', 'i16', 'f64', 'u64', 'i64', 'u8', 'i8']
OTHERS = ['matrix', 'image', 'query', 'pointer', 'address']  # few instructions take them

# The operands of instructions: v any value, p a pointer to one, a one to memory or a texel, q an input, t a texture, x its sampler, b both,
# m which operand of an image follows, s the scope of a subgroup, o the operation of all its invocations, 0 no order of memory, n a
# number, l the block before this one. What isn't here has values only.
OPERANDS = [(re.compile(pattern), operands) for pattern, operands in {
    'Modf$|Frexp$': ['vp'], 'InterpolateAtCentroid': ['q'], 'InterpolateAt': ['qv'],
    'OpSampledImage': ['tx'], 'OpImageSparse': [], 'OpImageTexelPointer': ['pvv'], 'OpImage$': ['b'], 'OpImageQueryLod': ['bv'],
    'OpImageQuerySizeLod': ['tv'], 'OpImageFetch': ['tv', 'tvmv'], 'OpImageRead': ['tv'], 'OpImageWrite': ['tvv'],
    'OpImageQuery': ['t'], 'OpImage.*DrefExplicit': ['bvvmv'], 'OpImage.*Explicit': ['bvmv'], 'OpImage.*(Dref|Gather)': ['bvv', 'bvvmv'],
    'OpImage': ['bv', 'bvmv'],
    'OpAtomicFlag': [], 'OpAtomic(Load|II|ID)': ['as0'], 'OpAtomicCompare': ['as00vv'], 'OpAtomic': ['as0v'], 'OpReadClock': ['s'],
    'OpGroupNonUniformElect': ['s'], 'OpGroupNonUniform.*(Add|Mul|Min|Max|wise|Logical|BitCount)': ['sov'],
    'OpGroupNonUniform': ['sv', 'svv'], 'OpSubgroup': ['v', 'vv'],
    'OpVectorShuffle': ['vvnn', 'vvnnn'], 'OpCompositeExtract': ['vn', 'vnn'], 'OpCompositeInsert': ['vvn', 'vvnn'],
    'OpCompositeConstruct': ['v', 'vv', 'vvv', 'vvvv'], 'OpVectorInsertDynamic|OpSelect|OpBitField.Extract': ['vvv'],
    'OpBitFieldInsert': ['vvvv'], 'Op.*DotAccSat': ['vvv', 'vvvo'], 'Op.*DotKHR': ['vv', 'vvo'],
    'OpLoad': ['p'], 'OpStore': ['pv'], 'OpCopyMemory$': ['pp'], 'Op(InBounds)?AccessChain': ['pv', 'pvv'], 'OpPtr(E|N|D)': ['pp'],
    'OpPhi': ['vl'], 'OpExpect': ['vv'],
    'OpCopy|Op.*Negate|Op(Transpose|Any|All|Is.*|LogicalNot|Not|BitReverse|BitCount|SignBitSet)$': ['v']}.items()]
CATEGORIES = {'Arithmetic': 'vv', 'RelationalAndLogical': 'vv', 'Bit': 'vv', 'Conversion': 'v', 'Derivative': 'v', 'Composite': 'vv',
              'NonUniform': None, 'Atomic': None, 'Image': None, 'Memory': None, 'ControlFlow': None, 'Miscellaneous': None,
              'Reserved': None}


@functools.cache
def read_instructions():
    """Opcode, number of the function, the operands that it can have, and whether spirv-val looks at their kinds."""
    instructions = []
    for table, row in (('ExtendedInstructions.def', r'STD_FUNCTION\((\d+), (\w+), (\d)'),
                       ('Opcodes.def', r'SPV_OPCODE\((\d+), (\w+), (\w+)')):
        with open(TABLES + table) as file:
            for number, name, kind in re.findall(row, file.read()):
                usual = 'v' * int(kind) if kind.isdigit() else CATEGORIES.get(kind)
                operands = next((o for pattern, o in OPERANDS if pattern.match(name)), [usual] if usual else [])
                if operands and (usual or kind in CATEGORIES):
                    numbers = (12, int(number)) if kind.isdigit() else (int(number), None)
                    instructions.append((*numbers, operands, kind != 'NonUniform' and 'Dot' not in name))
    return instructions


def get_instruction(seed):
    return read_instructions()[seed % len(read_instructions())]


def is_specialized(seed):
    _, function, operands, _ = get_instruction(seed)
    return seed % 8 == 0 and not function and set(''.join(operands)) <= {'v', 'n'}


class Module(ModuleWriter):
    """Types go by names: f32, 3f32 for a vector, 23f32 for a matrix of two columns with three rows, [f32 and {f32 for an
    array and a structure of two."""

    def __init__(self, rng, is_constant):
        super().__init__()
        self.random, self.is_constant, self.interface, self.reads = rng, is_constant, [], 0
        self.main, self.label, self.glsl = self.new_id(), self.new_id(), self.new_id()
        self.uint = self.get_type('u32')
        words = self.declare(29, self.uint)
        block = self.declare(30, words)
        self.decorate(words, 6, 4)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        self.buffer = self.add(12, block, (34, 0), (33, 0))

    def add(self, storage, type_id, *decorations):
        self.interface.append(self.add_variable(storage, type_id, *decorations))
        return self.interface[-1]

    def get_type(self, name):
        if name == 'matrix':  # that a subgroup holds together
            return self.declare(4456, self.get_type('f16'), *map(self.get_constant, (3, 16, 16, 0)))
        if name == 'image':
            return self.declare(25, self.get_type('f32'), 1, 0, 0, 0, 1, 0)
        if name == 'query':
            return self.declare(4472)
        if name in OTHERS:
            return self.declare(32, 12 if name == 'pointer' else 5349, self.uint)
        if name[0] in '[{':
            inner = self.get_type(name[1:])
            return self.declare(28, inner, self.get_constant(2)) if name[0] == '[' else self.declare(30, inner, inner)
        if name[0].isdigit():
            return self.declare(24 if name[1].isdigit() else 23, self.get_type(name[1:]), int(name[0]))
        if name == 'bool':
            return self.declare(20)
        return self.declare(22, int(name[1:])) if name[0] == 'f' else self.declare(21, int(name[1:]), int(name[0] == 'i'))

    def get_constant(self, value):
        return self.declare(43, value, result=self.uint)

    def point_to_word(self):
        self.reads += 1
        return self.emit(65, self.declare(32, 12, self.uint), self.buffer, self.get_constant(0), self.get_constant(self.reads))

    def get_value(self, name):
        """From the buffer, of a constant, or of none."""
        type_id, how = self.get_type(name), self.random.random()
        if how < .1 or name in OTHERS:
            return self.declare(1 if how < .03 or how > .5 else 46, result=type_id)
        if name[0] in 'fui' and (how < .15 or self.is_constant):
            return self.add_global(50, *[1] * (1 + (name[1:] == '64')), result=type_id)
        if name[0] in '[{' or name[0].isdigit():
            parts = [self.get_value(name[1:]) for _ in range(int(name[0]) if name[0].isdigit() else 2)]
            return self.add_global(51, *parts, result=type_id) if self.is_constant else self.emit(80, type_id, *parts)
        if self.is_constant:
            return self.add_global(48, result=type_id)
        if name == 'bool':
            return self.emit(170, type_id, self.get_value('u32'), self.get_constant(3))
        if name == 'u32':
            return self.emit(61, type_id, self.point_to_word())
        if name in ('f32', 'i32'):
            return self.emit(124, type_id, self.get_value('u32'))
        return self.emit({'f': 115, 'u': 113, 'i': 114}[name[0]], type_id, self.get_value(name[0] + '32'))

    def use(self, name, value):
        """Stores the bits of a result."""
        if name in OTHERS:
            self.body += encode(62, self.add_local(self.get_type(name)), value)
            return
        if name[0] in '[{' or name[0].isdigit():
            return self.use(name[1:], self.emit(81, self.get_type(name[1:]), value, 1))
        if name == 'bool':
            value = self.emit(169, self.uint, value, self.get_constant(1), self.get_constant(2))
        elif name != 'u32':
            if name[1:] != '32':
                value = self.emit({'f': 115, 'u': 113, 'i': 114}[name[0]], self.get_type(name[0] + '32'), value)
            value = value if name[0] == 'u' else self.emit(124, self.uint, value)
        self.body += encode(62, self.point_to_word(), value)

    def get_data(self, is_fragment):
        void = self.declare(19)
        function = self.declare(33, void)
        head = [word for capability in CAPABILITIES for word in encode(17, capability)]
        head += [word for name in EXTENSIONS for word in encode(10, *encode_text(name))]
        head += encode(11, self.glsl, *encode_text('GLSL.std.450')) + encode(14, 0, 1)
        head += encode(15, 4 if is_fragment else 5, self.main, *encode_text('main'), *self.interface)
        head += encode(16, self.main, 7) if is_fragment else encode(16, self.main, 17, 4, 1, 1)
        code = encode(54, void, self.main, 0, function) + encode(248, self.label) + self.locals + self.body + encode(253) + encode(56)
        return self.pack(head, self.decorations, self.globals, code, version=0x10600)


def choose_kinds(rng, is_function):
    """One that most operands have, and those near it."""
    number, other = 'f32' if is_function and rng.random() < .5 else rng.choice(NUMBERS), rng.choice(NUMBERS)
    if number[0] == 'f' and rng.random() < .15:
        columns, rows = rng.choice(['22', '33', '44', '23', '42'])
        main = columns + rows + number
        near = [rows + number, columns + number, rows + columns + number, number]
    else:
        count = rng.choice(['', '', '2', '3', '4'])
        main = count + number
        near = [number, 'bool', count + 'bool', count + other, count + other, '4' + number, '{' + main, 'u32', count + 'i32']
    if rng.random() < .05:
        main = rng.choice(OTHERS)
    return main, near + [rng.choice(['[', '{', '2', '3']) + other, rng.choice(['22f32', '43f32', '33f16'])] + [rng.choice(OTHERS)] * 2


def write(seed):
    """The module, and the ending of its name."""
    rng = random.Random(seed)
    opcode, function, operands, _ = get_instruction(seed)
    is_constant = is_specialized(seed)
    module, is_fragment = Module(rng, is_constant), 207 <= opcode <= 215 or 86 <= opcode <= 107 or function in (76, 77, 78)
    main, near = choose_kinds(rng, function)
    texel = main[-3:] if main.endswith('32') else 'f32'
    odd = rng.choice([None, None, 0, 1, 2])  # this value is of another kind

    def choose_operand(place, letter):
        kind = rng.choice(near) if place == odd else main
        if letter == 'v':
            return module.get_value(kind)
        if letter == 'a' and rng.random() < .3:
            image = module.add(0, module.declare(25, module.uint, 1, 0, 0, 0, 2, 33), (34, 0), (33, 1))
            return module.emit(60, module.declare(32, 11, module.uint), image, module.get_value('2u32'), module.get_constant(0))
        if letter in 'apq':
            storage = 1 if letter == 'q' else rng.choice([FUNCTION, 6 if is_fragment else 4])
            if storage == FUNCTION:
                return module.add_local(module.get_type(kind))
            return module.add(storage, module.get_type(kind), *([(30, 0)] if storage == 1 else []))
        if letter in 'txb':
            use = 2 if opcode in (98, 99) else 1
            image = module.declare(25, module.get_type(texel), rng.choice([1, 1, 2, 3]), 0, rng.choice([0, 0, 1]), 0, use, 0)
            type_id = {'t': image, 'x': module.declare(26), 'b': module.declare(27, image)}[letter]
            return module.emit(61, type_id, module.add(0, type_id, (34, 0), (33, 1 + place)))
        if letter == 'l':
            return module.label
        if letter in 'nm':
            return rng.choice([0, 0, 1, 1, 2, 3] if letter == 'n' else [1, 2, 2, 8, 16, 32, 64])
        return 0 if letter == 'o' else module.get_constant(3 if letter == 's' else 0)

    words = [choose_operand(place, letter) for place, letter in enumerate(rng.choice(operands))]
    if opcode in (62, 63, 99, 228):
        module.body += encode(opcode, *words)
        return module.get_data(is_fragment), '.frag.spv' if is_fragment else '.comp.spv'
    if opcode == 245:
        block = module.new_id()
        module.body += encode(249, block) + encode(248, block)
    kind = '4' + texel if 86 < opcode < 99 and rng.random() < .7 else rng.choice([main, rng.choice(near)])
    type_id = module.get_type(kind)
    if opcode in (60, 65, 66):
        result = module.emit(61, type_id, module.emit(opcode, module.declare(32, FUNCTION, type_id), *words))
    elif is_constant:
        result = module.add_global(52, opcode, *words, result=type_id)
    else:
        result = module.emit(opcode, type_id, *([module.glsl, function] if function else []), *words)
    if rng.random() < .8:
        module.use(kind, result)
    return module.get_data(is_fragment), '.frag.spv' if is_fragment else '.comp.spv'


def is_refused_rightly(file, message):
    """spirv-val doesn't look at the kinds of all instructions."""
    seed = int(os.path.basename(file).split('.')[0])
    is_checked = get_instruction(seed)[-1] and not is_specialized(seed)
    return bool(message) and (bool(MISSING.search(message)) or not is_checked or not changed_shaders.is_valid(file))


def run_batch(batch):
    with tempfile.TemporaryDirectory() as folder:
        files = seeds.save_each(write, batch, folder)
        results, reports = growing_shaders.compile_all(files), []
        for file in files:
            code, seconds, _, message, _ = results.get(file, (-1, 0, 0, 'no result', 0))
            if code == 0 and seconds < 5 or code == 1 and is_refused_rightly(file, message):
                continue
            reports.append(seeds.keep_damaged(file, f'ends with {code} after {seconds:.1f} s: {message[:200]}'))
        return reports


def find_modules():
    here = os.path.dirname(os.path.realpath(__file__))
    return sorted(os.path.join(path, name) for folder in ('programs', 'rays', 'modules', '../../examples')
                  for path, _, names in os.walk(os.path.join(here, folder)) for name in names if name.endswith('.spv'))


class Exchange:
    """Ids by their sort, and then by the type of a value or the kind of a type. So each kind is as likely as the others."""

    def __init__(self, data, rng):
        self.random, self.module = rng, modules.Module(data)
        self.code = self.module.code
        types, self.sorts, self.places = set(), {}, {}
        for place, i in enumerate(self.code):
            if i[0] in TYPES:
                types.add(i[1])
            if i[0] in TYPES or i[0] == modules.LABEL:
                self.add(i[1], place, i[0] in TYPES, i[0])
            elif len(i) > 2 and i[1] in types:
                self.add(i[2], place, modules.FUNCTION if i[0] == modules.FUNCTION else 'value', i[1])

    def add(self, new, place, *sort):
        self.sorts[new], self.places[new] = sort, place

    def choose_id(self, old, place):
        """What stands behind the place isn't known yet, but for labels and functions."""
        sort, found = self.sorts[old][0], collections.defaultdict(list)
        is_first = place < min(self.places.values())
        for new, (other, kind) in self.sorts.items():
            if other == sort and (is_first or sort in (False, modules.FUNCTION) or self.places[new] < place):
                found[kind].append(new)
        return self.random.choice(self.random.choice(list(found.values()) or [[old]]))

    def change(self):
        opcode = self.random.choice(sorted({i[0] for i in self.code} - {3, 4, 5, 6, 7}))
        place = self.random.choice([n for n, i in enumerate(self.code) if i[0] == opcode])
        i, how = self.code[place], self.random.random()
        if how < .05:
            del self.code[place]
        elif how < .1:
            self.code.insert(place, list(i))
        elif how < .2:
            i[0] = self.random.choice(find_alike(opcode))
        elif len(i) > 1:
            word = self.random.randrange(1, len(i))
            is_id = i[word] in self.sorts and self.places[i[word]] != place
            i[word] = self.choose_id(i[word], place) if is_id else self.random.choice(changed_shaders.NUMBERS + [i[word]] * 5)


@functools.cache
def find_alike(opcode):
    """The instructions of its category."""
    with open(TABLES + 'Opcodes.def') as file:
        category = {int(number): kind for number, kind in re.findall(r'SPV_OPCODE\((\d+), \w+, (\w+)', file.read())}
    return [other for other, kind in category.items() if kind == category.get(opcode)] or [opcode]


def run_exchanges(batch, files):
    """Ray shaders would be one pipeline, so each has a process of its own."""
    def write(seed):
        rng = random.Random(seed)
        name = rng.choice(files)
        with open(name, 'rb') as file:
            exchange = Exchange(file.read(), rng)
        for _ in range(rng.choice([1, 1, 1, 2, 3])):
            exchange.change()
        return exchange.module.pack(), '.' + '.'.join(name.split('.')[-2:])

    with tempfile.TemporaryDirectory() as folder:
        names = seeds.save_each(write, batch, folder)
        rays = [[name] for name in names if '.r' in os.path.basename(name)]
        others = sorted((name for name in names if [name] not in rays), key=lambda name: name.split('.')[-2:])
        return [report for part in [others, *rays] if part for report in seeds.compile_damaged(part, [], 10, 4)]


if __name__ == '__main__':
    if sys.argv[1] == '--exchange':
        first, last, *processes = map(int, sys.argv[2:5])
        files = sys.argv[5:] or find_modules()
        sys.exit(bool(seeds.run_batches(lambda batch: run_exchanges(batch, files), first, last, 20, *(processes or [2]), 'modules')))
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'modules')))
    sys.stdout.buffer.write(write(int(sys.argv[1]))[0])
