#!/usr/bin/env python3
"""Writes SPIR-V compute shaders whose invocations exchange values in branches, in loops that they leave in different
rounds, in functions and behind returns, together with what they must compute: whoever takes the same way, takes part.
Most programs do the same work in many places: in front of loops, at the ends of their rounds and of branches, before they leave.

  random_subgroups.py FOLDER 1 200              writes the modules of these seeds with their tests
  random_subgroups.py --run 1 200 [PROCESSES]   runs them; prints those that fail

  ctest random_subgroups: --run 1 80
  ctest random_subgroups_returns: --run 10397 10397  # in a loop, another one whose first round always returns
"""
import functools
import operator
import random
import sys
import tempfile

import seeds
from random_modules import CHIPS
from random_shaders import choose_options
from spirv_writer import ModuleWriter, encode, encode_text

MASK = 0xFFFFFFFF
VALUES = 6  # variables of an invocation
SUBGROUP = 64  # invocations, on all chips that are tried
# Operations on two numbers: opcode, meaning.
SIMPLE = [(128, operator.add), (130, operator.sub), (132, operator.mul), (198, operator.xor), (199, operator.and_)]
# The same over a subgroup, with what an exclusive scan begins with.
JOINED = [(349, operator.add, 0), (354, min, MASK), (357, max, 0), (359, operator.and_, MASK), (360, operator.or_, 0),
          (361, operator.xor, 0)]
REDUCE, INCLUSIVE, EXCLUSIVE = 0, 1, 2
EQUAL, LESS = 170, 176


