#!/usr/bin/env python3
"""Compiles random C programs for this computer and, as kernels, for the GPU, and compares what their
first function returns.

  random_c.py FIRST COUNT [PROCESSES]     programs FIRST to FIRST + COUNT - 1

Needs clang-14 and the Debian packages csmith and libcsmith-dev. Programs that fail stay in /tmp/random-c.
"""

import concurrent.futures
import os
import re
import subprocess
import sys

import seeds

FOLDER = "/tmp/random-c"
SHAPE = ("--no-global-variables --no-longlong --no-argc --no-volatiles --no-volatile-pointers --no-packed-struct "
         "--no-bitfields --max-funcs 5 --max-block-depth 3").split()

# In place of the generator's own header, which needs a C library.
HEADER = """#include <stdint.h>
#include <limits.h>
#include <float.h>
#define fabsf __builtin_fabsf
#define fabs __builtin_fabs
#define STATIC static
#define UNDEFINED(x) (x)
#define LOG_INDEX
#define LOG_EXEC
#define FUNC_NAME(x) (safe_##x)
#include "/usr/include/csmith/safe_math.h"
static void platform_main_begin(void) {}
static void platform_main_end(uint32_t crc, int flag) {}
static void crc32_gentab(void) {}
static void transparent_crc(uint32_t value, const char *name, int flag) {}
static uint32_t crc32_context = 0;
"""

MAIN = """
#ifdef GPU
void size(int, int, int) __asm__("llvm.opencl.reqd.work.group.size");
void k(__attribute__((address_space(1))) int *out) { size(1, 1, 1); *out = (int)func_1(); }
#else
// A program of too many steps for the executor fails here.
_Noreturn void exit(int);
__attribute__((no_sanitize("coverage"))) void __sanitizer_cov_trace_pc(void) {
  static int blocks;
  if (++blocks > 50000) exit(1);
}
int printf(const char *, ...);
int main(void) { return printf("%d", (int)func_1()) < 0; }
#endif
"""

MODULE = """; kernel k
; groups 1 1 1
; pointer 0 i32 0
; result 0 i32 {}

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
"""


def clang(*words):
    subprocess.run(["clang-14", "-w", "-fwrapv", "-fno-strict-aliasing", f"-I{FOLDER}", *words], check=True,
                   capture_output=True)


def discard(name):
    for path in (name, f"{name}.c", f"{name}.ll"):
        if os.path.exists(path):
            os.remove(path)


def run(seed):
    """What is wrong with the program; an empty text when all is right, None when it can't be compared."""
    name = f"{FOLDER}/{seed}"
    program = subprocess.run(["csmith", "--seed", str(seed), *SHAPE], cwd=FOLDER, capture_output=True, text=True).stdout
    if not re.search(r"^static (const )?u?int\d+_t +func_1\(void\);", program, re.M):
        return None
    with open(f"{name}.c", "w") as file:
        file.write(program.replace("int main (void)", "static int other_main(void)") + MAIN)
    level = f"-O{seed % 2}"
    clang(level, "-fsanitize-coverage=trace-pc", f"{name}.c", "-o", name)
    try:
        host = subprocess.run([name], capture_output=True, text=True, timeout=5)
    except subprocess.TimeoutExpired:
        return discard(name)
    if host.returncode:
        return discard(name)
    clang("-DGPU", "--target=i386-pc-linux-gnu", "-ffreestanding", level, "-fno-vectorize", "-fno-slp-vectorize",
          "-S", "-emit-llvm", f"{name}.c", "-o", f"{name}.ll")
    with open(f"{name}.ll") as file:
        module = re.sub(r"^(target|source_filename) .*\n", "", file.read(), flags=re.M)
    module = re.sub(r"^(define [^\n]*@k\([^\n]*)\{", r'\1"kernel" {', module, count=1, flags=re.M)
    with open(f"{name}.ll", "w") as file:
        file.write(MODULE.format(host.stdout) + re.sub("optnone|noinline", "", module))
    try:
        done = subprocess.run([seeds.find_tool(), f"-O{seed // 2 % 4}", f"{name}.ll"], capture_output=True, text=True, timeout=200)
    except subprocess.TimeoutExpired:
        return "takes too long"
    if "Infinite loop is not allowed" in done.stderr:  # undefined in C: clang chose another value for the GPU
        return discard(name)
    if done.returncode:
        return (done.stdout + done.stderr).split("\n")[0]
    discard(name)
    return ""


def main():
    first, count = int(sys.argv[1]), int(sys.argv[2])
    os.makedirs(FOLDER, exist_ok=True)
    with open(f"{FOLDER}/csmith.h", "w") as file:
        file.write(HEADER)
    right = wrong = 0
    with concurrent.futures.ThreadPoolExecutor(int(sys.argv[3]) if len(sys.argv) > 3 else 2) as pool:
        for seed, problem in zip(range(first, first + count), pool.map(run, range(first, first + count))):
            right += problem == ""
            if problem:
                wrong += 1
                print(f"{seed}: {problem}", flush=True)
    print(f"{right} programs are right, {wrong} wrong")
    return wrong != 0


if __name__ == "__main__":
    sys.exit(main())
