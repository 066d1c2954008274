#!/usr/bin/env python3
"""Damages modules by chance and gives them to the compiler. It may refuse each of them with a message,
or compile it, but it must not crash, hang or take more than 2 GB.

  damaged_modules.py FOLDER FIRST COUNT              writes damaged modules, text and bitcode
  damaged_modules.py --run FIRST COUNT [PROCESSES]   compiles them, for all kinds of chips at all levels;
                                                     keeps the bad ones in damaged/ and says why

The modules are those of examples/, modules/ and random_modules.py, and what the compiler makes of the shaders in
programs/.
"""

import functools
import glob
import os
import random
import re
import subprocess
import sys
import tempfile

import random_modules
import seeds

HERE = os.path.dirname(os.path.realpath(__file__))
ROOT = os.path.join(HERE, "../..")
SECONDS, GIGABYTES = 10, 2

NUMBERS = [0, 1, 2, 3, 4, 7, 8, 15, 16, 31, 32, 33, 63, 64, 100, 127, 128, 191, 192, 255, 256, 1023, 4096, 65535, 65536,
           1 << 24, (1 << 31) - 1, 1 << 31, (1 << 32) - 1, -1, -2, -3, -128, -(1 << 31)]
TYPES = ["i1", "i7", "i8", "i16", "i32", "i64", "i128", "half", "float", "double", "<2 x i32>", "<3 x float>",
         "<4 x half>", "<16 x i8>", "i8*", "i32 addrspace(1)*", "i32 addrspace(3)*", "[4 x i32]", "{i32, float}"]
VALUE = r"(?:%[\w.]+|@[\w.]+|-?\d+\.\d+(?:e[+-]?\d+)?|0x[0-9A-F]+|-?\d+|undef|zeroinitializer|null|true|false)"
TYPE = r"(?:<\d+ x \w+>|i\d+|half|float|double|\[[^@=]*?\]+|%[\w.]+|%\"[^\"]*\")"
OPERAND = re.compile(rf"((?:<\d+ x \w+>|i\d+|half|float|double)(?: addrspace\(\d+\))?\**) ({VALUE})")
CALL = re.compile(r"call ([^@]+?) @([\w.]+)\(")
WORDS = {
    "binary": "add sub mul udiv sdiv urem srem and or xor shl lshr ashr".split(),
    "float": "fadd fsub fmul fdiv frem".split(),
    "cast": "trunc zext sext fptrunc fpext fptoui fptosi uitofp sitofp bitcast ptrtoint inttoptr addrspacecast".split(),
    "test": "eq ne slt sle sgt sge ult ule ugt uge oeq ogt oge olt ole one ord ueq ugt uge une uno".split(),
}
ATTRIBUTES = ["noinline", "alwaysinline", "optnone noinline", "naked", "noreturn", "readnone", "cold", "convergent",
              "returns_twice", "strictfp", "sspreq", '"kernel"', '"kernel"="0"', "uwtable", '"thunk"']