class Program:
    """Statements are tuples: a name, and what it needs."""
    steps = 0  # how many of them a subclass chooses
    REPEATS = [0, .9, .9]  # how many of a program's bodies end with the same work

    def __init__(self, seed):
        r = self.r = random.Random(seed)
        self.lanes = r.choice([4, 13, 16, 32, 64, 100])
        if seed % 8 == 3:
            self.lanes = 64 * r.choice([1, 2])  # no subgroup lacks an invocation
        self.notes = self.counters = 0
        self.inputs = [[r.choice([r.randrange(8), r.randrange(100), r.getrandbits(32)]) for _ in range(VALUES)]
                       for _ in range(self.lanes)]
        self.functions = []  # each may call those before it
        self.whiles = 0  # loops that count on where they were left
        self.repeats = random.Random(f'repeats of {seed}').choice(self.REPEATS)
        self.changing = 2 if self.repeats else VALUES
        self.turns = random.Random(f'turns of {seed}') if seed % 4 == 3 else None
        self.choose_common()
        for _ in range(r.choice([0, 0, 1, 2])):
            self.functions.append(self.choose_body(5, 2, False))
        self.choose_common()
        if self.repeats and seed & 2:
            self.body = self.choose_while(3, 2)
        else:
            self.body = self.choose_body(4 if self.repeats else r.choice([6, 12]), 3, False)

    def choose_common(self):
        """Mostly stores of what never changes, so that they are equal everywhere."""
        r, repeats, self.common = self.r, self.repeats, []
        self.repeats = 0
        for _ in range(r.randint(4, 6) if repeats else 0):
            if r.random() < .1:
                self.common += self.choose_body(1, 0, False)
            else:
                self.common.append(('note', self.notes, r.randrange(self.changing, VALUES)))
                self.notes += 2  # one store would write neighbours
        self.repeats = repeats

    def repeat(self):
        """The same work as elsewhere. Some may leave out how it begins."""
        r = self.r
        if not self.repeats or r.random() >= self.repeats:
            return []
        if r.random() < .5:
            return self.common
        begin = r.choice([1, 1, 2, len(self.common)])
        return [('if', self.choose_condition(), self.common[:begin], []), *self.common[begin:]]

    def choose_condition(self):
        """The low bits of a variable or of the invocation's number, compared with a number."""
        mask = self.r.choice([1, 3, 7])
        return self.r.randrange(VALUES + 2), mask, self.r.choice([EQUAL, LESS]), self.r.randrange(mask + 1)

    def choose_exchange(self):
        r, a = self.r, self.r.randrange(VALUES)
        form = r.choice(['join', 'join', 'join', 'first', 'last', 'count', 'ballot', 'elect', 'any', 'all', 'equal'])
        if form == 'join':
            return form, r.randrange(len(JOINED)), r.choice([REDUCE, REDUCE, INCLUSIVE, EXCLUSIVE]), a
        return (form, self.choose_condition()) if form in ('count', 'ballot', 'any', 'all') else (form, a)

    def choose_meeting(self):
        """Sums up who is there."""
        return [('exchange', 0, ('join', 0, REDUCE, self.r.randrange(VALUES))), ('set', 1, 0, 1, 0)]

    def choose_while(self, size, depth):
        self.whiles += 1
        number = self.whiles - 1
        return [*self.common, ('while', number, self.choose_meeting(), self.choose_body(size, depth, True))]

    def choose_body(self, size, depth, in_loop):
        r, result = self.r, []
        for _ in range(r.randint(1, size)):
            if self.steps and r.random() < self.steps:
                result.append(('step', self.choose_step()))
                continue
            form = r.random()
            if form < (0.1 if self.repeats else 0.2) and depth:
                sides = [self.choose_body(4, depth - 1, in_loop), self.choose_body(4, depth - 1, in_loop)]
                result.append(('if', self.choose_condition(), sides[0], r.choice([[], sides[1]])))
            elif form < 0.32 and depth and self.repeats and r.random() < 0.8:
                result += self.choose_while(5, depth - 1)
            elif form < 0.32 and depth:
                result += self.common
                self.counters += 1
                result.append(('loop', self.counters - 1, r.randrange(VALUES), self.choose_body(5, depth - 1, True)))
            elif form < 0.4 and in_loop:
                result.append(('if', self.choose_condition(),
                               [*self.choose_body(2, 0, False), (r.choice(['break', 'break', 'continue']),)], []))
            elif form < 0.42 and 0 < depth < 3:
                result.append(('if', self.choose_condition(), [*self.choose_body(2, 0, False), ('return',)], []))
            elif form < 0.45 and depth:
                cases = [self.choose_body(3, depth - 1, False) for _ in range(r.randint(1, 4))]
                result.append(('switch', r.randrange(VALUES), cases))
            elif form < 0.48 and self.functions:
                result.append(('call', r.randrange(len(self.functions))))
            elif form < 0.53:
                result.append(('note', self.notes, r.randrange(VALUES)))
                self.notes += 1
            elif form < 0.75:
                result.append(('exchange', r.randrange(self.changing), self.choose_exchange()))
            else:
                result.append(('set', r.randrange(self.changing), r.randrange(len(SIMPLE)), r.randrange(VALUES),
                               r.randrange(VALUES + 2)))
        if self.turns and depth and not in_loop and self.turns.random() < .3:
            result = [('turns', self.turns.randrange(VALUES), result)]
        return result + self.repeat()


