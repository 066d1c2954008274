#!/usr/bin/env python3
"""Writes shaders that search random scenes with ray queries, and runs them.

  random_rays.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...]
  random_rays.py --rays N ZGPU_EXEC ...          N rays for each shader, 64 without it

What each ray must find comes from rays/trace.py, which tries every primitive. Rays that pass too near to an edge are left
out. There are three ways to search, which must find the same. Shaders that go wrong stay in /tmp/failed-programs, with their scenes.

  ctest random_rays: ZGPU_EXEC 1 12
"""
import os
import random
import struct
import sys

import seeds
from spirv_writer import ModuleWriter, encode, encode_text

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), 'rays'))
import trace
from make_scene import make_scene
from scenes import *

CHIPS = 'p310v1', 'n800v1', 'o100v1', 'o700v1', 'q100v1'
UNIFORM_CONSTANT, INPUT, OUTPUT, PRIVATE, FUNCTION, STORAGE = 0, 1, 3, 6, 7, 12
STAGES = {'comp': 5, 'vert': 0, 'frag': 4}
NUM_RESULTS = 8
DISTANCE = 0x1000000  # between two scenes

# How a shader judges triangles that aren't opaque.
RULES = {
    'number': lambda hit: (hit['primitive'] + hit['instance']) % 3 != 0,
    'geometry': lambda hit: hit['geometry'] % 2 == 0,
    'custom': lambda hit: hit['custom'] % 2 == 1,
    'front': lambda hit: not hit['back'],
    'place': lambda hit: hit['u'] > hit['v'],
}


def single(x):
    return struct.unpack('<f', struct.pack('<f', x))[0]


def get_box_distance(hit):
    """Where the shader says that it hits what is in a box."""
    return 2 + hit['primitive'] * 0.03 + hit['instance'] * 0.37 + hit['geometry'] * 0.011 + hit['opaque'] * 0.005


