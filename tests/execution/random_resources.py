#!/usr/bin/env python3
"""Writes SPIR-V shaders with many resources, and runs them.

  random_resources.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...]

Textures, samplers, uniform and storage buffers, images: alone and in arrays, in several descriptor sets, with any
binding. Each holds a number of its own. The shader reads them by constants, by numbers that are the same for all
invocations and by others, in branches and in loops. With options that make resources bindless, there are more of them.
"""
import random
import sys

import seeds
from spirv_writer import ModuleWriter, encode, encode_text

LANES = 8
UNIFORM_CONSTANT, INPUT, UNIFORM, STORAGE_BUFFER = 0, 1, 2, 12
# How many there can be when each has a slot in the hardware, and in a descriptor heap.
KINDS = {'combined': (12, 300), 'texture': (100, 300), 'sampler': (4, 300), 'block': (26, 60), 'buffer': (20, 60),
         'image': (8, 60), 'texels': (6, 60)}


class Resource:
    def __init__(self, kind, place, count, is_array, variable, pointee):
        self.kind, self.place, self.count, self.is_array = kind, place, count, is_array
        self.variable, self.pointee = variable, pointee
        self.values, self.biases = [], []  # of each element; the second ones are a sampler's


class Module(ModuleWriter):
    def __init__(self, seed, is_bindless):
        super().__init__()
        self.rng, self.value, self.bias, self.test = random.Random(seed), 0, 0, []
        self.places = set()
        self.void, self.bool = self.declare(19), self.declare(20)
        self.float, self.uint = self.declare(22, 32), self.declare(21, 32, 0)
        self.vector = self.declare(23, self.float, 4)
        self.texture = self.declare(25, self.float, 1, 0, 0, 0, 1, 0)
        self.sampler, self.combined = self.declare(26), self.declare(27, self.texture)
        self.image = self.declare(25, self.float, 1, 0, 0, 0, 2, 3)
        self.texels = self.declare(25, self.float, 5, 0, 0, 0, 1, 0)
        self.block, self.buffer = (self.declare_block(self.vector, tag) for tag in 'ub')

        # What the shader writes, and numbers that it doesn't know before.
        self.results = self.declare_variable(STORAGE_BUFFER, self.declare_array_block(self.float), (0, 0))
        self.numbers = self.declare_variable(STORAGE_BUFFER, self.declare_array_block(self.uint), (0, 1))
        lane = self.add_global(59, INPUT, result=self.declare(32, INPUT, self.uint))
        self.decorate(lane, 11, 29)
        self.lane, self.known, self.outputs = self.emit(61, self.uint, lane), [], []

        kinds = self.rng.sample(list(KINDS), self.rng.randint(1, 4))
        if 'texture' in kinds and 'sampler' not in kinds:
            kinds.append('sampler')
        resources = [r for kind in kinds for r in self.declare_resources(kind, KINDS[kind][is_bindless])]
        self.samplers = [r for r in resources if r.kind == 'sampler']
        readable = [r for r in resources if r.kind != 'sampler'] or self.declare_resources('block', 3)
        for _ in range(self.rng.randint(4, 30)):
            self.rng.choice([self.read_plainly, self.read_plainly, self.read_in_branch, self.read_in_loop])(
                self.rng.choice(readable))

        main, label = self.new_id(), self.new_id()
        self.body = [*encode(54, self.void, main, 0, self.declare(33, self.void)), *encode(248, label), *self.body,
                     *encode(253), *encode(56)]
        self.head = [word for capability in (1, 28, 29, 30, 31, 46, 5301, 5306, 5307, 5308, 5309, 5311)
                     for word in encode(17, capability)]
        self.head += [*encode(10, *encode_text('SPV_EXT_descriptor_indexing')), *encode(14, 0, 1),
                      *encode(15, 5, main, *encode_text('main'), lane), *encode(16, main, 17, LANES, 1, 1)]
        self.test += [f'buffer 0.1 i32 {" ".join(map(str, self.known or [0]))}',
                      f'buffer 0.0 f32 {" ".join(["0"] * LANES * len(self.outputs))}',
                      f'result 0.0 f32 {" ".join(str(v) for output in self.outputs for v in output)}']

    def get_bytes(self):
        return self.pack(self.head, self.decorations, self.globals, self.body)

    # Declarations

    def constant(self, value):
        return self.declare(43, value, result=self.uint)

    def declare_block(self, content, tag):
        block = self.declare(30, content, tag=tag)
        self.decorate(block, 2)
        self.decorate_member(block, 0, 35, 0)
        return block

    def declare_array_block(self, element):
        array = self.declare(29, element)
        self.decorate(array, 6, 4)
        return self.declare_block(array, 'a')

    def declare_variable(self, storage, pointee, place):
        variable = self.add_global(59, storage, result=self.declare(32, storage, pointee))
        self.places.add(place)
        self.decorate(variable, 34, place[0])
        self.decorate(variable, 33, place[1])
        return variable

    def declare_resources(self, kind, most):
        """Some alone, some in arrays."""
        left, resources = self.rng.choice([1, most // 2 + 1, most, self.rng.randint(1, most)]), []
        arrays = 0 if kind == 'block' and 12 < left <= 26 else .5  # these need neighbouring slots
        storage = {'block': UNIFORM, 'buffer': STORAGE_BUFFER}.get(kind, UNIFORM_CONSTANT)
        while left:
            is_array = self.rng.random() < arrays
            count = min(left, self.rng.choice([1, 2, 3, 7, 16, 40, 100])) if is_array else 1
            left -= count
            place = 0, 0
            while place in self.places:
                place = self.rng.randint(0, 3), self.rng.choice([self.rng.randint(0, 9), self.rng.randint(0, 1000)])
            pointee = getattr(self, kind)
            whole = self.declare(28, pointee, self.constant(count)) if is_array else pointee
            new = Resource(kind, place, count, is_array, self.declare_variable(storage, whole, place),
                           self.declare(32, storage, pointee))
            for element in range(count):
                self.describe(new, f'{place[0]}.{place[1]}' + (f'[{element}]' if is_array else ''))
            resources.append(new)
        return resources

    def describe(self, resource, name):
        """An element has a number of its own. What a sampler adds to each sample is less than 1."""
        kind = resource.kind
        if kind in ('sampler', 'combined'):
            self.bias += 1
            resource.biases.append(self.bias / 1024)
            self.test.append(f'sampler {name} {self.bias / 1024}')
        if kind != 'sampler':
            self.value += 1
            resource.values.append(self.value)
            words = {'block': 'uniform', 'buffer': 'buffer', 'image': 'image'}.get(kind, 'texture')
            self.test.append(f'{words} {name} {"f32" if kind in ("block", "buffer") else "1x1"} 0 {self.value} 0 0')

    # Code

    def choose_index(self, count):
        """(id, its value in each lane, whether lanes differ)"""
        kind = self.rng.choice(['constant', 'same', 'different'])
        number = self.rng.randrange(count)
        if kind == 'constant':
            return self.constant(number), [number] * LANES, False
        step = self.rng.randint(1, count) if kind == 'different' else 0
        place = self.declare(32, STORAGE_BUFFER, self.uint)
        index = self.emit(61, self.uint, self.emit(65, place, self.numbers, self.constant(0),
                                                   self.constant(len(self.known))))
        self.known.append(number)
        if step:
            index = self.emit(128, self.uint, index, self.emit(132, self.uint, self.lane, self.constant(step)))
            index = self.emit(137, self.uint, index, self.constant(count))
        return index, [(number + step * lane) % count for lane in range(LANES)], bool(step)

    def mark(self, value, differs):
        if differs:
            self.decorate(value, 5300)
        return value

    def find(self, resource, index, differs):
        if not resource.is_array:
            return resource.variable
        return self.mark(self.emit(65, resource.pointee, resource.variable, index), differs)

    def load(self, resource, index, differs):
        return self.mark(self.emit(61, getattr(self, resource.kind), self.find(resource, index, differs)), differs)

    def read(self, resource, index, differs):
        """(the id of what it finds, its value by lane and element)"""
        kind, biases = resource.kind, resource.biases
        if kind in ('block', 'buffer'):
            storage = UNIFORM if kind == 'block' else STORAGE_BUFFER
            way = [index] if resource.is_array else []
            pointer = self.emit(65, self.declare(32, storage, self.float), resource.variable, *way, self.constant(0),
                                self.constant(1))
            return self.emit(61, self.float, self.mark(pointer, differs)), lambda lane, i: resource.values[i]
        thing = self.load(resource, index, differs)
        zero = self.declare(43, 0, result=self.float)
        corner = self.declare(44, *[self.constant(0)] * 2, result=self.declare(23, self.uint, 2))
        middle = self.declare(44, zero, zero, result=self.declare(23, self.float, 2))
        if kind == 'image':
            texel = self.emit(98, self.vector, thing, corner)
        elif kind == 'texels':
            texel = self.emit(95, self.vector, thing, self.constant(0))
        elif kind == 'texture' and self.rng.random() < .3:
            texel = self.emit(95, self.vector, thing, corner, 2, self.constant(0))
        elif kind == 'texture':
            sampler = self.rng.choice(self.samplers)
            own_index, indices, other = self.choose_index(sampler.count)
            thing = self.emit(86, self.combined, thing, self.load(sampler, own_index, other))
            texel = self.emit(88, self.vector, self.mark(thing, differs or other), middle, 2, zero)
            return self.emit(81, self.float, texel, 1), \
                lambda lane, i: resource.values[i] + sampler.biases[indices[lane]]
        else:
            texel = self.emit(88, self.vector, thing, middle, 2, zero)
        return self.emit(81, self.float, texel, 1), lambda lane, i: resource.values[i] + (biases[i] if biases else 0)

    def store(self, number, values):
        place = self.emit(128, self.uint, self.lane, self.constant(LANES * len(self.outputs)))
        pointer = self.emit(65, self.declare(32, STORAGE_BUFFER, self.float), self.results, self.constant(0), place)
        self.body += encode(62, pointer, number)
        self.outputs.append(values)

    def read_plainly(self, resource, limit=LANES):
        """The first invocations do."""
        index, indices, differs = self.choose_index(resource.count)
        number, get_value = self.read(resource, index, differs)
        self.store(number, [get_value(lane, i) if lane < limit else 0 for lane, i in enumerate(indices)])

    def read_in_branch(self, resource):
        limit, yes, after = self.rng.randint(0, LANES), self.new_id(), self.new_id()
        test = self.emit(176, self.bool, self.lane, self.constant(limit))
        self.body += [*encode(247, after, 0), *encode(250, test, yes, after), *encode(248, yes)]
        self.read_plainly(resource, limit)
        self.body += [*encode(249, after), *encode(248, after)]

    def read_in_loop(self, resource):
        """The sum of the first elements."""
        count = self.rng.randint(1, min(resource.count, 9))
        before, head, body, step, after, next_i, next_sum = (self.new_id() for _ in range(7))
        self.body += [*encode(249, before), *encode(248, before), *encode(249, head), *encode(248, head)]
        i = self.emit(245, self.uint, self.constant(0), before, next_i, step)
        total = self.emit(245, self.float, self.declare(43, 0, result=self.float), before, next_sum, step)
        test = self.emit(176, self.bool, i, self.constant(count))
        self.body += [*encode(246, after, step, 0), *encode(250, test, body, after), *encode(248, body)]
        number, get_value = self.read(resource, i, False)
        self.body += [*encode(129, self.float, next_sum, total, number), *encode(249, step), *encode(248, step),
                      *encode(128, self.uint, next_i, i, self.constant(1)), *encode(249, head), *encode(248, after)]
        self.store(total, [sum(get_value(lane, i) for i in range(count)) for lane in range(LANES)])


def main(tool, first, count, *options):
    is_bindless = any('Bindless' in option for option in options)

    def write(seed):
        module = Module(seed, is_bindless)
        return [{f'r{seed}.comp.spv': module.get_bytes(), f'r{seed}.comp.spv.test': '\n'.join(module.test) + '\n'}]
    return seeds.run_programs(write, tool, first, count, seeds.list_options(options))


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
