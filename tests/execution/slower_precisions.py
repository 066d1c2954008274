#!/usr/bin/env python3
"""Is `mediump` ever slower than `highp`? Each GLSL shader that runs alone is compared with itself: once with highp
everywhere, and once with mediump where a phone's developer writes it.

  slower_precisions.py [--chip NAME] [FOLDER | FILE]...    all that the tests run, without files

A declaration gets mediump unless its name or its use is a place, a coordinate or a depth. If the results then differ,
declarations go back to highp: first integers, then those that alone change something, as somebody would who looks at
the picture. Prints the shaders that are slowest in comparison, the means, and what mediump saves in registers where
these limit how many waves run at a time. The exit code is 1 when a shader takes more than 1.03 of its cycles.

$ZGPU_EXEC says which build; build/release without it. $JOBS is how many shaders run at a time, 4 without it.

  ctest slower_precisions: programs/shading-rate.frag options/crowded-arrays.comp options/stapled-samples.frag frames/pcf.frag effects/texels.comp
  ctest slower_variables: programs/late-indices.frag programs/unset-elements.frag programs/lost-digits.comp programs/dropped-layers.frag
  ctest slower_colours: --chip p1250v1 programs/point.frag shaders/conformance/gles3-linkage-varying-basic_types-mat2x4.frag
  ctest slower_matrices: --chip p1250v1 programs/crowded.frag programs/chosen-number.frag effects/lamps.frag
"""
import concurrent.futures
import math
import os
import pathlib
import re
import subprocess
import sys
import tempfile

HERE = pathlib.Path(__file__).resolve().parent
TOOL = os.environ.get('ZGPU_EXEC', HERE.parent.parent / 'build/release/zgpu-exec')
FOLDERS = ['../../examples', 'frames', 'effects', 'programs', 'options', 'positions', 'shaders', 'shaders/scripts',
           'shaders/conformance']
MOST_WAVES = 64
MOST_CYCLES = 1.03  # of those that highp takes
CYCLES, FULL, HALF, WAVES = 0, 5, 6, 7  # columns of a row

FLOATS, INTS = r'float|vec[234]|mat[234](?:x[234])?', r'int|uint|[iu]vec[234]'
SAMPLERS = r'[iu]?sampler\w+|[iu]?image(?:2D|3D|Cube|2DArray|Buffer|CubeArray)'
TOKEN = re.compile(r'//[^\n]*|/\*.*?\*/|#(?:[^\n\\]|\\\n|\\.)*|[A-Za-z_]\w*|\.?\d(?:[\w.]|(?<=[eE])[+-])*|\s+|.', re.S)
PRECISION = re.compile(r'\bprecision\s+\w+\s+\w+\s*;|\b(?:highp|mediump|lowp)\s+')
SAMPLING = re.compile(r'\b(?:texture\w*|texelFetch\w*|image(?:Load|Store|Atomic\w+))\s*\(|\bgl_Position\w*\s*=')
PLACE = re.compile(r'pos|uv|coord|depth|dist|world|eye|time|place|screen|texel|size|scale|ray|origin|view|proj|matrix|model|mvp|'
                   r'near|far|radius|camera|^p\d?$|^[xyzt]$|^ro$|^at$|offset|seed|hash|address|height', re.I)


def find_places(text):
    """Names that go into the coordinates of samples, or into a position."""
    names = set()
    for found in SAMPLING.finditer(text):
        depth, argument, read = 1, 0 if found[0].endswith('(') else 1, ''
        for letter in text[found.end():]:
            depth += (letter in '([') - (letter in ')]')
            if not depth or letter == ';':
                break
            argument += letter == ',' and depth == 1
            read += letter if argument == 1 else ''
        names |= set(re.findall(r'(?<![.\w])[A-Za-z_]\w*', read))
    return names


def find_declarations(tokens):
    """Where a type stands in front of names: its token, and the names."""
    solid = [i for i, token in enumerate(tokens) if not re.match(r'\s|//|/\*|#', token)]
    for place, index in enumerate(solid[:-1]):
        if not re.fullmatch(f'{FLOATS}|{INTS}|{SAMPLERS}', tokens[index]):
            continue
        text = ''.join(tokens[i] + ' ' for i in solid[place + 1:place + 200])
        names, depth = [], 0
        for word in re.sub(r'^\[[^]]*\] ', '', text).split():  # float[3] x
            if not depth and (word in ';)' or re.fullmatch(f'{FLOATS}|{INTS}|{SAMPLERS}|in|out|inout|const', word)):
                break
            is_name = re.fullmatch(r'[A-Za-z_]\w*', word) and not depth and (not names or before == ',')
            if not names and not is_name:
                break  # a constructor
            names += [word] if is_name else []
            depth += (word in '([{') - (word in ')]}')
            before = word
        if names:
            yield index, names


