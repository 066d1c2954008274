#!/usr/bin/env python3
"""Writes geometry shaders that emit from loops, branches and functions, to layers and in strips that end anywhere, and runs them
for each vertex and some that never come. Which vertices come out, what they hold, and what is counted on the way, is computed
here.

  random_emissions.py 17                          prints the shader of seed 17
  random_emissions.py --run 1 200 [PROCESSES]     runs these seeds; prints those that fail

  ctest random_emissions: --run 1 40
"""
import random

import random_shaders
from statement_writer import Left, Statements, run_round

MOST_VERTICES, NOTE, SMALLEST_WAVE = 40, 7, 32
TABLE = [3, 1, 4, 1, 5, 9, 2, 6]
BEGINS, LAYER_SHIFT = 4, 7  # of the word that tells the GPU how a vertex is emitted


class TooMany(Exception):
    """The shader emits more than it should."""


class Shader(Statements):
    longest = 4

    def __init__(self, seed):
        self.random, self.count = random.Random(f'emissions {seed}'), 0

    def write_value(self):
        """A small number, as a text and a function."""
        r = self.random
        name = r.choice(['a', 'b', 'u', 'gl_InvocationID', *self.counters * 2])
        number = r.randrange(5)
        return r.choice([
            (name, lambda env: env[name]),
            (f'({name} + {number})', lambda env: env[name] + number),
            (f'({name} * {number} & 15)', lambda env: env[name] * number & 15),
            (f't[{name} & 7]', lambda env: TABLE[env[name] & 7]),
            (f'c[{name} & 7]', lambda env: TABLE[env[name] & 7])])

    def write_condition(self):
        (left, a), (right, b) = self.write_value(), self.write_value()
        sign, test = self.random.choice([('<', lambda x, y: x < y), ('==', lambda x, y: x == y), ('!=', lambda x, y: x != y)])
        return f'{left} {sign} {right}', lambda env: test(a(env), b(env))

    def write_emission(self):
        def run(env):
            if len(env['vertices']) == MOST_VERTICES:
                raise TooMany
            env['vertices'].append((env['cut'] | env['layer'] << LAYER_SHIFT, env['x'], env['y']))
            env['cut'] = 0
        return 'EmitVertex();', run

    def write_assignment(self):
        text, value = self.write_value()
        name = self.random.choice(['a', 'b', 'x', 'y', 'y', 'gl_Layer'])
        key = 'layer' if name == 'gl_Layer' else name

        def run(env):
            env[key] = value(env) & 15
        return f'{name} = {text} & 15;', run

    def write_note(self):
        (text, value), name = self.write_value(), self.random.choice(['a', 'b', 'x'])
        choice = self.random.random()
        if choice < 0.3:  # a read of what nobody changes
            function = self.random.choice(['Add', 'Or'])
            return f'{name} = atomic{function}(n[8], 0) + {text} & 15;', lambda env: env.update({name: NOTE + value(env) & 15})

        def run(env):
            env['notes'][value(env) & 7] += 1

        def append(env):
            env['notes'][value(env) & 7] += 1
            env['notes'][10 + (env['notes'][9] & 7)] = 5
            env['notes'][9] += 1

        def add(env):
            env['notes'][10 + env['gl_InvocationID']] += value(env) & 15

        def add_places(env):
            env['notes'][10 + env['gl_InvocationID']] += sum(range(TABLE.index(9)))
        if self.notes == 'counted' and choice < 0.4:  # nobody knows how many rounds there are, but they don't wait
            return 'for (int i = 0; t[i] != 9; ++i) m[gl_InvocationID] += i;', add_places
        if self.notes == 'counted' and choice < 0.6:
            place = 'm[gl_InvocationID]'
            return self.random.choice([f'{place} += {text} & 15;', f'{place} = {place} + ({text} & 15);']), add
        if self.notes == 'listed' and choice < 0.6:
            return f'm[atomicAdd(n[9], 1) & 7] = 5; atomicAdd(n[{text} & 7], 1);', append
        if self.notes == 'read' and choice < 0.5:
            return 'while (atomicAdd(m[gl_InvocationID], 1) < 5);', lambda env: None
        if self.notes == 'read':
            place = f'm[gl_InvocationID + {self.random.choice([2, 4])}]'
            return f'{place} = {text} & 15; {name} = {place};', lambda env: env.update({name: value(env) & 15})
        return f'atomicAdd(n[{text} & 7], 1);', run

    def write_end(self):
        return 'EndPrimitive();', lambda env: env.update(cut=BEGINS)

    def write_loop(self, depth):
        r = self.random
        self.count += 1
        i, rounds = f'i{self.count}', r.randint(1, 5)
        head, numbers = r.choice([
            (f'int {i} = 0; {i} < {rounds}; ++{i}', lambda env: range(rounds)),
            (f'int {i} = {rounds}; {i} > 0; --{i}', lambda env: range(rounds, 0, -1)),
            (f'int {i} = 1; {i} < {3 * rounds}; {i} += 3', lambda env: range(1, 3 * rounds, 3)),
            (f'int {i} = 0; {i} < u; ++{i}', lambda env: range(env['u'])),
            (f'int {i} = 0; {i} <= gl_InvocationID; ++{i}', lambda env: range(env['gl_InvocationID'] + 1))])
        self.counters.append(i)
        text, body = self.write_block(depth - 1, ['break', 'continue', 'return'])
        self.counters.pop()

        def run(env):
            for env[i] in numbers(env):
                if not run_round(body, env):
                    break
        return f'for ({head}) {{\n{text}}}', run

    def write_switch(self, depth, ways_out):
        """Chooses values for a range of cases, and does something else for the rest."""
        (text, value), name = self.write_value(), self.random.choice('abxy')
        first, numbers = self.random.randrange(-1, 3), [self.random.randrange(9) for _ in range(self.random.randint(2, 6))]
        cases = ''.join(f'case {first + i}: {name} = {number}; break;\n' for i, number in enumerate(numbers))
        rest, run_rest = self.write_block(depth - 1, ways_out)

        def run(env):
            place = value(env) - first
            if 0 <= place < len(numbers):
                env[name] = numbers[place]
            else:
                run_rest(env)
        return f'switch ({text}) {{\n{cases}default:\n{rest}}}', run

    def write_statement(self, depth, ways_out):
        choice = self.random.random()
        if depth and choice < 0.25:
            return self.write_loop(depth)
        if depth and choice < 0.35:
            return self.write_branch(depth, ways_out)
        if depth and choice < 0.45:
            return self.write_switch(depth, [way for way in ways_out if way != 'break'])
        if choice < 0.5:
            return self.write_jump(ways_out)
        if choice < 0.65:
            return self.write_emission()
        if choice < 0.7:
            return self.write_end()
        if choice < 0.8 and self.functions:
            return self.write_call()
        if choice < 0.87 and self.notes:
            return self.write_note()
        return self.write_assignment()

    def write(self):
        self.notes = self.random.choice([*7 * [''], 'counted', 'listed', 'read'])
        while True:
            self.counters = []
            texts = self.write_functions(self.random.choice([0, 0, 1, 2]), 1)
            body, run = self.write_block(2, ['return'], 7)
            notes = [*8 * [0], NOTE, *9 * [0]]
            invocations = [self.emit(run, invocation, notes) for invocation in range(2)]
            most = max(map(len, invocations)) + self.random.randrange(3)
            # A run for each vertex writes the same notes, which looks like a race between waves.
            if all(invocations) and not (self.notes and 2 * most > SMALLEST_WAVE):
                return f'''#version 320 es
{self.write_test(invocations, most, notes)}precision highp int;
layout(points, invocations = 2) in;
layout(line_strip, max_vertices = {most}) out;
layout(std430, binding = 0) readonly buffer T {{ int t[8]; }};
{'layout(std430, binding = 1) buffer N { int n[10]; int m[8]; };' if self.notes else ''}
const int c[8] = int[8]({', '.join(map(str, TABLE))});
uniform int u;
flat out int x, y;
int a = 0, b = 1;
{texts}void main() {{
x = 0;
y = 0;
{body}}}
'''

    def emit(self, run, invocation, notes):
        """The vertices of an invocation; none when there are too many."""
        env = {'a': 0, 'b': 1, 'x': 0, 'y': 0, 'u': 2, 'gl_InvocationID': invocation, 'layer': 0, 'cut': BEGINS, 'vertices': [],
               'notes': notes}
        try:
            run(env)
        except Left:
            pass
        except TooMany:
            return []
        return env['vertices']

    def write_test(self, invocations, most, notes):
        """The run for the last vertex writes to memory, so all runs must be there."""
        rows = [(number, invocation, vertices[number] if number < len(vertices) else None)
                for invocation, vertices in enumerate(invocations) for number in range(most if self.notes else len(vertices) + 2)]
        if self.notes and self.notes != 'read':  # the last run, which writes, has others in waves before and behind it
            rows += 8 * [row for row in rows if row[0] != most - 1]
        self.random.shuffle(rows)
        results = ''.join(f'// result {name} i32 ' + ' | '.join(str(row[2][i]) if row[2] else 'dropped' for row in rows) + '\n'
                          for i, name in ((1, 'x'), (2, 'y')))
        if self.notes:
            # Who reads back what he has written does so in each run, and counts as often.
            final = [*8 * '?', NOTE, *9 * '?'] if self.notes == 'read' else notes
            results += ('// run --option DisableGSExitForUAVWrites=1\n'
                        f'// buffer N i32 {" ".join(map(str, [*8 * [0], NOTE, *9 * [0]]))}\n// result N i32 {" ".join(map(str, final))}\n')
        return (f'// emits {" ".join(str(row[0]) for row in rows)}\n// invocation {" ".join(str(row[1]) for row in rows)}\n'
                f'// uniform u i32 2\n// buffer T i32 {" ".join(map(str, TABLE))}\n'
                f'// result emission i32 {" ".join(str(row[2][0] if row[2] else 0) for row in rows)}\n{results}')


if __name__ == '__main__':
    random_shaders.main(Shader, '.geom')
