#!/usr/bin/env python3
"""Writes compute shaders that walk through private arrays in loops, and runs them: they must be right, and as fast as the same
shader with its loops written out by hand.

  random_arrays.py --run 1 200 [PROCESSES]    runs these seeds; prints what is wrong or takes twice the cycles
  random_arrays.py --table 1 200 [PROCESSES]  prints the cycles of all forms, and their mean beside those of `hand`
  random_arrays.py 17 FOLDER                  writes the shaders of seed 17 into FOLDER

A shader has several forms. `loops` is GLSL, in `hand` all loops of fixed length are written out. `spec` is SPIR-V whose bounds
are specialization constants, `hint` has [[unroll]] on each loop, too, and in `sized` a constant is also the length of the
array. All numbers are whole, so each order of operations gives the same.

  ctest random_arrays: --run 1 6 3
"""
import ast
import collections
import concurrent.futures
import math
import os
import random
import re
import struct
import subprocess
import sys
import tempfile

import seeds
from spirv_writer import ModuleWriter, encode, encode_text

LANES = 64
FORMS = ['hand', 'loops', 'spec', 'hint', 'sized']
MOST = 2  # times the cycles of what is written out
PAIR, ROW = 'struct Pair { float p; vec2 q; };', 'struct Row { float r[4]; };'
# The numbers of an element, and how to get to each.
PARTS = {'float': [''], 'int': [''], 'vec2': ['[0]', '[1]'], 'vec3': ['[0]', '[1]', '[2]'], 'vec4': ['[0]', '[1]', '[2]', '[3]'],
         **{f'mat{n}': [f'[{i}][{j}]' for i in range(n) for j in range(n)] for n in (2, 3, 4)},
         'Pair': ['.p', '.q[0]', '.q[1]'], 'Row': [f'.r[{i}]' for i in range(4)]}
MEMBERS = {'p': 0, 'q': 1, 'r': 0}

# A bound is a number, the name of a constant, or an expression of outer counters.
Loop = collections.namedtuple('Loop', 'counter first end step body')
Branch = collections.namedtuple('Branch', 'left relation right body otherwise')
RELATIONS = {'==': 170, '!=': 171, '<': 177, '>': 173}  # and their instructions


