#!/usr/bin/env python3
"""Changes valid shaders by their structure, and compiles them: statements and instructions are repeated and nested, values and
numbers are exchanged. Each must end within some seconds and 1 GB on a thread with 1 MB of stack, or be refused. A message must
name the limit if it took long to get there; the compiler never crashes. A check of the compiler may only fail for SPIR-V that
isn't valid, which spirv-val says where it is installed. Three of four batches run with robust access, as in a browser.

  changed_shaders.py 17                              prints the shader of seed 17, GLSL or the words of SPIR-V
  changed_shaders.py --run FIRST LAST [PROCESSES]    compiles these seeds; keeps the bad ones in damaged/

The shaders are those of programs/, effects/, frames/, modules/ and examples/.

  ctest changed_rounds: --run 43602 43602     # empty rounds in one another
"""
import functools
import os
import random
import re
import resource
import shutil
import subprocess
import sys
import tempfile

import growing_shaders
import rewritten_modules as modules
import seeds
import shader_files
from damaged_shaders import TOKEN
from outside_programs import FOLDERS, OPTIONS

BATCH, MOST_BYTES = 20, 64 << 10
MOST_SECONDS, MOST_MEGABYTES = 5, 1024
NUMBERS = [0, 1, 2, 3, 4, 7, 16, 31, 32, 64, 255, 256, 1000, 4096, 65535, 65536, 100000, 1 << 24, (1 << 31) - 1, 1 << 31, (1 << 32) - 1]
TIMES = 2, 3, 4, 8, 16, 100, 1000
ROUNDS = 2, 16, 64, 1000, 65536, 100000, 1 << 30
TERMINATORS = {*range(249, 256), 4416, 5380}
FIXED = {modules.VARIABLE, modules.PHI, modules.LOOP_MERGE, modules.SELECTION_MERGE, modules.LABEL, modules.FUNCTION_END} | TERMINATORS


class Text:
    """A GLSL shader as tokens."""

    def __init__(self, text, rng):
        self.random, self.tokens = rng, TOKEN.findall(re.sub(r'^//.*\n', '', text, flags=re.M))

    def find(self, pattern):
        found = [n for n, token in enumerate(self.tokens) if re.fullmatch(pattern, token)]
        return self.random.choice(found) if found else None

    def find_statement(self):
        """Its first token and the one behind it, when it declares nothing."""
        for _ in range(20):
            first = self.find('[;{}]')
            if first is None:
                return None
            last = next((n for n in range(first + 1, len(self.tokens)) if self.tokens[n] in (';', '{', '}')), None)
            words = ''.join(self.tokens[first + 1:last]).strip()
            if last and self.tokens[last] == ';' and re.match(r'[\w.]+(\[[^;]*\])?[\w.]*\s*([-+*/|&^]?=|\()', words) and \
                    self.depth(first) > 0:
                return first + 1, last + 1
        return None

    def depth(self, end):
        return sum({'{': 1, '}': -1}.get(token, 0) for token in self.tokens[:end + 1])

    def repeat(self):
        if place := self.find_statement():
            first, last = place
            self.tokens[last:last] = self.tokens[first:last] * self.random.choice(TIMES)

    def multiply(self):
        """By macros, which make a short text long."""
        if place := self.find_statement():
            first, last = place
            statement = ' '.join(''.join(token for token in self.tokens[first:last] if token[:2] != '//').split())
            levels = self.random.choice([3, 4, 5, 6])
            self.tokens[first:last] = [f' C{levels} ']
            at = max((n + 1 for n, token in enumerate(self.tokens) if re.match('#(version|extension)', token)), default=0)
            self.tokens[at:at] = ['\n#define C0 ' + statement, *(f'\n#define C{n + 1} C{n} C{n} C{n} C{n}' for n in range(levels)), '\n']

    def nest(self):
        """In loops that may run long, or in conditions."""
        if place := self.find_statement():
            first, last = place
            for n in range(self.random.choice([1, 1, 2, 3, 4, 8, 50, 200])):
                name, r = f'changed{n}', self.random
                head = r.choice([f'for (int {name} = 0; {name} < {r.choice(ROUNDS)}; ++{name}) {{', 'if (gl_changed) {',
                                 f'for (int {name} = 0; {name} < int(gl_changed); {name} += 1) {{']).replace(
                                     'gl_changed', r.choice(['true', f'({r.choice(NUMBERS[:-2])} > 3)']))
                self.tokens[first:first], last = [head], last + 1
                self.tokens[last:last] = ['}']

    def change_number(self):
        place = self.find(r'\d+u?')
        if place is not None:
            self.tokens[place] = str(self.random.choice(NUMBERS)) + 'u' * self.tokens[place].endswith('u')

    def exchange(self):
        """A name for another one. Those of one type are often neighbours."""
        place = self.find(r'[a-z]\w*')
        if place is not None:
            near = [t for t in self.tokens[max(0, place - 200):place + 200] if re.fullmatch(r'[a-z]\w*', t)]
            self.tokens[place] = self.random.choice(near)

    def grow_expression(self):
        """x becomes x + x, and that again."""
        place = self.find(r'\d+\.\d*|[a-z]\w?')
        if place is not None:
            operator = self.random.choice(['+', '*', '-'])
            for _ in range(self.random.choice([1, 3, 6, 9])):
                self.tokens[place] = f'({self.tokens[place]} {operator} {self.tokens[place]})'

    def lengthen(self):
        """An array of arrays, or a longer one."""
        place = self.find(r'\]')
        if place is not None:
            self.tokens[place] += f'[{self.random.choice([1, 2, 16, 256, 4096])}]' * self.random.choice([1, 1, 2, 4])

    CHANGES = [repeat, multiply, nest, nest, change_number, change_number, exchange, exchange, grow_expression, lengthen]

    def get(self):
        return ''.join(self.tokens)[:MOST_BYTES].encode()


