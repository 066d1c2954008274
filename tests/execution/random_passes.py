#!/usr/bin/env python3
"""Runs the optimiser's passes on random modules, alone and in orders that no pipeline has, and checks that the
modules still compute what they did.

  random_passes.py FOLDER_OF_TOOLS FIRST COUNT [PASSES]   the modules of these seeds, 6 passes on each

  ctest random_passes: TOOLS 1 8
"""
import concurrent.futures
import random
import subprocess
import sys
import tempfile

import random_modules

PASSES = '''AdvSink CopyStructArguments DemoteIntegerOps EarlySimplifyInstructions IRRegisterPressureAnalysis
IndicesInRange InstPatternMatch TidyBlocks MemoryCopies MemoryFenceOptimization MoveTables OpenGLKillWorkaround
PartialDelinearization ReorderFunctionInSCCOrderPass ResourceVectorizer ScalarSizeReduction SharedCases
SimplifyVectorAlloca SplitArrayOfStruct SplitTableLoads UnIfConv VROA ZGPUBreakComplexExpr ZGPUOptimize adce add-folds
aggressive-demotion arraycopyelision carried-values correlated-propagation dead-stores early-cse fold-conversions gpu-adce
gpu-choose-elements gpu-constprop gpu-id-ranges gpu-if-convert gvn hoist-invariants indvars instcombine ir-taildup
kill-merge licm loop-deletion loop-reroll loop-rotate loop-unroll lower-aggregates lowerswitch mapa mat mem2reg
merge-blocks merge-derivatives merge-kills mergereturn move-into-branches narrow-fetches neighbouring-accesses
plain-gvn possible-cases post-inc precompute-loop-expr promote-type reassociate rotate-loops scalarvector-reassociate sccp
select-conversion simplifycfg sroa thread-jumps variables-to-values zgpu-step-loops zgpu-steps-last zgpu-unroll-loops'''.split()


def run(*command):
    result = subprocess.run(command, capture_output=True, text=True)
    return result.returncode, result.stdout, result.stderr


def check(tools, file, passes):
    """What is wrong with the module behind these passes; nothing when it is right."""
    _, results, _ = run(tools + '/zgpu-exec', '--interpret', file)
    with open(file) as source:
        test = ''.join(line for line in source if line.startswith(';') and not line.startswith('; result'))
    failed, module, message = run(tools + '/zgpu-run', '-enable-gmem', '-enable-lmem',
                                  '-bb-spec-threshold=30', '-simplifycfg-dup-ret', '-consolidate-vector-array',
                                  '-min-temp-array-stores=1', '-run-pass=' + ','.join(passes), file)
    if failed:
        return f'zgpu-run ends with {failed} {message}'
    with open(file + '.out.ll', 'w') as optimised:
        optimised.write(test + results + module)
    failed, output, message = run(tools + '/zgpu-exec', file + '.out.ll')
    return f'zgpu-exec ends with {failed} {message}{output}' if failed else ''


def main(tools, first, count, length='6'):
    first, count, length = int(first), int(count), int(length)
    with tempfile.TemporaryDirectory() as folder:
        random_modules.write(folder, first, count)
        jobs = []
        with concurrent.futures.ThreadPoolExecutor(2) as pool:
            for seed in range(first, first + count):
                passes = random.Random(seed).sample(PASSES, length)
                jobs.append((seed, passes, pool.submit(check, tools, f'{folder}/{seed}.ll', passes)))
        wrong = [(seed, passes, job.result()) for seed, passes, job in jobs if job.result()]
    for seed, passes, message in wrong:
        print(f'{seed} behind {",".join(passes)}: {message[:500]}')
    print(f'{count} modules, {len(wrong)} of them wrong')
    return bool(wrong)


if __name__ == '__main__':
    if len(sys.argv) < 4:
        sys.exit(__doc__)
    sys.exit(main(*sys.argv[1:]))
