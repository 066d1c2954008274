"""Writes functions in C that compute with vectors of 2 to 16 elements of all types. They are valid C and OpenCL C.

Floats are whole numbers that a half holds, too; this computer takes floats for halves.
"""
import kernel_parts

LENGTHS = [2, 3, 4, 4, 8, 16]
INTEGERS = [f'{sign}int{bits}' for sign in ('', 'u') for bits in (8, 16, 32, 64)]

TYPES = """
#ifdef GPU
#pragma OPENCL EXTENSION cl_khr_fp16 : enable
typedef half half_t;
#define TAKE_AS(vector, type) __builtin_astype(vector, type)
#else
typedef float half_t;
#define TAKE_AS(vector, type) (type)(vector)
#endif
typedef float float_t;
""" + ''.join(f'typedef {kind}_t {kind}x{n} __attribute__((ext_vector_type({n})));\n'
              f'typedef {kind}x{n} {kind}x{n}_anywhere __attribute__((aligned(1)));\n'
              for kind in INTEGERS + ['float', 'half'] for n in sorted(set(LENGTHS)))


class Vector:
    def __init__(self, name, kind, length):
        self.name, self.kind, self.length = name, kind, length
        self.type = f'{kind}x{length}'
        self.is_integer = 'int' in kind
        self.bits = int(kind.split('int')[1]) if self.is_integer else 0


