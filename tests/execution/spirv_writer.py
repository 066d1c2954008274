"""What all scripts that write SPIR-V share. Instructions go by their opcodes, as they stand in the words."""
import itertools
import struct


FUNCTION = 7  # the storage class of local variables


def encode(opcode, *operands):
    words = [w & 0xFFFFFFFF for w in operands]
    return [len(words) + 1 << 16 | opcode, *words]


def encode_text(text):
    data = text.encode() + b'\0'
    return struct.unpack(f'<{(len(data) + 3) // 4}I', data + bytes(-len(data) % 4))


class ModuleWriter:
    """Hands out ids, and gathers the words of a module by the places where they belong."""

    def __init__(self):
        self.next_id, self.declared, self.decorated = 1, {}, set()
        self.decorations, self.globals, self.locals, self.body = [], [], [], []

    def new_id(self):
        self.next_id += 1
        return self.next_id - 1

    def add_global(self, opcode, *operands, result=None):
        """A type, constant or variable of its own. `result` is the type of what has one."""
        new = self.new_id()
        self.globals += encode(opcode, *([result] if result else []), new, *operands)
        return new

    def declare(self, opcode, *operands, result=None, tag=None):
        """The same one for the same words, unless tags tell them apart."""
        key = opcode, result, operands, tag
        if key not in self.declared:
            self.declared[key] = self.add_global(opcode, *operands, result=result)
        return self.declared[key]

    def add_variable(self, storage, type_id, *decorations):
        new = self.add_global(59, storage, result=self.declare(32, storage, type_id))
        for decoration in decorations:
            self.decorate(new, *decoration)
        return new

    def add_local(self, type_id):
        new = self.new_id()
        self.locals += encode(59, self.declare(32, FUNCTION, type_id), new, FUNCTION)
        return new

    def emit(self, opcode, type_id, *operands):
        new = self.new_id()
        self.body += encode(opcode, type_id, new, *operands)
        return new

    def decorate(self, target, *words):
        """Once, however often it is asked for."""
        if (target, *words) not in self.decorated:
            self.decorated.add((target, *words))
            self.decorations += encode(71, target, *words)

    def decorate_member(self, target, member, *words):
        self.decorations += encode(72, target, member, *words)

    def pack(self, *sections, version=0x10300):
        """The bytes of the module."""
        words = [0x07230203, version, 0, self.next_id, 0, *itertools.chain(*sections)]
        return struct.pack(f'<{len(words)}I', *words)
