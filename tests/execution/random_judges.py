#!/usr/bin/env python3
"""Writes ray pipelines whose any-hit and intersection shaders judge what rays meet in random scenes, and runs them.

  random_judges.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...]

What each ray must find comes from rays/trace.py. Boxes hold three hits each, which their shader reports in a loop, the
farthest first, with attributes of random types. Some records lack a shader, and some pipelines have none that judges. In others a ray ends
at its first hit: then it only says that it has one.

  ctest random_judges: ZGPU_EXEC 1 6
  ctest judges_without_boxes: ZGPU_EXEC 7700055 1 EnableRobustBufferAccess2=1    # reads three attributes where rays keep two
"""
import random
import sys

import random_rays as rays
import seeds
import trace
from make_scene import make_scene
from scenes import *
from spirv_writer import ModuleWriter, encode, encode_text

MODELS = {'rgen': 5313, 'rint': 5314, 'rahit': 5315, 'rchit': 5316, 'rmiss': 5317}
UNIFORM_CONSTANT, INPUT, STORAGE, FUNCTION = 0, 1, 12, 7
PAYLOAD, ATTRIBUTES, INCOMING_PAYLOAD, RECORD = 5338, 5339, 5342, 5343
PRIMITIVE, INSTANCE, LAUNCH, T_MAX, CUSTOM, HIT_KIND, FLAGS, GEOMETRY = 7, 6, 5319, 5326, 5327, 5333, 5351, 5352
ADDRESS, NUM_RAYS, NUM_RECORDS = 0x40000000, 48, 11

RULES = {
    'number': lambda hit: (hit['primitive'] + hit['instance'] + hit['kind']) % 3 != 0,
    'geometry': lambda hit: hit['geometry'] % 2 == 0,
    'custom': lambda hit: hit['custom'] % 2 == 1,
    'place': lambda hit: hit['u'] > hit['v'],
    'record': lambda hit: get_data(hit) % 3 != 0,
}


def get_record(hit):
    return hit['record'] + hit['geometry']


def get_data(hit):
    return get_record(hit) * 5 + 1


def count_numbers(tree):
    kind, size = tree
    return {'matrix': lambda: size[0] * size[1], 'struct': lambda: sum(map(count_numbers, size))}.get(kind, lambda: size)()


def random_attributes(R):
    """The type of a hit's attributes: a tree of up to eight numbers. The first two are a triangle's place."""
    def random_tree(most):
        trees = [('vector', 1), ('number', 1), ('vector', R.randint(2, 4)), ('array', R.randint(2, 8)),
                 ('matrix', (R.randint(2, 4), R.randint(2, 4))), ('struct', [('number', 1), ('vector', R.randint(2, 3))])]
        return R.choice([tree for tree in trees if count_numbers(tree) <= most])
    if R.random() < 0.4:
        return 'vector', 2
    if R.random() < 0.4:
        return R.choice([('vector', R.randint(3, 4)), ('array', R.randint(2, 8)), ('matrix', (R.randint(2, 4), 2))])
    members = [('vector', 2)]
    while count_numbers(('struct', members)) < 8 and R.random() < 0.8:
        members.append(random_tree(8 - count_numbers(('struct', members))))
    return 'struct', members


def list_numbers(tree):
    """The indices that lead to each number, and whether it is a whole one."""
    kind, size = tree
    if kind == 'struct':
        return [((i, *path), whole) for i, member in enumerate(size) for path, whole in list_numbers(member)]
    if kind == 'matrix':
        return [((column, row), False) for column in range(size[0]) for row in range(size[1])]
    return [((i,) if size > 1 else (), kind == 'number') for i in range(size)]


def get_attribute(number, k):
    """What the shader of a box writes there for its hit k."""
    return k + 2 * number + 1


