"""Types and values for random_features.py, and the places that hold them."""
import struct

import random_blocks
from feature_rows import READS
from random_shaders import to_uint

NUMBERS = {'float': [0.0, 1.0, -2.0, 0.5, -3.5, 16.0, 7.0], 'int': [0, 1, -1, 3, 70000, -123456],
           'uint': [0, 1, 2, 31, 70000, 2**32 - 1]}
PREFIXES = {'float': 'vec', 'int': 'ivec', 'uint': 'uvec'}
# The kind of an opaque variable's texels
TEXELS = {name: reads[0][1] for name, reads in READS.items()}


class Type(random_blocks.Type):
    """The same with types that a caller chooses. Those of TEXELS are scalars."""

    def __init__(self, name, base=None, rows=1, columns=1, element=None, count=0, members=None):
        self.name, self.base, self.rows, self.columns = name, base, rows, columns
        self.element, self.count, self.members = element, count, members

    def is_opaque(self):
        return self.element.is_opaque() if self.element else bool(self.members is None and self.base in TEXELS)

    def holds_opaque(self):
        if self.members is not None:
            return any(t.holds_opaque() for _, t in self.members)
        return self.element.holds_opaque() if self.element else self.base in TEXELS

    def is_same(self, other):
        if self.element or other.element:
            return bool(self.element and other.element) and self.count == other.count and self.element.is_same(other.element)
        return self.name == other.name

    def get_parts(self):
        """(steps, type) of everything in it. A step is a member's name, or the number of elements."""
        yield [], self
        if self.element:
            inner = [(self.count, self.element)]
        elif self.members is not None:
            inner = self.members
        elif self.columns > 1:
            inner = [(self.columns, make_vector('float', self.rows))]
        else:
            inner = [(self.rows, make_vector(self.base, 1))] if self.rows > 1 else []
        for step, t in inner:
            for steps, part in t.get_parts():
                yield [step, *steps], part


def make_vector(base, rows):
    return Type(base if rows == 1 else f'{PREFIXES[base]}{rows}', base, rows)


def make_array(element, count):
    return Type(element.name, element=element, count=count)


def make_value(rng, t, numbers=NUMBERS):
    """Numbers for all that is in it."""
    if t.element:
        return [make_value(rng, t.element, numbers) for _ in range(t.count)]
    if t.members is not None:
        return {name: make_value(rng, m, numbers) for name, m in t.members}
    if t.base in TEXELS:
        kind = TEXELS[t.base]
        whole = [n for n in numbers[kind] if kind == 'float' or 0 <= n < 2**23]
        return [[rng.choice(whole) for _ in range(4)] for _ in range(2)]
    if t.columns > 1:
        return [[rng.choice(numbers['float']) for _ in range(t.rows)] for _ in range(t.columns)]
    value = [rng.choice(numbers[t.base]) for _ in range(t.rows)]
    return value if t.rows > 1 else value[0]


def to_word(base, value):
    return struct.unpack('<I', struct.pack('<f', value))[0] if base == 'float' else to_uint(value)


def list_uniforms(t, value, name):
    """(name, type, value) of what has a name of its own for the driver."""
    if t.members is not None:
        for member, inner in t.members:
            yield from list_uniforms(inner, value[member], f'{name}.{member}')
    elif t.element and (t.element.element or t.element.members is not None):
        for i in range(t.count):
            yield from list_uniforms(t.element, value[i], f'{name}[{i}]')
    else:
        yield name, t, value


def write_uniform(path, t, value):
    """The line of a test that sets numbers, which can be an array of vectors."""
    while t.element:
        t = t.element
    flat = [value]
    while any(isinstance(x, list) for x in flat):
        flat = [y for x in flat for y in (x if isinstance(x, list) else [x])]
    return f'uniform {path} i32 {" ".join(str(to_word(t.base, x)) for x in flat)}'


def find(value, path):
    for step in path:
        value = value[step]
    return value

class Place:
    """Something with a type. Its value is looked up by `get` in the variables of the invocation."""

    def __init__(self, type_, get, is_written=False, is_uniform=False, is_fixed=False, name=None):
        self.is_fixed = is_fixed
        self.type, self.get, self.is_written, self.is_uniform, self.name = type_, get, is_written, is_uniform, name
        self.parts = list(type_.get_parts())
        self.vectors = {}  # by kind and size
        for steps, t in self.parts:
            if is_vector(t):
                self.vectors.setdefault((t.base, t.rows), []).append((steps, t))


def is_vector(t, kind=None, size=None):
    return (not t.element and t.members is None and t.columns == 1 and t.base in PREFIXES and kind in (None, t.base)
            and size in (None, t.rows))
