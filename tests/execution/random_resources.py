#!/usr/bin/env python3
"""Writes SPIR-V shaders with many resources, and runs them.

  random_resources.py ZGPU_EXEC FIRST_SEED COUNT [OPTION=VALUE ...] [--separate | --libraries | --stored]

Textures, samplers, uniform and storage buffers, images, input attachments: alone and in arrays, in several descriptor
sets, with any binding. Each holds a number of its own, and so does each push constant. Compute and fragment shaders
read them, and programs with a vertex shader in front: by constants, by numbers that are the same for all invocations
and by others, in branches and in loops. With options that make resources bindless, there are more of them.

  ctest many_resources: ZGPU_EXEC 1 12
  ctest separate_resources: ZGPU_EXEC 1 10 --separate
  ctest many_descriptors: ZGPU_EXEC 13 12 EnableBindlessCBuffer=1 EnableBindlessTexture=1 EnableBindlessSampler=1 EnableBindlessRWBuffer=1
  ctest buffers_by_address: ZGPU_EXEC 25 8 EnableBindlessUAV=1 EnableDirectSSBOViaPhyAddr=1
  ctest balanced_fetches: ZGPU_EXEC 33 12 IntrBalancingMode=1 EnableUseTextureForROSSBO=1
  ctest balanced_descriptors: ZGPU_EXEC 33 12 IntrBalancingMode=1 EnableUseTextureForROImage=1 EnableBindlessTexture=1 EnableBindlessSampler=1 EnableBindlessRWBuffer=1 EnableBindlessImage=1
"""
import random
import sys

import seeds
from spirv_writer import ModuleWriter, encode, encode_text

LANES, SETS = 8, 8
UNIFORM_CONSTANT, INPUT, UNIFORM, OUTPUT, PUSH_CONSTANT, STORAGE_BUFFER = 0, 1, 2, 3, 9, 12
VERTEX, FRAGMENT, COMPUTE = 0, 4, 5
ENDINGS = {VERTEX: 'vert', FRAGMENT: 'frag', COMPUTE: 'comp'}
# How many there can be when each has a slot in the hardware, and in a descriptor heap; what puts them there.
KINDS = {'combined': (12, 300, 'Texture', 'Sampler'), 'texture': (90, 300, 'Texture', 'Sampler'),
         'sampler': (4, 300, 'Texture', 'Sampler'), 'block': (26, 60, 'CBuffer'), 'buffer': (20, 60, 'RWBuffer'),
         'image': (8, 60, 'RWBuffer'), 'texels': (6, 60, 'Texture'), 'attachment': (8, 8), 'push': (16, 16)}
SHARED = {'combined', 'sampler', 'block', 'buffer', 'image', 'texels'}  # what several stages may read
LONGEST_UNSIZED = 8  # zcc's layout has as many descriptors for an array without a size


class Resource:
    def __init__(self, kind, place, count, is_array, variable, pointee, is_unsized=False):
        self.kind, self.place, self.count, self.is_array, self.is_unsized = kind, place, count, is_array, is_unsized
        self.variable, self.pointee = variable, pointee
        self.values, self.biases = [], []  # of each element; the second ones are a sampler's


