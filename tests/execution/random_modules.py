#!/usr/bin/env python3
"""Writes random shaders that test themselves: loops, divergent branches, functions, halves, vectors,
shared memory, atomics, textures, 64-bit integers, tables and many values that live at once. Nothing in
them is undefined. Floats and halves are whole numbers, so that every order of additions gives the same
result, or they have a fraction ("real", "fine"): then no flag allows another order or another rounding.
Each module has random options of the code generator.

  random_modules.py FOLDER FIRST COUNT              writes FOLDER/FIRST.ll and so on
  random_modules.py --run FIRST COUNT [PROCESSES]   runs them, each for one chip at one level;
                                                    prints what is wrong
  random_modules.py --run-all FIRST COUNT [PROCESSES]   runs each for four chips at all levels

The results are left open ("?"): zgpu-exec computes them by interpreting the module.

  ctest random_modules: --run 1 32
"""

import concurrent.futures
import random
import struct
import subprocess
import sys
import tempfile

import seeds

GROUPS = 2
INPUTS = 32
FAST = "reassoc nnan ninf nsz arcp contract"
MAX_FLOAT = 1 << 20  # whole numbers below it survive a few more additions
MAX_HALF = 512
MAX_REAL = 1 << 40

# Numbers with a fraction: type, size that they may have, and the limit of those that go round a
# loop, behind a call or into one. The last is smaller than all others.
FRACTIONS = {"real": ("float", MAX_REAL, "0x4070000000000000", 256, "0xC3B0000000000000"),
             "fine": ("half", 2048, "0xH4C00", 16, "0xHF800")}
# Words of memory that one invocation has for itself in each space, and how it reads and writes them.
OWN_WORDS = 16
ACCESSES = ["i32", "i32", "i32", "i8", "i16", "float", "<2 x i32>", "<3 x i32>", "<4 x i32>", "<2 x i16>", "<4 x i16>",
            "<4 x i8>"]
# Atomic operations whose order doesn't matter, each for a counter of its own: name, number.
COUNTERS = [("add", 3), ("umax", 11), ("or", 8), ("xor", 9), ("umin", 10), ("and", 7)]


# Options of the code generator that no module forbids. Each stands on its default in most modules.
# 49 isn't among them: a constant that the preamble writes has no definition on the way around the
# preamble, and LLVM's verifier refuses that.
# 51 isn't either: with it a fragment shader with textures counts its half registers with the full ones, and the
# executor doesn't know that.
SWITCHES = [11, *range(17, 26), *range(29, 37), 39, *range(41, 49), 50, *range(52, 61), 63, *range(65, 84), 85,
            *range(87, 93), 94, 95, 106, *range(108, 112), 115, *range(118, 125), 126, 127, 129, 130, 131, 133, 134]
STARTS_ON = {11, 21, 22, 23, 25, 85, 111, 127, 130, 131, 134}


def choose_options(seed):
    """Lines of the test, such as `; option 35 1`."""
    r = random.Random(f"options of {seed}")
    chosen = r.sample(SWITCHES, r.choice([0, 0, 1, 3, 10, 30]))
    lines = "".join(f"; option {n} {int(n not in STARTS_ON)}\n" for n in sorted(chosen))
    # The scheduler's scenarios. Without one it has an order of its own.
    return lines + (f"; option 132 {r.randrange(1, 10)}\n" if r.random() < 0.15 else "")


def add_markers(seed, module):
    """Some modules have marks of unrolled loops, also where none was unrolled."""
    r = random.Random(f"markers of {seed}")
    if r.random() < 0.95:
        return module
    lines = []
    for line in module.split("\n"):
        if line.startswith(("  store", "  call void")) and r.random() < 0.2:
            lines.append(f"  call void @llvm.zgpu.unroll.{r.choice(['begin', 'fence', 'fence', 'end'])}()")
        lines.append(line)
    return "\n".join(lines + [f"declare void @llvm.zgpu.unroll.{name}()" for name in ("begin", "fence", "end")] + [""])


def widen(seed, module):
    """Some have addresses of 64 bits: in global memory, and some kernels everywhere."""
    r = random.Random(f"addresses of {seed}")
    if r.random() < 0.7:
        return module
    pointers = "e-p0:32:32-p1:64:64-p2:32:32-p3:32:32-p4:64:64-"
    if "!opencl.kernels" in module and r.random() < 0.5:
        pointers = "e-p:64:64-"
    return module.replace("e-p:32:32-", pointers).replace('"q100v1-', '"q100v1_64-')


def type_of(kind):
    return FRACTIONS[kind][0] if kind in FRACTIONS else kind


TARGET = """\
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
"""