def get_sum(tree, k, primitive):
    """What a closest-hit shader makes of all attributes of a box."""
    numbers = list_numbers(tree)
    total = sum(n * get_attribute(n, k) for n in range(2, len(numbers)))
    for first, size in list_arrays(tree):
        at = first + primitive % size
        total += get_attribute(at, k) if at > 1 else 0
    return total


def list_arrays(tree):
    """The number of each array's first element, and how many it has. They are read by an index, too."""
    if tree[0] == 'array':
        return [(0, tree[1])]
    if tree[0] != 'struct':
        return []
    starts = [sum(map(count_numbers, tree[1][:i])) for i in range(len(tree[1]))]
    return [(start, member[1]) for start, member in zip(starts, tree[1]) if member[0] == 'array']


def get_box_hits(hit):
    t = 2 + hit['primitive'] * 0.03 + hit['instance'] * 0.37 + hit['geometry'] * 0.011
    return [(t + k * 0.4, k * 2 + 1, {'u': hit['primitive'] * 0.25, 'v': k}) for k in range(3)]


class Shader(ModuleWriter):
    def __init__(self, stage):
        super().__init__()
        self.stage, self.interface, self.functions, self.locals = stage, [], [], []
        self.void, self.bool = self.declare(19), self.declare(20)
        self.uint, self.float = self.declare(21, 32, 0), self.declare(22, 32)
        self.vec = {n: self.declare(23, self.float, n) for n in (2, 3, 4)}
        self.payload = self.declare(28, self.vec[4], self.get_uint(2))

    def get_uint(self, value):
        return self.declare(43, value, result=self.uint)

    def get_float(self, value):
        return rays.Module.get_float(self, value)

    def add_variable(self, storage, type_id, *decorations):
        return rays.Module.add_variable(self, storage, type_id, *decorations)

    def add_block(self, storage, element, size, *decorations):
        array = self.add_global(29, element) if storage == STORAGE else self.add_global(28, element, self.get_uint(4))
        block = self.add_global(30, array)
        self.decorate(array, 6, size)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        return self.add_variable(storage, block, *decorations)

    def point(self, storage, type_id, base, *indices):
        return self.emit(65, self.declare(32, storage, type_id), base, *indices)

    def ask(self, builtin, type_id=None):
        return self.emit(61, type_id or self.uint, self.add_variable(INPUT, type_id or self.uint, (11, builtin)))

    def get_record_data(self):
        block = self.add_block(RECORD, self.uint, 4)
        return self.emit(61, self.uint, self.point(RECORD, self.uint, block, self.get_uint(0), self.get_uint(0)))

    def to_float(self, number):
        return self.emit(112, self.float, number)

    def get_payload(self, storage, part):
        if not hasattr(self, 'ray_data'):
            self.ray_data = self.add_variable(storage, self.payload, *([(30, 0)] if storage == PAYLOAD else []))
        return self.point(storage, self.vec[4], self.ray_data, self.get_uint(part))

    def write_payload(self, part, *numbers):
        value = self.emit(80, self.vec[4], *numbers)
        self.body += encode(62, self.get_payload(INCOMING_PAYLOAD, part), value)

    def declare_attributes(self, tree):
        self.tree, self.attributes = tree, self.add_variable(ATTRIBUTES, self.type_of(tree))

    def type_of(self, tree):
        kind, size = tree
        if kind == 'struct':
            return self.declare(30, *map(self.type_of, size))
        if kind == 'matrix':
            return self.declare(24, self.vec[size[1]], size[0])
        if kind == 'array':
            return self.declare(28, self.float, self.get_uint(size))
        return self.uint if kind == 'number' else self.float if size == 1 else self.vec[size]

    def find_attribute(self, path, whole=False):
        """An index may be known at run time only."""
        type_id = self.uint if whole else self.float
        indices = [i if is_id else self.get_uint(i) for i, is_id in path]
        return self.point(ATTRIBUTES, type_id, self.attributes, *indices) if indices else self.attributes

    def read_attributes(self, count=None, at_once=False):
        """As floats."""
        if at_once:
            value = self.emit(61, self.type_of(self.tree), self.attributes)
        numbers = []
        for path, whole in list_numbers(self.tree)[:count]:
            type_id = self.uint if whole else self.float
            number = self.emit(81, type_id, value, *path) if at_once else self.emit(
                61, type_id, self.find_attribute([(i, False) for i in path], whole))
            numbers.append(self.to_float(number) if whole else number)
        return numbers

    def write_attributes(self, numbers, at_once):
        numbers = [self.emit(109, self.uint, number) if whole else number
                   for number, (_, whole) in zip(numbers, list_numbers(self.tree))]
        if not at_once:
            for number, (path, whole) in zip(numbers, list_numbers(self.tree)):
                self.body += encode(62, self.find_attribute([(i, False) for i in path], whole), number)
            return

        def build(tree):
            kind, size = tree
            if count_numbers(tree) == 1 and kind != 'struct':
                return numbers.pop(0)
            if kind == 'struct':
                parts = [build(member) for member in size]
            elif kind == 'matrix':
                parts = [build(('vector', size[1])) for _ in range(size[0])]
            else:
                parts = [numbers.pop(0) for _ in range(size)]
            return self.emit(80, self.type_of(tree), *parts)
        self.body += encode(62, self.attributes, build(self.tree))

    def finish(self):
        main, label = self.new_id(), self.new_id()
        function_type = self.declare(33, self.void)
        head = [*encode(17, 4479), *encode(17, 1), *encode(10, *encode_text('SPV_KHR_ray_tracing')), *encode(14, 0, 1),
                *encode(15, MODELS[self.stage], main, *encode_text('main'), *self.interface)]
        return self.pack(head, self.decorations, self.globals, encode(54, self.void, main, 0, function_type),
                         encode(248, label), self.locals, self.body, encode(253), encode(56), self.functions,
                         version=0x10400)


