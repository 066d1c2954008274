#!/usr/bin/env python3
"""Writes the shaders of random_shaders.py as SPIR-V, in forms that GLSL compilers choose and others, and
runs them. It can damage them too: then the compiler may refuse them, but not crash, hang or eat the memory.

  random_spirv.py FOLDER 1 200               writes the modules of these seeds with their tests
  random_spirv.py --run 1 200 [PROCESSES]    runs them; prints those that fail
  random_spirv.py --damage 1 200 [PROCESSES] [MODULE...]
                                             compiles damaged ones, or damaged copies of
                                             other modules; keeps the bad ones in damaged/

  ctest random_spirv: --run 1 40
"""
import os
import random
import re
import struct
import sys
import tempfile

import random_modules
import random_shaders
import seeds
from spirv_writer import ModuleWriter, encode, encode_text

TOKEN = re.compile(r'\s*(\d+\.\d+|\d+u?|\w+|<<|>>|<=|>=|==|!=|\+\+|.)')
TYPES = {random_shaders.name_type(kind, size): (kind, size)
         for kind in random_shaders.VECTORS for size in range(1, 5)}
LEVELS = [['|'], ['^'], ['&'], ['==', '!='], ['<', '>='], ['<<', '>>'], ['+', '-'], ['*', '/', '%']]
# Opcodes for floats, signed and unsigned numbers.
BINARY = {'+': (129, 128, 128), '-': (131, 130, 130), '*': (133, 132, 132), '/': (136, 135, 134),
          '%': (141, 138, 137), '&': (0, 199, 199), '|': (0, 197, 197), '^': (0, 198, 198),
          '<<': (0, 196, 196), '>>': (0, 195, 194), '<': (184, 177, 176), '>=': (190, 175, 174),
          '==': (180, 170, 170), '!=': (183, 171, 171)}
COMPARISONS = {name: sign for sign, name, _ in random_shaders.COMPARISONS}
# Numbers of the extended instructions, in the same order.
EXTENDED = {'abs': (4, 5, 5), 'sign': (6, 7, 7), 'floor': (8, 0, 0), 'ceil': (9, 0, 0), 'fract': (10, 0, 0),
            'min': (37, 39, 38), 'max': (40, 42, 41), 'clamp': (43, 45, 44), 'step': (48, 0, 0),
            'ldexp': (53, 0, 0), 'findLSB': (0, 73, 73), 'findMSB': (0, 74, 75)}
KINDS = ['float', 'int', 'uint']


