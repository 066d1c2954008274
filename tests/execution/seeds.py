"""Runs what the other scripts write, for one seed after the other."""
import concurrent.futures
import os
import re
import shutil
import signal
import subprocess
import sys
import tempfile

BUILD = os.path.join(os.path.dirname(os.path.realpath(__file__)), '../../build/release')

# What a chip really can't do, and options that exclude each other.
REFUSALS = re.compile("The hardware can't (sample with|process the image)|single bindless base is not supported|"
                      "Bindless AccelerationStructure are supported|Shader profiling only supports|"
                      "enableFSFovPatching and enableVKPreRotationPatching can't be|This chip has subgroups of|"
                      "the chip has no buffers of bytes|has more than 65536 components|lie too deep in one another|TextureFormatForSSBO must be 0|"
                      "the GPU has no subgroup operations for clusters|with the functions that take the place of their calls|location or component exceeds max allowed")


def find_tool(name='zgpu-exec'):
    """The release build's, or what $ZGPU_EXEC and $ZCC say."""
    variable = name.upper().replace('-', '_')
    tool = os.path.abspath(os.environ.get(variable) or os.path.join(BUILD, name))
    if not os.access(tool, os.X_OK):
        print(f'{tool} is missing. Build it, or set ${variable}:\n'
              '  cmake --preset release && cmake --build --preset release --target zgpu-exec zcc-command', file=sys.stderr)
        os._exit(2)  # also from a thread
    return tool


def run_batches(run_batch, first, last, size, processes, things):
    """run_batch takes some seeds, and returns a line for each that goes wrong. Returns how many do."""
    batches, bad = [range(n, min(n + size, last + 1)) for n in range(first, last + 1, size)], 0
    with concurrent.futures.ThreadPoolExecutor(processes) as pool:
        for reports in pool.map(run_batch, batches):
            bad += len(reports)
            for report in reports:
                print(report, flush=True)
    print(f'{last - first + 1} {things}, {bad} of them bad')
    return bad


def run_limited(words, seconds, folder=None):
    """Ends a call that works longer. The clock would count what others do on a busy machine, too: it is only for those that
    wait for ever. Returns None then."""
    limited = ['bash', '-c', f'ulimit -St {seconds}; exec "$@"', '', *words]
    try:
        done = subprocess.run(limited, cwd=folder, capture_output=True, text=True, timeout=20 * seconds, errors='replace')
    except subprocess.TimeoutExpired:
        return None
    return None if done.returncode == -signal.SIGXCPU else done


def find_problem(words, folder=None, seconds=600):
    """How a call ends, when that isn't well."""
    done = run_limited(words, seconds, folder)
    if not done:
        return f'takes more than {seconds} seconds'
    return f'ends with {done.returncode} {(done.stdout + done.stderr).strip()}' if done.returncode else ''


def get_first_stage(files):
    return files[0].removesuffix('.spv').rsplit('.', 1)[1]


def read_needed_options(files, folder=''):
    """Without these the test of a program isn't right: its `run` lines all have some."""
    runs = []
    for name in files:
        beside = os.path.join(folder, f'{name}.test')
        with open(beside if os.path.exists(beside) else os.path.join(folder, name), errors='replace') as file:
            runs += [line.split() for line in file if re.match(r'(// |; )?run( -|$)', line)]
    options = [[word for i, word in enumerate(run) if word == '--separate' or word.startswith('-O') or '--option' in run[i - 1:i + 1]]
               for run in runs]
    return min(options, key=len, default=[])


def run_together(options, files, folder):
    """Runs programs with the same options, and those that their tests need. `files` has the file names of each. Returns a line
    for each that fails, unless the chip can't do what it asks for."""
    # Those that begin with the same stage share a process. Of others, one could be taken for the next stage of the one before.
    alike = {}
    for program in files:
        needed = read_needed_options(program, folder)
        alike.setdefault((get_first_stage(program), *needed), []).append(program)
    return [problem for (_, *needed), programs in sorted(alike.items())
            for problem in run_in_one_process([*options, *needed], programs, folder)]


