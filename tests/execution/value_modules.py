"""Writes SPIR-V modules that apply one instruction to the rows of a buffer. For function_values.py and
exact_values.py.

A kind is a letter and a width: f32, f16, i8 to i64, u8 to u64, or bool. f32x2 is a vector of two.
"""
from spirv_writer import ModuleWriter, encode, encode_text

BOOL = 'bool'
READ, CONSTANT, CHOSEN = 'read', 'constant', 'chosen'  # forms of arguments: from a buffer, from the module, from the driver


def split_words(value, bits):
    """An integer as words of 32 bits, the lowest first."""
    return [value >> place & 0xFFFFFFFF for place in range(0, max(bits, 32), 32)] if bits > 32 else [value & 0xFFFFFFFF]


def get_bits(kind):
    return 1 if kind == BOOL else int(kind[1:].split('x')[0])


def count_components(kind):
    return int(kind[-1]) if 'x' in kind else 1


def count_words(kind):
    return (2 if get_bits(kind) == 64 else 1) * count_components(kind)


class Module(ModuleWriter):
    """With bounds each row ends with the lowest and the highest result that are right, as floats; for these the
    module writes -1. Otherwise it writes the results' words. Constants are those of `rows`."""

    def __init__(self, opcode, arguments, results, is_extended=False, is_relaxed=False, has_bounds=False, form=READ, rows=()):
        super().__init__()
        self.form, self.choices = form, []
        extended, main = self.new_id(), self.new_id()
        void, vector = self.declare(19), self.declare(23, self.type('u32'), 3)
        words = self.declare(29, self.type('u32'))
        block = self.declare(30, words)
        buffers = [self.add_global(59, 12, result=self.declare(32, 12, block)) for _ in range(2)]
        group = self.declare(59, 1, result=self.declare(32, 1, vector))
        self.buffers, self.element = buffers, self.declare(32, 12, self.type('u32'))

        size = sum(map(count_words, arguments)) + 2 * has_bounds
        result = self.type(results[0]) if len(results) == 1 else self.declare(30, *map(self.type, results))
        for number, row in enumerate([None] if form == READ else rows):
            place = self.constant(number) if row else self.emit(81, 'u32', self.emit(61, vector, group), 0)
            self.start, self.place = self.emit(132, 'u32', place, self.constant(size)), 0
            values = [self.make_constant(kind, row) if row else self.read(kind) for kind in arguments]
            bounds = [self.read('f32'), self.read('f32')] if has_bounds else None
            new = self.emit(12, result, extended, opcode, *values) if is_extended else self.emit(opcode, result, *values)
            if is_relaxed:
                self.decorate(new, 0)
            self.write(place, new, results, bounds)

        # All of them, whether it needs them or not: numbers of 8, 16 and 64 bits.
        capabilities = [w for c in (1, 9, 11, 22, 39) for w in encode(17, c)]
        self.decorate(words, 6, 4)
        self.decorate_member(block, 0, 35, 0)
        self.decorate(block, 2)
        self.decorate(group, 11, 26)
        for slot, buffer in enumerate(buffers):
            self.decorate(buffer, 34, 0)
            self.decorate(buffer, 33, slot)
        function_type = self.declare(33, void)
        self.code = [*capabilities, *encode(11, extended, *encode_text('GLSL.std.450')), *encode(14, 0, 1),
                     *encode(15, 5, main, *encode_text('main'), group), *encode(16, main, 17, 1, 1, 1), *self.decorations,
                     *self.globals, *encode(54, void, main, 0, function_type), *encode(248, self.new_id()), *self.body,
                     *encode(253), *encode(56)]

    def write(self, place, new, results, bounds):
        """Stores what has come out for a row."""
        parts = [new] if len(results) == 1 else [self.emit(81, kind, new, i) for i, kind in enumerate(results)]
        start, offset = self.emit(132, 'u32', place, self.constant(sum(map(count_words, results)))), 0
        for part, kind in zip(parts, results):
            for word in self.convert_to_words(part, kind):
                if bounds:
                    wide = part if kind == 'f32' else self.emit(115, 'f32', part)
                    fits = self.emit(167, BOOL, self.emit(190, BOOL, wide, bounds[0]), self.emit(188, BOOL, wide, bounds[1]))
                    bits = self.emit(199, 'u32', self.emit(124, 'u32', wide), self.constant(0x7FFFFFFF))
                    word = self.emit(169, 'u32', fits, self.constant(0xFFFFFFFF), bits)
                address = self.emit(65, self.element, self.buffers[1], self.constant(0),
                                    self.emit(128, 'u32', start, self.constant(offset)))
                self.body += encode(62, address, word)
                offset += 1

    def make_constant(self, kind, row):
        """The next argument of a row. Until the program is linked, chosen ones are 0."""
        if 'x' in kind:
            parts = [self.make_constant(kind[:-2], row) for _ in range(count_components(kind))]
            return self.add_global(51 if self.form == CHOSEN else 44, *parts, result=self.type(kind))
        words = row[self.place:self.place + count_words(kind)]
        self.place += len(words)
        if kind[0] == 'i' and get_bits(kind) < 32 and words[0] >> get_bits(kind) - 1:
            words = [words[0] - (1 << get_bits(kind))]
        if self.form == CONSTANT:
            return self.add_global(*([42 - bool(words[0])] if kind == BOOL else [43, *words]), result=self.type(kind))
        new = self.add_global(*([49] if kind == BOOL else [50, *[0] * len(words)]), result=self.type(kind))
        self.choices.append(words)
        self.decorate(new, 1, len(self.choices))
        return new

    def get_bytes(self):
        return self.pack(self.code)

    def type(self, kind):
        if 'x' in kind:
            return self.declare(23, self.type(kind[:-2]), count_components(kind))
        if kind == BOOL:
            return self.declare(20)
        return self.declare(22, get_bits(kind)) if kind[0] == 'f' else self.declare(21, get_bits(kind), kind[0] == 'i')

    def constant(self, value):
        return self.declare(43, value, result=self.type('u32'))

    def emit(self, opcode, kind, *operands):
        return super().emit(opcode, kind if isinstance(kind, int) else self.type(kind), *operands)

    def read(self, kind):
        if 'x' in kind:
            return self.emit(80, kind, *(self.read(kind[:-2]) for _ in range(count_components(kind))))
        words = []
        for _ in range(count_words(kind)):
            index = self.emit(128, 'u32', self.start, self.constant(self.place))
            words.append(self.emit(61, 'u32', self.emit(65, self.element, self.buffers[0], self.constant(0), index)))
            self.place += 1
        if kind == BOOL:
            return self.emit(171, BOOL, words[0], self.constant(0))
        unsigned = f'u{get_bits(kind)}'
        if len(words) == 2:
            value = self.emit(124, 'u64', self.emit(80, self.declare(23, self.type('u32'), 2), *words))
        else:
            value = words[0] if unsigned == 'u32' else self.emit(113, unsigned, words[0])
        return value if kind == unsigned else self.emit(124, kind, value)

    def convert_to_words(self, value, kind):
        if 'x' in kind:
            parts = [self.emit(81, kind[:-2], value, i) for i in range(count_components(kind))]
            return [word for part in parts for word in self.convert_to_words(part, kind[:-2])]
        if kind == BOOL:
            return [self.emit(169, 'u32', value, self.constant(1), self.constant(0))]
        unsigned = f'u{get_bits(kind)}'
        value = value if kind == unsigned else self.emit(124, unsigned, value)
        if unsigned == 'u64':
            pair = self.emit(124, self.declare(23, self.type('u32'), 2), value)
            return [self.emit(81, 'u32', pair, i) for i in (0, 1)]
        return [value if unsigned == 'u32' else self.emit(113, 'u32', value)]


def write_module(path, module, rows, expected):
    """Rows of arguments and of results, all as words."""
    def show(words):
        return ' '.join(str(w - 2 ** 32 if w >= 2 ** 31 else w) for row in words for w in row)
    choices = ''.join(f'constant {n} i32 {show([words])}\n' for n, words in enumerate(module.choices, 1))
    with open(path, 'wb') as file:
        file.write(module.get_bytes())
    with open(path + '.test', 'w') as file:
        file.write(f'groups {len(rows) if module.form == READ else 1} 1 1\n{choices}buffer 0.0 i32 {show(rows)}\n'
                   f'buffer 0.1 i32 {len(expected) * len(expected[0])} * 0\nresult 0.1 i32 {show(expected)}\n')
