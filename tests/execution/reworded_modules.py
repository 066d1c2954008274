#!/usr/bin/env python3
"""Stands in for zgpu-exec in other scripts, and says in other words what their SPIR-V says: values go through structures, functions
or variables, pointers are found in steps, memory is read by its parts, constants are variables, branches are switches, and marks
are added that change nothing. The results must stay the same.

  reworded_modules.py --run 1 200 [PROCESSES]     runs these seeds of all scripts in turn; prints what fails
  reworded_modules.py [OPTIONS] FILES             rewords these modules where they lie, and runs them

  ctest reworded_modules: --run 1 35
  ctest reworded_builtins: --run 1200000275 1200000279
"""
import os
import random
import subprocess
import sys
import tempfile

import run_random
import seeds
from rewritten_modules import (BRANCH_IF, CALL, CHAIN, CONSTANT_NULL, CONSTRUCT, COPY, DECORATE, ENTRY_POINT, EXTRACT,
                               FUNCTION, FUNCTION_END, FUNCTION_STORAGE, LABEL, LOAD, MEMBER_DECORATE, PARAMETER, PHI, RETURN_VALUE,
                               SELECT, SELECTION_MERGE, STORE, TYPE_ARRAY, TYPE_BOOL, TYPE_FLOAT, TYPE_FUNCTION, TYPE_INT, TYPE_POINTER,
                               TYPE_STRUCT, TYPE_VECTOR, UNIFORM, VARIABLE, Module)

SCRIPTS = ['random_pipelines', 'random_judges', 'random_flow', 'random_varyings', 'rewritten_modules', 'random_meshes', 'random_copies']
BATCH = 5
REWORDED = 0x5A  # in the place of the tool that wrote the module
VERSION_1_4 = 0x10400

TYPE_VOID, TYPE_MATRIX, UNDEFINED, COPY_MEMORY, IN_BOUNDS_CHAIN, EXTRACT_ANY, INSERT_ANY, SHUFFLE, INSERT, TRANSPOSE = (
    19, 24, 1, 63, 66, 77, 78, 79, 82, 84)
EQUAL, SWITCH, RETURN, COPY_LOGICAL, PRIVATE, STORAGE_BUFFER = 170, 251, 253, 400, 6, 12
RELAXED, BUFFER_BLOCK, BUILT_IN, RESTRICT, ALIASED, VOLATILE, COHERENT, NON_UNIFORM = 0, 3, 11, 19, 20, 21, 23, 5300
SMALL_NUMBERS = {*range(7, 11), 14, 18, *range(24, 30), *range(36, 44), 4440, 5319, 5320, 5351, 5352}
ARITHMETIC = {*range(109, 116), 124, *range(126, 149), *range(154, 192), *range(194, 206)}