class Shader:
    """The body is a list of loops, branches and statements, which are both GLSL and Python: but for the quotient, `//`."""

    def __init__(self, seed):
        self.rng = rng = random.Random(seed)
        self.type = rng.choice(['float'] * 6 + ['int'] * 2 + ['vec2', 'vec3', 'vec4', 'vec4', 'mat2', 'mat3', 'mat4', 'Pair', 'Row'])
        self.scalar = 'int' if self.type == 'int' else 'float'
        self.words = len(PARTS[self.type])
        most = 128 // self.words
        self.count = max(1, min(most, int(2 ** rng.uniform(0, math.log2(most) + .2))))
        self.is_medium = self.type != 'int' and rng.random() < .2
        width = max(w for w in range(1, 12) if self.count % w == 0)
        self.constants = {'N': self.count, 'W': width, 'H': self.count // width}
        self.length = rng.choice([1, 2, 3, 4, 6])  # of loops that a uniform ends
        self.counters = 0
        self.inputs = {name: [rng.randint(-4, 4) for _ in range(1024)] for name in 'ab'}
        self.body = [self.each(lambda p, i, w: f'{p} = a[id + {i} * {rng.choice([1, 2])} + {w}]')]
        self.body += [self.write_step() for _ in range(rng.choice([1, 1, 2, 2, 3]))]
        self.body += [self.each(lambda p, i, w: f'c[(id * N + {i}) * {self.words} + {w}] = {p}')]

    def loop(self, end, write, first='0', step=1):
        self.counters += 1
        counter = f'i{self.counters}'
        return Loop(counter, first, end, step, write(counter))

    def parts(self, element, write):
        """A statement for each number of the element, one after the other or in a loop."""
        if self.type in ('vec4', 'Row') and self.rng.random() < .3:
            begin = PARTS[self.type][0][:-3]
            return [self.loop('4', lambda c: [write(f'{element}{begin}[{c}]', c)])]
        if self.type.startswith('mat') and self.rng.random() < .5:
            n = self.type[3]
            return [self.loop(n, lambda c: [self.loop(n, lambda d: [write(f'{element}[{c}][{d}]', f'{c} * {n} + {d}')])])]
        return [write(element + part, w) for w, part in enumerate(PARTS[self.type])]

    def each(self, write, end='N', **bounds):
        return self.loop(end, lambda i: self.parts(f'v[{i}]', lambda p, w: write(p, i, w)), **bounds)

    def pairs(self, element, other, write):
        return self.parts(element, lambda p, w: write(p, other + p.removeprefix(element)))

    def write_step(self):
        rng, n = self.rng, self.count
        number = lambda *choices: f'{rng.choice(choices)}{"" if self.type == "int" else ".0"}'
        kinds = ['sums', 'sums', 'sums', 'product', 'scale', 'limits', 'indexed']
        kinds += ['neighbours', 'reverse', 'fold'] * (n > 1) + ['chosen', 'chosen'] * (1 < n <= 40) + ['sort', 'triangle', 'odd'] * (1 < n <= 20)
        kind = rng.choice(kinds)
        if kind == 'sums':
            factor = rng.choice([1, 3, 8])
            return self.loop('length', lambda k: [self.each(lambda p, i, w: f'{p} += a[{k} * {factor} + {i} + {w}]')])
        if kind == 'product':
            return self.loop(rng.choice(['length', '3']), lambda k: [self.loop('H', lambda i: [self.loop('W', lambda j: self.parts(
                f'v[{i} * W + {j}]', lambda p, w: f'{p} += a[{k} + {i} + {w}] * b[{k} + {j} + id]'))])])
        if kind == 'scale':
            return self.each(lambda p, i, w: f'{p} = {p} * {number(2, 3)} - a[{i}]')
        if kind == 'limits':
            return self.each(lambda p, i, w: f'{p} = max(min({p}, a[{i} + 7]), b[{i}])')
        if kind == 'indexed':  # where only run time knows the element
            at = f'{rng.choice(["id", "length"])} + {rng.randrange(9)}'
            return self.loop(rng.choice(['length', '2']), lambda k: self.parts(f'v[({at} + {k}) % N]', lambda p, w: f'{p} += a[{k}]'))
        if kind == 'neighbours':
            return self.loop('N', lambda i: self.pairs(f'v[{i}]', f'v[{i} - 1]', lambda p, q: f'{p} = max({p}, {q}) - a[{i}]'), first='1')
        if kind == 'reverse':
            return self.loop('N // 2', lambda i: self.pairs(f'v[{i}]', f'v[N - 1 - {i}]', lambda p, q: f't = {p}; {p} = {q}; {q} = t'))
        if kind == 'fold':
            return self.loop('N // 2', lambda i: self.pairs(f'v[{i}]', f'v[{i} + N // 2]', lambda p, q: f'{p} += {q}'))
        if kind == 'sort':
            return self.loop('N', lambda i: [self.loop('N - 1', lambda j: self.pairs(
                f'v[{j}]', f'v[{j} + 1]', lambda p, q: f't = min({p}, {q}); {q} = max({p}, {q}); {p} = t'), first=f'{i} % 2', step=2)])
        if kind == 'chosen':  # some elements are treated in another way, or only they are
            which = rng.choice([str(rng.randrange(n)), str(rng.randrange(n)), f'(id + {rng.randrange(9)}) % N', 'length'])
            relation = rng.choice(['==', '==', '!=', '<', '>'])
            write, other = (lambda p, w: f'{p} = {p} + a[{w}]'), rng.choice([None, lambda p, w: f'{p} = {p} - b[{w}]'])

            def choose(i):
                sides = (i, which) if rng.random() < .6 else (which, i)
                return [Branch(sides[0], relation, sides[1], self.parts(f'v[{i}]', write), other and self.parts(f'v[{i}]', other))]
            return self.loop('N', choose)
        if kind == 'odd':
            step, less = rng.choice([2, 3]), number(0, 1, 2, 3)
            return self.loop('N', lambda i: [self.loop('N', lambda j: self.pairs(
                f'v[{j}]', f'v[{i}]', lambda p, q: f'{p} = max({p}, {q} - {less})'), step=step)])
        more = number(1, 2, 3, 4)
        return self.loop('N', lambda i: [self.loop(i, lambda j: self.pairs(
            f'v[{i}]', f'v[{j}]', lambda p, q: f'{p} = min({p}, {q} + {more})'))])

    def compute(self):
        """What each invocation writes; nothing when floats don't hold all numbers exactly."""
        limit = 1 << (11 if self.is_medium else 22)
        lines = []

        def write(body, depth):
            for part in body:
                if isinstance(part, Loop):
                    lines.append(f'{" " * depth}for {part.counter} in range({part.first}, {part.end}, {part.step}):')
                    write(part.body, depth + 1)
                elif isinstance(part, Branch):
                    for head, side in (f'if {" ".join(part[:3])}:', part.body), ('else:', part.otherwise):
                        if side:
                            lines.append(' ' * depth + head)
                            write(side, depth + 1)
                else:
                    target = re.match(r'(.*?) \+?= ', part)[1]
                    lines.append(f'{" " * depth}{part}; largest = max(largest, abs({target}))')

        write(self.body, 0)
        text = re.sub(r'\.([pqr])\b', lambda member: f'[{MEMBERS[member[1]]}]', '\n'.join(lines))
        program, results = compile(text, 'shader', 'exec'), []
        shape = {'Pair': lambda: [0, [0, 0]], 'Row': lambda: [[0] * 4]}.get(self.type) or (
            lambda: [[0] * int(self.type[3]) for _ in range(int(self.type[3]))] if self.type[0] == 'm' else [0] * self.words)
        for lane in range(LANES):
            names = {**self.inputs, **self.constants, 'length': self.length, 'id': lane, 'largest': 0, 'c': {},
                     'v': [shape() if self.words > 1 else 0 for _ in range(self.count)]}
            exec(program, names)
            if names['largest'] >= limit:
                return None
            results += [int(names['c'][place]) for place in sorted(names['c'])]
        return results

    def write_test(self, results, buffers, push):
        kind = self.scalar[0] + '32'
        data = [*self.inputs.values(), f'{len(results)} * 0']
        lines = ['groups 1 1 1', f'uniform {push} i32 {self.length}', *(
            f'buffer {name} {kind} {values if isinstance(values, str) else " ".join(map(str, values))}'
            for name, values in zip(buffers, data)), f'result {buffers[2]} {kind} {" ".join(map(str, results))}']
        return lines

    def write_glsl(self, results, by_hand):
        precision = 'mediump' if self.is_medium else 'highp'
        head = ['#version 310 es', *(f'// {line}' for line in self.write_test(results, 'ABC', 'length')),
                f'precision {precision} float; precision highp int;', f'layout(local_size_x = {LANES}) in;', 'uniform int length;',
                *(f'layout(std430, binding = {i}) {access} buffer {name} {{ {self.scalar} {name.lower()}[]; }};'
                  for i, (name, access) in enumerate([('A', 'readonly'), ('B', 'readonly'), ('C', 'writeonly')])),
                *(f'const int {name} = {value};' for name, value in self.constants.items()),
                {'Pair': PAIR, 'Row': ROW}.get(self.type, ''),
                f'void main() {{ {self.type} v[{self.count}]; {self.scalar} t; int id = int(gl_LocalInvocationIndex);']

        def write(body, values):
            give_numbers = lambda text: re.sub(r'\bi\d+', lambda name: str(values.get(name[0], name[0])), text)
            for part in body:
                if isinstance(part, Branch):
                    for start, side in (f'if ({give_numbers(" ".join(part[:3]))}) {{', part.body), ('else {', part.otherwise):
                        if side:
                            head.append(start)
                            write(side, values)
                            head.append('}')
                elif not isinstance(part, Loop):
                    head.append(give_numbers(part) + ';')
                elif by_hand and part.end != 'length':
                    first, end = (eval(text, {**self.constants, **values}) for text in (part.first, part.end))
                    for counter in range(first, end, part.step):
                        write(part.body, {**values, part.counter: counter})
                else:
                    counter = part.counter
                    head.append(f'for (int {counter} = {part.first}; {counter} < {part.end}; {counter} += {part.step}) {{')
                    write(part.body, values)
                    head.append('}')

        write(self.body, {})
        return '\n'.join(head).replace(' // ', ' / ') + '\n}\n'


class Module(ModuleWriter):
    """The shader as SPIR-V, as plain front ends write it: each variable lies in memory."""
    INPUT, FUNCTION, PUSH, STORAGE = 1, 7, 9, 12

    def __init__(self, shader, is_hinted, is_sized):
        super().__init__()
        self.shader, self.is_hinted = shader, is_hinted
        self.int, self.float, self.bool = self.declare(21, 32, 1), self.declare(22, 32), self.declare(20)
        self.data = self.int if shader.type == 'int' else self.float
        self.functions = self.new_id()  # of the languages' library
        self.names = {}  # values of constants and of `id`
        for number, name in enumerate(shader.constants):
            self.names[name] = self.add_global(50, 1, result=self.int)
            self.decorate(self.names[name], 1, number)
        length = self.names['N'] if is_sized else self.get_int(shader.count)
        array = self.add_global(28, self.get_element(), length)
        self.variables = {'v': self.add_local(array), 't': self.add_local(self.data)}
        self.pointers = {name: self.add_buffer(self.data, binding) for binding, name in enumerate('abc')}
        push = self.add_block(self.int, self.PUSH)
        unsigned = self.declare(21, 32, 0)
        self.index = self.add_global(59, self.INPUT, result=self.declare(32, self.INPUT, unsigned))
        self.decorate(self.index, 11, 29)
        self.names['length'] = self.emit(61, self.int, self.emit(65, self.declare(32, self.PUSH, self.int), push, self.get_int(0)))
        self.names['id'] = self.emit(124, self.int, self.emit(61, unsigned, self.index))
        self.write(shader.body)

    def get_int(self, value):
        return self.declare(43, value, result=self.int)

    def get_element(self):
        name = self.shader.type
        vector = lambda count: self.declare(23, self.float, count)
        if name.startswith('mat'):
            return self.declare(24, vector(int(name[3])), int(name[3]))
        if name == 'Pair':
            return self.declare(30, self.float, vector(2))
        if name == 'Row':
            return self.declare(30, self.declare(28, self.float, self.get_int(4)))
        return vector(int(name[3])) if name.startswith('vec') else self.data

    def add_block(self, member, storage):
        block = self.add_global(30, member)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        return self.add_global(59, storage, result=self.declare(32, storage, block))

    def add_buffer(self, element, binding):
        array = self.add_global(29, element)
        self.decorate(array, 6, 4)
        buffer = self.add_block(array, self.STORAGE)
        self.decorate(buffer, 34, 0)
        self.decorate(buffer, 33, binding)
        return buffer

    def find(self, node):
        """A pointer to a number."""
        places = []
        while not isinstance(node, ast.Name):
            places.insert(0, self.get_int(MEMBERS[node.attr]) if isinstance(node, ast.Attribute) else self.compute(node.slice)[0])
            node = node.value
        if node.id in self.pointers:
            return self.emit(65, self.declare(32, self.STORAGE, self.data), self.pointers[node.id], self.get_int(0), *places)
        variable = self.variables[node.id]
        return self.emit(65, self.declare(32, self.FUNCTION, self.data), variable, *places) if places else variable

    def compute(self, node):
        """A value and its type."""
        if isinstance(node, ast.Constant):
            if isinstance(node.value, int):
                return self.get_int(node.value), self.int
            bits = struct.unpack('<I', struct.pack('<f', node.value))[0]
            return self.declare(43, bits, result=self.float), self.float
        if isinstance(node, ast.BinOp):
            (a, kind), (b, _) = self.compute(node.left), self.compute(node.right)
            opcode = {ast.Add: 128, ast.Sub: 130, ast.Mult: 132, ast.FloorDiv: 135, ast.Mod: 139}[type(node.op)]
            return self.emit(opcode + (kind == self.float), kind, a, b), kind
        if isinstance(node, ast.Call):
            (a, kind), (b, _) = map(self.compute, node.args)
            function = {'min': 37, 'max': 40}[node.func.id] + 2 * (kind == self.int)
            return self.emit(12, kind, self.functions, function, a, b), kind
        if isinstance(node, ast.Name) and node.id in self.names:
            return self.names[node.id], self.int
        if isinstance(node, ast.Name) and node.id != 't':
            return self.emit(61, self.int, self.variables[node.id]), self.int
        return self.emit(61, self.data, self.find(node)), self.data

    def write(self, body):
        for part in body:
            if isinstance(part, Loop):
                self.write_loop(part)
                continue
            if isinstance(part, Branch):
                self.write_branch(part)
                continue
            for statement in ast.parse(part).body:
                is_sum = isinstance(statement, ast.AugAssign)
                target = statement.target if is_sum else statement.targets[0]
                value = ast.BinOp(target, statement.op, statement.value) if is_sum else statement.value
                value = self.compute(value)[0]
                self.body += encode(62, self.find(target), value)

    def write_branch(self, branch):
        left, right = (self.compute(ast.parse(text, mode='eval').body)[0] for text in (branch.left, branch.right))
        inside, other, behind = (self.new_id() for _ in range(3))
        self.body += [*encode(247, behind, 0), *encode(250, self.emit(RELATIONS[branch.relation], self.bool, left, right), inside, other)]
        for label, side in (inside, branch.body), (other, branch.otherwise):
            self.body += encode(248, label)
            self.write(side or [])
            self.body += encode(249, behind)
        self.body += encode(248, behind)

    def write_loop(self, loop):
        first, end = (ast.parse(text, mode='eval').body for text in (loop.first, loop.end))
        counter = self.variables[loop.counter] = self.add_local(self.int)
        head, test, inside, step, behind = (self.new_id() for _ in range(5))
        self.body += [*encode(62, counter, self.compute(first)[0]), *encode(249, head), *encode(248, head),
                      *encode(246, behind, step, self.is_hinted), *encode(249, test), *encode(248, test)]
        goes_on = self.emit(177, self.bool, self.emit(61, self.int, counter), self.compute(end)[0])
        self.body += [*encode(250, goes_on, inside, behind), *encode(248, inside)]
        self.write(loop.body)
        self.body += [*encode(249, step), *encode(248, step)]
        following = self.emit(128, self.int, self.emit(61, self.int, counter), self.get_int(loop.step))
        self.body += [*encode(62, counter, following), *encode(249, head), *encode(248, behind)]

    def get_bytes(self):
        main, label, void = self.new_id(), self.new_id(), self.declare(19)
        function = self.declare(33, void)
        head = [*encode(17, 1), *encode(11, self.functions, *encode_text('GLSL.std.450')), *encode(14, 0, 1),
                *encode(15, 5, main, *encode_text('main'), self.index), *encode(16, main, 17, LANES, 1, 1)]
        code = [*encode(54, void, main, 0, function), *encode(248, label), *self.locals, *self.body, *encode(253), *encode(56)]
        return self.pack(head, self.decorations, self.globals, code)


def write_files(seed):
    """The contents of the files by their names; nothing for a seed whose numbers get too large."""
    shader = Shader(seed)
    results = shader.compute()
    if results is None:
        return {}
    files = {f'{form}{seed}.comp': shader.write_glsl(results, form == 'hand') for form in ('hand', 'loops')}
    if not shader.is_medium:
        test = [*(f'constant {number} i32 {value}' for number, value in enumerate(shader.constants.values())),
                *shader.write_test(results, ('0.0', '0.1', '0.2'), 'push')]
        for form in ('spec', 'hint', 'sized'):
            name = f'{form}{seed}.comp.spv'
            files |= {name: Module(shader, form != 'spec', form == 'sized').get_bytes(), f'{name}.test': '\n'.join(test) + '\n'}
    return files


def run(names, folder):
    """What goes wrong, and the cycles by the names of the forms."""
    done = subprocess.run(['timeout', '120', seeds.find_tool(), '-O2', '--cycles=table', *names], cwd=folder, capture_output=True,
                          text=True, errors='replace')
    rows = [line.split('\t') for line in done.stdout.splitlines() if '\t' in line]
    cycles = {re.search('([a-z]+)[0-9]+.comp', row[0])[1]: int(row[1]) for row in rows}
    return done.returncode and f'ends with {done.returncode}: {done.stderr[:300]}', cycles


def measure(seed):
    """The cycles of each form that is right, and a line for each that isn't."""
    with tempfile.TemporaryDirectory() as folder:
        files = write_files(seed)
        seeds.save(files, folder)
        names = [name for name in files if not name.endswith('.test')]
        problem, cycles = run(names, folder) if names else ('', {})
        problems = [f'seed {seed}, {name}: {own}' for name in names if problem and (own := run([name], folder)[0])]
        return cycles, problems or [f'seed {seed}, only together: {problem}'] * bool(problem)


def run_batch(batch):
    reports = []
    for seed in batch:
        cycles, problems = measure(seed)
        reports += problems
        reports += [f'seed {seed}: {form} takes {number} cycles, written out {cycles["hand"]}'
                    for form, number in cycles.items() if number > MOST * cycles.get('hand', math.inf)]
    return reports


def print_table(first, last, processes):
    ratios = collections.defaultdict(list)
    with concurrent.futures.ThreadPoolExecutor(processes) as pool:
        for seed, (cycles, problems) in enumerate(pool.map(measure, range(first, last + 1)), first):
            print(seed, *(cycles.get(form, '-') for form in FORMS), *problems, sep='\t', flush=True)
            for form in cycles if 'hand' in cycles else ():
                ratios[form].append(cycles[form] / cycles['hand'])
    for form, found in ratios.items():
        mean = math.exp(sum(map(math.log, found)) / len(found))
        print(f'{form}: {len(found)} shaders, {mean:.3f} times the cycles of those written out, {max(found):.2f} at most')


def main(arguments):
    if arguments[:1] not in (['--run'], ['--table']):
        seeds.save(write_files(int(arguments[0])), arguments[1])
        return 0
    first, last, processes = (*map(int, arguments[1:]), os.cpu_count())[:3]
    if arguments[0] == '--table':
        return print_table(first, last, processes)
    return bool(seeds.run_batches(run_batch, first, last, 1, processes, 'seeds'))


if __name__ == '__main__':
    if len(sys.argv) < 3:
        sys.exit(__doc__)
    sys.exit(main(sys.argv[1:]))