def write_start():
    S = Shader('rgen')
    launch = S.ask(LAUNCH, S.declare(23, S.uint, 3))
    index = S.emit(81, S.uint, launch, 0)
    given, results = (S.add_block(STORAGE, S.vec[4], 16, (34, 0), (33, binding)) for binding in (8, 9))

    def find(buffer, count, part):
        place = S.emit(128, S.uint, S.emit(132, S.uint, index, S.get_uint(count)), S.get_uint(part))
        return S.point(STORAGE, S.vec[4], buffer, S.get_uint(0), place)
    words = [S.emit(61, S.vec[4], find(given, 3, n)) for n in range(3)]
    whole = [S.emit(109, S.uint, S.emit(81, S.float, words[2], n)) for n in range(3)]
    structure = S.declare(5341)
    scene = S.emit(61, structure, S.add_variable(UNIFORM_CONSTANT, structure, (34, 0), (33, 0)))
    zero = S.get_float(0)
    nothing = S.declare(44, zero, zero, zero, zero, result=S.vec[4])
    for part in range(2):
        S.body += encode(62, S.get_payload(PAYLOAD, part), nothing)
    vectors = [S.emit(79, S.vec[3], word, word, 0, 1, 2) for word in words[:2]]
    ends = [S.emit(81, S.float, word, 3) for word in words[:2]]
    S.body += encode(4445, scene, whole[0], whole[1], S.get_uint(0), S.get_uint(1), whole[2], vectors[0], ends[0],
                     vectors[1], ends[1], S.ray_data)
    for part in range(2):
        value = S.emit(61, S.vec[4], S.get_payload(PAYLOAD, part))
        S.body += encode(62, find(results, 2, part), value)
    return S


def write_miss():
    S = Shader('rmiss')
    S.write_payload(0, S.get_float(-1), S.to_float(S.get_record_data()), S.to_float(S.ask(FLAGS)), S.get_float(0))
    return S


