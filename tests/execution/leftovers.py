#!/usr/bin/env python3
"""Adds to shaders what they don't use. A shader is what its entry point reaches, and names are only names: the program must stay
the same, instruction by instruction, and so must all that the driver is told of it.

  leftovers.py 17 FOLDER                   writes the program of seed 17 into FOLDER/plain and, with leftovers, into FOLDER/full
  leftovers.py --run 1 200 [PROCESSES]     compiles these seeds with and without them; prints those that differ
                                           seeds up to 0 are the table CASES
  --from FOLDER                            takes the shaders there, too

A SPIR-V module gets the entry points of another one with all that they need, or only their functions, outputs that nobody
writes, other names and ids, and another order. A GLSL shader gets functions of another one that nobody calls, in front or
behind, with their textures, uniforms and outputs, members that nobody names, other names and another order.

What differs by right, and is left out here: resources, inputs, outputs and shared variables get their places in their order, and
so do private arrays that lie in memory. In GLSL a texture or buffer gets its slot where a function first names it, so functions
that name any keep their order, too: another order is another program, whose constants and loads stand elsewhere.
Without a pipeline layout a driver of Vulkan counts the resources of a module, so those of the other one stand behind. A stage
that is linked without its neighbour has a place for each input and output that it declares, since the other side counts them,
too. Uniform and storage blocks are listed for the driver, used or not: behind those that the shader names stand the others, in
their order.

  ctest leftovers: --run -6 24
  ctest numbers_like_ids: --run 88010932 88010932    # a number in another function looks like the id of an array that is copied
"""
import functools
import os
import random
import re
import subprocess
import sys
import tempfile

import rewritten_shaders
import seeds
import shader_files
from glsl_tree import PRECISIONS, NotRead
from random_modules import CHIPS
from rewritten_modules import ENTRY_POINT, FUNCTION, VARIABLE, Module
from spirv_writer import encode_text

SEEDS_TOGETHER = 50  # that are compiled in one process, and for one chip

HERE = os.path.dirname(os.path.realpath(__file__))
FOLDERS = [f'{HERE}/{name}' for name in ('programs', 'modules', 'shaders', 'effects', 'frames', 'options')]

# Names that have a meaning for a driver, for the language, for the compiler or for LLVM.
NAMES = ['main', 'gl_Position', 'gl_FragDepth', 'gl_FragCoord', 'gl_in', 'gl_out', 'o_loc0', 'v_loc0', 'llvm', 'llvm.memset.p0i8.i64',
         'llvm.used', 'llvm.zgpu.kill', '$func7', '$v12', '$UBO_5', 'a_$id_7', '$DefaultUBO', 'x', 'x', 'a b', 'größe', '', 'T.x']


@functools.lru_cache(None)
def read_operands():
    """For each instruction: what its operands are, as lib/Frontend/SPIRV/Opcodes.def says."""
    with open(f'{HERE}/../../lib/Frontend/SPIRV/Opcodes.def') as file:
        rows = re.findall(r'^SPV_OPCODE\((\d+), \w+, \w+(?:, (\w+)\((\d+)\))?\)', file.read(), re.M)
    return {int(number): (kind, int(first or 0)) for number, kind, first in rows}


FRAGMENT, OUTPUT, BUILT_IN, FRAG_DEPTH, LOCATION, FLOAT, POINTER = 4, 3, 11, 22, 30, 22, 32
WORKGROUP_SIZE, INT64, VARIABLE_POINTERS = 25, 11, 4442
VERSION_1_4 = 0x10400  # from there on an entry point lists all variables
EXT_IMPORT, MEMORY_MODEL, CAPABILITY, EXTENSION, MODE, MODE_ID, NAME, MEMBER_NAME, LINE, GROUP_MEMBERS, SWITCH, SPEC_OPERATION = (
    11, 14, 17, 10, 16, 331, 5, 6, 8, 75, 251, 52)
RESOURCES, PRIVATE = {0, 2, 12}, 6  # storage classes: textures, uniform blocks, storage buffers; what only the shader knows
LIE_IN_REGISTERS = {20, 21, 22, 23, 24}  # types: numbers, vectors, matrices
DECORATIONS = {71, 72, 73, 74, 75, 332, 5632, 5633}
# Types that stand in a module only once. Those of functions need others, and only functions need them.
TYPE_FUNCTION = 33
SHARED = {*range(19, 28), TYPE_FUNCTION, 4472, 5341}


