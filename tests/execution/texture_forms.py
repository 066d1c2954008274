#!/usr/bin/env python3
"""Samples textures of every shape in every way that SPIR-V has, and compares the texels. Each module does one thing.

  texture_forms.py TOOL [OPTIONS]     runs all modules; the options are those of zgpu-exec
  texture_forms.py FOLDER/            writes them into a folder

Without spirv-as (Debian: spirv-tools) it does nothing.

  ctest texture_forms: ZGPU_EXEC
"""
import itertools
import math
import os
import random
import shutil
import subprocess
import sys
import tempfile

HEAD = '''OpCapability Shader
OpCapability Sampled1D
OpCapability SampledCubeArray
OpMemoryModel Logical GLSL450
OpEntryPoint Fragment %main "main" %place %more %out
OpExecutionMode %main OriginUpperLeft
OpDecorate %place Location 0
OpDecorate %more Location 1
OpDecorate %out Location 0
OpDecorate %texture DescriptorSet 0
OpDecorate %texture Binding 1
OpDecorate %sampler DescriptorSet 0
OpDecorate %sampler Binding 2
{decoration}
%void = OpTypeVoid
%function = OpTypeFunction %void
%f = OpTypeFloat 32
%i = OpTypeInt 32 1
%f2 = OpTypeVector %f 2
%f3 = OpTypeVector %f 3
%f4 = OpTypeVector %f 4
%i2 = OpTypeVector %i 2
%i3 = OpTypeVector %i 3
%i4 = OpTypeVector %i 4
%0 = OpConstant %f 0
%1 = OpConstant %f 1
%half = OpConstant %f 0.5
%i0 = OpConstant %i 0
%i1 = OpConstant %i 1
%offset1 = OpConstant %i -1
%offset2 = OpConstantComposite %i2 %offset1 %i1
%offset3 = OpConstantComposite %i3 %offset1 %i1 %i1
%dx2 = OpConstantComposite %f2 %half %0
%dy2 = OpConstantComposite %f2 %0 %0
%dx3 = OpConstantComposite %f3 %half %0 %0
%dy3 = OpConstantComposite %f3 %0 %0 %0
%p_in = OpTypePointer Input %f4
%p_out = OpTypePointer Output %f4
%place = OpVariable %p_in Input
%more = OpVariable %p_in Input
%out = OpVariable %p_out Output
%image = OpTypeImage %f {shape} 1 Unknown
%sampled = OpTypeSampledImage %image
%samplers = OpTypeSampler
%p_image = OpTypePointer UniformConstant %image
%p_samplers = OpTypePointer UniformConstant %samplers
%texture = OpVariable %p_image UniformConstant
%sampler = OpVariable %p_samplers UniformConstant
%main = OpFunction %void None %function
%entry = OpLabel
%places = OpLoad %f4 %place
%others = OpLoad %f4 %more
%ref = OpCompositeExtract %f %others 0
%level = OpCompositeExtract %f %others 1
%number = OpConvertFToS %i %level
%t = OpLoad %image %texture
%s = OpLoad %samplers %sampler
'''
OFFSET = [-1, 1, 1]
PIXELS = [(.3, 1), (.6, 2), (.5, 0), (.8, 3)]  # a reference and a level for each
LEVEL_ADDS = .25
SIDES = {'Cube': 6}


