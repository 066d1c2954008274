"""Valid SPIR-V of any size for growing_shaders.py. What GLSL can't say: values of whole structures, phis, constants and types
that are made of themselves.
"""
from spirv_writer import ModuleWriter, encode, encode_text

INPUT, OUTPUT, PRIVATE, FUNCTION = 1, 3, 6, 7
ADD, MULTIPLY, LESS, CONSTANT, COMPOSITE = 129, 133, 184, 43, 44


class Module(ModuleWriter):
    """A fragment shader with a vector `v` and its first number `x`. What a pattern computes goes to `finish`."""

    def __init__(self):
        super().__init__()
        self.functions = []
        self.void, self.bool = self.declare(19), self.declare(20)
        self.int, self.float = self.declare(21, 32, 1), self.declare(22, 32)
        self.vector = self.declare(23, self.float, 4)
        self.matrix = self.declare(24, self.vector, 4)
        self.input, self.output = (self.add_global(59, place, result=self.declare(32, place, self.vector)) for place in (INPUT, OUTPUT))
        for variable in (self.input, self.output):
            self.decorate(variable, 30, 0)
        self.library, self.main = self.new_id(), self.new_id()
        self.label = self.start_block()
        self.v = self.emit(61, self.vector, self.input)
        self.x = self.emit(81, self.float, self.v, 0)
        self.i = self.emit(110, self.int, self.x)
        self.one = self.declare(CONSTANT, 0x3f800000, result=self.float)

    def number(self, value):
        return self.declare(CONSTANT, value, result=self.int)

    def start_block(self, label=None):
        label = label or self.new_id()
        self.body += encode(248, label)
        return label

    def make_variable(self, kind, place=PRIVATE, *first):
        return self.add_global(59, place, *first, result=self.declare(32, place, kind))

    def finish(self, result):
        """The bytes of the module, whose shader gives this number."""
        colour = self.emit(80, self.vector, *[result] * 4)
        self.body += encode(62, self.output, colour) + encode(253) + encode(56)
        kind = self.declare(33, self.void)
        head = [*encode(17, 1), *encode(11, self.library, *encode_text('GLSL.std.450')), *encode(14, 0, 1),
                *encode(15, 4, self.main, *encode_text('main'), self.input, self.output), *encode(16, self.main, 7)]
        return self.pack(head, self.decorations, self.globals, encode(54, self.void, self.main, 0, kind), self.body, self.functions)


def chain(step, start='x'):
    """One instruction behind the other, each with the result of the last."""
    def write(size):
        m = Module()
        value = getattr(m, start)
        for k in range(size):
            value = step(m, value, k)
        return m.finish(value if start == 'x' else m.emit(81, m.float, value, 0))
    return write


def chain_in(make_type, path):
    """The same value again and again, with another number in it."""
    def write(size):
        m = Module()
        kind = make_type(m, size)
        value = m.emit(1, kind)
        for k in range(size):
            value = m.emit(82, kind, m.x, value, *path(k))
        return m.finish(m.emit(81, m.float, value, *path(0)))
    return write


def write_phis(size):
    m = Module()
    value, label = m.x, m.label
    for k in range(size):
        test = m.emit(LESS, m.bool, value, m.x)
        inside, behind = m.new_id(), m.new_id()
        m.body += encode(247, behind, 0) + encode(250, test, inside, behind)
        m.start_block(inside)
        other = m.emit(MULTIPLY, m.float, value, m.x)
        m.body += encode(249, behind)
        m.start_block(behind)
        value, label = m.emit(245, m.float, value, label, other, inside), behind
    return m.finish(value)


def write_wide_phis(size):
    """Many values that live through one selection."""
    m = Module()
    firsts = [m.emit(MULTIPLY, m.float, m.x, m.declare(CONSTANT, 0x40000000 + k, result=m.float)) for k in range(size)]
    inside, behind = m.new_id(), m.new_id()
    test = m.emit(LESS, m.bool, m.x, m.one)
    m.body += encode(247, behind, 0) + encode(250, test, inside, behind)
    m.start_block(inside)
    others = [m.emit(ADD, m.float, value, m.x) for value in firsts]
    m.body += encode(249, behind)
    m.start_block(behind)
    phis = [m.emit(245, m.float, a, m.label, b, inside) for a, b in zip(firsts, others)]
    value = phis[0]
    for phi in phis:
        value = m.emit(ADD, m.float, value, phi)
    return m.finish(value)


