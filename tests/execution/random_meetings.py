#!/usr/bin/env python3
"""Writes shaders whose invocations meet: behind loops that they leave in different rounds, at barriers, in quads, at locks.
It plays all invocations in step by one rule (lib/Foundation/Meetings.h), and so knows what each must compute. Odd
seeds are SPIR-V with subgroup operations; even ones are GLSL, every other of these a fragment shader with derivatives. Every
eighth is a kernel, which clang compiles from C. It calls functions, and branches share what they have in common.
Another eighth finds the locks by an address, which each access reads again.

  random_meetings.py FOLDER 1 200              writes the shaders of these seeds with their tests
  random_meetings.py --run 1 200 [PROCESSES]   runs them; prints those that fail

  ctest random_meetings: --run 1 80
  ctest many_shared_releases: --run 1001000134 1001000134
"""
import itertools
import math
import random
import re
import subprocess
import sys
import tempfile

import random_subgroups
import seeds
from random_subgroups import BATCH, EQUAL, LESS, MASK, SUBGROUP, VALUES
from spirv_writer import encode

LOCKS = 4  # in each of the two places
MOST_ROUNDS = 4  # of a loop that is left by a flag
MOST_WORK = 60000  # of a program, in statements that a wave does: the executor plays five million words
STORAGE, SHARED, PUSHED, PHYSICAL = 12, 4, 9, 5349
LOCKS_AT = 0x10000  # where shaders find them that only know an address


class Program(random_subgroups.Program):
    """What not all invocations reach that must, is undefined. Such a statement isn't written."""

    def __init__(self, seed, language):
        r = random.Random(f'meetings of {seed}')
        self.language, self.steps = language, r.choice([.15, .3])
        self.has_addresses = seed % 8 == 3
        self.undefined, self.depth = set(), 0
        super().__init__(seed)
        self.lanes = min({13: 12, 100: 96}.get(self.lanes, self.lanes), 32 if language == 'frag' else 96)  # in one wave
        self.inputs = (self.inputs * 2)[:self.lanes]

    def choose_step(self):
        r = self.r
        form = r.random()
        if form < .5:
            meeting = Derivative if self.language == 'frag' else Handover
            return meeting(self, r.randrange(VALUES), r.randrange(VALUES), r.randint(1, 3))
        return Lock(self) if form < .75 or not self.depth else FlagLoop(self)

    def choose_meeting(self):
        return super().choose_meeting() if self.language == 'spirv' else [('step', self.choose_step())]

    def choose_body(self, size, depth, in_loop):
        around, self.depth = self.depth, depth
        body = super().choose_body(size, depth, in_loop)
        self.depth = around
        if self.language == 'spirv':
            return body
        return [('step', self.choose_step()) if what[0] == 'exchange' else what for what in body]


class Run(random_subgroups.Run):
    together = 1 << 30  # barriers are for the whole work-group
    most_work = math.inf

    def __init__(self, program):
        self.program, self.sums = program, [0] * LOCKS * 8
        super().__init__(program)

    def exchange(self, what, active):
        given = []
        for first in range(0, self.program.lanes, SUBGROUP):
            if group := [lane for lane in active if first <= lane < first + SUBGROUP]:
                given += super().exchange(what, group)
        return given


class Meeting:
    """Of the whole work-group or of a quad."""

    def __init__(self, program, to, value, step):
        self.program, self.to, self.value, self.step = program, to, value, step

    def run(self, state, active):
        if self in self.program.undefined:
            return
        if not self.is_complete(active):
            self.program.undefined.add(self)
            return
        given = {lane: state.values[lane][self.value] for lane in active}
        for lane in active:
            state.values[lane][self.to] = self.compute(lane, given) & MASK


class Handover(Meeting):
    """Each invocation gets the value of one that stands some places further."""

    def is_complete(self, active):
        return len(active) == self.program.lanes

    def compute(self, lane, given):
        return given[(lane + self.step) % self.program.lanes]

    def get_text(self):
        if self in self.program.undefined:
            return ''
        return (f'barrier(); handed[lane] = v{self.value}; barrier(); '
                f'v{self.to} = handed[(lane + {self.step}u) % {self.program.lanes}u];')

    def write(self, module):
        if self in self.program.undefined:
            return
        place = module.emit(128, module.int, module.load(module.lane), module.constant(self.step))
        place = module.emit(137, module.int, place, module.constant(self.program.lanes))
        module.wait()
        module.body += encode(62, module.get_place(module.handed, module.load(module.lane)), module.read(self.value))
        module.wait()
        module.body += encode(62, module.values[self.to], module.load(module.get_place(module.handed, place)))


