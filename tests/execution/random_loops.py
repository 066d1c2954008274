#!/usr/bin/env python3
"""The shaders of random_modules.py, full of loops: with counters of all widths that go up, down and around, by numbers
that only run time knows; with several ways back and out; and with sums, products and addresses of the counters, inside
and behind.

  random_loops.py FOLDER FIRST COUNT              writes FOLDER/FIRST.ll and so on
  random_loops.py --run FIRST COUNT [PROCESSES]   runs them, as random_modules.py does

  ctest random_loops: --run 1 16
"""

import sys

import random_modules
from random_modules import Module

MOST_ROUNDS = 8
KINDS = ["i8", "i16", "i32", "i32", "i32", "i64"]


class Loops(Module):
    def __init__(self, seed):
        super().__init__(seed)
        self.counters = []  # of the loops around the present place: kind, name
        self.places = []  # numbers from 0 to MOST_ROUNDS - 1
        self.pointers = []  # to one of the inputs
        self.outer = []  # what the variables had in front of the loop

    def define(self):
        before = self.counters, self.places, self.pointers, self.outer
        self.counters, self.places, self.pointers, self.outer = [], [], [], []
        super().define()
        self.counters, self.places, self.pointers, self.outer = before

    def body(self, count):
        before = list(self.counters)
        super().body(count)
        self.counters = before

    def assign(self):
        if not self.counters or self.r.random() < 0.3:
            if self.depth < 3 and self.r.random() < 0.15:
                self.loop()
            else:
                super().assign()
        elif self.kernel and not self.inside and self.r.random() < 0.3:
            self.mix(self.read())
        else:
            self.mix(self.compute())

    # ------------------------------------------------------------------ what loops compute of counters

    def convert(self, kind, value, to):
        if kind == to:
            return value
        form = "trunc" if int(kind[1:]) > int(to[1:]) else self.r.choice(["sext", "zext"])
        return self.op(f"{form} {kind} {value} to {to}")

    def steady(self, kind):
        """A number that some loops around don't change."""
        if self.r.random() < 0.3:
            return self.r.choice([1, 2, 3, 4, 5, 8, 12, -1, -2, -4, 100])
        value = self.r.choice(self.outer) if self.outer else self.pick("i32")[0]
        return self.convert("i32", value, kind)

    def compute(self):
        kind, value = self.r.choice(self.counters)
        for _ in range(self.r.randrange(5)):
            form = self.r.randrange(9)
            if form < 2:
                value = self.op(f"add {kind} {value}, {self.steady(kind)}")
            elif form == 2:
                value = self.op(f"sub {kind} {self.steady(kind)}, {value}")
            elif form == 3:
                value = self.op(f"mul {kind} {value}, {self.steady(kind)}")
            elif form == 4:
                value = self.op(f"shl {kind} {value}, {self.r.randrange(1, 5)}")
            elif form == 5:
                value = self.op(f"or {kind} {self.op(f'shl {kind} {value}, 2')}, {self.r.randrange(4)}")
            elif form == 6:
                other, number = self.r.choice(self.counters)
                value = self.op(f"{self.r.choice(['add', 'sub'])} {kind} {value}, {self.convert(other, number, kind)}")
            elif form == 7:
                to = self.r.choice(KINDS)
                kind, value = to, self.convert(kind, value, to)
            else:
                self.counters.append((kind, value))
        return self.convert(kind, value, "i32")

    def read(self):
        """One of the inputs, by its number or by an address that steps."""
        if self.pointers and self.r.random() < 0.5:
            place = self.r.choice(self.pointers)
            if self.r.random() < 0.5:
                place = self.op(f"getelementptr i32, i32 addrspace(1)* {place}, i32 {self.r.randrange(3)}")
        else:
            place = self.op(f"mul i32 {self.r.choice(self.places)}, {self.r.randrange(1, 4)}")
            for _ in range(self.r.randrange(3)):
                place = self.op(f"add i32 {place}, {self.r.randrange(4)}")
            place = self.element("%in", place)
        return self.op(f"load i32, i32 addrspace(1)* {place}, align 4")

    def mix(self, value):
        n = self.r.choice([n for n, v in enumerate(self.vars) if v[0] == "i32"])
        self.vars[n] = ("i32", self.op(f"{self.r.choice(['xor', 'add', 'sub'])} i32 {self.vars[n][1]}, {value}"), 0)

    # ------------------------------------------------------------------ the loop

    def loop(self):
        if self.r.random() < 0.1:
            return super().loop()
        r = self.r
        head, end = self.new_label("loop"), self.new_label("exit")
        self.settle()
        before, around = list(self.vars), (list(self.counters), list(self.places), list(self.pointers))
        self.outer = [v[1] for v in before if v[0] == "i32"]
        rounds = r.randrange(1, MOST_ROUNDS + 1) if r.random() < 0.2 else \
            self.op(f"add i32 {self.op(f'and i32 {self.uniform()}, {MOST_ROUNDS - 1}') if not self.inside and r.random() < 0.4 else self.small('i32', MOST_ROUNDS)}, 1")

        # The first one decides how often the loop runs: up to its last number, which may be behind a wrap.
        steps = []  # kind, first, step
        for n in range(r.randrange(1, 5)):
            kind = r.choice(KINDS)
            first = self.steady(kind) if r.random() < 0.6 else 0
            step = r.choice([1, 1, 1, 2, 3, 4, 12, -1, -1, -4]) if n == 0 or r.random() < 0.6 else self.steady(kind)
            if n == 0 and r.random() < 0.3:
                step = self.op(f"or {kind} {self.steady(kind)}, 1")
            steps.append((kind, first, step))
        kind, first, step = steps[0]
        last = self.op(f"mul {kind} {self.convert('i32', rounds, kind)}, {step}")
        last = self.op(f"add {kind} {last}, {first}")
        below = self.op(f"sub i32 {rounds}, 1")
        steps += [("i32", 0, 1), ("i32", below, -1)]
        if self.kernel and not self.inside:
            for up in (True, False):
                place = r.randrange(4) if up else self.op(f"add i32 {below}, {r.randrange(4)}")
                steps.append(("i32 addrspace(1)*", self.element("%in", place), 1 if up else -1))

        start = self.label
        self.lines.append(f"  br label %{head}")
        self.start(head)
        names = [self.name() for _ in steps]
        phis = len(self.lines)
        self.lines.append("")
        self.vars = [(kind, self.name(), self.bound(kind) if kind[0] != "i" else 0) for kind, _, _ in before]
        inside = list(self.vars)
        self.counters += [(kind, name) for (kind, _, _), name in zip(steps, names) if "*" not in kind]
        known = [name for (kind, _, _), name in zip(steps, names) if "*" in kind]
        self.pointers += known
        up = len(steps) - len(known) - 2
        self.places += names[up:up + 2]
        exits, backs = [], []

        def advance():
            following = []
            for (kind, _, step), name in zip(steps, names):
                if "*" in kind:
                    following.append(self.op(f"getelementptr i32, {kind} {name}, i32 {step}"))
                elif r.random() < 0.15:
                    near = self.op(f"add {kind} {name}, {step}")
                    near = self.op(f"add {kind} {near}, 7")
                    following.append(self.op(f"add {kind} {near}, -7"))
                elif isinstance(step, int) and r.random() < 0.3:
                    following.append(self.op(f"sub {kind} {name}, {-step}"))
                else:
                    following.append(self.op(f"add {kind} {name}, {step}"))
            return following

        def leave(test, back=None):
            """Goes to the end or back to the head when the test says so."""
            go_on = self.new_label("go")
            self.lines.append(f"  br i1 {test}, label %{head if back else end}, label %{go_on}")
            backs.append((self.label, back, list(self.vars))) if back else exits.append((self.label, list(self.vars)))
            self.start(go_on)

        if r.random() < 0.2:  # steps first
            shared = advance()
            self.counters += [(kind, name) for (kind, _, _), name in zip(steps, shared) if "*" not in kind]
        else:
            shared = None
        if r.random() < 0.2:
            leave(self.condition())
        self.body(r.randrange(1, 5))
        if r.random() < 0.25:
            self.settle()
            following = shared or advance()
            more = self.op(f"icmp ne {kind} {following[0]}, {last}")
            leave(self.op(f"and i1 {more}, {self.condition()}"), following)
            self.body(r.randrange(1, 3))
        if r.random() < 0.25:
            leave(self.condition())
            self.body(r.randrange(1, 3))
        self.settle()
        following = shared or advance()
        more = self.op(f"icmp {r.choice(['ne', 'eq'])} {kind} {following[0]}, {last}")
        ways = [head, end] if " ne " in self.lines[-1] else [end, head]
        self.lines.append(f"  br i1 {more}, label %{ways[0]}, label %{ways[1]}")
        backs.append((self.label, following, list(self.vars)))
        exits.append((self.label, list(self.vars)))

        text = []
        for n, (kind, first, _) in enumerate(steps):
            pairs = [(start, first), *((block, following[n]) for block, following, _ in backs)]
            text.append(f"  {names[n]} = phi {kind} " + ", ".join(f"[ {v}, %{block} ]" for block, v in pairs))
        for n, (kind, name, _) in enumerate(inside):
            pairs = [(start, before[n][1]), *((block, after[n][1]) for block, _, after in backs)]
            text.append(f"  {name} = phi {random_modules.type_of(kind)} " +
                        ", ".join(f"[ {v}, %{block} ]" for block, v in pairs))
        self.lines[phis] = "\n".join(text)

        self.merge(end, exits)
        self.counters, self.places, self.pointers = around
        self.outer = [v[1] for v in before if v[0] == "i32"]
        # What the last round had.
        inner, self.counters = self.counters, [(k, n) for (k, _, _), n in zip(steps, names) if "*" not in k]
        for _ in range(r.randrange(3)):
            self.mix(self.compute())
        self.counters = inner


random_modules.Module = Loops

if __name__ == "__main__":
    if sys.argv[1].startswith("--run"):
        sys.exit(random_modules.run(sys.argv[1], *map(int, sys.argv[2:])))
    random_modules.write(sys.argv[1], int(sys.argv[2]), int(sys.argv[3]))