class Texture:
    """What the executor makes of a texture line. Its texels are not filtered."""

    def __init__(self, rng, shape, is_array):
        self.shape, self.is_array, self.axes = shape, is_array, {'1D': 1, '2D': 2, '3D': 3, 'Cube': 3}[shape]
        self.width, self.height = {'1D': (4, 1), '2D': (4, 2)}.get(shape, (2, 2))
        self.layers = SIDES.get(shape, 1) * (2 if shape == 'Cube' else 3) if is_array or shape == '3D' else SIDES.get(shape, 1)
        self.texels = [[rng.randrange(1000) / 1000 for _ in range(4)] for _ in range(self.width * self.height * self.layers)]

    def get_line(self, has_levels):
        size = f'{"cube" if self.shape == "Cube" else ""}{self.width}x{self.height}{f"+{LEVEL_ADDS}" if has_levels else ""}'
        return f'texture 0.1 {size} ' + ' | '.join(' '.join(map(str, texel)) for texel in self.texels)

    def at(self, x, y, layer, level=0):
        x, y, layer = (min(max(v, 0), n - 1) for v, n in ((x, self.width), (y, self.height), (layer, self.layers)))
        return [v + level * LEVEL_ADDS for v in self.texels[(layer * self.height + y) * self.width + x]]

    def find(self, p):
        """The texel's x and y in texels, and its layer."""
        p, layer = list(p), int(p[self.axes]) if self.is_array else 0
        if self.shape == 'Cube':
            axis = max(range(3), key=lambda n: abs(p[n]))
            x, y, z = p[:3]
            side = [(-z, -y), (z, -y), (x, z), (x, -z), (x, -y), (-x, -y)][2 * axis + (p[axis] < 0)]
            layer = 6 * layer + 2 * axis + (p[axis] < 0)
            p = [(v / abs(p[axis]) + 1) / 2 for v in side]
        elif self.shape == '3D':
            layer = math.floor(p[2] * self.layers)
        return p[0] * self.width, p[1] * self.height if self.axes > 1 else 0, layer

    def sample(self, p, level=0, offset=(0, 0, 0)):
        x, y, layer = self.find(p)
        return self.at(math.floor(x) + offset[0], math.floor(y) + offset[1] * (self.axes > 1),
                       layer + offset[2] * (self.shape == '3D'), level)

    def gather(self, p, component, offset=(0, 0, 0)):
        x, y, layer = self.find(p)
        x, y = math.floor(x - .5) + offset[0], math.floor(y - .5) + offset[1]
        return [self.at(x + dx, y + dy, layer)[component] for dx, dy in ((0, 1), (1, 1), (1, 0), (0, 0))]


def choose_places(rng, texture):
    """Four places in the middle of eighths; a layer or a side of its own for each."""
    places = [[(rng.randrange(8) + .5) / 8 for _ in range(4)] for _ in PIXELS]
    for n, p in enumerate(places):
        if texture.shape == 'Cube':
            p[n % 3], p[3] = (-2, 2)[n % 2], n % 2
        elif texture.is_array:
            p[texture.axes] = [0, 1, 2, 1][n]
    return places


def list_forms(texture):
    """(name, instruction, operands behind the place, how many components the place has, what it gives). A place that is
    divided by its last component comes doubled."""
    t, axes = texture, texture.axes
    gradient = '%half %0' if axes == 1 else f'%dx{axes} %dy{axes}'
    by_gradient = 0 if axes == 1 or t.shape == 'Cube' else max(0, math.log2(t.width / 2))
    size = axes + t.is_array
    ways = [('', 'Implicit', '', '', lambda level: 0), ('bias', 'Implicit', 'Bias', '%level', lambda level: level),
            ('lod', 'Explicit', 'Lod', '%level', lambda level: level),
            ('grad', 'Explicit', 'Grad', gradient, lambda level: by_gradient)]
    for (name, kind, mask, operands, get_level), has_offset in itertools.product(ways, (False, True)):
        if has_offset and t.shape == 'Cube':
            continue
        offset = OFFSET if has_offset else (0, 0, 0)
        words = ' '.join(['|'.join(filter(None, [mask, 'ConstOffset' * has_offset])), operands,
                          f'%offset{axes}' * has_offset])
        name += '-offset' * has_offset
        yield f'sample-{name}', f'OpImageSample{kind}Lod', words, size, \
            lambda p, ref, level, g=get_level, o=offset: t.sample(p, g(level), o)
        if not t.is_array and t.shape != 'Cube':
            yield f'project-{name}', f'OpImageSampleProj{kind}Lod', words, axes + 1, \
                lambda p, ref, level, g=get_level, o=offset: t.sample(p, g(level), o)
        if t.shape != '3D' and not (t.shape == 'Cube' and t.is_array and name == 'grad'):
            yield f'compare-{name}', f'OpImageSampleDref{kind}Lod', '%ref ' + words, size, \
                lambda p, ref, level, o=offset: float(ref <= t.sample(p, 0, o)[0])
    if t.shape == '2D':
        yield 'gather', 'OpImageGather', '%i1', size, lambda p, ref, level: t.gather(p, 1)
        yield 'gather-offset', 'OpImageGather', '%i0 ConstOffset %offset2', size, \
            lambda p, ref, level: t.gather(p, 0, OFFSET)
        yield 'gather-compare', 'OpImageDrefGather', '%ref', size, \
            lambda p, ref, level: [float(ref <= v) for v in t.gather(p, 0)]


