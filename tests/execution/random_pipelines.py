#!/usr/bin/env python3
"""Writes pipelines of ray shaders that call each other, and runs them.

  random_pipelines.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...]

Shaders compute with integers: in variables, arrays, branches and loops, in payloads and callable data of all types, and in
what stands in their records, in push constants, a uniform block and a texture. Each may call those before it in the list, and some begin by calling
themselves, up to three deep. Every 16th pipeline begins with a long shader that may call others in many places. All rays go
the same way: what a trace reaches is chosen by its hit record, or by its miss record when the ray has no length. So the
script knows what comes out.

  ctest random_pipelines: ZGPU_EXEC 1 9
  ctest early_preambles: ZGPU_EXEC 100545 1    # only the first state has a preamble that runs before the waves
  ctest kept_arrays: ZGPU_EXEC 940000183 1     # reads an element of a long array that is also kept across traces
"""
import os
import random
import struct
import sys

import seeds
from spirv_writer import ModuleWriter, encode, encode_text

SCENE = os.path.join(os.path.dirname(os.path.abspath(__file__)), 'programs', 'triangles-and-balls.bin')
CHIPS = 'p310v1', 'o100v1', 'q100v1'
MODELS = {'rgen': 5313, 'rchit': 5316, 'rmiss': 5317, 'rcall': 5318}
# Storage classes.
UNIFORM_CONSTANT, INPUT, UNIFORM, FUNCTION, PUSH, STORAGE, RECORD = 0, 1, 2, 7, 9, 12, 5343
PAYLOAD, INCOMING_PAYLOAD, DATA, INCOMING_DATA = 5338, 5342, 5328, 5329
WIDTH, HEIGHT, RESULTS = 7, 3, 4
PUSHED = [5, -7, 11, 0, 1, -1, 1 << 20, 99]
BLOCK, TEXELS = [17, -3, 1 << 16, 6], [9, -20, 300, 4]
OPERATIONS = {'+': 128, '-': 130, '*': 132, '&': 199, '|': 198 - 1, '^': 198}


def wrap(x, bits=32):
    x &= (1 << bits) - 1
    return x - (1 << bits) if x >> bits - 1 else x


def compute(sign, a, b):
    return wrap({'+': a + b, '-': a - b, '*': a * b, '&': a & b, '|': a | b, '^': a ^ b}[sign])


class Place:
    """What a statement reads and writes. `path` leads into a variable; an index may be one of the shader's variables."""

    def __init__(self, variable, path=(), bits=32):
        self.variable, self.path, self.bits = variable, path, bits


def random_type(R):
    """A tree: a number of 16 or 32 bits, or a sequence of trees."""
    def member():
        return R.choice([32, 32, 16, ('vector', R.randint(2, 4)), ('array', R.randint(1, 5))])
    return member() if R.random() < 0.3 else ('struct', tuple(member() for _ in range(R.randint(1, 5))))


def list_places(tree):
    """The numbers in a tree: their paths and widths."""
    if isinstance(tree, int):
        return [((), tree)]
    kind, members = tree
    if kind != 'struct':
        return [((i,), 32) for i in range(members)]
    return [((i, *path), bits) for i, member in enumerate(members) for path, bits in list_places(member)]


