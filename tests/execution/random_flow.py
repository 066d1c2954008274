#!/usr/bin/env python3
"""Writes SPIR-V as front ends that keep all values in phis do: numbers of 8 to 64 bits, loops that are left and continued
from anywhere, switches that fall through, variables and calls. What the module must give is computed while it is written down,
by running its blocks here.

  random_flow.py FOLDER 1 200              writes the modules of these seeds with their tests
  random_flow.py --run 1 200 [PROCESSES]   runs them; prints those that fail

  ctest random_flow: --run 1 40
  ctest odd_constants: --run 1010004267 1010004267     # LLVM takes a vector of constants for 32 integers of two bits
  ctest constant_bytes: --run 950003649 950003649    # multiplies bytes of a constant register, on a chip that has to shift them
"""
import contextlib
import random
import struct
import sys

import rewritten_shaders
import seeds
from spirv_writer import ModuleWriter, encode, encode_text

LANES = 8
INPUTS = 8       # words that each invocation reads
RESULTS = 24     # words that each invocation writes
MOST_STEPS = 20000
PRIVATE, FUNCTION, STORAGE, WORKGROUP = 6, 7, 12, 4
BOOL = 'bool', 1
WIDTHS = 8, 16, 32, 64


class Undefined(Exception):
    """The module would depend on something that SPIR-V leaves open."""


# Types are tuples: ('int', width, signed), ('float', width), BOOL, ('vector', type, count), ('array', type, count),
# ('matrix', column, count), ('struct', types...), ('pointer', storage class, type). Integers are kept without their sign,
# floats are whole numbers, pointers are a variable and a path in it.

def integer(width, signed=0):
    return 'int', width, signed


UINT = integer(32)
COLOUR = 'vector', UINT, 4


def scalar(kind):
    return kind[1] if kind[0] == 'vector' else kind


def count(kind):
    return kind[2] if kind[0] == 'vector' else 1


def resize(kind, size):
    return kind if size == 1 else ('vector', kind, size)


def parts(kind):
    return list(kind[1:]) if kind[0] == 'struct' else [kind[1]] * kind[2] if kind[0] in ('vector', 'matrix', 'array') else []


def to_signed(value, width):
    return value - (value >> width - 1 << width)


def get(value, path):
    for index in path:
        if value is None or not 0 <= index < len(value):
            raise Undefined
        value = value[index]
    return value


def put(value, path, new):
    if not path:
        return new
    if value is None or not 0 <= path[0] < len(value):
        raise Undefined
    return (*value[:path[0]], put(value[path[0]], path[1:], new), *value[path[0] + 1:])


def check(value):
    """None stands for a value that was never given."""
    if value is None:
        raise Undefined
    return value


def whole(value):
    """The same for each part of it."""
    for part in value if isinstance(value, tuple) else ():
        whole(part)
    return check(value)


class Killed(Exception):
    """The pixel is dropped. What its invocation still does is seen by nobody."""


class NotHere(Exception):
    """The instruction can't stand where constants are."""


# What an OpSpecConstantOp may do in a shader.
OF_CONSTANTS = {79, 81, 82, 113, 114, 115, 126, 128, 130, 132, *range(134, 140), *range(164, 180), *range(194, 201)}


class Value:
    """What an instruction gives. Floats are whole numbers up to `bound`, so that each order of operations gives the same."""

    def __init__(self, number, kind, bound=0):
        self.id, self.kind, self.bound = number, kind, bound


class Target:
    """A block that is jumped to, and the values that each jump must bring along."""

    def __init__(self, label, phis):
        self.label, self.phis, self.sources = label, phis, []


class Block:
    """Its words, and the same as steps that can be run: pairs of a result and a function of the values so far."""

    def __init__(self, label, target=None):
        self.label, self.target, self.words, self.steps, self.end = label, target, [], [], None


def drop(lane, values):
    raise Killed


def divide(a, b):
    return abs(a) // abs(b) * (-1 if (a < 0) != (b < 0) else 1)


def reverse(value, width):
    return int(f'{value:0{width}b}'[::-1], 2)


# Opcode, whether operands count with their sign, and the function.
SIMPLE = [(128, 0, lambda a, b, w: a + b), (130, 0, lambda a, b, w: a - b), (132, 0, lambda a, b, w: a * b),
          (199, 0, lambda a, b, w: a & b), (197, 0, lambda a, b, w: a | b), (198, 0, lambda a, b, w: a ^ b)]