class Writer(ModuleWriter):
    """Compiles the little of GLSL that random shaders use. Values are pairs of an id and a type."""

    def __init__(self, seed):
        super().__init__()
        source = random_shaders.Shader(seed).write()
        self.random = random.Random(seed)
        self.test = ''.join(f'{kind} 0.{slot} {words}\n' for slot, (kind, words) in enumerate(
            re.findall(r'// (buffer|result) \w+ (.*)', source)))
        sizes = re.findall(r'int [dr]\[(\d+)\]', source)
        self.tokens = TOKEN.findall(source[source.rindex('binding = 1'):].split('\n', 1)[1].strip())
        self.place, self.code = 0, []
        self.functions, self.buffers = {}, {}
        self.extended = self.new_id()
        number = self.type('int', 1)
        for slot, name in enumerate('dr'):
            array = self.add_global(28, number, self.constant('uint', int(sizes[slot])))
            block = self.add_global(30, array)
            variable = self.buffers[name] = self.add_global(59, 12, result=self.declare(32, 12, block))
            self.decorate(array, 6, 4)
            self.decorate_member(block, 0, 35, 0)
            for target, *words in (block, 2), (variable, 34, 0), (variable, 33, slot):
                self.decorate(target, *words)
        while self.place < len(self.tokens):
            self.write_function()
        main = self.functions['main'][0]
        self.head = [*encode(17, 1), *encode(11, self.extended, *encode_text('GLSL.std.450')), *encode(14, 0, 1),
                     *encode(15, 5, main, *encode_text('main')), *encode(16, main, 17, 1, 1, 1)]

    def get_bytes(self):
        return self.pack(self.head, self.decorations, self.globals, self.code)

    # Types and constants

    def type(self, kind, size):
        if size > 1:
            return self.declare(23, self.type(kind, 1), size)
        return self.declare(*{'bool': (20,), 'float': (22, 32), 'int': (21, 32, 1), 'uint': (21, 32, 0)}[kind])

    def constant(self, kind, value):
        if kind == 'bool':
            return self.declare(41 if value else 42, result=self.type(kind, 1))
        bits = struct.unpack('<I', struct.pack('<f', value))[0] if kind == 'float' else value & 0xFFFFFFFF
        return self.declare(43, bits, result=self.type(kind, 1))

    # Instructions

    def emit(self, opcode, kind, size, *operands):
        return super().emit(opcode, self.type(kind, size), *operands), (kind, size)

    def splat(self, value, size):
        number, (kind, old) = value
        return value if old == size else self.emit(80, kind, size, *[number] * size)

    def start_block(self, label):
        self.body += encode(248, label)
        self.block, self.ended = label, False

    def end_block(self, opcode, *operands):
        if not self.ended:
            self.body += encode(opcode, *operands)
        self.ended = True

    # Expressions

    def peek(self):
        return self.tokens[self.place]

    def take(self, *expected):
        token = self.tokens[self.place]
        assert not expected or token in expected, f'{token} in place of {expected}'
        self.place += 1
        return token

    def accept(self, token):
        found = self.peek() == token
        self.place += found
        return found

    def read_expression(self):
        test = self.read_binary(0)
        if not self.accept('?'):
            return test
        if self.random.random() < 0.5:
            yes = self.read_expression()
            self.take(':')
            no = self.read_expression()
            return self.emit(169, *yes[1], self.splat(test, yes[1][1])[0], yes[0], no[0])
        labels = [self.new_id() for _ in range(3)]
        self.body += encode(247, labels[2], 0)
        self.end_block(250, test[0], *labels[:2])
        sources = []
        for label in labels[:2]:
            self.start_block(label)
            value = self.read_expression()
            sources += [value[0], self.block]
            self.end_block(249, labels[2])
            self.accept(':')
        self.start_block(labels[2])
        return self.emit(245, *value[1], *sources)

    def read_binary(self, level):
        if level == len(LEVELS):
            return self.read_unary()
        left = self.read_binary(level + 1)
        while self.peek() in LEVELS[level]:
            left = self.write_binary(self.take(), left, self.read_binary(level + 1))
        return left

    def write_binary(self, sign, left, right):
        kind, size = left[1][0], max(left[1][1], right[1][1])
        opcode = BINARY[sign][KINDS.index(kind)]
        left, right = self.splat(left, size), self.splat(right, size)
        if opcode not in (134, 137, 141):  # the instruction's sign counts, not that of its operands
            left, right = self.change_sign(left), self.change_sign(right)
        swapped = {184: 186, 177: 173, 176: 172, 190: 188, 175: 179, 174: 178}
        if opcode in swapped and self.random.random() < 0.3:
            opcode, left, right = swapped[opcode], right, left
        return self.emit(opcode, 'bool' if sign in COMPARISONS.values() else kind, size, left[0], right[0])

    def change_sign(self, value):
        other = {'int': 'uint', 'uint': 'int'}.get(value[1][0])
        if not other or self.random.random() < 0.8:
            return value
        return self.emit(124, other, value[1][1], value[0])

    def read_unary(self):
        if self.accept('~'):
            value = self.read_unary()
            return self.emit(200, *value[1], value[0])
        if self.accept('-'):
            if self.peek()[0].isdigit():
                return self.read_number(-1)
            value = self.read_unary()
            return self.emit(127 if value[1][0] == 'float' else 126, *value[1], value[0])
        value = self.read_primary()
        while self.accept('.'):
            value = self.write_swizzle(value, ['xyzw'.index(c) for c in self.take()])
        return value

    def read_number(self, sign):
        text = self.take()
        kind = 'float' if '.' in text else 'uint' if text[-1] == 'u' else 'int'
        return self.constant(kind, sign * (float(text) if kind == 'float' else int(text.rstrip('u')))), (kind, 1)

    def write_swizzle(self, value, places):
        number, (kind, size) = value
        if len(places) == 1:
            if self.random.random() < 0.2:
                return self.emit(77, kind, 1, number, self.constant('uint', places[0]))
            return self.emit(81, kind, 1, number, places[0])
        if self.random.random() < 0.3:
            return self.emit(80, kind, len(places), *[self.emit(81, kind, 1, number, p)[0] for p in places])
        return self.emit(79, kind, len(places), number, number,
                         *[p + self.random.choice([0, size]) for p in places])

    def read_primary(self):
        if self.accept('('):
            value = self.read_expression()
            self.take(')')
            return value
        if self.peek()[0].isdigit():
            return self.read_number(1)
        name = self.take()
        if name in ('true', 'false'):
            return self.constant('bool', name == 'true'), ('bool', 1)
        if name in self.buffers:
            return self.emit(61, 'int', 1, self.read_element(name))
        if not self.accept('('):
            pointer, kind = self.variables[name]
            return self.emit(61, *kind, pointer)
        arguments = []
        while not self.accept(')'):
            arguments.append(self.read_expression())
            self.accept(',')
        return self.write_call(name, arguments)

    def read_element(self, name):
        self.take('[')
        index = self.read_number(1)[0]
        self.take(']')
        pointer, new = self.declare(32, 12, self.type('int', 1)), self.new_id()
        self.body += encode(65, pointer, new, self.buffers[name], self.constant('int', 0), index)
        return new

    def write_call(self, name, arguments):
        ids, (kind, size) = [a[0] for a in arguments], arguments[0][1]
        if name in self.functions:
            number, result = self.functions[name]
            return self.emit(57, *result, number, *ids)
        if name in TYPES:
            return self.convert(arguments[0], TYPES[name][0]) if len(ids) == 1 else self.emit(80, *TYPES[name], *ids)
        if name in COMPARISONS:
            return self.write_binary(COMPARISONS[name], *arguments)
        if name == 'mix':
            return self.emit(169, kind, size, ids[2], ids[1], ids[0])
        if name == 'mod':
            return self.write_binary('%', *arguments)
        if name == 'intBitsToFloat':
            return self.emit(124, 'float', size, *ids)
        if name in ('bitfieldExtract', 'bitfieldInsert', 'bitfieldReverse'):
            opcode = {'E': 202 if kind == 'int' else 203, 'I': 201, 'R': 204}[name[8]]
            return self.emit(opcode, kind, size, *ids)
        if name == 'bitCount':
            return self.emit(205, 'int', size, *ids)
        ids = [self.change_sign(self.splat(a, size))[0] for a in arguments]
        return self.emit(12, kind, size, self.extended, EXTENDED[name][KINDS.index(kind)], *ids)

    def convert(self, value, kind):
        number, (old, size) = value
        if kind == old:
            return value
        if old == 'bool':
            one, zero = (self.splat((self.constant(kind, x), (kind, 1)), size)[0] for x in (1, 0))
            return self.emit(169, kind, size, number, one, zero)
        if kind == 'float':
            number = self.change_sign(value)[0]
        return self.emit({'float': 111 if old == 'int' else 112, 'int': 110, 'uint': 109}[kind]
                         if 'float' in (kind, old) else 124, kind, size, number)

    # Statements

    def new_variable(self, name, kind):
        pointer = self.declare(32, 7, self.type(*kind))
        self.variables[name] = self.new_id(), kind
        self.locals += encode(59, pointer, self.variables[name][0], 7)
        return self.variables[name][0]

    def write_statement(self):
        name = self.take()
        if name == '{':
            while not self.accept('}'):
                self.write_statement()
            return
        if name in ('if', 'for', 'switch', 'return', 'break'):
            getattr(self, 'write_' + name)()
            return
        if name in TYPES:
            pointer = self.new_variable(self.take(), TYPES[name])
        elif name in self.buffers:
            pointer = self.read_element(name)
        else:
            pointer, kind = self.variables[name]
            if self.accept('.'):
                self.write_parts(pointer, kind, ['xyzw'.index(c) for c in self.take()])
                return
        self.take('=')
        value = self.read_expression()
        self.body += encode(62, pointer, value[0])
        self.take(';')

    def write_parts(self, pointer, kind, places):
        self.take('=')
        value = self.read_expression()
        self.take(';')
        if len(places) > 1 and self.random.random() < 0.5:
            old = self.emit(61, *kind, pointer)
            new = self.emit(79, *kind, old[0], value[0],
                            *[kind[1] + places.index(i) if i in places else i for i in range(kind[1])])
            self.body += encode(62, pointer, new[0])
            return
        for i, place in enumerate(places):
            part = value if len(places) == 1 else self.emit(81, kind[0], 1, value[0], i)
            if self.random.random() < 0.3:
                old = self.emit(61, *kind, pointer)
                new = self.emit(82, *kind, part[0], old[0], place)
                self.body += encode(62, pointer, new[0])
                continue
            element = self.new_id()
            self.body += encode(65, self.declare(32, 7, self.type(kind[0], 1)), element, pointer,
                                self.constant('int', place))
            self.body += encode(62, element, part[0])

    def write_if(self):
        self.take('(')
        test = self.read_expression()
        self.take(')')
        yes, no, after = (self.new_id() for _ in range(3))
        self.body += encode(247, after, 0)
        self.end_block(250, test[0], yes, no)
        self.start_block(yes)
        self.write_statement()
        self.end_block(249, after)
        self.start_block(no)
        if self.accept('else'):
            self.write_statement()
        self.end_block(249, after)
        self.start_block(after)

    def write_for(self):
        self.take('(')
        self.write_statement()
        head, test_block, body, step, after = (self.new_id() for _ in range(5))
        self.end_block(249, head)
        self.start_block(head)
        self.body += encode(246, after, step, 0)
        self.end_block(249, test_block)
        self.start_block(test_block)
        test = self.read_expression()
        self.take(';')
        self.take('++')
        pointer, kind = self.variables[self.take()]
        self.take(')')
        self.end_block(250, test[0], body, after)
        self.start_block(body)
        self.leave.append(after)
        self.write_statement()
        self.leave.pop()
        self.end_block(249, step)
        self.start_block(step)
        new = self.emit(128, *kind, self.emit(61, *kind, pointer)[0], self.constant('int', 1))
        self.body += encode(62, pointer, new[0])
        self.end_block(249, head)
        self.start_block(after)

    def write_switch(self):
        self.take('(')
        chosen = self.read_expression()
        self.take(')')
        self.take('{')
        cases, after = [self.new_id() for _ in range(3)], self.new_id()
        self.body += encode(247, after, 0)
        self.end_block(251, chosen[0], cases[2], 0, cases[0], 1, cases[1])
        self.leave.append(after)
        for label in cases:
            self.start_block(label)
            if self.take('case', 'default') == 'case':
                self.take()
            self.take(':')
            self.write_statement()
            if self.accept('break'):
                self.take(';')
            self.end_block(249, after)
        self.leave.pop()
        self.take('}')
        self.start_block(after)

    def write_break(self):
        self.take(';')
        self.end_block(249, self.leave[-1])

    def write_return(self):
        value = self.read_expression()
        self.take(';')
        self.end_block(254, value[0])

    def write_function(self):
        result, name, number = self.take(), self.take(), self.new_id()
        self.variables, self.locals, self.body, self.leave = {}, [], [], []
        returned = self.type(*TYPES[result]) if result in TYPES else self.declare(19)
        self.functions[name] = number, TYPES.get(result)
        self.take('(')
        parameters, start = [], []
        while not self.accept(')'):
            kind, value = TYPES[self.take()], self.new_id()
            parameters.append(self.type(*kind))
            start += encode(55, parameters[-1], value)
            self.body += encode(62, self.new_variable(self.take(), kind), value)
            self.accept(',')
        self.ended, self.block = False, self.new_id()
        first = self.block
        self.write_statement()
        self.end_block(253)
        self.code += [*encode(54, returned, number, self.random.randrange(3), self.declare(33, returned, *parameters)),
                      *start, *encode(248, first), *self.locals, *self.body, *encode(56)]


