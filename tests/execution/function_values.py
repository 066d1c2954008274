#!/usr/bin/env python3
"""Compares the built-in functions of GLSL and SPIR-V with exact values, over all that they are defined for: with 32
bits, in medium precision, and in SPIR-V also with numbers that have 16 bits.

  function_values.py             runs all of them; prints those that are wrong
  function_values.py atan tanh   runs these
  function_values.py --print X   prints the shader of X

A shader gets the arguments together with the lowest and the highest result that the language allows,
and writes the bits of a result that is outside.

  ctest function_values:
"""
import math
import os
import random
import struct
import subprocess
import sys
import tempfile

import seeds
import value_modules

INF = math.inf
SMALLEST, LARGEST = 2.0 ** -126, float.fromhex('0x1.fffffep127')
SMALLEST_HALF, LARGEST_HALF = 2.0 ** -14, 65504.0


def bits(x):
    return struct.unpack('<i', struct.pack('<f', x))[0]


def to_float(x):
    try:
        return struct.unpack('<f', struct.pack('<f', x))[0]
    except OverflowError:
        return math.copysign(INF, x)


def to_half(x):
    try:
        return struct.unpack('<e', struct.pack('<e', x))[0]
    except OverflowError:
        return math.copysign(INF, x)


def quiet(function):
    """The same function, with infinities for what a float can't hold."""
    def call(*x):
        try:
            return function(*x)
        except OverflowError:
            return math.copysign(INF, x[0]) if function is math.sinh else INF
    return call


def spread(low, high, count=24):
    """Both signs where they fit, in even steps and in powers."""
    values = [low + (high - low) * i / count for i in range(count + 1)]
    values += [s * 2.0 ** e * m for e in range(-30, 31, 3) for m in (1, 1.37) for s in (1, -1)]
    return [v for v in values if low <= v <= high]


SPECIAL = [0.0, -0.0, SMALLEST, -SMALLEST, 1.0, -1.0, 1 - 2.0 ** -24, 1 + 2.0 ** -23, -1 - 2.0 ** -23,
           0.5, -0.5, 1.5, -1.5, 2.5, -2.5, 8388607.5, 16777216.0, -3e9, 1e30, -1e30, LARGEST, -LARGEST, INF, -INF]
EVERYWHERE = SPECIAL + spread(-20, 20)
POSITIVE = [x for x in SPECIAL if x > 0] + spread(0.001, 1e6)
ANGLES = [k * math.pi / 4 + d for k in range(-4, 5) for d in (-1e-3, 0, 1e-3) if abs(k * math.pi / 4 + d) <= math.pi]
UNIT = [0.0, -0.0, 1.0, -1.0, 1 - 2.0 ** -24, -1 + 2.0 ** -24, SMALLEST] + spread(-1, 1)
PAIRS = [(y, x) for y in (0.0, 1e-20, 0.3, 1.0, -1.0, -2.5, 1e10, -1e-3, 3e38, -3e38, INF, -INF)
         for x in (1.0, -1.0, 0.7, -1e-5, 1e20, -4.0, 3e38, -3e38, INF, -INF)]
FINITE_PAIRS = [(a, b) for a in (0.0, 0.5, -1.0, 3.25, -7.5, 100.0, 1e6, -1e30) for b in (1.0, -2.0, 0.125, 3.0, 2.0 ** 125)]

# Errors in units of the last place of a float and of a half, then absolute ones.
EXACT, ROUNDED = (0, 0, 0, 0), (1, 1, 0, 0)


def grows(x, *_):
    return 3 + 2 * abs(x), 1 + 2 * abs(x), 0, 0


def by_logarithm(x, *_):
    return (4, 4, 2.0 ** -21, 2.0 ** -7)


def of_power(x, y):
    error = abs(y * math.log2(x)) if x > 0 else 0
    return 16 + 8 * error, 8 + 4 * error, 0, 0


def add_sinh(x):
    grown = math.exp(min(abs(x), 80)) if abs(x) < 80 else 0
    return 8 + 4 * abs(x), 8 + 4 * abs(x), 2.0 ** -21 * (1 if grown < 8 else 0), 2.0 ** -8 * (1 if grown < 8 else 0)


def sign(x):
    return float((x > 0) - (x < 0))


def whole(function):
    return lambda x: x if math.isinf(x) or abs(x) > 2.0 ** 52 else math.copysign(float(function(x)), x)


def fract(x):
    return x - math.floor(x)


def mod(x, y):
    return x - y * math.floor(x / y)


