"""Writes the IR of a file of OpenCL C, as other modules for the GPU have it: gen_opencl.py CLANG FILE.cl FILE.ll"""

import re
import subprocess
import sys

clang, source, target = sys.argv[1:]
# -fno-builtin: a `memset` over several members would keep the whole structure in memory for long.
text = subprocess.run([clang, "-x", "cl", "-cl-std=CL1.2", "--target=spir", "-O1", "-fno-vectorize", "-fno-slp-vectorize",
                       "-fno-unroll-loops", "-fno-builtin", "-ffp-contract=off", "-Werror", "-S", "-emit-llvm", source, "-o", "-"],
                      check=True, stdout=subprocess.PIPE, text=True).stdout
# What clang says about its own target and languages.
text = re.sub(r"^(target|source_filename|!|attributes|;|declare.*@toPointer).*\n", "", text, flags=re.M)
text = re.sub(r"^ *call void @llvm\.(lifetime|experimental).*\n", "", text, flags=re.M)
text = re.sub(r" (spir_func|dso_local|local_unnamed_addr|unnamed_addr|noundef|zeroext)\b|,? !\S+ !\d+| #\d+", "", text)
text = re.sub(r"(tail )?call i8 addrspace\(1\)\* @toPointer\((i64 \S+?)\)", r"inttoptr \2 to i8 addrspace(1)*", text)
with open(target, "w") as file:
    file.write(text)