def write_switch(size):
    m = Module()
    labels, behind = [m.new_id() for _ in range(size)], m.new_id()
    cases = [word for k, label in enumerate(labels) for word in (k, label)]
    m.body += encode(247, behind, 0) + encode(251, m.i, behind, *cases)
    incoming = [m.x, m.label]
    for k, label in enumerate(labels):
        m.start_block(label)
        incoming += [m.emit(MULTIPLY, m.float, m.x, m.declare(CONSTANT, 0x40000000 + k, result=m.float)), label]
        m.body += encode(249, behind)
    m.start_block(behind)
    return m.finish(m.emit(245, m.float, *incoming))


def nest_type(m, size, copies, lengths=None):
    """(the type, how deep it is): structures of structures, or arrays of arrays."""
    kind = m.float
    for _ in range(size):
        kind = m.add_global(28, kind, m.number(lengths)) if lengths else m.add_global(30, *[kind] * copies)
    return kind


def move_nested(copies, lengths=None, moves=4):
    """Whole values of such a type are loaded and stored."""
    def write(size):
        m = Module()
        depth = size if copies == 1 and lengths in (None, 1) else size.bit_length() - 1
        kind = nest_type(m, depth, copies, lengths)
        a, b = m.make_variable(kind), m.make_variable(kind)
        path = [m.number(0)] * depth
        place = m.emit(65, m.declare(32, PRIVATE, m.float), a, *path)
        m.body += encode(62, place, m.x)
        for _ in range(moves):
            m.body += encode(62, b, m.emit(61, kind, a))
            m.body += encode(62, a, m.emit(61, kind, b))
        return m.finish(m.emit(61, m.float, place))
    return write


def write_doubled_constant(size):
    """Each constant is made of the one before it, twice."""
    m = Module()
    kind, value, path = m.float, m.one, []
    for _ in range(size.bit_length() - 1):
        kind = m.add_global(30, kind, kind)
        value = m.add_global(COMPOSITE, value, value, result=kind)
        path.append(m.number(0))
    variable = m.make_variable(kind, PRIVATE, value)
    place = m.emit(65, m.declare(32, PRIVATE, m.float), variable, *path)
    m.body += encode(62, place, m.x)
    other = m.make_variable(kind)
    m.body += encode(62, other, m.emit(61, kind, variable))
    return m.finish(m.emit(61, m.float, m.emit(65, m.declare(32, PRIVATE, m.float), other, *path)))


def write_calls(size):
    """Each function calls the one before it twice."""
    m = Module()
    kind, last = m.declare(33, m.float, m.float), None
    for _ in range(size.bit_length()):
        new, argument = m.new_id(), m.new_id()
        m.functions += encode(54, m.float, new, 0, kind) + encode(55, m.float, argument) + encode(248, m.new_id())
        value = argument
        for _ in range(2):
            result = m.new_id()
            m.functions += encode(57, m.float, result, last, value) if last else encode(MULTIPLY, m.float, result, value, argument)
            value = result
        m.functions += encode(254, value) + encode(56)
        last = new
    return m.finish(m.emit(57, m.float, last, m.x))


def write_loops(is_nested):
    """Loops that carry a number in a phi."""
    def write(size):
        m = Module()
        open_loops = []

        def close(value):
            head, next_round, behind, old, new = open_loops.pop()
            m.body += encode(249, next_round)
            m.start_block(next_round)
            m.body += encode(ADD, m.float, new, value, m.x) + encode(249, head)
            m.start_block(behind)
            return old, behind

        value, before = m.x, m.label
        for _ in range(size):
            head, body, next_round, behind, old, new = (m.new_id() for _ in range(6))
            m.body += encode(249, head)
            m.start_block(head)
            m.body += encode(245, m.float, old, value, before, new, next_round)
            test = m.emit(LESS, m.bool, old, m.one)
            m.body += encode(246, behind, next_round, 0) + encode(250, test, body, behind)
            m.start_block(body)
            open_loops.append((head, next_round, behind, old, new))
            value, before = (old, body) if is_nested else close(old)
        while open_loops:
            value, before = close(value)
        return m.finish(value)
    return write


DOUBLINGS = 28  # more numbers have no place in SPIR-V's memory


def use_large_variable(size):
    m = Module()
    depth = min(size, DOUBLINGS)
    place = m.emit(65, m.declare(32, PRIVATE, m.float), m.make_variable(nest_type(m, depth, 2)), *[m.number(0)] * depth)
    m.body += encode(62, place, m.x)
    return m.finish(m.emit(61, m.float, place))


def use_large_value(size):
    """Each structure is put together of the last one, twice."""
    m = Module()
    depth, kind, value = min(size, DOUBLINGS), m.float, m.x
    for _ in range(depth):
        kind = m.add_global(30, kind, kind)
        value = m.emit(80, kind, value, value)
    return m.finish(m.emit(81, m.float, value, *[0] * depth))