def write_hit(only_says_so, tree, at_once):
    S = Shader('rchit')
    if only_says_so:
        S.write_payload(0, *[S.get_float(1)] * 4)
        return S
    custom = S.emit(199, S.uint, S.ask(CUSTOM), S.get_uint(255))
    names = S.emit(128, S.uint, S.emit(132, S.uint, custom, S.get_uint(16)), S.ask(INSTANCE))
    S.write_payload(0, S.ask(T_MAX, S.float), *map(S.to_float, (S.ask(PRIMITIVE), names, S.ask(GEOMETRY))))
    S.declare_attributes(tree)
    kind = S.ask(HIT_KIND)
    if tree == ('vector', 2):
        place = S.emit(61, S.vec[2], S.attributes)
        u, v = (S.emit(81, S.float, place, n) for n in range(2))
    else:
        u, v, *more = S.read_attributes(at_once=at_once)
        total = zero = S.get_float(0)
        for n, number in enumerate(more):
            total = S.emit(129, S.float, total, S.emit(133, S.float, number, S.get_float(n + 2)))
        for first, size in list_arrays(tree):
            index = S.emit(137, S.uint, S.ask(PRIMITIVE), S.get_uint(size))
            path = [*((i, False) for i in list_numbers(tree)[first][0][:-1]), (index, True)]
            number = S.emit(61, S.float, S.find_attribute(path))
            if first < 2:
                number = S.emit(169, S.float, S.emit(172, S.bool, index, S.get_uint(1 - first)), number, zero)
            total = S.emit(129, S.float, total, number)
        is_box = S.emit(176, S.bool, kind, S.get_uint(254))
        v = S.emit(129, S.float, v, S.emit(169, S.float, is_box, total, zero))
    S.write_payload(1, S.to_float(kind), u, v, S.to_float(S.get_record_data()))
    return S


def write_judge(rule, is_nested, ends, tree):
    """Ignores the hit, or accepts it, in a function of its own or in main."""
    S = Shader('rahit')
    if rule == 'place':
        S.declare_attributes(tree)
        wrong = S.emit(188, S.bool, *S.read_attributes(2))
    elif rule in ('number', 'record'):
        number = S.get_record_data() if rule == 'record' else S.emit(
            128, S.uint, S.emit(128, S.uint, S.ask(PRIMITIVE), S.ask(INSTANCE)), S.ask(HIT_KIND))
        wrong = S.emit(170, S.bool, S.emit(137, S.uint, number, S.get_uint(3)), S.get_uint(0))
    else:
        number = S.emit(199, S.uint, S.ask(GEOMETRY if rule == 'geometry' else CUSTOM), S.get_uint(1))
        wrong = S.emit(170, S.bool, number, S.get_uint(rule == 'geometry'))

    def judge(condition):
        refuse, end = S.new_id(), S.new_id()
        return [*encode(247, end, 0), *encode(250, condition, refuse, end), *encode(248, refuse), *encode(4448),
                *encode(248, end)]
    if is_nested:
        inner, outer, parameter, passed = (S.new_id() for _ in range(4))
        takes_bool = S.declare(33, S.void, S.bool)
        S.functions += [*encode(54, S.void, inner, 0, takes_bool), *encode(55, S.bool, parameter),
                        *encode(248, S.new_id()), *judge(parameter), *encode(253), *encode(56)]
        S.functions += [*encode(54, S.void, outer, 0, takes_bool), *encode(55, S.bool, passed), *encode(248, S.new_id()),
                        *encode(57, S.void, S.new_id(), inner, passed), *encode(253), *encode(56)]
        S.emit(57, S.void, outer, wrong)
    else:
        S.body += judge(wrong)
    if ends:
        S.body += [*encode(4449), *encode(248, S.new_id())]
    return S