class Shader:
    def __init__(self, name, text, ending, options, folder):
        self.name, self.ending, self.options, self.folder = name, ending, options, folder
        comment = re.match(r'(?:\s*(?://|#version)[^\n]*\n)*', text)[0]
        self.head = re.sub(r'^(// result \S+ \S+) .*$', r'\1 ?', comment, flags=re.M)
        self.tokens = TOKEN.findall(PRECISION.sub('', text[len(comment):]))

    def write(self, medium):
        """The text with mediump at the declarations in `medium`, and highp everywhere else."""
        types = {'float', 'int'} | {token for token in self.tokens if re.fullmatch(SAMPLERS, token)}
        body = ''.join('mediump ' * (i in medium) + token for i, token in enumerate(self.tokens))
        lines = ''.join(f'precision highp {name};\n' for name in sorted(types))
        extensions = re.match(r'(?:\s*(?:#extension|//)[^\n]*\n)*', body)[0]
        return self.head + extensions + lines + body[len(extensions):]

    def measure(self, medium):
        """Its row of cycles and its results; None when it doesn't run."""
        file = pathlib.Path(self.folder) / (re.sub(r'\W', '_', self.name) + '.' + self.ending)
        file.write_text(self.write(medium))
        try:
            done = subprocess.run([TOOL, '--cycles=table', *self.options, file], capture_output=True, text=True, timeout=60)
        except subprocess.TimeoutExpired:
            return None
        rows = [line.split('\t') for line in done.stdout.splitlines() if '\t' in line]
        results = re.findall(r'^// result \S+ \S+ ([^?\n]*)$', done.stderr + done.stdout, flags=re.M)
        return ([int(number) for number in rows[0][1:]], ' '.join(results).split()) if rows else None

    def choose(self, high):
        """Which declarations can be mediump, and what comes then."""
        places = find_places(''.join(self.tokens))
        # Arithmetic of uint is hashes and bits, that of int small counters.
        medium = {index for index, names in find_declarations(self.tokens)
                  if not re.match('u|[iu]?image', self.tokens[index])
                  and not any(PLACE.search(name) or name in places for name in names)}
        now = self.measure(medium)
        if now and differs(now, high):
            medium = {index for index in medium if not re.fullmatch(INTS, self.tokens[index])}
            now = self.measure(medium)
        if now and differs(now, high):
            medium = {index for index in medium if (one := self.measure({index})) and not differs(one, high)}
            now = self.measure(medium)
        while now and medium and differs(now, high):  # some only do together
            medium = set(sorted(medium)[:len(medium) // 2])
            now = self.measure(medium)
        return medium, now


def differs(one, other):
    def is_near(a, b):
        try:
            a, b = float(a), float(b)
        except ValueError:
            return a == b
        return a == b or (a != a and b != b) or abs(a - b) <= .06 * max(1, abs(a))
    return len(one[1]) != len(other[1]) or not all(map(is_near, one[1], other[1]))


def find_shaders(paths):
    seen = set()
    for path in [HERE / path for path in paths or FOLDERS]:
        for file in sorted(path.iterdir()) if path.is_dir() else [path]:
            text = file.read_text() if file.suffix in ('.frag', '.comp') else ''
            plain = re.sub(r'//.*|\s', '', text)
            if re.search('^// result ', text, re.M) and plain not in seen:
                seen.add(plain)
                yield '/'.join(file.parts[-2:]), text, file.suffix[1:]


def count_registers(row):
    return max(row[FULL] + row[HALF] / 2, .5)


def print_mean(title, ratios):
    mean = math.exp(sum(math.log(ratio) for ratio in ratios) / len(ratios)) if ratios else 1
    print(f'{len(ratios)} {title} {mean:.3f}')


def main(arguments):
    options = []
    while arguments and arguments[0].startswith('--'):
        options, arguments = options + arguments[:2], arguments[2:]
    rows = []

    def compare(found):
        shader = Shader(*found, options, folder)
        high = shader.measure(set())
        medium, now = shader.choose(high) if high and high[0][CYCLES] else (None, None)
        if medium and now:
            rows.append((now[0][CYCLES] / high[0][CYCLES], shader.name, high[0], now[0]))

    with tempfile.TemporaryDirectory() as folder, \
            concurrent.futures.ThreadPoolExecutor(int(os.environ.get('JOBS', 4))) as pool:
        list(pool.map(compare, find_shaders(arguments)))
    for ratio, name, high, now in sorted(rows, reverse=True)[:25]:
        print(f'  {ratio:.2f}  {high[CYCLES]} -> {now[CYCLES]}  registers {count_registers(high):g} -> {count_registers(now):g}  {name}')
    print_mean('shaders: mediump takes of the cycles', [row[0] for row in rows])
    print_mean('have fewer waves for their registers: mediump takes of these', [
        count_registers(now) / count_registers(high) for _, _, high, now in rows if high[WAVES] < MOST_WAVES])
    return any(row[0] > MOST_CYCLES for row in rows)


if __name__ == '__main__':
    sys.exit(main(sys.argv[1:]))
