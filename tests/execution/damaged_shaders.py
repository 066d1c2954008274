#!/usr/bin/env python3
"""Damages GLSL shaders by chance and gives them to the compiler. It may refuse each of them with a message, or compile it,
but it must not crash, hang, take more than 4 GB, or answer with a failed check of its own.

  damaged_shaders.py 17                              prints the shader of seed 17
  damaged_shaders.py --run FIRST LAST [PROCESSES]    compiles these seeds; keeps the bad ones in damaged/

The shaders are those of examples/, programs/, shaders/ and random_fragments.py.
"""
import functools
import glob
import os
import random
import re
import sys
import tempfile

import random_fragments
import seeds
from random_modules import CHIPS

HERE = os.path.dirname(os.path.realpath(__file__))
SECONDS, BATCH = 20, 20
# That arrays of two lengths can't be compared is said as if it were the compiler's fault.
FAULTS = re.compile('.*(check in the compiler has failed: (?!Equality)|without a reason).*')
TOKEN = re.compile(r'\s+|//[^\n]*|#[^\n]*|[\w.]+|<<=|>>=|<<|>>|[-+*/%&|^<>=!]=|&&|\|\||\^\^|\+\+|--|.', re.S)
WORDS = '''0 1 -1 2 3 4 31 32 2147483647 2147483648 4294967295u 99999999999 0x 08 1e39 1e-50 .5 1. 1.5f 0u
( ) { } [ ] ; , . ? : = == + - * / % << >> & | ^ ~ ! && || ^^ ++ -- += <<=
void bool int uint float double vec2 vec3 vec4 ivec2 ivec4 uvec3 bvec4 mat2 mat3 mat4 mat2x3 mat4x2 S
sampler2D samplerCube sampler2DShadow isampler2D sampler2DArray image2D uimage2D atomic_uint samplerBuffer subpassInput
const in out inout uniform buffer shared attribute varying flat smooth centroid sample patch invariant precise coherent
readonly writeonly restrict volatile highp mediump lowp precision struct layout(std140) layout(std430) layout(binding=0)
layout(location=0) layout(location=70000) layout(binding=-1) layout(offset=3) layout(rgba8) layout(early_fragment_tests)in;
layout(local_size_x=0)in; layout(local_size_x=4096)in; layout(row_major) layout(index=1)
if else for while do switch case default break continue return discard true false main
gl_Position gl_FragCoord gl_FragDepth gl_PointSize gl_VertexID gl_InstanceID gl_FrontFacing gl_LocalInvocationID gl_in
gl_out gl_FragColor gl_FragData gl_TessLevelOuter gl_PrimitiveID gl_Layer gl_SampleMask gl_LastFragData gl_WorkGroupSize
sin abs texture textureLod texelFetch textureSize texture2D textureGather imageLoad imageStore imageSize atomicAdd
atomicCounter barrier memoryBarrier dFdx fwidth EmitVertex interpolateAtSample determinant inverse transpose length
outerProduct modf frexp umulExtended packHalf2x16 bitfieldInsert findMSB matrixCompMult any not lessThan mix clamp'''.split()
LINES = '''#version 100
#version 310 es
#version 9999999999
#extension all : require
#extension GL_EXT_shader_io_blocks : enable
#extension GL_OES_sample_variables : disable
#define x x x
#define f(a, b) a ## b
#define sin(x) f(f(x))
#undef GL_ES
#if 1 / 0
#if defined
#ifdef
#else
#endif
#elif
#line 2147483647
#line 0 -1
#error
#pragma STDGL invariant(all)
#include <x>
#
# 7
/*
\\'''.splitlines()


@functools.cache
def read_shaders():
    names = [n for e in ('vert', 'tesc', 'tese', 'geom', 'frag', 'comp') for folder in ('../../examples', 'programs', 'shaders/**')
             for n in glob.glob(f'{HERE}/{folder}/*.{e}', recursive=True)]
    shaders = []
    for name in sorted(set(names)):
        with open(name) as file:
            shaders.append((file.read(), name.rsplit('.', 1)[1]))
    return shaders


def write(seed):
    """The text and the extension of a damaged shader."""
    r = random.Random(seed)
    text, stage = (random_fragments.Fragment(seed).write(), 'frag') if r.random() < .2 else r.choice(read_shaders())
    tokens = TOKEN.findall(re.sub(r'^//.*\n', '', text, flags=re.M))
    solid = [n for n, t in enumerate(tokens) if not t.isspace()]
    names = [t for t in tokens if re.match(r'[a-zA-Z_]', t)]
    for _ in range(r.choice([1, 1, 1, 1, 2, 3, 8])):
        place, other, what = r.choice(solid), r.choice(solid), r.randrange(12)
        if what < 3:
            tokens[place] = r.choice(WORDS)
        elif what < 6:
            tokens[place] = r.choice(names)
        elif what == 6:
            tokens[place] = ''
        elif what == 7:
            tokens[place], tokens[other] = tokens[other], tokens[place]
        elif what == 8:
            tokens[place] += f' {r.choice(WORDS + names)} '
        elif what == 9:
            first, last = sorted((place, min(other, place + 30)))
            tokens[place] += ''.join(tokens[first:last])
        elif what == 10:
            tokens[place] += f'\n{r.choice(LINES)}\n'
        else:
            first, last = sorted((place, min(other, place + 30)))
            tokens[first:last] = [''] * (last - first)
    text = ''.join(tokens)
    if r.random() < .02:
        text = text[:r.randrange(len(text) + 1)]
    if r.random() < .01:  # deep and long
        word, count = r.choice(['(', '{', '[', '-', '!', 'if(true)', 'a.', '1+', 'f(', 'x?', 'struct S{']), 10 ** r.randint(3, 5)
        place = r.randrange(len(text) + 1)
        text = text[:place] + word * count + text[place:]
    return text, f'.{stage}'


def run_batch(batch):
    options = ['--chip', CHIPS[batch[0] // BATCH % len(CHIPS)], f'-O{batch[0] // BATCH % 4}']
    with tempfile.TemporaryDirectory() as folder:
        files = seeds.save_each(write, batch, folder)
        files.sort(key=lambda name: name.rsplit('.', 1)[1])  # or they would make programs
        return seeds.compile_damaged(files, options, SECONDS, 4, FAULTS)


if __name__ == '__main__':
    if sys.argv[1] == '--run':
        first, last, processes = *map(int, sys.argv[2:4]), int(sys.argv[4]) if len(sys.argv) > 4 else 2
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, processes, 'shaders')))
    print(write(int(sys.argv[1]))[0])
