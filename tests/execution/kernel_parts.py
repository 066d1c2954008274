"""Writes functions in C that do what kernels of every day do with arrays, tables, structures and sums.

Each gets a row of random numbers and gives one. They are valid C and OpenCL C: the macros below say where tables and
variables of the program are.
"""

PLACES = """
#ifdef GPU
#define GLOBAL global
#define TABLE constant
#else
#define GLOBAL
#define TABLE const
#endif
#define NEVER_INLINE __attribute__((noinline))
static uint32_t mix(uint32_t sum, uint64_t value) { return sum * 31 + (uint32_t)value + (uint32_t)(value >> 32) * 7; }
"""

INPUTS = 8  # numbers that a part gets
WIDTHS = [8, 16, 32, 32, 32, 64]


class Parts:
    def __init__(self, random):
        self.random, self.number = random, 0

    def pick(self, *choices):
        return self.random.choice(choices)

    def name(self, letter):
        self.number += 1
        return f"{letter}{self.number}"

    def integer(self):
        """A type and the number of its bits."""
        bits = self.random.choice(WIDTHS)
        return f"{self.pick('', 'u')}int{bits}_t", bits

    def literal(self, bits):
        value = self.random.getrandbits(self.pick(bits, bits, 7, 3))
        return f"{value}u" if bits < 64 else f"{value}ul"

    def length(self):
        return self.pick(self.random.randint(1, 8), self.random.randint(1, 40), self.random.randint(40, 130),
                         self.random.randint(1, 400))

    def values(self, bits, count):
        """Initial values; those behind the last one that is given are 0."""
        if self.pick(0, 0, 1):
            count = self.random.randint(1, count)
        if self.pick(0, 0, 0, 1):
            return "{" + ", ".join([self.literal(bits)] * count) + "}"
        return "{" + ", ".join(self.literal(bits) for _ in range(count)) + "}"

    def input(self):
        return f"in[{self.random.randrange(INPUTS)}]"

    def change(self, place):
        """A statement that changes a number."""
        return f"{place} {self.pick('+', '^', '*', '-')}= {self.input()};"

    def passes(self, kind, array, length):
        """Statements that read or change an array from its start to its end, or sums of it."""
        other = self.name("b")
        return self.pick(
            "",
            f"for (int i = 0; i < {length}; ++i) sum = mix(sum, {array}[i]);",
            f"for (int i = 0; i < {length}; ++i) if ({array}[i] & {self.pick(1, 2, 4)}) {array}[i] ^= {self.input()};",
            f"for (int i = {length - 1}; i > 0; --i) {array}[i] += {array}[i - 1];",
            f"for (unsigned i = 0; i < {self.input()} % {length + 1}; ++i) {array}[i] = ~{array}[i];",
            f"{kind} {other}[{length}] = {{0}};\n"
            f"  for (int i = 0; i < {length}; ++i) if ({array}[i] > 5) {other}[i] = {array}[i] * 3;\n"
            f"  for (int i = 0; i < {length}; ++i) sum += {other}[i];",
            f"{kind} most = {array}[0];\n"
            f"  for (int i = 1; i < {length}; ++i) most = {array}[i] > most ? {array}[i] : most;\n  sum ^= most;")

    # Each kind gives the lines in front of the function, and those in it.

    def private_array(self):
        (kind, bits), n, array = self.integer(), self.length(), self.name("a")
        return "", f"""{kind} {array}[{n}] = {self.values(bits, n)};
  {self.change(f"{array}[{self.input()} % {n}]")}
  {self.passes(kind, array, n)}
  sum = mix(sum, {array}[{self.input()} % {n}]);
  sum = mix(sum, {array}[{self.input()} % {n}]);"""

    def table(self):
        """Also read in another width than it was written."""
        (kind, bits), n, table = self.integer(), self.length(), self.name("t")
        other, other_bits = self.integer()
        reads = f"sum = mix(sum, {table}[{self.input()} % {n}]);\n"
        if n * bits >= other_bits and self.pick(0, 1):
            count = n * bits // other_bits
            reads += f"  sum = mix(sum, ((TABLE {other} *){table})[{self.input()} % {count}]);"
        return (f"static TABLE {kind} {table}[{n}] __attribute__((aligned(8))) = {self.values(bits, n)};",
                reads + f"\n  for (int i = 0; i < {n}; i += {self.random.randint(1, 9)}) sum = mix(sum, {table}[i]);")

    def copied_table(self):
        """A structure with an array, from a table into a variable."""
        (kind, bits), n, table, array = self.integer(), self.length(), self.name("t"), self.name("a")
        return (f"struct S{table} {{ {self.pick('int8_t before;', '')} {kind} all[{n}]; }};\n"
                f"static TABLE struct S{table} {table}[2] = {{{{.all = {self.values(bits, n)}}}, "
                f"{{.all = {self.values(bits, n)}}}}};",
                f"""struct S{table} {array} = {table}[{self.input()} % 2];
  {self.change(f"{array}.all[{self.input()} % {n}]")}
  {self.passes(kind, array + ".all", n)}
  sum = mix(sum, {array}.all[{self.input()} % {n}]);""")

    def address_tables(self):
        """Two tables with addresses of the same values."""
        (kind, bits), n = self.integer(), self.random.randint(2, 6)
        values = [self.name("v") for _ in range(n)]
        lines = [f"static TABLE {kind} {v}[] = {self.values(bits, 3)[:-1]}, 0, 0, 0}};" for v in values]
        tables = [self.name("t") for _ in range(self.random.randint(1, 2))]
        body = []
        for table in tables:
            places = [f"{self.random.choice(values)} + {self.random.randrange(3)}" for _ in range(self.random.randint(1, 9))]
            lines.append(f"static TABLE {kind} *TABLE {table}[] = {{{', '.join(places)}}};")
            body.append(f"sum = mix(sum, {table}[{self.input()} % {len(places)}][{self.input()} % 2]);")
        return "\n".join(lines), "\n  ".join(body)

    def strings(self):
        words = [self.random.choice(["red", "green", "blue", "", "a longer word", "10%"]) for _ in range(self.random.randint(1, 7))]
        lines, body = [], []
        for table in [self.name("t") for _ in range(self.random.randint(1, 2))]:
            self.random.shuffle(words)
            texts = ", ".join(f'"{word}"' for word in words)
            lines.append(f"static TABLE char *TABLE {table}[] = {{{texts}}};")
            body.append(f"for (TABLE char *c = {table}[{self.input()} % {len(words)}]; *c; ++c) sum = mix(sum, *c);")
        return "\n".join(lines), "\n  ".join(body)

    def variables(self):
        """Variables of the program, also reached by pointers that lead to private ones as well."""
        (kind, bits), n = self.integer(), self.length()
        variable, pointers, array, pointer = self.name("g"), self.name("g"), self.name("a"), self.name("p")
        places = ", ".join(f"&{variable}[{self.random.randrange(n)}]" for _ in range(self.random.randint(1, 5)))
        count = places.count("&")
        return (f"static {kind} {variable}[{n}] = {self.values(bits, n)};\nstatic {kind} *{pointers}[] = {{{places}}};",
                f"""{kind} {array}[4] = {self.values(bits, 4)};
  {kind} *{pointer} = {self.input()} & 1 ? &{array}[{self.input()} % 4] : {pointers}[{self.input()} % {count}];
  {self.change("*" + pointer)}
  {self.change(f"{variable}[{self.input()} % {n}]")}
  if ({pointer} == ({kind} *)&{variable}[{self.random.randrange(n)}]) sum += 9;
  if ({pointer} != ({kind} *)&{array}[{self.random.randrange(4)}]) sum += 5;
  {self.passes(kind, variable, n)}
  sum = mix(sum, {array}[{self.input()} % 4]);
  sum = mix(sum, *{pointers}[{self.input()} % {count}]);
  sum = mix(sum, {variable}[{self.input()} % {n}]);""")

    def neighbours(self):
        """Elements that follow one another, of two arrays, read and written in turn, behind a loop."""
        (kind, bits), arrays, place = self.integer(), [self.name("g"), self.name("g")], self.name("i")
        values = [self.name("n") for _ in range(3)]
        element = lambda: f"{self.pick(*arrays, arrays[0])}[{place} + {self.random.randrange(4)}]"
        steps = [self.pick(f"{element()} = {self.pick(*values)};", f"{self.pick(*values)} {self.pick('+', '-', '^')}= {element()};")
                 for _ in range(self.random.randint(4, 16))]
        return ("\n".join(f"static {kind} {a}[8] = {self.values(bits, 8)};" for a in arrays),
                "\n  ".join([f"{kind} {v} = {self.input()};" for v in values] + [
                    f"uint32_t {place} = {self.input()} % 5;",
                    f"for (uint32_t i = 0; i < {self.input()} % 9; ++i) {arrays[0]}[i % 8] ^= i;", *steps,
                    f"for (int i = 0; i < 8; ++i) sum = mix(mix(sum, {arrays[0]}[i]), {arrays[1]}[i]);",
                    *(f"sum = mix(sum, {v});" for v in values)]))

    def members(self, count):
        """The members of a structure, some of them bit-fields."""
        rows = []
        for m in range(count):
            kind, bits = self.integer()
            width = f" : {self.random.randint(1, bits)}" if self.pick(0, 0, 1, 1, 1) else ""
            rows.append(f"{kind} m{m}{width};")
        return rows

    def structures(self):
        """Structures that functions take and return by value."""
        kind, count = self.name("S"), self.random.randint(1, 8)
        function, value, other = self.name("f"), self.name("s"), self.name("s")
        function_body = "\n  ".join(self.change(f"s.m{self.random.randrange(count)}") for _ in range(3))
        return (f"struct {kind} {{ {' '.join(self.members(count))} }};\n"
                f"{self.pick('NEVER_INLINE ', '')}static struct {kind} {function}(struct {kind} s, GLOBAL const uint32_t *in) {{\n"
                f"  {function_body}\n  return s;\n}}",
                f"struct {kind} {value} = {{{', '.join(self.input() for _ in range(count))}}}, {other}[2];\n"
                f"  {other}[0] = {function}({value}, in);\n  {other}[1] = {value};\n  {value} = {other}[{self.input()} % 2];\n  "
                + "\n  ".join(f"sum = mix(sum, {value}.m{m});" for m in range(count)))

    def closed_sum(self):
        """Sums and products of counters, which LLVM computes without the loop."""
        (kind, _), (counter, bits) = self.integer(), self.integer()
        total, limit = self.name("n"), self.random.choice([5, 20, 100])
        term = self.pick("i", "i * i", "i * i * i", f"i * {self.input()}", f"(i ^ {self.random.randrange(9)})",
                         f"i * (i + {self.input()})", f"{self.input()}")
        start = self.pick("0", f"({counter})({self.input()} % 7)")
        step = self.pick("++i", "++i", f"i += {self.random.randint(2, 5)}")
        return "", f"""{kind} {total} = {self.input()};
  for ({counter} i = {start}, end = {self.input()} % {limit}; i < end; {step}) {total} {self.pick('+', '+', '-', '^')}= {term};
  sum = mix(sum, {total});"""

    def cases(self):
        """A switch whose results LLVM puts into a table, or one that stays."""
        count, result = self.random.randint(3, 60), self.name("n")
        kind, bits = self.integer()
        rows = "\n".join(f"  case {n}: {result} = {self.literal(bits)}; break;" if self.pick(0, 1, 1, 1, 1) else
                         f"  case {n}: {self.change(result)} break;" for n in range(count))
        return "", f"""{kind} {result} = {self.literal(bits)};
  switch ({self.input()} % {count + 3}) {{
{rows}
  }}
  sum = mix(sum, {result});"""

    def constants(self):
        """Whether an address is 0 is known only behind the compiler."""
        variable, kind = self.name("g"), self.integer()[0]
        number = f"({self.integer()[0]})((uint64_t)(&{variable} == 0) {self.pick('^', '+', '|')} {self.literal(64)})"
        return (f"static {kind} {variable} = {self.literal(8)};",
                f"sum = mix(sum, {number});\n  {self.change(variable)}\n  sum = mix(sum, {variable});")

    def given_structure(self):
        """A structure that the kernel gets by value, and a function that reads or changes it. 64 bits come first, so that
        its members are at the same places on all computers."""
        counts = [self.random.randint(1, 9) for _ in range(3)]
        values = ", ".join(self.values(bits, count) for bits, count in zip((64, 32, 8), counts))
        change = self.pick("", f"given.words[{self.input()} % {counts[1]}] += {self.input()};")
        return f"""struct Given {{ int64_t longs[{counts[0]}]; uint32_t words[{counts[1]}]; int8_t bytes[{counts[2]}]; }};
#define GIVEN {{{values}}}
static uint32_t read_given(struct Given given, GLOBAL const uint32_t *in) {{
  uint32_t sum = mix(0, given.longs[{self.input()} % {counts[0]}]);
  {change}
  sum = mix(sum, given.words[{self.input()} % {counts[1]}]);
  return mix(sum, given.bytes[{self.input()} % {counts[2]}]);
}}
"""

    # A function whose variables of the program change, wants a work-group of one.
    KINDS = [private_array, private_array, table, copied_table, address_tables, strings, structures, closed_sum, cases]
    ALONE = [variables, constants, neighbours]

    def write(self, count, is_alone):
        """Functions part0 to part<count - 1>."""
        texts = []
        for n in range(count):
            before, body = self.random.choice(self.KINDS + self.ALONE * 2 * is_alone)(self)
            texts.append(f"{before}\nstatic uint32_t part{n}(GLOBAL const uint32_t *in) {{\n  uint32_t sum = 0;\n  {body}\n"
                         "  return sum;\n}\n")
        return PLACES + "\n".join(texts)