def damage(data, r):
    """Changes some words, or leaves out, doubles or exchanges instructions."""
    words = list(struct.unpack(f'<{len(data) // 4}I', data[:len(data) & ~3]))
    head, rest, instructions = words[:5], words[5:], []
    while rest:
        size = max(1, rest[0] >> 16)
        instructions.append(rest[:size])
        rest = rest[size:]
    for _ in range(r.choice([1, 1, 1, 2, 4])):
        if not instructions:
            break
        place, other = (r.randrange(len(instructions)) for _ in range(2))
        chosen, what = list(instructions[place]), r.randrange(15)
        word = r.randrange(len(chosen))
        if what < 5 and word:
            chosen[word] = r.choice([r.randrange(head[3] + 2) if head[3] < 1 << 20 else 1, r.choice(instructions[other]),
                                     r.choice([0, 1, 2, 3, 64, 65535, 2**31 - 1, 2**31, 2**32 - 1])])
            instructions[place] = chosen
        elif what == 5:
            del instructions[place]
        elif what == 6:
            instructions.insert(other, chosen)
        elif what == 7:
            instructions[place], instructions[other] = instructions[other], instructions[place]
        elif what == 8:  # with as many words
            chosen[0] = chosen[0] & ~0xFFFF | r.choice(instructions)[0] & 0xFFFF
            instructions[place] = chosen
        elif what == 9:  # without its last words, or with more
            chosen = chosen[:max(1, word)] if r.random() < 0.5 else chosen + r.choice(instructions)[1:]
            instructions[place] = [len(chosen) << 16 & 0xFFFFFFFF | chosen[0] & 0xFFFF, *chosen[1:]]
        elif what == 10 and r.random() < 0.2:
            head[r.randrange(5)] = r.choice([0, 1, 65536, 2**31, 2**32 - 1])
        elif what == 11 and r.random() < 0.2:
            del instructions[place:]
        elif what > 11 and word:  # as others of its kind have it, so that the module can stay valid
            chosen[word] = r.choice([i for i in instructions if i[0] == chosen[0] and len(i) > word])[word]
            instructions[place] = chosen
    words = head + [w for i in instructions for w in i]
    return struct.pack(f'<{len(words)}I', *words)


