#!/usr/bin/env python3
"""Writes the programs of random_subgroups.py with far more values than there are registers: vectors, halves, pairs of
64 bits, truth values and arrays, which live through branches and loops that invocations leave at different times,
while textures, buffers and atomic operations are on their way. They run with few registers and with other choices
of the allocators and schedulers.

  random_pressure.py FOLDER 1 200              writes the modules of these seeds with their tests
  random_pressure.py --run 1 200 [PROCESSES]   runs them; prints those that fail

  ctest random_pressure: --run 1340 1419
  ctest random_pressure_halves: --run 890002257 890002257  # full registers take all that copies of halves would need
  ctest random_pressure_casts: --run 1010001831 1010001831  # a vector of constants that are cast comes into a loop
  ctest random_pressure_ballots: --run 1700005373 1700005373  # what a ballot answers is a texture's coordinate
  ctest random_pressure_rounds: --run 950005505 950005505  # a way back and the way into its loop end with the same move
  ctest random_pressure_swaps: --run 89501589 89501589  # halves that change places need one more than there are
  ctest random_pressure_edges: --run 89703541 89703541  # a vector leaves the last register, and must fit in again
  ctest random_pressure_counted: --run 101001050 101001050  # only a way out brings a counted loop something from memory
  ctest random_pressure_turns: --run 84300358 84300358  # who has had his turn alone leaves the loop by a jump
"""
import operator
import random
import struct
import sys

import random_subgroups
from random_modules import CHIPS
from random_subgroups import VALUES
from spirv_writer import encode, encode_text

# Kinds of numbers: what declares them, and the largest that a variable holds. Floats are whole, so that nothing is rounded.
KINDS = {'uint': ((21, 32, 0), 2**32 - 1), 'ushort': ((21, 16, 0), 2**16 - 1), 'long': ((21, 64, 0), 2**64 - 1),
         'float': ((22, 32), 1023), 'half': ((22, 16), 31)}
