#!/usr/bin/env python3
"""Compares SPIR-V modules with the texts beside them (`a.comp.spv` and `a.comp.spvasm`), which say what a test does.

Without spirv-as (Debian: spirv-tools) it does nothing. Texts with instructions that this one doesn't know are passed over.

  ctest module_texts:
"""
import glob
import os
import shutil
import subprocess
import sys
import tempfile

HERE = os.path.dirname(os.path.abspath(__file__))
HEADER = 20  # bytes; who has made the module stands in them


def assemble(text, module):
    """The module that the text stands for; nothing when the assembler doesn't know it."""
    version = f'spv{module[6]}.{module[5]}'
    with tempfile.NamedTemporaryFile() as result:
        done = subprocess.run(['spirv-as', '--target-env', version, text, '-o', result.name], stderr=subprocess.DEVNULL)
        return result.read() if done.returncode == 0 else None


def main():
    if not shutil.which('spirv-as'):
        print('there is no spirv-as')
        return 0
    wrong = 0
    for text in sorted(glob.glob(os.path.join(HERE, '*', '*.spvasm'))):
        with open(text[:-len('asm')], 'rb') as file:
            module = file.read()
        assembled = assemble(text, module)
        if assembled is not None and assembled[HEADER:] != module[HEADER:]:
            print(f'{os.path.relpath(text, HERE)}: the module beside it is another one; assemble it again')
            wrong += 1
    return int(wrong > 0)


if __name__ == '__main__':
    sys.exit(main())