def find_ids(instruction):
    """Where an instruction has ids."""
    opcode, count = instruction[0], len(instruction)
    if opcode == ENTRY_POINT:
        name = next(n for n in range(3, count) if not all(instruction[n] >> s & 255 for s in (0, 8, 16, 24)))
        return [2, *range(name + 1, count)]
    if opcode == GROUP_MEMBERS:
        return [1, *range(2, count, 2)]
    if opcode == SWITCH:  # by numbers of 32 bits
        return [1, 2, *range(4, count, 2)]
    kind, first = read_operands()[opcode]
    first += 1
    if not kind or first >= count:
        return range(1, count)
    if kind == 'NumbersFrom':
        return range(1, first)
    if kind == 'AccessAt':
        return [*range(1, first), *range(first + 1 + (instruction[first] >> 1 & 1), count)]
    if opcode == SPEC_OPERATION:
        inner = find_ids([instruction[3], *instruction[1:3], *instruction[4:]])
        return [1, 2, *(n + 1 for n in inner if n > 2)]
    return [*range(1, first), *range(first + 1, count)]


def renumber(module, ids):
    for i in module.code:
        for n in find_ids(i):
            i[n] = ids(i[n])


def can_be_read(module):
    """Only cases of 32 bits, only known instructions, and one access of memory in each."""
    wide = any(i[0] == 21 and i[2] == 64 for i in module.code)
    return all(i[0] in read_operands() and i[0] not in (63, 64) and not (wide and i[0] == SWITCH) for i in module.code)


def get_place(instruction):
    """The order of the parts of a module, in front of its functions."""
    opcode = instruction[0]
    order = [{CAPABILITY}, {EXTENSION}, {EXT_IMPORT}, {MEMORY_MODEL}, {ENTRY_POINT}, {MODE, MODE_ID}, {2, 3, 4, 7}, {NAME, MEMBER_NAME},
             {330}, DECORATIONS]
    if opcode in SHARED:  # a vector comes behind its numbers
        return len(order), min(opcode, 998) if opcode != TYPE_FUNCTION else 1000
    return next((n for n, part in enumerate(order) if opcode in part), len(order)), 999


def get_entry_name(instruction):
    text = b''.join(w.to_bytes(4, 'little') for w in instruction[3:])
    return text[:text.index(b'\0')]


def can_share(module, other):
    """A constant with the size of the work groups holds for all entry points, and so does what a module of one shader declares."""
    return ((module.head[1] >= VERSION_1_4) == (other.head[1] >= VERSION_1_4)
            and not any(i[0] == 71 and i[2:] == [BUILT_IN, WORKGROUP_SIZE] for i in other.code)
            and not any([CAPABILITY, c] in module.code for c in (INT64, VARIABLE_POINTERS)))


def add_module(module, other, rng):
    """All that stands in another module. The first entry point stays the first one."""
    module.head[1] = max(module.head[1], other.head[1])
    first = next(i for i in module.code if i[0] == ENTRY_POINT)
    is_behind = any(i[0] == VARIABLE and i[3] in RESOURCES for i in other.code) or rng.random() < .5
    known = {tuple([i[0], *i[2:]]): i[1] for i in module.code if i[0] in SHARED}
    known.update({tuple([i[0], *i[2:]]): i[1] for i in module.code if i[0] == EXT_IMPORT})
    ids, code = {}, []
    taken = {(i[1], get_entry_name(i)) for i in module.code if i[0] == ENTRY_POINT}

    def take(old):
        if old not in ids:
            ids[old] = module.new_id()
        return ids[old]
    for i in sorted(other.code[:other.get_start()], key=get_place) + other.code[other.get_start():]:
        key = None
        if i[0] in SHARED or i[0] == EXT_IMPORT:
            key = tuple([i[0], *(ids.get(w, -1) if n + 2 in find_ids(i) else w for n, w in enumerate(i[2:]))])
        if key in known and i[1] not in ids:
            ids[i[1]] = known[key]
            continue
        if i[0] == MEMORY_MODEL or (i[0] in (CAPABILITY, EXTENSION) and i in module.code):
            continue
        places = set(find_ids(i))
        new = [take(w) if n in places else w for n, w in enumerate(i)]
        if i[0] == ENTRY_POINT and (i[1], get_entry_name(i)) in taken:
            interface = new[3 + len(encode_text(get_entry_name(i).decode())):]
            new = [*new[:3], *encode_text(f'other{rng.randrange(1000)}'), *interface]
        code.append(new)
    start, start_of_new = module.get_start(), next((n for n, i in enumerate(code) if i[0] == FUNCTION), len(code))
    heads, bodies = [module.code[:start], code[:start_of_new]], [module.code[start:], code[start_of_new:]]
    if not is_behind:
        heads.reverse()
        bodies.reverse()
    head = sorted(heads[0] + heads[1], key=get_place)
    head.remove(first)
    head.insert(next(n for n, i in enumerate(head) if get_place(i) >= get_place(first)), first)
    module.code = head + bodies[0] + bodies[1]


