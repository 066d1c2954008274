#!/usr/bin/env python3
"""Runs the programs that are here with options of the driver, which mustn't change what they compute.

  random_options.py --run FIRST LAST [PROCESSES]     a few options at a time, or a third of them, some programs, a chip of any
                                                     family
  random_options.py --each CHIP [NAME...]            each option, or those of these names, with all programs

The options come from Options.def. Beside them stands which ones are left out, and why.

  ctest random_options: --run 1 5
"""
import os
import random
import re
import sys

import seeds
import shader_files

HERE = os.path.dirname(os.path.abspath(__file__))
CHIPS = ['p1100v1', 'p250v1', 'p310v1', 'n100v1', 'o100v1', 'q100v1', 'q1500v1']

LEFT_OUT = {
    'they say what the shader is, or which chip it is for':
        'GLShaderType GLShaderStage GLAPIType GLShaderVersion ASICID',
    'they describe a link of libraries': 'NumPipelineLibs IsGraphicsPipelineLibrary PerformLTO RetainLTO StateObjectType',
    'stages are linked alone, or captured in another way': 'IsSSO TFDataIsInterleaved',
    'they end the compile early, or write files': 'SkipParse SkipCodeGen ShaderDumpFlags',
    'results may be less exact': 'EnableUnSafeMath EnableFastMath ForceMediumpPrecision ConvertFullpToHalfp',
    'inputs have the values of a sample': 'EnableSampleShading',
    'outputs change or go': 'ABOpcode HasNoColorAttachment RenderTargetDisableMask EnableSwizzleforYUVAttachement',
    'shaders write where the driver says': 'RayPipelineDebugPointerLow RayPipelineDebugPointerHigh',
    'acceleration structures have another form': 'InstanceDescType',
    'texel buffers have no descriptors here': 'EmulateTypedBufAsTexture',
    'the driver puts the data of uniform blocks elsewhere': 'EnableLDGK',
}
# What these options change in these programs. With several views, mesh shaders write more values, attachments are read in the
# layer of the view that is drawn, and a vertex shader may give another view. Some programs count on subgroups of 64.
DIFFERS = [(re.compile('NumViews=|GLViewMask='), re.compile(r'\.mesh\b|\battachment\.frag|\bone-vertex\.vert')),
           (re.compile('SubgroupSizeMode=4'), re.compile(r'\bfull-subgroups\.'))]
# With robust access, offsets that the driver gives for each draw come with limits.
NOT_WITH_LIMITS = 'EnableUBODynamicOffsetPatching'
TOGETHER = 24
VALUES = {'OptLevel': '0123', 'SubgroupSizeMode': '34'}


def read_options():
    """The values that each option is tried with."""
    left_out = set(' '.join(LEFT_OUT.values()).split())
    with open(os.path.join(HERE, '../../include/zcc/Options.def'), encoding='utf-8') as file:
        text = file.read()
    with open(os.path.join(HERE, '../../tools/zcc/UnreadOptions.def'), encoding='utf-8') as file:
        unread = set(re.findall(r'^UNREAD_OPTION\((\w+)', file.read(), re.M))
    rows = re.findall(r'^OPTION\(\d+, (\w+), (Flag|Number), (?!NoField)\w+, [^,]+, \w+, (?!Fixed)', text, re.M)
    return {name: VALUES.get(name, '1' if kind == 'Flag' else '123') for name, kind in rows
            if name not in left_out | unread}


def find_programs():
    """Without the one that OptLevel=0 makes write to memory of others."""
    return [program for folder in ('programs', 'effects', 'frames', 'options', 'shaders')
            for program in shader_files.find_programs(os.path.join(HERE, folder)) if not program[0].endswith('late-write.frag')]


def run(chip, options, files):
    """What is wrong, or nothing."""
    done = seeds.run_limited([seeds.find_tool(), '--chip', chip, *seeds.list_options(options), *files], 120 + 2 * len(files))
    if not done:
        return 'hangs'
    if not done.returncode:
        return ''
    lines = [line for line in done.stderr.splitlines() if 'Option value overwritten' not in line]
    return f'ends with {done.returncode}: ' + ' '.join(lines)


def is_wrong(problem):
    return problem and not seeds.REFUSALS.search(problem)


def reduce(chip, options, files):
    """Those of the options that are needed for something to go wrong."""
    step = len(options) // 2
    while step:
        first = 0
        while first < len(options):
            fewer = options[:first] + options[first + step:]
            if fewer and is_wrong(run(chip, fewer, files)):
                options = fewer
            else:
                first += step
        step //= 2
    return options


def judge(chip, options, programs):
    """A line for each program that is right only without the options. None may crash."""
    differing = [names for option, names in DIFFERS if any(map(option.match, options))]
    for files in programs:
        if any(names.search(file) for names in differing for file in files):
            continue
        problem = run(chip, options, files)
        if is_wrong(problem) and (problem.startswith('ends with -') or not run(chip, [], files)):
            needed = reduce(chip, options, files)
            yield f'{chip} {" ".join(needed)} {os.path.relpath(files[0], HERE)} {run(chip, needed, files)[:300]}'


def run_seeds(first, last, processes=2):
    options, programs = read_options(), find_programs()

    def run_batch(batch):
        reports = []
        for seed in batch:
            rng = random.Random(seed)
            names = rng.sample(sorted(options), rng.choice([1, 2, 3, len(options) // 3]))
            chosen = [f'{name}={rng.choice(options[name])}' for name in names]
            if any('Robust' in option for option in chosen):
                chosen = [option for option in chosen if not option.startswith(NOT_WITH_LIMITS)]
            found = list(judge(rng.choice(CHIPS), chosen, rng.sample(programs, 8)))
            if found:
                reports.append(f'{seed}: ' + '\n  '.join(found))
        return reports
    return seeds.run_batches(run_batch, int(first), int(last), 1, int(processes), 'choices of options')


def find_bad(chip, options, programs):
    """The programs that fail. Those that begin with the same stage share a process."""
    if not programs or not run(chip, options, [name for files in programs for name in files]):
        return []
    if len(programs) == 1:
        return programs
    half = len(programs) // 2
    return find_bad(chip, options, programs[:half]) + find_bad(chip, options, programs[half:])


def judge_each(chip, options, programs):
    """Like judge, for each option by itself. Those that do no harm together are done at once."""
    bad = find_bad(chip, options, programs)
    half = len(options) // 2
    if not half:
        yield from judge(chip, options, bad)
    elif bad:
        yield from judge_each(chip, options[:half], bad)
        yield from judge_each(chip, options[half:], bad)


def run_each(chip, *names):
    groups, bad = {}, 0
    for files in find_programs():
        groups.setdefault(shader_files.SHADER.fullmatch(files[0])[2], []).append(files)
    options = {name: values for name, values in read_options().items() if not names or name in names}
    for programs in groups.values():
        unfit = find_bad(chip, [], programs)
        fit = [files for files in programs if files not in unfit]
        for turn in range(max(map(len, options.values()))):
            chosen = [f'{name}={values[turn]}' for name, values in options.items() if turn < len(values)]
            random.Random(chip).shuffle(chosen)  # other company on each chip
            for first in range(0, len(chosen), TOGETHER):
                for report in judge_each(chip, chosen[first:first + TOGETHER], fit):
                    bad += 1
                    print(report, flush=True)
    return bad


if __name__ == '__main__':
    if len(sys.argv) < 3 or sys.argv[1] not in ('--run', '--each'):
        sys.exit(__doc__)
    sys.exit(bool((run_seeds if sys.argv[1] == '--run' else run_each)(*sys.argv[2:])))