class Rewording:
    """One way to say things, at many places of a module."""

    def __init__(self, module, rng):
        self.module, self.random = module, rng
        code = module.code
        self.types = {i[1]: i for i in code if TYPE_BOOL <= i[0] <= TYPE_POINTER}
        self.type_of = {i[2]: i[1] for i in code if len(i) > 2 and i[0] not in (DECORATE, *range(TYPE_VOID, 40)) and i[1] in self.types}
        self.constants = {i[2]: i for i in code if 41 <= i[0] <= 46}
        self.new, self.locals, self.functions = [], [], []

    def run(self):
        ways = [self.reword_value, self.reword_value, self.reword_pointer, self.reword_memory, self.reword_branch, self.reword_constant]
        way = self.random.choice([*ways, None])
        if not way:
            return self.add_marks()
        share, only = self.random.choice([.05, .3, 1]), self.random.choice(VALUE_WAYS)
        self.value_way = lambda: only if share == 1 else self.random.choice(VALUE_WAYS)
        start = next(n for n, i in enumerate(self.module.code) if i[0] == FUNCTION)
        body, written, first = self.module.code[start:], [], None
        for i in body:
            if i[0] != PHI:  # nothing may stand between these
                written += self.new
                self.new = []
            if i[0] == FUNCTION_END:
                written[first:first] = self.locals
                self.locals, first = [], None
            if first and i[0] != VARIABLE and self.random.random() < share:
                i = way(i, written) or i
            written.append(i)
            if i[0] == LABEL and not first:
                first = len(written)
        start = next(n for n, i in enumerate(self.module.code) if i[0] == FUNCTION)
        self.module.code[start:] = written + self.functions

    # What the ways use.

    def emit(self, opcode, type_, *operands):
        new = self.module.new_id()
        self.new.append([opcode, type_, new, *operands])
        return new

    def point(self, storage, type_):
        return self.module.declare(TYPE_POINTER, storage, type_)

    def add_local(self, type_):
        new = self.module.new_id()
        self.locals.append([VARIABLE, self.point(FUNCTION_STORAGE, type_), new, FUNCTION_STORAGE])
        return new

    def add_private(self, type_, *value):
        new = self.module.add_global(VARIABLE, PRIVATE, *value, result=self.point(PRIVATE, type_))
        if self.module.head[1] >= VERSION_1_4:
            for i in self.module.code:
                if i[0] == ENTRY_POINT:
                    i.append(new)
        return new

    def is_plain(self, type_):
        """Whether it can be in any variable."""
        kind = self.types.get(type_, [0])
        if kind[0] == TYPE_STRUCT:
            return all(map(self.is_plain, kind[2:]))
        return kind[0] in (TYPE_BOOL, TYPE_INT, TYPE_FLOAT) or (
            kind[0] in (TYPE_VECTOR, TYPE_MATRIX, TYPE_ARRAY) and self.is_plain(kind[2]))

    def list_parts(self, type_):
        """The types of its members, if they are few."""
        kind = self.types[type_]
        if kind[0] == TYPE_STRUCT:
            return kind[2:]
        if kind[0] == TYPE_ARRAY:
            count = self.constants.get(kind[3])
            return [kind[2]] * count[3] if count and count[3] <= 16 else []
        return [kind[2]] * kind[3] if kind[0] in (TYPE_VECTOR, TYPE_MATRIX) else []

    # Values. Each way gives the last instruction without its result, or nothing.

    def reword_value(self, i, _):
        if len(i) < 3 or i[1] not in self.types or not self.is_plain(i[1]) or i[0] == COPY_LOGICAL:
            return None
        value = self.module.new_id()
        before = len(self.new)
        last = self.value_way()(self, i[1], value)
        if not last:
            del self.new[before:]
            return None
        self.new.append([last[0], i[1], i[2], *last[1:]])
        for mark in [m for m in self.module.code if m[0] == DECORATE and m[1] == i[2]]:
            self.module.decorate([DECORATE, value, *mark[2:]])
            if mark[2] not in (RELAXED, NON_UNIFORM):
                self.module.code.remove(mark)
        return [i[0], i[1], value, *i[3:]]

    def pass_copy(self, _, value):
        return COPY, value

    def pass_variable(self, type_, value):
        place = self.random.choice([self.add_local, self.add_private])(type_)
        self.new.append([STORE, place, value])
        return LOAD, place

    def pass_call(self, type_, value):
        m, by_pointer = self.module, self.random.random() < .5
        taken = self.point(FUNCTION_STORAGE, type_) if by_pointer else type_
        function, parameter, result = m.new_id(), m.new_id(), m.new_id()
        self.functions += [[FUNCTION, type_, function, 0, m.declare(TYPE_FUNCTION, type_, taken)], [PARAMETER, taken, parameter],
                           [LABEL, m.new_id()], [LOAD if by_pointer else COPY, type_, result, parameter], [RETURN_VALUE, result],
                           [FUNCTION_END]]
        if by_pointer:
            place = self.add_local(type_)
            self.new.append([STORE, place, value])
            value = place
        return CALL, function, value

    def pass_whole(self, type_, value):
        """Through a structure or an array whose other members nobody has set."""
        m = self.module
        whole = m.add_global(*self.random.choice([(TYPE_STRUCT, type_, type_), (TYPE_ARRAY, type_, m.constant(2))]))
        return EXTRACT, self.emit(INSERT, whole, value, m.add_global(UNDEFINED, result=whole), 1), 1

    def pass_element(self, type_, value):
        m = self.module
        array = m.add_global(TYPE_ARRAY, type_, m.constant(3))
        place = self.add_local(array)
        self.new.append([STORE, place, self.emit(CONSTRUCT, array, value, value, value)])
        return LOAD, self.emit(CHAIN, self.point(FUNCTION_STORAGE, type_), place, m.constant(1))

    def pass_parts(self, type_, value):
        parts = [self.emit(EXTRACT, part, value, n) for n, part in enumerate(self.list_parts(type_))]
        if not parts or self.random.random() < .5:
            return parts and (CONSTRUCT, *parts)
        whole = self.module.add_global(UNDEFINED, result=type_)
        for n, part in enumerate(parts[:-1]):
            whole = self.emit(INSERT, type_, part, whole, n)
        return INSERT, parts[-1], whole, len(parts) - 1

    def pass_turned(self, type_, value):
        """Vectors back to front and back, matrices across."""
        m, kind = self.module, self.types[type_]
        if kind[0] == TYPE_MATRIX:
            column = self.types[kind[2]]
            across = m.declare(TYPE_MATRIX, m.declare(TYPE_VECTOR, column[2], kind[3]), column[3])
            return TRANSPOSE, self.emit(TRANSPOSE, across, value)
        if kind[0] != TYPE_VECTOR:
            return None
        places = range(kind[3] - 1, -1, -1)
        if self.random.random() < .5:
            turned = self.emit(SHUFFLE, type_, m.add_global(UNDEFINED, result=type_), value, *[kind[3] + n for n in places])
            return SHUFFLE, turned, turned, *[n + n % 2 * kind[3] for n in places]
        whole = m.add_global(CONSTANT_NULL, result=type_)
        for n in places:
            last = INSERT_ANY, whole, self.emit(EXTRACT_ANY, kind[2], value, m.constant(n)), m.constant(n)
            whole = self.emit(last[0], type_, *last[1:]) if n else whole
        return last

    def pass_choice(self, type_, value):
        if self.types[type_][0] > TYPE_FLOAT and self.module.head[1] < VERSION_1_4:
            return None
        m = self.module
        number, one = m.declare(TYPE_INT, 32, 0), m.constant(1)
        truth = self.emit(EQUAL, m.declare(TYPE_BOOL), self.emit(LOAD, number, self.add_private(number, one)), one)
        return SELECT, truth, value, m.add_global(CONSTANT_NULL, result=type_)

    def pass_like(self, type_, value):
        """Through a structure of the same members."""
        if self.types[type_][0] != TYPE_STRUCT or self.module.head[1] < VERSION_1_4:
            return None
        return COPY_LOGICAL, self.emit(COPY_LOGICAL, self.module.add_global(*self.types[type_][:1], *self.types[type_][2:]), value)

    # Instructions. Each way writes what comes before it, and gives what stands in its place.

    def reword_pointer(self, i, written):
        """Finds it in two steps."""
        if i[0] not in (CHAIN, IN_BOUNDS_CHAIN) or len(i) < 6 or i[3] not in self.type_of:
            return None
        _, _, storage, type_ = self.types[self.type_of[i[3]]]
        steps = self.random.randrange(1, len(i) - 4)
        for index in i[4:4 + steps]:
            kind = self.types[type_]
            type_ = kind[2 + self.constants[index][3]] if kind[0] == TYPE_STRUCT else kind[2]
        between = self.module.new_id()
        written.append([CHAIN, self.point(storage, type_), between, *i[3:4 + steps]])
        if any(m[:3] == [DECORATE, i[2], NON_UNIFORM] for m in self.module.code):
            self.module.decorate([DECORATE, between, NON_UNIFORM])
        return [IN_BOUNDS_CHAIN, *i[1:3], between, *i[4 + steps:]]

    def reword_memory(self, i, written):
        """Reads and writes it by its parts, or copies it."""
        if i[0] not in (LOAD, STORE) or len(i) > (4 if i[0] == LOAD else 3):
            return None
        place, type_ = (i[3], i[1]) if i[0] == LOAD else (i[1], self.type_of.get(i[2]))
        if not self.is_plain(type_) or place not in self.type_of:
            return None
        m, parts, values = self.module, self.list_parts(type_), []
        if not parts or self.random.random() < .3:
            between = self.add_local(type_)
            written.append([COPY_MEMORY, between, place] if i[0] == LOAD else [STORE, between, i[2]])
            return [LOAD, *i[1:3], between] if i[0] == LOAD else [COPY_MEMORY, place, between]
        storage = self.types[self.type_of[place]][2]
        for n, part in enumerate(parts):
            member, value = m.new_id(), m.new_id()
            written.append([CHAIN, self.point(storage, part), member, place, m.constant(n)])
            written += [[LOAD, part, value, member]] if i[0] == LOAD else [[EXTRACT, part, value, i[2], n], [STORE, member, value]]
            values.append(value)
        return [CONSTRUCT, *i[1:3], *values] if i[0] == LOAD else written.pop()

    def reword_branch(self, i, written):
        if i[0] != BRANCH_IF or written[-1][0] != SELECTION_MERGE or i[2] == i[3]:
            return None
        m, number = self.module, self.module.new_id()
        yes = self.random.choice([0, 5, 0xFFFFFFFF])
        written.insert(-1, [SELECT, m.declare(TYPE_INT, 32, 0), number, i[1], m.constant(yes), m.constant(1)])
        return self.random.choice([[SWITCH, number, i[3], yes, i[2]], [SWITCH, number, i[2], 1, i[3], 7, i[3]]])

    def reword_constant(self, i, written):
        """Operands of arithmetic are variables that nobody changes, or are put together."""
        if i[0] not in ARITHMETIC:
            return None
        i = list(i)
        for place in range(3, len(i)):
            if constant := self.constants.get(i[place]):
                _, type_, value, *parts = constant
                new = self.module.new_id()
                is_whole = constant[0] == 44 and self.random.random() < .5
                written.append([CONSTRUCT, type_, new, *parts] if is_whole else [LOAD, type_, new, self.add_private(type_, value)])
                i[place] = new
        return i

    # Marks.

    def find_width(self, type_):
        kind = self.types.get(type_, [0])
        return kind[2] if kind[0] in (TYPE_INT, TYPE_FLOAT) else self.find_width(kind[2]) if kind[0] in (
            TYPE_VECTOR, TYPE_MATRIX, TYPE_ARRAY) else 0

    def add_marks(self):
        """Medium precision is for 32 bits alone, and enough for the numbers of invocations and primitives in tests. Buffers that
        share no memory may be marked in any way."""
        m, share = self.module, self.random.choice([.3, 1])
        marks = [[DECORATE, value, RELAXED] for value, type_ in self.type_of.items() if self.find_width(type_) not in (0, 32)]
        marks += [[DECORATE, i[1], RELAXED] for i in m.code if i[0] == DECORATE and i[2] == BUILT_IN and i[3] in SMALL_NUMBERS]
        blocks = {i[1] for i in m.code if i[0] == DECORATE and i[2] == BUFFER_BLOCK}
        mark = self.random.choice([RESTRICT, ALIASED, VOLATILE, COHERENT])
        for i in m.code:
            if i[0] == VARIABLE and i[3] in (UNIFORM, STORAGE_BUFFER):
                type_ = self.types[i[1]][3]
                while self.types[type_][0] in (TYPE_ARRAY, TYPE_ARRAY + 1):
                    type_ = self.types[type_][2]
                if i[3] == STORAGE_BUFFER or type_ in blocks:
                    marks.append([DECORATE, i[2], mark])
                    if mark in (VOLATILE, COHERENT):
                        marks += [[MEMBER_DECORATE, type_, n, mark] for n in range(len(self.types[type_]) - 2)]
        m.decorate(*[new for new in marks if self.random.random() < share and new not in m.code])


