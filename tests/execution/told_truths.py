#!/usr/bin/env python3
"""Do the commands say what is so?

  told_truths.py    runs each row of the table; prints what a command should have said, and what it says

  ctest told_truths:
"""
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

# The files of a folder, a command in it, the exit code, and what it says: patterns that must be there, and behind a ! those that
# mustn't.
ROWS = [
    ({'a.vert': VERTEX, 'a.frag': SLOW_FRAGMENT}, 'zgpu-exec --cycles=table a.vert a.frag', 0, [r'^a.vert\t\d\d?\t', r'^a.frag\t\d{4}\t']),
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
        tool, arguments = command.split(' ', 1)
        done = subprocess.run(f'{seeds.find_tool(tool)} {arguments}', shell=True, cwd=folder, capture_output=True, text=True)
    text = done.stdout + done.stderr
    wrong = [pattern for pattern in patterns if not is_so(text, pattern)]
    if not wrong and done.returncode == code:
        return ''
    return f'{command}\nends with {done.returncode}, should be {code}; not so: {wrong}\n{text}'


def main():
    lies = list(filter(None, (find_lie(*row) for row in ROWS)))
    print('\n'.join(lies))
    return bool(lies)


if __name__ == '__main__':
    sys.exit(main())