class Run:
    """What a program computes. All that are active do a statement together."""
    together = SUBGROUP  # how many invocations are played at once
    work, most_work = 0, 100000  # in statements that a wave does

    def __init__(self, program):
        self.values = [[*v, lane, 5] for lane, v in enumerate(program.inputs)]
        self.results = [[0] * (program.notes + VALUES) for _ in program.inputs]
        self.left = []  # by the loops around: who has broken out, and who goes on with the next round
        self.rounds = [[v[n % VALUES] for n in range(program.whiles)] for v in program.inputs]
        self.returned = [[]]  # by the functions around
        self.functions = program.functions
        self.finished = []  # who has come to the end of the program
        for first in range(0, program.lanes, self.together):
            self.finished += self.run(program.body, list(range(first, min(first + self.together, program.lanes))))
            self.returned = [[]]
        for lane in self.finished:
            self.results[lane][program.notes:] = self.values[lane][:VALUES]

    def test(self, condition, lane):
        value, mask, comparison, number = condition
        low = self.values[lane][value] & mask
        return low == number if comparison == EQUAL else low < number

    def exchange(self, what, active):
        form, x = what[0], what[-1]
        if isinstance(x, tuple):
            votes = [self.test(x, lane) for lane in active]
            bits = sum(1 << lane % SUBGROUP for lane, vote in zip(active, votes) if vote) & MASK  # the first word
            return [{'count': sum(votes), 'ballot': bits, 'any': any(votes), 'all': all(votes)}[form]] * len(active)
        given = [self.values[lane][x] for lane in active]
        if form != 'join':
            return {'first': [given[0]] * len(active), 'last': [given[-1]] * len(active),
                    'elect': [1] + [0] * (len(active) - 1), 'equal': [len(set(given)) == 1] * len(active)}[form]
        _, join, start = JOINED[what[1]]
        scan = [functools.reduce(join, given[:n], start) & MASK for n in range(len(given) + 1)]
        return {REDUCE: [scan[-1]] * len(active), INCLUSIVE: scan[1:], EXCLUSIVE: scan[:-1]}[what[2]]

    def run(self, body, active):
        """Returns who comes to the end."""
        self.work += len(body) * bool(active)
        if self.work > self.most_work:
            raise OverflowError
        for form, *what in body:
            if not active:
                return []
            if form == 'set':
                to, how, a, b = what
                for lane in active:
                    v = self.values[lane]
                    v[to] = SIMPLE[how][1](v[a], v[b]) & MASK
            elif form == 'note':
                for lane in active:
                    self.results[lane][what[0]] = self.values[lane][what[1]]
            elif form == 'step':
                left = what[0].run(self, active)
                active = active if left is None else left
            elif form == 'exchange':
                for lane, value in zip(active, self.exchange(what[1], active)):
                    self.values[lane][what[0]] = int(value)
            elif form == 'if':
                yes = [lane for lane in active if self.test(what[0], lane)]
                no = [lane for lane in active if lane not in yes]
                active = sorted(self.run(what[1], yes) + self.run(what[2], no))
            elif form == 'loop':
                rounds = {lane: self.values[lane][what[1]] & 3 for lane in active}
                self.left.append(([], []))
                done, number = [], 0
                while active:
                    done += [lane for lane in active if rounds[lane] < number]
                    active = self.run(what[2], [lane for lane in active if rounds[lane] >= number])
                    active = sorted(active + self.left[-1][1])
                    self.left[-1][1].clear()
                    number += 1
                active = sorted(done + self.left.pop()[0])
            elif form == 'while':
                self.left.append(([], []))
                done = []
                while active:
                    active = self.run(what[1], active)
                    done += [lane for lane in active if not self.rounds[lane][what[0]] & 3]
                    active = [lane for lane in active if self.rounds[lane][what[0]] & 3]
                    for lane in active:
                        self.rounds[lane][what[0]] += 1
                    active = self.run(what[2], active)
                    active = sorted(active + self.left[-1][1])
                    self.left[-1][1].clear()
                active = sorted(done + self.left.pop()[0])
                for lane in active:
                    self.rounds[lane][what[0]] += 2
            elif form == 'turns':  # those who have the same number as the first one, until nobody is left
                waiting, active = active, []
                while waiting:
                    number = self.values[waiting[0]][what[0]]
                    turn = [lane for lane in waiting if self.values[lane][what[0]] == number]
                    waiting = [lane for lane in waiting if lane not in turn]
                    active += self.run(what[1], turn)
                active.sort()
            elif form == 'switch':
                value, cases = what  # the last case is the default
                chosen = {lane: min(self.values[lane][value] & 3, len(cases) - 1) for lane in active}
                active = sorted(lane for n, case in enumerate(cases)
                                for lane in self.run(case, [lane for lane in active if chosen[lane] == n]))
            elif form == 'call':
                self.returned.append([])
                active = self.run(self.functions[what[0]], active)
                active = sorted(active + self.returned.pop())
            else:
                if form == 'return':
                    self.returned[-1].extend(active)
                else:
                    self.left[-1][form == 'continue'].extend(active)
                return []
        return active


