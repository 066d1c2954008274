#!/usr/bin/env python3
"""Writes valid shaders of growing size, each from one construct in a row or in itself, and counts the work of compiling them.
Twice the size should take twice the work, not four times.

  growing_shaders.py --growth [PATTERN...]     counts executed blocks of machine code, by valgrind, while the size doubles
  growing_shaders.py --limits [PATTERN...]     64 KB of text take at most 5 seconds and 1 GB, or a limit that the message names
                                               refuses them
  growing_shaders.py --print PATTERN SIZE      the text

  PATTERN                all whose names begin so: `SPIR-V`, `kernel`
  --random FIRST LAST    the patterns of these seeds: statements in loops and branches
  --every N              only each Nth pattern
  --known                only those that once took minutes
  --robust               with EnableRobustBufferAccess
  --work MILLIONS        --growth stops where a shader needs so many blocks
  --processes N

  ctest growing_shaders: --growth --known --work 5 --processes 1
"""
import argparse
import concurrent.futures
import os
import re
import resource
import struct
import subprocess
import sys
import tempfile

import growing_kernels
import growing_modules
import growing_texts
import seeds

MOST_BYTES, MOST_SECONDS, MOST_MEGABYTES = 64 << 10, 5, 1024
MOST_GROWTH = 2.5
SMALLEST, LARGEST, STEP = 128, 1 << 16, 8
LEAST_WORK = 1_000_000  # less than this above a shader without the construct says nothing
KNOWN = ['structures that double by value', 'and of elements', 'columns read in a loop', 'one structure in another', 'equal arrays', 'dimensions', 'functions with arrays in a chain',
         'row of r[0][0] = determinant(r);', 'row of x += atan(v.x, float($));',
         'row of for (int k = 0; k < n; ++k) x += @;', 'SPIR-V: structures twice in one another',
         'kernel: functions that call twice beside a lock', 'kernel: structures from functions that call twice',
         'kernel: two structures in each, table']
LIMIT = re.compile(r'too (large|long|many|deep|often)|limit|nested|exceed|more than|no registers can hold|that large|at once|extended vector|the chip has', re.I)
OPTIONS = []  # of the driver, for all texts
FAILED_CHECK = 'a check in the compiler has failed'


def names_limit(message):
    return bool(LIMIT.search(message)) and FAILED_CHECK not in message


def find_patterns(arguments):
    patterns = {**growing_texts.get_patterns(), **{f'SPIR-V: {name}': write for name, write in growing_modules.MODULES.items()},
                **growing_kernels.get_patterns()}
    if arguments.random:
        first, last = arguments.random
        return {f'seed {n}': lambda size, n=n: growing_texts.write_random(n, size) for n in range(first, last + 1)}
    if arguments.known:
        return {name: patterns[name] for name in KNOWN}
    if arguments.patterns:
        return {name: write for name, write in patterns.items() if name.startswith(tuple(arguments.patterns))}
    return dict(list(patterns.items())[::arguments.every])


def save(folder, number, data):
    ending = '.frag.spv' if isinstance(data, bytes) else '.ll' if data.startswith(growing_kernels.HEAD) else '.frag'
    name = f'{folder}/{number}{ending}'
    with open(name, 'wb') as file:
        file.write(data if isinstance(data, bytes) else data.encode())
    return name


def find_tool():
    """Beside zgpu-exec, where that is given."""
    if 'ZGPU_EXEC' in os.environ:
        os.environ.setdefault('ZCC_TIMES', os.path.join(os.path.dirname(os.environ['ZGPU_EXEC']), 'zcc-times'))
    return seeds.find_tool('zcc-times')


def compile_all(files, *before, seconds=60, environment=None):
    """Each in a process of its own. By the name of the file: exit code, seconds, megabytes, message, blocks."""
    done = subprocess.run(['bash', '-c', f'ulimit -c 0 -t {seconds} -v {8 << 20}; exec "$@"', '', *(before or [find_tool()]), '--apart', *OPTIONS,
                           *files],
                          capture_output=True, text=True, errors='replace', env=environment)
    says = dict(re.findall(r'^(\d+) says (.*)', done.stdout, re.M) + re.findall(r'^(\S+\.ll):.*?error: (.*)', done.stderr, re.M))
    blocks = {pid: int(number.replace(',', '')) for pid, number in re.findall(r'--(\d+)-- scheduler: ([\d,]+) event checks', done.stderr)}
    return {file: (int(code), float(time), int(memory), says.get(pid) or says.get(file, ''), blocks.get(pid, 0))
            for pid, code, time, memory, file in re.findall(r'^(\d+) ends with (-?\d+) after ([\d.]+) s with (\d+) MB: (.*)', done.stdout, re.M)}


def prepare_valgrind(folder):
    """It can't read our debug information."""
    tool = os.path.realpath(find_tool())
    for file in (tool, os.path.join(os.path.dirname(tool), 'libzcc_dev.so')):
        subprocess.run(['strip', '-g', '-o', os.path.join(folder, os.path.basename(file)), file], check=True)
    return ['valgrind', '--tool=none', '--stats=yes', os.path.join(folder, 'zcc-times')], {**os.environ, 'LD_LIBRARY_PATH': folder}