def declare(module, opcode, *rest):
    """The id of this type, of which a module may have only one, or of a new variable."""
    found = next((i[1] for i in module.code if i[0] == opcode and tuple(i[2:]) == rest), None) if opcode != VARIABLE else None
    if found is None:
        found = module.new_id()
        module.code.insert(module.get_start(), [VARIABLE, rest[0], found, *rest[1:]] if opcode == VARIABLE else [opcode, found, *rest])
    return found


def list_outputs(module, rng):
    """A pixel has outputs that nobody writes: depth, and a colour."""
    entry = next(i for i in module.code if i[0] == ENTRY_POINT)
    if entry[1] != FRAGMENT or any(i[0] == 71 and i[2:] == [BUILT_IN, FRAG_DEPTH] for i in module.code):
        return
    pointer = declare(module, POINTER, OUTPUT, declare(module, FLOAT, 32))
    first = next(n for n, i in enumerate(module.code) if get_place(i) > get_place([71]))
    for decoration in rng.sample([[BUILT_IN, FRAG_DEPTH], [LOCATION, 7]], rng.choice([1, 2])):
        variable = declare(module, VARIABLE, pointer, OUTPUT)
        module.code.insert(first, [71, variable, *decoration])
        entry.append(variable)


def rename(module, rng):
    """What has a name gets another one, and so does much that had none."""
    first = next(n for n, i in enumerate(module.code) if get_place(i) > get_place([NAME]))
    module.code = [i for i in module.code if i[0] not in (NAME, MEMBER_NAME)]
    first = next(n for n, i in enumerate(module.code) if get_place(i) > get_place([NAME]))
    targets = [i[2] for i in module.code if i[0] in (FUNCTION, 59)] + [i[1] for i in module.code if 19 <= i[0] <= 33]
    names = [[NAME, t, *encode_text(rng.choice(NAMES))] for t in targets if rng.random() < .7]
    for i in module.code:
        if i[0] == 30 and rng.random() < .5:
            names += [[MEMBER_NAME, i[1], n, *encode_text(rng.choice(NAMES))] for n in range(len(i) - 2)]
    module.code[first:first] = names


def shuffle_ids(module, rng):
    """Functions are compiled in the order of their ids, so that these keep it."""
    old = list(range(1, module.head[3]))
    new = list(old)
    rng.shuffle(new)
    functions = sorted(i[2] for i in module.code if i[0] == FUNCTION)
    ids = dict(zip(old, new))
    places = sorted(ids[f] for f in functions)
    ids.update(zip(functions, places))
    renumber(module, ids.get)


def drop_entries(module, rng):
    """Only the first entry point is left, with those of other stages that share its name. What the others had is still there, and
    nobody calls it."""
    entries = [i for i in module.code if i[0] == ENTRY_POINT]
    gone = {i[2] for i in entries} - {i[2] for i in entries if get_entry_name(i) == get_entry_name(entries[0])}
    module.code = [i for i in module.code
                   if not (i[0] == ENTRY_POINT and i[2] in gone or i[0] in (MODE, MODE_ID) and i[1] in gone)]