def scale(x, y):
    value = math.ldexp(x, int(y))
    if abs(value) > LARGEST:
        raise ValueError('undefined')
    return value


TRIGONOMETRY = (0, 0, 2.0 ** -11, 2.0 ** -7)
ARC = (4096, 8, 2.0 ** -11, 2.0 ** -7)
# A row: the call, what it must give, its arguments, its error.
FUNCTIONS = {
    'sin': ('sin(x)', math.sin, ANGLES, TRIGONOMETRY),
    'cos': ('cos(x)', math.cos, ANGLES, TRIGONOMETRY),
    'tan': ('tan(x)', math.tan, spread(-1.2, 1.2), (64, 16, 2.0 ** -8, 2.0 ** -4)),
    'asin': ('asin(x)', math.asin, UNIT, ARC),
    'acos': ('acos(x)', math.acos, UNIT, ARC),
    'atan': ('atan(x)', math.atan, EVERYWHERE, (4096, 5, 0, 0)),
    'atan2': ('atan(x, y)', math.atan2, PAIRS, (4096, 8, 0, 0)),
    'sinh': ('sinh(x)', quiet(math.sinh), EVERYWHERE + [88.0, -88.0, 89.0], add_sinh),
    'cosh': ('cosh(x)', quiet(math.cosh), EVERYWHERE + [88.0, -88.0, 89.0], add_sinh),
    'tanh': ('tanh(x)', math.tanh, EVERYWHERE + [88.0, -88.0, 89.0, -100.0], (64, 16, 2.0 ** -20, 2.0 ** -8)),
    'asinh': ('asinh(x)', math.asinh, [x for x in EVERYWHERE if abs(x) < 1e18 or math.isinf(x)], by_logarithm),
    'acosh': ('acosh(x)', math.acosh, [1.0, 1e5, 1e6, 1e18] + spread(1, 60000), (8, 8, 2.0 ** -11, 2.0 ** -5)),
    'atanh': ('atanh(x)', math.atanh, spread(-0.99, 0.99), (16, 16, 2.0 ** -20, 2.0 ** -6)),
    'exp': ('exp(x)', quiet(math.exp), EVERYWHERE + [88.0, -87.0], grows),
    'exp2': ('exp2(x)', quiet(lambda x: 2.0 ** x), EVERYWHERE + [127.0, -126.0], grows),
    'log': ('log(x)', math.log, POSITIVE, by_logarithm),
    'log2': ('log2(x)', math.log2, POSITIVE, by_logarithm),
    'sqrt': ('sqrt(x)', math.sqrt, [0.0] + POSITIVE, (4, 4, 0, 0)),
    'inversesqrt': ('inversesqrt(x)', lambda x: 1 / math.sqrt(x), POSITIVE, (2, 2, 0, 0)),
    'pow': ('pow(x, y)', quiet(math.pow), [(x, y) for x in (0.01, 0.5, 1.0, 1.7, 9.0, 1000.0)
                                          for y in (0.0, 1.0, 0.5, -1.0, 2.0, 2.5, -3.0, 9.0, 60.0)], of_power),
    **{f'pow{n}': (f'pow(x, {n}.0)', lambda x, n=n: x ** n, [0.0, 1.0, 0.5, 1.7, 9.0], of_power(9, n))
       for n in range(11)},
    'abs': ('abs(x)', abs, EVERYWHERE, EXACT),
    'sign': ('sign(x)', sign, EVERYWHERE, EXACT),
    'floor': ('floor(x)', whole(math.floor), EVERYWHERE, EXACT),
    'ceil': ('ceil(x)', whole(math.ceil), EVERYWHERE, EXACT),
    'trunc': ('trunc(x)', whole(math.trunc), EVERYWHERE, EXACT),
    'round': ('round(x)', whole(round), [x for x in EVERYWHERE if x % 1 != 0.5], EXACT),
    'roundEven': ('roundEven(x)', whole(round), EVERYWHERE, EXACT),
    'fract': ('fract(x)', fract, [x for x in EVERYWHERE if abs(x) < 1e9], ROUNDED),
    'radians': ('radians(x)', math.radians, EVERYWHERE, (3, 3, 0, 0)),
    'degrees': ('degrees(x)', quiet(math.degrees), EVERYWHERE, (3, 3, 0, 0)),
    'divide': ('x / y', lambda x, y: x / y, FINITE_PAIRS, (2.5, 2.5, 0, 0)),
    'mod': ('mod(x, y)', mod, [(x, y) for x in (0.0, 0.5, 5.5, -5.5, 100.0, -0.25) for y in (1.0, 2.0, -4.0, 0.5)],
            (4, 4, 0, 0)),
    'min': ('min(x, y)', min, PAIRS, EXACT),
    'max': ('max(x, y)', max, PAIRS, EXACT),
    'step': ('step(x, y)', lambda e, x: float(x >= e), PAIRS, EXACT),
    'clamp': ('clamp(x, 0.0, 1.0)', lambda x: min(max(x, 0.0), 1.0), EVERYWHERE, EXACT),
    'smoothstep': ('smoothstep(-1.0, 3.0, x)', lambda x: (lambda t: t * t * (3 - 2 * t))(min(max((x + 1) / 4, 0), 1)),
                   EVERYWHERE, (16, 16, 2.0 ** -20, 2.0 ** -8)),
    'mix': ('mix(x, y, 0.25)', lambda x, y: x * 0.75 + y * 0.25, FINITE_PAIRS[:-5], (8, 8, 2.0 ** -18, 2.0 ** -4)),
    'length': ('length(vec2(x, y))', math.hypot, [(3.0, 4.0), (0.0, 0.0), (-1.0, 1e-9), (1e15, -1e15)], (8, 8, 0, 0)),
    'normalize': ('normalize(vec2(x, y)).x', lambda x, y: x / math.hypot(x, y),
                  [(3.0, 4.0), (-1.0, 1e-9), (1e15, -1e15), (-60.0, 80.0)], (8, 8, 0, 0)),
    'refract': ('refract(vec2(x, -sqrt(1.0 - x * x)), vec2(0.0, 1.0), 0.75).x', lambda x: 0.75 * x,
                [0.0, 0.6, 0.8, -0.6, 0.28125], (16, 16, 2.0 ** -20, 2.0 ** -8)),
    'modf': ('modf(x, whole) + 8.0 * whole', lambda x: x - math.trunc(x) + 8 * math.trunc(x),
             [0.0, 1.5, -1.5, 3.25, -0.75, 100.0], EXACT),
    'frexp': ('frexp(x, power) + 4.0 * float(power)', lambda x: math.frexp(x)[0] + 4 * math.frexp(x)[1],
              [0.0, 1.0, -1.0, 0.75, 2.0 ** -14, 1000.0, -0.1875, 2.0 ** -126, 2.0 ** 127, LARGEST], ROUNDED),
    'ldexp': ('ldexp(x, int(y))', scale,
              [(x, y) for x in (0.0, 1.0, -1.5, 2.0 ** -14, 1000.0, 2.0 ** -126, 2.0 ** 127)
               for y in (0.0, 1.0, -1.0, 12.0, -20.0, 127.0, 128.0, -126.0, 253.0, -300.0)], EXACT),
}