class Module:
    def __init__(self, seed):
        self.r = random.Random(seed)
        self.lines = []
        self.count = 0
        self.label = "entry"
        self.declared = set()
        self.depth = 0
        # The shader's variables: type, name of the present value, bound of its size.
        self.vars = []
        self.size = self.r.choice([6, 12, 25, 60])
        self.shared = self.r.random() < 0.5
        self.lanes = self.r.choice([8, 8, 8, 8, 128])  # more than a wave has
        # Vertices and pixels get numbers from attributes and varyings in place of buffers.
        self.stage = self.r.choice(["compute"] * 6 + ["vertex", "fragment"])
        self.kernel = self.stage == "compute" and self.r.random() < 0.5  # in the OpenCL style: memory is reached by pointers
        self.shared &= self.stage == "compute"
        self.has_array = self.kernel and self.r.random() < 0.5
        self.more = self.r.choice([[], [], ["i64"], ["real"], ["real", "i64"], ["fine"], ["fine", "real", "i64"]])
        self.counts = self.r.random() < 0.4
        self.samples = self.stage == "fragment" and self.r.random() < 0.6
        self.table = self.r.random() < 0.3 and [self.r.getrandbits(31) for _ in range(16)]
        self.functions = []  # name, kinds of the parameters, kind and bound of the result
        self.texts = []
        self.inside = 0  # functions around the present place; they see no arguments of the kernel
        self.extras = 0  # words of the result that are written on the way
        # Spaces in which the invocation has memory for itself: buffers, shared and private memory.
        self.own = []
        if self.stage == "compute" and self.r.random() < 0.4:
            self.own = self.r.choice([[1], [3], [0], [1, 3], [0, 1, 3]]) if self.kernel else \
                self.r.choice([[1], [3], [1, 3]])

    # ------------------------------------------------------------------ text

    def name(self):
        self.count += 1
        return f"%v{self.count}"

    def op(self, text):
        name = self.name()
        self.lines.append(f"  {name} = {text}")
        return name

    def start(self, label):
        self.lines.append(f"{label}:")
        self.label = label

    def new_label(self, kind):
        self.count += 1
        return f"{kind}{self.count}"

    def call(self, result, function, arguments):
        types = ", ".join(a.rsplit(" ", 1)[0] for a in arguments)
        self.declared.add(f"declare {result} @{function}({types})")
        return self.op(f"call {result} @{function}({', '.join(arguments)})")

    # ------------------------------------------------------------------ values

    def pick(self, kind):
        candidates = [v for v in self.vars if v[0] == kind]
        if candidates and self.r.random() < 0.85:
            return self.r.choice(candidates)[1:]
        if kind == "real":
            value = self.r.choice([0.5, 1.25, -3.0, 0.1, 1e-3, -0.7, 1 / 3, 2.0])
            bits, = struct.unpack("<Q", struct.pack("<d", struct.unpack("<f", struct.pack("<f", value))[0]))
            return f"0x{bits:016X}", abs(value)
        if kind == "fine":
            value = self.r.choice([0.5, 1.25, -3.0, 0.75, 2.0, -0.125])
            return str(value), abs(value)
        if kind in ("i64", "i32", "i16"):
            bits = int(kind[1:])
            value = self.r.choice([0, 1, 2, 3, 7, 255, -1, -2, self.r.getrandbits(bits - 1)])
            return str(value), 0
        value = self.r.randrange(-16, 17)
        return f"{value:.1f}", abs(value)

    def condition(self):
        kind = self.r.choice(["i32", "i32", "i16", "float", "half"] + self.more)
        (a, _), (b, _) = self.pick(kind), self.pick(kind)
        if a[0] != "%":
            a = next((v[1] for v in self.vars if v[0] == kind), a)
        if kind[0] == "i":
            test = self.r.choice("eq ne slt sle sgt sge ult ule ugt uge".split())
            result = self.op(f"icmp {test} {kind} {a}, {b}")
        else:
            test = self.r.choice("oeq une olt ole ogt oge".split())
            result = self.op(f"fcmp {'' if kind in FRACTIONS else 'reassoc '}{test} {type_of(kind)} {a}, {b}")
        if self.r.random() < 0.15:
            other = self.condition()
            return self.op(f"{self.r.choice(['and', 'or', 'xor'])} i1 {result}, {other}")
        return result

    def small(self, kind, limit):
        """An integer from 0 to limit - 1, a power of two."""
        return self.op(f"and {kind} {self.pick(kind)[0]}, {limit - 1}")

    def wide(self):
        """A 64-bit integer."""
        a, b = self.pick("i64")[0], self.pick("i64")[0]
        form = self.r.randrange(12)
        if form < 5:
            return self.op(f"{self.r.choice('add sub mul and or xor'.split())} i64 {a}, {b}")
        if form == 5:
            return self.op(f"{self.r.choice(['shl', 'lshr', 'ashr'])} i64 {a}, {self.small('i64', 64)}")
        if form == 6:
            return self.op(f"{self.r.choice(['shl', 'lshr', 'ashr'])} i64 {a}, {self.r.randrange(64)}")
        if form == 7:
            return self.op(f"select i1 {self.condition()}, i64 {a}, i64 {b}")
        if form == 8 and self.r.random() < 0.3:
            divisor = self.op(f"or i64 {b}, 1")
            divisor = self.op(f"and i64 {divisor}, {self.r.choice([127, (1 << 40) - 1])}")
            return self.op(f"{self.r.choice('udiv urem'.split())} i64 {a}, {divisor}")
        source = self.r.choice(["i32", "i32", "i16"])
        value = self.pick(source)[0]
        if value[0] != "%":
            return self.op(f"sub i64 0, {a}")
        return self.op(f"{self.r.choice(['sext', 'zext'])} {source} {value} to i64")

    def fractional(self, kind):
        """A number with a fraction: each operation is rounded as it stands."""
        (a, x), (b, y) = self.pick(kind), self.pick(kind)
        number, limit, _, _, lowest = FRACTIONS[kind]
        suffix = "f16" if kind == "fine" else "f32"
        form = self.r.randrange(12)
        if form < 4 and x + y <= limit:
            return self.op(f"{self.r.choice(['fadd', 'fsub'])} {number} {a}, {b}"), x + y
        if form < 7 and x * y <= limit:
            # Behind the maximum, no sum can take the product in before it is rounded.
            product = self.op(f"fmul {number} {a}, {b}")
            return self.call(number, f"llvm.maxnum.{suffix}", [f"{number} {product}", f"{number} {lowest}"]), x * y
        if form == 7:
            return self.op(f"select i1 {self.condition()}, {number} {a}, {number} {b}"), max(x, y)
        if form == 8:
            return self.op(f"fneg {number} {a}"), x
        if form == 9:
            name = self.r.choice(["floor", "ceil", "trunc", "fabs"])
            return self.call(number, f"llvm.{name}.{suffix}", [f"{number} {a}"]), x + 1
        if form == 10:
            name = self.r.choice(["minnum", "maxnum"])
            return self.call(number, f"llvm.{name}.{suffix}", [f"{number} {a}", f"{number} {b}"]), max(x, y)
        if form == 11 and "fine" in self.more and kind == "real":
            value, bound = self.pick("fine")
            return self.op(f"fpext half {value} to float"), bound
        return self.fraction(self.pick("i32")[0], kind), FRACTIONS[kind][3]

    def fraction(self, value, kind):
        """Of 24 or 8 bits, all of them exact."""
        number, bits, scale = ("half", 24, "0xH2C00") if kind == "fine" else ("float", 8, "0x3EF0000000000000")
        value = self.op(f"ashr i32 {value}, {bits}")
        value = self.op(f"sitofp i32 {value} to {number}")
        return self.op(f"fmul {number} {value}, {scale}")

    def integer(self, kind):
        a, b = self.pick(kind)[0], self.pick(kind)[0]
        bits = int(kind[1:])
        if kind == "i32" and self.more and self.r.random() < 0.08:
            return self.narrow()
        if kind == "i32" and self.table and self.r.random() < 0.05:
            place = self.op(f"getelementptr inbounds [16 x i32], [16 x i32] addrspace(2)* @numbers, i32 0, "
                            f"i32 {self.small('i32', 16)}")
            return self.op(f"load i32, i32 addrspace(2)* {place}, align 4")
        form = self.r.randrange(21)
        if form < 8:
            return self.op(f"{self.r.choice('add sub mul and or xor add sub'.split())} {kind} {a}, {b}")
        if form == 8:
            return self.op(f"{self.r.choice(['shl', 'lshr', 'ashr'])} {kind} {a}, {self.small(kind, bits)}")
        if form == 9:
            divisor = self.op(f"add {kind} {self.small(kind, 128)}, 1")
            return self.op(f"{self.r.choice('udiv sdiv urem srem'.split())} {kind} {a}, {divisor}")
        if form == 10:
            return self.op(f"select i1 {self.condition()}, {kind} {a}, {kind} {b}")
        if form == 11:
            name = self.r.choice("smax smin umax umin".split())
            return self.call(kind, f"llvm.{name}.{kind}", [f"{kind} {a}", f"{kind} {b}"])
        if form == 12:
            return self.op(f"zext i1 {self.condition()} to {kind}")
        if form == 13:
            other = "i16" if kind == "i32" else "i32"
            value = self.pick(other)[0]
            if value[0] != "%":
                return self.op(f"add {kind} {a}, 5")
            how = "trunc" if kind == "i16" else self.r.choice(["sext", "zext"])
            return self.op(f"{how} {other} {value} to {kind}")
        if form == 14:
            source = self.r.choice(["float", "half"]) if kind == "i32" else "half"
            return self.op(f"fptosi {source} {self.pick(source)[0]} to {kind}")
        if self.inside and form in (15, 17):
            return self.op(f"add {kind} {a}, 7")
        if form == 15 and kind == "i32":
            return self.load()
        if form == 16:
            return self.leftover(kind, a, b)
        if form == 17 and kind == "i32":
            return self.uniform()
        if form == 18:
            distance = self.r.randrange(1, bits)
            return self.call(kind, f"llvm.{self.r.choice(['fshl', 'fshr'])}.{kind}",
                             [f"{kind} {a}", f"{kind} {a}", f"{kind} {distance}"])
        if form == 19:
            # Fields, as shaders unpack colours and flags.
            first = self.r.randrange(bits - 3)
            low = self.op(f"lshr {kind} {a}, {first}")
            return self.op(f"and {kind} {low}, {(1 << self.r.randrange(1, bits - first)) - 1}")
        return self.op(f"sub {kind} 0, {a}")

    def narrow(self):
        """32 bits of a larger or another value."""
        kind = self.r.choice(self.more)
        value = self.pick(kind)[0]
        if value[0] != "%":
            return self.op(f"add i32 {self.pick('i32')[0]}, 3")
        if kind in FRACTIONS:
            return self.op(f"fptosi {type_of(kind)} {value} to i32")
        if self.r.random() < 0.5:
            value = self.op(f"lshr i64 {value}, 32")
        return self.op(f"trunc i64 {value} to i32")

    def leftover(self, kind, a, b):
        """What LLVM's optimiser makes of longer code."""
        form = self.r.randrange(5)
        if form == 0:
            name = self.r.choice("uadd.sat usub.sat sadd.sat ssub.sat".split())
            return self.call(kind, f"llvm.{name}.{kind}", [f"{kind} {a}", f"{kind} {b}"])
        if form == 1:
            return self.call(kind, f"llvm.abs.{kind}", [f"{kind} {a}", "i1 false"])
        if form == 2:
            return self.call(kind, f"llvm.{self.r.choice(['ctpop', 'bitreverse'])}.{kind}",
                             [f"{kind} {a}"])
        if form == 3:
            return self.call(kind, f"llvm.{self.r.choice(['ctlz', 'cttz'])}.{kind}",
                             [f"{kind} {a}", "i1 false"])
        pair = self.call(f"{{ {kind}, i1 }}", f"llvm.uadd.with.overflow.{kind}",
                         [f"{kind} {a}", f"{kind} {b}"])
        carry = self.op(f"extractvalue {{ {kind}, i1 }} {pair}, 1")
        sum_ = self.op(f"extractvalue {{ {kind}, i1 }} {pair}, 0")
        return self.op(f"select i1 {carry}, {kind} {a}, {kind} {sum_}")

    def uniform(self):
        """A word of the uniform block; its row may depend on the invocation."""
        row = self.small("i32", 4) if self.r.random() < 0.4 else self.r.randrange(4)
        if self.kernel:
            return self.op(f"load i32, i32 addrspace(2)* {self.element('%table', row, 2)}, align 4")
        data = self.call("<4 x i32>", "llvm.zgpu.ldc.v4i32",
                         ["i32 128", "i32 -1", "i32 0", f"i32 {row}", "i32 0", "i32 64"])
        return self.op(f"extractelement <4 x i32> {data}, i32 {self.r.randrange(4)}")

    def element(self, pointer, index, space=1, kind="i32"):
        """The address of an element."""
        if kind != "i32":
            pointer = self.op(f"bitcast i32 addrspace({space})* {pointer} to {kind} addrspace({space})*")
        return self.op(f"getelementptr inbounds {kind}, {kind} addrspace({space})* {pointer}, i32 {index}")

    def load(self, index=None):
        if self.stage != "compute":
            return self.uniform()
        index = index or self.small("i32", INPUTS)
        if self.kernel:
            kind = self.r.choice(["i32", "i32", "i16", "i8"])
            value = self.op(f"load {kind}, {kind} addrspace(1)* {self.element('%in', index, 1, kind)}, "
                            f"align {int(kind[1:]) // 8}")
            return value if kind == "i32" else self.op(f"{self.r.choice(['sext', 'zext'])} {kind} {value} to i32")
        data = self.call("<1 x i32>", "llvm.zgpu.load.uav.v1i32.i32",
                         ["i32 2", "i32 -1", "i32 0", f"i32 {index}"])
        self.lines[-1] += ", !resource_usage !10"
        return self.op(f"extractelement <1 x i32> {data}, i32 0")

    def number(self, kind):
        """A float or a half and its bound."""
        limit = MAX_FLOAT if kind == "float" else MAX_HALF
        (a, x), (b, y) = self.pick(kind), self.pick(kind)
        form = self.r.randrange(10)
        if form < 3 and x + y <= limit:
            return self.op(f"{self.r.choice(['fadd', 'fsub'])} {FAST} {kind} {a}, {b}"), x + y
        if form < 6 and x * y <= limit:
            product = self.op(f"fmul {FAST} {kind} {a}, {b}")
            c, z = self.pick(kind)
            if x * y + z <= limit and self.r.random() < 0.5:
                return self.op(f"fadd {FAST} {kind} {product}, {c}"), x * y + z
            return product, x * y
        if form == 6:
            return self.op(f"select {FAST} i1 {self.condition()}, {kind} {a}, {kind} {b}"), max(x, y)
        if form == 7:
            return self.op(f"fneg {FAST} {kind} {a}"), x
        if form == 8 and kind == "float":
            half, bound = self.pick("half")
            return self.op(f"fpext half {half} to float"), bound
        return self.fresh(kind)

    def fresh(self, kind):
        value = self.small("i32", 32)
        return self.op(f"sitofp i32 {value} to {kind}"), 31

    # ------------------------------------------------------------------ statements

    def assign(self):
        n = self.r.randrange(len(self.vars))
        kind = self.vars[n][0]
        if kind == "i64":
            self.vars[n] = (kind, self.wide(), 0)
        elif kind in FRACTIONS:
            self.vars[n] = (kind, *self.fractional(kind))
        elif kind in ("i32", "i16"):
            self.vars[n] = (kind, self.integer(kind), 0)
        else:
            self.vars[n] = (kind, *self.number(kind))

    def vector(self):
        """Three numbers go through a vector."""
        places = [n for n, v in enumerate(self.vars) if v[0] == "float"]
        a, b = "undef", "undef"
        total = 0
        for k in range(3):
            (x, p), (y, q) = self.pick("float"), self.pick("float")
            total = max(total, p + q)
            a = self.op(f"insertelement <3 x float> {a}, float {x}, i32 {k}")
            b = self.op(f"insertelement <3 x float> {b}, float {y}, i32 {k}")
        if total > MAX_FLOAT:
            return
        whole = self.op(f"fadd {FAST} <3 x float> {a}, {b}")
        for k in range(3):
            n = self.r.choice(places)
            self.vars[n] = ("float", self.op(f"extractelement <3 x float> {whole}, i32 {k}"), total)

    def integer_vector(self):
        """Integers go through a vector of any size; one element is taken by its number."""
        kind, count = self.r.choice(["i32", "i32", "i16"]), self.r.choice([2, 3, 4, 4, 5, 8])
        if not any(v[0] == kind for v in self.vars):
            return
        whole = f"<{count} x {kind}>"
        sides = []
        for _ in range(2):
            side = "undef"
            for k in range(count):
                side = self.op(f"insertelement {whole} {side}, {kind} {self.pick(kind)[0]}, i32 {k}")
            sides.append(side)
        if self.r.random() < 0.5:
            order = ", ".join(f"i32 {self.r.randrange(2 * count)}" for _ in range(count))
            sides[0] = self.op(f"shufflevector {whole} {sides[0]}, {whole} {sides[1]}, <{count} x i32> <{order}>")
        result = self.op(f"{self.r.choice('add sub mul xor and or'.split())} {whole} {sides[0]}, {sides[1]}")
        places = [n for n, v in enumerate(self.vars) if v[0] == kind]
        for _ in range(self.r.randrange(1, 4)):
            at = self.r.randrange(count)
            if count in (2, 4) and kind == "i32" and self.r.random() < 0.3:
                at = self.small("i32", count)
            self.vars[self.r.choice(places)] = (kind, self.op(f"extractelement {whole} {result}, i32 {at}"), 0)

    def wide_load(self):
        """Some numbers that lie one behind the other."""
        bits, count = self.r.choice([(32, 2), (32, 3), (32, 4), (32, 8), (16, 2), (16, 4), (16, 8), (8, 4), (8, 16)])
        whole = f"<{count} x i{bits}>"
        size = bits * (4 if count == 3 else count) // 8
        address = self.element("%in", self.small("i32", 4 * INPUTS // size), 1, whole)
        data = self.op(f"load {whole}, {whole} addrspace(1)* {address}, align {self.r.choice([size, bits // 8])}")
        for _ in range(self.r.randrange(1, 4)):
            n = self.r.choice([n for n, v in enumerate(self.vars) if v[0] == "i32"])
            value = self.op(f"extractelement {whole} {data}, i32 {self.r.randrange(count)}")
            self.vars[n] = ("i32", value if bits == 32 else self.op(f"sext i{bits} {value} to i32"), 0)

    def count_up(self):
        """Changes a counter that all invocations share."""
        number = self.r.randrange(len(COUNTERS))
        name, code = COUNTERS[number]
        place, value = GROUPS * self.lanes * 8 + number, self.pick("i32")[0]
        if self.kernel:
            self.op(f"atomicrmw {name} i32 addrspace(1)* {self.element('%notes', place)}, i32 {value} monotonic")
            return
        self.call("i32", "llvm.zgpu.atomic.op.uav.i32",
                  ["i32 2", "i32 -1", "i32 2", f"i32 {code}", f"i32 {place}", f"i32 {value}", "i32 undef", "i32 0"])
        self.lines[-1] += ", !resource_usage !14"

    def sample(self):
        """A texel of 4 x 4: from the middle of it, by its number, or one component of four texels."""
        form = self.r.choice(["sample", "fetch", "gather"])
        size = 2 if form == "gather" else 4  # four texels lie around a corner inside
        places = [self.small("i32", size) if self.r.random() < 0.7 else str(self.r.randrange(size)) for _ in range(2)]
        kind = "i32" if form == "fetch" else "float"
        if form != "fetch":
            first = "0.125" if form == "sample" else "0.25"
            for k in range(2):
                places[k] = self.op(f"sitofp i32 {places[k]} to float")
                places[k] = self.op(f"fmul float {places[k]}, 0.25")
                places[k] = self.op(f"fadd float {places[k]}, {first}")
        where = "undef"
        for k in range(2):
            where = self.op(f"insertelement <2 x {kind}> {where}, {kind} {places[k]}, i32 {k}")
        name = {"sample": "fsample.v4f32.v2f32.i32", "fetch": "isample.v4f32.v2i32.v2i32.i32",
                "gather": "gather.4x.v4f32.v2f32.i32"}[form]
        last = self.r.randrange(4) if form == "gather" else 0
        data = self.call("<4 x float>", f"llvm.zgpu.{name}",
                         ["i32 32", "i32 0", "i32 0", "<2 x i32> zeroinitializer", f"i32 {last}",
                          f"<2 x {kind}> {where}", "i32 undef"])
        self.lines[-1] += ", !resource_usage !10"
        for _ in range(self.r.randrange(1, 4)):
            n = self.r.choice([n for n, v in enumerate(self.vars) if v[0] == "float"])
            self.vars[n] = ("float", self.op(f"extractelement <4 x float> {data}, i32 {self.r.randrange(4)}"), 31)

    def store(self, slot, place, value):
        if self.kernel:
            address = self.element("%out" if slot == 1 else "%notes", place)
            self.lines.append(f"  store i32 {value}, i32 addrspace(1)* {address}, align 4")
            return
        self.declared.add("declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)")
        data = self.op(f"insertelement <1 x i32> undef, i32 {value}, i32 0")
        self.lines.append(f"  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 {slot}, "
                          f"i32 {place}, <1 x i32> {data}), !resource_usage !{12 if slot == 1 else 14}")

    def note(self):
        """Stores a value on the way, perhaps not in all invocations."""
        if self.extras < 8 and self.stage == "compute" and not self.inside:
            place = self.op(f"add i32 %extras, {self.extras}")
            self.extras += 1
            self.store(2, place, self.pick("i32")[0])

    def array(self):
        """Writes and reads a private array at places that the invocation chooses."""
        n = self.r.choice([n for n, v in enumerate(self.vars) if v[0] == "i32"])
        for is_store in (True, False):
            place = self.op(f"getelementptr inbounds [8 x i32], [8 x i32]* %array, i32 0, "
                            f"i32 {self.small('i32', 8)}")
            if is_store:
                self.lines.append(f"  store i32 {self.pick('i32')[0]}, i32* {place}, align 4")
            else:
                self.vars[n] = ("i32", self.op(f"load i32, i32* {place}, align 4"), 0)

    def own_place(self, size, count):
        """An element of the invocation's memory, with `count - 1` others behind it: a number, and maybe a value to add.
        That may be negative, so that the sum wraps."""
        last = 4 * OWN_WORDS // size - count
        form = self.r.randrange(4)
        if form == 0:
            return self.r.randrange(last + 1), 0
        limit = self.r.choice([n for n in (1, 2, 4, 8) if n <= last + 1])
        first = self.r.randrange(last - limit + 2)
        if form < 3:
            return first, self.small("i32", limit)
        value = self.call("i32", "llvm.smax.i32", [f"i32 {self.pick('i32')[0]}", f"i32 {-limit}"])
        return first + limit, self.call("i32", "llvm.smin.i32", [f"i32 {value}", "i32 -1"])

    def own_pointer(self, space, kind, size, number, value):
        """The address of an element, in one of the ways in which they are written."""
        name = {0: "%own", 1: "%own.global", 3: "%own.shared"}[space]
        if self.kernel and self.r.random() < 0.15:  # nobody says where it lies
            name = self.op(f"addrspacecast i8 addrspace({space})* {name} to i8 addrspace(4)*")
            space = 4
        pointer = f"{kind} addrspace({space})*"
        if self.r.random() < 0.5:
            base = self.op(f"bitcast i8 addrspace({space})* {name} to {pointer}")
            step = kind
        else:
            base, step, pointer = name, "i8", f"i8 addrspace({space})*"
            number *= size
            value = value and self.op(f"mul i32 {value}, {size}")
        if value and self.r.random() < 0.5:
            base = self.op(f"getelementptr {step}, {pointer} {base}, i32 {value}")
            place = self.op(f"getelementptr {step}, {pointer} {base}, i32 {number}")
        else:
            place = self.op(f"add i32 {value}, {number}") if value else number
            place = self.op(f"getelementptr {step}, {pointer} {base}, i32 {place}")
        return space, place if step == kind else self.op(f"bitcast {pointer} {place} to {kind} addrspace({space})*")

    def buffer_place(self, count):
        number, value = self.own_place(4, count)
        return self.op(f"add i32 {self.op(f'add i32 %own.word, {value}')}, {number}")

    def buffer_access(self):
        """Reads or writes up to four words of a buffer, or changes one."""
        n = self.r.choice([n for n, v in enumerate(self.vars) if v[0] == "i32"])
        form, count = self.r.random(), self.r.randrange(1, 5)
        whole = f"<{count} x i32>"
        if form < 0.2:
            code = self.r.choice([code for _, code in COUNTERS] + [5])
            value = self.call("i32", "llvm.zgpu.atomic.op.uav.i32",
                              ["i32 2", "i32 -1", "i32 2", f"i32 {code}", f"i32 {self.buffer_place(1)}",
                               f"i32 {self.pick('i32')[0]}", "i32 undef", "i32 0"])
            self.lines[-1] += ", !resource_usage !14"
            self.vars[n] = ("i32", value, 0)
        elif form < 0.6:
            data = "undef"
            for k in range(count):
                data = self.op(f"insertelement {whole} {data}, i32 {self.pick('i32')[0]}, i32 {k}")
            place = self.buffer_place(count)
            self.declared.add(f"declare void @llvm.zgpu.store.uav.i32.v{count}i32(i32, i32, i32, i32, {whole})")
            self.lines.append(f"  call void @llvm.zgpu.store.uav.i32.v{count}i32(i32 2, i32 -1, i32 2, i32 {place}, "
                              f"{whole} {data}), !resource_usage !14")
        else:
            data = self.call(whole, f"llvm.zgpu.load.uav.v{count}i32.i32",
                             ["i32 2", "i32 -1", "i32 2", f"i32 {self.buffer_place(count)}"])
            self.lines[-1] += ", !resource_usage !14"
            self.vars[n] = ("i32", self.op(f"extractelement {whole} {data}, i32 {self.r.randrange(count)}"), 0)

    def own_access(self):
        """Reads, writes or changes memory that nobody else touches, but that other accesses of this invocation may."""
        space = self.r.choice(self.own)
        if space == 1 and not self.kernel:
            self.buffer_access()
            return
        n = self.r.choice([n for n, v in enumerate(self.vars) if v[0] == "i32"])
        if space and self.r.random() < 0.15:
            space, place = self.own_pointer(space, "i32", 4, *self.own_place(4, 1))
            name = self.r.choice([name for name, _ in COUNTERS] + ["xchg"])
            value = self.op(f"atomicrmw {name} i32 addrspace({space})* {place}, i32 {self.pick('i32')[0]} monotonic")
            self.vars[n] = ("i32", value, 0)
            return
        kind = self.r.choice(ACCESSES + ["i64"] * (2 * self.more.count("i64")))
        count = int(kind[1]) if kind[0] == "<" else 1
        element = kind.split()[-1].strip(">")
        bits = 32 if element == "float" else int(element[1:])
        space, place = self.own_pointer(space, kind, bits * (4 if count == 3 else count) // 8,
                                        *self.own_place(bits * (4 if count == 3 else count) // 8, 1))
        align = self.r.choice([bits, bits * (4 if count == 3 else count)]) // 8
        if self.r.random() < 0.5:
            data = "undef" if count > 1 else self.own_value(element)
            for k in range(count if count > 1 else 0):
                data = self.op(f"insertelement {kind} {data}, {element} {self.own_value(element)}, i32 {k}")
            self.lines.append(f"  store {kind} {data}, {kind} addrspace({space})* {place}, align {align}")
            return
        value = self.op(f"load {kind}, {kind} addrspace({space})* {place}, align {align}")
        if count > 1:
            value = self.op(f"extractelement {kind} {value}, i32 {self.r.randrange(count)}")
        if element == "i64":
            value = self.op(f"trunc i64 {value} to i32")
        elif element == "float":
            value = self.op(f"bitcast float {value} to i32")
        elif bits < 32:
            value = self.op(f"{self.r.choice(['sext', 'zext'])} {element} {value} to i32")
        self.vars[n] = ("i32", value, 0)

    def own_value(self, element):
        if element in ("i32", "i64") or (element == "i16" and self.r.random() < 0.5):
            return self.pick(element)[0]
        value = self.pick("i32")[0]
        return self.op(f"bitcast i32 {value} to float" if element == "float" else f"trunc i32 {value} to {element}")

    def open_memory(self):
        """Names the invocation's own memory, and fills what nobody else has filled."""
        first = (GROUPS * self.lanes + 1) * 8
        self.lines.append(f"  %own.first = mul i32 %i, {OWN_WORDS}")
        self.lines.append(f"  %own.word = add i32 %own.first, {first}")
        self.lines.append(f"  %own.byte = mul i32 %local, {4 * OWN_WORDS}")
        if self.kernel and 1 in self.own:
            self.lines.append("  %own.words = getelementptr i32, i32 addrspace(1)* %notes, i32 %own.word")
            self.lines.append("  %own.global = bitcast i32 addrspace(1)* %own.words to i8 addrspace(1)*")
        if 3 in self.own:
            words = f"[{self.lanes * OWN_WORDS} x i32]"
            start = f"ptrtoint ({words} addrspace(3)* @own.words to i32)" if self.kernel else str(4 * self.lanes)
            self.lines.append(f"  %own.local = add i32 %own.byte, {start}")
            self.lines.append("  %own.shared = inttoptr i32 %own.local to i8 addrspace(3)*")
        if 0 in self.own:
            self.lines.append(f"  %own.array = alloca [{OWN_WORDS} x i32], align 16")
            self.lines.append(f"  %own = bitcast [{OWN_WORDS} x i32]* %own.array to i8*")
        for space in self.own:
            for n in range(OWN_WORDS if space != 1 else 0):
                name = "%own.shared" if space else "%own"
                place = self.op(f"getelementptr i8, i8 addrspace({space})* {name}, i32 {4 * n}")
                place = self.op(f"bitcast i8 addrspace({space})* {place} to i32 addrspace({space})*")
                self.lines.append(f"  store i32 {self.r.randrange(1000)}, i32 addrspace({space})* {place}, align 4")

    def bound(self, kind):
        """What a number may be that goes round a loop or through a call."""
        return 0 if kind[0] == "i" else FRACTIONS[kind][3] if kind in FRACTIONS else 31

    def limit(self, variable):
        """The same number, or another one that is no larger than its bound."""
        kind, value, size = variable
        if size <= self.bound(kind):
            return value
        before, self.vars = self.vars, [variable]
        self.settle()
        value, self.vars = self.vars[0][1], before
        return value

    def define(self):
        """Writes a function that isn't inlined. It may call those before it."""
        before = self.lines, self.vars, self.label, self.depth
        kinds = ["i32", "float"] + self.r.choices(["i32", "i16", "float", "half", *self.more], k=self.r.randrange(5))
        self.vars = [(kind, self.name(), self.bound(kind)) for kind in kinds]
        parameters = ", ".join(f"{type_of(kind)} {name}" for kind, name, _ in self.vars)
        self.lines, self.label, self.depth = [], "entry", 1
        self.inside += 1
        self.body(self.r.randrange(2, 8))
        result = self.r.choice(self.vars)
        value = self.limit(result)
        self.inside -= 1
        name, text = f"@function{len(self.functions)}", "\n".join(self.lines)
        self.functions.append((name, kinds, result[0]))
        number = type_of(result[0])
        self.texts.append(f"define {number} {name}({parameters}) #0 {{\nentry:\n{text}\n  ret {number} {value}\n}}\n")
        self.lines, self.vars, self.label, self.depth = before

    def invoke(self):
        """Calls a function."""
        if len(self.functions) < 3 and self.inside < 2:
            self.define()
        if not self.functions:
            return
        name, kinds, result = self.r.choice(self.functions)
        arguments = []
        for kind in kinds:
            value, size = self.pick(kind)
            arguments.append(f"{type_of(kind)} {self.limit((kind, value, size))}")
        value = self.op(f"call {type_of(result)} {name}({', '.join(arguments)})")
        places = [n for n, v in enumerate(self.vars) if v[0] == result]
        if places:
            self.vars[self.r.choice(places)] = (result, value, self.bound(result))

    def choose(self):
        """A switch."""
        end = self.new_label("end")
        count = self.r.randrange(2, 5)
        labels = [self.new_label("case") for _ in range(count + 1)]
        selector = self.small("i32", 8)
        cases = " ".join(f"i32 {n}, label %{label}" for n, label in enumerate(labels[1:]))
        self.lines.append(f"  switch i32 {selector}, label %{labels[0]} [ {cases} ]")
        before, incoming = list(self.vars), []
        for label in labels:
            self.vars = list(before)
            self.start(label)
            self.body(self.r.randrange(1, 3))
            self.lines.append(f"  br label %{end}")
            incoming.append((self.label, self.vars))
        self.merge(end, incoming)

    def merge(self, label, incoming):
        """Continues where several paths meet. Each gives its last block and its variables."""
        self.start(label)
        merged = []
        for n, (kind, _, _) in enumerate(incoming[0][1]):
            values = [variables[n] for _, variables in incoming]
            bound = max(v[2] for v in values)
            if all(v[1] == values[0][1] for v in values):
                merged.append((kind, values[0][1], bound))
                continue
            pairs = ", ".join(f"[ {v[1]}, %{block} ]" for v, (block, _) in zip(values, incoming))
            merged.append((kind, self.op(f"phi {type_of(kind)} {pairs}"), bound))
        self.vars = merged

    def branch(self):
        yes, no, end = (self.new_label(k) for k in ("then", "else", "join"))
        before = list(self.vars)
        has_else = self.r.random() < 0.6
        start = self.label
        test = self.condition()
        self.lines.append(f"  br i1 {test}, label %{yes}, label %{no if has_else else end}")
        self.start(yes)
        self.body(self.r.randrange(1, 5))
        self.lines.append(f"  br label %{end}")
        incoming = [(self.label, self.vars)]
        self.vars = list(before)
        if has_else:
            self.start(no)
            self.body(self.r.randrange(1, 5))
            self.lines.append(f"  br label %{end}")
            incoming.append((self.label, self.vars))
        else:
            incoming.append((start, before))
        self.merge(end, incoming)

    def settle(self):
        """Numbers that go round a loop may not grow."""
        for n, (kind, value, bound) in enumerate(self.vars):
            if kind in FRACTIONS:
                number, _, limit, size, _ = FRACTIONS[kind]
                test = self.op(f"fcmp olt {number} {value}, {limit}")
                low = self.op(f"select i1 {test}, {number} {value}, {number} {limit}")
                test = self.op(f"fcmp ogt {number} {low}, -{size}.0")
                self.vars[n] = (kind, self.op(f"select i1 {test}, {number} {low}, {number} -{size}.0"), size)
            if kind in ("float", "half") and bound > 31:
                whole = self.op(f"fptosi {kind} {value} to i32")
                low = self.op(f"and i32 {whole}, 31")
                self.vars[n] = (kind, self.op(f"sitofp i32 {low} to {kind}"), 31)

    def loop(self):
        head, end = self.new_label("loop"), self.new_label("exit")
        self.settle()
        # Pixels that stay together may take derivatives, and work groups may have barriers.
        together = (self.stage == "fragment" or self.shared) and not self.inside and self.depth == 1 and \
            self.r.random() < 0.6
        trips = self.r.randrange(1, 5) if together else self.op(f"add i32 {self.small('i32', 4)}, 1")
        before, start = list(self.vars), self.label
        self.lines.append(f"  br label %{head}")
        self.start(head)
        counter = self.name()
        phis = len(self.lines)
        self.lines.append("")
        self.vars = []
        for kind, _, bound in before:
            self.vars.append((kind, self.name(), max(bound, 31) if bound else bound))
            if kind[0] != "i":
                self.vars[-1] = (kind, self.vars[-1][1], self.bound(kind))
        inside = list(self.vars)
        exits, rounds = [], []
        if together:
            self.exchange() if self.shared else self.differ()
        self.body(self.r.randrange(1, 5))
        if self.r.random() < 0.3:
            self.settle()
            step = self.op(f"add i32 {counter}, 1")
            more = self.op(f"icmp ult i32 {step}, {trips}")
            test = self.op(f"and i1 {more}, {self.condition()}")
            go_on = self.new_label("go")
            self.lines.append(f"  br i1 {test}, label %{head}, label %{go_on}")
            rounds.append((self.label, step, list(self.vars)))
            self.start(go_on)
            self.body(self.r.randrange(1, 3))
        if self.r.random() < 0.4 and not together:
            go_on = self.new_label("go")
            test = self.condition()
            self.lines.append(f"  br i1 {test}, label %{end}, label %{go_on}")
            exits.append((self.label, list(self.vars)))
            self.start(go_on)
            self.body(self.r.randrange(1, 3))
        self.settle()
        step = self.op(f"add i32 {counter}, 1")
        more = self.op(f"icmp ult i32 {step}, {trips}")
        self.lines.append(f"  br i1 {more}, label %{head}, label %{end}")
        rounds.append((self.label, step, list(self.vars)))

        def phi(name, kind, first, following):
            pairs = ", ".join(f"[ {value}, %{block} ]" for block, value in [(start, first), *following])
            return f"  {name} = phi {type_of(kind)} {pairs}"

        text = [phi(counter, "i32", 0, [(block, step) for block, step, _ in rounds])]
        for n, (kind, name, _) in enumerate(inside):
            text.append(phi(name, kind, before[n][1], [(block, after[n][1]) for block, _, after in rounds]))
        self.lines[phis] = "\n".join(text)
        exits.append((self.label, list(self.vars)))
        self.merge(end, exits)

    def body(self, count):
        self.depth += 1
        for _ in range(count):
            form = self.r.random()
            if form < 0.12 and self.depth < 4:
                self.branch()
            elif form < 0.2 and self.depth < 3:
                self.loop()
            elif form < 0.23 and self.depth < 3:
                self.choose()
            elif form < 0.26:
                self.note()
            elif form < 0.3:
                self.vector()
            elif form < 0.32:
                self.integer_vector()
            elif form < 0.36 and self.has_array and not self.inside:
                self.array()
            elif form < 0.38 and self.kernel:
                self.invoke()
            elif form < 0.4 and self.kernel and not self.inside:
                self.wide_load()
            elif form < 0.42 and self.counts and self.stage == "compute" and not self.inside:
                self.count_up()
            elif form < 0.43 and self.samples:
                self.sample()
            elif form < 0.65 and self.own and not self.inside:
                self.own_access()
            else:
                self.assign()
        self.depth -= 1

    def exchange(self):
        """All invocations are here: one reads what another one wrote."""
        n = self.r.choice([n for n, v in enumerate(self.vars) if v[0] == "i32"])
        self.declared.add("declare void @llvm.tessaly.barrier(i32)")

        def find(index):
            if self.kernel:
                return self.op(f"getelementptr inbounds [{self.lanes} x i32], [{self.lanes} x i32] addrspace(3)* "
                               f"@lane.words, i32 0, i32 {index}")
            offset = self.op(f"shl i32 {index}, 2")
            return self.op(f"inttoptr i32 {offset} to i32 addrspace(3)*")

        place = find("%local")
        self.lines.append(f"  store i32 {self.vars[n][1]}, i32 addrspace(3)* {place}, align 4")
        self.lines.append("  call void @llvm.tessaly.barrier(i32 3)")
        other = self.op(f"xor i32 %local, {self.r.randrange(1, self.lanes)}")
        place = find(other)
        value = self.op(f"load i32, i32 addrspace(3)* {place}, align 4")
        self.lines.append("  call void @llvm.tessaly.barrier(i32 3)")
        self.vars[n] = ("i32", value, 0)

    # ------------------------------------------------------------------ vertices and pixels

    def write_output(self, name, values):
        data = "undef"
        for k, value in enumerate(values):
            data = self.op(f"insertelement <4 x float> {data}, float {value}, i32 {k}")
        self.declared.add("declare void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float*, <4 x float>, i32, i32)")
        self.lines.append(f"  call void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* bitcast (<4 x float>* "
                          f"@{name} to float*), <4 x float> {data}, i32 0, i32 4)")

    def differ(self):
        """The difference between neighbours. All four are here."""
        n = self.r.choice([n for n, v in enumerate(self.vars) if v[0] == "float"])
        _, value, bound = self.vars[n]
        if 2 * bound <= MAX_FLOAT:
            name = self.r.choice(["dsx", "dsy", "dsxpp", "dsypp"])
            self.vars[n] = ("float", self.call("float", f"llvm.zgpu.{name}.f32", [f"float {value}"]), 2 * bound)

    def build_graphics(self):
        r, is_vertex = self.r, self.stage == "vertex"
        inputs = ["in0", "in1", "in2"]
        bary = "@__tessaly_BARY_Coordinate_center"
        if not is_vertex:
            self.declared.add("declare <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float*, i32, i32)")
            self.declared.add("declare float @llvm.zgpu.interpolate.f32(i32, float, i32, i32, <2 x float>)")
            middle = self.op(f"call <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float* bitcast "
                             f"(<2 x float>* {bary} to float*), i32 0, i32 2)")
        kinds = ["i32"] * 4 + ["float"] * 3 + ["i16", "half"] + \
            [r.choice(["i32", "float", *self.more]) for _ in range(3)]
        self.declared.add("declare float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>*, i32, i32)")
        for n, kind in enumerate(kinds):
            value = self.op(f"call float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* "
                            f"@{inputs[n // 4]}, i32 {n % 4}, i32 1)")
            if not is_vertex:
                value = self.op(f"call float @llvm.zgpu.interpolate.f32(i32 1, float {value}, i32 {n}, i32 2, "
                                f"<2 x float> {middle})")
            if kind[0] == "i":
                value = self.op(f"fptosi float {value} to {kind}")
            elif type_of(kind) == "half":
                value = self.op(f"fptrunc float {value} to half")
                if kind == "fine":
                    value = self.op(f"fmul half {value}, 0.125")
            self.vars.append((kind, value, 0 if kind[0] == "i" else 31))
        for _ in range(r.randrange(1, 3)):
            self.body(self.size // 2)
            if not is_vertex:
                self.differ()
        if not is_vertex and r.random() < 0.5:
            self.declared.add("declare void @llvm.zgpu.kill(i1)")
            self.lines.append(f"  call void @llvm.zgpu.kill(i1 {self.condition()})")
            self.body(3)

        results = []
        for kind, value, _ in self.vars:
            if kind[0] == "i":
                value = self.op(f"and {kind} {value}, 1023")
                value = self.op(f"sitofp {kind} {value} to float")
            elif type_of(kind) == "half":
                value = self.op(f"fpext half {value} to float")
            results.append(value)
        outputs = ["gl_Position", "out0", "out1"] if is_vertex else ["out0", "out1", "out2"]
        for n, name in enumerate(outputs):
            self.write_output(name, results[4 * n:4 * n + 4])

        numbers = [" | ".join(" ".join(str(r.randrange(-31, 32)) for _ in range(4)) for _ in range(8))
                   for _ in inputs]
        test = "".join(f"; input {name} f32  {row}\n" for name, row in zip(inputs, numbers))
        test += f"; uniform 0 i32  {' '.join(str(r.getrandbits(r.choice([4, 31]))) for _ in range(16))}\n"
        test += "".join(f"; result {name} f32  ?\n" for name in outputs)
        words = ["0"] * 48
        words[1], words[7] = "48", "1"
        if self.samples:
            words[8] = words[9] = "1"
            test += f"; texture 0 4x4 {' '.join(str(r.randrange(-31, 32)) for _ in range(64))}\n"
        names = inputs + outputs
        globals_ = "".join(f"@{name} = external global <4 x float>, align 16\n" for name in names)
        rest = "i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0"
        nodes = []
        for n, name in enumerate(inputs):
            place = f"i32 2, i32 4, i64 {0x30000000 + 4 * n}" if is_vertex else \
                f"i32 9, i32 4, i64 {0x40000040000000 + 4 * n}"
            nodes.append(f"<4 x float>* @{name}, {place}, i32 u0x3C0024, {rest}")
        for n, name in enumerate(outputs):
            if name == "gl_Position":
                nodes.append(f"<4 x float>* @{name}, i32 5, i32 4, i64 {0x530000008}, i32 u0x3C9824, {rest}")
            else:
                place = f"i32 3, i32 4, i64 {0x50000000 + 4 * (n - 1)}" if is_vertex else \
                    f"i32 5, i32 4, i64 {0x80000000 + 4 * n}"
                nodes.append(f"<4 x float>* @{name}, {place}, i32 u0x3C0024, {rest}")
        if not is_vertex:
            globals_ += f"{bary} = global <2 x float> undef, align 16\n"
            globals_ += "@__tessaly_PSMetaInfo = constant [12 x i32] zeroinitializer, align 16\n"
            nodes.append(f"<2 x float>* {bary}, i32 13, i32 2, i64 0, i32 u0xC0923, i32 0, i32 undef, i32 0, i32 0, "
                         "i32 0, i32 0, i32 0")
        if self.table:
            globals_ += self.write_table()
        constants = ""
        if self.samples:
            globals_ += "@image = external global i16, align 4\n"
            nodes.append("i16* @image, i32 14, i32 1, i64 u0x10080060000000, i32 u0x40003, i32 0, i32 undef, "
                         "i32 0, i32 0, i32 -1, i32 -1, i32 0")
            constants = "!zgpu.symbols.const = !{!27}"
        body, declarations = "\n".join(self.lines), "\n".join(sorted(self.declared))
        listed = "\n".join(f"!{n + 20} = !{{{node}}}" for n, node in enumerate(nodes))
        return f"""{test}
{TARGET}
@__tessaly_gShaderLang = constant <4 x i32> <i32 {0 if is_vertex else 1}, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] [{", ".join("i32 " + w for w in words)}], align 16
{globals_}
define void @main() {{
entry:
{body}
  ret void
}}

{declarations}

!zgpu.module.shader.stage = !{{!0}}
!zgpu.constant_store.limits = !{{!1}}
!zgpu.constant_store.reg.index.limits = !{{!2}}
!zgpu_no_base_pointers = !{{}}
!zgpu_uav_sizes_in_elements = !{{}}
!zgpu.symbols.input = !{{!20, !21, !22{"" if is_vertex else ", !26"}}}
!zgpu.symbols.output = !{{!23, !24, !25}}
{constants}

!0 = !{{i32 {0 if is_vertex else 4}}}
!1 = !{{i32 192}}
!2 = !{{i32 768}}
!10 = !{{!11}}
!11 = !{{i32 0, i32 0, i32 0, i32 1, i32 0, i32 1, i32 0, i32 0, i32 0}}
{listed}
"""

    def write_table(self):
        numbers = ", ".join(f"i32 {x}" for x in self.table)
        return f"@numbers = internal addrspace(2) constant [16 x i32] [{numbers}], align 4\n"

    # ------------------------------------------------------------------ the shader

    def build(self):
        if self.stage != "compute":
            return self.build_graphics()
        r = self.r
        if self.has_array:
            self.lines.append("  %array = alloca [8 x i32], align 4")
            for n in range(8):
                place = self.op(f"getelementptr inbounds [8 x i32], [8 x i32]* %array, i32 0, i32 {n}")
                self.lines.append(f"  store i32 {r.randrange(1000)}, i32* {place}, align 4")
        if self.own:
            self.open_memory()
        for kind in ["i32"] * r.choice([3, 6, 12]) + ["i16"] * r.choice([1, 3]) + \
                ["float"] * r.choice([2, 4, 8]) + ["half"] * r.choice([1, 2]) + \
                [kind for kind in self.more for _ in range(r.choice([1, 2, 4]))]:
            # The first values come from the buffer.
            index = self.op(f"add i32 %i, {r.randrange(INPUTS)}")
            index = self.op(f"and i32 {index}, {INPUTS - 1}")
            value = self.load(index)
            if kind == "i16":
                value = self.op(f"trunc i32 {value} to i16")
            elif kind == "i64":
                value = self.op(f"sext i32 {value} to i64")
                value = self.op(f"mul i64 {value}, {r.getrandbits(40) | 1}")
            elif kind in FRACTIONS:
                value = self.fraction(value, kind)
            elif kind != "i32":
                value = self.op(f"and i32 {value}, 31")
                value = self.op(f"sitofp i32 {value} to {kind}")
            self.vars.append((kind, value, self.bound(kind)))
        for _ in range(r.randrange(1, 4)):
            self.body(self.size // 2)
            if self.shared:
                self.exchange()

        count = len(self.vars)
        first = self.op(f"mul i32 %i, {count}")
        for n, (kind, value, _) in enumerate(self.vars):
            if kind == "i64":
                high = self.op(f"lshr i64 {value}, 32")
                value = self.op(f"xor i64 {value}, {high}")
                value = self.op(f"trunc i64 {value} to i32")
            elif kind == "real":
                value = self.op(f"fadd float {value}, 0.0")  # no negative zero
                value = self.op(f"bitcast float {value} to i32")
            elif kind == "fine":
                value = self.op(f"fadd half {value}, 0.0")
                value = self.op(f"bitcast half {value} to i16")
                value = self.op(f"zext i16 {value} to i32")
            elif kind == "i16":
                value = self.op(f"sext i16 {value} to i32")
            elif kind != "i32":
                value = self.op(f"fptosi {kind} {value} to i32")
            place = self.op(f"add i32 {first}, {n}")
            self.store(1, place, value)

        inputs = [r.choice([r.randrange(100), r.getrandbits(31), -r.getrandbits(31)])
                  for _ in range(INPUTS)]
        table = [r.getrandbits(r.choice([4, 31])) for _ in range(16)]
        place = "pointer" if self.kernel else "buffer"
        test = f"""\
; groups {GROUPS} 1 1
; {place} 0 i32  {" ".join(map(str, inputs))}
; {place} 1 i32  {GROUPS * self.lanes * count} * 0
; {place} 2 i32  {GROUPS * self.lanes * (8 + (OWN_WORDS if 1 in self.own else 0)) + 8} * 0
; {"pointer 3" if self.kernel else "uniform 0"} i32  {" ".join(map(str, table))}
; result 1 i32  ?
; result 2 i32  ?
{"; kernel run" if self.kernel else ""}
{TARGET}"""
        test += self.write_table() if self.table else ""
        body = "\n".join(self.lines)
        declarations = "\n".join(sorted(self.declared))
        main = f"""\
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 {self.lanes}, i32 1, i32 1)
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %first = mul i32 %group, {self.lanes}
  %i = add i32 %first, %local
  %extras = shl i32 %i, 3
{body}
  ret void
}}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.opencl.get.group.id(i32)
{declarations}
"""
        return test + (self.write_kernel(main) if self.kernel else self.write_shader(main))

    def write_kernel(self, main):
        pointers = "i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(2)*"
        named = pointers.replace("*,", "* {},").format("%in", "%out", "%notes") + " %table"
        functions = "\n".join(self.texts)
        if self.shared:
            functions = f"@lane.words = internal addrspace(3) global [{self.lanes} x i32] undef, align 4\n" + functions
        if 3 in self.own:
            words = f"[{self.lanes * OWN_WORDS} x i32]"
            functions = f"@own.words = internal addrspace(3) global {words} undef, align 16\n" + functions
        return f"""
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

{functions}
define void @run({named}) #1 {{
{main}
attributes #0 = {{ noinline nounwind }}
attributes #1 = {{ nounwind "kernel" }}

!opencl.kernels = !{{!0}}
!0 = !{{void ({pointers})* @run, !1}}
!1 = !{{!"arg_name_type", !"int*", !"int*", !"int*", !"int*"}}
"""

    def write_shader(self, main):
        words = ["0"] * 48
        words[7], words[17], words[23], words[25] = "1", "7", "1", "6"
        return f"""
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] [{", ".join("i32 " + w for w in words)}], align 16

define void @main() {{
{main}
!zgpu.module.shader.stage = !{{!0}}
!zgpu.constant_store.limits = !{{!1}}
!zgpu.constant_store.reg.index.limits = !{{!2}}
!zgpu_no_base_pointers = !{{}}
!zgpu_uav_sizes_in_elements = !{{}}
!zgpu.local.scratch.mem.used = !{{!3}}

!0 = !{{i32 5}}
!1 = !{{i32 192}}
!2 = !{{i32 512}}
!3 = !{{i32 {4 * self.lanes * (1 + OWN_WORDS) if 3 in self.own else 4 * self.lanes if self.shared else 0}}}
!10 = !{{!11}}
!11 = !{{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}}
!12 = !{{!13}}
!13 = !{{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}}
!14 = !{{!15}}
!15 = !{{i32 0, i32 2, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}}
"""


def list_options(line):
    """The options of the module that a line of a report begins with, as zgpu-exec takes them."""
    seed = line.split(".ll:")[0]
    if not seed.isdigit():
        return []
    return [f"--option {words[2]}={words[3]}" for words in map(str.split, choose_options(int(seed)).splitlines())]


# At least one of each family, and the last ones, which have other faults to work around.
FAMILIES = "p1100v1", "p240v1", "o100v1", "q100v1", "n100v1", "p310v1", "p110v1", "o3700v1", "q1500v1"
# Every other time, p1250v1 stands for the first family: it packs halves, and has more faults to work around.
CHIPS = *FAMILIES, "p1250v1", *FAMILIES[1:]


def run_batch(first, count, how, batch):
    """What zgpu-exec says about some modules."""
    if how == "--run-all":
        options = ["--all"]
    else:
        number = first // batch
        options = ["--chip", CHIPS[number % len(CHIPS)], f"-O{number % 4}"]
    with tempfile.TemporaryDirectory() as folder:
        write(folder, first, count)
        files = [f"{seed}.ll" for seed in range(first, first + count)]
        done = subprocess.run([seeds.find_tool(), "--seconds", "600", "--verify", *options, *files], cwd=folder,
                              capture_output=True, text=True)
    text = done.stderr
    if done.returncode not in (0, 1):
        text += f"ended with {done.returncode} in modules {first} to {first + count - 1}\n"
    return "".join(f"{' '.join(options + list_options(line))} {line}\n" for line in text.splitlines())


def run(how, first, count, processes=2):
    bad = set()
    batch = max(1, min(25, count // 16))
    with concurrent.futures.ThreadPoolExecutor(processes) as pool:
        starts = range(first, first + count, batch)
        texts = pool.map(lambda n: run_batch(n, min(batch, first + count - n), how, batch), starts)
        for text in texts:
            print(text, end="", flush=True)
            bad |= {word for word in text.split() if word.endswith(".ll:")} or ({text} if text else set())
    print(f"{count} modules, {len(bad)} of them wrong")
    return bool(bad)


def write(folder, first, count):
    for seed in range(first, first + count):
        with open(f"{folder}/{seed}.ll", "w") as file:
            file.write(choose_options(seed) + widen(seed, add_markers(seed, Module(seed).build())))


if __name__ == "__main__":
    if sys.argv[1].startswith("--run"):
        sys.exit(run(sys.argv[1], *map(int, sys.argv[2:])))
    write(sys.argv[1], int(sys.argv[2]), int(sys.argv[3]))
