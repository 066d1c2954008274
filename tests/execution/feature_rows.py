"""Built-in functions and operators of GLSL with what they give, for random_features.py. random_shaders.py has the plain ones.

A row: text, what the arguments are, the function, and the sizes of results that it can have. '=' is the type of the result,
'1' a scalar of it; other arguments have the named kind and the result's size, or the size behind a colon. A function with
such a size takes whole vectors, any other one goes component by component. `small` are whole floats from -8 to 8.
"""
import math
import struct

from random_shaders import to_int, to_uint


def to_bits(x, form='<f'):
    return int.from_bytes(struct.pack(form, x), 'little')


def dot(a, b):
    return sum(x * y for x, y in zip(a, b))


def cross(a, b):
    return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]


def signed(x, bits):
    return x - (1 << bits) if x >> bits - 1 else x


def fields(x, bits):
    return [x >> at & (1 << bits) - 1 for at in range(0, 32, bits)]


def join(numbers, bits):
    return sum((int(x) & (1 << bits) - 1) << at * bits for at, x in enumerate(numbers))


def extract(x, first, count, is_signed=False):
    part = to_uint(x) >> first & (1 << count) - 1
    return signed(part, count) if is_signed and count else part


def insert(x, new, first, count):
    mask = (1 << count) - 1 << first
    return to_uint(x) & ~mask | to_uint(new) << first & mask


def divide(a, b, other):
    return (a & 0x7FFFFFFF) // (b & 0x7FFFFFFF) if b & 0x7FFFFFFF else other


def each(function, *values):
    """Component by component."""
    if isinstance(values[0], list):
        return [function(*v) for v in zip(*values)]
    return function(*values)