def swap_neighbours(parts, rng, can_swap):
    """Another order of these parts, in which what can't change places with its neighbour stays in front of it."""
    for _ in range(8 * len(parts)):
        n = rng.randrange(max(len(parts) - 1, 1))
        if n + 1 < len(parts) and can_swap(parts[n], parts[n + 1]):
            parts[n:n + 2] = parts[n + 1], parts[n]


def get_result(instruction):
    return instruction[1] if 19 <= instruction[0] <= 33 or instruction[0] in SHARED else instruction[2]


def order_declarations(module, rng):
    """Types, constants and variables in any order that declares each before its use, and functions in any order. What has a place
    outside of registers has it in the order of the module."""
    start, place = module.get_start(), get_place([VARIABLE])[0]
    first = next((n for n, i in enumerate(module.code) if get_place(i)[0] >= place), start)
    parts = module.code[first:start]
    definitions = {get_result(i): i for i in parts}

    def has_place(part):
        return part[0] == VARIABLE and (part[3] != PRIVATE or definitions[definitions[part[1]][3]][0] not in LIE_IN_REGISTERS)
    if not any(i[0] in (LINE, 39) for i in parts):  # which belong to the next one, or to one far behind
        swap_neighbours(parts, rng, lambda a, b: not (get_result(a) in [b[n] for n in find_ids(b)]
                                                      or has_place(a) and has_place(b)))
    functions = []
    for i in module.code[start:]:
        if i[0] == FUNCTION:
            functions.append([])
        functions[-1].append(i)
    if not any(i[0] == LINE for i in module.code):
        rng.shuffle(functions)
    module.code[first:] = parts + [i for function in functions for i in function]


class FullModule(Module):
    def get_start(self):
        return next((n for n, i in enumerate(self.code) if i[0] == FUNCTION), len(self.code))


def read_module(path):
    with open(path, 'rb') as file:
        return FullModule(file.read())


@functools.lru_cache(None)
def find_modules(folders):
    """Programs of modules that can be changed."""
    programs = [files for folder in folders for files in shader_files.find_programs(folder)]
    return [files for files in programs if all(f.endswith('.spv') and can_be_read(read_module(f)) for f in files)]


def write_modules(rng, folders):
    files = rng.choice(find_modules(folders))
    plain, full = {}, {}
    ways = rng.choice([[add_module], [list_outputs], [rename], [shuffle_ids], [order_declarations], [add_module, drop_entries],
                       [add_module, add_module], [add_module, order_declarations, rename, shuffle_ids]])
    for path in files:
        module = read_module(path)
        name = os.path.basename(path)
        plain[name] = module.pack()
        for way in ways:
            if way is add_module:
                other = read_module(rng.choice(rng.choice(find_modules(folders))))
                if can_share(module, other):
                    add_module(module, other, rng)
            else:
                way(module, rng)
        full[name] = module.pack()
    return plain, full, [way.__name__ for way in ways]


#--- GLSL ---

MOST_BYTES = 12_000  # of a shader
MOST_TRIES = 12
LEFTOVER = 'm_'  # how their names begin
FORMAT = re.compile(r'(rgba|r)(8|16|32)(f|i|ui|_snorm)?')
INTERFACE = {'in', 'out', 'inout', 'attribute', 'varying', 'flat', 'smooth', 'noperspective', 'centroid', 'sample', 'patch', 'invariant'}
COLOURS = {'gl_FragColor', 'gl_FragData'}  # a shader may write only one of them

@functools.lru_cache(None)
def read_stage(path):
    """None for those that can't be read."""
    with open(path) as file:
        if rewritten_shaders.LEFT_OUT.search(file.read()):
            return None
    try:
        return rewritten_shaders.Stage(path)
    except (NotRead, IndexError, StopIteration):
        return None


@functools.lru_cache(None)
def find_shaders(folders):
    """Programs without long files, which take seconds to read."""
    programs = [files for folder in folders for files in shader_files.find_programs(folder)]
    return [files for files in programs if all(not f.endswith('.spv') and os.path.getsize(f) < MOST_BYTES for f in files)]