FLOATS = {'float': 'uint', 'half': 'ushort'}  # with the integers that are as wide
PRIVATE, WORKGROUP, UNIFORM, STORAGE = 6, 4, 2, 12
INTEGER_ROWS = [(128, operator.add), (130, operator.sub), (132, operator.mul), (198, operator.xor), (199, operator.and_),
                (197, operator.or_), (134, lambda a, b: a // b), (137, lambda a, b: a % b),
                (196, lambda a, b: a << b), (194, lambda a, b: a >> b), ('std', 38, min), ('std', 41, max)]
FLOAT_ROWS = [(129, operator.add), (133, operator.mul), ('std', 37, min), ('std', 40, max)]
TABLE, OWN_WORDS = 64, 4


class Program(random_subgroups.Program):
    """Expressions are pairs: one function writes them and returns the id, the other gives the components."""
    REPEATS = [0]
    WORDS, LENGTHS = [10, 30, 60, 100, 160], [2, 4, 8, 16]  # of all variables together, of arrays

    def __init__(self, seed):
        r = random.Random(f'variables of {seed}')
        self.kinds = r.choice([['uint'], ['uint', 'float'], ['uint', 'half', 'float'], ['half', 'ushort'], ['uint', 'long'], list(KINDS)])
        words, self.variables = r.choice(self.WORDS), []  # (kind, size, length of the array or 0)
        self.steps = r.choice([.3, .6, .8])
        while words > 0:
            kind, size = r.choice(self.kinds), r.choice([1, 1, 2, 3, 4])
            length = r.choice(self.LENGTHS) if r.random() < .08 else 0
            self.variables.append((kind, size, length))
            words -= size * (length or 1)
        self.variables += [('bool', 1, 0)] * r.choice([0, 2, 6])
        r.shuffle(self.variables)
        self.table = [r.choice([r.randrange(8), r.getrandbits(32)]) for _ in range(TABLE)]
        self.texels = [[r.randrange(1024) for _ in range(4)] for _ in range(16)]
        self.indices = 0  # around the present place
        super().__init__(seed)
        self.given = [[r.choice([r.randrange(8), r.getrandbits(32)]) for _ in range(self.count_words())]
                      for _ in range(self.lanes)]

    def count_words(self):
        return sum(size * (length or 1) for _, size, length in self.variables)

    # Expressions

    def choose_constant(self, kind, size):
        most = KINDS[kind][1]
        values = [self.r.choice([0, 1, 2, 7, most, self.r.randint(0, most)]) for _ in range(size)]
        return lambda m: m.number(kind, values), lambda lane: values

    def choose_leaf(self, kind, size):
        r = self.r
        places = [n for n, v in enumerate(self.variables) if v[:2] == (kind, size)]
        if places and r.random() < .85:
            n = r.choice(places)
            if not self.variables[n][2]:
                return lambda m: m.load_value(n), lambda lane: lane.more[n]
            index = self.choose_index(self.variables[n][2])
            return lambda m: m.load_value(n, index[0](m)), lambda lane: lane.more[n][index[1](lane)[0]]
        others = [n for n, v in enumerate(self.variables) if v[0] == kind and not v[2] and v[1] > 1]
        if others and r.random() < .7:
            n = r.choice(others)
            parts = [r.randrange(self.variables[n][1]) for _ in range(size)]
            return (lambda m: m.shuffle(kind, m.load_value(n), parts), lambda lane: [lane.more[n][p] for p in parts])
        if kind == 'uint' and size == 1:
            n = r.randrange(VALUES + 1)
            return lambda m: m.read(n), lambda lane: [lane.values[n]]
        return self.choose_constant(kind, size)

    def choose_index(self, length):
        if self.r.random() < .3 or self.indices > 2:
            n = self.r.randrange(length)
            return lambda m: m.constant(n), lambda lane: [n]
        self.indices += 1
        value = self.choose('uint', 1, 1)
        self.indices -= 1
        return (lambda m: m.emit(199, m.int, value[0](m), m.constant(length - 1)),
                lambda lane: [value[1](lane)[0] & length - 1])

    def choose_uniform(self, depth=2):
        """A number that all invocations have alike."""
        n = self.r.randrange(TABLE)
        if not depth or self.r.random() < .3:
            return lambda m: m.read_table(m.uniform, m.constant(n)), lambda lane: [self.table[n]]
        a, b = self.choose_uniform(depth - 1), self.choose_uniform(depth - 1)
        if self.r.random() < .3:
            return (lambda m: m.read_table(m.uniform, m.emit(199, m.int, a[0](m), m.constant(TABLE - 1))),
                    lambda lane: [self.table[a[1](lane)[0] % TABLE]])
        code, function = self.r.choice(INTEGER_ROWS[:6])
        return (lambda m: m.emit(code, m.int, a[0](m), b[0](m)),
                lambda lane: [function(a[1](lane)[0], b[1](lane)[0]) & 0xFFFFFFFF])

    def choose_condition_value(self, depth):
        r = self.r
        places = [n for n, v in enumerate(self.variables) if v[0] == 'bool']
        if places and r.random() < .4:
            n = r.choice(places)
            return lambda m: m.load_value(n), lambda lane: lane.more[n]
        if depth and r.random() < .3:
            a, b = self.choose_condition_value(depth - 1), self.choose_condition_value(depth - 1)
            code, function = r.choice([(167, operator.and_), (166, operator.or_), (165, operator.ne)])
            return (lambda m: m.emit(code, m.bool, a[0](m), b[0](m)),
                    lambda lane: [function(a[1](lane)[0], b[1](lane)[0])])
        kind = r.choice(self.kinds)
        a, b = self.choose(kind, 1, depth), self.choose(kind, 1, depth)
        codes, function = r.choice([((176, 184), operator.lt), ((170, 180), operator.eq), ((174, 190), operator.ge)])
        return (lambda m: m.emit(codes[kind in FLOATS], m.bool, a[0](m), b[0](m)),
                lambda lane: [function(a[1](lane)[0], b[1](lane)[0])])

    def choose(self, kind, size, depth):
        r, most = self.r, KINDS[kind][1]
        form = r.random()
        if depth <= 0 or form < .1:
            return self.choose_leaf(kind, size)
        if form < .2:
            test, yes, no = self.choose_condition_value(depth - 1), self.choose(kind, size, depth - 1), \
                self.choose(kind, size, depth - 1)
            return (lambda m: m.select(kind, size, test[0](m), yes[0](m), no[0](m)),
                    lambda lane: (yes if test[1](lane)[0] else no)[1](lane))
        if form < .3:
            other = r.choice([k for k in [*self.kinds, 'uint'] if k != kind] or [kind])
            value = self.choose(other, size, depth - 1)
            return (lambda m: m.convert(other, kind, size, value[0](m)),
                    lambda lane: [v & most for v in value[1](lane)])
        if form < .35 and size > 1:
            parts = [self.choose(kind, 1, depth - 1) for _ in range(size)]
            return (lambda m: m.emit(80, m.type(kind, size), *[p[0](m) for p in parts]),
                    lambda lane: [p[1](lane)[0] for p in parts])
        if form < .5 and kind in ('uint', 'float'):
            return self.choose_fetch(kind, size, depth)
        a, b = self.choose(kind, size, depth - 1), self.choose(kind, size, depth - 1)
        if kind in FLOATS:
            *code, function = r.choice(FLOAT_ROWS)
            return (lambda m: m.reduce(kind, size, m.calculate(code, kind, size, a[0](m), b[0](m))),
                    lambda lane: [function(x, y) & most for x, y in zip(a[1](lane), b[1](lane))])
        *code, function = r.choice(INTEGER_ROWS)
        bits = KINDS[kind][0][1]
        guard, change = {134: (197, lambda y: y | 1), 137: (197, lambda y: y | 1), 196: (199, lambda y: y & bits - 1),
                         194: (199, lambda y: y & bits - 1)}.get(code[0], (0, lambda y: y))
        word = 1 if guard == 197 else bits - 1

        def write(m):
            x, y = a[0](m), b[0](m)
            if guard:
                y = m.emit(guard, m.type(kind, size), y, m.number(kind, [word] * size))
            return m.calculate(code, kind, size, x, y)
        return write, lambda lane: [function(x, change(y)) & most for x, y in zip(a[1](lane), b[1](lane))]

    def choose_fetch(self, kind, size, depth):
        r = self.r
        if kind == 'float':
            x, y = self.choose('uint', 1, depth - 1), self.choose('uint', 1, depth - 1)
            parts = [r.randrange(4) for _ in range(size)]
            form = r.choice(['fetch', 'fetch', 'read'])
            return (lambda m: m.shuffle('float', m.fetch(form, x[0](m), y[0](m)), parts),
                    lambda lane: [self.texels[x[1](lane)[0] % 4 + y[1](lane)[0] % 4 * 4][p] for p in parts])
        if r.random() < .3:
            values = [self.choose_uniform() for _ in range(size)]
        else:
            values = []
            for _ in range(size):
                index = self.choose_index(TABLE)
                buffer = r.choice(['uniform', 'stored', 'stored'])
                values.append((lambda m, index=index, buffer=buffer: m.read_table(getattr(m, buffer), index[0](m)),
                               lambda lane, index=index: [self.table[index[1](lane)[0]]]))
        if size == 1:
            return values[0]
        return (lambda m: m.emit(80, m.type(kind, size), *[v[0](m) for v in values]),
                lambda lane: [v[1](lane)[0] for v in values])

    # Statements

    def choose_step(self):
        r = self.r
        form = r.random()
        if form < .1:
            return Atomic(self)
        if form < .2:
            return Shared(self)
        if form < .35:
            n = r.randrange(VALUES)
            return Plain(None, n, None, self.choose('uint', 1, 3))
        n = r.randrange(len(self.variables))
        kind, size, length = self.variables[n]
        value = self.choose_condition_value(2) if kind == 'bool' else self.choose(kind, size, r.choice([1, 2, 3]))
        if kind not in ('bool', 'long') and not length and r.random() < .15:
            return Joined(n, kind, size, value, r)
        return Plain(n, None, self.choose_index(length) if length else None, value)


class Plain:
    """Sets a variable."""

    def __init__(self, place, base, index, value):
        self.place, self.base, self.index, self.value = place, base, index, value

    def write(self, m):
        value = self.value[0](m)
        if self.place is None:
            m.body += encode(62, m.values[self.base], value)
        else:
            m.store_value(self.place, value, self.index and self.index[0](m))

    def run(self, run, active):
        for n in active:
            lane = run.lanes[n]
            value = self.value[1](lane)
            if self.place is None:
                lane.values[self.base] = value[0]
            elif self.index:
                lane.more[self.place][self.index[1](lane)[0]] = value
            else:
                lane.more[self.place] = value


class Joined:
    """The smallest or largest value of all that are here, or that of the first."""

    def __init__(self, place, kind, size, value, r):
        self.place, self.kind, self.size, self.value = place, kind, size, value
        is_float = kind in FLOATS
        self.code, self.function = r.choice([(338, None), (355 if is_float else 354, min), (358 if is_float else 357, max)])

    def write(self, m):
        value = self.value[0](m)
        way = [] if self.code == 338 else [0]
        m.store_value(self.place, m.emit(self.code, m.type(self.kind, self.size), m.constant(3), *way, value))

    def run(self, run, active):
        values = [self.value[1](run.lanes[n]) for n in active]
        result = [self.function(v) for v in zip(*values)] if self.function else values[0]
        for n in active:
            run.lanes[n].more[self.place] = result


class Atomic:
    """Changes a word of the invocation's own in a buffer, and keeps what it held."""
    FORMS = [(234, operator.add), (240, operator.and_), (241, operator.or_), (242, operator.xor), (229, lambda a, b: b),
             (237, min), (239, max)]

    def __init__(self, program):
        self.word, self.to = program.r.randrange(OWN_WORDS), program.r.randrange(VALUES)
        self.value, (self.code, self.function) = program.choose('uint', 1, 2), program.r.choice(self.FORMS)

    def write(self, m):
        value = self.value[0](m)
        place = m.emit(128, m.int, m.own, m.constant(self.word))
        pointer = m.emit(65, m.declare(32, STORAGE, m.int), m.counted, m.constant(0), place)
        m.body += encode(62, m.values[self.to], m.emit(self.code, m.int, pointer, m.constant(1), m.constant(0), value))

    def run(self, run, active):
        for n in active:
            lane = run.lanes[n]
            value, old = self.value[1](lane)[0], lane.counted[self.word]
            lane.counted[self.word] = self.function(old, value) & 0xFFFFFFFF
            lane.values[self.to] = old


class Shared:
    """Writes to shared memory of the invocation's own and reads another word of it."""

    def __init__(self, program):
        self.to, self.value = program.r.randrange(VALUES), program.choose('uint', 1, 2)
        self.places = program.choose_index(OWN_WORDS), program.choose_index(OWN_WORDS)

    def write(self, m):
        value, pointers = self.value[0](m), []
        for place in self.places:
            place = m.emit(128, m.int, m.own, place[0](m))
            pointers.append(m.emit(65, m.declare(32, WORKGROUP, m.int), m.shared, place))
        m.body += encode(62, pointers[0], value)
        m.body += encode(62, m.values[self.to], m.load(pointers[1]))

    def run(self, run, active):
        for n in active:
            lane = run.lanes[n]
            value, first, second = self.value[1](lane)[0], *(p[1](lane)[0] for p in self.places)
            lane.shared[first] = value
            lane.values[self.to] = lane.shared[second]


class Lane:
    def __init__(self, program, n):
        self.values, self.more = None, []
        self.counted, self.shared = [0] * OWN_WORDS, [0] * OWN_WORDS
        words = iter(program.given[n])
        for kind, size, length in program.variables:
            most = 1 if kind == 'bool' else KINDS[kind][1]
            whole = [[next(words) & most for _ in range(size)] for _ in range(length or 1)]
            self.more.append(whole if length else whole[0])


class Run(random_subgroups.Run):
    def __init__(self, program):
        self.lanes = [Lane(program, n) for n in range(program.lanes)]
        super().__init__(program)
        self.more_results = [[0] * program.count_words() for _ in self.lanes]
        for n in self.finished:
            self.more_results[n] = [int(x) & 0xFFFFFFFF for v, (_, _, length) in zip(self.lanes[n].more, program.variables)
                                    for row in (v if length else [v]) for x in row]

    def run(self, body, active):
        for lane, values in zip(self.lanes, self.values):
            lane.values = values
        return super().run(body, active)


class Module(random_subgroups.Module):
    def prepare(self):
        self.std = self.new_id()
        pointers = {name: self.declare_block(binding, storage, length) for name, binding, storage, length in
                    (('given', 2, STORAGE, 0), ('more_results', 3, STORAGE, 0), ('stored', 4, STORAGE, 0),
                     ('uniform', 5, UNIFORM, TABLE // 4), ('counted', 6, STORAGE, 0))}
        self.__dict__.update(pointers)
        self.float = self.declare(22, 32)
        self.images = {}
        for form, binding, sampled, layout in (('fetch', 7, 1, 0), ('read', 8, 2, 1)):
            image = self.declare(25, self.float, 1, 0, 0, 0, sampled, layout)
            variable = self.add_global(59, 0, result=self.declare(32, 0, image))
            self.decorate(variable, 34, 0)
            self.decorate(variable, 33, binding)
            self.images[form] = image, variable
        array = self.declare(28, self.int, self.constant(self.program.lanes * OWN_WORDS))
        self.shared = self.add_global(59, WORKGROUP, result=self.declare(32, WORKGROUP, array))
        self.own_variable = self.add_global(59, PRIVATE, result=self.declare(32, PRIVATE, self.int))
        self.more = []
        for kind, size, length in self.program.variables:
            whole = element = self.type(kind, size)
            if length:
                whole = self.declare(28, element, self.constant(length))
            self.more.append(self.add_global(59, PRIVATE, result=self.declare(32, PRIVATE, whole)))

    def begin(self):
        lane = self.load(self.lane)
        self.body += encode(62, self.own_variable, self.emit(132, self.int, lane, self.constant(OWN_WORDS)))
        for n in range(OWN_WORDS):
            place = self.emit(128, self.int, self.own, self.constant(n))
            self.body += encode(62, self.emit(65, self.declare(32, WORKGROUP, self.int), self.shared, place), self.constant(0))
        first, word = self.emit(132, self.int, lane, self.constant(self.program.count_words())), 0
        for n, (kind, size, length) in enumerate(self.program.variables):
            for index in range(length or 1):
                parts = []
                for _ in range(size):
                    value = self.read_table(self.given, self.emit(128, self.int, first, self.constant(word)))
                    parts.append(value if kind == 'uint' else self.convert('uint', kind, 1, value))
                    word += 1
                value = parts[0] if size == 1 else self.emit(80, self.type(kind, size), *parts)
                self.store_value(n, value, self.constant(index) if length else None)

    def end(self):
        first, word = self.emit(132, self.int, self.load(self.lane), self.constant(self.program.count_words())), 0
        for n, (kind, size, length) in enumerate(self.program.variables):
            for index in range(length or 1):
                value = self.load_value(n, self.constant(index) if length else None)
                for part in range(size):
                    x = value if size == 1 else self.emit(81, self.type(kind, 1), value, part)
                    if kind != 'uint':
                        x = self.convert(kind, 'uint', 1, x)
                    place = self.emit(128, self.int, first, self.constant(word))
                    self.body += encode(62, self.emit(65, self.declare(32, STORAGE, self.int), self.more_results,
                                                      self.constant(0), place), x)
                    word += 1

    @property
    def own(self):
        return self.load(self.own_variable)

    def declare_block(self, binding, storage, length):
        """Of words, or in uniform blocks of vectors."""
        element = self.declare(23, self.int, 4) if length else self.int
        array = self.declare(28, element, self.constant(length), tag='u') if length else self.declare(29, element)
        self.decorate(array, 6, 16 if length else 4)
        block = self.declare(30, array, tag=binding)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        variable = self.add_global(59, storage, result=self.declare(32, storage, block))
        self.decorate(variable, 34, 0)
        self.decorate(variable, 33, binding)
        return variable

    # Values

    def type(self, kind, size):
        scalar = self.bool if kind == 'bool' else self.declare(*KINDS[kind][0])
        return scalar if size == 1 else self.declare(23, scalar, size)

    def number(self, kind, values):
        parts = []
        for value in values:
            if kind == 'float':
                words = struct.unpack('<I', struct.pack('<f', value))
            elif kind == 'half':
                words = struct.unpack('<H', struct.pack('<e', value))
            else:
                words = [value & 0xFFFFFFFF] + ([value >> 32] if kind == 'long' else [])
            parts.append(self.declare(43, *words, result=self.type(kind, 1)))
        return parts[0] if len(parts) == 1 else self.declare(44, *parts, result=self.type(kind, len(parts)))

    def find(self, n, index):
        kind, size, _ = self.program.variables[n]
        return self.more[n] if index is None else \
            self.emit(65, self.declare(32, PRIVATE, self.type(kind, size)), self.more[n], index)

    def load_value(self, n, index=None):
        return self.emit(61, self.type(*self.program.variables[n][:2]), self.find(n, index))

    def store_value(self, n, value, index=None):
        self.body += encode(62, self.find(n, index), value)

    def read_table(self, buffer, index):
        way = [index]
        if buffer == self.uniform:
            way = [self.emit(194, self.int, index, self.constant(2)), self.emit(199, self.int, index, self.constant(3))]
        storage = UNIFORM if buffer == self.uniform else STORAGE
        return self.load(self.emit(65, self.declare(32, storage, self.int), buffer, self.constant(0), *way))

    def fetch(self, form, x, y):
        type_id, variable = self.images[form]
        three = self.constant(3)
        place = self.emit(80, self.type('uint', 2), self.emit(199, self.int, x, three), self.emit(199, self.int, y, three))
        return self.emit(95 if form == 'fetch' else 98, self.type('float', 4), self.emit(61, type_id, variable), place)

    def shuffle(self, kind, value, parts):
        if len(parts) == 1:
            return self.emit(81, self.type(kind, 1), value, parts[0])
        return self.emit(79, self.type(kind, len(parts)), value, value, *parts)

    def select(self, kind, size, test, yes, no):
        if size > 1:
            test = self.emit(80, self.type('bool', size), *[test] * size)
        return self.emit(169, self.type(kind, size), test, yes, no)

    def calculate(self, code, kind, size, a, b):
        words = [code[0]] if len(code) == 1 else [12]
        return self.emit(words[0], self.type(kind, size), *([self.std, code[1]] if len(code) > 1 else []), a, b)

    def reduce(self, kind, size, value):
        """Brings a whole number back into the range of variables."""
        integer = FLOATS[kind]
        value = self.emit(109, self.type(integer, size), value)
        value = self.emit(199, self.type(integer, size), value, self.number(integer, [KINDS[kind][1]] * size))
        return self.emit(112, self.type(kind, size), value)

    def convert(self, before, after, size, value):
        if before == after:
            return value
        if before == 'bool':
            return self.emit(169, self.int, value, self.constant(1), self.constant(0))
        if after == 'bool':
            return self.emit(171, self.bool, self.emit(199, self.int, value, self.constant(1)), self.constant(0))
        if before in FLOATS:
            value, before = self.emit(109, self.type(FLOATS[before], size), value), FLOATS[before]
        target = FLOATS.get(after, after)
        if target != before:
            value = self.emit(113, self.type(target, size), value)
        if after in FLOATS:
            value = self.emit(199, self.type(target, size), value, self.number(target, [KINDS[after][1]] * size))
            value = self.emit(112, self.type(after, size), value)
        return value

    def get_bytes(self):
        head = [w for c in (1, 9, 11, 22, 61, 62, 63, 64, 65) for w in encode(17, c)]
        head += encode(11, self.std, *encode_text('GLSL.std.450')) + encode(14, 0, 1)
        head += encode(15, 5, self.main, *encode_text('main'), self.lane)
        head += encode(16, self.main, 17, self.program.lanes, 1, 1)
        return self.pack(head, self.decorations, self.globals, self.body)


def write(seed, Program=Program):
    program = Program(seed)
    name, run, module = f'{seed}.comp.spv', random_subgroups.play(program, Run), Module(program)
    line = lambda rows: ' '.join(str(x) for row in rows for x in row)
    texels = ' | '.join(' '.join(map(str, t)) for t in program.texels)
    words = program.lanes * program.count_words()
    table = ' '.join(map(str, program.table))
    test = f'''groups 1 1 1
buffer 0.0 i32 {line(program.inputs)}
buffer 0.1 i32 {len(run.results) * len(run.results[0])} * 0
buffer 0.2 i32 {line(program.given)}
buffer 0.3 i32 {words} * 0
buffer 0.4 i32 {table}
uniform 0.5 i32 {table}
buffer 0.6 i32 {program.lanes * OWN_WORDS} * 0
texture 0.7 4x4 {texels}
image 0.8 4x4 {texels}
result 0.1 i32 {line(run.results)}
result 0.3 i32 {line(run.more_results)}
result 0.6 i32 {line(lane.counted for lane in run.lanes)}
'''
    return {name: module.get_bytes(), f'{name}.test': test}


# Options of the driver and switches that decide on registers and on the order of instructions.
FLAGS = '''EnableLMSpilling EnableUGPR EnableVGPR EnableBGPR EnableSingleRegisterPoolSingleBB EnableSingleRegisterPoolMultipleBB
DisableScheduler DisablePostScheduler EnableUnifiedScheduler ForcePerWavePvtMemLayout EnableLastGPRUse EnableDynamicWaveSize
EnableLDGU EnableLDIBU EnableEFUWriteThruELR EnablePredication EnablePartialSyncQueues EnableMultiAlias EnablePreamble
EnableEarlyPreamble EnableDynamicCBCaching'''.split()
SWITCHES = '''dir-sched=Fwd dir-sched=Bwd coalesce-phi=0 gra-remat-ci=0 gra-bborder-tsort=1
gra-stress-test=1 partial-if-conv=0 zgpu-globalra-max-remat-depth=0 zgpu-globalra-enable-spill-half-to-full=0
zgpu-enable-spill-half-to-full=0 zgpu-split-spill-mode=size combine-lanes=1 combine-lanes=2 enable-swp=1
enable-backedge-fixups=3 disable-machine-gch=0 zgpu-force-prera-ssa-destruction=1 zgpu-enable-prera-ssa-destruction=0
uppf-default=0 force-grouping=1 enable-group=1 zgpu-sched-scenario=1 live-range-evac-by=20 global-tex-hoist=0
disable-sp=1 pre-ra-cc-hoist=0 insert-fence=0 vectorize-mayvec=0 post-sched-sync-coloring=0 aggressive-grouping=1
zgpu-split-spill-mode=speed zgpu-regalloc-avoid-short-syncs=0 regalloc-min-num-half-regs=0 regalloc-min-num-half-regs=24
zgpu-drop-vector-until-cascade=0 zgpu-drop-vector-until-cascade=64 check-reg-hint=0 force-disable-reserve-half=1
reuse-stack-slot=0 eanble-split-long=1 lm-spilling=0 max-reg-rename=1 no-reg-spill=1 no-sched=1 safe-mode-nop=1
disable-pre-ra-combiner=1 disable-post-ra-combiner=1 disable-post-isel-optimizations=1 enable-cb-caching=0
enable-new-vectorize=0 enable-auto-vec-hint=0 enable-readonly-load-vec=1 uppf-enable=0 mark-copied-loads=1 enable-be-mapa=1
zgpu-enable-opencl-single-pool=0 zgpu-enable-unified-ra=0 size-sp=20 size-sp=5000 merge-component-fetches=1
enable-backedge-fixups=1 enable-backedge-fixups=2 simple-a1-grouping=1 group-a1-sams=0 pressure-last-ladder=0
remove-group-heur=0 anti-licm-ratio=5 use-tex-offset-ordering=0 use-mem-offset-ordering=0 post-sched-combining=0
post-sched-kill-exp=0 ss=1 ss=4 max-move=9 global-code-motion=GreedyNoCostBenefit clusterize=Greedy
cluster-prune=RPSavingOnly do-ctrl-ineq-hoist=1 dom-set-mbb-threshold=50 max-hoists=1 enable-graph-color=0
disable-delay-texture=1 group-merging=0 merge-last-group=0 aggressive-grouping=0 enable-locality-ordering=0 live-range-evac=0
downward-code-motion-only=1 upward-code-motion-only=1 no-cross-loop-code-motion=1 no-efu-motion=0 cluster-count=1
sched-enable-mli=0 run-grouping-pass=0 allow-multi-instr-su=0 group-size=2 group-size=12 disable-unified=1 ss-group-size=8
post-sched-adjust-latency=0 force-aggr-ss-group=0 force-ss-group-size=1 enable-uniformity-transfer=1
uppf-use-distance=0 uppf-break-mayvecs=0 uppf-mustvec=0 uppf-no-scast=0 uppf-max-ugprs=4 uppf-lq=0
uppf-propagate-uniformity=0 uppf-recompute-uniformity=0 uppf-post-isched=0 uppf-use-the-gpr-distance=40 uppf-min-live=0'''.split()


def choose_options(number):
    r = random.Random(f'options of {number}')
    options = ['--chip', CHIPS[number % len(CHIPS)], f'-O{r.choice([0, 1, 2, 2, 2, 3])}']
    limit = r.choice([0, 0, 48, 32, 24, 16, 12, 8, 6, 4])
    flags = [f'{name}=1' for name in r.sample(FLAGS, r.choice([0, 0, 1, 3, 6]))]
    if r.random() < .2:
        flags += ['ForceWaveSize=1', f'DoubleWaveSize={r.randrange(2)}']
    options += [word for flag in [f'StageAvailableGprLimits={limit}', *flags] for word in ('--option', flag)]
    allocator = r.choice([[], [], [], ['zgpu-force-ra=greedy'], ['zgpu-force-ra=global']])
    if 0 < limit < 32 and 'zgpu-force-ra=greedy' in allocator:
        allocator = []  # where it gives up, the other one takes over, unless one is forced
    switches = allocator + r.sample(SWITCHES, r.choice([0, 1, 2, 3, 6]))
    last = {switch.split('=')[0]: switch for switch in switches}  # each only once
    return options + [word for switch in last.values() for word in ('--switch', switch)]


if __name__ == '__main__':
    sys.exit(random_subgroups.main(write, choose=choose_options))
