#!/usr/bin/env python3
"""Compiles random C programs for this computer and, as kernels, for the GPU, and compares what they compute.

  random_c.py FIRST COUNT [PROCESSES]     programs FIRST to FIRST + COUNT - 1
  ctest random_c: 1 60

Those with odd numbers are written by kernel_parts.py, the others by csmith, if the Debian packages csmith and
libcsmith-dev are installed. Programs that fail stay in /tmp/random-c.
"""

import concurrent.futures
import itertools
import os
import random
import re
import shutil
import subprocess
import sys
import tempfile

import seeds
from kernel_parts import INPUTS, Parts

FOLDER, FAILED = tempfile.mkdtemp(), "/tmp/random-c"
SHAPE = "--no-argc --no-volatiles --no-volatile-pointers --no-packed-struct --max-funcs 5 --max-block-depth 3".split()

# In place of the generator's own header, which needs a C library.
HEADER = """#ifdef GPU
#pragma OPENCL EXTENSION __cl_clang_bitfields : enable
// In OpenCL C, long has 64 bits and long long 128.
#undef __INT64_TYPE__
#undef __UINT64_TYPE__
#undef __INT64_C_SUFFIX__
#undef __UINT64_C_SUFFIX__
#define __INT64_TYPE__ long
#define __UINT64_TYPE__ unsigned long
#define __INT64_C_SUFFIX__ L
#define __UINT64_C_SUFFIX__ UL
#endif
#include <stdint.h>
#include <limits.h>
#include <float.h>
#define fabsf __builtin_fabsf
#define fabs __builtin_fabs
#define STATIC static
#define UNDEFINED(x) (x)
#define LOG_INDEX
#define LOG_EXEC
#define FUNC_NAME(x) (safe_##x)
#if __has_include("/usr/include/csmith/safe_math.h")
#include "/usr/include/csmith/safe_math.h"
#endif
static void platform_main_begin(void) {}
static void platform_main_end(uint32_t crc, int flag) {}
static void crc32_gentab(void) {}
#define transparent_crc(...)
static uint32_t crc32_context = 0;
"""

# `run` computes the results of an invocation, INPUTS numbers for each.
MAIN = """
#ifdef GPU
void size(int, int, int) __asm__("llvm.opencl.reqd.work.group.size");
int id(int) __asm__("llvm.opencl.get.local.id");
#ifdef GIVEN
kernel void k(global uint32_t *out, global const uint32_t *in, struct Given given) {
#else
kernel void k(global uint32_t *out, global const uint32_t *in) {
#endif
  size(INVOCATIONS, 1, 1);
  out += id(0) * RESULTS, in += id(0) * INPUTS;
  run(out, in);
#ifdef GIVEN
  out[0] += read_given(given, in);
#endif
}
#else
// A program of too many steps for the executor fails here.
_Noreturn void exit(int);
__attribute__((no_sanitize("coverage"))) void __sanitizer_cov_trace_pc(void) {
  static int blocks;
  if (++blocks > 20000) exit(1);
}
int printf(const char *, ...);
int main(void) {
  static const uint32_t in[] = {NUMBERS};
  uint32_t out[RESULTS];
#ifdef GIVEN
  static const union { struct Given all; int words[sizeof(struct Given) / 4]; } given = {GIVEN};
  for (int i = 0; i < sizeof(given) / 4; ++i) printf(" %d", given.words[i]);
#endif
  printf("\\n");
  for (int i = 0; i < INVOCATIONS; ++i) {
    run(out, in + i * INPUTS);
#ifdef GIVEN
    out[0] += read_given(given.all, in + i * INPUTS);
#endif
    for (int r = 0; r < RESULTS; ++r) printf(" %d", out[r]);
  }
  return 0;
}
#endif
"""

MODULE = """; kernel k
; groups 1 1 1
; padding
; pointer 0 i32 {} * 0
; pointer 1 i32 {}{}
; result 0 i32{}

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
"""


def write_by_csmith(seed):
    """A program with one result; None when that isn't a number."""
    program = subprocess.run(["csmith", "--seed", str(seed), *SHAPE], cwd=FOLDER, capture_output=True, text=True).stdout
    if not re.search(r"^static (const )?u?int\d+_t +func_1\(void\);", program, re.M):
        return None
    program = re.sub(r"LL\b", "L", program.replace("int main (void)", "static int other_main(void)"))
    return program + "\n#define run(out, in) (*(out) = (uint32_t)func_1())\n", 1, 1


def write_parts(choices):
    """A program with some results for each invocation."""
    invocations, results = choices.choice([1, 1, 4, 40]), choices.randint(1, 3)
    parts = Parts(choices)
    return write_program(parts.write(results, invocations == 1) + parts.pick("", parts.given_structure()), invocations, results)


def write_program(parts, invocations, results):
    """One that calls part0 and so on."""
    calls = " ".join(f"out[{n}] = part{n}(in);" for n in range(results))
    return (f'#include "csmith.h"\n{parts}static void run(GLOBAL uint32_t *out, GLOBAL const uint32_t *in) {{ {calls} }}\n',
            invocations, results)


def write_any(seed, choices):
    return write_parts(choices) if seed % 2 else write_by_csmith(seed) if shutil.which("csmith") else None