def choose_readable(rng, programs, accept=lambda stage: True):
    """Reading one takes time, so only those are read that are tried, and not all of them when few can be accepted."""
    return next((files for files in rng.sample(programs, min(len(programs), MOST_TRIES))
                 if all((s := read_stage(f)) and accept(s) for f in files)), None)


def can_give(donor, tree):
    """Whether the donor's functions can stand in this shader. Variables that come from other stages have no length here, and the
    members of their blocks can't be variables."""
    members = {m for structure in donor.structures.values() for m in structure or ()}
    return ((donor.version == 100) == (tree.version == 100) and donor.version <= tree.version
            and set(donor.directives[1:]) <= set(tree.directives[1:]) and not members & {*donor.globals, *donor.functions}
            and not (COLOURS <= {*tree.tokens, *donor.tokens}) and not any(t.startswith('interpolateAt') for t in donor.tokens)
            and not any('[]' in v.type or v.type.startswith('block') or 'buffer' in v.qualifiers for v in donor.globals.values())
            and not any(kind == 'block' and INTERFACE & {*donor.tokens[first:last]} for kind, first, last, _ in donor.top))


def write_functions(donor, prefix):
    """The whole donor, with names of its own. What it hands on or takes from other stages are variables; textures, uniforms,
    blocks, shared variables and what the language declares stay what they are."""
    blocks = {donor.tokens[donor.tokens.index('{', first) - 1] for kind, first, _, _ in donor.top if kind == 'block'}
    names, text = {*donor.globals, *donor.functions, *donor.structures, *blocks}, ''
    for kind, first, last, more in donor.top:
        if kind in ('default', 'again', 'nothing'):
            continue
        tokens = donor.tokens[first:last]
        if kind == 'variables':
            formats = [t for t in tokens if FORMAT.fullmatch(t)]
            while tokens[0] == 'layout':
                del tokens[:tokens.index(')') + 1]
            if formats:
                tokens[:0] = ['layout', '(', *formats, ')']
            tokens = [t for t in tokens if t not in INTERFACE]
        text += ' ' + ' '.join(prefix + t if t in names and (not i or tokens[i - 1] != '.') else t for i, t in enumerate(tokens))
    return f'precision highp float; precision highp int; {text}'


def add_functions(stage, rng, folders):
    donors = [[f] for files in find_shaders(folders) for f in files if f.endswith(f'.{stage.extension}')]
    donor = choose_readable(rng, donors, lambda stage_: can_give(stage_.tree, stage.tree))
    text = write_functions(read_stage(donor[0]).tree, f'{LEFTOVER}{rng.randrange(100)}x') if donor else ''
    if rng.random() < .5 and can_begin_with_functions(stage.tree):
        return stage.write([*text.split(), *stage.tree.tokens])
    return stage.write() + text + '\n'


def can_begin_with_functions(tree):
    """The shader says itself how precise numbers are; and between other stages, arrays have no length until a layout stands there.
    A block that it doesn't name itself would come behind theirs."""
    if any(kind == 'block' and not is_block_named(tree, *part) for kind, *part in tree.top):
        return False
    own = {tree.tokens[first + 2] for kind, first, _, _ in tree.top if kind == 'precision'}
    return tree.stage in ('vert', 'comp') or tree.stage == 'frag' and own >= {'float', 'int'}


def is_block_named(tree, first, last, more):
    members, instance = more
    return bool(({instance} if instance else set(members)) & {*tree.tokens[:first], *tree.tokens[last:]})


# A function may have any name that isn't the language's.
FUNCTIONS = ['llvm', 'o_loc0', 'fsample', 'memset', 'printf', 'v_loc0', 'DefaultUBO', 'entry', 'start', 'main0', 'x', 'helper']


def rename_functions(stage, rng, folders):
    tree = stage.tree
    taken = {*tree.tokens}
    free = [n for n in FUNCTIONS if n not in taken]
    rng.shuffle(free)
    names = dict(zip((f for f in tree.functions if f != 'main'), free))
    tokens = [names.get(t, t) if tree.tokens[i - 1] != '.' else t for i, t in enumerate(tree.tokens)]
    return stage.write(tokens)


def is_known_to_others(variable):
    return any(q not in ('const', *PRECISIONS) for q in variable.qualifiers)