class Parts(kernel_parts.Parts):
    """The vectors of a function have one length, or two where one is half of the other."""

    def write(self, results):
        texts = [kernel_parts.PLACES, TYPES]
        for number in range(results):
            self.vectors, self.lines, self.helpers = [], [], []
            self.length = self.pick(*LENGTHS)
            for _ in range(self.random.randint(2, 4)):
                self.declare(self.pick(*INTEGERS, 'float', 'half'))
            for _ in range(self.random.randint(3, 12)):
                self.lines.append(self.statement(2))
            sums = ''.join(f'  for (int i = 0; i < {v.length}; ++i) sum = mix(sum, {self.to_integer(v, "i")});\n'
                           for v in self.vectors)
            if self.random.random() < 0.5:  # by names instead of a loop
                sums = ''.join(f'  sum = mix(sum, {self.to_integer(v, i)});\n' for v in self.vectors for i in range(v.length))
            texts += [*self.helpers, f'static uint32_t part{number}(GLOBAL const uint32_t *in) {{\n  uint32_t sum = 0;\n'
                      + '\n'.join(self.lines) + f'\n{sums}  return sum;\n}}\n']
        return ''.join(texts)

    @staticmethod
    def to_integer(v, index):
        return f'{v.name}[{index}]' if v.is_integer else f'(int32_t){v.name}[{index}]'

    def scalar(self, v):
        """A number for an element."""
        return f'({v.kind}_t){self.input()}' if v.is_integer else f'({v.kind}_t)({self.input()} & 7)'

    def declare(self, kind):
        v = Vector(self.name('v'), kind, self.length)
        size = v.bits * v.length // 8
        if v.is_integer and v.length != 3 and size <= 32 and self.random.random() < 0.4:
            # Eight words lie there.
            value = f'*(GLOBAL const {v.type}_anywhere *)((GLOBAL const char *)in + {self.random.randint(0, (32 - size) // 4) * 4})'
        else:
            value = '{' + ', '.join(self.scalar(v) for _ in range(v.length)) + '}'
        self.lines.append(f'  {v.type} {v.name} = {value};')
        self.vectors.append(v)
        return v

    def convert(self, v, to):
        """The elements of v as those of another vector."""
        if v.kind == to.kind:
            return v.name
        if not to.is_integer and v.is_integer:
            return f'__builtin_convertvector({v.name} & ({v.kind}_t)7, {to.type})'
        return f'__builtin_convertvector({v.name}, {to.type})'

    def limit(self, v, value):
        """Floats stay small whole numbers, and so exact."""
        if v.is_integer:
            return value
        return f'__builtin_convertvector(__builtin_convertvector({value}, int32x{v.length}) & 7, {v.type})'

    def order(self, v):
        letters = '0123456789abcdef'[:v.length]
        return ''.join(self.pick(*letters) for _ in letters)

    def expression(self, v):
        """A new value for v."""
        other = self.convert(self.pick(*self.vectors), v)
        another = self.convert(self.pick(*self.vectors), v)
        scalar = self.scalar(v)
        if v.length != 3 and self.random.random() < 0.15:
            half = f'{v.name}.{self.pick("lo", "hi", "even", "odd")}'
            return self.limit(v, f'({v.type}){{{", ".join(f"({half})[{i}]" if v.length > 2 else half for i in range(v.length // 2))}, '
                                 f'{", ".join([scalar] * (v.length // 2))}}}')
        forms = [f'{other} + {another}', f'{other} - {another}', f'{other} * {another}', f'{v.name} * {another} + {other}',
                 f'{v.name}.s{self.order(v)}', f'{v.name}.s{self.order(v)} + {other}', f'{other} * {scalar}', f'-{v.name}']
        if v.is_integer:
            one = f'({v.kind}_t)1'
            signed = f'int{v.bits}x{v.length}'
            chosen = f'TAKE_AS({v.name} {self.pick("<", "==", ">=")} ({other}), {v.type})'
            forms += [f'{other} & {another}', f'{other} ^ {another}', f'{other} | ~{v.name}',
                      f'{v.name} << ({other} & ({v.kind}_t){v.bits - 1})', f'{v.name} >> ({other} & ({v.kind}_t){v.bits - 1})',
                      f'{other} / (({another} & ({v.kind}_t)15) + {one})', f'{other} % (({another} & ({v.kind}_t)31) + {one})',
                      f'({chosen} & ({other})) | (~{chosen} & ({another}))', f'TAKE_AS(TAKE_AS({v.name}, {signed}) > ({signed})0, {v.type})']
        return self.limit(v, self.pick(*forms))

    def index(self, v):
        return f'{self.input()} % {v.length}' if self.random.random() < 0.6 else str(self.random.randrange(v.length))

    def statement(self, depth):
        v = self.pick(*self.vectors)
        change = f'{v.name} = {self.expression(v)};'
        kind = self.random.random()
        if kind < 0.15:
            return f'  {v.name}[{self.index(v)}] = {self.scalar(v)};'
        if kind < 0.25 and depth:
            inner = ' '.join(self.statement(depth - 1).strip() for _ in range(self.random.randint(1, 3)))
            return f'  for (uint32_t i{depth} = 0; i{depth} < {self.pick("3", f"({self.input()} & 7)")}; ++i{depth}) {{ {inner} }}'
        if kind < 0.35 and depth:
            inner = ' '.join(self.statement(depth - 1).strip() for _ in range(self.random.randint(1, 2)))
            return f'  if ({self.input()} & {self.pick(1, 2, 4)}) {{ {inner} }}'
        if kind < 0.42:
            table, length = self.name('t'), self.random.randint(2, 6)
            return (f'  {{ {v.type} {table}[{length}]; for (int i = 0; i < {length}; ++i) {table}[i] = {v.name} + ({v.kind}_t)i; '
                    f'{table}[{self.input()} % {length}] = {v.name}; {v.name} = {self.limit(v, f"{table}[{self.input()} % {length}]")}; }}')
        if kind < 0.5:
            function = self.name('f')
            self.helpers.append(f'{self.pick("", "NEVER_INLINE ")}static {v.type} {function}({v.type} a, {v.type} b) '
                                f'{{ return {self.limit(v, self.pick("a * b + a", "a - b", "b.s" + self.order(v)))}; }}\n')
            return f'  {v.name} = {function}({v.name}, {self.convert(self.pick(*self.vectors), v)});'
        return '  ' + change