class Derivative(Meeting):
    def is_complete(self, active):
        return all(other in active for lane in active for other in range(lane & ~3, (lane & ~3) + 4))

    def compute(self, lane, given):
        bit = 1 + self.step % 2
        return (given[lane | bit] & 255) - (given[lane & ~bit] & 255)

    def get_text(self):
        if self in self.program.undefined:
            return ''
        return f'v{self.to} = uint(int(dFd{"yx"[self.step % 2 == 0]}(float(v{self.value} & 255u))));'


class Lock:
    """One of four locks guards a sum and a count. Who gets it leaves the loop, sometimes before the work, or does the
    same again."""

    def __init__(self, program):
        r = program.r
        self.program = program
        self.how = r.choice(['swap', 'swap', 'ticket'])
        self.leave = r.choice(['break', 'flag', 'test', 'at once', 'again'])
        self.times = 2 if self.leave == 'again' and self.how == 'swap' else 1  # a ticket is good for one
        self.is_shared = program.language != 'frag' and r.random() < .4
        self.sums = LOCKS * 2 * (self.is_shared + 2 * (self.how == 'ticket'))  # each kind of lock has its own
        self.key, self.value = r.randrange(VALUES + 1), r.randrange(VALUES + 1)
        self.is_polled = self.how == 'ticket' and not self.is_shared and r.random() < .5  # by plain reads

    def run(self, state, active):
        keys = [state.values[lane][self.key] & LOCKS - 1 for lane in active]
        state.work += 3 * self.times * max(map(keys.count, range(LOCKS)))  # a round for each that waits
        for lane, key in zip(active, keys):
            place = key * 2 + self.sums
            state.sums[place] = state.sums[place] + self.times * state.values[lane][self.value] & MASK
            state.sums[place + 1] += self.times

    def get_text(self):
        name = 'own' if self.is_shared else 'lock'
        key, value = (f'v{n}' if n < VALUES else 'lane' for n in (self.key, self.value))
        sums = f'key * 2u + {self.sums}u'
        work = f'memoryBarrier(); sums[{sums}] += {value}; sums[{sums} + 1u] += 1u; memoryBarrier();'
        turn = f'{name}[key + {2 * LOCKS}u]'
        free = f'atomicOr({name}[key], 0u) & 2u' if self.key == self.value else '0u'  # some ask before they try
        first, test, last = {
            'swap': ('', f'atomicCompSwap({name}[key], {free}, 1u) == 0u', f'atomicExchange({name}[key], 0u);'),
            'ticket': (f'uint mine = atomicAdd({name}[key + {LOCKS}u], 1u);', f'{turn if self.is_polled else f"atomicOr({turn}, 0u)"} == mine',
                       f'atomicAdd({turn}, 1u);')}[self.how]
        loop = {'break': f'while (true) if ({test}) {{ {work} {last} break; }}',
                'again': f'for (uint n = 0u; n < {self.times}u;) {{ if (!({test})) continue; {work} {last} ++n; }}',
                'at once': f'while (!({test})); {work} {last}',
                'flag': f'bool done = false; while (!done) if ({test}) {{ {work} {last} done = true; }}',
                'test': f'bool got; do {{ got = {test}; if (got) {{ {work} {last} }} }} while (!got);'}[self.leave]
        return f'{{ uint key = {key} & {LOCKS - 1}u; {first} {loop} }}'

    def write_work(self, module, sums, value, get_lock, scope, order):
        one, int_ = module.constant(1), module.int
        for place, more in zip(sums, (value, one)):
            module.body += encode(62, place, module.emit(128, int_, module.load(place), more))
        module.body += encode(225, one, module.constant(0x148))
        if self.how == 'ticket':
            module.emit(234, int_, get_lock(), scope, order, one)
        else:
            module.body += encode(228, get_lock(), scope, order, module.constant(0))

    def write(self, module):
        locks, semantics = (module.own, 0x108) if self.is_shared else (module.locks, 0x48)
        scope, order, relaxed, int_ = module.constant(2 if self.is_shared else 1), module.constant(semantics), module.constant(0), module.int
        one, zero = module.constant(1), module.constant(0)
        add = lambda a, n: module.emit(128, int_, a, module.constant(n))
        key = module.emit(199, int_, module.read(self.key), module.constant(LOCKS - 1))
        value = module.read(self.value)
        first = add(module.emit(132, int_, key, module.constant(2)), self.sums)
        sums = [module.get_place(module.sums, first), module.get_place(module.sums, add(first, 1))]
        place = key
        if self.how == 'ticket':
            mine = module.emit(234, int_, module.get_place(locks, add(key, LOCKS)), scope, relaxed, one)
            place = add(key, 2 * LOCKS)
        get_lock = lambda: module.get_place(locks, place)
        if self.leave in ('flag', 'again'):
            flag = module.get_flag()
            module.body += encode(62, flag, zero)
        head, inside, mine_now, join, following, end = (module.new_id() for _ in range(6))
        module.body += encode(249, head)
        module.start(head)
        if self.leave == 'again':
            has_more = module.emit(LESS, module.bool, module.load(flag), module.constant(self.times))
            module.body += encode(246, end, following, 0) + encode(250, has_more, inside, end)
        else:
            module.body += encode(246, end, following, 0) + encode(249, inside)
        module.start(inside)
        if self.how == 'ticket':
            turn = module.load(get_lock()) if self.is_polled else module.emit(227, int_, get_lock(), scope, order)
            got = module.emit(EQUAL, module.bool, turn, mine)
        else:
            got = module.emit(EQUAL, module.bool, module.emit(230, int_, get_lock(), scope, order, order, one, zero), zero)
        if self.leave == 'at once':
            module.body += encode(250, got, end, following)
            module.start(following)
            module.body += encode(249, head)
            module.start(end)
            return self.write_work(module, sums, value, get_lock, scope, order)
        if self.leave == 'again':
            module.body += encode(250, got, mine_now, following)
            module.start(mine_now)
            self.write_work(module, sums, value, get_lock, scope, order)
            module.count_round(flag)
            module.body += encode(249, following)
            module.start(following)
            module.body += encode(249, head)
            return module.start(end)
        module.body += encode(247, join, 0) + encode(250, got, mine_now, join)
        module.start(mine_now)
        self.write_work(module, sums, value, get_lock, scope, order)
        if self.leave == 'flag':
            module.body += encode(62, flag, one)
        module.body += encode(249, end if self.leave == 'break' else join)
        module.start(join)
        module.body += encode(249, following)
        module.start(following)
        if self.leave == 'break':
            module.body += encode(249, head)
        else:
            is_over = got if self.leave == 'test' else module.emit(EQUAL, module.bool, module.load(flag), one)
            module.body += encode(250, is_over, end, head)
        module.start(end)