def move_empty(size):
    m = Module()
    kind = m.add_global(28, m.add_global(30), m.number(min(size ** 3, 1 << 30)))
    variable = m.make_variable(kind)
    m.body += encode(62, variable, m.emit(61, kind, m.make_variable(kind)))
    return m.finish(m.x)


def make_table(m, size, opcode=COMPOSITE):
    """An array of two numbers in turn: (its type, its value)."""
    kind = m.declare(28, m.float, m.number(size))
    numbers = [(m.one, m.declare(CONSTANT, 0x40000000, result=m.float))[k % 2] for k in range(size)]
    return kind, m.add_global(COMPOSITE, *numbers, result=kind) if opcode == COMPOSITE else m.emit(opcode, kind, *numbers)


def write_table(size):
    """The shader puts it together."""
    m = Module()
    return m.finish(m.emit(81, m.float, make_table(m, size, 80)[1], 0))


def write_table_argument(size):
    """The function takes it with medium precision."""
    m = Module()
    kind, table = make_table(m, size)
    function, argument, result = (m.new_id() for _ in range(3))
    m.decorate(argument, 0)
    m.functions += (encode(54, m.float, function, 0, m.declare(33, m.float, kind)) + encode(55, kind, argument) + encode(248, m.new_id())
                    + encode(81, m.float, result, argument, 0) + encode(254, result) + encode(56))
    return m.finish(m.emit(57, m.float, function, table))


def write_names(size):
    m = Module()
    for k in range(size):
        m.decorate(m.declare(CONSTANT, k, result=m.int), 0)
    return m.finish(m.x)


def write_variables(size):
    m = Module()
    value = m.x
    for k in range(size):
        variable = m.make_variable(m.vector)
        m.body += encode(62, variable, m.v)
        value = m.emit(ADD, m.float, value, m.emit(81, m.float, m.emit(61, m.vector, variable), k % 4))
    return m.finish(value)


def write_specialized(size):
    m = Module()
    value = m.add_global(50, 7, result=m.int)
    m.decorate(value, 1, 0)
    for k in range(size):
        value = m.add_global(52, 128 if k % 2 else 132, value, m.number(k + 3), result=m.int)
    return m.finish(m.emit(111, m.float, value))


UNARY = [*range(1, 7), 8, *range(10, 25), *range(27, 33), 66, 69]  # of GLSL.std.450: one number in, one out

MODULES = {
    'chain of sums': chain(lambda m, x, k: m.emit(ADD, m.float, x, m.x)),
    'chain of products': chain(lambda m, x, k: m.emit(MULTIPLY, m.float, x, x)),
    'chain of copies': chain(lambda m, x, k: m.emit(83, m.float, x)),
    'chain of selections': chain(lambda m, x, k: m.emit(169, m.float, m.emit(LESS, m.bool, x, m.x), x, m.one)),
    'chain of shuffles': chain(lambda m, v, k: m.emit(79, m.vector, v, m.v, k % 4, 4, 5, 1), 'v'),
    'chain of inserted components': chain(lambda m, v, k: m.emit(82, m.vector, m.x, v, k % 4), 'v'),
    'chain of components inserted somewhere': chain(lambda m, v, k: m.emit(78, m.vector, v, m.x, m.i), 'v'),
    'chain of components from somewhere': chain(lambda m, x, k: m.emit(77, m.float, m.emit(80, m.vector, x, x, m.x, x), m.i)),
    'numbers put into a structure': chain_in(lambda m, n: m.add_global(30, *[m.float] * n), lambda k: [k]),
    'numbers put into an array': chain_in(lambda m, n: m.add_global(28, m.float, m.number(n)), lambda k: [k]),
    'numbers put into a matrix': chain_in(lambda m, n: m.matrix, lambda k: [k // 4 % 4, k % 4]),
    'phis': write_phis,
    'phis side by side': write_wide_phis,
    'cases with a phi': write_switch,
    'loops': write_loops(False),
    'loops in one another': write_loops(True),
    'structures in one another': move_nested(1),
    'structures twice in one another': move_nested(2),
    'arrays in one another': move_nested(1, 1),
    'arrays twice in one another': move_nested(1, 2),
    'variable with many millions of numbers': use_large_variable,
    'value with many millions of numbers': use_large_value,
    'empty structures in an array': move_empty,
    'constants twice in one another': write_doubled_constant,
    'table': write_table,
    'table for a medium parameter': write_table_argument,
    'functions that call twice': write_calls,
    'decorations': write_names,
    'variables': write_variables,
    'specialization constants': write_specialized,
}
for number in UNARY:
    MODULES[f'chain of function {number}'] = chain(lambda m, x, k, number=number: m.emit(12, m.float, m.library, number, x))