def clang(*words):
    return subprocess.run(["clang-14", "-w", "-fwrapv", "-fno-strict-aliasing", f"-I{FOLDER}", *words], capture_output=True,
                          text=True)


def run_here(name, level):
    """What the program writes on this computer. None when it can't be compared."""
    problem = clang(level, "-fsanitize-coverage=trace-pc", f"{name}.c", "-o", name).stderr
    if problem:
        raise ValueError("isn't valid C: " + problem.split("\n")[0])
    try:
        host = subprocess.run([name], capture_output=True, text=True, timeout=5)
    except subprocess.TimeoutExpired:
        return None
    return None if host.returncode else host.stdout.split("\n")


def run(seed, write):
    """What is wrong with the program; an empty text when all is right, None when it can't be compared."""
    choices, name = random.Random(seed), f"{FOLDER}/{seed}"
    written = write(seed, choices)
    if not written:
        return None
    program, invocations, results = written
    numbers = [choices.getrandbits(choices.choice([3, 8, 32])) for _ in range(INPUTS * invocations)]
    with open(f"{name}.c", "w") as file:
        file.write(f"#define INVOCATIONS {invocations}\n#define RESULTS {results}\n#define INPUTS {INPUTS}\n"
                   f"#define NUMBERS {', '.join(f'{n}u' for n in numbers)}\n{program}{MAIN}")
    try:
        here = run_here(name, "-O0")
    except ValueError as problem:
        return str(problem)
    if not here:
        return None

    # OpenCL C for a computer whose types lie in memory as the GPU's do. What it knows of vectors is for the vectorisers.
    vectors = choices.choice([["-fno-vectorize", "-fno-slp-vectorize"], ["-msse4.1"], ["-mavx2"]])
    options = [choices.choice(["-O0", "-O1", "-O2", "-O3", "-Os"]), *vectors]
    # Three elements have no fourth in memory here.
    problem = clang("-DGPU", "-xcl", "-cl-std=CL2.0", "-Xclang", "-ffake-address-space-map", "-Xclang", "-fpreserve-vec3-type",
                    "-Xclang", "-disable-O0-optnone", "--target=i386-pc-linux-gnu",
                    "-ffreestanding", *options, "-S", "-emit-llvm", f"{name}.c", "-o", f"{name}.ll").stderr
    if "non-overlapping address spaces" in problem:  # csmith compares a variable's address with a parameter's
        return None
    if problem:
        return "isn't valid OpenCL C: " + problem.split("\n")[0]
    if options[0] == "-O0" and choices.random() < .7:  # some front ends know which variables are values, and no more
        subprocess.run(["opt-14", "-S", "-sroa", f"{name}.ll", "-o", f"{name}.ll"], check=True)
    with open(f"{name}.ll") as file:
        module = re.sub(r"^(target|source_filename) .*\n", "", file.read(), flags=re.M)
    module = re.sub(r"^(define [^\n]*@k\([^\n]*?)( #\d| !|\{)", r'\1 "kernel" \2', module, count=1, flags=re.M)
    module = re.sub("optnone|noinline", "", module)
    level = f"-O{choices.randrange(4)}"

    def compare(given, expected):
        with open(f"{name}.ll", "w") as file:
            file.write(MODULE.format(invocations * results, " ".join(map(str, numbers)),
                                     given and f"\n; pointer 2 i32{given}", expected) + module)
        return seeds.run_limited([seeds.find_tool(), level, f"{name}.ll"], 200)

    done = compare(*here)
    # clang's optimiser takes `x = y - x` in a loop over vectors for `x = x - y`, here and for the GPU.
    if done and done.returncode and (optimised := run_here(name, "-O1")):
        done = compare(*optimised)
    if not done:
        return "takes too long"
    # What csmith writes can be undefined, and clang chose another value for the GPU; or a block has very many instructions.
    if seed % 2 == 0 and re.search(r"Infinite loop is not allowed|still runs after \d+ steps", done.stderr + done.stdout):
        return None
    if done.returncode:
        return f"{level} {' '.join(options)}: " + (done.stdout + done.stderr).split("\n")[0]
    return ""


def main(write=write_any):
    first, count = int(sys.argv[1]), int(sys.argv[2])
    with open(f"{FOLDER}/csmith.h", "w") as file:
        file.write(HEADER)
    right = wrong = 0
    with concurrent.futures.ThreadPoolExecutor(int(sys.argv[3]) if len(sys.argv) > 3 else 2) as pool:
        for seed, problem in zip(range(first, first + count), pool.map(run, range(first, first + count), itertools.repeat(write))):
            right += problem == ""
            files = [path for path in (f"{FOLDER}/{seed}{end}" for end in ("", ".c", ".ll")) if os.path.exists(path)]
            if problem:
                wrong += 1
                print(f"{seed}: {problem}", flush=True)
                os.makedirs(FAILED, exist_ok=True)
            for path in files:
                if problem:
                    shutil.copy(path, FAILED)
                os.remove(path)
    shutil.rmtree(FOLDER)
    print(f"{right} programs are right, {wrong} wrong")
    return wrong != 0


if __name__ == "__main__":
    sys.exit(main())
