#!/usr/bin/env python3
"""Compares what functions and operators give for constants with what the GPU computes: as a constant of the language, as a
specialization constant and as a variable with a known value, for scalars and vectors; in SPIR-V with all widths.

  constant_values.py             runs all of them with some arguments; prints those that are wrong
  constant_values.py --all       with all arguments
  constant_values.py atan tanh   runs these
  constant_values.py --chip X    for this chip
  constant_values.py --print X   prints the shaders of X

A constant may only differ from what the GPU computes within the limits of the language. Where that leaves the value open it must
be the GPU's all the same, and where the GPU gives the exact value so must the compiler.

  ctest constant_values:
"""
import math
import os
import random
import re
import struct
import subprocess
import sys
import tempfile

import exact_values
import function_values
import seeds
from function_values import FUNCTIONS, bits, make_bounds, to_float, to_half
from value_modules import CHOSEN, CONSTANT

ROWS = 4  # in a shader: a vector
FORMS = ['constant', 'specialization constant', 'known variable']
# For these arguments the languages say nothing, or the tables have no rows, though shaders do.
OPEN = {'smoothstep(x, y, x * 0.25)': [(1, 0), (0.5, 0.25)], 'clamp(x, 1.0, 0.0)': [(0.5, 0), (7, 0)], 'mod(x, y)': [(-7, 4), (6, 2), (5, -4)],
        'x / y': [(1, 0), (-1, 0)], 'log2(x)': [(2 ** n, 0) for n in range(1, 17)], 'exp2(x)': [(n, 0) for n in range(1, 16)], 'fma(x, y, -x * y)': [(0.1, 0.3)],
        'x * y * 1e20': [(1e-20, 1e-20)], 'x + y': [(0.1, 0.2), (1, 1e-9)], 'x * y': [(1e-20, 1e-20), (3e38, 10), (0.1, 3)],
        'max(x, y)': [(math.nan, 1), (1, math.nan)], 'min(x, y)': [(math.nan, 1), (1, math.nan)]}


def show(x):
    return f'intBitsToFloat({bits(x)})' if math.isinf(x) or math.isnan(x) else repr(float(x))


def list_calls():
    """Calls with their arguments, the exact result and its limits with 32 and 16 bits; None for one that is open."""
    calls = {}
    for call, function, arguments, error in FUNCTIONS.values():
        if 'whole' in call or 'power' in call:  # these give two results
            continue
        for row in arguments:
            row = tuple(map(to_float, row if isinstance(row, tuple) else (row,)))
            try:
                value, off = function(*row), error(*row) if callable(error) else error
                limits = [make_bounds(value, off, is_half) for is_half in (False, True)]
                calls.setdefault(call, []).append(((row + (0.0,))[:2], (value, limits)))
            except (ValueError, ZeroDivisionError):
                pass
    for call, arguments in OPEN.items():
        calls.setdefault(call, []).extend((tuple(map(to_float, row)), None) for row in arguments)
    return calls


