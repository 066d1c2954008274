#!/usr/bin/env python3
"""Writes shaders that count under locks. Each invocation gives its lock back on all ways: before it returns, leaves a loop or
goes on with others, in cases and branches, where some never had the lock, and before all wait for each other. Locks lie in
buffers, shared memory or images.

  random_locks.py 17                         prints the shader of seed 17
  random_locks.py --run 1 200 [PROCESSES]    runs these seeds; prints those that fail, above all by working for ever

The same text runs in Python, one invocation after the other, where nobody waits. No wait is for somebody of the same wave who
may not go on (lib/Foundation/Meetings.h): all who still run meet at the same place, with no lock in their hands.

  ctest random_locks: --run 1 200
"""
import random
import re
import sys
import tempfile

import seeds

LANES, GROUPS, SUMS, MEETINGS = 8, 2, 12, 3
BATCH = 20  # shaders that are compiled at the same level


class Shader:
    def __init__(self, seed):
        self.random = r = random.Random(f'locks of {seed}')
        self.glsl, self.python, self.depth, self.names = [], [], 1, 0
        self.locks = r.choice([['lock0', 'lock1'], ['locks[low]', 'locks[high]'], ['locks[none]', 'locks[none + 1u]']])
        self.is_ring = 'locks[low]' in self.locks  # invocations share each lock with one neighbour
        self.meetings = 0
        self.place = random.Random(f'place of {seed}').choice(['coherent', '', 'shared', 'image'])
        for _ in range(r.randint(1, 4)):
            r.choice([self.add_lock, self.add_lock, self.add_lock, self.add_meeting, self.count])()
        self.count()

    def add(self, glsl, python='pass'):
        self.glsl.append('  ' * self.depth + glsl)
        self.python.append('  ' * self.depth + python)

    def add_block(self, glsl, python, *steps):
        self.add(glsl, python)
        self.depth += 1
        for step in steps:
            step()
        self.add('', 'pass')
        self.depth -= 1
        self.glsl[-1] = '  ' * self.depth + '}'

    def get_name(self):
        self.names += 1
        return f'x{self.names}'

    def choose_condition(self):
        r = self.random
        return r.choice([f'id == {r.randrange(LANES)}', f'(id & {r.randint(1, 7)}) != 0', f'id < {r.randrange(LANES)}'])

    def count(self):
        place = self.random.randrange(SUMS)
        self.add(f'atomicAdd(sums[{place}], 1u);', f'sums[{place}] += 1')

    def work(self):
        """Only one at a time may do this, if all have the same locks."""
        r = self.random
        for _ in range(r.randint(1, 2)):
            place, form = r.randrange(SUMS), r.randrange(4)
            sum = f'atomicAdd(sums[{place}], 1u);' if self.is_ring else f'sums[{place}]++;'
            step = lambda: self.add(sum, f'sums[{place}] += 1')
            if form == 0:
                rounds, n = r.randint(1, 3), self.get_name()
                self.add_block(f'for (uint {n} = 0u; {n} < {rounds}u; ++{n}) {{', f'for {n} in range({rounds}):', step)
            elif form == 1:
                condition = self.choose_condition()
                self.add_block(f'if ({condition}) {{', f'if {condition}:', step)
            else:
                step()

    def add_meeting(self):
        """All who still run wait for each other. Then one may change a lock that nobody has."""
        if self.meetings == MEETINGS:
            return
        place = f'there[{MEETINGS}u * gl_WorkGroupID.x + {self.meetings}u]'
        self.add(f'atomicAdd({place}, 1u);', f'there[{self.meetings}] += 1')
        self.add(f'while ({place} != ALL{self.meetings}u);')
        self.meetings += 1
        if self.random.random() < .5:
            self.add(f'if (id == 0) atomicAnd({self.random.choice(self.locks)}, 0xffffffffu);')

    def take(self, lock, may_return):
        r = self.random
        test = r.choice([f'atomicExchange({lock}, 1u) != 0u', f'atomicCompSwap({lock}, 0u, 1u) != 0u'])
        tries = self.get_name()
        stop = r.choice(['stop != 0u', 'atomicOr(stop, 0u) == 9u', f'sums[{SUMS}] == 1000000u',
                         f'++{tries} > 1000000u', f'{tries}++ == 1000000u'])
        self.add(f'uint {tries} = 0u;')
        self.add(r.choice([f'while ({test});', f'while ({test} && !({stop}));', f'while (true) if (!({test})) break;'] + [
            f'while ({test}) if ({stop}) return;', f'while (true) {{ if ({stop}) return; if (!({test})) break; }}',
            f'do {{ if ({stop}) return; }} while ({test});',
            f'while ({test}) if ({stop}) {{ sums[{SUMS}] = 1u; return; }}'] * may_return))

    def release(self, lock):
        self.add(self.random.choice([f'atomicExchange({lock}, 0u);', f'memoryBarrierBuffer(); {lock} = 0u;',
                                     f'atomicAdd({lock}, 0xffffffffu);']))

    def add_section(self, lock, ways, levels=2):
        """Works, and gives the lock back on each way. Some ways lead elsewhere, by one of `ways`."""
        r = self.random
        self.work()
        form = r.randrange(5) if levels else 4
        if form > 2:
            self.release(lock)
            return
        if form == 1:
            ways = [way for way in ways if way != 'break']  # that would only leave the switch
        condition, more = self.choose_condition(), lambda: self.add_section(lock, ways, levels - 1)
        if form == 0 and ways:
            way = r.choice(ways)
            self.add_block(f'if ({condition}) {{', f'if {condition}:', more, lambda: self.add(f'{way};', way))
            more()
        elif form == 1:
            case = r.randrange(LANES)
            self.add_block(f'switch (id) {{ case {case}: {{', f'if id == {case}:', more)
            self.glsl[-1] += ' break;'
            self.add_block('default: {', 'else:', more)
            self.glsl[-1] += ' }'
        else:
            self.add_block(f'if ({condition}) {{', f'if {condition}:', more)
            self.add_block('else {', 'else:', more)

    def add_lock(self):
        r = self.random
        lock, condition, form = r.choice(self.locks), self.choose_condition(), r.randrange(9)
        whole = lambda ways: (self.take(lock, 'return' in ways), self.add_section(lock, ways))
        if form == 0:
            self.add_block(f'if ({condition}) {{', f'if {condition}:', lambda: whole(['return']))
        elif form == 1:  # others come by, too
            has = self.get_name()
            self.add(f'bool {has} = {condition};', f'{has} = {condition}')
            self.add_block(f'if ({has}) {{', f'if {has}:', lambda: self.take(lock, True))
            self.add_block(f'if ({has}) {{', f'if {has}:', self.work)
            self.count()
            self.add_block(f'if ({has}) {{', f'if {has}:', lambda: self.release(lock))
        elif form == 2:
            n, rounds = self.get_name(), r.randint(1, 3)
            self.add_block(f'for (uint {n} = 0u; {n} < {rounds}u; ++{n}) {{', f'for {n} in range({rounds}):',
                           lambda: whole(['return', 'break', 'continue']))
        elif form == 3:  # always in the same order
            self.take(self.locks[0], True)
            self.work()
            self.take(self.locks[1], False)
            self.work()
            for one in r.sample(self.locks, 2):
                self.release(one)
        elif form == 4:  # a ticket
            ticket = self.get_name()
            self.add(f'uint {ticket} = atomicAdd(next, 1u);')
            self.add(r.choice([f'while (atomicAdd(served, 0u) != {ticket});', f'while (served != {ticket});']))
            self.work()
            self.add('atomicAdd(served, 1u);')
        elif form == 5:  # the last round leaves the loop with the lock
            n, rounds = self.get_name(), r.randint(0, 2)
            self.add_block(f'for (uint {n} = 0u; true; ++{n}) {{', f'for {n} in range({rounds + 1}):',
                           lambda: self.take(lock, True), self.work,
                           lambda: self.add(f'if ({n} == {rounds}u) break;', f'if {n} == {rounds}: break'), lambda: self.release(lock))
            self.add_section(lock, ['return'])
        else:
            whole(['return'])

    def move_locks(self, body):
        """Puts the locks into shared memory or an image. Returns the new body, and what it needs in front of it."""
        lock = r'(?:lock([01])|locks\[([^]]*)\])'
        at = lambda found: found[found.lastindex]
        if self.place == 'shared':
            body = re.sub(lock, lambda found: f'own[{at(found)}]', body)
            body = re.sub(r'(sums\[\d+\])\+\+', r'atomicAdd(\1, 1u)', body)  # each group has locks of its own
            return f'  own[id] = 0u;\n  barrier();\n{body}', f'shared uint own[{LANES}];\n'
        if self.place == 'image':
            body = re.sub(r'atomic(\w+)\(' + lock, lambda found: f'imageAtomic{found[1]}(own, ivec2({at(found)}, 0)', body)
            body = re.sub(lock + ' = 0u', lambda found: f'imageStore(own, ivec2({at(found)}, 0), uvec4(0u))', body)
            return body, 'layout(r32ui, binding = 0) uniform highp uimage2D own;\n'
        return body, ''

    def get_text(self):
        names, sums, there = {}, [0] * SUMS, [0] * MEETINGS
        exec('\n'.join(['def main(id, sums, there):', *self.python]), names)
        for lane in range(LANES):
            names['main'](lane, sums, there)
        body = '\n'.join(self.glsl)
        for n, count in enumerate(there):
            body = body.replace(f'ALL{n}u', f'{count}u')
        body, own = self.move_locks(body)
        image = '// image own 8x1 ' + ' | '.join(['0 0 0 0'] * LANES) + '\n'
        number = LANES if self.is_ring else 2
        locks = 'lock0, lock1' if 'lock0' in self.locks else f'locks[{number}]'
        ring = f'\n  uint low = uint(min(id, (id + 1) % {LANES})), high = uint(max(id, (id + 1) % {LANES}));'
        return f'''#version 320 es
// groups {GROUPS} 1 1
{image * (self.place == 'image')}// buffer Sums u32 {SUMS + number + 1} * 0
// buffer There u32 {GROUPS * MEETINGS + 3} * 0
// result Sums u32 {number} * 0 {" ".join(str(GROUPS * n) for n in sums)} 0
layout(local_size_x = {LANES}) in;
layout(std430, binding = 0) {'coherent' * (self.place == 'coherent')} buffer Sums {{ uint {locks}, sums[{SUMS + 1}]; }};
layout(std430, binding = 1) coherent buffer There {{ uint stop, next, served, there[{GROUPS * MEETINGS}]; }};
{own}void main() {{
  int id = int(gl_LocalInvocationID.x);
  uint none = stop;{ring * self.is_ring}
{body}
}}
'''


def run_batch(batch):
    with tempfile.TemporaryDirectory() as folder:
        files = {f'{seed}.comp': Shader(seed).get_text() for seed in batch}
        seeds.save(files, folder)
        return seeds.run_together(['--seconds', '60', f'-O{batch[0] // BATCH % 4}'], [[name] for name in files], folder)


if __name__ == '__main__':
    if sys.argv[1:2] == ['--run']:
        first, last, *processes = map(int, sys.argv[2:])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'shaders')))
    print(Shader(int(sys.argv[1])).get_text(), end='')