# Whole instructions that shaders don't have.
STRANGERS = """\
%x = alloca i32, i32 %n
%x = alloca [100000000 x i64]
%x = load volatile i32, i32* null
store i32 1, i32* undef
%x = load double, double* null
%x = load i128, i128 addrspace(1)* null, align 1
%x = load atomic i32, i32 addrspace(1)* null seq_cst, align 4
%x = atomicrmw fadd float addrspace(1)* null, float 1.0 seq_cst
%x = atomicrmw nand i64 addrspace(3)* null, i64 1 seq_cst
%x = cmpxchg weak i8 addrspace(1)* null, i8 1, i8 2 acquire monotonic
%x = va_arg i8** null, i32
%x = freeze <3 x i5> undef
%x = insertvalue {i32, [2 x float]} undef, float 1.0, 1, 7
%x = extractvalue {i32, [2 x float]} undef, 1, 1
%x = extractelement <4 x i32> undef, i64 9999999999
%x = extractelement <4 x i32> <i32 1, i32 2, i32 3, i32 4>, i32 %n
%x = insertelement <64 x half> undef, half 1.0, i32 %n
%x = shufflevector <4 x i32> undef, <4 x i32> undef, <64 x i32> zeroinitializer
%x = select <4 x i1> undef, <4 x float> undef, <4 x float> zeroinitializer
%x = getelementptr i32, <4 x i32*> undef, i64 1
%x = getelementptr [4 x i32], [4 x i32] addrspace(3)* null, i32 %n, i32 %n
%x = inttoptr i64 4 to void()*
%x = ptrtoint i32* inttoptr (i32 7 to i32*) to i128
%x = udiv i32 %n, 0
%x = sdiv i128 170141183460469231731687303715884105727, 3
%x = fdiv fp128 0xL00000000000000003FFF000000000000, 0xL00000000000000003FFF000000000000
%x = fadd x86_fp80 0xK3FFF8000000000000000, 0xK3FFF8000000000000000
%x = fadd bfloat 1.0, 1.0
%x = frem double 1.0, 3.0
%x = shl i32 %n, 99
%x = shl i1 true, true
%x = lshr i24 %n24, 23
%x = call i32 asm "nonsense $0, $1", "=r,r"(i32 %n)
call void asm sideeffect "", ""()
call void undef()
call void inttoptr (i32 64 to void()*)()
%x = bitcast <vscale x 4 x i32> undef to <vscale x 4 x float>
fence seq_cst
fence syncscope("nonsense") acquire
unreachable
ret void
br label %entry
resume i32 0
indirectbr i8* null, []
switch i64 0, label %entry [i64 1, label %entry]
call void @llvm.trap()
%x = call i8* @llvm.returnaddress(i32 0)
%x = call i8* @llvm.stacksave()
call void @llvm.memcpy.p0i8.p0i8.i32(i8* null, i8* null, i32 100000, i1 false)
call void @llvm.memset.p3i8.i32(i8 addrspace(3)* null, i8 1, i32 %n, i1 false)
%x = call i32 @llvm.sadd.sat.i32(i32 %n, i32 1)
%x = call float @llvm.powi.f32.i32(float 2.0, i32 %n)
%x = call <4 x i32> @llvm.masked.load.v4i32.p0v4i32(<4 x i32>* null, i32 4, <4 x i1> undef, <4 x i32> undef)
%x = call i32 @llvm.vector.reduce.add.v4i32(<4 x i32> undef)
%x = call i32 @llvm.expect.i32(i32 %n, i32 1)
%x = call i64 @llvm.readcyclecounter()
call void @llvm.assume(i1 false)
%x = call i32 @main2(i32 %n)
call void @main()
""".splitlines()


def read_catalogue():
    """Name, results and parameters, kinds of the open types of each intrinsic of the GPU."""
    with open(f"{ROOT}/lib/Foundation/Intrinsics.def") as file:
        rows = re.findall(r'^GPU_INTRINSIC\(\w+, "([^"]+)", "([^("]+)\(([^"]*)\)", "(\w*)"', file.read(), re.M)
    # Hundreds differ only in the number of their operands.
    return [row for row in rows if not re.search(r"(combine|map)(1\d|[235]\d?|[4-9]|4\d|6[0-3])$", row[0])]


def list_sources():
    """Modules, and shaders: what the compiler makes of these has far more records than a module that somebody wrote by hand."""
    shaders = [name for name in glob.glob(f"{HERE}/programs/*.*") if not name.endswith((".test", ".spvasm", ".bin"))]
    return sorted(glob.glob(f"{ROOT}/examples/*.ll") + glob.glob(f"{HERE}/modules/*.ll")) + sorted(shaders)


@functools.lru_cache(None)
def read_source(name):
    """The module, or what a shader is behind the front end and behind the linker."""
    if name.endswith(".ll"):
        with open(name) as file:
            return [file.read()]
    texts = []
    with tempfile.TemporaryDirectory() as folder:
        subprocess.run([seeds.find_tool("zcc"), name, "--steps", folder], stdin=subprocess.DEVNULL, capture_output=True)
        for step in sorted(glob.glob(f"{folder}/*-optimised.ll") + glob.glob(f"{folder}/*-linked.ll")):
            with open(step) as file:
                texts.append(file.read())
    return texts