class Words:
    """A SPIR-V module as instructions."""

    def __init__(self, data, rng):
        self.module, self.random = modules.Module(data), rng
        self.code = self.module.code
        self.types = {i[1] for i in self.code if 19 <= i[0] <= 39}

    def has_result(self, i):
        return len(i) > 2 and i[1] in self.types and (i[0] in (1, 12) or i[0] > 40 and i[0] != modules.FUNCTION)

    def find_range(self):
        """Some instructions of a block that can stand somewhere else, too."""
        start = next(n for n, i in enumerate(self.code) if i[0] == modules.FUNCTION)
        first = self.random.randrange(start, len(self.code))
        while first < len(self.code) and self.code[first][0] in FIXED | {modules.FUNCTION, modules.PARAMETER}:
            first += 1
        last = first
        while last < len(self.code) and last - first < 30 and self.code[last][0] not in FIXED:
            last += 1
        return (first, last) if last > first else None

    def copy(self, part, known):
        """The part with ids of its own. `known` has those of the part before it."""
        copies = []
        for i in part:
            new = [known.get(word, word) if n > (2 if self.has_result(i) else 0) else word for n, word in enumerate(i)]
            if self.has_result(i):
                known[i[2]] = new[2] = self.module.new_id()
            copies.append(new)
        return copies

    def repeat(self):
        """Each copy goes on with the results of the one before."""
        if place := self.find_range():
            first, last = place
            part, known, copies = self.code[first:last], {}, []
            results = {}
            for i in part:
                if self.has_result(i):
                    results.setdefault(i[1], []).append(i[2])
            pairs = [(ids[0], ids[-1]) for ids in results.values()]
            for _ in range(self.random.choice(TIMES)):
                copies += self.copy(part, known)
                known.update((a, known[b]) for a, b in pairs)
            self.code[last:last] = copies

    def nest(self):
        """A copy of the part in a loop, perhaps with a hint."""
        place = self.find_range()
        label = place and next((self.code[n][1] for n in range(place[0], 0, -1) if self.code[n][0] == modules.LABEL), None)
        if not label:
            return
        m, at = self.module, place[1]
        part = self.copy(self.code[place[0]:at], {})
        uint, bool_ = m.declare(modules.TYPE_INT, 32, 0), m.declare(modules.TYPE_BOOL)
        zero, one, end = m.constant(0), m.constant(1), m.constant(self.random.choice(ROUNDS))
        at = next(n for n, i in enumerate(self.code) if i is self.code[-1] or n >= at and i[0] in TERMINATORS | {
            modules.SELECTION_MERGE, modules.LOOP_MERGE})
        head, test, body, again, after, count, next_, below = (m.new_id() for _ in range(8))
        hint = self.random.choice([0, 0, 1, 1, 2])
        for i in self.code:  # what came from the block comes from its end now
            if i[0] == modules.PHI:
                i[4::2] = [after if word == label else word for word in i[4::2]]
        self.code[at:at] = [
            [modules.BRANCH, head], [modules.LABEL, head], [modules.PHI, uint, count, zero, label, next_, again],
            [modules.LOOP_MERGE, after, again, hint], [modules.BRANCH, test], [modules.LABEL, test],
            [176, bool_, below, count, end], [modules.BRANCH_IF, below, body, after], [modules.LABEL, body], *part,
            [modules.BRANCH, again], [modules.LABEL, again], [128, uint, next_, count, one], [modules.BRANCH, head],
            [modules.LABEL, after]]

    def change_number(self):
        numbers = [i for i in self.code if i[0] == modules.CONSTANT and len(i) == 4]
        if numbers:
            self.random.choice(numbers)[3] = self.random.choice(NUMBERS)

    def exchange(self):
        """An operand for another value of its type."""
        readers = [i for i in self.code if i[0] in modules.READS_FROM or i[0] in modules.READS]
        if not readers:
            return
        reader = self.random.choice(readers)
        places = (range(modules.READS_FROM[reader[0]] + 1, len(reader)) if reader[0] in modules.READS_FROM
                  else [n + 1 for n in modules.READS[reader[0]] if n + 1 < len(reader)])
        if places:
            place = self.random.choice(list(places))
            type_ = next((i[1] for i in self.code if self.has_result(i) and i[2] == reader[place]), None)
            same = [i[2] for i in self.code[:next(n for n, i in enumerate(self.code) if i is reader)]
                    if self.has_result(i) and i[1] == type_]
            reader[place] = self.random.choice(same or [reader[place]])

    def lengthen(self):
        """A type becomes an array of itself, for all that name it."""
        types = [n for n, i in enumerate(self.code) if i[0] in (modules.TYPE_ARRAY, modules.TYPE_VECTOR)]
        if types:
            at = self.random.choice(types)
            inner, length = self.module.new_id(), self.module.new_id()
            uint = self.module.find(modules.TYPE_INT, 32, 0)
            if uint and any(i[:2] == [modules.TYPE_INT, uint] for i in self.code[:at]):
                old = self.code[at]
                self.code[at:at + 1] = [[old[0], inner, *old[2:]], [modules.CONSTANT, uint, length, self.random.choice(TIMES)],
                                        [modules.TYPE_ARRAY, old[1], inner, length]]

    CHANGES = [repeat, repeat, nest, nest, change_number, change_number, exchange, exchange, exchange, lengthen]

    def get(self):
        return self.module.pack()


