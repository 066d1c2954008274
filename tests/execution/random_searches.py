#!/usr/bin/env python3
"""Writes compute shaders that look for places in short lists and change them there: sorted lists, tables, rings. Loops end when
they have found something, by a condition, `break` or `continue`, and what stands behind them reads and writes at that place.
Python runs the same lines. Numbers can be infinite, -0 or none.

  random_searches.py 17             prints the shader of seed 17
  random_searches.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance; prints those that fail

  ctest random_searches: --run 1 60
"""
import random
import re
import struct

import random_shaders

LANES, INPUTS = 32, 128
SPECIAL = [float('inf'), float('-inf'), float('nan'), -0.0]


class Shader:
    """A body is a list of texts, and of (text, body) for loops and branches. Texts are Python, and GLSL but for a few words."""

    def __init__(self, seed):
        self.random = rng = random.Random(seed)
        self.kind = rng.choice(['float', 'float', 'int', 'uint'])
        self.count = rng.choice([2, 3, 4, 4, 5, 6, 8, 8, 12, 16, 17])
        most = rng.choice([2, 5, 20, 100])
        numbers = [rng.randint(0 if self.kind == 'uint' else -most, most) for _ in range(INPUTS)]
        if self.kind == 'float':
            numbers = [rng.choice(SPECIAL) if rng.random() < .1 else float(n) for n in numbers]
        self.inputs = numbers
        self.places = []  # variables that hold an index into the lists here

    def choose(self, *texts):
        return self.random.choice(texts)

    def write_index(self):
        at = self.choose('p', 'q', 'id', 'length', *self.places)
        return self.choose(*self.places * 4, f'min({at}, N - 1)', f'({at} + {self.random.randrange(4)}) % N',
                           f'{self.random.randrange(self.count)}')

    def write_value(self):
        element = f'{self.choose("v", "w")}[{self.write_index()}]'
        return self.choose('x', 'x', 'y', element, element, element, f'a[(id * 3 + {self.random.randrange(32)}) % {INPUTS}]')

    def write_condition(self, depth=1):
        if depth and self.random.random() < .3:
            return f'({self.write_condition(0)} {self.choose("and", "and", "or")} {self.write_condition(0)})'
        if self.random.random() < .15:
            return f'{self.choose("p", "q", "length", "id")} {self.choose("<", ">", "==")} {self.random.randrange(self.count + 1)}'
        test = f'{self.write_value()} {self.choose("<", "<=", ">", ">=", "==", "!=")} {self.write_value()}'
        return self.choose(test, test, test, f'not ({test})')

    def write_change(self):
        place, value = self.write_index(), self.write_value()
        element = f'{self.choose("v", "v", "w")}[{place}]'
        texts = [f'{element} = {value}', f'{element} = {value}', f'{self.choose("x", "y")} = {value}',
                 f'{self.choose("p", "q")} = {place}', 'n = n + 1']
        if self.random.random() < .2:
            other = f'v[{self.write_index()}]'
            return [f't = {element}', f'{element} = {other}', f'{other} = t']
        return [self.random.choice(texts)]

    def write_row(self, depth):
        """Branches that follow one another, and lead to one place."""
        body = self.write_change()
        for _ in range(depth):
            body = [(f'if {self.write_condition()}', body)]
            body = self.write_change() + body if self.random.random() < .8 else body
        return body

    def write_search(self, depth):
        """A counter goes up or down until it finds something, and stays where it is."""
        counter, other = self.choose('i', 'j', 'k'), self.choose('p', 'q')
        if counter in self.places:  # of a loop around this one
            return self.write_change()
        is_up = self.random.random() < .6
        first, end = (self.choose('0', '0', '1', 'p % N', 'length'), f'{counter} < N') if is_up else ('N - 1', f'{counter} > 0')
        self.places.append(counter)
        near = f'v[{counter} - 1]' if not is_up else f'v[{counter}]'
        found = self.choose(f'{near} {self.choose("<", "<=", ">", ">=", "!=")} {self.choose("x", "y")}', self.write_condition())
        body = []
        if self.random.random() < .5:
            end = f'{end} and {found}'
        else:
            body.append((f'if {found}', self.write_change() * self.random.randrange(2) + [self.choose('break', 'break', 'continue')]))
        if not is_up and self.random.random() < .7:
            body.append(f'v[{counter}] = {near}')
        for _ in range(self.random.randrange(3)):
            body += self.write_statement(depth - 1)
        self.places.remove(counter)
        loop = [f'{counter} = {first}', (f'while {end}', (body or self.write_change()) + [f'{counter} = {counter} {"+" if is_up else "-"} 1'])]
        behind = self.choose([], [f'{other} = {counter}'])
        if self.random.random() < .8:
            self.places.append(counter)
            change = self.write_change() + [f'v[{counter}] = {self.write_value()}'] * self.random.randrange(2)
            self.places.remove(counter)
            behind = behind + [(f'if {counter} < N', change)]
        return loop + behind

    def write_statement(self, depth):
        choice = self.random.random()
        if depth > 0 and choice < .5:
            return self.write_search(depth)
        return self.write_row(self.random.randint(1, 5)) if choice < .75 else self.write_change()

    def print_glsl(self, body):
        for part in body:
            if isinstance(part, tuple):
                (word, condition), inner = part[0].split(' ', 1), part[1]
                if word == 'while':
                    yield f'for (; {condition}; {inner[-1]}) {{'
                    yield from self.print_glsl(inner[:-1])
                else:
                    yield f'{word} ({condition}) {{'
                    yield from self.print_glsl(inner)
                yield '}'
            else:
                yield f'{part};'

    def print_python(self, body, indent, step=None):
        for part in body:
            if isinstance(part, tuple):
                yield f'{indent}{part[0]}:'
                yield from self.print_python(part[1], indent + ' ', part[1][-1] if part[0].startswith('while') else step)
            else:
                if part == 'continue':
                    yield indent + step
                yield indent + part

    def run(self, program, lane, length):
        names = {'a': self.inputs, 'id': lane, 'N': self.count, 'length': length, 'n': 0, 'p': 0, 'q': 0, 'i': 0, 'j': 0, 'k': 0,
                 'v': self.inputs[lane:lane + self.count], 'w': self.inputs[lane + 40:lane + 40 + self.count],
                 'x': self.inputs[lane + 60], 'y': self.inputs[lane + 61]}
        exec(program, names)
        return [*map(self.get_bits, [*names['v'], *names['w'], names['x'], names['y']]), names['n'], names['p'], names['q']]

    def get_bits(self, value):
        return struct.unpack('<i', struct.pack('<f', value))[0] if self.kind == 'float' else value

    def write(self):
        length = self.random.randrange(self.count)
        body = [part for _ in range(self.random.randint(1, 4)) for part in self.write_statement(2)]
        program = compile('\n'.join(self.print_python(body, '')), 'shader', 'exec')
        results = [value for lane in range(LANES) for value in self.run(program, lane, length)]
        text = '\n  '.join(self.print_glsl(body))
        for word, glsl in {'and': '&&', 'or': '||', 'not': '!'}.items():
            text = re.sub(rf'\b{word}\b', glsl, text)
        text = re.sub(r'\ba\[([^]]*)\]', r'a(\1)', text)
        kind, size = self.kind, 2 * self.count + 5
        element, length_of_list = f'{self.choose("highp", "highp", "mediump")} {kind}', '[N]'
        if self.count <= 4 and self.random.random() < .5:
            element, length_of_list = f'{random_shaders.VECTORS[kind]}{self.count}', ''
        read, write = ('intBitsToFloat', 'floatBitsToInt') if kind == 'float' else (kind, 'int')
        return f'''#version 320 es
// groups 1 1 1
// uniform length i32 {length}
// buffer A i32 {" ".join(str(self.get_bits(value)) for value in self.inputs)}
// buffer R i32 {len(results)} * 0
// result R i32 {" ".join(map(str, results))}
precision highp float; precision highp int;
layout(local_size_x = {LANES}) in;
layout(std430, binding = 0) readonly buffer A {{ int data[]; }};
layout(std430, binding = 1) buffer R {{ int r[]; }};
uniform int length;
const int N = {self.count};
#define a(n) {read}(data[n])
void main() {{
  int id = int(gl_LocalInvocationIndex), n = 0, p = 0, q = 0, i = 0, j = 0, k = 0;
  {element} v{length_of_list}, w{length_of_list};
  {kind} x = a(id + 60), y = a(id + 61), t;
  for (int m = 0; m < N; ++m) {{ v[m] = a(id + m); w[m] = a(id + 40 + m); }}
  {text}
  for (int m = 0; m < N; ++m) {{ r[id * {size} + m] = {write}(v[m]); r[id * {size} + N + m] = {write}(w[m]); }}
  int end = id * {size} + 2 * N;
  r[end] = {write}(x); r[end + 1] = {write}(y); r[end + 2] = n; r[end + 3] = p; r[end + 4] = q;
}}
'''


if __name__ == '__main__':
    random_shaders.main(Shader, '.comp')
