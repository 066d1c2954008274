#!/usr/bin/env python3
"""Writes vertex shaders with the same text for their position, which do other things besides. Games draw the depth with one and
the colours with another: all must give the same bits. `position_modules.py` does the same with SPIR-V.

  random_positions.py 17                      prints the shaders of seed 17
  random_positions.py --run 1 200 [PROCESSES] runs these seeds; prints those with other bits

  ctest random_positions: --run 1 40
"""
import os
import random
import re
import sys
import tempfile

import seeds
from position_modules import write_modules

SHADERS = 4
HEAD = '''#version 310 es
// result gl_Position i32 8 * ?
precision highp float;
in vec4 a, b;
uniform mat4 projection, view, model;
uniform vec4 u, table[4];
uniform int rounds;
out vec4 v, w;
vec4 pick(int i, vec4 x) {
  switch (i) { case 0: return x * u; case 1: return x + a; case 2: return b; case 3: return -x; }
  return x * 0.5;
}
vec4 bend(vec4 x) {
  vec4 sum = vec4(0.0);
  for (int i = 0; i < 3; ++i) {
    if (x.z > table[i].z) continue;
    sum += a[i] * vec4(dot(table[i], x), x.yz * table[i].w + b.xy, 1.0);
  }
  return sum;
}
void main() {
  v = a;
  w = b;
'''
# What is known in front of the position, and read by others, too.
STEPS = ['mat4 whole = projection * view * model;', 'mat4 part = view * model, all = projection * part;',
         'mat3 turn = mat3(view) * mat3(model);', 'float side = step(u.x, a.y);', 'float far = length(a.xyz - u.xyz);',
         'vec3 up = normalize(b.xyz);', 'mat4 again;', 'again = projection * model;']
LEAVES = ['a', 'b', 'u', 'vec4(a.xyz, 1.0)', 'table[rounds & 3]']
FORMS = ['whole * {x}', 'all * {x}', '0.5 * part * {x}', 'projection * part * {x}', '(view + part) * {x}', 'again * {x}',
         'projection * view * model * {x}', 'view * (model * {x})', '{x} * view * model',
         'vec4((turn * {x}.xyz).xy, 0.0, 1.0)', 'vec4(turn * {x}.xyz, 1.0)', 'mix({x}, {y}, side)',
         '{x} * side + {y} * (1.0 - side)', '{x} + side * ({y} - {x})', '{x} * far * far', '{x} * side * far + {y} * far * side',
         '(far < u.w ? {x} : {y} / far)', 'vec4(normalize(up) + {x}.xyz, length(up))', 'pow(abs({x}), vec4(1.5, 2.0, 0.5, 3.0))',
         'bend({x})', 'pick(rounds, {x})', 'pick(int(a.x * 4.0), {x} + {y})', '{x} * u.x + {y} * u.x', '{x} * {y} + u',
         '{x} / u.y - {y} / u.y']
OTHERS = ['v += {x};', 'w = {x} * v;', 'v.xyz += turn * w.xyz;', 'w += whole[1] + whole[2] * v.x;', 'v.x += far + side;',
          'w.yzw -= up;', 'v = whole * w;', 'v += bend({x});', 'w = pick(rounds + 1, {x});',
          'w += {x} * far * side + v * side * far;', 'if ({x}.x > 0.2) {{ w = {y}; }} else {{ v *= far; }}',
          'for (int i = 0; i < rounds; ++i) v = sin(v * 1.3 + {x});',
          'if (b.y > u.z) for (int i = 0; i < rounds; ++i) w += table[i & 3] * {x};']

# Behind the position, what it was made of can change.
LATER = ['whole = view * whole;', 'part[1] += {x};', 'all *= part;', 'v += part * {x};', 'w = all * {x} + whole * {y};',
         'if (a.x > 0.0) whole = part;', 'for (int i = 0; i < rounds; ++i) {{ v += all * {x}; all = whole; }}']


class Shaders:
    def __init__(self, seed):
        self.random = random.Random(seed)

    def write_value(self, depth):
        if not depth:
            return self.random.choice(LEAVES)
        x, y = self.write_value(depth - 1), self.write_value(self.random.randrange(depth))
        return f'({self.random.choice(FORMS).format(x=x, y=y)})'

    def write(self):
        """The first one has nothing but its position."""
        numbers = lambda count: ' '.join(f'{self.random.uniform(-1.5, 1.5):.4f}' for _ in range(count))
        sizes = {'input a': 8, 'input b': 8, 'uniform projection': 16, 'uniform view': 16, 'uniform model': 16, 'uniform u': 4,
                 'uniform table': 16}
        values = ''.join(f'// {name} f32 {numbers(size)}\n' for name, size in sizes.items()) + '// uniform rounds i32 3\n'
        parts = [self.write_value(self.random.randint(1, 2)) for _ in range(2)]
        position = [f'vec4 first = {parts[0]};', f'gl_Position = {self.write_value(2)} + first;']
        shaders = []
        for i in range(SHADERS):
            lines = list(STEPS)
            if i % 2:  # the variable has served for something else
                lines.insert(-1, 'again = view * model; w = again * w;')
            for line in position:
                for _ in range(self.random.randint(0, 3) if i else 0):
                    x, y = (self.random.choice([*parts, *LEAVES]) for _ in range(2))
                    lines.append(self.random.choice(OTHERS).format(x=x, y=y))
                lines.append(line)
            for _ in range(self.random.randint(0, 3) if i else 0):
                x, y = (self.random.choice([*parts, *LEAVES]) for _ in range(2))
                lines.append(self.random.choice([*OTHERS, *LATER]).format(x=x, y=y))
            shaders.append(HEAD.replace('\n', '\n' + values, 1) + ''.join(f'  {line}\n' for line in lines) + '}\n')
        return shaders


def write_groups(seed):
    """Files whose positions must be equal."""
    yield {f'{seed}-{i}.vert': text for i, text in enumerate(Shaders(seed).write())}
    modules, test = write_modules(seed, SHADERS)
    yield {name: data for i, module in enumerate(modules)
           for name, data in ((f'{seed}-{i}.vert.spv', module), (f'{seed}-{i}.vert.spv.test', test))}


def run_batch(batch):
    reports = []
    with tempfile.TemporaryDirectory() as folder:
        for seed, files in ((seed, files) for seed in batch for files in write_groups(seed)):
            seeds.save(files, folder)
            names = [os.path.join(folder, name) for name in files if not name.endswith('.test')]
            done = seeds.run_limited([seeds.find_tool(), *names], 60)
            text = done.stdout + done.stderr if done else ''
            positions = re.findall('// result gl_Position i32 (.*)', text)
            if len(positions) != SHADERS or len(set(positions)) > 1:
                reports.append(f'seed {seed}, {min(files)}: ' +
                               (' | '.join(positions) if len(positions) == SHADERS else text[:500]))
    return reports


if __name__ == '__main__':
    if len(sys.argv) == 2:
        print(*Shaders(int(sys.argv[1])).write(), sep='\n')
    elif len(sys.argv) > 3:
        first, last, processes = map(int, [*sys.argv[2:], os.cpu_count()][:3])
        sys.exit(bool(seeds.run_batches(run_batch, first, last, 10, processes, 'positions')))
    else:
        sys.exit(__doc__)