@functools.cache
def find_shaders():
    return [name for folder in FOLDERS for files in shader_files.find_programs(folder) for name in files
            if os.path.getsize(name) <= MOST_BYTES]


def write(seed):
    """The changed shader, and the ending of its name."""
    rng = random.Random(seed)
    name = rng.choice([n for n in find_shaders() if n.endswith('.spv') == bool(seed % 2)])
    with open(name, 'rb') as file:
        data = file.read()
    changed = Words(data, rng) if name.endswith('.spv') else Text(data.decode(), rng)
    for _ in range(rng.choice([1, 1, 2, 3, 5])):
        rng.choice(changed.CHANGES)(changed)
    return changed.get(), re.search(r'\.\w+(\.spv)?$', name)[0]


def is_valid(file):
    """Text is valid when it gets as far as a check."""
    if not file.endswith('.spv'):
        return True
    validator = shutil.which('spirv-val')
    return bool(validator) and not subprocess.run([validator, '--target-env', 'vulkan1.3', file], capture_output=True).returncode


def is_slow(result):
    """By the processor's time for it."""
    code, seconds, _, message, _ = result
    is_named = code == 1 and growing_shaders.names_limit(message)
    return seconds > MOST_SECONDS * (2 if is_named else 1)


def run_batch(batch):
    with tempfile.TemporaryDirectory() as folder:
        files = seeds.save_each(write, batch, folder)
        options = [[], *OPTIONS][batch[0] // BATCH % 4]
        first = growing_shaders.save(folder, 'first', growing_shaders.growing_texts.write_main(''))

        def compile_all(files):
            return growing_shaders.compile_all([*options, first, *files], seconds=4 * MOST_SECONDS)

        results = compile_all(files)
        reports = []
        for file in files:
            result = results.get(file, (-1, 0, 0, 'no result', 0))
            for _ in range(2):  # what else the machine does can make a compile slow, but never fast
                if is_slow(result):
                    result = min(result, compile_all([file]).get(file, result), key=lambda r: r[1])
            code, seconds, megabytes, message, _ = result
            if code in (0, 1) and not is_slow(result) and megabytes <= MOST_MEGABYTES and not (
                    growing_shaders.FAILED_CHECK in message and is_valid(file)):
                continue
            reports.append(seeds.keep_damaged(file, f'ends with {code} after {seconds:.1f} s with {megabytes} MB '
                                                    f'{" ".join(options)} {message[:200]}'))
        return reports


if __name__ == '__main__':
    if sys.argv[1] == '--run':
        first, last, *processes = map(int, sys.argv[2:])
        resource.setrlimit(resource.RLIMIT_STACK, (1 << 20, resource.getrlimit(resource.RLIMIT_STACK)[1]))  # as of a driver's thread
        sys.exit(bool(seeds.run_batches(run_batch, first, last, BATCH, *(processes or [2]), 'shaders')))
    sys.stdout.buffer.write(write(int(sys.argv[1]))[0])