class FlagLoop:
    """Who meets a condition at the end of a round does some more, and leaves by a flag."""

    def __init__(self, program):
        self.condition = program.choose_condition()
        self.body = program.choose_body(3, program.depth - 1, True)
        self.last = program.choose_body(3, 0, False)

    def run(self, state, active):
        """A return takes invocations away, so those that are left come from the statements inside."""
        state.left.append(([], []))
        done = []
        for _ in range(MOST_ROUNDS):
            active = state.run(self.body, active)
            leaving = [lane for lane in active if state.test(self.condition, lane)]
            done += state.run(self.last, leaving)
            active = sorted([lane for lane in active if lane not in leaving] + state.left[-1][1])
            state.left[-1][1].clear()
        return sorted(done + active + state.left.pop()[0])

    def get_text(self):
        return ('{ bool stay = true; uint count = 0u; do { ' + get_text(self.body) + f' if ({get_test(self.condition)}) {{ '
                + get_text(self.last) + f' stay = false; }} }} while (++count < {MOST_ROUNDS}u && stay); }}')

    def write(self, module):
        flag, counter = module.get_flag(), module.get_flag()
        head, inside, leaving, join, following, end = (module.new_id() for _ in range(6))
        module.body += encode(62, flag, module.constant(0)) + encode(62, counter, module.constant(0)) + encode(249, head)
        module.start(head)
        module.body += encode(246, end, following, 0) + encode(249, inside)
        module.start(inside)
        module.left.append((end, following))
        if module.write(self.body):
            module.body += encode(247, join, 0) + encode(250, module.test(self.condition), leaving, join)
            module.start(leaving)
            if module.write(self.last):
                module.body += encode(62, flag, module.constant(1)) + encode(249, join)
            module.start(join)
            module.body += encode(249, following)
        module.left.pop()
        module.start(following)
        module.count_round(counter)
        stays = module.emit(EQUAL, module.bool, module.load(flag), module.constant(0))
        has_more = module.emit(176, module.bool, module.load(counter), module.constant(MOST_ROUNDS))
        module.body += encode(250, module.emit(167, module.bool, stays, has_more), head, end)
        module.start(end)


