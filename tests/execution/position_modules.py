"""The SPIR-V modules of random_positions.py. All read the products of matrices that the position needs, as behind tools that
have merged equal values, or from variables."""
import random

from spirv_writer import ModuleWriter, encode, encode_text

INPUT, OUTPUT, UNIFORM, FUNCTION = 1, 3, 2, 7
ROW, COLUMN, PRODUCT = 144, 145, 146  # vector * matrix, matrix * vector, matrix * matrix
MATRICES, VECTORS = ['projection', 'view', 'model'], ['a', 'b']
TEST = 'input v_loc0 f32 {}\ninput v_loc1 f32 {}\nuniform 0.0 f32 {}\nresult gl_Position i32 8 * ?\n'


class Module(ModuleWriter):
    """Values go by their names. A matrix in a variable is read again each time."""

    def __init__(self, chance):
        super().__init__()
        self.random = chance
        self.float = self.declare(22, 32)
        self.vector = self.declare(23, self.float, 4)
        self.matrix = self.declare(24, self.vector, 4)
        self.int, self.bool = self.declare(21, 32, 0), self.declare(20)
        self.numbers = [self.declare(43, i, result=self.int) for i in range(4)]
        block = self.declare(30, *[self.matrix] * len(MATRICES))
        self.decorate(block, 2)
        for i in range(len(MATRICES)):
            for words in ([35, 64 * i], [5], [7, 16]):
                self.decorate_member(block, i, *words)
        uniforms = self.add_variable(UNIFORM, block, (34, 0), (33, 0))
        inputs = [self.add_variable(INPUT, self.vector, (30, i)) for i in range(len(VECTORS))]
        self.position = self.add_variable(OUTPUT, self.vector, (11, 0))
        self.other = self.add_variable(OUTPUT, self.vector, (30, 0))
        self.interface = [*inputs, self.position, self.other]
        self.variables, self.vectors = {}, list(VECTORS)
        self.values = {name: self.emit(61, self.matrix, self.emit(65, self.declare(32, UNIFORM, self.matrix), uniforms, number))
                       for name, number in zip(MATRICES, self.numbers)}
        self.matrices = list(self.values)
        self.values.update((name, self.emit(61, self.vector, variable)) for name, variable in zip(VECTORS, inputs))
        self.store(self.other, self.values['a'])

    def store(self, variable, value):
        self.body += encode(62, variable, value)

    def begin_block(self, label):
        self.body += encode(249, label) + encode(248, label)

    def read(self, name):
        return self.emit(61, self.matrix, self.variables[name]) if name in self.variables else self.values[name]

    def compute(self, name, opcode, a, b, is_in_variable=False):
        is_matrix = opcode == PRODUCT
        self.values[name] = self.emit(opcode, self.matrix if is_matrix else self.vector, self.read(a), self.read(b))
        (self.matrices if is_matrix else self.vectors).append(name)
        if is_in_variable:
            self.variables[name] = self.add_local(self.matrix)
            self.store(self.variables[name], self.values[name])

    def add_product(self, matrix, vector):
        """Adds a vector to the other result."""
        opcode, *operands = self.random.choice([(COLUMN, self.read(matrix), vector), (ROW, vector, self.read(matrix))])
        self.store(self.other, self.emit(129, self.vector, self.emit(61, self.vector, self.other),
                                         self.emit(opcode, self.vector, *operands)))

    def write_branch(self, matrix, vector):
        inside, behind = self.new_id(), self.new_id()
        x, y = (self.emit(81, self.float, vector, i) for i in range(2))
        condition = self.emit(184, self.bool, x, y)
        self.body += encode(247, behind, 0) + encode(250, condition, inside, behind) + encode(248, inside)
        self.add_product(matrix, vector)
        self.begin_block(behind)

    def write_loop(self, matrix, vector):
        head, inside, again, behind = (self.new_id() for _ in range(4))
        counter = self.add_local(self.int)
        self.store(counter, self.numbers[0])
        self.begin_block(head)
        self.body += encode(246, behind, again, 0)
        self.begin_block(inside)
        self.add_product(matrix, vector)
        self.begin_block(again)
        count = self.emit(128, self.int, self.emit(61, self.int, counter), self.numbers[1])
        self.store(counter, count)
        self.body += encode(250, self.emit(176, self.bool, count, self.numbers[3]), head, behind) + encode(248, behind)

    def write_other(self):
        r, way = self.random, self.random.randrange(5)
        matrix, vector = r.choice(self.matrices), self.values[r.choice(self.vectors)]
        if way == 0:
            for _ in range(r.randint(1, 5)):
                self.add_product(matrix, self.emit(61, self.vector, self.other))
        elif way == 1 and matrix in self.variables:
            column = self.emit(65, self.declare(32, FUNCTION, self.vector), self.variables[matrix], r.choice(self.numbers))
            self.store(self.other, self.emit(61, self.vector, column))
        elif way == 1:
            self.store(self.other, self.emit(81, self.vector, self.read(matrix), r.randrange(4)))
        elif way == 2:
            self.values['other'] = self.emit(PRODUCT, self.matrix, self.read(matrix), self.read(r.choice(self.matrices)))
            self.add_product('other', vector)
        elif way == 3:
            self.write_branch(matrix, vector)
        else:
            self.write_loop(matrix, vector)

    def finish(self, position):
        self.store(self.position, self.values[position])
        void, main = self.declare(19), self.new_id()
        kind = self.declare(33, void)
        return self.pack(encode(17, 1), encode(14, 0, 1), encode(15, 0, main, *encode_text('main'), *self.interface), self.decorations,
                         self.globals, encode(54, void, main, 0, kind), encode(248, self.new_id()), self.locals, self.body,
                         encode(253), encode(56))


def write_modules(seed, count):
    """The first one has nothing but its position. All have the test that is returned behind them."""
    r = random.Random(seed)
    steps, matrices, vectors = [], list(MATRICES), list(VECTORS)
    for i in range(r.randint(1, 3)):
        steps.append((f'm{i}', PRODUCT, r.choice(matrices), r.choice(matrices[-2:]), r.random() < 0.5))
        matrices.append(f'm{i}')
    for i in range(r.randint(1, 3)):
        matrix, vector = r.choice(matrices[2:]), r.choice(vectors)
        steps.append((f'v{i}', *r.choice([(COLUMN, matrix, vector), (ROW, vector, matrix)])))
        vectors.append(f'v{i}')
    steps.append(('sum', 129, vectors[-1], r.choice(vectors[2:])))
    modules = []
    for i in range(count):
        module = Module(r)
        for step in steps:
            module.compute(*step)
            for _ in range(r.randint(0, 2) if i else 0):
                module.write_other()
        modules.append(module.finish('sum'))
    return modules, TEST.format(*(' '.join(f'{r.uniform(-1.5, 1.5):.4f}' for _ in range(size)) for size in (8, 8, 48)))
