#!/usr/bin/env python3
"""Writes random compute shaders in GLSL together with what they must compute, and runs them.

  random_shaders.py 17             prints the shader of seed 17
  random_shaders.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance;
                                               prints those that fail

Every piece of a shader is a pair: its text, and a function that does the same in Python, on a
dictionary of variables. Floats are kept small and whole enough to be exact, so that no order of
operations changes a result.

  ctest random_shaders: --run 1 40
"""
import math
import os
import random
import struct
import sys
import tempfile

import seeds
from random_modules import CHIPS


def to_int(x):
    x &= 0xFFFFFFFF
    return x - (1 << 32) if x >> 31 else x


def to_uint(x):
    return x & 0xFFFFFFFF


def bound(x):
    return max(-64.0, min(64.0, float(math.floor(x))))


def sign(x):
    return (x > 0) - (x < 0)


def reverse(x):
    return int(f'{x:032b}'[::-1], 2)


def highest_bit(x):
    return (x if x >= 0 else ~x).bit_length() - 1


# A row: text, what the arguments are, the function for one component. '=' is the type of the
# result, '1' a scalar of it; other arguments have the named kind and the result's size.
OPERATIONS = {
    'float': [
        ('({} + {})', '= =', lambda a, b: a + b),
        ('({} - {})', '= 1', lambda a, b: a - b),
        ('clamp(floor({} * {}), -64.0, 64.0)', '= =', lambda a, b: bound(a * b)),
        ('(-{})', '=', lambda a: -a),
        ('abs({})', '=', abs),
        ('sign({})', '=', lambda a: float(sign(a))),
        ('floor({})', '=', lambda a: float(math.floor(a))),
        ('ceil({})', '=', lambda a: float(math.ceil(a))),
        ('fract({})', '=', lambda a: a - math.floor(a)),
        ('mod({}, 4.0)', '=', lambda a: a - 4 * math.floor(a / 4)),
        ('min({}, {})', '= =', min),
        ('max({}, {})', '= 1', max),
        ('step({}, {})', '= =', lambda edge, x: float(x >= edge)),
        ('mix({}, {}, {})', '= = bool', lambda a, b, c: b if c else a),
        ('clamp(floor(ldexp({}, {} & 1)), -64.0, 64.0)', '= int', lambda a, b: bound(a * 2**(b & 1))),
        ('{type}(clamp({}, -64, 64))', 'int', lambda a: float(max(-64, min(64, a)))),
    ],
    'int': [
        ('({} + {})', '= =', lambda a, b: to_int(a + b)),
        ('({} - {})', '= 1', lambda a, b: to_int(a - b)),
        ('({} * {})', '= =', lambda a, b: to_int(a * b)),
        ('(({} & 65535) / (({} & 255) | 1))', '= 1', lambda a, b: (a & 65535) // (b & 255 | 1)),
        ('(({} & 65535) % (({} & 255) | 1))', '= 1', lambda a, b: (a & 65535) % (b & 255 | 1)),
        ('({} & {})', '= =', lambda a, b: a & b),
        ('({} ^ {})', '= =', lambda a, b: a ^ b),
        ('({} << ({} & 31))', '= 1', lambda a, b: to_int(a << (b & 31))),
        ('({} >> ({} & 31))', '= 1', lambda a, b: a >> (b & 31)),
        ('max({}, {})', '= 1', max),
        ('sign({})', '=', sign),
        ('bitfieldExtract({}, 5, 9)', '=', lambda a: (a >> 5 & 511 ^ 256) - 256),
        ('bitfieldInsert({}, {}, 8, 12)', '= =',
         lambda a, b: to_int(a & ~0xFFF00 | b << 8 & 0xFFF00)),
        ('bitCount({})', 'uint', lambda a: bin(a).count('1')),
        ('findLSB({})', '=', lambda a: (a & -a).bit_length() - 1),
        ('findMSB({})', '=', highest_bit),
        ('{type}({})', 'uint', to_int),
        ('{type}({})', 'bool', int),
    ],
    'uint': [
        ('({} + {})', '= =', lambda a, b: to_uint(a + b)),
        ('({} - {})', '= 1', lambda a, b: to_uint(a - b)),
        ('({} * {})', '= =', lambda a, b: to_uint(a * b)),
        ('({} / ({} | 1u))', '= 1', lambda a, b: a // (b | 1)),
        ('({} % ({} | 1u))', '= 1', lambda a, b: a % (b | 1)),
        ('({} | {})', '= =', lambda a, b: a | b),
        ('(~{})', '=', lambda a: to_uint(~a)),
        ('({} >> ({} & 31u))', '= 1', lambda a, b: a >> (b & 31)),
        ('min({}, {})', '= =', min),
        ('bitfieldReverse({})', '=', reverse),
        ('{type}({})', 'int', to_uint),
        ('{type}({})', 'bool', int),
    ],
}
COMPARISONS = [('<', 'lessThan', lambda a, b: a < b), ('>=', 'greaterThanEqual', lambda a, b: a >= b),
               ('==', 'equal', lambda a, b: a == b), ('!=', 'notEqual', lambda a, b: a != b)]
CONSTANTS = {'float': [0.0, 1.0, -2.0, 0.5, -3.5, 16.0], 'bool': [False, True],
             'int': [0, 1, -1, 7, 70000, -123456, 2**31 - 1], 'uint': [0, 1, 31, 70000, 2**32 - 1]}
VECTORS = {'float': 'vec', 'int': 'ivec', 'uint': 'uvec', 'bool': 'bvec'}


def name_type(kind, size):
    return kind if size == 1 else f'{VECTORS[kind]}{size}'


def components(value):
    return value if isinstance(value, list) else [value]


def combine(function, *values):
    """Component by component; scalars go with each."""
    size = max(len(components(v)) for v in values)
    result = [function(*(components(v)[i if len(components(v)) > 1 else 0] for v in values))
              for i in range(size)]
    return result if size > 1 else result[0]


class Shader:
    def __init__(self, seed):
        self.random = random.Random(seed)
        self.count = 0
        self.variables = {}  # name: (kind, size)
        self.fixed = set()  # counters of loops
        self.functions = []
        self.result = None  # the type that the function returns

    def new_name(self):
        self.count += 1
        return f'v{self.count}'

    def choose_type(self):
        return self.random.choice(['float', 'int', 'uint', 'bool']), self.random.choice([1, 1, 2, 3, 4])

    # Expressions

    def write_constant(self, kind):
        value = self.random.choice(CONSTANTS[kind])
        text = str(value).lower() + ('u' if kind == 'uint' else '')
        return (f'({text})' if text[0] == '-' else text), lambda _: value

    def write_leaf(self, kind, size):
        names = [n for n, t in self.variables.items() if t == (kind, size)]
        if names and self.random.random() < 0.8:
            name = self.random.choice(names)
            return name, lambda env: env[name]
        if size == 1:
            return self.write_constant(kind)
        parts = [self.write_constant(kind) for _ in range(size)]
        text = f'{name_type(kind, size)}({", ".join(p[0] for p in parts)})'
        return text, lambda env: [p[1](env) for p in parts]

    def write_expression(self, kind, size, depth):
        choice = self.random.random()
        if depth <= 0 or choice < 0.1:
            return self.write_leaf(kind, size)
        if choice < 0.2:
            return self.write_swizzle(kind, size, depth - 1)
        if choice < 0.28:
            test = self.write_expression('bool', 1, depth - 1)
            yes, no = (self.write_expression(kind, size, depth - 1) for _ in range(2))
            return (f'({test[0]} ? {yes[0]} : {no[0]})',
                    lambda env: (yes if test[1](env) else no)[1](env))
        if choice < 0.36 and kind != 'bool':
            callable_ones = [f for f in self.functions if f[1] == (kind, size)]
            if callable_ones:
                name, _, parameters, run = self.random.choice(callable_ones)
                arguments = [self.write_expression(*t, depth - 1) for t in parameters.values()]
                return (f'{name}({", ".join(a[0] for a in arguments)})',
                        lambda env: run({p: a[1](env) for p, a in zip(parameters, arguments)}))
        if kind == 'bool':
            return self.write_comparison(size, depth - 1)
        text, parameters, function = self.random.choice(OPERATIONS[kind])
        types = {'=': (kind, size), '1': (kind, 1)}
        arguments = [self.write_expression(*types.get(p, (p, size)), depth - 1)
                     for p in parameters.split()]
        return (text.format(*(a[0] for a in arguments), type=name_type(kind, size)),
                lambda env: combine(function, *(a[1](env) for a in arguments)))

    def write_comparison(self, size, depth):
        sign_text, name, function = self.random.choice(COMPARISONS)
        kind = self.random.choice(['float', 'int', 'uint'])
        a, b = (self.write_expression(kind, size, depth) for _ in range(2))
        text = f'({a[0]} {sign_text} {b[0]})' if size == 1 else f'{name}({a[0]}, {b[0]})'
        return text, lambda env: combine(function, a[1](env), b[1](env))

    def write_swizzle(self, kind, size, depth):
        length = self.random.randint(2, 4)
        vector = self.write_expression(kind, length, depth)
        places = [self.random.randrange(length) for _ in range(size)]

        def run(env):
            values = vector[1](env)
            return [values[i] for i in places] if size > 1 else values[places[0]]
        return f'({vector[0]}).{"".join("xyzw"[i] for i in places)}', run

    def write_value(self, kind, size):
        """What a variable may hold: floats of few digits."""
        text, run = self.write_expression(kind, size, 3)
        if kind != 'float':
            return text, run
        return f'clamp(floor({text}), -64.0, 64.0)', lambda env: combine(bound, run(env))

    # Statements

    def write_declaration(self):
        kind, size = self.choose_type()
        value = self.write_value(kind, size)
        name = self.new_name()
        self.variables[name] = kind, size
        return (f'{name_type(kind, size)} {name} = {value[0]};',
                lambda env: env.update({name: value[1](env)}))

    def write_assignment(self):
        names = [n for n in self.variables if n not in self.fixed]
        if not names:
            return self.write_declaration()
        name = self.random.choice(names)
        kind, size = self.variables[name]
        if size == 1 or self.random.random() < 0.5:
            value = self.write_value(kind, size)
            return f'{name} = {value[0]};', lambda env: env.update({name: value[1](env)})
        places = self.random.sample(range(size), self.random.randint(1, size))
        value = self.write_value(kind, len(places))

        def run(env):
            new = components(value[1](env))
            env[name] = [new[places.index(i)] if i in places else old
                         for i, old in enumerate(env[name])]
        return f'{name}.{"".join("xyzw"[i] for i in places)} = {value[0]};', run

    def write_block(self, depth):
        outer = dict(self.variables)
        statements = [self.write_statement(depth) for _ in range(self.random.randint(1, 3))]
        self.variables = outer

        def run(env):
            for statement in statements:
                statement[1](env)
        return '{\n' + '\n'.join(s[0] for s in statements) + '\n}', run

    def write_statement(self, depth):
        choice = self.random.random()
        if depth <= 0 or choice < 0.5:
            return self.write_assignment() if choice < 0.35 else self.write_declaration()
        if choice < 0.7:
            test = self.write_expression('bool', 1, 2)
            yes, no = self.write_block(depth - 1), self.write_block(depth - 1)
            return (f'if ({test[0]}) {yes[0]} else {no[0]}',
                    lambda env: (yes if test[1](env) else no)[1](env))
        if choice < 0.85:
            return self.write_loop(depth)
        chosen = self.write_expression('int', 1, 2)
        cases = [self.write_block(depth - 1) for _ in range(3)]
        text = ''.join(f'case {i}: {c[0]} break;\n' for i, c in enumerate(cases[:2]))
        return (f'switch ({chosen[0]} & 3) {{\n{text}default: {cases[2][0]}\n}}',
                lambda env: cases[min(chosen[1](env) & 3, 2)][1](env))

    def write_loop(self, depth):
        end, counter = self.write_expression('int', 1, 1), self.new_name()
        outer = dict(self.variables)
        self.variables[counter] = 'int', 1
        self.fixed.add(counter)
        body, leave = self.write_block(min(depth - 1, 1)), self.write_expression('bool', 1, 2)
        self.variables = outer

        def run(env):
            env[counter] = 0
            while env[counter] < end[1](env) & 7:
                body[1](env)
                if leave[1](env):
                    break
                env[counter] += 1
        return (f'for (int {counter} = 0; {counter} < ({end[0]} & 7); ++{counter}) {{\n'
                f'{body[0]}\nif ({leave[0]}) break;\n}}', run)

    def write_function(self):
        parameters = {self.new_name(): self.choose_type() for _ in range(self.random.randint(1, 3))}
        result = self.result = self.random.choice(['float', 'int', 'uint']), self.random.randint(1, 4)
        self.variables = dict(parameters)
        early, first = self.write_expression('bool', 1, 2), self.write_value(*result)
        body = self.write_block(1)
        last, name = self.write_value(*result), self.new_name()

        def run(env):
            if early[1](env):
                return first[1](env)
            body[1](env)
            return last[1](env)
        self.functions.append((name, result, parameters, run))
        declared = ', '.join(f'{name_type(*t)} {p}' for p, t in parameters.items())
        return (f'{name_type(*result)} {name}({declared}) {{\n'
                f'if ({early[0]}) return {first[0]};\n{body[0]}\nreturn {last[0]};\n}}\n')

    def write(self):
        """The whole shader. Its first variables come from a buffer, so that nothing is known."""
        functions = ''.join(self.write_function() for _ in range(self.random.randint(0, 3)))
        self.variables, env, loads, words = {}, {}, '', []
        for kind in ['float', 'int', 'uint'] * 2:
            name, value = self.new_name(), self.random.choice(CONSTANTS[kind])
            self.variables[name], env[name] = (kind, 1), value
            bits = struct.unpack('<i', struct.pack('<f', value))[0] if kind == 'float' else value
            read = f'd[{len(words)}]'
            loads += f'{kind} {name} = {"intBitsToFloat" if kind == "float" else kind}({read});\n'
            words.append(to_int(bits))
        statements = [self.write_statement(3) for _ in range(self.random.randint(4, 12))]
        for statement in statements:
            statement[1](env)
        stores, results = '', []
        for name, (_, size) in self.variables.items():
            for i, value in enumerate(components(env[name])):
                part = name + (f'.{"xyzw"[i]}' if size > 1 else '')
                stores += f'r[{len(results)}] = int({part});\n'
                results.append(to_int(int(value)))
        body = '\n'.join(s[0] for s in statements)
        return f'''#version 320 es
// buffer Data i32 {' '.join(map(str, words))}
// result Result i32 {' '.join(map(str, results))}
precision highp float;
precision highp int;
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Data {{ int d[{len(words)}]; }};
layout(std430, binding = 1) buffer Result {{ int r[{len(results)}]; }};
{functions}
void main() {{
{loads}{body}
{stores}}}
'''


BATCH = 10  # how many shaders have the same options

# Flags of the driver that ask for other values, for no code at all, for buffers and descriptors that tests don't give, for a
# newer chip, or for instructions that the executor doesn't know. With robust access, offsets that the driver gives for each
# draw come with limits.
KEPT = ['SkipCodeGen', 'SkipParse', 'Enable16BitStorage', 'EnableNative8bSSBO', 'EnableVec2RawAccessAsTyped',
        'ForceMediumpPrecision', 'EnableSingleBindlessBase', 'EnableFSFovPatching', 'EnableBlendShaderGenReqs',
        'EnableBindlessAccelerationStructure', 'EnableSwizzleforYUVAttachement',
        'EmulateTypedBufAsTexture', 'HasNoColorAttachment', 'EnableUBODynamicOffsetPatching']
# The hardware takes a texture and its sampler from the same kind of place.
TOGETHER = {'EnableBindlessTexture', 'EnableBindlessSampler'}


def choose_options(seed):
    """Options of the compile by chance; most shaders have none or few."""
    r = random.Random(f'options of {seed}')
    with open(os.path.join(os.path.dirname(os.path.realpath(__file__)), '../../include/zcc/Options.def')) as file:
        rows = [(row[1], row[8]) for row in (line.split(', ') for line in file) if len(row) > 8 and row[2] == 'Flag']
    chosen = r.sample([row for row in rows if row[0] not in KEPT], r.choice([0, 0, 1, 3, 10, 30]))
    if any(row[0] in TOGETHER for row in chosen):
        chosen += [row for row in rows if row[0] in TOGETHER and row not in chosen]
    # With EnableLDGK the driver puts the data of uniform blocks elsewhere. ConvertFullpToHalfp gives less exact results,
    # EnableSampleShading those of samples.
    return [word for name, start in chosen if name not in ('EnableLDGK', 'ConvertFullpToHalfp', 'EnableSampleShading')
            for word in ('--option', f'{name}={int("true" not in start)}')]


def run_batch(shader, extension, batch):
    """Runs the shaders of these seeds with the same options, all in one process. Returns a line for each that fails."""
    number = batch[0] // BATCH
    return run_with(['--chip', CHIPS[number // 4 % len(CHIPS)], f'-O{number % 4}', *choose_options(batch[0])], shader, extension, batch)


def run_with(options, shader, extension, batch):
    with tempfile.TemporaryDirectory() as folder:
        for seed in batch:
            with open(f'{folder}/{seed}{extension}', 'w') as file:
                file.write(shader(seed).write())
        return seeds.run_together(options, [[f'{seed}{extension}'] for seed in batch], folder)


def run(shader, extension, first, last, processes=2):
    return seeds.run_batches(lambda batch: run_batch(shader, extension, batch), first, last, BATCH, processes, 'shaders')


class TooLarge(Exception):
    """Of a value or a program that is being written: its script begins again."""


class Retrying:
    """Writes shaders until one isn't too large."""

    def write(self):
        while True:
            try:
                return self.try_to_write()
            except TooLarge:
                pass


def main(shader, extension):
    if sys.argv[1] == '--run':
        sys.exit(bool(run(shader, extension, *map(int, sys.argv[2:]))))
    print(shader(int(sys.argv[1])).write())


if __name__ == '__main__':
    main(Shader, '.comp')