class Module(random_subgroups.Module):
    def prepare(self):
        def get_array(length):
            return self.add_global(28, self.int, self.constant(length))
        shared = [self.add_global(59, SHARED, result=self.declare(32, SHARED, get_array(n)))
                  for n in (self.program.lanes, 3 * LOCKS)]
        self.handed, self.own = ((variable, SHARED) for variable in shared)
        buffers = [self.add_global(59, STORAGE, result=self.storage) for _ in range(2)]
        for binding, buffer in enumerate(buffers, 2):
            self.decorate(buffer, 34, 0)
            self.decorate(buffer, 33, binding)
        self.decorate(buffers[1], 23)  # coherent
        self.sums, self.locks = ((buffer, STORAGE) for buffer in buffers)
        self.has_addresses = self.program.has_addresses
        if self.has_addresses:
            array = self.add_global(29, self.int)
            block = self.add_global(30, array)
            self.decorate(array, 6, 4)
            self.decorate(block, 2)
            self.decorate_member(block, 0, 35, 0)
            self.decorate_member(block, 0, 23)
            self.to_locks = self.declare(32, PHYSICAL, block)
            given = self.add_global(30, self.to_locks)
            self.decorate(given, 2)
            self.decorate_member(given, 0, 35, 0)
            self.locks = self.add_global(59, PUSHED, result=self.declare(32, PUSHED, given)), PHYSICAL

    def get_place(self, where, n):
        variable, storage = where
        if storage == PHYSICAL:  # each access reads the address again
            place = self.emit(65, self.declare(32, PUSHED, self.to_locks), variable, self.constant(0))
            variable = self.emit(61, self.to_locks, place)
        members = [self.constant(0)] if storage != SHARED else []
        return self.emit(65, self.declare(32, storage, self.int), variable, *members, n)

    def get_flag(self):
        return self.add_global(59, 6, result=self.declare(32, 6, self.int))

    def wait(self):
        two = self.constant(2)
        self.body += encode(224, two, two, self.constant(0x108))

    def begin(self):
        """Nobody has the shared locks. Everybody writes the same."""
        for n in range(3 * LOCKS):
            self.body += encode(62, self.get_place(self.own, self.constant(n)), self.constant(0))
        self.wait()


# GLSL

def get_value(n):
    return f'v{n}' if n < VALUES else 'lane' if n == VALUES else '5u'


def get_test(condition):
    value, mask, comparison, number = condition
    return f'({get_value(value)} & {mask}u) {"==" if comparison == EQUAL else "<"} {number}u'


def get_text(body):
    lines = []
    for form, *what in body:
        if form == 'set':
            to, how, a, b = what
            lines.append(f'v{to} = {get_value(a)} {"+-*^&"[how]} {get_value(b)};')
        elif form == 'note':
            lines.append(f'results[lane * ROW + {what[0]}u] = {get_value(what[1])};')
        elif form == 'step':
            lines.append(what[0].get_text())
        elif form == 'if':
            lines.append(f'if ({get_test(what[0])}) {{ {get_text(what[1])} }}')
            if what[2]:
                lines.append(f'else {{ {get_text(what[2])} }}')
        elif form == 'loop':
            lines.append(f'for (uint i{what[0]} = 0u, n{what[0]} = v{what[1]} & 3u; i{what[0]} <= n{what[0]}; ++i{what[0]}) '
                         f'{{ {get_text(what[2])} }}')
        elif form == 'while':
            counter = f'again[{what[0]}]'
            lines.append(f'while (true) {{ {get_text(what[1])} if (({counter} & 3u) == 0u) break; '
                         f'++{counter}; {get_text(what[2])} }} {counter} += 2u;')
        elif form == 'switch':
            value, cases = what
            names = [*(f'case {n}u' for n in range(len(cases) - 1)), 'default']
            lines.append(f'switch (v{value} & 3u) {{ '
                         + '\n'.join(f'{name}: {{ {get_text(case)} }} break;' for name, case in zip(names, cases)) + ' }')
        elif form == 'call':
            lines.append(f'f{what[0]}();')
        else:
            lines.append(f'{form};')
    return '\n'.join(line for line in lines if line)


