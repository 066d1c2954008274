#!/usr/bin/env python3
"""Does zgpu-exec find what is wrong with a folder of tests, and say where?

  wrong_tests.py    runs each folder of the table; prints what zgpu-exec doesn't say

  ctest wrong_tests:
"""
import subprocess
import sys
import tempfile

import seeds

HEAD = '#version 310 es\n'
DOUBLE = '''layout (local_size_x = 1) in;
layout (std430, binding = 0) buffer B { int b[]; };
void main() { b[0] *= 2; }
'''
RIGHT = '// buffer B i32 3\n// result B i32 6\n'
VERTEX = '// input a f32 1\nin float a; out float v; void main() { v = a; gl_Position = vec4(a); }'
FRAGMENT = '// result o f32 2\nprecision highp float; in float v; out float o; void main() { o = v + 1.; }'

STORES_INFINITY = '''; kernel run
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @run(i32 addrspace(1)* %out) "kernel" {
  store i32 2139095040, i32 addrspace(1)* %out
  ret void
}
'''

# What stands in the folder, and what zgpu-exec says about it. Nothing is wrong when that ends with "0 wrong".
FOLDERS = [
    ({'a.comp': HEAD + RIGHT + DOUBLE, 'b/a.comp': HEAD + RIGHT + DOUBLE}, ['2 runs, 0 wrong']),
    ({'a.vert': HEAD + VERTEX, 'a.frag': HEAD + FRAGMENT}, ['1 runs, 0 wrong']),
    ({'a.comp': HEAD + '// run\n// run --chip p110v1 -O0\n' + RIGHT + DOUBLE}, ['2 runs, 0 wrong']),
    ({'a.comp': HEAD + RIGHT.replace('6', '7') + DOUBLE, 'b.comp': HEAD + RIGHT + DOUBLE},
     ['wrong: zgpu-exec a.comp\n', '2 runs, 1 wrong']),
    ({'a.comp': HEAD + '// run --chip q999v1\n' + RIGHT + DOUBLE}, ['wrong: zgpu-exec --chip q999v1 a.comp\n', 'there is none']),
    ({'a.comp': HEAD + '// run --switch none=1\n' + RIGHT + DOUBLE}, ['--switch none=1: there is none', '1 wrong']),
    ({'a.comp': HEAD + '// run --seconds 1\n' + '// buffer B i32 0 0\n// result B i32 0\n' + DOUBLE.replace('b[0] *= 2', 'while (b[0] >= 0) b[1]++')},
     ['1 wrong']),
    ({'a.comp': HEAD + RIGHT + '// uniform tmie f32 1\n' + DOUBLE}, ['its test names tmie', '1 wrong']),
    ({'a.comp': HEAD + RIGHT.replace('6', '?') + DOUBLE}, ['the shader gives\n// result B i32 6\n', '1 wrong']),
    ({'a.comp': HEAD + RIGHT.replace(' 3', ' 3 4').replace(' 6', ' ? 4') + DOUBLE}, ['1 runs, 0 wrong']),
    ({'a.comp': HEAD + RIGHT.replace(' 3', ' 3 4').replace(' 6', ' ? 5') + DOUBLE}, ['value 1 is 4, should be 5', '1 wrong']),
    ({'a.comp': HEAD + RIGHT.replace('i32 3', 'i32 ?') + DOUBLE}, ["can't be read", '1 wrong']),
    ({'a.vert': HEAD + '// capture v v[1]\n// result captured f32 1\nout float v[2]; void main() { v[0] = v[1] = 1.; gl_Position = vec4(1); }'},
     ['captures v[1] twice', '1 wrong']),
    ({'a.vert': HEAD + '// capture v\n// result captured f32 1\nout vec4 v[17]; void main() { v[0] = v[16] = gl_Position = vec4(1); }'},
     ['captures 68 components, 64 are possible', '1 wrong']),
    ({'a.comp': HEAD + '// run --option EnableAliasTR=1\n' + RIGHT + DOUBLE}, ['there is no option EnableAliasTR', '1 wrong']),
    ({'a.comp': HEAD + RIGHT.replace('result B i32', 'result B') + DOUBLE}, ["can't be read", 'result B 6', '1 wrong']),
    ({'a.comp': HEAD + '// buffer B f32 3 4\n// result B f32 inf -inf\n' + DOUBLE.replace('int b', 'float b').replace('2;', '2.;')},
     ['value 0 is 6, should be inf', 'value 1 is 4, should be -inf', '1 wrong']),
    ({'a.ll': '; groups 1 1 1\n; pointer 0 f32 0\n; result 0 f32 7\n' + STORES_INFINITY}, ['value 0 is inf, should be 7', '1 wrong']),
    ({'a.frag': HEAD + '// texture t 2x1 0.5 | 1\n// result o f32 1\nprecision highp float; uniform sampler2D t; out float o; void main() { o = texture(t, vec2(.7)).x; }'},
     ["can't be read", 'texture t 2x1', '1 wrong']),
    ({'a.txt': 'text'}, ['no programs']),
]


def run(files):
    with tempfile.TemporaryDirectory() as folder:
        for name, text in files.items():
            if '/' in name:
                subprocess.run(['mkdir', '-p', f'{folder}/{name.split("/")[0]}'], check=True)
            with open(f'{folder}/{name}', 'w', encoding='utf-8') as file:
                file.write(text)
        done = subprocess.run([seeds.find_tool(), folder], capture_output=True, text=True)
    return done.returncode, (done.stderr + done.stdout).replace(folder + '/', '')


def main():
    is_wrong = False
    for files, expected in FOLDERS:
        code, text = run(files)
        missing = [part for part in expected if part not in text]
        if missing or bool(code) != (not expected[-1].endswith(' 0 wrong')):
            print(f'{files}\nends with {code} and lacks {missing}:\n{text}')
            is_wrong = True
    return is_wrong


if __name__ == '__main__':
    sys.exit(main())