DIVISIONS = [(134, 0, lambda a, b, w: a // b), (137, 0, lambda a, b, w: a % b), (135, 1, lambda a, b, w: divide(a, b)),
             (138, 1, lambda a, b, w: a - b * divide(a, b)), (139, 1, lambda a, b, w: a % b)]
SHIFTS = [(194, 0, lambda a, b, w: a >> b), (195, 1, lambda a, b, w: a >> b), (196, 0, lambda a, b, w: a << b)]
UNARY = [(126, lambda a, w: -a), (200, lambda a, w: ~a)]
COUNTS = [(204, reverse), (205, lambda a, w: bin(a).count('1'))]
COMPARISONS = [(170, 0, lambda a, b: a == b), (171, 0, lambda a, b: a != b), (172, 0, lambda a, b: a > b),
               (173, 1, lambda a, b: a > b), (174, 0, lambda a, b: a >= b), (175, 1, lambda a, b: a >= b),
               (176, 0, lambda a, b: a < b), (177, 1, lambda a, b: a < b), (178, 0, lambda a, b: a <= b),
               (179, 1, lambda a, b: a <= b)]
LOGICAL = [(164, lambda a, b: a == b), (165, lambda a, b: a != b), (166, lambda a, b: a or b), (167, lambda a, b: a and b)]
FLOAT_COMPARISONS = [(180, lambda a, b: a == b), (183, lambda a, b: a != b), (184, lambda a, b: a < b),
                     (186, lambda a, b: a > b), (188, lambda a, b: a <= b), (190, lambda a, b: a >= b),
                     (181, lambda a, b: a == b), (185, lambda a, b: a < b)]
# Extended instructions of two integers, and of one.
EXTENDED = [(38, 0, min), (39, 1, min), (41, 0, max), (42, 1, max)]
EXTENDED_ONE = [(5, abs), (7, lambda a: (a > 0) - (a < 0))]


class Module(ModuleWriter):
    def __init__(self, seed):
        super().__init__()
        self.random = r = random.Random(f'flow {seed}')
        self.extended = self.new_id()
        self.known = {}  # values of constants
        widths = r.choice([[32], [32, 64], [32, 16], [32, 8], WIDTHS, WIDTHS])
        self.scalars = [integer(w, s) for w in widths for s in (0, 1)] + [BOOL, ('float', 32)]
        # Without halves of its own, a shader may have numbers of medium precision.
        self.scalars += [('float', 16)] if 16 in widths and random.Random(f'halves {seed}').random() < 0.6 else []
        self.words, self.callees = [], []
        self.specialized, self.spec_ops, self.test, self.places = [], False, '', []
        self.memory, self.first_values = {}, {}
        self.interface = []
        uint = self.type(UINT)
        array = self.add_global(29, uint)
        self.decorate(array, 6, 4)
        block = self.add_global(30, array)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        self.buffers = []
        for binding in range(2):
            variable = self.add_global(59, STORAGE, result=self.declare(32, STORAGE, block))
            self.decorate(variable, 34, 0)
            self.decorate(variable, 33, binding)
            self.buffers.append(variable)
        self.is_fragment = r.random() < 0.35
        lane_type = self.type(('float', 32)) if self.is_fragment else self.declare(23, uint, 3)
        self.lane_variable = self.add_global(59, 1, result=self.declare(32, 1, lane_type))
        self.interface = [self.lane_variable, *self.buffers]
        if self.is_fragment:
            self.colour = self.add_global(59, 3, result=self.type(('pointer', 3, COLOUR)))
            self.interface.append(self.colour)
            for variable in self.lane_variable, self.colour:
                self.decorate(variable, 30, 0)
        else:
            self.decorate(self.lane_variable, 11, 27)
        self.input = [[r.choice([r.getrandbits(32), r.randrange(16), r.randrange(256), 2**32 - 1 - r.randrange(4)])
                       for _ in range(INPUTS)] for _ in range(LANES)]
        self.scope = []
        if r.random() < 0.4:
            self.write_constants()
        self.privates = [self.variable(PRIVATE) for _ in range(r.randrange(3))]
        for _ in range(r.choice([0, 0, 1, 2, 3])):
            kinds = [self.choose_type() for _ in range(r.randrange(4))]
            storages = [FUNCTION, FUNCTION, PRIVATE, STORAGE] + [WORKGROUP] * (not self.is_fragment)
            kinds = [k if r.random() < 0.7 else ('pointer', r.choice(storages), k if r.random() < 0.5 else UINT) for k in kinds]
            self.write_function(kinds, self.choose_type(), r.randrange(1, 12))
        self.write_function([], None, r.choice([5, 10, 20, 40]))

    # Types and constants

    def type(self, kind):
        name = kind[0]
        if name == 'bool':
            return self.declare(20)
        if name == 'int':
            return self.declare(21, kind[1], kind[2])
        if name == 'float':
            return self.declare(22, kind[1])
        if name == 'vector':
            return self.declare(23, self.type(kind[1]), kind[2])
        if name == 'array':
            return self.declare(28, self.type(kind[1]), self.constant(UINT, kind[2]).id)
        if name == 'matrix':
            return self.declare(24, self.type(kind[1]), kind[2])
        if name == 'pointer':
            return self.declare(32, kind[1], self.type(kind[2]))
        return self.declare(30, *map(self.type, kind[1:]))

    def specialize(self, kind):
        """A constant that the driver may change."""
        r, number, default = self.random, self.new_id(), self.choose_value(kind)
        value = self.choose_value(kind) if r.random() < 0.5 and (kind == BOOL or kind[1] == 32) else default
        if kind == BOOL:
            self.globals += encode(48 if default else 49, self.type(kind), number)
        else:
            words = [default & 0xFFFFFFFF, default >> 32] if kind[1] == 64 else [
                (to_signed(default, kind[1]) if kind[2] else default) & 0xFFFFFFFF]
            self.globals += encode(50, self.type(kind), number, *words)
        self.decorate(number, 1, number)
        if value is not default:
            self.test += f'constant {number} i32 {int(value)}\n'
        self.known[number] = value
        return Value(number, kind)

    def write_constants(self):
        """Specialization constants, and what is computed of them."""
        r = self.random
        self.scope = [self.specialize(k) for k in self.scalars if k[0] != 'float' for _ in range(r.randint(1, 2))]
        self.block, self.spec_ops = Block(0), True
        for _ in range(r.randint(3, 20)):
            with contextlib.suppress(NotHere):
                r.choice([self.write_integers, self.write_integers, self.write_comparison, self.write_composite,
                          self.write_conversion, self.write_selection_of_values])()
        self.spec_ops, self.specialized = False, self.scope

    def constant(self, kind, value):
        name, bound = kind[0], 0
        if name == 'bool':
            number = self.declare(41 if value else 42, result=self.type(kind))
        elif name == 'float':
            bound = abs(value)
            bits = struct.unpack('<I', struct.pack('<f', value))[0] if kind[1] == 32 else \
                struct.unpack('<H', struct.pack('<e', value))[0]
            number = self.declare(43, bits, result=self.type(kind))
        elif name == 'int':
            words = [value & 0xFFFFFFFF, value >> 32] if kind[1] == 64 else [
                (to_signed(value, kind[1]) if kind[2] else value) & 0xFFFFFFFF]
            number = self.declare(43, *words, result=self.type(kind))
        else:
            members = [self.constant(part, v) for part, v in zip(parts(kind), value)]
            number = self.declare(44, *[m.id for m in members], result=self.type(kind))
            bound = max(m.bound for m in members)
        self.known[number] = value
        return Value(number, kind, bound)

    def undefined(self, kind):
        number = self.declare(1, result=self.type(kind))
        self.known[number] = None
        return Value(number, kind)

    def choose_value(self, kind):
        r = self.random
        if kind == BOOL:
            return r.random() < 0.5
        if kind[0] == 'float':
            return float(r.randrange(-8, 9))
        if kind[0] == 'int':
            w = kind[1]
            return r.choice([0, 1, 2, 3, r.randrange(32), 2**w - 1, 2**(w - 1), 2**(w - 1) - 1, r.getrandbits(w),
                             r.getrandbits(w)])
        return tuple(map(self.choose_value, parts(kind)))

    def choose_type(self, depth=1):
        r = self.random
        if depth and r.random() < 0.04:
            return 'matrix', resize(r.choice([s for s in self.scalars if s[0] == 'float']), r.randint(2, 4)), r.randint(2, 4)
        if depth and r.random() < 0.15:
            if r.random() < 0.5:
                return 'array', self.choose_type(depth - 1), r.randint(1, 4)
            return ('struct', *[self.choose_type(depth - 1) for _ in range(r.randint(1, 3))])
        return resize(r.choice(self.scalars), r.choice([1, 1, 1, 2, 3, 4]))

    def variable(self, storage):
        """A variable that holds floats up to 8 only. Returns its id, type, storage class and first value."""
        kind = self.choose_type(2)
        first = self.constant(kind, self.choose_value(kind))
        pointer = self.declare(32, storage, self.type(kind))
        if storage == PRIVATE:
            number = self.add_global(59, storage, first.id, result=pointer)
            self.interface.append(number)
            self.memory[number] = self.known[first.id]
        else:
            number = self.new_id()
            self.locals += encode(59, pointer, number, storage, first.id)
            self.locals_first[number] = self.known[first.id]
        self.known[number] = number, ()
        return Value(number, ('pointer', storage, kind))

    # Instructions. `run` computes the value from those of the operands.

    def step(self, opcode, kind, operands, run, words=None, bound=0):
        """`operands` are values; `words` is what stands in the module, if that differs."""
        number, words = self.new_id(), words if words is not None else [o.id for o in operands]
        ids = [o.id for o in operands]
        if self.spec_ops:
            result = self.type(kind)
            if opcode == 80:
                self.globals += encode(51, result, number, *words)
            elif opcode in OF_CONSTANTS:
                self.globals += encode(52, result, number, opcode, *words)
            else:
                raise NotHere
            self.known[number] = run(*[self.known[i] for i in ids])
            self.scope.append(Value(number, kind, bound))
            return self.scope[-1]
        self.block.words += encode(opcode, self.type(kind), number, *words)
        self.block.steps.append((number, lambda lane, values: run(*[values[i] for i in ids])))
        value = Value(number, kind, bound)
        self.scope.append(value)
        return value

    def components(self, opcode, kind, operands, run, signed=False, extended=None, bound=0):
        """The same for each component. Results are cut to their width."""
        target, size = scalar(kind), count(kind)
        sources = [scalar(o.kind) for o in operands]

        def one(*arguments):
            arguments = [to_signed(check(a), k[1]) if signed and k[0] == 'int' else check(a)
                         for a, k in zip(arguments, sources)]
            result = run(*arguments)
            return result & (1 << target[1]) - 1 if target[0] == 'int' else result

        def each(*arguments):
            if size == 1:
                return one(*arguments)
            return tuple(one(*[check(a)[i] if count(o.kind) > 1 else a for a, o in zip(arguments, operands)])
                         for i in range(size))
        words = [o.id for o in operands]
        if extended:
            return self.step(12, kind, operands, each, [self.extended, extended, *words], bound)
        return self.step(opcode, kind, operands, each, words, bound)

    def find(self, test):
        found = [v for v in self.scope if test(v)]
        return self.random.choice(found[-12:] if self.random.random() < 0.7 else found) if found else None

    def pick(self, kind, bound=1 << 30):
        """A value of a type: one that is there, or a constant."""
        found = self.find(lambda v: v.kind == kind and v.bound <= bound)
        if kind[0] == 'pointer':
            return found
        if self.specialized and self.random.random() < 0.1:
            special = [v for v in self.specialized if v.kind == kind and v.bound <= bound]
            found = self.random.choice(special) if special else found
        return found if found and self.random.random() < 0.85 else self.constant(kind, self.choose_value(kind))

    def pick_like(self, kind):
        """The same width and length, but maybe another sign."""
        if scalar(kind)[0] == 'int' and self.random.random() < 0.3:
            kind = resize(integer(scalar(kind)[1], 1 - scalar(kind)[2]), count(kind))
        return self.pick(kind)

    def any_integer(self):
        r = self.random
        return resize(r.choice([s for s in self.scalars if s[0] == 'int']), r.choice([1, 1, 1, 2, 3, 4]))

    def write_integers(self):
        r, kind = self.random, self.any_integer()
        width, size = scalar(kind)[1], count(kind)
        a, b = self.pick_like(kind), self.pick_like(kind)
        way = r.randrange(9)
        if way < 3:
            opcode, _, run = r.choice(SIMPLE)
            self.components(opcode, kind, [a, b], lambda x, y: run(x, y, width))
        elif way == 3:
            opcode, signed, run = r.choice(DIVISIONS)
            if not signed:  # the only ones that insist on types without a sign
                kind = resize(integer(width), size)
                a, b = self.pick(kind), self.pick(kind)
            one = self.constant(b.kind, 1 if size == 1 else (1,) * size)
            b = self.components(197, b.kind, [b, one], lambda x, y: x | y)

            def apply(x, y):
                if signed and y == -1 and x == -1 << width - 1:  # the quotient doesn't fit
                    raise Undefined
                return run(x, y, width)
            self.components(opcode, kind, [a, b], apply, signed)
        elif way == 4:
            opcode, signed, run = r.choice(SHIFTS)
            other = resize(r.choice([s for s in self.scalars if s[0] == 'int']), size)
            amount, most = self.pick(other), min(width, 1 << scalar(other)[1] - 1) - 1
            mask = self.constant(other, most if size == 1 else (most,) * size)
            amount = self.components(199, other, [amount, mask], lambda x, y: x & y)
            if signed:
                self.components(opcode, kind, [a, amount], lambda x, y: run(x, y, width), True)
            else:
                self.components(opcode, kind, [a, amount], lambda x, y: run(x, y, width))
        elif way == 5:
            if width == 32 and r.random() < 0.4:
                opcode, run = r.choice(COUNTS)
            else:
                opcode, run = r.choice(UNARY)
            a = self.pick(kind)
            self.components(opcode, kind, [a], lambda x: run(x, width))
        elif way == 6:
            number, signed, run = r.choice(EXTENDED)
            self.components(12, kind, [a, b], run, signed, number)
        elif way == 7:
            number, run = r.choice(EXTENDED_ONE)
            kind = resize(integer(width, 1), size)
            self.components(12, kind, [self.pick(kind)], run, True, number)
        else:
            opcode = r.choice([149, 150, 151, 152])
            kind = resize(integer(width, int(opcode == 152)), size)
            a, b = self.pick(kind), self.pick(kind)
            pair, mask = ('struct', kind, kind), (1 << width) - 1

            def one(x, y):
                if opcode == 152:
                    x, y = to_signed(x, width), to_signed(y, width)
                if opcode == 149:
                    return x + y & mask, x + y >> width
                if opcode == 150:
                    return x - y & mask, int(x < y)
                return x * y & mask, x * y >> width & mask
            result = self.step(opcode, pair, [a, b], lambda x, y: one(check(x), check(y)) if size == 1 else
                               tuple(zip(*[one(p, q) for p, q in zip(whole(x), whole(y))])))
            self.extract(result, [r.randrange(2)])

    def write_dot_product(self):
        """Of integers, which have the signs of the instruction, not those of their types."""
        r, integers = self.random, [s for s in self.scalars if s[0] == 'int']
        width = r.choice(integers)[1]
        is_packed = width == 32 and r.random() < 0.5  # four bytes in a word
        lane, size = (8, 1) if is_packed else (width, r.choice([2, 3, 4]))
        opcode = r.choice([4450, 4451, 4452])
        signs = opcode != 4451, opcode == 4450
        a, b = (self.pick(resize(integer(width, r.randrange(2) if sign else 0), size)) for sign in signs)
        to = r.choice([s for s in integers if s[1] >= lane])
        to = (*to[:2], to[2] if signs[0] else 0)
        # Only the last sum may leave the range.
        sums = [self.pick(to)] if to[1] > 2 * lane + 1 and r.random() < 0.5 else []
        low, high = (-1 << to[1] - 1, (1 << to[1] - 1) - 1) if signs[0] else (0, (1 << to[1]) - 1)

        def split(x, sign):
            parts = [x >> i & 255 for i in range(0, 32, 8)] if is_packed else x
            return [to_signed(check(p), lane) if sign else check(p) for p in parts]

        def run(x, y, *known):
            total = sum(p * q for p, q in zip(split(check(x), signs[0]), split(check(y), signs[1])))
            for k in known:
                total = min(max(total + (to_signed(check(k), to[1]) if signs[0] else check(k)), low), high)
            return total & (1 << to[1]) - 1
        operands = [a, b, *sums]
        self.step(opcode + 3 * len(sums), to, operands, run, [o.id for o in operands] + [0] * is_packed)

    def write_comparison(self):
        r, way = self.random, self.random.randrange(4)
        if way == 0:
            kind = resize(BOOL, r.choice([1, 1, 2, 3, 4]))
            opcode, run = r.choice(LOGICAL)
            self.components(opcode, kind, [self.pick(kind), self.pick(kind)], run)
            return
        if way == 1:
            kind = resize(BOOL, r.choice([1, 2, 3, 4]))
            a = self.pick(kind)
            if count(kind) > 1 and r.random() < 0.7:
                opcode = r.choice([154, 155])
                self.step(opcode, BOOL, [a], lambda x: (any if opcode == 154 else all)(whole(x)))
            else:
                self.components(168, kind, [a], lambda x: not x)
            return
        if way == 2:
            kind = resize(r.choice([s for s in self.scalars if s[0] == 'float']), r.choice([1, 1, 2, 3, 4]))
            opcode, run = r.choice(FLOAT_COMPARISONS)
            self.components(opcode, resize(BOOL, count(kind)), [self.pick(kind), self.pick(kind)], run)
            return
        kind = self.any_integer()
        opcode, signed, run = r.choice(COMPARISONS)
        self.components(opcode, resize(BOOL, count(kind)), [self.pick_like(kind), self.pick_like(kind)], run, signed)

    def write_floats(self):
        r = self.random
        kind = resize(r.choice([s for s in self.scalars if s[0] == 'float']), r.choice([1, 1, 2, 3, 4]))
        limit = 1 << (22 if scalar(kind)[1] == 32 else 10)
        a, b = self.pick(kind), self.pick(kind)
        way = r.randrange(7)
        if way < 2 and a.bound + b.bound < limit:
            opcode, run = r.choice([(129, lambda x, y: x + y), (131, lambda x, y: x - y)])
            self.components(opcode, kind, [a, b], run, bound=a.bound + b.bound)
        elif way == 2 and a.bound * b.bound < limit:
            self.components(133, kind, [a, b], lambda x, y: x * y, bound=a.bound * b.bound)
        elif way == 3:
            self.components(127, kind, [a], lambda x: -x, bound=a.bound)
        elif way == 4:
            number, run = r.choice([(37, min), (40, max), (79, min), (80, max)])
            self.components(12, kind, [a, b], run, extended=number, bound=max(a.bound, b.bound))
        elif way == 5:
            number, run = r.choice([(4, abs), (6, lambda x: float((x > 0) - (x < 0))), (8, lambda x: x), (3, lambda x: x)])
            self.components(12, kind, [a], run, extended=number, bound=max(a.bound, 1))
        elif r.random() < 0.5:
            self.write_matrices()
        elif count(kind) > 1 and a.bound * b.bound * count(kind) < limit:
            self.step(148, scalar(kind), [a, b], lambda x, y: sum(p * q for p, q in zip(whole(x), whole(y))),
                      bound=a.bound * b.bound * count(kind))

    def multiply(self, matrix, other):
        """A matrix, or a vector on one of the sides."""
        def flip(m):
            return tuple(zip(*map(check, m)))

        def dot(a, b):
            return sum(x * y for x, y in zip(a, b))
        bound = matrix.bound * other.bound * 4
        if other.kind[0] == 'vector':
            return self.step(145, matrix.kind[1], [matrix, other], lambda m, v: tuple(dot(row, whole(v)) for row in flip(whole(m))),
                             bound=bound)
        if matrix.kind[0] == 'vector':
            return self.step(144, resize(matrix.kind[1], other.kind[2]), [matrix, other],
                             lambda v, m: tuple(dot(c, whole(v)) for c in whole(m)), bound=bound)
        return self.step(146, ('matrix', matrix.kind[1], other.kind[2]), [matrix, other], lambda m, n: tuple(
            tuple(dot(row, c) for row in flip(whole(m))) for c in whole(n)), bound=bound)

    def write_matrices(self):
        r, matrix = self.random, self.find(lambda v: v.kind[0] == 'matrix' and v.bound <= 8)
        if not matrix:
            return
        column, columns = matrix.kind[1:]
        element, rows = column[1:]
        way = r.randrange(5)
        # Not by chance: the seeds of the tests above write what they always have.
        if matrix.id % 3 == 0 and element[1] != 16 and not self.spec_ops:
            self.write_chain(matrix)
        elif way == 0:
            self.step(84, ('matrix', resize(element, columns), rows), [matrix], lambda m: tuple(zip(*map(check, check(m)))),
                      bound=matrix.bound)
        elif way == 1:
            self.multiply(matrix, self.pick(resize(element, columns), 8))
        elif way == 2:
            self.multiply(self.pick(column, 8), matrix)
        elif way == 3:
            factor = self.pick(element, 8)
            self.step(143, matrix.kind, [matrix, factor], lambda m, f: tuple(tuple(x * check(f) for x in c) for c in whole(m)),
                      bound=8 * 8)
        else:
            self.multiply(matrix, self.pick(('matrix', resize(element, columns), r.randint(2, 4)), 8))

    def write_chain(self, product):
        """Vectors meet the product of some matrices, which may have been in variables."""
        r, element = self.random, product.kind[1][1]
        for _ in range(r.choice([1, 1, 2])):
            _, column, columns = product.kind
            if r.random() < 0.5:
                product = self.multiply(product, self.pick(('matrix', resize(element, columns), r.randint(2, 4)), 8))
            else:
                product = self.multiply(self.pick(('matrix', resize(element, r.randint(2, 4)), column[2]), 8), product)
            if r.random() < 0.5:
                pointer, later = self.add_local(self.type(product.kind)), self.pick(product.kind)
                self.block.words += encode(62, pointer, product.id)
                product = self.step(61, product.kind, [product], lambda m: m, [pointer], product.bound)
                self.block.words += encode(62, pointer, later.id)
        for _ in range(r.choice([1, 1, 2, 5])):
            if r.random() < 0.5:
                self.multiply(product, self.pick(resize(element, product.kind[2]), 8))
            else:
                self.multiply(self.pick(product.kind[1], 8), product)

    def write_conversion(self):
        r, way = self.random, self.random.randrange(6)
        size = r.choice([1, 1, 2, 3, 4])
        integers = [s for s in self.scalars if s[0] == 'int']
        floats = [s for s in self.scalars if s[0] == 'float']
        if way == 0:  # a float of few bits
            source = resize(r.choice(integers), size)
            mask = self.constant(source, 15 if size == 1 else (15,) * size)
            value = self.components(199, source, [self.pick(source), mask], lambda x, y: x & y)
            self.components(r.choice([111, 112]), resize(r.choice(floats), size), [value], float, bound=15)
        elif way == 1:
            source, to = resize(r.choice(floats), size), r.choice(integers)
            value = self.pick(source, 100)
            if value.bound > 100:
                return
            self.components(110, resize((*to[:2], 1), size), [value], int)
        elif way == 2 and len(floats) > 1:
            value = self.pick(resize(r.choice(floats), size), 1000)
            other = floats[0] if scalar(value.kind) == floats[1] else floats[1]
            self.components(115, resize(other, size), [value], lambda x: x, bound=value.bound)
        elif way == 3:  # the same bits in other pieces
            value = self.find(lambda v: v.kind[0] == 'int' or v.kind[0] == 'vector' and v.kind[1][0] == 'int')
            if not value:
                return
            width, size = scalar(value.kind)[1], count(value.kind)
            total = width * size
            to = r.choice([resize(s, total // s[1]) for s in integers if total % s[1] == 0 and total // s[1] in (1, 2, 3, 4)])

            def cast(x):
                whole = check(x) if size == 1 else sum(check(p) << width * i for i, p in enumerate(check(x)))
                w = scalar(to)[1]
                pieces = tuple(whole >> w * i & (1 << w) - 1 for i in range(count(to)))
                return pieces if count(to) > 1 else pieces[0]
            if to != value.kind:
                self.step(124, to, [value], cast)
        else:
            source, to = r.choice(integers), r.choice(integers)
            if source[1] == to[1]:
                return
            value = self.pick(resize(source, size))
            if r.random() < 0.5:
                self.components(114, resize(to, size), [value], lambda x: x, True)
            else:
                self.components(113, resize((*to[:2], 0), size), [value], lambda x: x)

    # Composites

    def extract(self, value, path):
        kind = value.kind
        for index in path:
            kind = parts(kind)[index]
        return self.step(81, kind, [value], lambda x: get(check(x), path), [value.id, *path], value.bound)

    def choose_path(self, kind, longest=4):
        path = []
        while parts(kind) and len(path) < longest and (not path or self.random.random() < 0.7):
            path.append(self.random.randrange(len(parts(kind))))
            kind = parts(kind)[path[-1]]
        return path, kind

    def write_composite(self):
        r, way = self.random, self.random.randrange(8)
        value = self.find(lambda v: parts(v.kind))
        if way == 0 or not value:
            kind = self.choose_type()
            if parts(kind):
                members = [self.pick(part) for part in parts(kind)]
                self.step(80, kind, members, lambda *x: x, bound=max(m.bound for m in members))
        elif way < 3:
            self.extract(value, self.choose_path(value.kind)[0])
        elif way == 3:
            path, kind = self.choose_path(value.kind)
            part = self.pick(kind)
            self.step(82, value.kind, [part, value], lambda x, y: put(check(y), path, x), [part.id, value.id, *path],
                      max(part.bound, value.bound))
        elif way == 4:
            kind = value.kind
            condition = self.pick(resize(BOOL, r.choice([1, count(kind)])))
            other = self.pick(kind)
            if count(condition.kind) == 1:
                self.step(169, kind, [condition, value, other], lambda c, x, y: x if check(c) else y,
                          bound=max(value.bound, other.bound))
            else:
                self.step(169, kind, [condition, value, other], lambda c, x, y: tuple(
                    check(p if z else q) for z, p, q in zip(check(c), check(x), check(y))), bound=max(value.bound, other.bound))
        elif value.kind[0] == 'vector':
            kind = value.kind
            if way == 5:
                other = self.pick(resize(kind[1], r.choice([2, 3, 4])))
                total = kind[2] + other.kind[2]
                chosen = [r.randrange(total) for _ in range(r.randint(2, 4))]
                self.step(79, resize(kind[1], len(chosen)), [value, other],
                          lambda x, y: tuple((check(x) + check(y))[i] for i in chosen), [value.id, other.id, *chosen],
                          max(value.bound, other.bound))
            else:
                index_kind = r.choice([s for s in self.scalars if s[0] == 'int'])
                last = {2: 1, 3: 1, 4: 3}[kind[2]]
                index = self.components(199, index_kind, [self.pick(index_kind), self.constant(index_kind, last)],
                                        lambda x, y: x & y)
                if way == 6:
                    self.step(77, kind[1], [value, index], lambda x, i: check(x)[check(i)], bound=value.bound)
                else:
                    part = self.pick(kind[1])
                    self.step(78, kind, [value, part, index], lambda x, p, i: put(check(x), [check(i)], p),
                              bound=max(value.bound, part.bound))

    def write_selection_of_values(self):
        kind = self.choose_type()
        a, b, condition = self.pick(kind), self.pick(kind), self.pick(BOOL)
        self.step(169, kind, [condition, a, b], lambda c, x, y: x if check(c) else y, bound=max(a.bound, b.bound))

    # Memory

    def write_pointers(self):
        """Each invocation has a place of its own in shared memory and in the buffers."""
        r, uint = self.random, self.type(UINT)
        for _ in range(0 if self.is_fragment else r.randrange(3)):
            kind = self.choose_type(2)
            variable = self.add_global(59, WORKGROUP, result=self.declare(
                32, WORKGROUP, self.declare(28, self.type(kind), self.constant(UINT, LANES).id)))
            self.interface.append(variable)
            self.add_place(('pointer', WORKGROUP, kind), variable, [self.lane])
            self.first_values[variable] = [None] * LANES
            first = self.constant(kind, self.choose_value(kind))
            self.store(self.places[-1], first)
        for binding in range(2, 2 + r.randrange(4)):
            # Bytes in buffers need an option.
            kind = r.choice([s for s in self.scalars if s[0] == 'int' and s[1] > 8])
            array = self.add_global(29, self.type(kind))
            self.decorate(array, 6, kind[1] // 8)
            block = self.add_global(30, array)
            self.decorate(block, 2)
            self.decorate_member(block, 0, 35, 0)
            variable = self.add_global(59, STORAGE, result=self.declare(32, STORAGE, block))
            self.decorate(variable, 34, 0)
            self.decorate(variable, 33, binding)
            self.interface.append(variable)
            values = [self.choose_value(kind) for _ in range(LANES)]
            data = b''.join(v.to_bytes(kind[1] // 8, 'little') for v in values)
            self.test += f'buffer 0.{binding} i32 {" ".join(map(str, struct.unpack(f"<{len(data) // 4}i", data)))}\n'
            self.first_values[variable] = values
            self.add_place(('pointer', STORAGE, kind), variable, [self.constant(UINT, 0).id, self.lane])

    def add_place(self, kind, variable, indices):
        number = self.new_id()
        self.block.words += encode(65, self.type(kind), number, variable, *indices)
        self.block.steps.append((number, lambda lane, values: (variable, ())))
        self.places.append(Value(number, kind))
        self.scope.append(self.places[-1])

    def write_access(self):
        r = self.random
        pointer = self.find(lambda v: v.kind[0] == 'pointer')
        if not pointer:
            return
        way = r.randrange(8)
        if way == 0 and pointer.kind[1] in (WORKGROUP, STORAGE):
            other = self.pick(pointer.kind)
            self.step(169, pointer.kind, [self.pick(BOOL), pointer, other], lambda c, x, y: x if check(c) else y)
            return
        if way == 1:
            other = self.find(lambda v: v.kind[0] == 'pointer' and v.kind[2] == pointer.kind[2])
            self.block.words += encode(63, pointer.id, other.id)

            def copy(lane, values):
                (to, path), (of, other_path) = values[pointer.id], values[other.id]
                lane[to] = put(lane[to], path, get(lane[of], other_path))
            self.block.steps.append((None, copy))
            return
        operands, kind = [], pointer.kind[2]
        while parts(kind) and r.random() < 0.8:
            size = len(parts(kind))
            if kind[0] == 'struct' or r.random() < 0.5:
                operands.append(self.constant(UINT, r.randrange(size)))
            else:
                index_kind = r.choice([s for s in self.scalars if s[0] == 'int'])
                last = (1 << size.bit_length() - 1) - 1
                operands.append(self.components(199, index_kind, [self.pick(index_kind), self.constant(index_kind, last)],
                                                lambda x, y: x & y))
            in_vector = kind[0] == 'vector'
            kind = parts(kind)[self.known[operands[-1].id] if kind[0] == 'struct' else 0]
        if operands:
            pointer = self.step(r.choice([65, 66]), ('pointer', pointer.kind[1], kind), [pointer, *operands],
                                lambda p, *path: (p[0], (*p[1], *map(check, path))))
            self.scope.pop()
        if kind in (UINT, integer(32, 1)) and pointer.kind[1] in (WORKGROUP, STORAGE) and r.random() < 0.5 and not (
                operands and in_vector):
            self.write_atomic(pointer, kind)
        elif r.random() < 0.5:
            number = self.new_id()
            self.block.words += encode(61, self.type(kind), number, pointer.id)
            self.block.steps.append((number, lambda lane, values: get(lane[values[pointer.id][0]], values[pointer.id][1])))
            self.scope.append(Value(number, kind, 8))
        else:
            self.store(pointer, self.pick(kind, 8))

    def store(self, pointer, value):
        self.block.words += encode(62, pointer.id, value.id)

        def run(lane, values):
            variable, path = values[pointer.id]
            lane[variable] = put(lane[variable], path, values[value.id])
        self.block.steps.append((None, run))

    def write_atomic(self, pointer, kind):
        r, number = self.random, self.new_id()
        scope = self.constant(UINT, r.choice([1, 1, 3] if self.is_fragment else [1, 1, 2, 3])).id
        order = self.constant(UINT, r.choice([0, 0, 0x42, 0x44, 0x48, 0x108, 0x148])).id
        value, other = self.pick(kind), self.pick(kind)
        opcode = r.choice([229, 230, 232, 233, *range(234, 243)])
        signed = opcode in (236, 238)
        run = {229: lambda a, b: b, 230: lambda a, b: b if a == check(values_of[0]) else a, 232: lambda a, b: a + 1,
               233: lambda a, b: a - 1, 234: lambda a, b: a + b, 235: lambda a, b: a - b, 236: min, 237: min, 238: max,
               239: max, 240: lambda a, b: a & b, 241: lambda a, b: a | b, 242: lambda a, b: a ^ b}[opcode]
        values_of = [None]
        words = [value.id, other.id] if opcode == 230 else [] if opcode in (232, 233) else [value.id]
        if opcode == 230:
            words = [self.constant(UINT, 0).id, *words]
        self.block.words += encode(opcode, self.type(kind), number, pointer.id, scope, order, *words)

        def act(lane, values):
            (variable, path), b = values[pointer.id], check(values[value.id])
            values_of[0] = values[other.id]
            old = check(get(lane[variable], path))
            new = run(to_signed(old, 32), to_signed(b, 32)) if signed else run(old, b)
            lane[variable] = put(lane[variable], path, new & 0xFFFFFFFF)
            return old
        self.block.steps.append((number, act))
        self.scope.append(Value(number, kind))

    def write_result(self, value, place=None):
        """Some scalar of a value goes to a word of the results."""
        r = self.random
        while parts(value.kind):
            value = self.extract(value, [r.randrange(len(parts(value.kind)))])
        kind = value.kind
        if kind == BOOL:
            value = self.step(169, UINT, [value, self.constant(UINT, 1), self.constant(UINT, 0)],
                              lambda c, x, y: x if check(c) else y)
        elif kind[0] == 'float':
            value = self.components(110, integer(32, 1), [value], int)
            value = self.step(124, UINT, [value], check)
        elif kind[1] == 64:
            high = self.components(194, kind, [value, self.constant(UINT, 29)], lambda x, y: x >> y)
            value = self.components(198, kind, [value, high], lambda x, y: x ^ y)
            value = self.components(113, UINT, [value], lambda x: x)
        elif kind[1] < 32:
            value = self.components(113, UINT, [value], lambda x: x)
        elif kind[2]:
            value = self.step(124, UINT, [value], check)
        place = r.randrange(RESULTS) if place is None else place
        index = self.new_id()
        pointer, old, mixed, new = (self.new_id() for _ in range(4))
        uint, zero = self.type(UINT), self.constant(UINT, 0).id
        self.block.words += [
            *encode(128, uint, index, self.first_result, self.constant(UINT, place).id),
            *encode(65, self.declare(32, STORAGE, uint), pointer, self.buffers[1], zero, index),
            *encode(61, uint, old, pointer), *encode(132, uint, mixed, old, self.constant(UINT, 31).id),
            *encode(128, uint, new, mixed, value.id), *encode(62, pointer, new)]

        def store(lane, values):
            lane['result'][place] = lane['result'][place] * 31 + check(values[value.id]) & 0xFFFFFFFF
        self.block.steps.append((None, store))

    def write_call(self):
        if not self.callees:
            return
        function, kinds, result, blocks, parameters, locals_first = self.random.choice(self.callees)
        arguments = [self.pick(k, 8) if k[0] != 'pointer' else self.find(
            lambda v: v.kind == k and (k[1] in (WORKGROUP, STORAGE) or v.id in self.variables)) for k in kinds]
        if None in arguments:
            return
        number = self.new_id()
        self.block.words += encode(57, self.type(result), number, function, *[a.id for a in arguments])

        def call(lane, values):
            inner = {**self.known, **dict(zip(parameters, [values[a.id] for a in arguments]))}
            return run_function(blocks, lane, inner, locals_first)
        self.block.steps.append((number, call))
        self.scope.append(Value(number, result, 8))

    # Control flow

    def start_block(self, target):
        """The phis of a target are values from here on."""
        self.block = Block(target.label, target)
        self.blocks.append(self.block)
        self.ended = False

    def new_target(self, phis=None):
        kinds = [self.choose_type() for _ in range(self.random.choice([0, 1, 1, 2, 3]))] if phis is None else phis
        pointers = [p for p in self.places if p in self.scope]
        if pointers and phis is None and self.random.random() < 0.15:
            kinds.append(self.random.choice(pointers).kind)
        return Target(self.new_id(), [Value(self.new_id(), kind, 8) for kind in kinds])

    def bring(self, target, first=()):
        """Chooses values for the phis of a target, as seen from this block."""
        values = [*first, *[self.pick(phi.kind, 8) if phi.kind[0] == 'pointer' or self.random.random() < 0.99 else
                            self.undefined(phi.kind) for phi in target.phis[len(first):]]]
        target.sources.append((self.block.label, [v.id for v in values]))

    def jump(self, target, first=()):
        self.bring(target, first)
        self.block.words += encode(249, target.label)
        self.finish(lambda lane, values: target.label)

    def finish(self, end):
        self.block.end, self.ended = end, True

    def branch(self, condition, yes, no):
        """Both targets must have what they need already."""
        self.block.words += encode(250, condition.id, yes.label, no.label)
        self.finish(lambda lane, values: yes.label if check(values[condition.id]) else no.label)

    def inside(self, write, *arguments):
        """Values from inside are unknown behind."""
        size = len(self.scope)
        write(*arguments)
        del self.scope[size:]

    def enter(self, target):
        self.start_block(target)
        if target.sources:
            self.scope += target.phis

    def continue_behind(self, merge):
        """Goes on behind a construct, unless nobody comes there."""
        self.enter(merge)
        if not merge.sources:
            self.block.words += encode(255)
            self.finish(None)

    def write_if(self, depth):
        r, condition = self.random, self.pick(BOOL)
        merge = self.new_target()
        self.block.words += encode(247, merge.label, r.choice([0, 0, 1, 2]))
        way = r.randrange(4)
        yes, no = self.new_target([]), self.new_target([])
        if way == 0:  # one side is the merge block itself
            self.bring(merge)
            if r.random() < 0.5:
                no = merge
            else:
                yes = merge
        before = self.block.label
        for target in (yes, no):
            if target is not merge:
                target.sources.append((before, []))
        self.branch(condition, yes, no)
        sides = [t for t in (yes, no) if t is not merge]
        if r.random() < 0.3:
            sides.reverse()
        for side in sides:
            self.inside(self.write_side, side, merge, depth)
        self.continue_behind(merge)

    def write_side(self, side, merge, depth):
        self.enter(side)
        self.write_statements(self.random.randrange(5), depth - 1)
        if not self.ended:
            self.leave(merge)

    def leave(self, target):
        """Goes to the target, or somewhere else that is allowed here."""
        r = self.random
        if self.loops and r.random() < 0.35:
            target = r.choice(self.loops[-1])
        elif self.is_fragment and self.can_end and r.random() < 0.1:
            self.block.words += encode(r.choice([252, 252, 4416]))
            self.finish(drop)
            return
        elif r.random() < 0.06 and (self.returned or self.can_end):
            self.write_return()
            return
        self.jump(target)

    def write_return(self):
        if not self.returned:
            self.block.words += encode(253)
            self.finish(lambda lane, values: None)
            return
        value = self.pick(self.returned, 8)
        self.block.words += encode(254, value.id)
        self.finish(lambda lane, values: ('return', values[value.id]))

    def write_colour(self, value):
        self.block.words += encode(62, self.colour, value.id)

        def store(lane, values):
            lane['colour'] = whole(values[value.id])
        self.block.steps.append((None, store))

    def write_switch(self, depth):
        r = self.random
        kind = r.choice([s for s in self.scalars if s[0] == 'int'])
        selector = self.pick(kind)
        if r.random() < 0.8:
            selector = self.components(199, kind, [selector, self.constant(kind, r.choice([1, 3, 7]))], lambda x, y: x & y)
        merge = self.new_target()
        cases = [self.new_target() for _ in range(r.randint(1, 4))]
        default = r.choice([merge, merge, *cases])
        literals = {}
        for value in r.sample(range(9), r.randint(1, 7)):
            if r.random() < 0.1:
                value = self.choose_value(kind)
            literals[value] = r.choice([*cases, *cases, merge])
        for case in cases:
            if case not in literals.values() and case is not default:
                literals[next(v for v in range(100, 120) if v not in literals)] = case
        # Cases that fall into one another must stand so.
        ordered = sorted(literals.items(), key=lambda item: cases.index(item[1]) if item[1] in cases else 99)
        self.block.words += encode(247, merge.label, 0)
        reached = {id(t): t for t in [default, *literals.values()]}.values()
        for target in reached:
            self.bring(target)
        words = []
        for value, target in ordered:
            if kind[1] == 64:
                words += [value & 0xFFFFFFFF, value >> 32, target.label]
            else:
                words += [(to_signed(value, kind[1]) if kind[2] else value) & 0xFFFFFFFF, target.label]
        self.block.words += encode(251, selector.id, default.label, *words)
        self.finish(lambda lane, values: literals.get(check(values[selector.id]), default).label)
        for i, case in enumerate(cases):
            falls = i + 1 < len(cases) and default not in (case, cases[i + 1]) and r.random() < 0.4
            self.inside(self.write_case, case, cases[i + 1] if falls else merge, merge, depth)
        self.continue_behind(merge)

    def write_case(self, case, next_target, merge, depth):
        self.enter(case)
        self.write_statements(self.random.randrange(4), depth - 1)
        if self.ended:
            return
        if next_target is not merge:
            self.jump(next_target)
        else:
            self.leave(merge)

    def write_loop(self, depth):
        r = self.random
        counter_kind = r.choice([s for s in self.scalars if s[0] == 'int'])
        head = self.new_target([counter_kind, *[self.choose_type() for _ in range(r.randrange(4))]])
        merge, step = self.new_target(), self.new_target()
        self.jump(head, [self.constant(counter_kind, 0)])
        size = len(self.scope)
        self.enter(head)
        one, limit = self.constant(counter_kind, 1), self.constant(counter_kind, r.randint(1, 6))
        for _ in range(r.randrange(3)):
            self.write_plain()
        following = self.components(128, counter_kind, [head.phis[0], one], lambda x, y: x + y)
        goes_on = self.components(176, BOOL, [following, limit], lambda x, y: x < y)
        way = r.choice(['head', 'head', 'step', 'single'])
        unroll = r.choice([0, 0, 0, 1, 2])
        if way == 'single':  # the whole loop is one block
            ends = self.components(168, BOOL, [goes_on], lambda x: not x)
            self.bring(head, [following])
            self.bring(merge)
            self.block.words += encode(246, merge.label, head.label, unroll)
            if r.random() < 0.5:
                self.branch(goes_on, head, merge)
            else:
                self.branch(ends, merge, head)
            del self.scope[size:]
            self.continue_behind(merge)
            return
        self.block.words += encode(246, merge.label, step.label, unroll)
        body = self.new_target([])
        body.sources.append((self.block.label, []))
        if way == 'head':
            self.bring(merge)
            self.branch(goes_on, body, merge)
        else:
            self.block.words += encode(249, body.label)
            self.finish(lambda lane, values: body.label)
        known = len(self.scope)
        self.loops.append([merge, step])
        self.enter(body)
        self.write_statements(r.randrange(1, 7), depth - 1)
        if not self.ended:
            self.jump(step)
        self.loops.pop()
        del self.scope[known:]
        # The block that goes back. No break or return may stand before it.
        self.enter(step)
        can_end, self.can_end, loops, self.loops = self.can_end, False, self.loops, []
        returned, self.returned = self.returned, None
        if step.sources:
            self.write_statements(r.choice([0, 0, 1, 2, 3]), min(depth - 1, 1), False)
        self.can_end, self.loops, self.returned = can_end, loops, returned
        if way == 'head' and r.random() < 0.7:
            self.jump(head, [following])
        else:
            self.bring(head, [following])
            self.bring(merge)
            self.branch(goes_on, head, merge)
        del self.scope[size:]
        self.continue_behind(merge)

    PLAIN = [write_integers, write_integers, write_integers, write_dot_product, write_comparison, write_floats, write_conversion,
             write_composite, write_composite, write_selection_of_values, write_access, write_access]

    def write_plain(self):
        self.random.choice(self.PLAIN)(self)

    def write_statements(self, number, depth, may_loop=True):
        r = self.random
        for _ in range(number):
            if self.ended:
                return
            if depth > 0 and r.random() < 0.3:
                ways = [self.write_if, self.write_if, self.write_switch] + [self.write_loop] * may_loop
                r.choice(ways)(depth)
            elif r.random() < 0.06:
                self.write_call()
            elif self.is_fragment and depth < 2 and r.random() < 0.02:
                self.block.words += encode(5380)
                self.block.steps.append((None, drop))
            elif self.is_fragment and self.first_result and r.random() < 0.04:
                self.write_colour(self.pick(COLOUR))
            elif self.first_result and r.random() < 0.08 and self.scope:
                self.write_result(self.find(lambda v: v.kind[0] != 'pointer'))
            else:
                for _ in range(r.randint(1, 4)):
                    self.write_plain()

    # Functions

    def write_function(self, kinds, result, length):
        r = self.random
        self.blocks, self.scope, self.loops = [], [], []
        self.locals, self.locals_first = [], {}
        self.returned, self.first_result, self.can_end = result, 0, True
        number = self.new_id()
        start = Target(self.new_id(), [])
        self.start_block(start)
        parameters = [self.new_id() for _ in kinds]
        self.scope = [Value(p, k, 8) for p, k in zip(parameters, kinds)]
        self.scope += self.privates + [self.variable(FUNCTION) for _ in range(r.randrange(3))]
        self.variables = {v.id for v in self.scope if v.kind[0] == 'pointer'}
        if not result:
            self.write_inputs()
        self.write_statements(length, 3)
        if not result and not self.ended:
            for place in range(0, RESULTS, 2):
                self.write_result(r.choice([v for v in self.scope if v.kind[0] != 'pointer']), place)
        if not self.ended:
            self.write_return()
        returned = self.type(result) if result else self.declare(19)
        words = encode(54, returned, number, r.randrange(3), self.declare(33, returned, *map(self.type, kinds)))
        for kind, parameter in zip(kinds, parameters):
            words += encode(55, self.type(kind), parameter)
        for block in self.blocks:
            words += encode(248, block.label)
            if block.target.sources:
                for i, phi in enumerate(block.target.phis):
                    words += encode(245, self.type(phi.kind), phi.id,
                                    *[w for label, ids in block.target.sources for w in (ids[i], label)])
            words += (self.locals if block is self.blocks[0] else []) + block.words
        self.words += words + encode(56)
        blocks = {block.label: block for block in self.blocks}
        blocks['first'] = self.blocks[0]
        if result:
            self.callees.append((number, kinds, result, blocks, parameters, self.locals_first))
        else:
            self.main, self.main_blocks, self.main_locals = number, blocks, self.locals_first

    def write_inputs(self):
        uint, zero = self.type(UINT), self.constant(UINT, 0).id
        ids, lane, first, self.first_result = (self.new_id() for _ in range(4))
        if self.is_fragment:
            self.block.words += encode(61, self.type(('float', 32)), ids, self.lane_variable) + encode(109, uint, lane, ids)
            self.write_colour(self.constant(COLOUR, self.choose_value(COLOUR)))
        else:
            self.block.words += encode(61, self.declare(23, uint, 3), ids, self.lane_variable) + encode(81, uint, lane, ids, 0)
        self.block.words += [*encode(132, uint, first, lane, self.constant(UINT, INPUTS).id),
                             *encode(132, uint, self.first_result, lane, self.constant(UINT, RESULTS).id)]
        self.lane = lane
        self.block.steps.append((lane, lambda state, values: state['lane']))
        self.scope.append(Value(lane, UINT))
        for i in range(INPUTS):
            index, pointer, number = (self.new_id() for _ in range(3))
            self.block.words += [*encode(128, uint, index, first, self.constant(UINT, i).id),
                                 *encode(65, self.declare(32, STORAGE, uint), pointer, self.buffers[0], zero, index),
                                 *encode(61, uint, number, pointer)]
            self.block.steps.append((number, lambda state, values, i=i: self.input[state['lane']][i]))
            self.scope.append(Value(number, UINT))
        self.write_pointers()
        # Something of each type.
        for kind in self.scalars:
            if kind[0] == 'int' and kind != UINT:
                word = self.pick(UINT)
                if kind[1] == 32:
                    self.step(124, kind, [word], check)
                else:
                    word = self.components(113, integer(kind[1]), [word], lambda x: x)
                    if kind[2]:
                        self.step(124, kind, [word], check)
            elif kind == BOOL:
                self.components(176, BOOL, [self.pick(UINT), self.pick(UINT)], lambda x, y: x < y)

    # The module, and what it gives

    def get_bytes(self):
        # Shader, numbers of 8, 16 and 64 bits, pointers as values, dot products.
        capabilities = [1, 9, 11, 22, 39, 4441, 4442, 6016, 6017, 6018, 6019] + [5379] * self.is_fragment
        extensions = ['SPV_KHR_integer_dot_product'] + [
            'SPV_EXT_demote_to_helper_invocation', 'SPV_KHR_terminate_invocation'] * self.is_fragment
        mode = [7] if self.is_fragment else [17, LANES, 1, 1]  # the origin, or the size of the group
        names = {self.lane_variable: 'v', self.colour: 'colour'} if self.is_fragment else {}
        return self.pack(*(encode(17, c) for c in capabilities), *(encode(10, *encode_text(e)) for e in extensions),
                         encode(11, self.extended, *encode_text('GLSL.std.450')), encode(14, 0, 1),
                         encode(15, 4 if self.is_fragment else 5, self.main, *encode_text('main'), *self.interface),
                         encode(16, self.main, *mode), *(encode(5, i, *encode_text(name)) for i, name in names.items()),
                         self.decorations, self.globals, self.words, version=0x10400)

    def get_test(self):
        results, colours = [], []
        for lane in range(LANES):
            own = {variable: values[lane] for variable, values in self.first_values.items()}
            state = {**self.memory, **own, 'lane': lane, 'result': [0] * RESULTS, 'steps': 0}
            try:
                run_function(self.main_blocks, state, dict(self.known), self.main_locals)
                colours.append(' '.join(str(to_signed(w, 32)) for w in state.get('colour', ())))
            except Killed:
                colours.append('dropped')
            results += state['result']
        if set(colours) == {'dropped'}:  # then the compiler may leave the output out
            raise Undefined

        def text(words):
            return ' '.join(str(to_signed(w, 32)) for w in words)
        if self.is_fragment:
            lanes = ' | '.join(map(str, range(LANES)))
            self.test += f'input v f32 {lanes}\nresult colour i32 {" | ".join(colours)}\n'
        return (f'{self.test}buffer 0.0 i32 {text(w for row in self.input for w in row)}\n'
                f'buffer 0.1 i32 {text([0] * LANES * RESULTS)}\nresult 0.1 i32 {text(results)}\n')


def run_function(blocks, lane, values, first):
    lane.update(first)
    block, before = blocks['first'], None
    while True:
        lane['steps'] += len(block.steps) + 1
        if lane['steps'] > MOST_STEPS:
            raise Undefined
        if before and block.target.phis:
            ids = next(ids for label, ids in block.target.sources if label == before)
            new = [values[i] for i in ids]
            for phi, value in zip(block.target.phis, new):
                values[phi.id] = value
        for number, run in block.steps:
            result = run(lane, values)
            if number:
                values[number] = result
        following = block.end(lane, values)
        if following is None:
            return None
        if isinstance(following, tuple):
            return following[1]
        before, block = block.label, blocks[following]


def write(seed, folders=None):
    for attempt in range(100):
        try:
            module = Module(f'{seed}.{attempt}' if attempt else seed)
            test = module.get_test()
        except Undefined:
            continue
        name = f'{seed}.{"frag" if module.is_fragment else "comp"}.spv'
        return {name: module.get_bytes(), f'{name}.test': test}
    return {}


if __name__ == '__main__':
    if sys.argv[1][0] != '-':
        for seed in range(int(sys.argv[2]), int(sys.argv[3]) + 1):
            seeds.save(write(seed), sys.argv[1])
    else:
        sys.exit(rewritten_shaders.run(write, [], sys.argv[1:]))