class Shader:
    """A random tree of statements, which interpret() runs and Module writes."""

    def __init__(self, R, number, stage, shaders, is_long=False):
        self.number, self.stage, self.name = number, stage, f's{number}.{stage}'
        self.incoming = None if stage == 'rgen' else random_type(R)
        self.record = [R.randint(-9, 9) for _ in range(R.choice([0, 2, 5]))]
        self.callees = [s for s in shaders if stage != 'rcall' or s.stage == 'rcall']
        self.outgoing = {s.number: s for s in R.sample(self.callees, min(len(self.callees), R.randint(1, 3)))}
        self.called = list(self.outgoing)
        self.numbers = R.randint(2, 5)
        self.array = R.choice([0, 0, 4, 8])
        self.R = R
        self.loops, self.is_long = 0, is_long
        self.has_push = R.random() < 0.4
        self.resources = [name for name in ('block', 'texture') if R.random() < 0.3]
        counters = [path for path, bits in list_places(self.incoming) if bits == 32] if self.incoming is not None else []
        again = []
        if counters and R.random() < 0.3:
            self.outgoing[number] = self
            again = [('again', R.choice(counters))]
        self.code = again + self.random_block(60 if is_long else R.randint(3, 8), 0)

    def random_place(self, is_written):
        R = self.R
        places = [Place('n', (R.randrange(self.numbers),))] * 3
        if self.array:
            places.append(Place('a', (R.choice([R.randrange(self.array), 'index']),)))
        for variable, tree in (('in', self.incoming), *((s, self.outgoing[s].incoming) for s in self.outgoing)):
            if tree is not None:
                path, bits = R.choice(list_places(tree))
                places.append(Place(variable, path, bits))
        if not is_written:
            places += [Place('launch', (R.randrange(2),)), Place('constant', (R.randint(-50, 50),))]
            if self.record:
                places.append(Place('record', (R.randrange(len(self.record)),)))
            if self.has_push:
                places.append(Place('push', (R.randrange(len(PUSHED)),)))
            places += [Place(name, (R.randrange(4),)) for name in self.resources]
            if self.stage == 'rchit':
                places.append(Place('custom'))
        return R.choice(places)

    def random_block(self, length, depth):
        R, block = self.R, []
        for _ in range(length):
            kind = R.random()
            if kind < 0.25 and self.called:
                number = R.choice(self.called)
                # All numbers of what is handed over are set: nobody else has written them.
                steps = [('set', Place(number, path, bits), self.random_place(False))
                         for path, bits in list_places(self.outgoing[number].incoming) if R.random() < 0.2]
                steps.append(('call', number))
                block += [('if', self.random_place(False), steps, [])] if self.is_long and not depth else steps
            elif kind < 0.35 and depth < 2:
                block.append(('if', self.random_place(False), self.random_block(R.randint(1, 3), depth + 1),
                              self.random_block(R.randint(0, 2), depth + 1)))
            elif kind < 0.42 and depth < 1:
                self.loops += 1
                block.append(('loop', self.loops - 1, R.randint(1, 3), self.random_block(R.randint(1, 3), depth + 1)))
            else:
                block.append(('compute', R.choice(list(OPERATIONS)), self.random_place(True), self.random_place(False),
                              self.random_place(False)))
        return block


def make_zero(tree):
    return {path: 0 for path, _ in list_places(tree)}


class TooLong(Exception):
    pass


class Run:
    """One ray's way through all shaders."""

    def __init__(self, launch):
        self.launch, self.steps = launch, 0

    def run(self, shader, incoming):
        memory = {'n': {(i,): i * 3 + 1 for i in range(shader.numbers)}, 'a': {(i,): i for i in range(shader.array)},
                  'in': incoming, 'launch': {(i,): v for i, v in enumerate(self.launch)}, 'custom': {(): 3},
                  'record': {(i,): v for i, v in enumerate(shader.record)},
                  'push': {(i,): v for i, v in enumerate(PUSHED)},
                  'block': {(i,): v for i, v in enumerate(BLOCK)}, 'texture': {(i,): v for i, v in enumerate(TEXELS)},
                  **{s: make_zero(callee.incoming) for s, callee in shader.outgoing.items()}}

        def find(place):
            path = place.path
            if path == ('index',):
                path = (memory['n'][0,] & shader.array - 1,)
            return path

        def read(place):
            return place.path[0] if place.variable == 'constant' else memory[place.variable][find(place)]

        def write(place, value):
            memory[place.variable][find(place)] = wrap(value, place.bits)

        def execute(block):
            for kind, *words in block:
                self.steps += 1
                if self.steps > 10000:
                    raise TooLong
                if kind == 'set':
                    write(words[0], read(words[1]))
                elif kind == 'compute':
                    sign, target, a, b = words
                    write(target, compute(sign, read(a), read(b)))
                elif kind == 'again':
                    if left := memory['in'][words[0]] & 3:
                        memory[shader.number][words[0]] = left - 1
                        self.run(shader, memory[shader.number])
                elif kind == 'call':
                    self.run(shader.outgoing[words[0]], memory[words[0]])
                elif kind == 'if':
                    execute(words[1] if read(words[0]) > 0 else words[2])
                else:
                    for _ in range(words[1]):
                        execute(words[2])
        execute(shader.code)
        return [memory['n'][i % shader.numbers,] for i in range(RESULTS)]