class Module(ModuleWriter):
    def __init__(self, seed, num_rays):
        super().__init__()
        self.rng = R = random.Random(seed)
        self.stage = R.choice(['comp', 'comp', 'comp', 'vert', 'frag'])
        self.num_rays = num_rays if self.stage == 'comp' else min(num_rays, 16)
        self.rule = R.choice(list(RULES))
        self.scenes = [random_scene(R.randrange(1 << 30)) for _ in range(R.choice([1, 1, 2, 3]))]
        self.form, self.is_wide, self.is_bound = R.randrange(4), R.random() < 0.3, R.random() < 0.25
        self.first_address = 0x240000000 if self.is_wide else 0x40000000
        more = random.Random(f'options {seed}')
        self.shift = more.choice([(0, 0, 0), (1.5, -2.25, 0.5)])
        self.stride = more.choice([128, 128, 160])
        self.thin_levels = more.choice([0, 0, 6, 20])
        # How the shader finds a scene: a variable, an element of an array, or an address.
        self.way = R.choice(['variable', 'array', 'array', 'address']) if len(self.scenes) > 1 else R.choice(
            ['variable', 'address'])
        self.num_queries = R.choice([1, 1, 1, 2])
        self.interface, self.test = [], ''
        self.bool, self.uint, self.float = self.declare(20), self.declare(21, 32, 0), self.declare(22, 32)
        self.vec = {n: self.declare(23, self.float, n) for n in (2, 3, 4)}
        self.query = self.declare(4472)
        self.write_shader()
        self.write_rays()

    def get_uint(self, value):
        return self.declare(43, value, result=self.uint)

    def get_float(self, value):
        return self.declare(43, struct.unpack('<I', struct.pack('<f', value))[0], result=self.float)

    def add_variable(self, storage, type_id, *decorations):
        new = ModuleWriter.add_variable(self, storage, type_id, *decorations)
        self.interface.append(new)
        return new

    def get_buffer(self, binding):
        array = self.add_global(29, self.vec[4])
        block = self.add_global(30, array)
        self.decorate(array, 6, 16)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        return self.add_variable(STORAGE, block, (34, 0), (33, binding))

    def ask(self, opcode, type_id, which=None):
        hit = [] if which is None else [self.get_uint(which)]
        return self.emit(opcode, type_id, self.ray, *hit)

    def extract(self, vector, index):
        return self.emit(81, self.float, vector, index)

    def combine(self, *parts):
        return self.emit(80, self.vec[4], *parts)

    def to_float(self, number):
        return self.emit(112, self.float, number)

    def add(self, *numbers):
        total = numbers[0]
        for number in numbers[1:]:
            total = self.emit(129, self.float, total, number)
        return total

    def scale(self, number, factor):
        return self.emit(133, self.float, number, self.get_float(factor))

    def when(self, condition, write):
        """Code that runs only then."""
        inside, behind = self.new_id(), self.new_id()
        self.body += [*encode(247, behind, 0), *encode(250, condition, inside, behind), *encode(248, inside)]
        write()
        self.body += [*encode(249, behind), *encode(248, behind)]

    def write_shader(self):
        results = None if self.stage == 'frag' else self.get_buffer(9)

        def find(buffer, count, part):
            first = self.emit(132, self.uint, index, self.get_uint(count))
            element = self.emit(128, self.uint, first, self.get_uint(part))
            return self.emit(65, self.declare(32, STORAGE, self.vec[4]), buffer, self.get_uint(0), element)
        if self.stage == 'comp':
            uvec3 = self.declare(23, self.uint, 3)
            place = self.emit(61, uvec3, self.add_variable(INPUT, uvec3, (11, 28)))
            index = self.emit(81, self.uint, place, 0)
            rays = self.get_buffer(8)
            inputs = [self.emit(61, self.vec[4], find(rays, 3, n)) for n in range(3)]
        else:
            flat = [(14,)] if self.stage == 'frag' else []
            inputs = [self.emit(61, self.vec[4], self.add_variable(INPUT, self.vec[4], (30, n), *flat)) for n in range(3)]
            index = self.emit(109, self.uint, self.extract(inputs[2], 3))
        if self.stage == 'frag':
            outputs = [self.add_variable(OUTPUT, self.vec[4], (30, n)) for n in range(NUM_RESULTS)]
        else:
            outputs = [find(results, NUM_RESULTS, n) for n in range(NUM_RESULTS)]
        whole = [self.emit(109, self.uint, self.extract(inputs[2], n)) for n in range(3)]
        scene = self.get_scene(whole[2])
        self.ray = self.get_query(whole[2])
        vec3 = self.vec[3]
        origin, direction = (self.emit(79, vec3, inputs[n], inputs[n], 0, 1, 2) for n in range(2))
        farthest = self.extract(inputs[1], 3)
        self.body += encode(4473, self.ray, scene, whole[0], whole[1], origin, self.extract(inputs[0], 3), direction, farthest)
        self.write_loop(farthest)
        zero = self.get_float(0)
        nothing = self.declare(44, zero, zero, zero, zero, result=self.vec[4])
        for output in outputs:
            self.body += encode(62, output, nothing)
        kind = self.ask(4479, self.uint, 1)
        self.when(self.emit(171, self.bool, kind, self.get_uint(0)), lambda: self.write_results(kind, outputs))

    def get_scene(self, number):
        structure = self.declare(5341)
        if self.way == 'address':
            low = self.emit(128, self.uint, self.get_uint(self.first_address & 0xFFFFFFFF),
                            self.emit(132, self.uint, number, self.get_uint(DISTANCE)))
            pair = self.emit(80, self.declare(23, self.uint, 2), low, self.get_uint(self.first_address >> 32))
            return self.emit(4447, structure, pair)
        if self.way == 'variable':
            self.scenes = self.scenes[:1]
            self.test += f'scene 0.3 {self.first_address:#x}\n'
            return self.emit(61, structure, self.add_variable(UNIFORM_CONSTANT, structure, (34, 0), (33, 3)))
        count = len(self.scenes)
        array = self.add_variable(UNIFORM_CONSTANT, self.declare(28, structure, self.get_uint(count)), (34, 0), (33, 3))
        for n in range(count):
            self.test += f'scene 0.3[{n}] {self.first_address + n * DISTANCE:#x}\n'
        return self.emit(61, structure, self.emit(65, self.declare(32, UNIFORM_CONSTANT, structure), array, number))

    def get_query(self, number):
        """A variable of its own, or an element of an array that is chosen at run time."""
        if self.num_queries == 1:
            if self.rng.random() < 0.3:
                return self.add_variable(PRIVATE, self.query)
            return self.add_local(self.query)
        array = self.add_local(self.declare(28, self.query, self.get_uint(self.num_queries)))
        return self.emit(65, self.declare(32, FUNCTION, self.query), array,
                         self.emit(137, self.uint, number, self.get_uint(self.num_queries)))

    def write_loop(self, farthest):
        head, test, body, step, end = (self.new_id() for _ in range(5))
        self.body += [*encode(249, head), *encode(248, head), *encode(246, end, step, 0), *encode(249, test),
                      *encode(248, test)]
        more = self.ask(4477, self.bool)
        self.body += [*encode(250, more, body, end), *encode(248, body)]
        is_box = self.emit(170, self.bool, self.ask(4479, self.uint, 0), self.get_uint(1))
        self.when(is_box, lambda: self.judge_box(farthest))
        self.when(self.emit(168, self.bool, is_box), self.judge_triangle)
        self.body += [*encode(249, step), *encode(248, step), *encode(249, head), *encode(248, end)]

    def judge_box(self, farthest):
        has_hit = self.emit(171, self.bool, self.ask(4479, self.uint, 1), self.get_uint(0))
        nearest = self.emit(169, self.float, has_hit, self.ask(6018, self.float, 1), farthest)
        parts = [self.scale(self.to_float(self.ask(opcode, self.uint, 0)), factor)
                 for opcode, factor in ((6023, 0.03), (6020, 0.37), (6022, 0.011))]
        opaque = self.emit(169, self.float, self.ask(6026, self.bool), self.get_float(0.005), self.get_float(0))
        t = self.add(self.get_float(2), *parts, opaque)
        is_inside = self.emit(167, self.bool, self.emit(190, self.bool, t, self.ask(6016, self.float)),
                              self.emit(184, self.bool, t, nearest))
        self.when(is_inside, lambda: self.command(4475, t))

    def command(self, opcode, *operands):
        self.body += encode(opcode, self.ray, *operands)

    def judge_triangle(self):
        one = self.get_uint(1)
        if self.rule == 'front':
            right = self.ask(6025, self.bool, 0)
        elif self.rule == 'place':
            place = self.ask(6024, self.vec[2], 0)
            right = self.emit(186, self.bool, self.extract(place, 0), self.extract(place, 1))
        elif self.rule == 'number':
            total = self.emit(128, self.uint, self.ask(6023, self.uint, 0), self.ask(6020, self.uint, 0))
            right = self.emit(171, self.bool, self.emit(137, self.uint, total, self.get_uint(3)), self.get_uint(0))
        else:
            value = self.ask(6022 if self.rule == 'geometry' else 6019, self.uint, 0)
            right = self.emit(170, self.bool, self.emit(199, self.uint, value, one),
                              self.get_uint(self.rule == 'custom'))
        self.when(right, lambda: self.command(4476))

    def write_results(self, kind, outputs):
        vec3, vec4 = self.vec[3], self.vec[4]
        ask, part = self.ask, self.extract
        number = lambda opcode: self.to_float(ask(opcode, self.uint, 1))
        custom = ask(6019, self.uint, 1)
        halves = [self.to_float(self.emit(199, self.uint, self.emit(194, self.uint, custom, self.get_uint(shift)),
                                          self.get_uint(255))) for shift in (0, 16)]
        origin, direction = ask(6028, vec3, 1), ask(6027, vec3, 1)
        world_origin, world_direction = ask(6030, vec3), ask(6029, vec3)
        probe = self.declare(44, *map(self.get_float, (1, 2, 3, 1)), result=vec4)
        transform = self.declare(24, vec3, 4)
        to_world, to_object = (self.emit(145, vec3, ask(opcode, transform, 1), probe) for opcode in (6031, 6032))
        flags = self.to_float(ask(6017, self.uint))
        results = {
            1: self.combine(number(6020), *halves, number(6021)),
            2: self.combine(number(6022), number(6023), ask(6018, self.float, 1), flags),
            3: self.combine(*(part(origin, n) for n in range(3)), ask(6016, self.float)),
            4: self.combine(*(part(direction, n) for n in range(3)), part(world_direction, 0)),
            5: self.combine(*(part(to_object, n) for n in range(3)), part(world_origin, 0)),
            6: self.combine(*(part(to_world, n) for n in range(3)), part(world_origin, 1)),
        }
        for n, value in results.items():
            self.body += encode(62, outputs[n], value)

        def write_triangle():
            place = ask(6024, self.vec[2], 1)
            front = self.emit(169, self.float, ask(6025, self.bool, 1), self.get_float(1), self.get_float(2))
            self.body += encode(62, outputs[0], self.combine(part(place, 0), part(place, 1), front, self.get_float(1)))
            corners = self.emit(5340, self.declare(28, vec3, self.get_uint(3)), self.ray, self.get_uint(1))
            sums = [self.add(*(self.scale(self.emit(81, self.float, corners, corner, n), 1 << corner)
                               for corner in range(3))) for n in range(3)]
            self.body += encode(62, outputs[7], self.combine(*sums, self.get_float(1)))
        self.when(self.emit(170, self.bool, kind, self.get_uint(1)), write_triangle)

    #===--- Rays and what they find -------------------------------------------------===#

    def write_rays(self):
        rays, results = [], []
        while len(rays) < self.num_rays:
            ray = self.shoot()
            if ray:
                ray[0][-1] = len(rays)
                rays.append(ray[0])
                results.append(ray[1])
        line = lambda rows: ' '.join(f'{x:.9g}' for row in rows for x in row)
        self.test += 'near 0.002\n'
        for n in range(len(self.scenes)):
            self.test += f'memory {self.first_address + n * DISTANCE:#x} scene{n}.bin\n'
        if self.stage == 'comp':
            self.test += f'groups {(self.num_rays + 31) // 32} 1 1\nbuffer 0.8 f32 {line(rays)}\n'
        else:
            for n in range(3):
                self.test += f'input v_loc{n} f32 {line(ray[4 * n:4 * n + 4] for ray in rays)}\n'
        if self.stage != 'frag':
            self.test += f'buffer 0.9 f32 {NUM_RESULTS * 4 * self.num_rays} * 0\nresult 0.9 f32 {line(results)}\n'
            return
        for n in range(NUM_RESULTS):
            self.test += f'result o_loc{n} f32 {line(result[4 * n:4 * n + 4] for result in results)}\n'

    def shoot(self):
        """A ray and its results, or None when rounding could decide."""
        R = self.rng
        number = R.randrange(len(self.scenes))
        origin = [single(R.uniform(-5, 5)) for _ in range(3)]
        direction = [single(R.uniform(-2, 2) - a) for a in origin]
        if R.random() < 0.1:
            direction[R.randrange(3)] = 0.0
        flags = R.choice([0, 0, OPAQUE, NO_OPAQUE, CULL_OPAQUE, CULL_NO_OPAQUE]) | R.choice(
            [0, 0, 0, CULL_BACK, CULL_FRONT, SKIP_TRIANGLES, SKIP_BOXES])
        mask = R.choice([255, 255, R.randrange(256)])
        t_min, t_max = R.choice([0, 0.25]), R.choice([1e4, 1.0])
        close = []

        def accept(hit):
            if hit['box']:
                return True
            if self.rule == 'place' and abs(hit['u'] - hit['v']) < 1e-3:
                close.append(hit)
            return RULES[self.rule](hit)

        def intersect(hit):
            t = get_box_distance(hit)
            if t < hit['t']:  # in front of the box, which may be left out when another hit is known
                close.append(hit)
            return [(t, 0, {})]
        hit, is_close = trace.trace(self.scenes[number], origin, direction, t_min, t_max, flags, mask, accept, intersect)
        if is_close or close:
            return None
        ray = [*origin, t_min, *direction, t_max, flags, mask, number, 0]
        if not hit:
            return ray, [0] * 4 * NUM_RESULTS
        m = self.scenes[number]['instances'][hit['instance']]['transform']
        to_world = [m[4 * r] + 2 * m[4 * r + 1] + 3 * m[4 * r + 2] + m[4 * r + 3] for r in range(3)]
        to_object = trace.to_object(m, (1, 2, 3), (0, 0, 0))[0]
        first, last = [0] * 4, [0] * 4
        if not hit['box']:
            first = [hit['u'], hit['v'], 1 + hit['back'], 1]
            corners = self.scenes[number]['structures'][hit['of']][hit['geometry']][2][hit['primitive']]
            last = [*(sum(corner[k] * (1 << n) for n, corner in enumerate(corners)) for k in range(3)), 1]
        return ray, [*first, hit['instance'], hit['custom'] & 255, hit['custom'] >> 16 & 255, hit['record'],
                     hit['geometry'], hit['primitive'], hit['t'], flags, *hit['origin'], t_min, *hit['direction'],
                     direction[0], *to_object, origin[0], *to_world, origin[1], *last]

    def finish(self):
        void = self.declare(19)
        main, label = self.new_id(), self.new_id()
        function_type = self.declare(33, void)
        capabilities = [1, 4472, 5391]
        head = [word for capability in capabilities for word in encode(17, capability)]
        head += encode(10, *encode_text('SPV_KHR_ray_query')) + encode(10, *encode_text('SPV_KHR_ray_tracing_position_fetch'))
        head += encode(14, 0, 1) + encode(15, STAGES[self.stage], main, *encode_text('main'), *self.interface)
        if self.stage == 'comp':
            head += encode(16, main, 17, 32, 1, 1)
        elif self.stage == 'frag':
            head += encode(16, main, 7)
        body = encode(54, void, main, 0, function_type) + encode(248, label) + self.locals + self.body
        return self.pack(head, self.decorations, self.globals, body, encode(253), encode(56), version=0x10400)