class Module(ModuleWriter):
    def __init__(self, rng, stage, options, before=None, share=1):
        """Another stage's resources can come before; this one reads some of them, too."""
        super().__init__()
        self.rng, self.options, self.test = rng, options, []
        self.value, self.bias, self.places = (before.value, before.bias, before.places) if before else (0, 0, set())
        self.void, self.bool = self.declare(19), self.declare(20)
        self.float, self.uint = self.declare(22, 32), self.declare(21, 32, 0)
        self.vector = self.declare(23, self.float, 4)
        self.texture = self.declare(25, self.float, 1, 0, 0, 0, 1, 0)
        self.sampler, self.combined = self.declare(26), self.declare(27, self.texture)
        self.image = self.declare(25, self.float, 1, 0, 0, 0, 2, 3)
        self.texels = self.declare(25, self.float, 5, 0, 0, 0, 1, 0)
        self.attachment = self.declare(25, self.float, 6, 0, 0, 0, 2, 0)
        self.block, self.buffer = (self.declare_block(self.vector, tag) for tag in 'ub')

        # What the shader writes, and numbers that it doesn't know before.
        self.results = self.declare_variable(STORAGE_BUFFER, self.declare_array_block(self.float), (stage, 0))
        self.numbers = self.declare_variable(STORAGE_BUFFER, self.declare_array_block(self.uint), (stage, 1))
        lane = self.add_global(59, INPUT, result=self.declare(32, INPUT, self.uint))
        interface = [lane]
        self.decorate(lane, *(11, 29) if stage == COMPUTE else (30, 0))
        if stage == FRAGMENT:
            self.decorate(lane, 14)
        self.lane, self.known, self.outputs = self.emit(61, self.uint, lane), [], []

        kinds = self.rng.sample([k for k in KINDS if stage == FRAGMENT or k != 'attachment'], self.rng.randint(1, 4))
        if 'texture' in kinds and 'sampler' not in kinds:
            kinds.append('sampler')
        resources = [r for kind in kinds for r in self.declare_resources(kind, max(1, self.get_limit(kind) // share))]
        self.resources = list(resources)
        resources += [self.declare_again(r) for r in (before.resources if before else [])
                      if r.kind in SHARED and self.rng.random() < .3]
        self.samplers = [r for r in resources if r.kind == 'sampler']
        readable = [r for r in resources if r.kind != 'sampler'] or self.declare_resources('block', 3)
        for _ in range(self.rng.randint(4, 30)):
            self.rng.choice([self.read_plainly, self.read_plainly, self.read_in_branch, self.read_in_loop])(
                self.rng.choice(readable))

        if stage == VERTEX:
            interface.append(self.add_global(59, OUTPUT, result=self.declare(32, OUTPUT, self.uint)))
            self.decorate(interface[-1], 30, 0)
            self.body += encode(62, interface[-1], self.lane)
        main, label = self.new_id(), self.new_id()
        self.body = [*encode(54, self.void, main, 0, self.declare(33, self.void)), *encode(248, label), *self.body,
                     *encode(253), *encode(56)]
        self.head = [word for capability in (1, 28, 29, 30, 31, 40, 46, 5301, 5302, 5306, 5307, 5308, 5309, 5311)
                     for word in encode(17, capability)]
        self.head += [*encode(10, *encode_text('SPV_EXT_descriptor_indexing')), *encode(14, 0, 1),
                      *encode(15, stage, main, *encode_text('main'), *interface)]
        if stage != VERTEX:
            self.head += encode(16, main, *(17, LANES, 1, 1) if stage == COMPUTE else (7,))
        self.test += [f'buffer {stage}.1 i32 {" ".join(map(str, self.known or [0]))}',
                      f'buffer {stage}.0 f32 {" ".join(["0"] * LANES * len(self.outputs))}',
                      f'result {stage}.0 f32 {" ".join(str(v) for output in self.outputs for v in output)}']
        if stage != COMPUTE and not before:
            self.test.append(f'input v_loc0 i32 {" | ".join(map(str, range(LANES)))}')

    def is_bindless(self, kind):
        needed = KINDS[kind][2:]
        return bool(needed) and all(f'EnableBindless{word}=1' in self.options or
                                    word == 'RWBuffer' and 'EnableBindlessUAV=1' in self.options for word in needed)

    def get_limit(self, kind):
        return KINDS[kind][self.is_bindless(kind)]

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
        if kind == 'push':
            return self.declare_push_constants(most)
        left, resources = self.rng.choice([1, most // 2 + 1, most, self.rng.randint(1, most)]), []
        # Blocks in an array need neighbouring slots, and each attachment has a number.
        arrays = 0 if kind == 'attachment' or kind == 'block' and 12 < left <= 26 else .5
        while left:
            is_array = self.rng.random() < arrays
            count = min(left, self.rng.choice([1, 2, 3, 7, 16, 40, 100])) if is_array else 1
            left -= count
            place = 0, 0
            while place in self.places or place[1] < 2:
                place = self.rng.randrange(SETS), self.rng.choice([self.rng.randint(0, 9), self.rng.randint(0, 1000)])
            is_unsized = is_array and self.is_bindless(kind) and count <= LONGEST_UNSIZED and self.rng.random() < .3
            new = self.declare_resource(kind, place, count, is_array, is_unsized)
            if kind == 'attachment':
                self.decorate(new.variable, 43, len(resources))
            for element in range(count):
                self.describe(new, f'{place[0]}.{place[1]}' + (f'[{element}]' if is_array else ''))
            resources.append(new)
        return resources

    def declare_resource(self, kind, place, count, is_array, is_unsized):
        storage = {'block': UNIFORM, 'buffer': STORAGE_BUFFER}.get(kind, UNIFORM_CONSTANT)
        whole = pointee = getattr(self, kind)
        if is_unsized:
            whole = self.declare(29, pointee)
        elif is_array:
            whole = self.declare(28, pointee, self.constant(count))
        return Resource(kind, place, count, is_array, self.declare_variable(storage, whole, place),
                        self.declare(32, storage, pointee), is_unsized)

    def declare_again(self, other):
        """What another stage has, too."""
        new = self.declare_resource(other.kind, other.place, other.count, other.is_array, other.is_unsized)
        new.values, new.biases = other.values, other.biases
        return new

    def declare_push_constants(self, most):
        """One array of floats."""
        count = self.rng.randint(1, most)
        floats = self.declare(28, self.float, self.constant(count))
        self.decorate(floats, 6, 4)
        pointer = self.declare(32, PUSH_CONSTANT, self.declare_block(floats, 'p'))
        new = Resource('push', None, count, True, self.add_global(59, PUSH_CONSTANT, result=pointer), None)
        new.values = [n + .5 for n in range(count)]
        self.test.append(f'uniform push f32 {" ".join(str(n + .5) for n in range(KINDS["push"][0]))}')
        return [new]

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
        if kind == 'push':
            pointer = self.emit(65, self.declare(32, PUSH_CONSTANT, self.float), resource.variable, self.constant(0),
                                index)
            return self.emit(61, self.float, pointer), lambda lane, i: resource.values[i]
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
        if kind in ('image', 'attachment'):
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


def write_program(seed, options):
    rng, files, before = random.Random(seed), {}, None
    stages = rng.choice([[COMPUTE], [FRAGMENT], [VERTEX, FRAGMENT]])
    for stage in stages:
        before = Module(rng, stage, options, before, len(stages))
        name = f'r{seed}.{ENDINGS[stage]}.spv'
        files |= {name: before.get_bytes(), f'{name}.test': '\n'.join(before.test) + '\n'}
    return [files]


def main(tool, first, count, *options):
    return seeds.run_programs(lambda seed: write_program(seed, options), tool, first, count,
                              seeds.list_options(options))


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