class Module(ModuleWriter):
    def __init__(self, shader, pipeline):
        super().__init__()
        self.shader, self.pipeline = shader, pipeline
        self.int = self.declare(21, 32, 1)
        self.short = self.declare(21, 16, 1)
        self.float = self.declare(22, 32)
        self.vec3 = self.declare(23, self.float, 3)
        self.uint = self.declare(21, 32, 0)
        self.bool = self.declare(20)
        self.void = self.declare(19)
        self.interface = []
        self.variables = {}
        self.functions = []
        self.declare_variables()
        main, entry = self.new_id(), self.new_id()
        self.block = entry
        self.write_block(shader.code)
        if shader.stage == 'rgen':
            self.write_results()
        self.body += [*encode(253), *encode(56)]
        function_type = self.declare(33, self.void)
        start = [*encode(54, self.void, main, 0, function_type), *encode(248, entry), *self.functions]
        head = [*encode(17, 4479), *encode(17, 22), *encode(17, 1), *encode(10, *encode_text('SPV_KHR_ray_tracing')),
                *encode(14, 0, 1), *encode(15, MODELS[shader.stage], main, *encode_text('main'), *self.interface)]
        self.bytes = self.pack(head, self.decorations, self.globals, start, self.body, version=0x10500)

    def constant(self, value, type_id=None):
        return self.declare(43, value & 0xFFFFFFFF, result=type_id or self.int)

    def number(self, value):
        return self.declare(43, struct.unpack('<I', struct.pack('<f', value))[0], result=self.float)

    def type_of(self, tree):
        if isinstance(tree, int):
            return self.int if tree == 32 else self.short
        kind, members = tree
        if kind == 'vector':
            return self.declare(23, self.int, members)
        if kind == 'array':
            return self.declare(28, self.int, self.constant(members))
        return self.declare(30, *(self.type_of(member) for member in members))

    def add_variable(self, storage, type_id, initial=None):
        new = self.add_global(59, storage, *([initial] if initial else []), result=self.declare(32, storage, type_id))
        self.interface.append(new)
        return new

    def add_local(self, type_id):
        new = self.new_id()
        self.functions += encode(59, self.declare(32, FUNCTION, type_id), new, FUNCTION)
        return new

    def add_block(self, storage, name, element, stride=4):
        """A structure in memory, of numbers one behind the other."""
        array = self.add_global(29, element) if storage == STORAGE else self.add_global(28, element, self.constant(8))
        block = self.add_global(30, array)
        self.decorate(array, 6, stride)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        variable = self.variables[name] = storage, self.add_variable(storage, block)
        return variable[1]

    def bind(self, variable, binding):
        self.decorate(variable, 34, 0)
        self.decorate(variable, 33, binding)

    def declare_variables(self):
        shader = self.shader
        incoming, outgoing = (INCOMING_DATA, INCOMING_PAYLOAD)[shader.stage != 'rcall'], {}
        if shader.incoming is not None:
            self.variables['in'] = incoming, self.add_variable(incoming, self.type_of(shader.incoming))
        for i, (number, callee) in enumerate(shader.outgoing.items()):
            storage = DATA if callee.stage == 'rcall' else PAYLOAD
            self.variables[number] = storage, self.add_variable(storage, self.type_of(callee.incoming))
            self.decorate(self.variables[number][1], 30, i)
        launch = self.add_variable(INPUT, self.declare(23, self.uint, 3))
        self.decorate(launch, 11, 5319)
        self.variables['launch'] = INPUT, launch
        if shader.stage == 'rchit':
            custom = self.add_variable(INPUT, self.int)
            self.decorate(custom, 11, 5327)
            self.variables['custom'] = INPUT, custom
        if shader.record:
            self.add_block(RECORD, 'record', self.int)
        if shader.has_push:
            self.add_block(PUSH, 'push', self.int)
        if 'block' in shader.resources:
            self.bind(self.add_block(UNIFORM, 'block', self.int, 16), 2)
        if 'texture' in shader.resources:
            self.image = self.declare(25, self.float, 1, 0, 0, 0, 1, 0)
            self.variables['texture'] = UNIFORM_CONSTANT, self.add_variable(UNIFORM_CONSTANT, self.image)
            self.bind(self.variables['texture'][1], 3)
        if any(callee.stage != 'rcall' for callee in shader.outgoing.values()):
            self.structure = self.declare(5341)
            scene = self.add_variable(UNIFORM_CONSTANT, self.structure)
            self.bind(scene, 0)
            self.variables['scene'] = UNIFORM_CONSTANT, scene
        if shader.stage == 'rgen':
            result = self.add_block(STORAGE, 'result', self.int)
            self.bind(result, 1)
        self.numbers = [self.add_local(self.int) for _ in range(shader.numbers)]
        self.counters = [self.add_local(self.int) for _ in range(shader.loops)]
        for i, variable in enumerate(self.numbers):
            self.body += encode(62, variable, self.constant(i * 3 + 1))
        if shader.array:
            self.array = self.add_local(self.declare(28, self.int, self.constant(shader.array)))
            for i in range(shader.array):
                self.body += encode(62, self.point(FUNCTION, self.array, [self.constant(i)], self.int), self.constant(i))
        for number, callee in shader.outgoing.items():
            for path, bits in list_places(callee.incoming):
                self.write(Place(number, path, bits), self.constant(0))

    def point(self, storage, base, indices, type_id):
        if not indices:
            return base
        return self.emit(65, self.declare(32, storage, type_id), base, *indices)

    def find(self, place):
        """The pointer to a place."""
        if place.variable == 'n':
            return self.numbers[place.path[0]]
        type_id = self.int if place.bits == 32 else self.short
        if place.variable == 'a':
            index = self.constant(place.path[0]) if place.path[0] != 'index' else self.find_index()
            return self.point(FUNCTION, self.array, [index], type_id)
        storage, base = self.variables[place.variable]
        indices = [self.constant(i) for i in place.path]
        if place.variable in ('record', 'push', 'block'):
            indices.insert(0, self.constant(0))
        return self.point(storage, base, indices, self.uint if place.variable == 'launch' else type_id)

    def find_index(self):
        number = self.emit(61, self.int, self.numbers[0])
        return self.emit(199, self.int, number, self.constant(self.shader.array - 1))

    def read(self, place):
        if place.variable == 'constant':
            return self.constant(place.path[0])
        if place.variable == 'launch':
            return self.emit(124, self.int, self.emit(61, self.uint, self.find(place)))
        if place.variable == 'texture':
            image = self.emit(61, self.image, self.variables['texture'][1])
            texel = self.declare(44, self.constant(place.path[0]), self.constant(0), result=self.declare(23, self.int, 2))
            texel = self.emit(95, self.declare(23, self.float, 4), image, texel, 2, self.constant(0))
            return self.emit(110, self.int, self.emit(81, self.float, texel, 0))
        value = self.emit(61, self.int if place.bits == 32 else self.short, self.find(place))
        return value if place.bits == 32 else self.emit(114, self.int, value)

    def write(self, place, value):
        if place.bits == 16:
            value = self.emit(114, self.short, value)
        self.body += encode(62, self.find(place), value)

    def start(self, label):
        self.body += encode(248, label)

    def write_block(self, block):
        for kind, *words in block:
            if kind == 'set':
                self.write(words[0], self.read(words[1]))
            elif kind == 'compute':
                sign, target, a, b = words
                value = self.emit(OPERATIONS[sign], self.int, self.read(a), self.read(b))
                self.write(target, value)
            elif kind == 'call':
                self.write_call(words[0])
            elif kind == 'again':
                left = self.emit(199, self.int, self.read(Place('in', words[0])), self.constant(3))

                def call_again():
                    self.write(Place(self.shader.number, words[0]),
                               self.emit(130, self.int, left, self.constant(1)))
                    self.write_call(self.shader.number)
                self.write_branch(left, call_again, lambda: None)
            elif kind == 'if':
                self.write_branch(self.read(words[0]), *(lambda part=part: self.write_block(part) for part in words[1:]))
            else:
                self.write_loop(*words)

    def write_branch(self, number, *ways):
        """The first way when the number is positive, else the second."""
        condition = self.emit(173, self.bool, number, self.constant(0))
        yes, no, end = (self.new_id() for _ in range(3))
        self.body += [*encode(247, end, 0), *encode(250, condition, yes, no)]
        for label, way in zip((yes, no), ways):
            self.start(label)
            way()
            self.body += encode(249, end)
        self.start(end)

    def write_loop(self, number, count, block):
        counter = self.counters[number]
        head, test, body, go_on, end = (self.new_id() for _ in range(5))
        self.body += [*encode(62, counter, self.constant(0)), *encode(249, head)]
        self.start(head)
        self.body += [*encode(246, end, go_on, 0), *encode(249, test)]
        self.start(test)
        now = self.emit(61, self.int, counter)
        self.body += encode(250, self.emit(177, self.bool, now, self.constant(count)), body, end)
        self.start(body)
        self.write_block(block)
        self.body += encode(249, go_on)
        self.start(go_on)
        now = self.emit(61, self.int, counter)
        self.body += [*encode(62, counter, self.emit(128, self.int, now, self.constant(1))), *encode(249, head)]
        self.start(end)

    def write_call(self, number):
        callee, data = self.shader.outgoing[number], self.variables[number][1]
        record = self.constant(self.pipeline.get_record(callee), self.uint)
        if callee.stage == 'rcall':
            self.body += encode(4446, record, data)
            return
        scene = self.emit(61, self.structure, self.variables['scene'][1])
        is_hit, zero = callee.stage == 'rchit', self.constant(0, self.uint)
        origin = self.declare(44, *map(self.number, (0.07, 0.02, -4)), result=self.vec3)
        direction = self.declare(44, *map(self.number, (-0.36, -0.12, 2)), result=self.vec3)
        self.body += encode(4445, scene, zero, self.constant(255, self.uint), record if is_hit else zero, zero,
                            zero if is_hit else record, origin, self.number(0), direction,
                            self.number(10000 if is_hit else 0.01), data)

    def write_results(self):
        x, y = (self.read(Place('launch', (i,))) for i in range(2))
        pixel = self.emit(128, self.int, self.emit(132, self.int, y, self.constant(WIDTH)), x)
        first = self.emit(132, self.int, pixel, self.constant(RESULTS))
        for i in range(RESULTS):
            storage, base = self.variables['result']
            place = self.emit(128, self.int, first, self.constant(i))
            pointer = self.point(storage, base, [self.constant(0), place], self.int)
            self.body += encode(62, pointer, self.emit(61, self.int, self.numbers[i % self.shader.numbers]))