def run_in_one_process(options, files, folder):
    """When that ends badly, each runs by itself, too. All can be right then: what was compiled before made the difference."""
    def run(programs, seconds):
        words = [*options, *(name for program in programs for name in program)]
        problem = find_problem([find_tool(), *words], folder, seconds)
        return problem and f'{" ".join(words)}: {problem}'
    if not (together := run(files, 600)):
        return []
    problems = [problem for program in files if (problem := run([program], 60))]
    return [problem[:2000] for problem in problems or [f'wrong only together: {together}'] if not REFUSALS.search(problem)]


def compile_damaged(files, options, seconds, gigabytes, never=None):
    """Compiles files that zcc may refuse, but neither crash nor say what `never` finds: all in one process and, when that ends
    badly, each by itself. Returns a line for each bad one, and keeps it in damaged/."""
    compiler = find_tool('zcc')
    memory = 'unlimited' if 'asan' in compiler else gigabytes << 20  # the sanitizer reserves much that it doesn't use

    def find_problem(files):
        limits = f'ulimit -c 0 -t {seconds * len(files)} -v {memory}; exec "$@"'
        done = subprocess.run(['bash', '-c', limits, '', compiler, *options, *files],
                              stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, text=True, errors='replace')
        if done.returncode not in (0, 1):
            return f'ended with {done.returncode}: {done.stderr[-300:]}'
        problem = never and never.search(done.stderr)
        return problem and problem[0][:300]

    if not (together := find_problem(files)):
        return []
    bad = {file: problem for file in files if (problem := find_problem([file]))}
    for file in bad or files:
        os.makedirs('damaged', exist_ok=True)
        shutil.copy(file, 'damaged')
    call = ' '.join(options)
    # What was refused must not harm what comes behind it.
    return ([f'{call} {os.path.basename(file)}: {problem}' for file, problem in bad.items()] or
            [f'{call} {" ".join(map(os.path.basename, files))}: only together: {together}'])


FAILED = os.path.join(tempfile.gettempdir(), 'failed-programs')


def save(files, folder):
    for name, data in files.items():
        with open(os.path.join(folder, name), 'wb') as file:
            file.write(data if isinstance(data, bytes) else data.encode())


def save_each(write, batch, folder):
    """What write(seed) gives for each seed: the contents of a file, and the ending of its name. Returns where they are."""
    files = []
    for seed in batch:
        data, ending = write(seed)
        save({f'{seed}{ending}': data}, folder)
        files.append(os.path.join(folder, f'{seed}{ending}'))
    return files


def keep_damaged(file, problem):
    """Moves a bad file to damaged/. Returns the line that reports it."""
    os.makedirs('damaged', exist_ok=True)
    shutil.move(file, os.path.join('damaged', os.path.basename(file)))
    return f'{os.path.basename(file)}: {problem}'


def run_programs(write, tool, first, count, arguments):
    """write(seed) gives the programs of a seed: the contents of their files by the names. Those that go wrong stay in
    FAILED. Returns whether there are any. The arguments may be a function of the seed, too."""
    programs = wrong = 0
    for seed in range(int(first), int(first) + int(count)):
        words = arguments(seed) if callable(arguments) else arguments
        for files in write(seed):
            with tempfile.TemporaryDirectory() as folder:
                save(files, folder)
                names = [os.path.join(folder, name) for name in files if not name.endswith(('.test', '.bin'))]
                problem = find_problem([tool, *words, *names])
            programs += 1
            if problem:
                wrong += 1
                os.makedirs(FAILED, exist_ok=True)
                save(files, FAILED)
                print(f'{os.path.join(FAILED, next(iter(files)))}: {problem[:300]}', flush=True)
    print(f'{programs} programs, {wrong} wrong')
    return bool(wrong)


def list_options(options):
    """NAME=VALUE as zgpu-exec takes it. Its own options, such as --separate, stay as they are."""
    return [word for option in options for word in ([option] if option.startswith('--') else ['--option', option])]
