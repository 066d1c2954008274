"""Writes the bitcode of a file of IR as numbers for an array: gen_bitcode.py LLVM_AS FILE.ll FILE.inc"""

import subprocess
import sys

llvm_as, source, target = sys.argv[1:]
bitcode = subprocess.run([llvm_as, source, "-o", "-"], check=True, stdout=subprocess.PIPE).stdout
lines = [",".join(map(str, bitcode[i:i + 30])) for i in range(0, len(bitcode), 30)]
with open(target, "w") as file:
    file.write(",\n".join(lines) + "\n")