class Pipeline:
    def __init__(self, seed):
        R = random.Random(seed)
        self.shaders = []
        for number in range(R.randint(1, 5)):
            stage = R.choice(['rchit', 'rmiss', 'rcall'])
            self.shaders.append(Shader(R, number, stage, self.shaders))
        self.start = Shader(R, len(self.shaders), 'rgen', self.shaders, is_long=seed % 16 == 7)

    def get_record(self, shader):
        return [s for s in self.shaders if s.stage == shader.stage].index(shader)

    def write(self, seed):
        results = []
        for y in range(HEIGHT):
            for x in range(WIDTH):
                results += Run((x, y)).run(self.start, {})
        lines = [f'launch {WIDTH} {HEIGHT}', f'memory 0x40000000 {SCENE}', 'scene 0.0 0x40000000',
                 'uniform push i32 ' + ' '.join(map(str, PUSHED)),
                 'uniform 0.2 i32 ' + ' '.join(f'{v} 0 0 0' for v in BLOCK),
                 'texture 0.3 4x1 ' + ' '.join(f'{v} 0 0 0' for v in TEXELS)]
        for shader in [*self.shaders, self.start]:
            table = {'rchit': 'hit', 'rmiss': 'miss', 'rcall': 'callable', 'rgen': 'start'}[shader.stage]
            data = ' i32 ' + ' '.join(map(str, shader.record)) if shader.record else ''
            lines.append(f'{table} {seed}-{shader.name}{data}')
        lines.append('result 0.1 i32 ' + ' '.join(map(str, results)))
        start = f'{seed}-{self.start.name}.spv'
        files = {start: Module(self.start, self).bytes, start + '.test': ''.join(f'// {line}\n' for line in lines)}
        files.update({f'{seed}-{s.name}.spv': Module(s, self).bytes for s in self.shaders})
        return files


def write(seed):
    try:
        return [Pipeline(seed).write(seed)]
    except TooLong:
        return []


def main():
    tool, first, count, *options = sys.argv[1:]

    def choose(seed):
        words = ['--chip', CHIPS[seed % len(CHIPS)], f'-O{seed // 3 % 4}']
        R = random.Random(f'search {seed}')
        return [*words, *seeds.list_options([f'EnablePerPipelineTraversal={int(R.random() < 0.7)}',
                                             f'EnableTTU={R.randrange(2)}', f'EnableRPInlining={seed % 2}', *options])]
    sys.exit(seeds.run_programs(write, tool, first, count, choose))


if __name__ == '__main__':
    main()