def short_name(kind):
    """A type as the names of intrinsics write it."""
    if kind.endswith("*"):
        space = re.search(r"addrspace\((\d+)\)", kind)
        return f"p{space[1] if space else 0}" + short_name(re.sub(r"( addrspace\(\d+\))?\*$", "", kind))
    vector = re.match(r"<(\d+) x (\w+)>", kind)
    return f"v{vector[1]}{short_name(vector[2])}" if vector else \
        {"half": "f16", "float": "f32", "double": "f64"}.get(kind, kind)


class Damage:
    """Changes the lines of a module, one at a time."""

    def __init__(self, text, r, catalogue):
        self.r = r
        self.catalogue = catalogue
        self.lines = [line for line in text.splitlines() if not line.startswith(";")]
        self.count = 0

    def any_line(self, test):
        numbers = [n for n, line in enumerate(self.lines) if re.search(test, line)]
        return self.r.choice(numbers) if numbers else None

    def replace(self, test, change):
        """Changes one place that fits the expression."""
        n = self.any_line(test)
        if n is not None:
            place = self.r.choice(list(re.finditer(test, self.lines[n])))
            self.lines[n] = self.lines[n][:place.start()] + change(place) + self.lines[n][place.end():]

    def body(self):
        """The lines of one function."""
        starts = [n for n, line in enumerate(self.lines) if line.startswith("define")]
        start = self.r.choice(starts) if starts else 0
        end = next((n for n in range(start, len(self.lines)) if self.lines[n] == "}"), len(self.lines) - 1)
        return start + 1, end

    def value(self, kind, before):
        """A value of a type that stands above a line, or a constant."""
        start = max([n for n in range(before) if self.lines[n].startswith("define")], default=0)
        found = [m[2] for line in self.lines[start:before] for m in OPERAND.finditer(line) if m[1] == kind]
        if found and self.r.random() < 0.7:
            return self.r.choice(found)
        if re.fullmatch(r"i\d+", kind) and self.r.random() < 0.8:
            return str(self.r.choice(NUMBERS) if kind != "i1" else self.r.randrange(2))
        if kind in ("float", "half", "double"):
            return self.r.choice(["0.0", "-1.0", "0x7FF0000000000000", "0x7FF8000000000000", "undef"])
        return self.r.choice(["undef", "zeroinitializer" if kind[0] in "<[{" else "undef"])

    # ------------------------------------------------------------------ kinds of damage

    def operand(self):
        n = self.any_line(OPERAND)
        if n is None:
            return
        place = self.r.choice(list(OPERAND.finditer(self.lines[n])))
        self.lines[n] = self.lines[n][:place.start(2)] + self.value(place[1], n) + self.lines[n][place.end(2):]

    def number(self):
        self.replace(r"(?<=[ix]\d\d )-?\d+|(?<=\[)\d+(?= x)", lambda _: str(self.r.choice(NUMBERS)))

    def argument(self):
        """Changes a constant in a call of an intrinsic."""
        n = self.any_line(r"call .*@llvm\.(zgpu|opencl|tessaly).*i\d+ -?\d+")
        if n is not None:
            place = self.r.choice(list(re.finditer(r"(?<=i32 )-?\d+|(?<=i16 )-?\d+", self.lines[n])) or [None])
            if place:
                self.lines[n] = self.lines[n][:place.start()] + str(self.r.choice(NUMBERS)) + self.lines[n][place.end():]

    def word(self):
        group = self.r.choice(list(WORDS.values()))
        self.replace(rf"\b({'|'.join(group)})\b", lambda _: self.r.choice(group))

    def type(self):
        kinds = r"<\d+ x \w+>|\bi\d+\b|\bhalf\b|\bfloat\b"
        if self.r.random() < 0.5:
            self.replace(kinds, lambda _: self.r.choice(TYPES))
            return
        # Everywhere, so that the module can stay valid.
        old, new = self.r.choice(["i16", "i32", "half", "float"]), self.r.choice(TYPES)
        first, last = (0, len(self.lines)) if self.r.random() < 0.5 else self.body()
        for n in range(first, last):
            self.lines[n] = re.sub(rf"\b{old}\b", new, self.lines[n])

    def drop(self):
        del self.lines[self.r.randrange(len(self.lines))]

    def swap(self):
        first, last = self.body()
        if last - first > 2:
            a, b = self.r.randrange(first, last), self.r.randrange(first, last)
            self.lines[a], self.lines[b] = self.lines[b], self.lines[a]

    def label(self):
        labels = [m[1] for line in self.lines for m in [re.match(r"([\w.]+):", line)] if m]
        if labels:
            self.replace(r"(?<=label %)[\w.]+", lambda _: self.r.choice(labels))

    def attribute(self):
        self.replace(r"(?<=\)) (?=(#\d+ )?\{$)", lambda _: f" {self.r.choice(ATTRIBUTES)} ")

    def node(self):
        """Changes an operand of a metadata node."""
        n = self.any_line(r"^!\d+ = ")
        if n is None:
            return
        head, _, rest = self.lines[n].partition("{")
        parts = rest.rstrip("}").split(", ")
        place = self.r.randrange(len(parts))
        what = self.r.randrange(6)
        nodes = re.findall(r"^!\d+(?= = )", "\n".join(self.lines), re.M)
        if what == 0:
            del parts[place]
        elif what == 1:
            parts.insert(place, parts[place])
        else:
            parts[place] = self.r.choice(["null", '!"text"', '!""', self.r.choice(nodes), "float 1.0", "i64 -1", "i1 true",
                                          f"i32 {self.r.choice(NUMBERS)}", f"i32 {self.r.choice(NUMBERS)}", "i32 undef",
                                          "i128 99999999999999999999999", "void ()* @main"])
        self.lines[n] = head + "{" + ", ".join(parts) + "}"

    def list(self):
        """Changes a named list, or adds one that the compiler knows."""
        nodes = re.findall(r"^!\d+(?= = )", "\n".join(self.lines), re.M)
        some = ", ".join(self.r.choice(nodes) for _ in range(self.r.randrange(3))) if nodes else ""
        if self.r.random() < 0.5:
            self.replace(r"(?<=^!)[a-z][\w.]+ = !\{.*", lambda m: m[0].split(" ")[0] + " = !{" + some + "}")
        else:
            self.lines.append(f"!{self.r.choice(known_lists())} = !{{{some}}}")

    def mark(self):
        """Puts metadata on an instruction."""
        nodes = re.findall(r"^!\d+(?= = )", "\n".join(self.lines), re.M)
        n = self.any_line(r"^  .* = ")
        if nodes and n is not None:
            self.lines[n] += f", !{self.r.choice(known_marks())} {self.r.choice(nodes)}"

    def record(self):
        """A new node with operands that a list or mark of this name has, but any values."""
        kind, name, letters = self.r.choice(known_records())
        variables = [f"{m[2]}{m[1] or ''}* {m[0]}" for m in self.variables()]
        nodes = re.findall(r"^!\d+(?= = )", "\n".join(self.lines), re.M)

        def operand(letter):
            if letter in "Gg" and variables:
                return "null" if letter == "G" and self.r.random() < 0.2 else self.r.choice(variables)
            if letter in "Ff":
                return "void ()* @main"
            if letter == "m" and nodes:
                return self.r.choice(nodes)
            if letter == "d":
                numbers = [f"i32 {self.r.choice(NUMBERS)}" for _ in range(self.r.choice([1, 2, 3, 4, 5, 8, 13]))]
                return f"<{len(numbers)} x i32> <{', '.join(numbers)}>"
            return "float 2.0" if letter == "r" else f"i32 {self.r.choice(NUMBERS)}"

        added = []
        for _ in range(self.r.choice([1, 1, 2, 3])):
            own = letters.strip("*") * (self.r.randrange(4) if letters[:1] == "*" else 1) or \
                "".join(self.r.choice("nnnngdm") for _ in range(self.r.randrange(5)))
            self.count += 1
            added.append(f"!{100000 + self.count}")
            self.lines.append(f"{added[-1]} = !{{{', '.join(map(operand, own + 'n' * self.r.choice([0, 0, 1, 8])))}}}")
        if kind == "MODULE_LIST":
            self.lines = [line for line in self.lines if not line.startswith(f"!{name} = ")]
            self.lines.append(f"!{name} = !{{{', '.join(added)}}}")
        elif kind == "MODULE_FLAG":
            self.lines[-1] = f'{added[-1]} = !{{i32 1, !"{name}", i32 {self.r.choice(NUMBERS)}}}'
            self.replace(r"(?<=^!llvm\.module\.flags = !\{)", lambda _: f"{added[-1]}, ")
        else:
            n = self.any_line(r"^  (.* = )?(call|load|store|br|phi|add) ")
            if n is not None:
                self.lines[n] += f", !{name} {added[0]}"

    def variable(self):
        what = self.r.choice(["external", "internal", "weak", "thread_local", "unnamed_addr", "private", "appending"])
        self.replace(r"(?<=^)@[\w.]+ = ", lambda m: f"{m[0]}{what} ")

    def intrinsic(self):
        """Calls any intrinsic of the GPU."""
        name, results, parameters, kinds = self.r.choice(self.catalogue)
        choices = {"i": ["i32", "i32", "i16", "i64", "i8", "<2 x i32>", "<4 x i32>"],
                   "f": ["float", "float", "half", "<2 x float>", "<4 x float>"],
                   "v": ["<4 x float>", "<4 x i32>", "<1 x float>", "<2 x half>", "<3 x i16>"],
                   "p": ["i32*", "i32 addrspace(1)*", "float addrspace(3)*", "<4 x float>*", "i8 addrspace(2)*"]}
        choices["F"], choices["V"] = choices["f"] + choices["i"], choices["v"] + choices["f"][:3]
        choices["P"] = choices["p"] + choices["i"]
        opened = [self.r.choice(choices[kind]) for kind in kinds]

        def fill(text):
            return re.sub(r"T(\d+)", lambda m: opened[int(m[1])], text)

        types = [t for t in fill(parameters).split(",") if t and t != "..."]
        if "metadata" in types or "..." in parameters:
            return
        full = name + "".join(f".{short_name(t)}" for t in opened)
        first, last = self.body()
        n = self.r.randrange(first, max(last, first + 1))
        arguments = ", ".join(f"{t} {self.value(t, n)}" for t in types)
        self.count += 1
        result = "" if results == "void" else f"%damage{self.count} = "
        self.lines.insert(n, f"  {result}call {fill(results)} @{full}({arguments})")
        if result and self.r.random() < 0.7:
            # Somebody must want the value, or it is deleted.
            kind = fill(results)
            self.replace_near(n, kind, f"%damage{self.count}")
        if not any(f"@{full}(" in line and line.startswith("declare") for line in self.lines):
            self.lines.append(f"declare {fill(results)} @{full}({', '.join(types)})")

    def replace_near(self, n, kind, value):
        """Lets an instruction below line n read a value."""
        for m in range(n + 1, min(n + 60, len(self.lines))):
            for place in OPERAND.finditer(self.lines[m]):
                if place[1] == kind:
                    self.lines[m] = self.lines[m][:place.start(2)] + value + self.lines[m][place.end(2):]
                    return
            if self.lines[m] == "}":
                break
        pointer = f"{kind} addrspace(1)*"
        self.lines.insert(n + 1, f"  store volatile {kind} {value}, {pointer} null")

    def stranger(self):
        line = self.r.choice(STRANGERS)
        self.count += 1
        first, last = self.body()
        n = self.r.randrange(first, max(last, first + 1))
        line = line.replace("%x", f"%damage{self.count}").replace("i24 %n24", "i24 77").replace(
            "i32 %n", f"i32 {self.value('i32', n)}")
        self.lines.insert(n, "  " + line)
        called = re.search(r"call (\S+|<[^>]+>) @(llvm[\w.]+)\((.*)\)$", line)
        if called and not any(f"@{called[2]}(" in text and text.startswith("declare") for text in self.lines):
            types = ", ".join(re.sub(r" \S+$", "", part) for part in re.split(r", (?=[i<f])", called[3]) if part)
            self.lines.append(f"declare {called[1]} @{called[2]}({types})")

    def call(self):
        """Changes operands of a call that the module has: others of the same type, and no value at all."""
        n = self.any_line(r"call .*@llvm\.(zgpu|opencl|tessaly)")
        if n is None:
            return
        start = self.lines[n].index("@llvm.")
        for _ in range(self.r.choice([1, 1, 2, 3])):
            places = [place for place in OPERAND.finditer(self.lines[n]) if place.start() >= start]
            if places:
                place = self.r.choice(places)
                value = self.pointer(place[1]) if place[1].endswith("*") else self.value(place[1], n)
                self.lines[n] = self.lines[n][:place.start(2)] + value + self.lines[n][place.end(2):]

    def variables(self):
        """Names, address spaces and types."""
        return [(m[1], f" {m[2]}" if m[2] else "", m[3]) for m in re.finditer(
            rf"^(@\S+) = .*?(?:(addrspace\(\d+\)) )?(?:global|constant) ({TYPE})", "\n".join(self.lines), re.M)]

    def pointer(self, kind):
        """Another variable, as a pointer of this type."""
        found = self.variables()
        if not found or self.r.random() < 0.2:
            return self.r.choice(["null", "undef", f"inttoptr (i32 {self.r.choice(NUMBERS)} to {kind})"])
        name, space, pointee = self.r.choice(found)
        own = f"{pointee}{space}*"
        same_space = space == (re.search(r" addrspace\(\d+\)(?=\*$)", kind) or [""])[0]
        return name if own == kind else f"{'bitcast' if same_space else 'addrspacecast'} ({own} {name} to {kind})"

    def row(self):
        """Damages a record of a variable: numbers, order, or which variable it is of."""
        rows = [n for n, line in enumerate(self.lines) if re.match(r"!\d+ = !\{.*[@<]", line)]
        if not rows:
            return
        n, what = self.r.choice(rows), self.r.randrange(8)
        if what <= 3:
            numbers = list(re.finditer(r"(?<=i32 |i64 )-?\d+|(?<=i32 )undef", self.lines[n]))
            for place in sorted(self.r.sample(numbers, min(len(numbers), self.r.choice([1, 1, 2, 8]))),
                                key=lambda place: -place.start()):
                number = str(self.r.choice(NUMBERS + [5, 6, 9, 10, 11, 12, 13, 17, 20, 28, 36]))
                self.lines[n] = self.lines[n][:place.start()] + number + self.lines[n][place.end():]
        elif what == 4:  # one that another node has
            other = self.r.choice(rows)
            self.lines[n] = self.lines[n].split(" = ")[0] + " = " + self.lines[other].split(" = ")[1]
        elif what == 5:  # in another order
            head, _, rest = self.lines[n].partition("{")
            parts = re.split(r", (?=[^,]*(?:@|<\d+ x i32> <|i32|i64|!))(?![^<]*>)", rest[:-1])
            self.r.shuffle(parts)
            self.lines[n] = head + "{" + ", ".join(parts) + "}"
        elif what == 6:  # without a record, as no list has the node
            name = self.lines[n].split(" ")[0]
            for m, line in enumerate(self.lines):
                if re.match(r"![a-z]", line):
                    nodes = [node for node in line[line.index("{") + 1:-1].split(", ") if node and node != name]
                    self.lines[m] = line[:line.index("{") + 1] + ", ".join(nodes) + "}"
        else:  # without a variable
            self.lines[n] = re.sub(rf"{TYPE}(?: addrspace\(\d+\))?\* @[^,}}]+", "null", self.lines[n], 1)

    def newcomer(self):
        """The code uses a variable of the same type that no record knows."""
        found = [line for line in self.lines if re.match(r"@\S+ = .*(global|constant).*[^\[]$", line)]
        if not found:
            return
        line = self.r.choice(found)
        name, place = line.split(" ")[0], self.lines.index(line)
        self.count += 1
        first, last = self.body()
        for n in range(first, last):
            if self.r.random() < 0.7:
                self.lines[n] = re.sub(re.escape(name) + r"(?![\w.$\"])", f"@newcomer{self.count}", self.lines[n])
        self.lines.insert(place, line.replace(name, f"@newcomer{self.count}", 1))

    KINDS = [record] * 6 + [call] * 6 + [row] * 5 + [intrinsic] * 5 + [operand] * 4 + [argument, node] * 3 + [
        newcomer, newcomer, stranger, stranger, word, word, list, list, number, type, drop, swap, label, attribute, mark, variable]

    def run(self):
        for _ in range(self.r.choice([1, 1, 1, 2, 3, 5])):
            self.r.choice(self.KINDS)(self)
        return "\n".join(self.lines) + "\n"