def get_shader(program):
    is_pixel = program.language == 'frag'
    functions = ''.join(f'void f{n}() {{\n{get_text(body)}\n}}\n' for n, body in enumerate(program.functions))
    head = 'layout(location = 0) in float v;\n' if is_pixel else f'''layout(local_size_x = {program.lanes}) in;
shared uint handed[{program.lanes}], own[{3 * LOCKS}];
'''
    start = 'lane = uint(v);' if is_pixel else f'''lane = gl_LocalInvocationIndex;
if (lane < {3 * LOCKS}u) own[lane] = 0u;
{"" if program.lanes >= 3 * LOCKS else f"if (lane == 0u) for (int i = 0; i < {3 * LOCKS}; ++i) own[i] = 0u;"}
barrier();'''
    return f'''#version 320 es
precision highp float; precision highp int;
{head}layout(std430, binding = 0) readonly buffer Given {{ uint given[]; }};
layout(std430, binding = 1) buffer Results {{ uint results[]; }};
layout(std430, binding = 2) coherent buffer Sums {{ uint sums[]; }};
layout(std430, binding = 3) coherent buffer Locks {{ uint lock[]; }};
const uint ROW = {program.notes + VALUES}u;
uint lane, {', '.join(f'v{n}' for n in range(VALUES))}, again[{program.whiles + 1}];
{functions}void main() {{
{start}
{' '.join(f'v{n} = given[lane * {VALUES}u + {n}u];' for n in range(VALUES))}
{' '.join(f'again[{n}] = v{n % VALUES};' for n in range(program.whiles))}
{get_text(program.body)}
{' '.join(f'results[lane * ROW + {program.notes + n}u] = v{n};' for n in range(VALUES))}
}}
'''


# Kernels

C_HEAD = f'''typedef unsigned uint;
typedef volatile __global uint *Buffer;
typedef volatile __local uint *Shared;
struct State {{ uint lane, {', '.join(f'v{n}' for n in range(VALUES))}, again[WHILES]; Buffer results, sums, lock; Shared handed, own; }};
void size(int, int, int) __asm__("llvm.opencl.reqd.work.group.size");
uint local_id(int) __asm__("llvm.opencl.get.local.id");
void wait(int) __attribute__((convergent)) __asm__("llvm.tessaly.barrier");
#define barrier() wait(3)
#define memoryBarrier() __sync_synchronize()
#define atomicAdd(x, y) __sync_fetch_and_add(&(x), y)
#define atomicOr(x, y) __sync_fetch_and_or(&(x), y)
#define atomicExchange(x, y) __sync_lock_test_and_set(&(x), y)
#define atomicCompSwap(x, a, b) __sync_val_compare_and_swap(&(x), a, b)
'''
C_NAMES = ['lane', 'again', 'results', 'sums', 'lock', 'handed', 'own', *(f'v{n}' for n in range(VALUES))]
MODULE_HEAD = '''
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
'''


def get_kernel(program):
    names = ''.join(f'#define {name} state->{name}\n' for name in C_NAMES)
    functions = ''.join(f'void f{n}(struct State *state) {{\n{get_text(body)}\n}}\n#define f{n}() f{n}(state)\n'
                        for n, body in enumerate(program.functions))
    ends = ''.join(f'#undef {name}\n' for name in C_NAMES)
    return f'''#define WHILES {program.whiles + 1}
{C_HEAD}#define ROW {program.notes + VALUES}u
{names}{functions}{ends}
__kernel void k(__global const uint *given, Buffer results, Buffer sums, Buffer lock) {{
size({program.lanes}, 1, 1);
__local volatile uint handed[{program.lanes}], own[{3 * LOCKS}];
struct State all = {{.lane = local_id(0), .results = results, .sums = sums, .lock = lock, .handed = handed, .own = own}};
struct State *state = &all;
{names}for (int i = 0; i < {3 * LOCKS}; ++i) own[i] = 0u;
barrier();
{' '.join(f'v{n} = given[lane * {VALUES}u + {n}u];' for n in range(VALUES))}
{' '.join(f'again[{n}] = v{n % VALUES};' for n in range(program.whiles))}
{get_text(program.body)}
{' '.join(f'results[lane * ROW + {program.notes + n}u] = v{n};' for n in range(VALUES))}
}}
'''