class Module(ModuleWriter):
    """The program in SPIR-V."""
    has_addresses = False  # of buffers
    stage, capabilities = 5, (1, 61, 62, 63, 64, 65)

    def __init__(self, program):
        super().__init__()
        self.program, self.main = program, self.new_id()
        self.bool, self.int = self.declare(20), self.declare(21, 32, 0)
        self.ballot = self.declare(23, self.int, 4)
        array = self.add_global(29, self.int)
        block = self.add_global(30, array)
        self.decorate(array, 6, 4)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        self.storage = self.declare(32, 12, block)
        self.buffers = [self.add_global(59, 12, result=self.storage) for _ in range(2)]
        for binding, buffer in enumerate(self.buffers):
            self.decorate(buffer, 34, 0)
            self.decorate(buffer, 33, binding)
        self.inputs, self.names = [], []
        self.declare_inputs()

        private = self.declare(32, 6, self.int)
        self.values, self.counters, self.rounds = ([self.add_global(59, 6, result=private) for _ in range(n)]
                                                   for n in (VALUES, program.counters, program.whiles))
        self.left = []  # labels behind the loops around, and of their next rounds
        self.functions = [self.new_id() for _ in program.functions]
        self.prepare()
        for function, body in zip(self.functions, program.functions):
            self.open(function)
            if self.write(body):
                self.body += encode(253)
            self.body += encode(56)

        self.open(self.main)
        for value, given in zip(self.values, self.load_inputs()):
            self.body += encode(62, value, given)
        for n, counter in enumerate(self.rounds):
            self.body += encode(62, counter, self.load(self.values[n % VALUES]))
        self.begin()
        if self.write(program.body):
            self.end()
            for n, value in enumerate(self.values):
                self.note(program.notes + n, self.load(value))
            self.body += encode(253)
        self.body += encode(56)

    def declare_inputs(self):
        self.lane = self.add_global(59, 1, result=self.declare(32, 1, self.int))
        self.decorate(self.lane, 11, 29)
        self.inputs.append(self.lane)

    def load_inputs(self):
        first = self.emit(132, self.int, self.load(self.lane), self.constant(VALUES))
        for n in range(VALUES):
            yield self.load(self.element(0, first, n))

    def get_modes(self):
        return encode(16, self.main, 17, self.program.lanes, 1, 1)

    def prepare(self):
        """Declares what a subclass needs."""

    def begin(self):
        """What it does before the program, and..."""

    def end(self):
        """...behind it."""

    def open(self, function):
        void = self.declare(19)
        self.body += encode(54, void, function, 0, self.declare(33, void)) + encode(248, self.new_id())

    def constant(self, n):
        return self.declare(43, n, result=self.int)

    def load(self, pointer):
        return self.emit(61, self.int, pointer)

    def element(self, buffer, first, n):
        place = self.emit(128, self.int, first, self.constant(n))
        return self.emit(65, self.declare(32, 12, self.int), self.buffers[buffer], self.constant(0), place)

    def note(self, place, value):
        first = self.emit(132, self.int, self.load(self.lane), self.constant(self.program.notes + VALUES))
        self.body += encode(62, self.element(1, first, place), value)

    def read(self, n):
        return self.load(([*self.values, self.lane])[n]) if n <= VALUES else self.constant(5)

    def test(self, condition):
        value, mask, comparison, number = condition
        low = self.emit(199, self.int, self.read(value), self.constant(mask))
        return self.emit(comparison, self.bool, low, self.constant(number))

    def exchange(self, what):
        form, x, group = what[0], what[-1], self.constant(3)
        if form == 'join':
            return self.emit(JOINED[what[1]][0], self.int, group, what[2], self.read(x))
        if form == 'first':
            return self.emit(338, self.int, group, self.read(x))
        if form == 'last':
            all_ = self.emit(339, self.ballot, group, self.declare(41, result=self.bool))
            return self.emit(345, self.int, group, self.read(x), self.emit(344, self.int, group, all_))
        if form in ('count', 'ballot'):
            votes = self.emit(339, self.ballot, group, self.test(x))
            return self.emit(342, self.int, group, REDUCE, votes) if form == 'count' else self.emit(81, self.int, votes, 0)
        operands = {'elect': lambda: [], 'equal': lambda: [self.read(x)]}.get(form, lambda: [self.test(x)])()
        vote = self.emit({'elect': 333, 'all': 334, 'any': 335, 'equal': 336}[form], self.bool, group, *operands)
        return self.emit(169, self.int, vote, self.constant(1), self.constant(0))

    def start(self, label):
        self.body += encode(248, label)

    def count_round(self, counter, step=1):
        self.body += encode(62, counter, self.emit(128, self.int, self.load(counter), self.constant(step)))

    def write_round(self, body, end, following):
        """The body of a loop, up to where all come who go on to the next round."""
        self.left.append((end, following))
        if self.write(body):
            self.body += encode(249, following)
        self.left.pop()
        self.start(following)

    def ask_late(self, condition, rounds, before):
        """The same condition from a loop, which optimisers leave to where the condition leads."""
        head, first, inside, following, end, number = (self.new_id() for _ in range(6))
        self.body += encode(249, head)
        self.start(head)
        count = self.emit(245, self.int, self.constant(0), before, number, following)
        self.body += encode(246, end, following, 0) + encode(249, first)
        self.start(first)
        self.body += encode(250, condition, inside, end)
        self.start(inside)
        is_over = self.emit(LESS, self.bool, self.emit(199, self.int, rounds, self.constant(3)), count)
        self.body += encode(250, is_over, end, following)
        self.start(following)
        self.body += encode(128, self.int, number, count, self.constant(1)) + encode(249, head)
        self.start(end)
        return self.emit(245, self.bool, self.declare(42, result=self.bool), first, self.declare(41, result=self.bool), inside)

    def write(self, body):
        """Returns whether anybody can come to the end."""
        for form, *what in body:
            if form == 'set':
                to, how, a, b = what
                self.body += encode(62, self.values[to], self.emit(SIMPLE[how][0], self.int, self.read(a), self.read(b)))
            elif form == 'note':
                self.note(what[0], self.read(what[1]))
            elif form == 'step':
                what[0].write(self)
            elif form == 'exchange':
                self.body += encode(62, self.values[what[0]], self.exchange(what[1]))
            elif form == 'if':
                labels = [self.new_id(), self.new_id()]
                end = self.new_id()
                test = self.test(what[0])
                self.body += encode(247, end, 0) + encode(250, test, *labels)
                for label, side in zip(labels, what[1:]):
                    self.start(label)
                    if self.write(side):
                        self.body += encode(249, end)
                self.start(end)
            elif form == 'loop':
                head, test, inside, following, end = (self.new_id() for _ in range(5))
                counter = self.counters[what[0]]
                rounds = self.emit(199, self.int, self.read(what[1]), self.constant(3))
                self.body += encode(62, counter, self.constant(0)) + encode(249, head)
                self.start(head)
                self.body += encode(246, end, following, 0) + encode(249, test)
                self.start(test)
                is_over = self.emit(176, self.bool, rounds, self.load(counter))
                self.body += encode(250, is_over, end, inside)
                counts_first = what[0] % 2  # then nothing is left between the rounds
                self.start(inside)
                if counts_first:
                    self.count_round(counter)
                self.write_round(what[2], end, following)
                if not counts_first:
                    self.count_round(counter)
                self.body += encode(249, head)
                self.start(end)
            elif form == 'while':
                head, first, inside, following, end = (self.new_id() for _ in range(5))
                self.body += encode(249, head)
                self.start(head)
                self.body += encode(246, end, following, 0) + encode(249, first)
                self.start(first)
                self.write(what[1])
                counter = self.rounds[what[0]]
                low = self.emit(199, self.int, self.load(counter), self.constant(3))
                self.body += encode(250, self.emit(EQUAL, self.bool, low, self.constant(0)), end, inside)
                self.start(inside)
                self.count_round(counter)
                self.write_round(what[2], end, following)
                self.body += encode(249, head)
                self.start(end)
                self.count_round(counter, 2)
            elif form == 'turns':
                head, test, inside, following, end = (self.new_id() for _ in range(5))
                self.body += encode(249, head)
                self.start(head)
                self.body += encode(246, end, following, 0) + encode(249, test)
                self.start(test)
                own = self.read(what[0])
                is_turn = self.emit(EQUAL, self.bool, own, self.emit(338, self.int, self.constant(3), own))
                if what[0] % 2:
                    is_turn = self.ask_late(is_turn, own, test)
                self.body += encode(247, others := self.new_id(), 0) + encode(250, is_turn, inside, others)
                self.start(inside)
                if self.write(what[1]):
                    self.body += encode(249, end)
                self.start(others)
                self.body += encode(249, following)
                self.start(following)
                self.body += encode(249, head)
                self.start(end)
            elif form == 'switch':
                labels, end = [self.new_id() for _ in what[1]], self.new_id()
                value = self.emit(199, self.int, self.read(what[0]), self.constant(3))
                cases = [word for n, label in enumerate(labels[:-1]) for word in (n, label)]
                self.body += encode(247, end, 0) + encode(251, value, labels[-1], *cases)
                for label, case in zip(labels, what[1]):
                    self.start(label)
                    if self.write(case):
                        self.body += encode(249, end)
                self.start(end)
            elif form == 'call':
                self.emit(57, self.declare(19), self.functions[what[0]])
            else:
                self.body += encode(253) if form == 'return' else encode(249, self.left[-1][form == 'continue'])
                return False
        return True

    def get_bytes(self):
        head = [w for c in self.capabilities for w in encode(17, c)]
        head += encode(17, 5347) + encode(14, 5348, 1) if self.has_addresses else encode(14, 0, 1)
        head += encode(15, self.stage, self.main, *encode_text('main'), *self.inputs) + self.get_modes()
        return self.pack(head, self.names, self.decorations, self.globals, self.body)


