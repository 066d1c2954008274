#!/usr/bin/env python3
"""Writes compute shaders in which everything that an expression does besides its value counts, and every way out of a statement:
`a[i++] += f(b, b--)`, `continue` in a switch in a loop, functions that change the variable that they were given, names that hide
others. That is how shaders read that tools have written from other languages. They run here, too, while they are written down.

  random_effects.py 17             prints the shader of seed 17
  random_effects.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance; prints those that fail

  ctest random_effects: --run 1 60
"""
import random

import random_shaders
from random_shaders import to_int

INVOCATIONS, INPUTS, MOST_STEPS = 8, 4, 4000
MOST_CALLS = 60  # with those inside of functions: each is a copy in the program
BREAK, CONTINUE, RETURN = 'break', 'continue', 'return'  # how a statement ends that isn't just over
OPERATORS = {'+': lambda a, b: a + b, '-': lambda a, b: a - b, '*': lambda a, b: a * b, '&': lambda a, b: a & b,
             '|': lambda a, b: a | b, '^': lambda a, b: a ^ b}
COMPARISONS = {'<': lambda a, b: a < b, '>=': lambda a, b: a >= b, '==': lambda a, b: a == b, '!=': lambda a, b: a != b}


class Type:
    """A number, a vector, an array or a structure, which are so many numbers in a row."""

    def __init__(self, name, parts=(), members=()):
        self.name, self.parts, self.members = name, parts, members
        self.size = sum(part.size for part in parts) or 1

    def find(self, wanted):
        """The ways to all parts of this type."""
        if self is wanted:
            yield ()
        for number, part in enumerate(self.parts if self.members else self.parts[:1]):
            yield from ((number, *way) for way in part.find(wanted))

    def write_zero(self):
        return f'{self.name}({", ".join(part.write_zero() for part in self.parts)})' if self.parts else '0'

    def write_numbers(self, name):
        """What leads to each number of a variable."""
        for number, part in enumerate(self.parts):
            yield from part.write_numbers(f'{name}.{self.members[number]}' if self.members else f'{name}[{number}]')
        if not self.parts:
            yield name


INT = Type('int')
VECTORS = [Type(f'ivec{n}', [INT] * n) for n in (2, 3, 4)]


def make_array(element, count):
    return Type(f'{element.name}[{count}]', [element] * count)


class Variable:
    """No function calls itself, so each variable has one place."""

    def __init__(self, name, type_, is_global=False):
        self.name, self.type, self.is_global = name, type_, is_global
        self.value = [0] * type_.size


class Function:
    """Each parameter is `in`, `out` or `inout`."""

    def __init__(self, name, parameters, ways):
        self.name, self.parameters, self.ways, self.run = name, parameters, ways, None
        self.result = self.calls = 0


def as_list(value):
    return value if isinstance(value, list) else [value]