BATCH = 20  # how many modules have the same options


def run_batch(batch, damaged, modules):
    number = batch[0] // BATCH
    options = ['--chip', random_modules.CHIPS[number // 4 % len(random_modules.CHIPS)], f'-O{number % 4}',
               *random_shaders.choose_options(number)]
    with tempfile.TemporaryDirectory() as folder:
        files = []
        for seed in batch:
            r = random.Random(seed)
            source = r.choice(modules) if modules else '.comp.spv'
            files.append(f'{folder}/{seed}.{".".join(source.split(".")[-2:])}')
            shader = None if modules else Writer(seed)
            data = shader.get_bytes() if shader else open(source, 'rb').read()
            with open(files[-1], 'wb') as file:
                file.write(damage(data, r) if damaged else data)
            if not damaged:
                with open(files[-1] + '.test', 'w') as file:
                    file.write(shader.test)
        if not damaged:
            return seeds.run_together(options, [[os.path.basename(file)] for file in files], folder)
        files.sort(key=lambda name: name.split('.')[-2])  # or they would make programs
        return seeds.compile_damaged(files, options, 20, 4)


def run(first, last, processes=2, *modules, damaged=False):
    return seeds.run_batches(lambda batch: run_batch(batch, damaged, modules), first, last, BATCH, processes, 'modules')


if __name__ == '__main__':
    if sys.argv[1] in ('--run', '--damage'):
        sys.exit(bool(run(*map(int, sys.argv[2:5]), *sys.argv[5:], damaged=sys.argv[1] == '--damage')))
    for number in range(int(sys.argv[2]), int(sys.argv[3]) + 1):
        written = Writer(number)
        with open(f'{sys.argv[1]}/{number}.comp.spv', 'wb') as output:
            output.write(written.get_bytes())
        with open(f'{sys.argv[1]}/{number}.comp.spv.test', 'w') as output:
            output.write(written.test)