def has_place(kind, more):
    """Whether a global declaration is of something that others know, too."""
    return kind == 'block' or kind == 'variables' and any(map(is_known_to_others, more))


def order_globals(stage, rng, folders):
    """What is declared and what isn't in its way change places. Variables that have a place outside of registers keep their order,
    and so do the functions that name them. A precision holds for what follows."""
    tree = stage.tree
    placed = {v.name for v in tree.globals.values() if is_known_to_others(v) or '[' in v.type or v.type in tree.structures}

    class Part:
        def __init__(self, kind, first, last, more):
            self.tokens, self.is_fixed = tree.tokens[first:last], kind in ('precision', 'default')
            self.names = {t for t in self.tokens if t in tree.globals or t in tree.functions or t in tree.structures}
            self.declared = {more.name} if kind == 'function' else self.names
            self.order = (kind == 'function') + 1 if self.names & placed or kind == 'block' else 0
    parts = [Part(*part) for part in tree.top]
    swap_neighbours(parts, rng, lambda a, b: not (a.is_fixed or b.is_fixed or a.order and a.order == b.order
                                                  or a.declared & b.names or b.declared & a.names))
    return stage.write([t for part in parts for t in part.tokens])


def add_members(stage, rng, folders):
    """Structures of the shader's own variables get members that nobody names."""
    tree, tokens = stage.tree, list(stage.tree.tokens)
    shared = {tree.tokens[n] for kind, first, last, more in tree.top for n in range(first, last)
              if has_place(kind, more)}
    while more := {t.split('[')[0] for s in shared for t in (tree.structures.get(s) or {}).values()} - shared:
        shared |= more
    for n in reversed(range(len(tokens))):
        name = tokens[n + 1] if tokens[n] == 'struct' else None
        if name and name not in shared and not any(pair == (name, '(') for pair in zip(tree.tokens, tree.tokens[1:])):
            at = rng.choice([n + 3, tokens.index('}', n)])
            tokens[at:at] = 'highp vec4 m_unused [ 2 ] ;'.split()
    return stage.write(tokens)


def write_shaders(rng, folders):
    files = None
    while not files:
        files = choose_readable(rng, find_shaders(folders))
    plain, full = {}, {}
    ways = [rng.choice([add_functions, add_functions, add_functions, rename_functions, order_globals, add_members])]
    for path in files:
        stage, name = read_stage(path), os.path.basename(path)
        plain[name], full[name] = stage.write(), ways[0](stage, rng, folders)
    return plain, full, [way.__name__ for way in ways]


# Functions that nobody calls, each in front of a main function that names the same variable.
CASES = [
    ('vert', 'void x() { gl_ClipDistance[3] = 1.; }', 'gl_ClipDistance[0] = 1.;'),
    ('vert', 'void x() { gl_CullDistance[3] = 1.; }', 'gl_CullDistance[0] = 1.;'),
    ('vert', 'void x() { gl_ClipDistance[7] = gl_CullDistance[0] = 1.; }', 'gl_ClipDistance[0] = 1.;'),  # too many together
    ('tese', 'float x() { gl_ClipDistance[4] = 1.; return gl_in[0].gl_ClipDistance[2]; }',
     'gl_ClipDistance[0] = gl_in[1].gl_ClipDistance[0];'),
    ('frag', 'float x() { return gl_CullDistance[3] + gl_ClipDistance[1]; }', 'o[0] = vec4(gl_CullDistance[0]);'),
    ('frag', 'void x() { o[2] += 1.; }', 'o[0] += 1.;'),
    ('frag', 'void x() { o[1] = vec4(gl_FragDepth = 1.); }', 'o[0] = vec4(1.);'),
]
HEADS = {'vert': '', 'tese': 'layout(triangles) in;', 'frag': 'layout(location = 0) inout vec4 o[3];'}


def write_case(stage, function, body):
    head = ('#version 320 es\n#extension GL_EXT_clip_cull_distance : enable\n#extension GL_EXT_shader_framebuffer_fetch : enable\n'
            f'precision highp float; {HEADS[stage]}\n')
    plain, full = ({f'case.{stage}': f'{head}{text}\nvoid main() {{ {body} }}\n'} for text in ('', function))
    return plain, full, ['case']