def compile_kernel(text, level, shares):
    """Branches keep their own tickets: of those that clang takes in front of a branch, the first may wait for the other side.
    When it shares what blocks end with, a lock at the end of a loop may be released in the next round, which isn't promised to
    work. So only few kernels do."""
    options = ['-w', '-xcl', '-cl-std=CL1.2', '-Xclang', '-ffake-address-space-map', '-ffreestanding', '--target=i386-pc-linux-gnu',
               '-mllvm', '-simplifycfg-hoist-common=false',
               '-mllvm', f'-simplifycfg-sink-common={str(shares).lower()}', level, '-S', '-emit-llvm', '-', '-o', '-']
    module = subprocess.run(['clang-14', *options], input=text, text=True, check=True, stdout=subprocess.PIPE).stdout
    module = re.sub('^(target|source_filename) .*\n', '', module, flags=re.M)
    return re.sub(r'^(define .*@k\(.*?)( #\d| !|\{)', r'\1 "kernel" \2', module, flags=re.M).replace('optnone', '')


def write(seed):
    language = 'spirv' if seed % 2 else 'kernel' if seed % 8 == 6 else 'comp' if seed % 4 else 'frag'
    program = Program(seed, language)
    while True:  # until nothing undefined is left, and the program is short
        before = len(program.undefined)
        run = Run(program)
        if run.work > MOST_WORK:
            del program.body[len(program.body) // 2:]
        elif len(program.undefined) == before:
            break
    names = ['0.0', '0.1', '0.2', '0.3'] if language == 'spirv' else ['Given', 'Results', 'Sums', 'Locks']
    line = lambda rows: ' '.join(str(x) for row in rows for x in row)
    test = [f'buffer {names[0]} i32 {line(program.inputs)}',
            f'buffer {names[1]} i32 {len(run.results) * len(run.results[0])} * 0', f'result {names[1]} i32 {line(run.results)}',
            f'buffer {names[2]} i32 {len(run.sums)} * 0', f'result {names[2]} i32 {line([run.sums])}',
            f'buffer {names[3]} i32 {3 * LOCKS} * 0']
    test.append(f'input v f32 {" | ".join(map(str, range(program.lanes)))}' if language == 'frag' else 'groups 1 1 1')
    if language == 'kernel':
        for n, name in enumerate(names):
            test = [row.replace(f'buffer {name} ', f'pointer {n} ').replace(f'result {name} ', f'result {n} ') for row in test]
        module = compile_kernel(get_kernel(program), f'-O{seed // 8 % 3}', seed // 8 % 64 == 24)
        return {f'{seed}.ll': ''.join(f'; {row}\n' for row in ['kernel k', *test]) + MODULE_HEAD + module}
    if language == 'spirv':
        name, memory = f'{seed}.comp.spv', {}
        if program.has_addresses:
            memory = {f'{seed}.bin': bytes(4 * 3 * LOCKS)}
            test += [f'uniform push i32 {LOCKS_AT} 0', f'memory {LOCKS_AT} {seed}.bin']
        return {name: Module(program).get_bytes(), f'{name}.test': '\n'.join(test) + '\n', **memory}
    return {f'{seed}.{language}': ''.join(f'// {row}\n' for row in test) + get_shader(program)}


def run_batch(batch):
    with tempfile.TemporaryDirectory() as folder:
        names = []
        for seed in batch:
            files = write(seed)
            names.append([next(iter(files))])
            seeds.save(files, folder)
        number = batch[0] // BATCH
        options = ['--verify'] * (number % 3 == 0) + random_subgroups.choose_usual_options(number)
        kernels = [files for files in names if files[0].endswith('.ll')]
        return [*seeds.run_together(options, [files for files in names if files not in kernels], folder),
                *seeds.run_together([*itertools.takewhile(lambda word: word != '--option', options)], kernels, folder)]


def main(words):
    if words[0] == '--run':
        first, last, *processes = map(int, words[1:])
        return bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'shaders'))
    for seed in range(int(words[1]), int(words[2]) + 1):
        seeds.save(write(seed), words[0])
    return False


if __name__ == '__main__':
    sys.exit(main(sys.argv[1:]))