ROWS = {
    'float': [
        ('trunc({})', '=', lambda a: float(math.trunc(a))),
        ('roundEven({})', '=', lambda a: float(round(a))),
        ('fma({}, {}, {})', 'small small small', lambda a, b, c: a * b + c),
        ('mix({}, {}, 0.5)', 'small small', lambda a, b: (a + b) / 2),
        ('({} / 4.0)', 'small', lambda a: a / 4),
        ('exp2(abs({}))', 'small', lambda a: 2.0 ** abs(a)),
        ('smoothstep(-1.0, 0.0, {})', 'small', lambda a: float(a >= 0)),
        ('({}, {})', '= =', lambda a, b: b),
        # Infinities, and what nobody takes
        ('min(({} + 9.0) / float(zero), 7.0)', 'small', lambda a: 7.0),
        ('clamp(({} - 9.0) / float(zero), -5.0, 5.0)', 'small', lambda a: -5.0),
        ('(1.0 / (({} + 9.0) / float(zero)))', 'small', lambda a: 0.0),
        ('({0} > 0.0 ? sign(sqrt({0})) : {1})', 'small =', lambda a, b: 1.0 if a > 0 else b, (1,)),
        ('({0} != 0.0 ? sign(1.0 / {0}) : {1})', 'small =', lambda a, b: math.copysign(1, a) if a else b, (1,)),
        ('({0} > 0.0 ? step(-9.0, log2({0})) : {1})', 'small =', lambda a, b: 1.0 if a > 0 else b, (1,)),
        # Whole vectors
        ('dot({}, {})', 'small:3 small:3', dot, (1,)),
        ('dot({}, {})', 'small:2 small:2', dot, (1,)),
        ('cross({}, {})', 'small:3 small:3', cross, (3,)),
        ('reflect({}, vec2(0.0, 1.0))', 'small:2', lambda a: [a[0], -a[1]], (2,)),
        ('faceforward({}, {}, {})', 'small:3 small:3 small:3',
         lambda n, i, r: n if dot(r, i) < 0 else [-x for x in n], (3,)),
        ('{type}[2]({}, {})[{} & 1]', '=: =: int:1', lambda a, b, i: b if i & 1 else a),
        ('unpackHalf2x16(packHalf2x16({}))', 'small:2', lambda a: a, (2,)),
        ('floor(unpackUnorm4x8({}) + 0.5)', 'uint:1', lambda a: [float(x >= 128) for x in fields(a, 8)], (4,)),
        ('floor(unpackSnorm4x8({}) + 0.5)', 'uint:1',
         lambda a: [float(signed(x, 8) >= 64) - (signed(x, 8) <= -64) for x in fields(a, 8)], (4,)),
        ('floor(unpackUnorm2x16({}) + 0.5)', 'uint:1', lambda a: [float(x >= 32768) for x in fields(a, 16)], (2,)),
        ('uintBitsToFloat(floatBitsToUint({}))', '=', lambda a: a),
        # Matrices
        ('(mat2({}, {}) * {})', 'small:2 small:2 small:2',
         lambda a, b, c: [x * c[0] + y * c[1] for x, y in zip(a, b)], (2,)),
        ('({} * mat2x3({}, {}))', 'small:3 small:3 small:3', lambda c, a, b: [dot(c, a), dot(c, b)], (2,)),
        ('(mat2({}, {}) * mat3x2({}, {}, vec2(1.0)))[1]', 'small:2 small:2 small:2 small:2',
         lambda a, b, c, d: [x * d[0] + y * d[1] for x, y in zip(a, b)], (2,)),
        ('determinant(mat2({}, {}))', 'small:2 small:2', lambda a, b: a[0] * b[1] - a[1] * b[0], (1,)),
        ('determinant(mat3({}, {}, vec3(0.0, 0.0, 1.0)))', 'small:3 small:3',
         lambda a, b: a[0] * b[1] - a[1] * b[0], (1,)),
        ('inverse(mat2(1.0, 0.0, {}, 1.0))[1]', 'small:1', lambda a: [-a, 1.0], (2,)),
        ('outerProduct({}, {})[{} & 1]', 'small:3 small:2 int:1', lambda a, b, i: [x * b[i & 1] for x in a], (3,)),
        ('transpose(mat3x2({}, {}, {}))[1]', 'small:2 small:2 small:2', lambda a, b, c: [a[1], b[1], c[1]], (3,)),
        ('matrixCompMult(mat2({}, {}), mat2({}, {}))[1]', 'small:2 small:2 small:2 small:2',
         lambda a, b, c, d: [x * y for x, y in zip(b, d)], (2,)),
        ('mat4(mat2({}, {}))[{} & 3]', 'small:2 small:2 int:1',
         lambda a, b, i: [[*a, 0.0, 0.0], [*b, 0.0, 0.0], [0.0, 0.0, 1.0, 0.0], [0.0, 0.0, 0.0, 1.0]][i & 3], (4,)),
        ('(mat3({0}) - mat3({1}, {1}, {1}))[2]', 'small:1 small:3', lambda a, b: [-b[0], -b[1], a - b[2]], (3,)),
    ],
    'int': [
        ('(({1} & 2147483647) == 0 ? {2} : ({0} & 2147483647) / ({1} & 2147483647))', '= = =', divide, (1,)),
        ('(uint({1}) < 32u ? {0} << {1} : {2})', '= = =', lambda a, b, c: to_int(a << b) if 0 <= b < 32 else c, (1,)),
        ('(uint({1}) < 32u ? {0} >> {1} : {2})', '= = =', lambda a, b, c: a >> b if 0 <= b < 32 else c, (1,)),
        ('bitfieldExtract({}, {} & 15, {} & 15)', '=: int:1 int:1',
         lambda x, a, b: each(lambda x: extract(x, a & 15, b & 15, True), x)),
        ('bitfieldInsert({}, {}, {} & 15, {} & 15)', '=: =: int:1 int:1',
         lambda x, y, a, b: each(lambda x, y: to_int(insert(x, y, a & 15, b & 15)), x, y)),
        ('floatBitsToInt({} + 9.5)', 'small', lambda a: to_int(to_bits(a + 9.5))),
        ('abs({} >> 1)', '=', lambda a: abs(a >> 1)),
        ('clamp({}, -7, 70000)', '=', lambda a: max(-7, min(70000, a))),
        ('mix({}, {}, {})', '= = bool', lambda a, b, c: b if c else a),
        ('(~{} | {})', '= 1', lambda a, b: ~a | b),
        ('(-{})', '=', lambda a: to_int(-a)),
        ('{type}({})', 'small', int),
        ('{type}[2]({}, {})[{} & 1]', '=: =: int:1', lambda a, b, i: b if i & 1 else a),
        ('({}, {})', '= =', lambda a, b: b),
    ],
    'uint': [
        ('({1} == 0u ? {2} : {0} / {1})', '= = =', lambda a, b, c: a // b if b else c, (1,)),
        ('({1} == 0u ? {2} : {0} % {1})', '= = =', lambda a, b, c: a % b if b else c, (1,)),
        ('({1} > 31u ? {2} : {0} >> {1})', '= = =', lambda a, b, c: a >> b if b < 32 else c, (1,)),
        ('({} << ({} & 31u))', '= 1', lambda a, b: to_uint(a << (b & 31))),
        ('bitfieldExtract({}, {} & 15, {} & 15)', '=: int:1 int:1',
         lambda x, a, b: each(lambda x: extract(x, a & 15, b & 15), x)),
        ('packHalf2x16({} + 9.0)', 'small:2', lambda a: join([to_bits(x + 9, '<e') for x in a], 16), (1,)),
        ('packUnorm4x8(step(0.5, {}))', 'small:4', lambda a: join([255 * (x > 0) for x in a], 8), (1,)),
        ('packSnorm4x8(sign({}))', 'small:4', lambda a: join([127 * ((x > 0) - (x < 0)) for x in a], 8), (1,)),
        ('packUnorm2x16(step(0.5, {}))', 'small:2', lambda a: join([65535 * (x > 0) for x in a], 16), (1,)),
        ('packSnorm2x16(sign({}))', 'small:2', lambda a: join([32767 * ((x > 0) - (x < 0)) for x in a], 16), (1,)),
        ('floatBitsToUint({} - 9.5)', 'small', lambda a: to_bits(a - 9.5)),
        ('({} ^ {})', '= 1', lambda a, b: a ^ b),
        ('uint(ivec2[3]({0}, {0}, {0}).length())', 'int:2', lambda a: 3, (1,)),
        ('{type}[2]({}, {})[{} & 1]', '=: =: int:1', lambda a, b, i: b if i & 1 else a),
    ],
    'bool': [
        ('({} && {})', '= =', lambda a, b: a and b, (1,)),
        ('({} || {})', '= =', lambda a, b: a or b, (1,)),
        ('({} ^^ {})', '= =', lambda a, b: a != b, (1,)),
        ('(!{})', '=', lambda a: not a, (1,)),
        ('not({})', '=', lambda a: not a, (2, 3, 4)),
        ('any({})', 'bool:3', any, (1,)),
        ('all({})', 'bool:2', all, (1,)),
        ('any(lessThan({}, {}))', 'small:4 small:4', lambda a, b: any(x < y for x, y in zip(a, b)), (1,)),
        ('({} == {})', 'int:3 int:3', lambda a, b: a == b, (1,)),
        ('({} != {})', 'small:2 small:2', lambda a, b: a != b, (1,)),
        ('isinf(({} + 9.0) / float(zero))', 'small', lambda a: True),
        ('isinf({})', 'small', lambda a: False),
        ('isnan({})', 'small', lambda a: False),
        ('bvec2({}, {})', 'int:1 small:1', lambda a, b: [bool(a), bool(b)], (2,)),
    ],
}



# Functions that also give something through their last parameters: name, kinds of the result and of those, arguments.
OUT_ROWS = [
    ('uaddCarry({}, {}, {})', 'uint uint', 'uint uint', lambda a, b: (to_uint(a + b), a + b >> 32)),
    ('usubBorrow({}, {}, {})', 'uint uint', 'uint uint', lambda a, b: (to_uint(a - b), int(a < b))),
    ('umulExtended({}, {}, {}, {})', 'void uint uint', 'uint uint', lambda a, b: (None, a * b >> 32, to_uint(a * b))),
    ('imulExtended({}, {}, {}, {})', 'void int int', 'int int', lambda a, b: (None, a * b >> 32, to_int(a * b))),
    ('modf({} / 4.0, {})', 'float float', 'small', lambda a: math.modf(a / 4)),
    ('frexp({}, {})', 'float int', 'small', math.frexp),
]

# Results that the language leaves open, and nobody reads: kind, arguments, value, when it is open, what it is else. The last
# argument stands in its place then.
OPEN_ROWS = [
    ('int', 'int int int', '({0} & 65535) / {1}', '{1} <= 0', lambda a, b, c: (a & 65535) // b if b > 0 else c),
    ('int', 'int int int', '({0} & 65535) % {1}', '{1} <= 0', lambda a, b, c: (a & 65535) % b if b > 0 else c),
    ('uint', 'uint uint uint', '{0} / {1}', '{1} == 0u', lambda a, b, c: a // b if b else c),
    ('uint', 'uint uint uint', '{0} % {1}', '{1} == 0u', lambda a, b, c: a % b if b else c),
    ('int', 'int int int', '{0} << {1}', '{1} < 0 || {1} > 31', lambda a, b, c: to_int(a << b) if 0 <= b < 32 else c),
    ('uint', 'uint uint uint', '{0} >> {1}', '{1} > 31u', lambda a, b, c: a >> b if b < 32 else c),
    ('int', 'small int', 'int({0} * 1.0e20)', '{0} != 0.0', lambda a, b: b if a else 0),
    ('uint', 'small uint', 'uint({0})', '{0} < 0.0', lambda a, b: b if a < 0 else int(a)),
    ('float', 'small small', 'sign(sqrt({0}))', '{0} < 0.0', lambda a, b: b if a < 0 else float(a > 0)),
    ('float', 'small small', 'sign(1.0 / {0})', '{0} == 0.0', lambda a, b: math.copysign(1, a) if a else b),
]

# Atomic operations: what a variable holds before the first, what they do
ATOMICS = {'Add': (0, lambda a, b: a + b), 'Min': (70000, min), 'Max': (0, max), 'And': (-1, lambda a, b: a & b),
           'Or': (0, lambda a, b: a | b), 'Xor': (0, lambda a, b: a ^ b), 'Exchange': (0, lambda a, b: b)}


def gather(component):
    """A texture with two texels has them in both rows of a gather."""
    return lambda texels, i: [texels[n][component] for n in (0, 1, 1, 0)]


def list_samples(shown):
    """How the texels of a row are found through a sampler."""
    return [(text, shown, find) for text, find in [
        ('texelFetch({0}, ivec2({1}, 0), 0)', lambda texels, i: texels[i]),
        ('texelFetchOffset({0}, ivec2({1} + 1, 0), 0, ivec2(-1, 0))', lambda texels, i: texels[i]),
        ('texture({0}, vec2(float({1}) * 0.5 + 0.25, 0.5))', lambda texels, i: texels[i]),
        ('textureLod({0}, vec2(float({1}) * 0.5 + 0.25, 0.5), 0.0)', lambda texels, i: texels[i]),
        ('textureLodOffset({0}, vec2(0.75, 0.5), 0.0, ivec2(-1, 0))', lambda texels, i: texels[0]),
        ('textureGrad({0}, vec2(float({1}) * 0.5 + 0.25, 0.5), vec2(0.0), vec2(0.0))', lambda texels, i: texels[i]),
        ('textureProjLod({0}, vec3(float({1}) + 0.5, 1.0, 2.0), 0.0)', lambda texels, i: texels[i]),
        ('textureGather({0}, vec2(0.5))', gather(0)),
        ('textureGather({0}, vec2(0.5), 2)', gather(2))]]


def list_volume(shown):
    return [(text, shown, find) for text, find in [
        ('texelFetch({0}, ivec3(0, 0, {1}), 0)', lambda texels, i: texels[i]),
        ('texelFetchOffset({0}, ivec3(1, 0, {1} + 1), 0, ivec3(-1, 0, -1))', lambda texels, i: texels[i]),
        ('texture({0}, vec3(0.5, 0.5, float({1}) * 0.5 + 0.25))', lambda texels, i: texels[i]),
        ('textureLod({0}, vec3(0.5, 0.5, float({1}) * 0.5 + 0.25), 0.0)', lambda texels, i: texels[i]),
        ('textureLodOffset({0}, vec3(0.5, 0.5, 0.25), 0.0, ivec3(0, 0, 1))', lambda texels, i: texels[1]),
        ('textureGrad({0}, vec3(0.5, 0.5, float({1}) * 0.5 + 0.25), vec3(0.0), vec3(0.0))', lambda texels, i: texels[i]),
        ('textureProjLod({0}, vec4(1.0, 1.0, float({1}) + 0.5, 2.0), 0.0)', lambda texels, i: texels[i])]] + [
        ('ivec4(textureSize({0}, 0), {1})', 'int', lambda texels, i: [1, 1, 2, i])]


def list_cube(shown):
    """Sides of negative directions have the second texel."""
    return [(text, shown, lambda texels, i: texels[i]) for text in [
        'texture({0}, vec3(1.0 - 2.0 * float({1}), 0.25, -0.5))',
        'textureLod({0}, vec3(-0.25, 1.0 - 2.0 * float({1}), 0.5), 0.0)',
        'textureGrad({0}, vec3(-0.25, 0.5, 1.0 - 2.0 * float({1})), vec3(0.0), vec3(0.0))']] + [
        ('ivec4(textureSize({0}, 0), {1}, 0)', 'int', lambda texels, i: [1, 1, i, 0])]


def compare(texels, i):
    return [float(texels[i][0] >= 1), 0.0, 0.0, 1.0]


IMAGE = lambda texels, i: texels[i]
SIZE = [('ivec4(textureSize({0}, 0), {1}, 0)', 'int', lambda texels, i: [2, 1, i, 0])]
IMAGE_SIZE = [('ivec4(imageSize({0}), {1}, 0)', 'int', lambda texels, i: [2, 1, i, 0])]
# What can be read of an opaque variable with two texels: text, kind, what it gives. {0} is the variable, {1} an index.
READS = {
    'highp sampler2D': list_samples('float') + SIZE,
    'highp isampler2D': list_samples('int') + SIZE,
    'highp usampler2D': list_samples('uint') + SIZE,
    'highp sampler2DArray': [
        ('texelFetch({0}, ivec3(0, 0, {1}), 0)', 'float', IMAGE),
        ('texture({0}, vec3(0.5, 0.5, float({1})))', 'float', IMAGE),
        ('textureLod({0}, vec3(0.5, 0.5, float({1})), 0.0)', 'float', IMAGE)],
    'highp sampler2DShadow': [
        ('vec4(textureLod({0}, vec3(float({1}) * 0.5 + 0.25, 0.5, 1.0), 0.0), 0.0, 0.0, 1.0)', 'float', compare),
        ('vec4(texture({0}, vec3(float({1}) * 0.5 + 0.25, 0.5, 1.0)), 0.0, 0.0, 1.0)', 'float', compare)],
    'highp usampler2DArray': [
        ('texelFetchOffset({0}, ivec3(1, 0, {1}), 0, ivec2(-1, 0))', 'uint', IMAGE),
        ('texture({0}, vec3(0.5, 0.5, float({1})))', 'uint', IMAGE),
        ('uvec4(textureSize({0}, 0), {1})', 'uint', lambda texels, i: [1, 1, 2, i])],
    'highp sampler2DArrayShadow': [
        ('vec4(texture({0}, vec4(0.5, 0.5, float({1}), 1.0)), 0.0, 0.0, 1.0)', 'float', compare),
        ('vec4(textureGrad({0}, vec4(0.5, 0.5, float({1}), 1.0), vec2(0.0), vec2(0.0)), 0.0, 0.0, 1.0)', 'float', compare)],
    'highp sampler3D': list_volume('float'),
    'highp isampler3D': list_volume('int'),
    'highp samplerCube': list_cube('float'),
    'highp usamplerCube': list_cube('uint'),
    'highp samplerCubeArray': [
        ('texture({0}, vec4(0.5, -1.0, 0.25, float({1})))', 'float', IMAGE),
        ('textureLod({0}, vec4(0.5, 0.25, 1.0, float({1})), 0.0)', 'float', IMAGE),
        ('textureGrad({0}, vec4(-2.0, 0.25, 1.0, float({1})), vec3(0.0), vec3(0.0))', 'float', IMAGE),
        ('vec4(textureSize({0}, 0), {1})', 'float', lambda texels, i: [1.0, 1.0, 2.0, float(i)])],
    'highp samplerCubeShadow': [
        ('vec4(texture({0}, vec4(0.5, 1.0 - 2.0 * float({1}), -0.25, 1.0)), 0.0, 0.0, 1.0)', 'float', compare),
        ('vec4(textureGrad({0}, vec4(1.0 - 2.0 * float({1}), 0.5, -0.25, 1.0), vec3(0.0), vec3(0.0)), 0.0, 0.0, 1.0)',
         'float', compare)],
    'highp samplerCubeArrayShadow': [
        ('vec4(texture({0}, vec4(0.5, -1.0, 0.25, float({1})), 1.0), 0.0, 0.0, 1.0)', 'float', compare)],
    'highp isampler2DMS': [('texelFetch({0}, ivec2(0), {1})', 'int', IMAGE)],
    'highp sampler2DMSArray': [('texelFetch({0}, ivec3(0), {1})', 'float', IMAGE)],
    'highp sampler2DMS': [('texelFetch({0}, ivec2({1}, 0), 0)', 'float', IMAGE)],
    'highp samplerBuffer': [('texelFetch({0}, {1})', 'float', IMAGE)],
    'readonly highp image2D': [('imageLoad({0}, ivec2({1}, 0))', 'float', IMAGE), *IMAGE_SIZE],
    'readonly highp iimage2D': [('imageLoad({0}, ivec2({1}, 0))', 'int', IMAGE), *IMAGE_SIZE],
    'readonly highp uimage2D': [('imageLoad({0}, ivec2({1}, 0))', 'uint', IMAGE), *IMAGE_SIZE],
    'readonly highp image2DArray': [('imageLoad({0}, ivec3(0, 0, {1}))', 'float', IMAGE)],
    'readonly highp imageBuffer': [('imageLoad({0}, {1})', 'float', IMAGE)],
    'readonly highp image3D': [
        ('imageLoad({0}, ivec3(0, 0, {1}))', 'float', IMAGE),
        ('vec4(imageSize({0}), {1})', 'float', lambda texels, i: [1.0, 1.0, 2.0, float(i)])],
    'readonly highp iimageCube': [('imageLoad({0}, ivec3(0, 0, {1}))', 'int', IMAGE)],
    'readonly highp uimageCubeArray': [('imageLoad({0}, ivec3(0, 0, {1} + 6))', 'uint', IMAGE)],
}
# How the two texels lie there, if not in a row.
SIDES, LAYERS = [0, 1] * 3, [0] * 6 + [1] * 6
TEXEL_PLACES = {name: place for names, place in [
    ('sampler2DArray usampler2DArray sampler2DArrayShadow sampler3D isampler3D', ('1x1', [0, 1])),
    ('samplerCube usamplerCube samplerCubeShadow', ('cube1x1', SIDES)),
    ('samplerCubeArray samplerCubeArrayShadow', ('cube1x1', LAYERS)),
    ('isampler2DMS sampler2DMSArray', ('1x1*2', [0, 1])),
    ('image2DArray image3D', ('1x1', [0, 1])),
    ('iimageCube uimageCubeArray', ('1x1', SIDES * 2))] for name in names.split()}
