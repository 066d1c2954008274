#!/usr/bin/env python3
"""Writes fragment shaders that read random uniform blocks and storage buffers, and runs them.

  random_blocks.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...]

Each number in a block has a value of its own, at the place that std140 or std430 gives it. The shader gives 0, or the
value that it didn't find. Shaders that go wrong stay in the current folder.
"""
import os
import random
import struct
import subprocess
import sys
import tempfile


class Type:
    """A scalar, vector, matrix, structure, or an array of one of them."""

    def __init__(self, rng, depth, structures):
        kind = rng.random()
        self.element, self.count, self.members = None, 0, None
        if depth and kind < .25:
            self.element, self.count = Type(rng, depth - 1, structures), rng.randint(1, 4)
            self.name = self.element.name
        elif depth and kind < .4:
            self.members = [(f'm{i}', Type(rng, depth - 1, structures)) for i in range(rng.randint(1, 4))]
            self.name = f'S{len(structures)}'
            structures.append(self)
        elif kind < .6:
            self.columns, self.rows, self.base = rng.randint(2, 4), rng.randint(2, 4), 'float'
            self.name = f'mat{self.columns}x{self.rows}'
        else:
            self.columns, self.rows, self.base = 1, rng.randint(1, 4), rng.choice(['float', 'int', 'uint'])
            prefix = {'float': '', 'int': 'i', 'uint': 'u'}[self.base]
            self.name = self.base if self.rows == 1 else f'{prefix}vec{self.rows}'

    def declare(self, name):
        sizes, t = '', self
        while t.element:
            sizes, t = f'{sizes}[{t.count}]', t.element
        return f'{t.name} {name}{sizes}'

    def layout(self, is_140, row_major):
        """(alignment, size) in words."""
        if self.element:
            align, size = self.element.layout(is_140, row_major)
            if is_140:
                align = -(-align // 4) * 4
            return align, self.count * (-(-size // align) * align)
        if self.members:
            align, place = 1, 0
            for _, t in self.members:
                a, size = t.layout(is_140, row_major)
                align, place = max(align, a), -(-place // a) * a + size
            if is_140:
                align = -(-align // 4) * 4
            return align, -(-place // align) * align
        if self.columns > 1:
            vectors, width = (self.rows, self.columns) if row_major else (self.columns, self.rows)
            stride = 4 if is_140 or width > 2 else width
            return stride, vectors * stride
        return (4 if self.rows == 3 else self.rows), self.rows

    def scalars(self, is_140, row_major, place, path):
        """(path, base type, word) of each number."""
        if self.element:
            align, size = self.layout(is_140, row_major)
            for i in range(self.count):
                yield from self.element.scalars(is_140, row_major, place + i * size // self.count, f'{path}[{i}]')
        elif self.members:
            for name, t in self.members:
                align, size = t.layout(is_140, row_major)
                place = -(-place // align) * align
                yield from t.scalars(is_140, row_major, place, f'{path}.{name}')
                place += size
        elif self.columns > 1:
            width = self.columns if row_major else self.rows
            stride = 4 if is_140 or width > 2 else width
            for c in range(self.columns):
                for r in range(self.rows):
                    yield f'{path}[{c}][{r}]', 'float', place + (r * stride + c if row_major else c * stride + r)
        else:
            for r in range(self.rows):
                yield path + (f'.{"xyzw"[r]}' if self.rows > 1 else ''), self.base, place + r


def write(seed):
    rng = random.Random(seed)
    tests, declarations, body, value = [], '', '', 0
    structures = []
    for number in range(rng.randint(1, 3)):
        is_buffer, row_major = rng.random() < .4, rng.random() < .4
        is_140 = not is_buffer or rng.random() < .4
        members = [Type(rng, 2, structures) for _ in range(rng.randint(1, 5))]
        copies = rng.randint(2, 3) if rng.random() < .25 else 0
        qualifiers = f'{"std140" if is_140 else "std430"}, {"row_major" if row_major else "column_major"}'
        lines = ''.join(f'  {t.declare(f"b{number}_{i}")};\n' for i, t in enumerate(members))
        instance = f' i{number}' + (f'[{copies}]' if copies else '') if copies or rng.random() < .5 else ''
        declarations += (f'layout({qualifiers}{f", binding = {4 * number}" if is_buffer else ""}) '
                         f'{"readonly buffer" if is_buffer else "uniform"} B{number} {{\n{lines}}}{instance};\n')
        for copy in range(copies or 1):
            words, place = {}, 0
            for i, t in enumerate(members):
                align, size = t.layout(is_140, row_major)
                place = -(-place // align) * align
                owner = f'i{number}' + (f'[{copy}]' if copies else '') + '.' if instance else ''
                for path, base, word in t.scalars(is_140, row_major, place, f'{owner}b{number}_{i}'):
                    value += 1
                    words[word] = (base, value)
                    if rng.random() < .3: # an index that the compiler doesn't know
                        head, sep, tail = path.rpartition('[')
                        if sep and not (copies and head == f'i{number}'):
                            path = f'{head}[zero + {tail}'
                    body += f'  if ({path} != {base}({value})) colour = {value}.0;\n'
                place += size
            given = []
            for word in range(place):
                base, v = words.get(word, ('float', 0))
                given.append(str(struct.unpack('<I', struct.pack('<f', v))[0] if base == 'float' else v))
            name = f'B{number}' + (f'[{copy}]' if copies else '')
            tests.append((is_buffer, name, given))
    text = '#version 320 es\n// result colour f32 0\n// uniform zero i32 0\n'
    for is_buffer, name, given in tests:
        text += f'// {"buffer" if is_buffer else "uniform"} {name} i32 {" ".join(given)}\n'
    text += 'precision highp float;\nprecision highp int;\nuniform int zero;\nout float colour;\n'
    for s in structures:
        text += f'struct {s.name} {{\n' + ''.join(f'  {t.declare(n)};\n' for n, t in s.members) + '};\n'
    return text + declarations + 'void main() {\n  colour = 0.0;\n' + body + '}\n'


def main(tool, first, count, *options):
    wrong = 0
    arguments = [part for option in options for part in ('--option', option)]
    for seed in range(int(first), int(first) + int(count)):
        with tempfile.TemporaryDirectory() as folder:
            name = os.path.join(folder, f'b{seed}.frag')
            with open(name, 'w') as file:
                file.write(write(seed))
            run = subprocess.run([tool, *arguments, name], capture_output=True, text=True)
            if run.returncode:
                wrong += 1
                with open(os.path.basename(name), 'w') as file:
                    file.write(write(seed))
                print(f'{seed}: {(run.stdout + run.stderr).strip()[:300]}')
    print(f'{count} shaders, {wrong} wrong')
    return bool(wrong)


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