# Numbers of the extended instructions; below 0 opcodes.
INSTRUCTIONS = {
    'round': 1, 'roundEven': 2, 'trunc': 3, 'abs': 4, 'sign': 6, 'floor': 8, 'ceil': 9, 'fract': 10, 'radians': 11,
    'degrees': 12, 'sin': 13, 'cos': 14, 'tan': 15, 'asin': 16, 'acos': 17, 'atan': 18, 'sinh': 19, 'cosh': 20,
    'tanh': 21, 'asinh': 22, 'acosh': 23, 'atanh': 24, 'atan2': 25, 'pow': 26, 'exp': 27, 'log': 28, 'exp2': 29,
    'log2': 30, 'sqrt': 31, 'inversesqrt': 32, 'min': 37, 'max': 40, 'step': 48, 'divide': -136, 'mod': -141}


def make_bounds(value, error, is_half):
    smallest, largest, mantissa = (SMALLEST_HALF, LARGEST_HALF, 10) if is_half else (SMALLEST, LARGEST, 23)
    if math.isinf(value):
        return (largest, INF) if value > 0 else (-INF, -largest)
    unit = 2.0 ** (math.frexp(max(abs(value), smallest))[1] - 1 - mantissa)
    off = error[is_half] * unit + error[2 + is_half]
    low, high = value - off, value + off
    # Denormals may be zeros, and what is too large may be infinite.
    if abs(value) < smallest * 1.01:
        low, high = min(low, 0.0), max(high, 0.0)
    low, high = (-INF if low < -largest else low), (INF if high > largest else high)
    low, high = min(low, largest), max(high, -largest)
    return math.nextafter(to_float(low), -INF) if low > to_float(value) else to_float(low), to_float(high)