def write(seed, num_rays):
    module = Module(seed, num_rays)
    name = f'rays{seed}.{module.stage}.spv'
    files = {name: module.finish(), name + '.test': module.test}
    for n, scene in enumerate(module.scenes):
        files[f'scene{n}.bin'] = make_scene(scene, module.first_address + n * DISTANCE, bool(module.form & 1),
                                            bool(module.form & 2), module.shift, module.stride, module.thin_levels)
    return module, files


def main(tool, first, count, *options, num_rays=64):
    written = {}

    def get_arguments(seed):
        module, written[seed] = write(seed, num_rays)
        R = random.Random(seed)
        words = ['--chip', R.choice(CHIPS), f'-O{R.randrange(4)}']
        search = [f'{name}={int(seed % 3 == n)}' for n, name in enumerate(['UseRayQueryProceedWithRestartTrace', 'EnableTTU'])]
        return words + seeds.list_options([f'EnablePackingTlas={module.form & 1}', f'InstanceDescType={module.form >> 1}',
                                           f'Use64BitAddr={int(module.is_wide)}',
                                           f'EnableBlasObjShift={int(any(module.shift))}',
                                           f'EnableDriverControledASharpInstDescSize={int(module.stride != 128)}',
                                           f'UseIndirectASharp={int(not module.is_bound)}',
                                           f'EnableRobustBufferAccess2={int(seed % 4 == 0)}', *search, *options])
    return seeds.run_programs(lambda seed: [written.pop(seed)], tool, first, count, get_arguments)


if __name__ == '__main__':
    words = sys.argv[1:]
    rays = 64
    if words[:1] == ['--rays']:
        rays, words = int(words[1]), words[2:]
    if len(words) < 3:
        sys.exit(__doc__)
    sys.exit(main(*words, num_rays=rays))