VALUE_WAYS = [way for name, way in vars(Rewording).items() if name.startswith('pass_')]


def reword(data):
    """The same module gives the same each time."""
    module, rng = Module(data), random.Random(data)
    if module.head[2] != REWORDED:
        module.head[2] = REWORDED
        for _ in range(rng.choice([1, 1, 2, 3])):
            Rewording(module, rng).run()
    return module.pack()


def run(arguments):
    for name in arguments:
        if name.endswith('.spv'):
            with open(name, 'rb') as file:
                data = reword(file.read())
            with open(name, 'wb') as file:
                file.write(data)
    tool = os.environ.get('REWORDED_TOOL') or seeds.find_tool()
    return subprocess.run([tool, *arguments]).returncode


def run_batch(batch):
    script = SCRIPTS[batch[0] // BATCH % len(SCRIPTS)]
    with tempfile.TemporaryDirectory() as tools:
        os.symlink(os.path.realpath(__file__), tool := f'{tools}/zgpu-exec')
        words = run_random.get_command(script, batch[0], len(batch), tools)
        done = subprocess.run(list(map(str, words)), env={**os.environ, 'REWORDED_TOOL': seeds.find_tool(), 'ZGPU_EXEC': tool},
                              capture_output=True, text=True, errors='replace')
    return [f'{script}: {line}' for line in (done.stdout + done.stderr).splitlines()[:20]] if done.returncode else []


if __name__ == '__main__':
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'programs')))
    sys.exit(run(sys.argv[1:]))