def write_box(tree, at_once):
    S = Shader('rint')
    primitive = S.to_float(S.ask(PRIMITIVE))
    t = S.get_float(2)
    for number, factor in ((primitive, 0.03), (S.to_float(S.ask(INSTANCE)), 0.37), (S.to_float(S.ask(GEOMETRY)), 0.011)):
        t = S.emit(129, S.float, t, S.emit(133, S.float, number, S.get_float(factor)))
    place = S.emit(133, S.float, primitive, S.get_float(0.25))
    S.declare_attributes(tree)
    counter = S.new_id()
    S.locals += encode(59, S.declare(32, FUNCTION, S.uint), counter, FUNCTION)
    head, test, body, go_on, end = (S.new_id() for _ in range(5))
    S.body += [*encode(62, counter, S.get_uint(3)), *encode(249, head), *encode(248, head), *encode(246, end, go_on, 0),
               *encode(249, test), *encode(248, test)]
    left = S.emit(61, S.uint, counter)
    S.body += [*encode(250, S.emit(171, S.bool, left, S.get_uint(0)), body, end), *encode(248, body)]
    k = S.emit(130, S.uint, left, S.get_uint(1))
    number = S.to_float(k)
    more = [S.emit(129, S.float, number, S.get_float(get_attribute(n, 0))) for n in range(2, count_numbers(tree))]
    S.write_attributes([place, number, *more], at_once)
    kind = S.emit(128, S.uint, S.emit(132, S.uint, k, S.get_uint(2)), S.get_uint(1))
    S.emit(5334, S.bool, S.emit(129, S.float, t, S.emit(133, S.float, number, S.get_float(0.4))), kind)
    S.body += [*encode(62, counter, k), *encode(249, go_on), *encode(248, go_on), *encode(249, head), *encode(248, end)]
    return S