def play(program, run=Run):
    """A program that takes too long loses its second half."""
    while True:
        try:
            return run(program)
        except OverflowError:
            del program.body[len(program.body) // 2:]


def write(seed):
    program = Program(seed)
    name = f'{seed}.comp.spv'
    given, results = program.inputs, play(program).results
    line = lambda rows: ' '.join(str(x) for row in rows for x in row)
    return {name: Module(program).get_bytes(),
            f'{name}.test': f'groups 1 1 1\nbuffer 0.0 i32 {line(given)}\n'
                            f'buffer 0.1 i32 {len(results) * len(results[0])} * 0\nresult 0.1 i32 {line(results)}\n'}


BATCH = 20  # how many modules have the same options


def choose_usual_options(number):
    return ['--chip', CHIPS[number // 4 % len(CHIPS)], f'-O{number % 4}', *choose_options(number)]


def run_batch(write, always, choose, batch):
    with tempfile.TemporaryDirectory() as folder:
        names = []
        for seed in batch:
            files = write(seed)
            seeds.save(files, folder)
            names.append([next(iter(files))])
        return seeds.run_together([*choose(batch[0] // BATCH), *always], names, folder)


def main(write, *always, choose=choose_usual_options):
    """`always` are options that all modules need, `choose` gives those of a batch."""
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        run = functools.partial(run_batch, write, always, choose)
        return bool(seeds.run_batches(run, first, last, BATCH, *(processes or [2]), 'modules'))
    for number in range(int(sys.argv[2]), int(sys.argv[3]) + 1):
        seeds.save(write(number), sys.argv[1])
    return False


if __name__ == '__main__':
    sys.exit(main(write))
