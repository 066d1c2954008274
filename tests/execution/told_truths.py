#!/usr/bin/env python3
"""Do the commands say what is so?

  told_truths.py    runs each row of the table; prints what a command should have said, and what it says

  ctest told_truths:
"""
import concurrent.futures
import os
import re
import subprocess
import sys
import tempfile

import seeds

HEAD = '#version 310 es\n'
VERTEX = HEAD + 'in vec4 a; out vec4 v; void main() { v = a; gl_Position = a; }'
SLOW_FRAGMENT = HEAD + '''// input a f32 1 1 1 1
// uniform n i32 100
// result o f32 0.17 0.17 0.17 0.17
// near 0.01
precision highp float; uniform int n; in vec4 v; out vec4 o; void main() { o = v; for (int i = 0; i < n; i++) o = sin(o); }'''

FRAGMENT = HEAD + '// result o float 9 9\nprecision highp float;\n'
BLOCK = HEAD + '''// uniform %s f32 0.25
// result o f32 0.25
precision highp float; layout(std140) uniform Camera { float zoom; } cam; out float o; void main() { o = cam.zoom; }'''
COUNTERS = HEAD + '''// result A i32 0
layout(local_size_x = 1) in; layout(binding = 2, offset = 12) uniform atomic_uint dead;
layout(std430, binding = 0) buffer A { uint a; }; void main() { a = atomicCounterIncrement(dead); }'''
IMAGE = HEAD + '''// image i 1x1 0 0 0 0
// result i f32 1 1 1 1
layout(local_size_x = 8, local_size_y = 8) in; layout(rgba8, binding = 0) writeonly uniform highp image2D i;
void main() { imageStore(i, ivec2(gl_GlobalInvocationID.xy), vec4(1)); }'''
CALLS = {'a.frag': HEAD + 'precision highp float; in vec2 v; uniform vec4 u; out vec4 o;\nvoid main() { o = vec4(dot(u, v) + dot(u, u)); }'}
TEXTURES = [f't{n}' for n in range(17)]
SAMPLERS = HEAD + (f'precision highp float; uniform sampler2D {", ".join(TEXTURES)}; out vec4 o;\nvoid main() '
                   f'{{ o = {" + ".join(f"texture({name}, vec2(0))" for name in TEXTURES)}; }}')


def wrong(text):
    return {'a.frag': HEAD + 'precision highp float; out float o;\n' + text}