def names_in_sources(expression):
    found = set()
    for folder, _, files in os.walk(f"{ROOT}/lib"):
        for name in files:
            if name.endswith((".cpp", ".h", ".def")):
                with open(os.path.join(folder, name)) as file:
                    found |= set(re.findall(expression, file.read()))
    return sorted(found)


def once(function):
    """Calls a function without arguments only the first time."""
    results = []
    return lambda: results[0] if results else results.append(function()) or results[0]


# What the compiler asks modules for.
known_lists = once(lambda: [n for n in names_in_sources(r'"([a-z][\w]*[._][\w.]+)"') if not n.startswith("llvm.")])
known_marks = once(lambda: names_in_sources(r'getMetadata\("([\w.]+)"') + ["range", "tbaa", "prof", "unpredictable"])


@once
def known_records():
    """Kind, name and operands of what modules tell; ModuleNames.def says what the letters mean."""
    with open(f"{ROOT}/lib/Foundation/ModuleNames.def") as file:
        return re.findall(r'^(MODULE_LIST|MODULE_FLAG|INSTRUCTION_MARK)\(\w+,\s*"([^"]+)"(?:,\s*"([^"]*)")?', file.read(), re.M)


def damage_bitcode(text, r):
    """Bitcode with wrong bits, missing parts or exchanged ones; None when the text has no valid module."""
    done = subprocess.run(["llvm-as-14", "-o", "-"], input=text.encode(), capture_output=True)
    data = bytearray(done.stdout)
    if not data:
        return None
    for _ in range(r.choice([1, 1, 2, 4, 16])):
        place, size = r.randrange(len(data)), r.choice([1, 4, 4, 16, 64, 256])
        other = r.randrange(len(data))
        what = r.randrange(6)
        if what <= 1:
            data[place] ^= 1 << r.randrange(8)
        elif what == 2:
            place &= ~3
            data[place:place + 4] = (r.choice(NUMBERS) & 0xFFFFFFFF).to_bytes(4, "little")
        elif what == 3:
            data[place:place + size] = data[other:other + size]
        elif what == 4 and r.random() < 0.3:
            del data[place:]
            data += bytes(-len(data) % 4)
        else:
            data[place] = r.randrange(256)
        if not data:
            break
    return bytes(data)


