#!/usr/bin/env python3
"""Writes random kernels that compute with whole vectors: chains of operations on two to four components, with
components that change their places, loops, and many vectors that live at once. Floats are whole numbers.

  random_vectors.py FOLDER FIRST COUNT              writes FOLDER/FIRST.ll and so on
  random_vectors.py --run FIRST COUNT [OPTION...]   runs them with zgpu-exec and these options, 25 for one chip at one
                                                    level; prints what is wrong

The results are left open ("?"): zgpu-exec computes them by interpreting the module.

  ctest random_vectors: --run 1 50 --switch combine-lanes=2
"""
import random
import subprocess
import sys
import tempfile

import seeds
from random_modules import CHIPS

TYPES = {"i32": ["add", "sub", "xor", "and", "or", "mul"], "float": ["fadd", "fsub", "fmul"],
         "half": ["fadd", "fsub", "fmul"]}


class Kernel:
    def __init__(self, seed):
        self.r = random.Random(seed)
        self.lines, self.count = [], 0
        self.largest = {}  # the amounts that floats can have; 7 where nothing stands
        self.size = self.r.choice([2, 3, 4, 4, 4])

    def emit(self, text):
        self.count += 1
        self.lines.append(f"  %v{self.count} = {text}")
        return f"%v{self.count}"

    def limit(self, kind, value):
        """Floats stay small, and so exact."""
        if kind == "i32":
            return value
        vector = f"<{self.size} x {kind}>"
        whole = self.emit(f"fptosi {vector} {value} to <{self.size} x i32>")
        mask = ", ".join(["i32 7"] * self.size)
        return self.emit(f"sitofp <{self.size} x i32> {self.emit(f'and <{self.size} x i32> {whole}, <{mask}>')} to {vector}")

    def compute(self, kind, values, steps):
        """Each step makes a new vector of two that are there."""
        vector = f"<{self.size} x {kind}>"
        values = list(values)
        for step in range(steps):
            a, b = self.r.choice(values), self.r.choice(values)
            sizes = [self.largest.get(source, 7) for source in (a, b)]
            if self.r.random() < 0.4:
                order = ", ".join(f"i32 {self.r.randrange(2 * self.size)}" for _ in range(self.size))
                if self.r.random() < 0.5:
                    order = ", ".join(f"i32 {i}" for i in self.r.sample(range(self.size), self.size))
                sizes[0] = max(sizes)
                a = self.emit(f"shufflevector {vector} {a}, {vector} {b}, <{self.size} x i32> <{order}>")
            operation = self.r.choice(TYPES[kind])
            value = self.emit(f"{operation} {vector} {a}, {b}")
            size = sizes[0] * sizes[1] if operation == "fmul" else sum(sizes)
            if step % 2 or kind == "half" or size > 2**20:
                value = self.limit(kind, value)
            else:
                self.largest[value] = size
            values.append(value)
            if len(values) > 3 and self.r.random() < 0.6:
                values.pop(self.r.randrange(len(values)))
        total = values[0]
        for value in values[1:]:
            total = self.limit(kind, self.emit(f"{TYPES[kind][0]} {vector} {total}, {value}"))
        return self.limit(kind, total)

    def build(self):
        n, kind = self.size, self.r.choice(list(TYPES))
        vector, words = f"<{n} x {kind}>", f"<{n} x i32>"
        pointer = f"{words} addrspace(1)*"
        inputs = []
        for i in range(self.r.randint(2, 5)):
            place = self.emit(f"getelementptr {words}, {pointer} %in, i32 {i}")
            value = self.emit(f"load {words}, {pointer} {place}, align 4")
            inputs.append(value if kind == "i32" else self.emit(f"sitofp {words} {value} to {vector}"))
        result = self.compute(kind, inputs, self.r.randint(3, 25))
        if self.r.random() < 0.5:
            before, self.lines = self.lines, []
            again = self.compute(kind, ["%carried", *inputs], self.r.randint(2, 12))
            self.lines = [*before, "  br label %loop", "loop:", f"  %carried = phi {vector} [ {result}, %entry ], [ {again}, %loop ]",
                          "  %i = phi i32 [ 0, %entry ], [ %next, %loop ]", *self.lines, "  %next = add i32 %i, 1",
                          "  %more = icmp slt i32 %next, 3", "  br i1 %more, label %loop, label %end", "end:"]
            result = again
        if kind != "i32":
            result = self.emit(f"fptosi {vector} {result} to {words}")
        self.lines.append(f"  store {words} {result}, {pointer} %out, align 4")
        numbers = " ".join(str(self.r.randrange(8)) for _ in range(32))
        body = "\n".join(self.lines)
        return f"""; groups 1 1 1
; pointer 0 i32  {numbers}
; pointer 1 i32  4 * 0
; result 1 i32  ?
; kernel run
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @run({pointer} %in, {pointer} %out) #0 {{
entry:
{body}
  ret void
}}
attributes #0 = {{ nounwind "kernel" }}
!opencl.kernels = !{{!0}}
!0 = !{{void ({pointer}, {pointer})* @run, !1}}
!1 = !{{!"arg_name_type", !"int*", !"int*"}}
"""


def write(folder, first, count):
    for seed in range(first, first + count):
        with open(f"{folder}/{seed}.ll", "w") as file:
            file.write(Kernel(seed).build())


def run(first, count, options):
    wrong = set()
    for start in range(first, first + count, 25):
        size = min(25, first + count - start)
        how = ["--verify", "--seconds", "600", "--chip", CHIPS[start // 25 % len(CHIPS)], f"-O{start // 25 % 3 + 1}", *options]
        with tempfile.TemporaryDirectory() as folder:
            write(folder, start, size)
            done = subprocess.run([seeds.find_tool(), *how, *(f"{seed}.ll" for seed in range(start, start + size))], cwd=folder,
                                  capture_output=True, text=True)
        for line in done.stderr.splitlines():
            print(*how, line)
            wrong |= {word for word in line.split() if word.endswith(".ll:")}
        if done.returncode not in (0, 1):
            print(*how, f"ended with {done.returncode} in modules {start} to {start + size - 1}")
            wrong.add(start)
    print(f"{count} modules, {len(wrong)} of them wrong")
    return bool(wrong)


if __name__ == "__main__":
    if sys.argv[1] == "--run":
        sys.exit(run(int(sys.argv[2]), int(sys.argv[3]), sys.argv[4:]))
    write(sys.argv[1], int(sys.argv[2]), int(sys.argv[3]))
