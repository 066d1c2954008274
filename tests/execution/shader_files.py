"""Which files of a folder are a program: those that differ only in their stage, as zgpu-exec takes them."""
import os
import re

STAGES = ['task', 'mesh', 'vert', 'tesc', 'tese', 'geom', 'frag', 'comp']
SHADER = re.compile(r'(.*)\.(%s)(\.spv)?' % '|'.join(STAGES))


def find_programs(folder):
    programs = {}
    for path, _, names in os.walk(folder):
        for name in names:
            if found := SHADER.fullmatch(name):
                alone = '.comp' if found[2] == 'comp' else ''
                stem = os.path.join(path, found[1] + alone + (found[3] or ''))
                programs.setdefault(stem, []).append((STAGES.index(found[2]), os.path.join(path, name)))
    return [[name for _, name in sorted(files)] for _, files in sorted(programs.items())]
