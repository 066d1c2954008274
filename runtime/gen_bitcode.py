"""Writes the bitcode of a file of IR as numbers for an array: gen_bitcode.py LLVM_AS FILE.ll FILE.inc"""

import os
import subprocess
import sys

llvm_as, source, target = sys.argv[1:]
# The bitcode has the name of its source. With a path in it, ccache wouldn't find the compiler's files in other clones.
folder, name = os.path.split(os.path.abspath(source))
bitcode = subprocess.run([llvm_as, name, "-o", "-"], cwd=folder, check=True, stdout=subprocess.PIPE).stdout
lines = [",".join(map(str, bitcode[i:i + 30])) for i in range(0, len(bitcode), 30)]
with open(target, "w") as file:
    file.write(",\n".join(lines) + "\n")
