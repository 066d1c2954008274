#!/usr/bin/env python3
"""Runs all scripts here that write random programs, each for as long as the others, and prints what goes wrong.

  run_random.py FOLDER_OF_TOOLS FIRST_SEED MINUTES [PROCESSES]

Other seeds give other programs. The release build is the one to run, and it mustn't be built anew meanwhile.
"""
import math
import os
import re
import resource
import subprocess
import sys
import threading
import time

HERE = os.path.dirname(os.path.abspath(__file__))
# Programs that take some seconds together. The scripts want a first seed, and then the last one or how many there are.
TO_LAST = {'changed_shaders': 100, 'fused_shaders': 60, 'leftovers': 200, 'random_arrays': 40, 'random_owners': 200,
           'random_aliases': 400, 'random_blends': 200, 'random_copies': 200, 'random_counters': 400, 'random_counts': 400, 'random_cuts': 400,
           'random_declarations': 600, 'random_distances': 200, 'random_drops': 200, 'random_emissions': 200,
           'random_effects': 200, 'random_features': 200, 'random_flow': 200, 'random_fragments': 400, 'random_halves': 400,
           'random_indices': 200, 'random_meetings': 200, 'random_numbers': 200, 'random_open_values': 400, 'random_options': 20,
           'random_outside': 300, 'random_positions': 200, 'random_precisions': 400, 'random_pressure': 100, 'random_products': 200,
           'random_registers': 50, 'random_repeats': 200, 'random_searches': 400, 'random_shaders': 400, 'random_spirv': 400,
           'random_subgroups': 200, 'reworded_modules': 70, 'rewritten_modules': 100, 'rewritten_shaders': 100, 'damaged_shaders': 200,
           'specialized_modules': 60, 'vulkan_shaders': 200, 'random_lost_pixels': 200, 'random_matrix_rows': 200, 'wrong_kinds': 400,
           'wrong_kinds --exchange': 400, 'random_locks': 400, 'random_rounds': 200, 'random_starts': 1000}
COUNTED = {'random_c': 60, 'random_c_vectors': 10, 'random_loops': 100, 'random_modules': 100, 'random_vectors': 200,
           'damaged_modules': 40}
WITH_TOOL = {'random_blocks': 40, 'random_interfaces': 60, 'random_judges': 20, 'random_matrices': 40, 'random_meshes': 60,
             'random_pipelines': 20, 'random_rays': 20, 'random_resources': 40, 'random_varyings': 60, 'random_views': 40}
SEEDS = {**TO_LAST, **COUNTED, **WITH_TOOL}


def get_command(script, seed, count, tools):
    name, *way = script.split()
    path = [sys.executable, os.path.join(HERE, name + '.py')]
    if script in TO_LAST:
        return [*path, *(way or ['--run']), seed, seed + count - 1, 1]
    if script == 'random_vectors':
        return [*path, '--run', seed, count]
    if script in ('random_c', 'random_c_vectors'):
        return [*path, seed, count, 1]
    if script in COUNTED:
        return [*path, '--run', seed, count, 1]
    return [*path, os.path.join(tools, 'zgpu-exec'), seed, count]


def main(tools, first, minutes, processes=0):
    tools, end = os.path.abspath(tools), time.time() + float(minutes) * 60
    resource.setrlimit(resource.RLIMIT_STACK, (1 << 20, resource.getrlimit(resource.RLIMIT_STACK)[1]))  # as of a driver's thread
    environment = {**os.environ, 'ZGPU_EXEC': os.path.join(tools, 'zgpu-exec'), 'ZCC': os.path.join(tools, 'zcc')}
    spent, seeds = dict.fromkeys(SEEDS, 0.0), dict.fromkeys(SEEDS, int(first))
    programs, wrong, lock = dict.fromkeys(SEEDS, 0), dict.fromkeys(SEEDS, 0), threading.Lock()

    def work():
        while time.time() < end:
            with lock:
                script = min(SEEDS, key=spent.get)
                if spent[script] == math.inf:
                    return
                seed, start = seeds[script], time.time()
                seeds[script] += SEEDS[script]
                spent[script] += 10  # so that the next one takes another script
            done = subprocess.run([str(word) for word in get_command(script, seed, SEEDS[script], tools)], env=environment,
                                  capture_output=True, text=True, errors='replace')
            *reports, last = done.stdout.splitlines() or ['']
            numbers = re.fullmatch(r'(\d+) [a-z ]+, (\d+) (?:of them )?(?:bad|wrong)', last)
            with lock:
                spent[script] += time.time() - start - 10
                if numbers:
                    programs[script] += int(numbers[1])
                    wrong[script] += int(numbers[2])
                if not numbers or done.returncode:
                    print(f'{script}, seeds from {seed}:', *reports, '' if numbers else last + done.stderr[-500:], sep='\n',
                          flush=True)
                    if not numbers:
                        wrong[script] += 1
                        if not programs[script]:  # it doesn't run at all
                            spent[script] = math.inf

    threads = [threading.Thread(target=work) for _ in range(int(processes) or os.cpu_count())]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    for script in programs:
        print(f'{script}: {programs[script]} programs, {wrong[script]} wrong')
    print(f'All: {sum(programs.values())} programs, {sum(wrong.values())} wrong')
    return bool(sum(wrong.values()))


if __name__ == '__main__':
    if len(sys.argv) < 4:
        sys.exit(__doc__)
    sys.exit(main(*sys.argv[1:]))