class Pipeline:
    def __init__(self, seed):
        self.rng = R = random.Random(seed)
        self.rule, self.ends = R.choice(list(RULES)), R.random() < 0.25
        self.scene = random_scene(R.randrange(1 << 30))
        self.form, self.is_bound = R.randrange(4), R.random() < 0.25
        self.skipped = R.choice([0, 0, 0, SKIP_TRIANGLES, SKIP_BOXES])  # by the pipeline, for all its rays
        lacks = [R.choice(['', '', '', '', 'rchit', 'rahit', 'rint']) for _ in range(NUM_RECORDS)]
        self.lacks = lacks if R.random() < 0.5 else [''] * NUM_RECORDS
        more = random.Random(f'attributes {seed}')
        self.attributes = tree = random_attributes(more)
        self.shaders = {'a.rgen': write_start(), 'b.rmiss': write_miss(),
                        'c.rchit': write_hit(self.ends, tree, more.random() < 0.5),
                        'd.rahit': write_judge(self.rule, R.random() < 0.5, self.ends, tree),
                        'e.rint': write_box(tree, more.random() < 0.5)}
        self.options = [f'EnablePackingTlas={self.form & 1}', f'InstanceDescType={self.form >> 1}',
                        f'PipelineCreateFlags={self.skipped << 4}', f'UseIndirectASharp={int(not self.is_bound)}',
                        f'EnablePerPipelineTraversal={int(more.random() < 0.7)}', *(f'{name}={R.randrange(2)}' for name in (
                            'EnableRPInlining', 'DisableRPCooperativeAtomics', 'DisableRayIdLoadCoalescing'))]
        if more.random() < 0.25:  # nobody judges
            self.lacks = ['rahit rint'] * NUM_RECORDS
            del self.shaders['d.rahit'], self.shaders['e.rint']
        self.options.append(f'EnableTTU={int(more.random() < 0.7)}')

    def shoot(self):
        R = self.rng
        origin = [rays.single(R.uniform(-5, 5)) for _ in range(3)]
        direction = [rays.single(R.uniform(-2, 2) - a) for a in origin]
        flags = R.choice([0, 0, OPAQUE, NO_OPAQUE, NO_OPAQUE, CULL_OPAQUE, CULL_NO_OPAQUE]) | R.choice(
            [0, 0, 0, CULL_BACK, CULL_FRONT, SKIP_TRIANGLES, SKIP_BOXES])
        if self.ends and R.random() < 0.5:
            flags |= END_AT_FIRST
        mask, miss = R.choice([255, 255, R.randrange(256)]), R.randrange(2)
        t_min, t_max = R.choice([0, 0.25]), R.choice([1e4, 2.5])
        close = []

        def accept(hit):
            if 'rahit' in self.lacks[get_record(hit)]:
                return True
            if self.rule == 'place' and abs(hit['u'] - hit['v']) < 1e-3:
                close.append(hit)
            return RULES[self.rule](hit)

        def intersect(hit):
            if 'rint' in self.lacks[get_record(hit)]:
                return []
            found = get_box_hits(hit)
            # A box may be left out when a hit in front of it is known. Ends of the ray are near misses, too.
            if found[0][0] < hit['t'] or any(abs(t - end) < 1e-3 for t, _, _ in found for end in (t_min, t_max)):
                close.append(hit)
            return found
        hit, is_close = trace.trace(self.scene, origin, direction, t_min, t_max, flags | self.skipped, mask, accept,
                                    intersect)
        if is_close or close:
            return None
        ray = [*origin, t_min, *direction, t_max, flags, mask, miss, 0]
        if not hit:
            return ray, [-1, 3 + miss, flags, *[0] * 5]
        if self.ends:
            return None if 'rchit' in self.lacks else (ray, [1] * 4 + [0] * 4)
        if self.lacks[get_record(hit)] == 'rchit':
            return ray, [0] * 8
        more = get_sum(self.attributes, hit['v'], hit['primitive']) if hit['box'] else 0
        return ray, [hit['t'], hit['primitive'], (hit['custom'] & 255) * 16 + hit['instance'], hit['geometry'],
                     hit['kind'], hit['u'], hit['v'] + more, get_data(hit)]

    def write(self, seed):
        found = []
        for _ in range(100 * NUM_RAYS):
            ray = self.shoot()
            if ray:
                found.append(ray)
            if len(found) == NUM_RAYS:
                break
        line = lambda part: ' '.join(f'{x:.9g}' for ray in found for x in ray[part])
        test = [f'launch {len(found)} 1', f'memory {ADDRESS:#x} scene.bin', f'scene 0.0 {ADDRESS:#x}', 'near 0.002',
                'miss b.rmiss i32 3', 'miss b.rmiss i32 4']
        for record, lacking in enumerate(self.lacks):
            names = ['-' if name[2:] in lacking else name for name in ('c.rchit', 'd.rahit', 'e.rint')]
            test.append(f'hit {" ".join(names)} i32 {record * 5 + 1}')
        test += [f'buffer 0.8 f32 {line(0)}', f'buffer 0.9 f32 {len(found) * 8} * 0', f'result 0.9 f32 {line(1)}']
        files = {f'{name}.spv': shader.finish() for name, shader in self.shaders.items()}
        return {**files, 'a.rgen.spv.test': '\n'.join(test) + '\n',
                'scene.bin': make_scene(self.scene, ADDRESS, bool(self.form & 1), bool(self.form & 2),
                                        thin_levels=seed % 3 * 9)}


def main():
    tool, first, count, *options = sys.argv[1:]
    pipelines = {}

    def choose(seed):
        pipelines[seed] = Pipeline(seed)
        return ['--chip', rays.CHIPS[seed % len(rays.CHIPS)], f'-O{seed // 5 % 4}',
                *seeds.list_options([*pipelines[seed].options, *options])]
    sys.exit(seeds.run_programs(lambda seed: [pipelines[seed].write(seed)], tool, first, count, choose))


if __name__ == '__main__':
    main()