# The files of a folder, a command in it, the exit code, and what it says: patterns that must be there, and behind a ! those that
# mustn't.
ROWS = [
    ({'a.vert': VERTEX, 'a.frag': SLOW_FRAGMENT}, 'zgpu-exec --cycles=table a.vert a.frag', 0, [r'^a.vert\t\d\d?\t', r'^a.frag\t\d{4}\t']),
    ({'a.vert': VERTEX}, 'zgpu-exec a.vert', 0, ['compiled, but not run']),
    ({'a.frag': FRAGMENT + 'out float o; void main() { o = 1.; }'}, 'zgpu-exec a.frag', 1, ["can't be read.*result o float 9 9"]),
    ({'a.frag': BLOCK % 'cam.zoom'}, 'zgpu-exec a.frag', 0, ['!.']),
    ({'a.frag': BLOCK % 'Camera.zoom'}, 'zgpu-exec a.frag', 0, ['!.']),
    ({'a.frag': BLOCK % 'cam.zom'}, 'zgpu-exec a.frag', 1, ["its test names cam.zom, which isn't in the shader"]),
    ({'a.comp': COUNTERS, 'a.frag': BLOCK % 'cam.zoom'}, 'zgpu-exec .', 0, ['^2 runs, 0 wrong']),
    ({'a.comp': COUNTERS}, 'ln -s . again && zgpu-exec .', 0, ['^1 runs, 0 wrong']),
    ({'a.comp': COUNTERS}, 'zcc a.comp', 0, ['^// counter +atomic_uint dead +binding 2, byte 12']),
    ({'a.comp': COUNTERS}, 'zgpu-exec --cycles a.comp > /dev/full', 1, ["can't write the output"]),
    ({'a.comp': COUNTERS}, 'zgpu-exec --picture a.png 8x8 a.comp', 1, ['work-groups of 8 x 8 x 1']),
    ({'a.frag': SLOW_FRAGMENT}, 'zgpu-exec --picture a.png 8x8 a.frag', 1, ['only compute shaders']),
    ({'a.comp': IMAGE}, 'zgpu-exec --picture a.png 8x8 a.comp', 0, ['!.']),
    ({'a.comp': COUNTERS}, 'zcc --entry other a.comp', 2, ['only SPIR-V has entry points']),
    ({'a.comp': COUNTERS}, 'zcc --option OptLevel= a.comp', 2, ['takes a number']),
    ({'a.comp': COUNTERS, 'b.frag': SLOW_FRAGMENT}, 'zcc --steps b.frag a.comp; ls | wc -l', 0, ["b.frag: error: can't make the folder", '^2$']),
    # What is wrong with a shader. The mark stands below the first letter of what is meant.
    (CALLS, 'zcc a.frag', 1, [r"^void main.*\n {23}\^$"]),
    ({'a.frag': HEAD + '#line 2\nprecision highp float;\nout vec4 o;\nvoid main() {\n  float a = 1.0;\n  o = x;\n}'}, 'zcc a.frag', 1,
     [r'^a.frag:6: error', '^  o = x;$', '!a = 1.0']),
    ({'a.frag': SAMPLERS}, 'zcc a.frag', 1, ['the textures of a stage are at most 16']),
    (wrong('void main()\n  o = 1.;\n}'), 'zcc a.frag', 1, ["'main..' may lack a '{' or a semicolon behind it"]),
    (wrong('void main() {\n  o = 1.\n#ifdef A\n#endif\n}'), 'zcc a.frag', 1, ["'1.' may lack a semicolon behind it"]),
    (wrong('void main() {\n  if (o > 1.)\n}'), 'zcc a.frag', 1, ['!may lack']),
    (wrong('void main() { float a[2] = float[3](1., 2., 3.); }'), 'zcc a.frag', 1, [r"from 'array of float\[3\]' to 'array of float\[2\]'"]),
    (wrong('void main() { o = 1.; " }'), 'zcc a.frag', 1, ['a shader has no texts']),
    (wrong('void main() { o = saturate(2.); }'), 'zcc --log log a.frag; zcc --replay log', 1, [r"^log:3: error: 'saturate'"]),
]


def is_so(text, pattern):
    if pattern.startswith('!'):
        return not re.search(pattern[1:], text, re.MULTILINE)
    return re.search(pattern, text, re.MULTILINE)


def find_lie(files, command, code, patterns):
    with tempfile.TemporaryDirectory() as folder:
        for name, text in files.items():
            os.makedirs(os.path.dirname(f'{folder}/{name}'), exist_ok=True)
            with open(f'{folder}/{name}', 'w', encoding='utf-8') as file:
                file.write(text)
        tools = f'zcc() {{ {seeds.find_tool("zcc")} "$@"; }}; zgpu-exec() {{ {seeds.find_tool()} "$@"; }}; '
        done = subprocess.run(['bash', '-c', tools + command], cwd=folder, capture_output=True, text=True)
    text = done.stdout + done.stderr
    wrong = [pattern for pattern in patterns if not is_so(text, pattern)]
    if not wrong and done.returncode == code:
        return ''
    return f'{command}\nends with {done.returncode}, should be {code}; not so: {wrong}\n{text}'


def main():
    with concurrent.futures.ThreadPoolExecutor(4) as pool:
        lies = list(filter(None, pool.map(lambda row: find_lie(*row), ROWS)))
    print('\n'.join(lies))
    return bool(lies)


if __name__ == '__main__':
    sys.exit(main())