def write_floats(call, rows, precision):
    """A shader that gives 0 for each form of each row that is right."""
    size = len(rows)
    shapes = [False, True] if size > 1 and not re.search(r'vec|pow\(x, \d', call) else [False]
    lines, constants, words = [], [], []
    for row, expected in rows:
        exact, limits = expected or (math.nan, [(math.nan, math.nan)] * 2)
        # Nobody has to get others right, and powers go several ways.
        exact = exact if to_float(exact) == exact and not call.startswith('pow') else math.nan
        words += [*map(bits, (*row, exact, 0.0, *limits[precision == 'mediump'], 0.0, 0.0))]
    for i, (row, _) in enumerate(rows):
        for letter, x in zip('xy', row):
            constants.append(f'// constant {len(constants) + 1} i32 {bits(x)}')
            lines.append(f'layout(constant_id = {len(constants)}) const highp int {letter}{i} = 0;')

    def set_arguments(form, vector):
        kind = f'{precision} {f"vec{size}" if vector else "float"}'
        for letter, n in (('x', 0), ('y', 1)):
            values = [f'intBitsToFloat({letter}{i})' if form == 1 else show(rows[i][0][n]) for i in chosen]
            value = f'vec{size}({", ".join(values)})' if vector else values[0]
            yield f'{"" if form == 2 else "const "}{kind} {letter} = {value};'

    body, names = [], []
    for vector in shapes:
        for chosen in [range(size)] if vector else [[i] for i in range(size)]:
            text = call.replace('int(', f'ivec{size}(') if vector else call
            for form in range(3):
                kind = f'vec{size}' if vector else 'float'
                constant = 'const ' if form == 0 else ''
                results = ' '.join(f'check({len(names) + n}, {i}, {f"v[{n}]" if vector else "v"});' for n, i in enumerate(chosen))
                names += [(FORMS[form], 'vector' if vector else 'scalar', i) for i in chosen]
                body.append(f'  {{ {" ".join(set_arguments(form, vector))} {constant}{precision} {kind} v = {text}; {results} }}')
    newline = '\n'
    return names, f'''#version 320 es
// run --option GLAPIType=1
// groups 1 1 1
{newline.join(constants)}
// buffer A i32 {' '.join(map(str, words))}
// buffer R i32 {len(names)} * 7
// result R i32 {len(names)} * 0
precision highp float; precision highp int;
layout(local_size_x = 1) in;
{newline.join(lines)}
layout(std430, set = 0, binding = 0) buffer A {{ vec4 a[]; }};
layout(std430, set = 0, binding = 1) buffer R {{ int r[]; }};
bool isNumber(highp float x) {{ return (floatBitsToInt(x) & 0x7FFFFFFF) <= 0x7F800000; }} // the compiler may take all for numbers
void check(int place, int row, highp float value) {{
  highp vec4 known = a[2 * row], limits = a[2 * row + 1];
  {precision} float x = known.x, y = known.y, result = {call};
  highp float computed = result;
  bool isSame = value == computed || !(isNumber(value) || isNumber(computed));
  bool isNear = value >= limits.x && value <= limits.y && computed != known.z;
  r[place] = isSame || isNear ? 0 : floatBitsToInt(value) == 0 ? 1 : floatBitsToInt(value);
}}
void main() {{
{newline.join(body)}
}}
'''


def write_integers(name, rows):
    """The same for operations on integers and bits, whose results are known."""
    statement, kinds = exact_values.FUNCTIONS[name][0], exact_values.FUNCTIONS[name][2]
    word = 'uint' if kinds[0] == 'u' else 'int'
    results = len(rows[0][1])
    lines, constants, body, names, expected = [], [], [], [], []
    for i, (row, values) in enumerate(rows):
        for letter, x in zip('xyzw', row):
            constants.append(f'// constant {len(constants) + 1} i32 {exact_values.wrap(x, "i32")}')
            lines.append(f'layout(constant_id = {len(constants)}) const highp int {letter}{i} = 0;')
        for form in range(3):
            is_constant = form == 0 and re.fullmatch(r'p = [^;]*', statement) and results == 1
            if form == 0 and not is_constant:
                continue
            arguments = ' '.join(f'{"const " if form < 2 else ""}highp {word} {letter} = '
                                 f'{word}({f"{letter}{i}" if form == 1 else show_integer(x)});' for letter, x in zip('xyzw', row))
            variables = '' if is_constant else f'highp {word} p, q; '
            body.append(f'  {{ {arguments} {variables}{f"const highp {word} " if is_constant else ""}{statement}; '
                        + ' '.join(f'r[{len(names) + n}] = int({"pq"[n]});' for n in range(results)) + ' }')
            names += [(FORMS[form], 'integer', i)] * results
            expected += [exact_values.wrap(v, 'i32') for v in values]
    newline = '\n'
    return names, f'''#version 320 es
// run --option GLAPIType=1
// groups 1 1 1
{newline.join(constants)}
// buffer R i32 {len(names)} * 7
// result R i32 {' '.join(map(str, expected))}
layout(local_size_x = 1) in;
{newline.join(lines)}
layout(std430, set = 0, binding = 1) buffer R {{ int r[]; }};
void main() {{
{newline.join(body)}
}}
'''