class Shader(random_shaders.Retrying):
    """What writes text also returns how to run it. `seen` has the variables that an expression may name, by their names. Where the
    language leaves the order open, both sides have other variables."""

    def __init__(self, seed):
        self.random = random.Random(seed)
        self.names = self.steps = self.loops = 0
        self.functions, self.function = [], None

    def chance(self, share):
        return self.random.random() < share

    def new_name(self):
        self.names += 1
        return f'_{self.names}'

    def split(self, seen):
        """All globals stay on one side, and functions with them."""
        left = {name for name, v in seen.items() if not v.is_global and self.chance(.5)}
        if self.chance(.5):
            left |= {name for name, v in seen.items() if v.is_global}
        return ({name: v for name, v in seen.items() if name in left}, {name: v for name, v in seen.items() if name not in left})

    # Expressions: a text, and a function that gives the value.

    def write_place(self, seen, depth, wanted=INT):
        """Something that can be changed: its text, a function that finds the place once, and the variable. None without any."""
        ways = [(v, way) for v in seen.values() for way in v.type.find(wanted)]
        if not ways:
            return None
        own = [(v, way) for v, way in ways if not v.is_global]
        v, way = self.random.choice(own if own and self.chance(.5) else ways)
        text, type_, at, indices = v.name, v.type, 0, []
        others = {name: other for name, other in seen.items() if other is not v}
        for number in way:
            if type_.members:
                text += f'.{type_.members[number]}'
                at += sum(part.size for part in type_.parts[:number])
            elif depth <= 0 or self.chance(.5):
                number = self.random.randrange(len(type_.parts))
                text += f'.{"xyzw"[number]}' if type_ in VECTORS and self.chance(.7) else f'[{number}]'
                at += number * type_.parts[0].size
            else:
                mine, others = self.split(others)
                mask = 1 if len(type_.parts) < 4 else 3
                index_text, index = self.write_number(mine, depth - 1)
                text += f'[{index_text} & {mask}]'
                indices.append((index, mask, type_.parts[0].size))
            type_ = type_.parts[0 if not type_.members else number]
        return text, lambda: (v.value, at + sum((index() & mask) * size for index, mask, size in indices)), v

    def write_value(self, type_, seen, depth):
        """Like write_number; what isn't a number is a list of them."""
        if type_ is INT:
            return self.write_number(seen, depth)
        left, right = self.split(seen)
        choice, place = self.random.random(), self.write_place(left, depth, type_)
        if place and (choice < .4 or depth <= 0):
            return place[0], lambda: (lambda values, at: values[at:at + type_.size])(*place[1]())
        if place and choice < .5:
            text, value = self.write_value(type_, right, depth - 1)

            def run():
                (values, at), new = place[1](), value()
                values[at:at + type_.size] = new
                return new
            return f'({place[0]} = {text})', run
        parts = [self.write_value(part, seen, depth - 1) for part in type_.parts]
        return f'{type_.name}({", ".join(text for text, _ in parts)})', lambda: [n for _, x in parts for n in as_list(x())]

    def write_number(self, seen, depth):
        choice = self.random.random()
        if depth <= 0 or not seen or choice < .1:
            if not seen or self.chance(.3):
                number = self.random.choice([0, 1, 2, 3, 7, 31, 100])
                return str(number), lambda: number
            text, place, _ = self.write_place(seen, 0)
            return text, lambda: (lambda values, at: values[at])(*place())
        if choice < .35:
            left, right = self.split(seen)
            (a, x), (b, y) = self.write_number(left, depth - 1), self.write_number(right, depth - 1)
            sign = self.random.choice(list(OPERATORS))
            return f'({a} {sign} {b})', lambda: to_int(OPERATORS[sign](x(), y()))
        if choice < .55:
            return self.write_step(seen, depth)
        if choice < .65:
            c, test = self.write_test(seen, depth - 1)
            (a, x), (b, y) = self.write_number(seen, depth - 1), self.write_number(seen, depth - 1)
            return f'({c} ? {a} : {b})', lambda: x() if test() else y()
        if choice < .7:
            (a, x), (b, y) = self.write_number(seen, depth - 1), self.write_number(seen, depth - 1)
            return f'({a}, {b})', lambda: (x(), y())[1]
        if choice < .8:
            return self.write_assignment(seen, depth)
        return self.write_call(seen, depth)

    def write_step(self, seen, depth):
        (text, place, _), by, is_first = self.write_place(seen, depth), self.random.choice([1, -1]), self.chance(.5)

        def run():
            values, at = place()
            old = values[at]
            values[at] = to_int(old + by)
            return values[at] if is_first else old
        sign = '++' if by > 0 else '--'
        return f'({sign}{text})' if is_first else f'({text}{sign})', run

    def write_assignment(self, seen, depth):
        left, right = self.split(seen)
        if not left:
            left, right = right, left
        if not left:
            return self.write_number(seen, depth - 1)
        (text, place, _), (b, y) = self.write_place(left, depth), self.write_number(right, depth - 1)
        sign = self.random.choice(['', *OPERATORS])

        def run():
            (values, at), new = place(), y()
            values[at] = to_int(OPERATORS[sign](values[at], new)) if sign else new
            return values[at]
        return f'({text} {sign}= {b})', run

    def write_call(self, seen, depth):
        """Arguments are found from the left to the right, and results come back when the function returns."""
        can_call = any(v.is_global for v in seen.values())
        functions = [f for f in self.functions if can_call and self.function.calls + f.calls < MOST_CALLS]
        if not functions:
            return self.write_step(seen, depth)
        f = self.random.choice(functions)
        texts, arguments, rest = [], [], dict(seen)
        for way, parameter in zip(f.ways, f.parameters):
            if way == 'in':  # often one that changes what stands in front of it
                changed = {name: v for name, v in seen.items() if name not in rest}
                text, value = self.write_value(parameter.type, changed if changed and self.chance(.5) else seen, depth - 1)
            else:  # which result would be the last one is open
                place = self.write_place(rest, depth, parameter.type)
                if not place:
                    return self.write_step(seen, depth)
                text, value, variable = place
                rest = {name: v for name, v in rest.items() if v is not variable}
            texts.append(text)
            arguments.append(value)
        self.function.calls += f.calls + 1

        def run():
            self.steps += 1
            if self.steps > MOST_STEPS:
                raise random_shaders.TooLarge
            given, places = [], []
            for parameter, way, argument in zip(f.parameters, f.ways, arguments):
                value = argument()
                if way != 'in':
                    values, at = value
                    places.append((parameter, values, at))
                    value = values[at:at + parameter.type.size]
                given.append(as_list(value))
            for parameter, values in zip(f.parameters, given):
                parameter.value[:] = values
            f.run()
            for parameter, values, at in places:
                values[at:at + parameter.type.size] = parameter.value
            return f.result
        return f'{f.name}({", ".join(texts)})', run

    def write_test(self, seen, depth):
        choice = self.random.random()
        if depth > 0 and choice < .3:
            (a, x), (b, y) = self.write_test(seen, depth - 1), self.write_test(seen, depth - 1)
            return self.random.choice([(f'({a} && {b})', lambda: x() and y()), (f'({a} || {b})', lambda: x() or y())])
        if depth > 0 and choice < .4:
            a, x = self.write_test(seen, depth - 1)
            return f'!{a}', lambda: not x()
        left, right = self.split(seen)
        type_ = self.random.choice(self.types) if self.chance(.2) else INT
        (a, x), (b, y) = self.write_value(type_, left, depth - 1), self.write_value(type_, right, depth - 1)
        sign = self.random.choice(list(COMPARISONS) if type_ is INT else ['==', '!='])
        if sign == '<':
            return f'(({a} & 7) < ({b} & 7))', lambda: x() & 7 < y() & 7
        return f'({a} {sign} {b})', lambda: COMPARISONS[sign](x(), y())

    # Statements: a text, and a function that returns how it ends.

    def write_block(self, seen, depth, inside):
        """`inside` says what can be left from here."""
        seen, texts, parts = dict(seen), [], []
        for _ in range(self.random.randint(1, 4)):
            text, run = self.write_statement(seen, depth, inside)
            texts.append(text)
            parts.append(run)

        def run():
            for part in parts:
                if end := part():
                    return end
            return None
        return '{\n' + '\n'.join(texts) + '\n}', run

    def write_variable(self, seen):
        """Its name may hide another one, which its value can still name."""
        hidden = [name for name, v in seen.items() if not v.is_global]
        name = self.random.choice(hidden) if hidden and self.chance(.2) else self.new_name()
        if name in self.declared[-1]:
            name = self.new_name()
        new = Variable(name, self.choose_type())
        text, value = self.write_value(new.type, seen, 2)
        seen[name] = new
        self.declared[-1].add(name)

        def run():
            new.value[:] = as_list(value())
        return f'{new.type.name} {name} = {text};', run

    def choose_type(self):
        return INT if self.chance(.4) else self.random.choice(self.types)

    def write_scope(self, *arguments):
        self.declared.append(set())
        result = self.write_block(*arguments)
        self.declared.pop()
        return result

    def write_statement(self, seen, depth, inside):
        choice = self.random.random()
        if choice < .2:
            return self.write_variable(seen)
        if choice < .5 or depth <= 0:
            text, run = self.random.choice([self.write_assignment, self.write_call, self.write_step])(seen, 2)
            return f'{text};', lambda: run() and None
        if choice < .6 and inside:
            way = self.random.choice(inside)
            (c, test), (a, x) = self.write_test(seen, 1), self.write_number(seen, 1)
            if way == RETURN:
                function = self.function

                def leave():
                    function.result = x()
                    return RETURN
                return f'if {self.bracket(c)} return {a};', lambda: leave() if test() else None
            return f'if {self.bracket(c)} {way};', lambda: way if test() else None
        if choice < .72:
            (c, test), (a, x) = self.write_test(seen, 2), self.write_scope(seen, depth - 1, inside)
            if self.chance(.5):
                return f'if {self.bracket(c)} {a}', lambda: x() if test() else None
            b, y = self.write_scope(seen, depth - 1, inside)
            return f'if {self.bracket(c)} {a} else {b}', lambda: x() if test() else y()
        return (self.write_switch if choice < .83 else self.write_loop)(seen, depth, inside)

    def bracket(self, text):
        return text if text[0] == '(' and text[-1] == ')' else f'({text})'

    def write_switch(self, seen, depth, inside):
        """Cases fall through, and all have one scope."""
        a, x = self.write_number(seen, 2)
        labels = self.random.sample(['0', '1', '2', '3', 'default'], self.random.randint(1, 5))
        texts, parts = [], []
        for label in labels:
            text, run = self.write_scope(seen, depth - 1, sorted({*inside, BREAK}))
            ends = self.chance(.5)
            texts.append(f'case {label}: {text}'.replace('case default', 'default') + (' break;' if ends else ''))
            parts.append((run, ends))

        def run():
            label = str(x() & 3)
            first = labels.index(label if label in labels else 'default') if {label, 'default'} & {*labels} else len(labels)
            for part, ends in parts[first:]:
                if end := part():
                    return None if end == BREAK else end
                if ends:
                    break
            return None
        return f'switch ({a} & 3) {{\n' + '\n'.join(texts) + '\n}', run

    def write_loop(self, seen, depth, inside):
        counter, most = Variable(self.new_name(), INT), self.random.randint(1, 4)
        c, test = self.write_test(seen, 1)
        s, step = self.write_step(seen, 1)
        body, run_body = self.write_scope(seen, depth - 1, sorted({*inside, BREAK, CONTINUE}))
        n, kind = counter.name, self.random.choice(['for', 'endless', 'while', 'do'])

        def run():
            counter.value[0] = 0
            while True:
                self.steps += 1
                if self.steps > MOST_STEPS:
                    raise random_shaders.TooLarge
                if kind in ('for', 'while') and not (counter.value[0] < most and test()):
                    return None
                if kind == 'endless' and (counter.value[0] == most or test()):
                    return None
                if kind != 'do':
                    counter.value[0] += 1
                end = run_body()
                if end == BREAK:
                    return None
                if end == RETURN:
                    return end
                if kind == 'for':
                    step()
                if kind == 'do':
                    counter.value[0] += 1
                    if not (counter.value[0] < most and test()):
                        return None
        return {'for': f'for (int {n} = 0; {n} < {most} && {c}; {n}++, {s}) {body}',
                'endless': f'int {n} = 0;\nfor (;;) {{\nif ({n} == {most} || {c}) {{ break; }}\n{n}++;\n{body}\n}}',
                'while': f'int {n} = 0;\nwhile ({n}++ < {most} && {c}) {body}',
                'do': f'int {n} = 0;\ndo {body} while (++{n} < {most} && {c});'}[kind], run

    def write_function(self, globals_, number):
        ways = [self.random.choice(['in', 'in', 'out', 'inout']) for _ in range(self.random.randint(0, 3))]
        parameters = [Variable(self.new_name(), self.choose_type()) for _ in ways]
        f = self.function = Function(f'f{number}', parameters, ways)
        self.declared = [{p.name for p in parameters}]
        unset = [p for p, way in zip(parameters, ways) if way == 'out']
        seen = {**globals_, **{p.name: p for p in parameters}}
        body, run_body = self.write_scope(seen, 2, [RETURN])
        a, x = self.write_number(seen, 2)

        def run():
            for p in unset:
                p.value[:] = [0] * p.type.size
            if not run_body():
                f.result = x()
        f.run = run
        self.functions.append(f)
        sets = ''.join(f'{p.name} = {p.type.write_zero()};\n' for p in unset)
        words = ', '.join(f'{way} {p.type.name} {p.name}' for way, p in zip(ways, parameters))
        return f'int {f.name}({words}) {{\n{sets}{body}\nreturn {a};\n}}\n'

    def try_to_write(self):
        self.functions, self.declared = [], [set()]
        self.types = [*VECTORS, make_array(INT, 3), make_array(INT, 5), make_array(self.random.choice(VECTORS), 2)]
        structure = Type('S', [INT, *self.random.sample(self.types, 2)], ['p', 'q', 'r'])
        self.types += [structure, structure, make_array(structure, 2)]
        inputs = [Variable(f'g{n}', INT, is_global=True) for n in range(INPUTS)]
        others = [Variable(f'h{n}', self.random.choice(self.types), is_global=True) for n in range(2)]
        globals_ = {v.name: v for v in inputs + others}
        members = ' '.join(f'{part.name} {name};' for part, name in zip(structure.parts, structure.members))
        text = f'struct S {{ {members} }};\n' + ''.join(f'{v.type.name} {v.name};\n' for v in globals_.values())
        text += ''.join(self.write_function(globals_, n) for n in range(self.random.randint(0, 3)))
        self.function = Function('work', [], [])
        body, run = self.write_scope(globals_, 3, [RETURN])
        numbers = [self.random.choice([0, 1, 2, 3, 5, -1, 100, self.random.getrandbits(31)]) for _ in range(INVOCATIONS * INPUTS)]
        results = []
        for i in range(INVOCATIONS):
            self.steps = 0
            for v in others:
                v.value[:] = [0] * v.type.size
            for v, number in zip(inputs, numbers[i * INPUTS:]):
                v.value[0] = number
            self.function.result = -1
            run()
            results += [self.function.result, *(number for v in globals_.values() for number in v.value)]
        size = len(results) // INVOCATIONS
        places = [place for v in globals_.values() for place in v.type.write_numbers(v.name)]
        return ('#version 310 es\n'
                f'// buffer Given i32 {" ".join(map(str, numbers))}\n// buffer Made i32 {len(results)} * 0\n'
                f'// result Made i32 {" ".join(map(str, results))}\n'
                f'layout(local_size_x = {INVOCATIONS}) in;\nlayout(std430, binding = 0) buffer Given {{ int given[]; }};\n'
                'layout(std430, binding = 1) buffer Made { int made[]; };\n'
                f'{text}int work() {body[:-1]}return -1;\n}}\nvoid main() {{\nint i = int(gl_LocalInvocationIndex);\n'
                + ''.join(f'g{n} = given[i * {INPUTS} + {n}];\n' for n in range(INPUTS))
                + ''.join(f'{v.name} = {v.type.write_zero()};\n' for v in others)
                + f'int at = i * {size};\nmade[at] = work();\n'
                + ''.join(f'made[at + {n}] = {place};\n' for n, place in enumerate(places, 1)) + '}\n')


if __name__ == '__main__':
    random_shaders.main(Shader, '.comp')
