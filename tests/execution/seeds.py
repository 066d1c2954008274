"""Runs what the other scripts write, for one seed after the other."""
import concurrent.futures
import os
import re
import subprocess
import sys
import tempfile

BUILD = os.path.join(os.path.dirname(os.path.realpath(__file__)), '../../build/release')

# What a chip really can't do, and options that exclude each other.
REFUSALS = re.compile("The hardware can't (sample with|process the image)|single bindless base is not supported|"
                      "Bindless AccelerationStructure are supported|Shader profiling (only supports|has 1024 counters)|"
                      "enableFSFovPatching and enableVKPreRotationPatching can't be")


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


def run_together(options, files, folder):
    """Runs programs with the same options, all in one process. `files` has the file names of each.
    Returns a line for each that fails, unless the chip can't do what it asks for."""
    def end(programs, seconds):
        names = [name for program in programs for name in program]
        try:
            done = subprocess.run([find_tool(), *options, *names], cwd=folder, capture_output=True, text=True,
                                  timeout=seconds, errors='replace')
            text = done.stdout + done.stderr
            if not done.returncode or len(programs) == 1 and REFUSALS.search(text):
                return ''
            return f'{" ".join([*options, *names])}: {text[-400:]}'
        except subprocess.TimeoutExpired:
            return f'{" ".join([*options, *names])}: takes more than {seconds} seconds'
    return [report for program in files if (report := end([program], 60))] if end(files, 600) else []


FAILED = os.path.join(tempfile.gettempdir(), 'failed-programs')


def save(files, folder):
    for name, data in files.items():
        with open(os.path.join(folder, name), 'wb') as file:
            file.write(data if isinstance(data, bytes) else data.encode())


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
                run = subprocess.run([tool, *words, *names], capture_output=True, text=True, errors='replace')
            programs += 1
            if run.returncode:
                wrong += 1
                os.makedirs(FAILED, exist_ok=True)
                save(files, FAILED)
                print(f'{os.path.join(FAILED, next(iter(files)))}: {(run.stdout + run.stderr).strip()[:300]}', flush=True)
    print(f'{programs} programs, {wrong} wrong')
    return bool(wrong)


def list_options(options):
    """NAME=VALUE as zgpu-exec takes it. Its own options, such as --separate, stay as they are."""
    return [word for option in options for word in ([option] if option.startswith('--') else ['--option', option])]