def show_integer(x):
    return '-2147483647 - 1' if x == -2 ** 31 else f'{x}u' if x > 2 ** 31 - 1 else str(x)


def write_shaders(wanted, all_rows):
    """(name, rows, names of the results, text)"""
    for call, rows in list_calls().items():
        if wanted and not any(call.startswith(name) for name in wanted):
            continue
        r = random.Random(call)
        known, more = [row for row in rows if row[1]], [row for row in rows if not row[1]]
        rows = rows if all_rows else r.sample(known, min(ROWS, len(known))) + more
        for precision in ('highp', 'mediump'):
            usable = [row for row in rows if precision == 'highp' or all(to_half(x) == x and math.isfinite(x) for x in row[0])]
            for n in range(0, len(usable), ROWS):
                part = usable[n:n + ROWS]
                yield f'{precision} {call}', part, *write_floats(call, part, precision)
    for name, function in exact_values.FUNCTIONS.items():
        if not function[0] or (wanted and name not in wanted):
            continue
        rows = exact_values.make_rows(name, 32)
        rows = rows if all_rows else random.Random(name).sample(rows, min(2 * ROWS, len(rows)))
        for n in range(0, len(rows), 4 * ROWS):
            part = rows[n:n + 4 * ROWS]
            yield name, part, *write_integers(name, part)


def write_modules(folder, wanted, all_rows):
    """The same in SPIR-V: constants of the module, and those that the driver gives. Only some of them without all_rows."""
    kinds = [(function_values.write_spirv, name, kind) for name in function_values.INSTRUCTIONS for kind in ('f32', 'relaxed', 'f16')]
    kinds += [(exact_values.write_spirv, name, bits) for name, function in exact_values.FUNCTIONS.items() for bits in function[-1]]
    for write, name, kind in kinds:
        if not wanted or name in wanted:
            for form in (CONSTANT, CHOSEN) if all_rows or wanted else [random.Random(f'{name} {kind}').choice([CONSTANT, CHOSEN])]:
                path = write(folder, name, kind, form=form, most=None if all_rows else 2 * ROWS)
                yield path if isinstance(path, str) else path[0]


def report(line, shaders):
    """What zgpu-exec says about a result, in words of the shader."""
    path, _, problem = line.partition(': ')
    words = problem.replace(',', '').split()
    number = os.path.basename(path).split('.')[0]
    if not number.isdigit() or words[:1] != ['result'] or words[2:3] != ['value']:
        return line
    name, rows, names, _ = shaders[int(number)]
    form, shape, row = names[int(words[3])]
    value = int(words[5])
    shown = value if shape == 'integer' else f'{struct.unpack("<f", struct.pack("<i", value))[0]:.9g}'
    return f'{name} of {rows[row][0]} as a {form} ({shape}) is {shown}'


def main(*words):
    words, options = list(words), []
    if '--chip' in words:
        place = words.index('--chip')
        options, words = words[place:place + 2], words[:place] + words[place + 2:]
    flags, names = {w for w in words if w[0] == '-'}, [w for w in words if w[0] != '-']
    shaders = list(write_shaders(names, '--all' in flags))
    if '--print' in flags:
        print(*(text for *_, text in shaders), sep='\n')
        return 0
    with tempfile.TemporaryDirectory() as folder:
        paths = [f'{folder}/{n}.comp' for n in range(len(shaders))]
        for path, (*_, text) in zip(paths, shaders):
            with open(path, 'w') as file:
                file.write(text)
        paths += write_modules(folder, names, '--all' in flags)
        done = subprocess.run([seeds.find_tool(), *options, '--option', 'GLAPIType=1', *paths], stderr=subprocess.PIPE, text=True)
        for line in done.stderr.splitlines():
            print(report(line, shaders).replace(folder + '/', ''))
    print(f'{len(paths)} shaders ran' + (', not all of them right' if done.returncode else ''))
    return bool(done.returncode)


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