def write(folder, first, count):
    """Returns the files' names."""
    catalogue, sources, names = read_catalogue(), list_sources(), []
    for seed in range(first, first + count):
        r = random.Random(seed)
        texts = read_source(r.choice(sources)) if r.random() < 0.7 else []
        text = r.choice(texts) if texts else random_modules.Module(seed).build()
        data = damage_bitcode(text, r) if seed % 4 == 0 else None
        names.append(f"{folder}/{seed}.{'bc' if data else 'll'}")
        with open(names[-1], "wb") as file:
            file.write(data or Damage(text, r, catalogue).run().encode())
    return names


BATCH = 20  # how many modules have the same options


def run_batch(batch):
    number = batch[0] // BATCH
    chips = random_modules.CHIPS
    options = ["--chip", chips[number % len(chips)], f"-O{number // len(chips) % 4}"]
    for _, _, name, value in map(str.split, random_modules.choose_options(number).splitlines()):
        options += ["--option", f"{name}={value}"]
    with tempfile.TemporaryDirectory() as folder:
        return seeds.compile_damaged(write(folder, batch[0], len(batch)), options, SECONDS, GIGABYTES)


def run(first, count, processes=2):
    return bool(seeds.run_batches(run_batch, first, first + count - 1, BATCH, processes, "modules"))


if __name__ == "__main__":
    if sys.argv[1] == "--run":
        sys.exit(run(*map(int, sys.argv[2:])))
    write(sys.argv[1], int(sys.argv[2]), int(sys.argv[3]))