def measure_growth(patterns, most_work, processes):
    """Compares two sizes, then two that are larger, as long as the shader fits. Returns how many patterns grow too fast."""
    bad = set()
    with tempfile.TemporaryDirectory() as folder, concurrent.futures.ThreadPoolExecutor(processes) as pool:
        tool, environment = prepare_valgrind(folder)
        nothing = save(folder, 'nothing', growing_texts.write_main(''))

        def compile_part(part):
            return compile_all([nothing, *part], *tool, environment=environment) if part else {}

        sizes = {name: SMALLEST for name in patterns}
        while sizes:
            files = {save(folder, f'{n}-{times}', patterns[name](size * times)): (name, times)
                     for n, (name, size) in enumerate(sizes.items()) for times in (1, 2)}
            results, names = {}, list(files)
            for part in pool.map(compile_part, [names[n::processes] for n in range(processes)]):
                results.update(part)
            if not results.get(nothing, [0])[-1]:
                sys.exit("valgrind doesn't count the blocks of an empty shader")
            counts = {}
            for file, (name, times) in files.items():
                code, _, _, message, blocks = results.get(file, (-1, 0, 0, 'no result', 0))
                if not code and os.path.getsize(file) <= MOST_BYTES:
                    counts[name, times] = blocks - results[nothing][4]
                elif code and not names_limit(message):
                    print(f'{name}, size {sizes[name] * times}: ends with {code}, {message}', flush=True)
                    bad.add(name)
            next_sizes = {}
            for name, size in sizes.items():
                if (name, 2) not in counts:
                    continue
                once, twice = counts[name, 1], counts[name, 2]
                if once > LEAST_WORK and twice > MOST_GROWTH * once:
                    print(f'{name}: size {2 * size} takes {twice / once:.1f} times the work of {size}, {twice / 1e6:.0f} million blocks',
                          flush=True)
                    bad.add(name)
                if twice < most_work:  # the last texts are the longest that fit
                    next_sizes[name] = min(STEP * size, find_largest(patterns[name]) // 2)
            sizes = {name: size for name, size in next_sizes.items() if size > sizes[name]}
    return len(bad)


def find_largest(write):
    """The largest size whose text fits."""
    low, high = 1, LARGEST
    while low < high:
        middle = (low + high + 1) // 2
        try:
            fits = len(write(middle)) <= MOST_BYTES
        except struct.error:  # SPIR-V has no instruction that is so long
            fits = False
        low, high = (middle, high) if fits else (low, middle - 1)
    return low


def check_limits(patterns, processes):
    """Also smaller texts: a limit that refuses the largest may let others through that take longer. Those just below it take
    longest."""
    bad = 0

    def check(name):
        write, reports = patterns[name], []

        def is_refused(size):
            """None when there is something to report."""
            file = save(folder, 0, write(size))
            code, seconds, megabytes, message, _ = compile_all(
                [save(folder, 1, growing_texts.write_main('')), file], seconds=4 * MOST_SECONDS).get(file, (-1, 0, 0, 'no result', 0))
            # Some seconds more until a limit is reached.
            is_slow = seconds > MOST_SECONDS * (2 if code else 1) or megabytes > MOST_MEGABYTES
            if code not in (0, 1) or is_slow or code and not names_limit(message):
                reports.append(f'{name}, size {size}: ends with {code} after {seconds:.1f} s with {megabytes} MB {message[:200]}')
                return None
            return bool(code)

        with tempfile.TemporaryDirectory() as folder:
            size, above, answer = find_largest(write), 0, None
            while size and (answer := is_refused(size)) is not False:
                size, above = size // 2, size if answer else 0
            while above - size > max(above // 16, 1):
                middle = (size + above) // 2
                answer = is_refused(middle)
                if answer is None:
                    break
                size, above = (size, middle) if answer else (middle, above)
        return reports
    with concurrent.futures.ThreadPoolExecutor(processes) as pool:
        for reports in pool.map(check, patterns):
            bad += bool(reports)
            for report in reports:
                print(report, flush=True)
    return bad


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('patterns', nargs='*')
    for name in ('growth', 'limits', 'print', 'known', 'robust'):
        parser.add_argument(f'--{name}', action='store_true')
    parser.add_argument('--random', type=int, nargs=2)
    parser.add_argument('--every', type=int, default=1)
    parser.add_argument('--work', type=int, default=60)
    parser.add_argument('--processes', type=int, default=2)
    arguments = parser.parse_args()
    if arguments.print:
        name, size = arguments.patterns
        text = (growing_texts.write_random(int(name), int(size)) if name.isdigit() else
                find_patterns(argparse.Namespace(random=None, known=False, patterns=[name]))[name](int(size)))
        sys.stdout.buffer.write(text if isinstance(text, bytes) else text.encode())
        return 0
    if arguments.growth and 'asan' in find_tool():
        print("valgrind and the sanitizer don't go together")
        return 0
    resource.setrlimit(resource.RLIMIT_STACK, (1 << 20, resource.getrlimit(resource.RLIMIT_STACK)[1]))  # as of a driver's thread
    if arguments.robust:
        OPTIONS.append('EnableRobustBufferAccess=1')
    patterns = find_patterns(arguments)
    bad = (measure_growth(patterns, arguments.work * 1_000_000, arguments.processes) if arguments.growth else
           check_limits(patterns, arguments.processes))
    print(f'{len(patterns)} patterns, {bad} of them bad')
    return bool(bad)


if __name__ == '__main__':
    sys.exit(main())
