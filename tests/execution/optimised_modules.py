#!/usr/bin/env python3
"""Does to SPIR-V what applications do before they ship it: spirv-opt puts each module through passes that keep its meaning,
in any order. What comes out must give the same as before.

  optimised_modules.py 17 FOLDER                   writes the module of seed 17 into FOLDER, and names its passes
  optimised_modules.py --run 1 200 [PROCESSES]     runs these seeds; prints those that fail
  --from FOLDER                                    takes the modules there, too

Without spirv-opt (Debian: spirv-tools) it does nothing.

  ctest optimised_modules: --run 1 80
"""
import os
import random
import shutil
import subprocess
import sys
import tempfile

import random_copies
import random_spirv
import random_subgroups
import random_varyings
import rewritten_modules
import rewritten_shaders
from rewritten_modules import Module
from seeds import save

# Left out are those that misjudge something: --loop-invariant-code-motion takes loads out of loops that store there,
# --replace-invalid-opcode takes derivatives out of compute shaders, --relax-float-ops changes values.
PASSES = """--amd-ext-to-khr --ccp --combine-access-chains --compact-ids --convert-local-access-chains --copy-propagate-arrays
--eliminate-dead-code-aggressive --eliminate-dead-const --eliminate-dead-functions --eliminate-dead-inserts
--eliminate-dead-variables --eliminate-insert-extract --eliminate-local-multi-store --eliminate-local-single-block
--eliminate-local-single-store --fix-func-call-param --flatten-decorations --fold-spec-const-op-composite
--graphics-robust-access --local-redundancy-elimination --private-to-local --reduce-load-size --reduce-load-size=100
--redundancy-elimination --remove-duplicates --remove-unused-interface-variables
--replace-desc-array-access-using-var-index --scalar-replacement --scalar-replacement=0 --simplify-instructions
--spread-volatile-semantics --ssa-rewrite --strength-reduction --strip-nonsemantic --unify-const --upgrade-memory-model
--vector-dce --workaround-1209""".split()
# They also change which invocations of a subgroup run an instruction together.
FLOW_PASSES = """--cfg-cleanup --eliminate-dead-branches --if-conversion --inline-entry-points-exhaustive --legalize-hlsl
--loop-fission=5 --loop-fusion=20 --loop-peeling --loop-unroll --loop-unroll-partial=3 --loop-unswitch --merge-blocks
--merge-return --wrap-opkill -O -Os""".split()
GROUP_INSTRUCTIONS = range(333, 367)


def optimise(data, rng, count):
    """Returns the module behind `count` passes, and their names. Those that refuse it or spoil it are left out."""
    has_groups, used = any(i[0] in GROUP_INSTRUCTIONS for i in Module(data).code), []
    with tempfile.TemporaryDirectory() as folder:
        before, after = f'{folder}/before.spv', f'{folder}/after.spv'
        save({'before.spv': data}, folder)

        def apply(names):
            words = [word for name in names for word in name.split('=' if name.startswith('--loop') else None)]
            steps = ['spirv-opt', *words, '--preserve-bindings', before, '-o', after], ['spirv-val', after]
            if all(subprocess.run(['timeout', '20', *step], capture_output=True).returncode == 0 for step in steps):
                os.replace(after, before)
                used.extend(names)
            elif len(names) > 1:
                apply(names[:len(names) // 2])
                apply(names[len(names) // 2:])
        apply(rng.choices(PASSES if has_groups else PASSES + 2 * FLOW_PASSES, k=count))
        with open(before, 'rb') as file:
            return file.read(), used


class Writer(random_spirv.Writer):
    """spirv-opt folds a conversion by the sign of its operand's type, not by its own."""

    def change_sign(self, value):
        return value


def write_values(seed, folders):
    module = Writer(seed)
    return {f'{seed}.comp.spv': module.get_bytes(), f'{seed}.comp.spv.test': module.test}


def write_copies(seed, folders):
    module = random_copies.Module(seed)
    return {f'{seed}.comp.spv': module.get_bytes(), f'{seed}.comp.spv.test': module.get_test()}


def write_known(seed, folders):
    return rewritten_modules.write(seed, folders, steps=None if seed % 2 else [])


SOURCES = [write_known, write_values, write_known, write_copies, write_values, write_known,
           lambda seed, folders: random_subgroups.write(seed),
           lambda seed, folders: random_varyings.write_program(seed)[0]]


def write(seed, folders):
    rng = random.Random(f'passes {seed}')
    files = SOURCES[seed // rewritten_shaders.BATCH % len(SOURCES)](seed, folders)
    count = rng.choice([1, 2, 5, 10, 20])
    for name in files:
        if name.endswith('.spv'):
            files[name], used = optimise(files[name], rng, count)
            if len(sys.argv) == 3:
                print(name, *used)
    return files


if __name__ == '__main__':
    if not shutil.which('spirv-opt'):
        print('spirv-opt is missing: nothing to run')
    elif sys.argv[1][0] != '-':
        save(write(int(sys.argv[1]), tuple(rewritten_modules.FOLDERS)), sys.argv[2])
    else:
        sys.exit(rewritten_shaders.run(write, rewritten_modules.FOLDERS, sys.argv[1:]))
