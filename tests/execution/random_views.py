#!/usr/bin/env python3
"""Writes random programs that draw several views, and runs them for one view each.

  random_views.py ZGPU_EXEC FIRST_SEED COUNT

A view's number reaches the shaders as a constant or from the hardware, and the vertex shader runs for each view or once
for all of them. In every mode the fragment shader gives 0, or the number of a varying that isn't that of its view.

  ctest random_views: ZGPU_EXEC 1 20
"""
import random
import sys

import seeds

MODES = [[], ['EnableHWStereoRendering=1'], ['EnableHWStereoRendering=1', 'EnableMultiPositionOutput=1'],
         ['EnableHWStereoRendering=1', 'EnableMode1MultiViewForNonPosition=1'],
         ['EnableHWStereoRendering=1', 'EnableMultiPositionOutput=1', 'EnableMode1MultiViewForNonPosition=1']]
HEAD = '''#version 320 es
#extension GL_OVR_multiview2 : require
'''


def write(seed):
    r = random.Random(seed)
    views = r.choice([2, 2, 3, 4])
    view = r.randrange(views)
    moved = r.random() < .8
    places = [[r.randint(-9, 9) for _ in range(4)] for _ in range(views)]
    varyings, body, checks = '', '', ''
    for number in range(r.randint(0, 6)):
        size, integer, dependent = r.randint(1, 4), r.random() < .3, r.random() < .5
        base = 'int' if integer else 'float'
        name = base if size == 1 else f'{"i" if integer else ""}vec{size}'
        varyings += f'{"flat " * (integer or r.random() < .2)}@ {name} v{number};\n'
        values = [r.randint(1, 90) for _ in range(size)]
        constants = ', '.join(map(str, values))
        factor = f' * {base}(gl_ViewID_OVR + 1u)' if dependent else ''
        if r.random() < .3 and dependent:
            body += f'  v{number} = gl_ViewID_OVR == {view}u ? {name}({constants}) : {name}(0);\n'
            factor = ''
        else:
            body += f'  v{number} = {name}({constants}){factor};\n'
        if r.random() < .85:
            own = r.random() < .5
            expected = [v * (view + 1 if factor and not own else 1) for v in values]
            scale = factor if own else ''
            checks += f'  if (v{number} != {name}({", ".join(map(str, expected))}){scale}) colour = {number + 1}.0;\n'
    if r.random() < .5:
        checks += f'  if (gl_ViewID_OVR != {view}u) colour = 99.0;\n'
    vertex = (f'{HEAD}// view {view}\n// input a f32 1 2 3 4 | 5 6 7 8\n'
              f'// uniform places f32 {" ".join(str(x) for place in places for x in place)}\n'
              f'layout(num_views = {views}) in;\nin vec4 a;\nuniform vec4 places[{views}];\n'
              f'{varyings.replace("@", "out")}void main() {{\n{body}'
              f'  gl_Position = a{" + places[gl_ViewID_OVR]" if moved else ""};\n}}\n')
    position = [[x + y * moved for x, y in zip(row, places[view])] for row in ([1, 2, 3, 4], [5, 6, 7, 8])]
    fragment = (f'{HEAD}// result colour f32 0 | 0\n'
                f'// result gl_Position f32 {" | ".join(" ".join(map(str, row)) for row in position)}\n'
                f'precision highp float;\nprecision highp int;\n{varyings.replace("@", "in")}'
                f'out float colour;\nvoid main() {{\n  colour = 0.0;\n{checks}}}\n')
    return [{f'w{seed}.vert': vertex, f'w{seed}.frag': fragment}]


def main(tool, first, count):
    return seeds.run_programs(write, tool, first, count, lambda seed: seeds.list_options(MODES[seed % len(MODES)]))


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