def write(seed, folders):
    if seed <= 0:
        return write_case(*CASES[-seed])
    rng = random.Random(f'leftovers {seed}')
    return (write_shaders if seed % 2 else write_modules)(rng, folders)


#--- Comparing ---


def compile_together(programs, folder, options):
    """What the compiler says of each program. They have their files in folders of their own."""
    words = [os.path.join(name, file) for name, files in programs.items()
             for file in sorted(files, key=lambda f: shader_files.STAGES.index(seeds.get_first_stage([f])))]
    done = subprocess.run(['timeout', str(60 + 5 * len(programs)), seeds.find_tool('zcc'), *options, *words], cwd=folder,
                          capture_output=True, text=True, errors='replace')
    if done.returncode not in (0, 1):
        if len(programs) > 1:
            return {name: text for name, files in programs.items()
                    for text in compile_together({name: files}, folder, options).values()}
        return {name: f'ends with {done.returncode}' for name in programs}
    found, name = dict.fromkeys(programs, ''), next(iter(programs))
    for line in done.stdout.splitlines() + done.stderr.splitlines():
        if path := re.match(r'(?:// )?([-\w]+)/', line):
            name = path[1] if path[1] in programs else name
        if not (line.startswith('// ') and line.endswith(' '.join(w for w in words if w.startswith(f'{name}/')))):  # their list
            found[name] += line.replace(f'{name}/', '') + '\n'
    return found


def compare(batch, folders):
    """A line for each seed whose two programs differ."""
    programs, groups, ways, texts = {}, {}, {}, {}
    with tempfile.TemporaryDirectory() as folder:
        for seed in batch:
            *both, ways[seed] = write(seed, folders)
            chip = random.Random(f'chip {seed // SEEDS_TOGETHER}').choice(CHIPS)
            for name, files in zip((f'plain{seed}', f'full{seed}'), both):
                os.mkdir(os.path.join(folder, name))
                seeds.save(files, os.path.join(folder, name))
                # Of others, one could be taken for the next stage of the one before.
                first = min(map(shader_files.STAGES.index, (seeds.get_first_stage([f]) for f in files)))
                groups.setdefault((chip, first), {})[name] = programs[name] = files
        for (chip, _), group in groups.items():
            texts.update({name: (chip, text) for name, text in compile_together(group, folder, ['--chip', chip]).items()})
    return [report for seed in batch
            if (report := describe_difference(seed, ways[seed], *texts[f'plain{seed}'], texts[f'full{seed}'][1], programs[f'plain{seed}']))]


def describe_difference(seed, ways, chip, before, after, files):
    if ': error: ' in before:  # not on this chip
        return None
    if before.startswith('ends with'):
        return f'{seed}: {" ".join(files)} --chip {chip}: {before}'
    after = re.sub(rf'(?m)^// uniform buffer +{LEFTOVER}\d+x.*\n', '', after)
    if {'rename', 'rename_functions'} & set(ways):  # the list of variables has their names
        before, after = (re.sub('(?m)^//.*\n', '', text) for text in (before, after))
    if after == before:
        return None
    first = next((f'{a!r} instead of {b!r}' for a, b in zip(after.splitlines(), before.splitlines()) if a != b), 'its length')
    return f'{seed}: {" ".join(files)} {",".join(ways)} --chip {chip}: {first[:300]}'


def main(arguments):
    folders = list(FOLDERS)
    while '--from' in arguments:
        at = arguments.index('--from')
        folders.append(arguments[at + 1])
        del arguments[at:at + 2]
    folders = tuple(folders)
    if arguments[0] != '--run':
        plain, full, ways = write(int(arguments[0]), folders)
        for name, files in ('plain', plain), ('full', full):
            os.makedirs(f'{arguments[1]}/{name}', exist_ok=True)
            seeds.save(files, f'{arguments[1]}/{name}')
        print(' '.join(ways))
        return 0
    first, last, processes = (*map(int, arguments[1:]), 2)[:3]
    find_modules(folders)
    return int(seeds.run_batches(lambda batch: compare(batch, folders), first, last, SEEDS_TOGETHER, processes, 'programs') > 0)


if __name__ == '__main__':
    sys.exit(main(sys.argv[1:]))