def make_rows(name, is_half):
    """Arguments, and the lowest and the highest result."""
    _, function, arguments, error = FUNCTIONS[name]
    rows = []
    for x in arguments:
        x = x if isinstance(x, tuple) else (x,)
        x = tuple(map(to_half if is_half else to_float, x))
        # Where a half becomes infinite, or a denormal, the argument is another one.
        if is_half and any(math.isinf(v) or 0 < abs(v) < SMALLEST_HALF for v in x):
            continue
        try:
            value = function(*x)
        except (ValueError, ZeroDivisionError):
            continue
        if math.isnan(value):
            continue
        low, high = make_bounds(value, error(*x) if callable(error) else error, is_half)
        rows.append((*x, low, high))
    return rows


def write_shader(name, is_half):
    rows = [[bits(v) for v in (row[0], row[-3], *row[-2:])] for row in make_rows(name, is_half)]
    count = len(rows)
    precision = 'mediump' if is_half else 'highp'
    numbers = ' '.join(str(v) for row in rows for v in row)
    return [[struct.unpack('<f', struct.pack('<i', v))[0] for v in row] for row in rows], f'''#version 310 es
// groups {count} 1 1
// buffer A i32 {numbers}
// buffer R i32 {count} * 0
// result R i32 {' '.join(['-1'] * count)}
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer A {{ ivec4 a[]; }};
layout(std430, binding = 1) buffer R {{ int r[]; }};
void main() {{
  highp vec4 row = intBitsToFloat(a[gl_WorkGroupID.x]);
  {precision} float x = row.x, y = row.y, whole;
  highp int power;
  {precision} float value = {FUNCTIONS[name][0]};
  highp float result = value;
  r[gl_WorkGroupID.x] = result >= row.z && result <= row.w ? -1 : floatBitsToInt(result) & 0x7FFFFFFF;
}}
'''


def write_glsl(folder, name, is_half):
    rows, text = write_shader(name, is_half)
    path = os.path.join(folder, f'{name}-{"mediump" if is_half else "highp"}.comp')
    with open(path, 'w') as file:
        file.write(text)
    return path, rows


def write_spirv(folder, name, precision, form=value_modules.READ, most=None):
    """Numbers of 16 bits come out of words of 16 bits. Takes `most` of the rows by chance."""
    rows, kind, opcode = make_rows(name, precision != 'f32'), 'f32', INSTRUCTIONS[name]
    rows = random.Random(name).sample(rows, min(most or len(rows), len(rows)))
    words = [[bits(v) & 0xFFFFFFFF for v in row] for row in rows]
    if precision == 'f16':
        kind = 'f16'
        words = [[*(struct.unpack('<H', struct.pack('<e', v))[0] for v in row[:-2]), *word[-2:]]
                 for row, word in zip(rows, words)]
    module = value_modules.Module(abs(opcode), [kind] * (len(rows[0]) - 2), [kind], is_extended=opcode > 0,
                                  is_relaxed=precision == 'relaxed', has_bounds=True, form=form, rows=words)
    path = os.path.join(folder, f'{name}-{precision}-{form}.comp.spv')
    value_modules.write_module(path, module, words, [[0xFFFFFFFF]] * len(rows))
    return path, [(row[0], *row[-3:]) for row in rows]


def main(*names):
    if names[:1] == ('--print',):
        print(write_shader(names[1], names[2:] == ('mediump',))[1], end='')
        return 0
    with tempfile.TemporaryDirectory() as folder:
        names = names or FUNCTIONS
        rows = dict(write_glsl(folder, name, is_half) for name in names for is_half in (False, True))
        rows.update(write_spirv(folder, name, precision) for name in names if name in INSTRUCTIONS
                    for precision in ('f32', 'relaxed', 'f16'))
        done = subprocess.run([seeds.find_tool(), *rows], stderr=subprocess.PIPE, text=True)
        for line in done.stderr.splitlines():
            path, _, problem = line.partition(': ')
            words = problem.replace(',', '').split()
            if path in rows and words[:1] == ['result'] and words[2] == 'value':
                x, y, low, high = rows[path][int(words[3])]
                value = struct.unpack('<f', struct.pack('<i', int(words[5])))[0]
                problem = f'of {x:g} and {y:g} is +-{value:.9g}, should be from {low:.9g} to {high:.9g}'
            print(f'{os.path.basename(path)}: {problem}')
        print(f'{len(rows)} functions ran' + (', not all of them right' if done.returncode else ''))
        return bool(done.returncode)


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
