#!/usr/bin/env python3
"""Compares functions and operators whose results are exact, those of integers and of bits: in GLSL with highp and
mediump, in SPIR-V with 8 to 64 bits.

  exact_values.py                runs all of them; prints those that are wrong
  exact_values.py findMSB        runs these

  ctest exact_values:
"""
import itertools
import math
import random
import struct
import subprocess
import sys
import tempfile

import seeds
import value_modules
from value_modules import Module, count_components, get_bits, split_words, write_module

FLOAT_FORMS = {16: '<e', 32: '<f'}
LARGEST = 3.4028234663852886e38


def wrap(value, kind):
    """The same bits as a number of this kind. Floats stay bits."""
    bits = get_bits(kind)
    value &= (1 << bits) - 1
    return value - (1 << bits) if kind[0] == 'i' and value >> bits - 1 else value


def to_float(value, bits=32):
    return struct.unpack(FLOAT_FORMS[bits], value.to_bytes(bits // 8, 'little'))[0]


def to_bits(value, bits=32):
    return int.from_bytes(struct.pack(FLOAT_FORMS[bits], value), 'little')


def quotient(x, y):
    return abs(x) // abs(y) * (1 if (x < 0) == (y < 0) else -1)


def find_highest(x):
    return (~x if x < 0 else x).bit_length() - 1


def find_lowest(x):
    return (x & -x).bit_length() - 1


def extract(bits, x, offset, count):
    return None if offset + count > bits else x >> offset & (1 << count) - 1


def extract_signed(bits, x, offset, count):
    field = extract(bits, x, offset, count)
    return field - (1 << count) if field and field >> count - 1 else field


def insert(bits, x, new, offset, count):
    if offset + count > bits:
        return None
    mask = (1 << count) - 1 << offset
    return x & ~mask | new << offset & mask


def reverse(bits, x):
    return int(f'{x & (1 << bits) - 1:0{bits}b}'[::-1], 2)


def shift(function):
    return lambda bits, x, y: function(x, y) if 0 <= y < bits else None


def divide(function):
    return lambda bits, x, y: function(x, y) if y else None


def split_float(bits, x):
    """A fraction with the sign of the number, and the rest."""
    x = to_float(x, bits)
    parts = (math.copysign(0.0, x), x) if math.isinf(x) else math.modf(x)
    return None if math.isnan(x) else tuple(to_bits(v, bits) for v in parts)


def take_exponent(bits, x):
    x = to_float(x, bits)
    may_lose_sign = x == 0 and math.copysign(1, x) < 0
    return (to_bits(math.frexp(x)[0], bits), math.frexp(x)[1]) if math.isfinite(x) and not may_lose_sign else None


def scale(bits, x, exponent):
    """With an exponent that is far off only what it can't change."""
    smallest, largest = (2.0 ** -14, 65504.0) if bits == 16 else (2.0 ** -126, LARGEST)
    x = to_float(x, bits)
    value = math.ldexp(x, exponent) if abs(exponent) < 500 else 0
    return to_bits(x, bits) if x == 0 else to_bits(value, bits) if smallest <= abs(value) <= largest else None


def quantize(bits, x):
    """As the GPU converts, which is towards 0."""
    value = to_float(x)
    if math.isinf(value) or abs(value) > 65504:
        return to_bits(math.copysign(math.inf, value))
    return None if 0 < abs(value) < 2 ** -14 else x if value != value else x & ~0x1FFF


def pack(width, convert):
    def call(bits, *numbers):
        fields = [convert(to_float(x)) for x in numbers]
        return None if None in fields else sum((f & (1 << width) - 1) << i * width for i, f in enumerate(fields))
    return call


def normalize(low, largest):
    """Rounds what isn't half way between two numbers."""
    def call(x):
        scaled = min(max(x, low), 1.0) * largest
        return None if x != x or abs(scaled % 1 - 0.5) < 0.01 else round(scaled)
    return call


def pack_half(x):
    half = to_bits(x, 16) if math.isinf(x) or abs(x) <= 65504 else None
    return half if half is not None and to_float(half, 16) == x and (x == 0 or abs(x) >= 2 ** -14) else None


def unpack_half(bits, x):
    halves = [to_float(x >> i & 0xFFFF, 16) for i in (0, 16)]
    return None if any(h != h or 0 < abs(h) < 2 ** -14 for h in halves) else tuple(map(to_bits, halves))


def take_known(function):
    """Minimum and maximum with one number that isn't any."""
    def call(bits, x, y):
        numbers = [v for v in (to_float(x, bits), to_float(y, bits)) if v == v]
        zeros = numbers == [0.0, 0.0]
        return to_bits(function(numbers), bits) if numbers and not zeros else None
    return call


def convert(source, target):
    """What fits exactly."""
    def call(_, x):
        value = to_float(x, get_bits(source)) if source[0] == 'f' else x
        if target[0] == 'f':
            largest = 65504 if target == 'f16' else LARGEST
            if math.isinf(value) or value != value or abs(value) > largest or 0 < abs(value) < 2 ** -14:
                return None
            new = to_bits(value, get_bits(target))
            return new if to_float(new, get_bits(target)) == value else None
        if source[0] == 'f':
            return int(value) if math.isfinite(value) and wrap(int(value), target) == int(value) else None
        return value
    return call


def spread(kind):
    """Small and large ones, with the bits next to those that matter."""
    bits = get_bits(kind)
    if kind[0] == 'f':
        numbers = [0.0, -0.0, 1.0, -1.0, 0.5, -1.5, 2.75, 127.0, -200.25, 1000.0, 32768.0, 65504.0, 2.0 ** -14, math.inf,
                   -math.inf, math.nan] + [1e9, 2.0 ** 100, 2.0 ** -126, -LARGEST, 0.3] * (bits > 16)
        return [to_bits(x, bits) for x in numbers]
    full = (1 << bits) - 1
    return [0, 1, 2, 3, 7, 10, full, full - 1, full >> 1, (full >> 1) + 1, full // 3, 0x5A & full, full - 99,
            full // 255 * 0x1E & full, full >> bits // 2, (full >> bits // 2) + 1]


FIELDS = [(o, n) for o in (0, 1, 5, 8, 15, 16, 17, 31) for n in (0, 1, 7, 8, 15, 16, 31, 32)]
EXPONENTS = [(n,) for n in (0, 1, -1, 9, -13, 40, -127, 128, 253, 5000, -5000, 2 ** 31 - 1, -2 ** 31)]
ANY, WORD, FLOATS = (8, 16, 32, 64), (32,), (16, 32)
INTEGERS = [f'{sign}{bits}' for sign in 'iu' for bits in ANY]
# A row: what GLSL says, SPIR-V's opcode, below 0 for one of the extended set, the kinds of arguments and results, the
# function, and the widths that SPIR-V has it for. No result: the languages leave it open. A kind without a width has
# these; `n` is an integer of 32 bits that has values of its own.
FUNCTIONS = {
    'add': ('p = x + y', 128, 'ii', 'i', lambda b, x, y: x + y, ANY),
    'subtract': ('p = x - y', 130, 'uu', 'u', lambda b, x, y: x - y, ANY),
    'multiply': ('p = x * y', 132, 'ii', 'i', lambda b, x, y: x * y, ANY),
    'divide': ('p = x / y', 135, 'ii', 'i', divide(quotient), ANY),
    'udivide': ('p = x / y', 134, 'uu', 'u', divide(lambda x, y: x // y), ANY),
    'umod': ('p = x % y', 137, 'uu', 'u', divide(lambda x, y: x % y), ANY),
    'srem': (None, 138, 'ii', 'i', divide(lambda x, y: x - y * quotient(x, y)), ANY),
    'smod': (None, 139, 'ii', 'i', divide(lambda x, y: x % y), ANY),
    'negate': ('p = -x', 126, 'i', 'i', lambda b, x: -x, ANY),
    'not': ('p = ~x', 200, 'i', 'i', lambda b, x: ~x, ANY),
    'shl': ('p = x << y', 196, 'iu', 'i', shift(lambda x, y: x << y), ANY),
    'shr': ('p = x >> y', 195, 'iu', 'i', shift(lambda x, y: x >> y), ANY),
    'ushr': ('p = x >> y', 194, 'uu', 'u', shift(lambda x, y: x >> y), ANY),
    'less': ('p = int(x < y)', 177, 'ii', ['bool'], lambda b, x, y: x < y, ANY),
    'uless': ('p = uint(x < y)', 176, 'uu', ['bool'], lambda b, x, y: x < y, ANY),
    'equal': ('p = int(x == y)', 170, 'ii', ['bool'], lambda b, x, y: x == y, ANY),
    'abs': ('p = abs(x)', -5, 'i', 'i', lambda b, x: abs(x), ANY),
    'sign': ('p = sign(x)', -7, 'i', 'i', lambda b, x: (x > 0) - (x < 0), ANY),
    'min': ('p = min(x, y)', -39, 'ii', 'i', lambda b, x, y: min(x, y), ANY),
    'umin': ('p = min(x, y)', -38, 'uu', 'u', lambda b, x, y: min(x, y), ANY),
    'max': ('p = max(x, y)', -42, 'ii', 'i', lambda b, x, y: max(x, y), ANY),
    'umax': ('p = max(x, y)', -41, 'uu', 'u', lambda b, x, y: max(x, y), ANY),
    'clamp': ('p = clamp(x, y, z)', -45, 'iii', 'i', lambda b, x, y, z: min(max(x, y), z) if y <= z else None, ANY),
    'uclamp': ('p = clamp(x, y, z)', -44, 'uuu', 'u', lambda b, x, y, z: min(max(x, y), z) if y <= z else None, ANY),
    'uaddCarry': ('p = uaddCarry(x, y, q)', 149, 'uu', 'uu', lambda b, x, y: (x + y, x + y >> b), ANY),
    'usubBorrow': ('p = usubBorrow(x, y, q)', 150, 'uu', 'uu', lambda b, x, y: (x - y, x < y), ANY),
    'umulExtended': ('umulExtended(x, y, q, p)', 151, 'uu', 'uu', lambda b, x, y: (x * y, x * y >> b), ANY),
    'imulExtended': ('imulExtended(x, y, q, p)', 152, 'ii', 'ii', lambda b, x, y: (x * y, x * y >> b), ANY),
    'bitfieldExtract': ('p = bitfieldExtract(x, y, z)', 202, 'inn', 'i', extract_signed, WORD),
    'ubitfieldExtract': ('p = bitfieldExtract(x, int(y), int(z))', 203, 'unn', 'u', extract, WORD),
    'bitfieldInsert': ('p = bitfieldInsert(x, y, z, w)', 201, 'iinn', 'i', insert, WORD),
    'bitfieldReverse': ('p = bitfieldReverse(x)', 204, 'i', 'i', reverse, WORD),
    'bitCount': ('p = bitCount(x)', 205, 'i', 'i', lambda b, x: bin(x & (1 << b) - 1).count('1'), WORD),
    'findLSB': ('p = findLSB(x)', -73, 'i', 'i', lambda b, x: find_lowest(x), WORD),
    'findMSB': ('p = findMSB(x)', -74, 'i', 'i', lambda b, x: find_highest(x), WORD),
    'ufindMSB': ('p = uint(findMSB(x))', -75, 'u', 'u', lambda b, x: find_highest(x), WORD),

    'modf': ('highp float t; p = floatBitsToInt(modf(intBitsToFloat(x), t)); q = floatBitsToInt(t)', -36, 'f', 'ff',
             split_float, FLOATS),
    'frexp': ('p = floatBitsToInt(frexp(intBitsToFloat(x), q))', -52, 'f', ['f', 'i32'], take_exponent, FLOATS),
    'ldexp': ('p = floatBitsToInt(ldexp(intBitsToFloat(x), y))', -53, 'fn', 'f', scale, FLOATS),
    'isnan': ('p = int(isnan(intBitsToFloat(x)))', 156, 'f', ['bool'], lambda b, x: math.isnan(to_float(x, b)), FLOATS),
    'isinf': ('p = int(isinf(intBitsToFloat(x)))', 157, 'f', ['bool'], lambda b, x: math.isinf(to_float(x, b)), FLOATS),
    'NMin': (None, -79, 'ff', 'f', take_known(min), FLOATS),
    'NMax': (None, -80, 'ff', 'f', take_known(max), FLOATS),
    'quantize': (None, 116, 'f', 'f', quantize, WORD),
    'packHalf2x16': ('p = int(packHalf2x16(intBitsToFloat(ivec2(x, y))))', -58, ['f32x2'], 'u', pack(16, pack_half), WORD),
    'packSnorm2x16': ('p = int(packSnorm2x16(intBitsToFloat(ivec2(x, y))))', -56, ['f32x2'], 'u',
                      pack(16, normalize(-1, 32767)), WORD),
    'packUnorm2x16': ('p = int(packUnorm2x16(intBitsToFloat(ivec2(x, y))))', -57, ['f32x2'], 'u',
                      pack(16, normalize(0, 65535)), WORD),
    'packSnorm4x8': ('p = int(packSnorm4x8(intBitsToFloat(ivec4(x, y, z, w))))', -54, ['f32x4'], 'u',
                     pack(8, normalize(-1, 127)), WORD),
    'packUnorm4x8': ('p = int(packUnorm4x8(intBitsToFloat(ivec4(x, y, z, w))))', -55, ['f32x4'], 'u',
                     pack(8, normalize(0, 255)), WORD),
    'unpackHalf2x16': ('highp vec2 t = unpackHalf2x16(x); p = floatBitsToUint(t.x); q = floatBitsToUint(t.y)', -62, 'u',
                       ['f32x2'], unpack_half, WORD),
    **{f'{source}-{target}': (None, 113 if source[0] == 'u' else 114, [source], [target], convert(source, target), WORD)
       for source in INTEGERS for target in INTEGERS if get_bits(source) != get_bits(target)},
    **{f'{source}-f{bits}': (None, 112 if source[0] == 'u' else 111, [source], [f'f{bits}'], convert(source, f'f{bits}'), WORD)
       for source in INTEGERS for bits in FLOATS},
    **{f'f{bits}-{target}': (None, 109 if target[0] == 'u' else 110, [f'f{bits}'], [target], convert(f'f{bits}', target), WORD)
       for target in INTEGERS for bits in FLOATS},
    'f32-f16': (None, 115, ['f32'], ['f16'], convert('f32', 'f16'), WORD),
    'f16-f32': (None, 115, ['f16'], ['f32'], convert('f16', 'f32'), WORD),
}


def get_kinds(kinds, bits):
    return ['i32' if k == 'n' else k if len(k) > 1 else f'{k}{bits}' for k in kinds]


def get_parts(kinds):
    """Vectors by their components."""
    return [k.split('x')[0] for k in kinds for _ in range(count_components(k))]


def make_rows(name, bits):
    """Arguments and what comes of them."""
    _, _, kinds, results, function, _ = FUNCTIONS[name]
    tails = {'nn': FIELDS, 'n': EXPONENTS}.get(''.join(k for k in kinds if k == 'n'), [()])
    parts = get_parts(get_kinds([k for k in kinds if k != 'n'], bits))
    count, results = len(parts) + len(tails[0]), get_parts(get_kinds(results, bits))
    rows = []
    for row in itertools.product(*(spread(k)[3 * (count > 2)::3 if count > 2 else 1] for k in parts)):
        row = tuple(wrap(x, kind) for x, kind in zip(row, parts))
        for tail in tails:
            result = function(bits, *row, *tail)
            if result is not None:
                result = result if isinstance(result, tuple) else (result,)
                rows.append((row + tail, [wrap(int(r), kind) for r, kind in zip(result, results)]))
    return rows


def make_medium_rows(name):
    """Arguments and results that need no more than 16 bits, but may get more."""
    function = FUNCTIONS[name][4]

    def is_same(arguments, expected):
        wide = function(32, *arguments)
        return list(wide if isinstance(wide, tuple) else (wide,)) == expected
    return [row for row in make_rows(name, 16) if is_same(*row)]


def has_medium_form(name):
    return FUNCTIONS[name][2][0][0] != 'f' and name != 'unpackHalf2x16'


def write_shader(folder, name, is_medium):
    statement, kinds = FUNCTIONS[name][0], FUNCTIONS[name][2]
    rows = make_medium_rows(name) if is_medium else make_rows(name, 32)
    precision = 'mediump' if is_medium else 'highp'
    size, count = len(rows[0][0]), len(rows[0][1])
    word = 'uint' if kinds[0] == 'u' else 'int'
    reads = ' '.join(f'{precision} {word} {v} = {word}(a[{size}u * i + {n}u]);' for n, v in enumerate('xyzw'[:size]))
    writes = ' '.join(f'highp {word} r{v} = {v}; r[{count}u * i + {n}u] = int(r{v});' for n, v in enumerate('pq'[:count]))
    path = f'{folder}/{name}-{precision}.comp'
    with open(path, 'w') as file:
        file.write(f'''#version 310 es
// groups {len(rows)} 1 1
// buffer A i32 {' '.join(str(wrap(v, 'i32')) for row, _ in rows for v in row)}
// buffer R i32 {len(rows) * count} * 0
// result R i32 {' '.join(str(wrap(v, 'i32')) for _, row in rows for v in row)}
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer A {{ int a[]; }};
layout(std430, binding = 1) buffer R {{ int r[]; }};
void main() {{
  uint i = gl_WorkGroupID.x;
  {reads}
  {precision} {word} p, q;
  {statement};
  {writes}
}}
''')
    return path


def write_spirv(folder, name, bits, is_relaxed=False, form=value_modules.READ, most=None):
    """Takes `most` of the rows by chance."""
    _, opcode, kinds, results, _, _ = FUNCTIONS[name]
    kinds, results = get_kinds(kinds, bits), get_kinds(results, bits)

    def split(numbers, kinds):
        # A number that is shorter than its word comes back with zeros.
        return [w for v, kind in zip(numbers, get_parts(kinds))
                for w in split_words(v & (1 << get_bits(kind)) - 1, get_bits(kind))]
    rows = [(split(row, kinds), split(expected, results))
            for row, expected in (make_medium_rows(name) if is_relaxed else make_rows(name, bits))]
    arguments, expected = zip(*random.Random(name).sample(rows, min(most or len(rows), len(rows))))
    path = f'{folder}/{name}-{"relaxed" if is_relaxed else bits}-{form}.comp.spv'
    module = Module(abs(opcode), kinds, results, is_extended=opcode < 0, is_relaxed=is_relaxed, form=form, rows=arguments)
    write_module(path, module, arguments, expected)
    return path


def main(*names):
    with tempfile.TemporaryDirectory() as folder:
        paths = []
        for name in names or FUNCTIONS:
            is_medium = FUNCTIONS[name][0] and has_medium_form(name)
            if FUNCTIONS[name][0]:
                paths += [write_shader(folder, name, is_medium=False)]
            if is_medium:
                paths += [write_shader(folder, name, is_medium=True), write_spirv(folder, name, 32, is_relaxed=True)]
            paths += [write_spirv(folder, name, bits) for bits in FUNCTIONS[name][-1]]
        done = subprocess.run([seeds.find_tool(), *paths], stderr=subprocess.PIPE, text=True)
        print(done.stderr.replace(folder + '/', ''), end='')
        print(f'{len(paths)} functions ran' + (', not all of them right' if done.returncode else ''))
        return bool(done.returncode)


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