def write_module(texture, places, form, is_relaxed):
    name, instruction, operands, size, get = form
    is_scalar, has_levels = 'SampleDref' in instruction, 'Dref' not in instruction and 'Gather' not in instruction
    if 'grad' in name and (texture.axes == 1 or texture.shape == 'Cube'):
        has_levels = False
    given, expected = [], []
    # Four pixels would choose the level themselves; three are no quad, and begin with level 0.
    pixels = PIXELS[:3] if 'Implicit' in instruction else PIXELS
    for p, (ref, level) in zip(places, pixels):
        value = get(p, ref, level if has_levels else 0)
        expected.append([value, 0, 0, 1] if is_scalar else value)
        given.append([2 * v for v in p[:size - 1]] + [2, 0, 0, 0][:5 - size] if 'Proj' in instruction else p)
    depth = 1 if is_relaxed else 2  # a depth texture, or one that may be
    text = HEAD.format(shape=f'{texture.shape} {depth} {int(texture.is_array)} 0',
                       decoration='OpDecorate %result RelaxedPrecision' if is_relaxed else '')
    text += ('%p = OpCompositeExtract %f %places 0\n' if size == 1 else '%p = OpCopyObject %f4 %places\n' if size == 4 else
             f'%p = OpVectorShuffle %f{size} %places %places {" ".join(map(str, range(size)))}\n')
    text += f'%both = OpSampledImage %sampled %t %s\n%result = {instruction} {"%f" if is_scalar else "%f4"} %both %p {operands}\n'
    text += '%all = OpCompositeConstruct %f4 %result %0 %0 %1\n' * is_scalar
    text += f'OpStore %out {"%all" if is_scalar else "%result"}\nOpReturn\nOpFunctionEnd\n'
    rows = [('input v_loc0', given), ('input v_loc1', [[*pixel, 0, 0] for pixel in pixels]), ('result o_loc0', expected)]
    test = ''.join(f'{what} f32 {" | ".join(" ".join(map(str, row)) for row in values)}\n' for what, values in rows)
    return text, f'{test}{texture.get_line(has_levels)}\nsampler 0.2 0\nnear {0.01 if is_relaxed else 0.001}\n'


def save_module(folder, name, text, test):
    name += '.frag.spv'
    with open(os.path.join(folder, f'{name}.test'), 'w', encoding='utf-8') as file:
        file.write(test)
    subprocess.run(['spirv-as', '--target-env', 'spv1.3', '-', '-o', os.path.join(folder, name)], input=text, text=True,
                   check=True)
    return name


def write_all(folder):
    """Returns the names of the modules."""
    rng, files = random.Random(1), []
    for shape, is_array in itertools.product(('1D', '2D', '3D', 'Cube'), (False, True)):
        if shape == '3D' and is_array:
            continue
        texture = Texture(rng, shape, is_array)
        places = choose_places(rng, texture)
        for form, is_relaxed in itertools.product(list_forms(texture), (False, True)):
            name = f'{shape}{"-array" * is_array}-{form[0].strip("-")}{"-relaxed" * is_relaxed}'
            files.append(save_module(folder, name, *write_module(texture, places, form, is_relaxed)))
    return files


def is_refused(tool, folder):
    """A comparison in an array of cubes has no place for gradients, and the compiler must say so."""
    texture = Texture(random.Random(1), 'Cube', True)
    form = 'refused', 'OpImageSampleDrefExplicitLod', '%ref Grad %dx3 %dy3', 4, lambda p, ref, level: 0.0
    name = save_module(folder, 'refused', *write_module(texture, [[0] * 4] * 4, form, False))
    run = subprocess.run([tool, name], cwd=folder, capture_output=True, text=True)
    return run.returncode == 1 and 'no comparisons in arrays of cubes with gradients' in run.stderr


def main(tool, *options):
    if not shutil.which('spirv-as'):
        print('there is no spirv-as')
        return 0
    if tool.endswith('/'):
        return not write_all(tool)
    with tempfile.TemporaryDirectory() as folder:
        files = write_all(folder)
        tool = os.path.abspath(tool)
        print(f'{len(files)} modules', flush=True)
        if not is_refused(tool, folder):
            print('a comparison with gradients in an array of cubes should be refused')
            return 1
        return subprocess.run([tool, *options, *files], cwd=folder).returncode


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]))
