"""What an invocation of a random program does, for random_features.py: expressions, statements and functions that read and
change the places of the program."""
import copy

import random_fragments
import random_shaders
from feature_rows import ATOMICS, OPEN_ROWS, OUT_ROWS, READS, ROWS
from feature_types import Place, Type, find, is_vector
from random_shaders import combine, components, name_type, to_int, to_uint

LANES = 4  # invocations of a program


class Returned(Exception):
    """A function has ended, with this value."""

class Statements(random_fragments.Fragment):
    def __init__(self, seed):
        super().__init__(seed)
        self.stage = self.random.choice(['comp', 'comp', 'frag', 'frag', 'vert', 'geom', 'tesc', 'tese'])
        self.places, self.globals = {}, ''
        self.worlds, self.lane = [{} for _ in range(LANES)], 0
        self.is_pure = False  # a function that is called in an expression changes nothing but its own variables
        self.nesting = 0  # of indices in indices
        self.guards = None  # what must hold for the indices of an access, if they may lie outside
        self.pictures = {}  # images with a texel for each invocation: their kinds

    # Ways to the parts of places

    def write_place(self, count, is_uniform, is_fixed=False):
        """An index of an array of so many elements."""
        if self.guards is not None and not is_fixed:
            return self.write_guarded_index(count, is_uniform)
        number = self.random.randrange(count)
        if is_fixed or self.chance(.4):
            return str(number), lambda env: number
        counters = [n for n in self.variables if n in self.fixed]
        if is_uniform and counters and self.chance(.5):
            counter = self.random.choice(counters)
            return f'{counter} % {count}', lambda env: env[counter] % count
        if is_uniform:
            return self.random.choice([f'zero + {number}', f'{number} * one', f'int(uint(zero + {number}) % {count}u)']), (
                lambda env: number)
        index = self.write_inner_index()
        return f'int(uint({index[0]}) % {count}u)', lambda env: to_uint(index[1](env)) % count

    def write_guarded_index(self, count, is_uniform):
        """Any number, with a guard that says whether it is an index."""
        guards, self.guards = self.guards, None
        if is_uniform:
            number = self.random.randrange(2 * count)
            index = f'zero + {number}', lambda env: number
        else:
            inner = self.write_inner_index()
            index = f'{inner[0]} + zero', inner[1]  # a constant would have to be right
        guards.append((f'uint({index[0]}) < {count}u', lambda env: to_uint(index[1](env)) < count))
        self.guards = guards
        return index

    def write_guarded_way(self, *wanted):
        """choose_way with any numbers as indices, and what must hold for them: text and test."""
        self.guards = []
        way = self.choose_way(*wanted)
        guards, self.guards = self.guards, None
        return way, ' && '.join(g[0] for g in guards), lambda env: all(g[1](env) for g in guards)

    def write_inner_index(self):
        self.nesting += 1
        index = self.write_expression('int', 1, int(self.nesting < 2))
        self.nesting -= 1
        return index

    def write_index(self, count):
        index = self.write_inner_index()
        return f'{index[0]} & {count - 1}', lambda env: index[1](env) & (count - 1)

    def write_way(self, place, steps):
        """The text for a part, and what finds its path. Textures and blocks have the same index for all."""
        text, path = place.name, []
        for step in steps:
            if isinstance(step, str):
                text += f'.{step}'
                path.append(lambda env, step=step: step)
            else:
                index = self.write_place(step, place.is_uniform, place.is_fixed and not path)
                text += f'[{index[0]}]'
                path.append(index[1])
        return text, lambda env: [step(env) for step in path]

    def choose_way(self, is_right, is_written=False):
        """(place, text, path, type) of a part that is right: a test of its type, or the kind and size of a vector."""
        places = [p for p in self.places.values()
                  if not is_written or p.is_written and not (self.is_pure and p.name in self.worlds[0])]
        self.random.shuffle(places)
        for place in places:
            ways = place.vectors.get(is_right, []) if isinstance(is_right, tuple) else [
                way for way in place.parts if is_right(way[1])]
            if ways:
                steps, t = self.random.choice(ways)
                return place, *self.write_way(place, steps), t
        return None

    # Expressions

    def write_expression(self, kind, size, depth):
        if depth <= 0 or self.chance(.75):
            return super().write_expression(kind, size, depth)
        rows = [row for row in ROWS[kind] if len(row) < 4 or size in row[3]]
        text, parameters, function, *sizes = self.random.choice(rows)
        arguments = [self.write_argument(parameter, kind, size, depth - 1) for parameter in parameters.split()]

        def run(env):
            values = [a[1](env) for a in arguments]
            return function(*values) if ':' in parameters else combine(function, *values)
        return text.format(*(a[0] for a in arguments), type=name_type(kind, size)), run

    def write_argument(self, parameter, kind, size, depth):
        name, _, own_size = parameter.partition(':')
        size = int(own_size or (1 if name == '1' else size))
        if name != 'small':
            return self.write_expression(kind if name in '=1' else name, size, depth)
        text, run = self.write_expression('float', size, depth)
        return f'clamp(floor({text}), -8.0, 8.0)', lambda env: combine(
            lambda x: max(-8.0, min(8.0, float(x // 1))), run(env))

    def write_leaf(self, kind, size):
        if self.chance(.5) and self.nesting < 2:
            fetch = self.write_fetch(kind, size) if self.chance(.4) else None
            if fetch:
                return fetch
            if self.chance(.2):
                way, guard, holds = self.write_guarded_way((kind, size))
            else:
                way, guard, holds = self.choose_way((kind, size)), '', None
            if way:
                place, text, path, _ = way
                read = text, lambda env: copy.copy(find(place.get(env), path(env)))
                if not guard:
                    return read
                other = random_shaders.Shader.write_leaf(self, kind, size)
                return f'({guard} ? {text} : {other[0]})', lambda env: (read if holds(env) else other)[1](env)
            names = [name for name, k in self.pictures.items() if k == kind and size == 1]
            if names:
                name = self.random.choice(names)
                return f'imageLoad({name}, ivec2(lane, 0)).x', lambda env: self.worlds[self.lane][name]
        if self.nesting > 1:
            return random_shaders.Shader.write_leaf(self, kind, size)
        return super().write_leaf(kind, size)

    def write_fetch(self, kind, size):
        way = self.choose_way(lambda t: t.is_opaque() and not t.element and any(r[1] == kind for r in READS[t.base]))
        if not way:
            return None
        place, text, path, t = way
        form, _, read = self.random.choice([r for r in READS[t.base] if r[1] == kind])
        index = self.write_place(2, False)
        swizzle = [self.random.randrange(4) for _ in range(size)]

        def run(env):
            texel = read(find(place.get(env), path(env)), index[1](env))
            return [texel[i] for i in swizzle] if size > 1 else texel[swizzle[0]]
        return f'{form.format(text, index[0])}.{"".join("xyzw"[i] for i in swizzle)}', run

    # Statements

    def write_change(self):
        """A part of a place gets a new value, or a copy of its like."""
        way, guard, holds = self.write_guarded_way(lambda t: not t.holds_opaque(), True)
        if not way:
            return self.write_new_place()
        place, text, path, t = way
        if is_vector(t):
            value = self.write_value(t.base, t.rows)
        else:
            source = self.choose_way(t.is_same)
            value = source[1], lambda env: copy.deepcopy(find(source[0].get(env), source[2](env)))

        def run(env):
            if holds(env):
                where, new = path(env), value[1](env)
                self.set_part(place, env, where, new)
        return f'{f"if ({guard}) " if guard else ""}{text} = {value[0]};', run

    def set_part(self, place, env, where, new):
        if where:
            find(place.get(env), where[:-1])[where[-1]] = copy.deepcopy(new)
        elif place.name in self.worlds[0]:
            self.worlds[self.lane][place.name] = copy.deepcopy(new)
        else:
            env[place.name] = copy.deepcopy(new)

    def write_new_place(self):
        way = self.choose_way(lambda t: not t.holds_opaque() and not is_vector(t) and t.name[0] != 'B')
        if not way:
            return self.write_declaration()
        place, text, path, t = way
        name = self.new_name()
        self.places[name] = Place(t, lambda env: env[name], is_written=True, name=name)
        return (f'{t.declare(name)} = {text};',
                lambda env: env.update({name: copy.deepcopy(find(place.get(env), path(env)))}))

    def write_atomic(self):
        """An atomic operation on what belongs to this invocation alone."""
        way = None if self.is_pure else self.choose_way(lambda t: is_vector(t, size=1) and t.base != 'float', True)
        if not way or '[lane]' not in way[0].name:
            return self.write_change()
        place, text, path, t = way
        wrap = to_int if t.base == 'int' else to_uint
        name, (_, do) = self.random.choice(list(ATOMICS.items()))
        value, new = self.write_expression(t.base, 1, 2), self.new_name()

        def run(env):
            where = path(env)
            env[new] = find(place.get(env), where)
            self.set_part(place, env, where, wrap(do(env[new], value[1](env))))
        self.variables[new] = t.base, 1
        return f'{t.base} {new} = atomic{name}({text}, {value[0]});', run

    def write_picture(self):
        """Stores a texel, or changes it at once."""
        if not self.pictures or self.is_pure:
            return self.write_change()
        name, kind = self.random.choice(list(self.pictures.items()))
        if kind == 'float' or self.chance(.5):
            value = self.write_value(kind, 1)
            return (f'imageStore({name}, ivec2(lane, 0), {name_type(kind, 4)}({value[0]}));',
                    lambda env: self.worlds[self.lane].update({name: value[1](env)}))
        wrap = to_int if kind == 'int' else to_uint
        word, (_, do) = self.random.choice(list(ATOMICS.items()))
        value, new = self.write_expression(kind, 1, 2), self.new_name()

        def run(env):
            env[new] = self.worlds[self.lane][name]
            self.worlds[self.lane][name] = wrap(do(env[new], value[1](env)))
        self.variables[new] = kind, 1
        return f'{kind} {new} = imageAtomic{word}({name}, ivec2(lane, 0), {value[0]});', run

    def write_out_values(self):
        """Functions with more than one result. The first one of those in parameters may go to a part of a place."""
        text, results, parameters, function = self.random.choice(OUT_ROWS)
        size, (shown, *kinds) = self.random.randint(1, 4), results.split()
        arguments = [self.write_argument(p, None, size, 2) for p in parameters.split()]
        names, declared = [self.new_name() for _ in kinds], ''
        way = self.choose_way((kinds[0], size), True) if self.chance(.5) else None
        for name, kind in list(zip(names, kinds))[bool(way):]:
            declared += f'{name_type(kind, size)} {name};\n'
            self.variables[name] = kind, size
        call = text.format(*(a[0] for a in arguments), *([way[1]] if way else names[:1]), *names[1:])
        new = self.new_name() if shown != 'void' else None
        if new:
            self.variables[new] = shown, size

        def run(env):
            where = way[2](env) if way else None
            values = [components(a[1](env)) for a in arguments]
            rows = [function(*row) for row in zip(*values)]
            first, *others = [[row[i] for row in rows] if size > 1 else rows[0][i] for i in range(len(rows[0]))]
            env.update(zip(names, others))
            if new:
                env[new] = first
            if way:
                self.set_part(way[0], env, where, env.pop(names[0]))
        return f'{declared}{f"{name_type(shown, size)} {new} = " if new else ""}{call};', run

    def write_open_value(self):
        """A value that nobody may know is computed, but not used."""
        kind, parameters, value, test, function = self.random.choice(OPEN_ROWS)
        arguments = [self.write_argument(p, None, 1, 1) for p in parameters.split()]
        new, texts = self.new_name(), [a[0] for a in arguments]
        self.variables[new] = kind, 1

        def run(env):
            env[new] = function(*(a[1](env) for a in arguments[:-1]), None)
            if env[new] is None:  # the last argument may discard the fragment
                env[new] = arguments[-1][1](env)
        return f'{kind} {new} = {value.format(*texts)};\nif ({test.format(*texts)}) {new} = {texts[-1]};', run

    def write_exchange(self):
        """Invocations of a work-group tell each other their values, or sum them up."""
        names = [n for n, t in self.variables.items() if t[0] != 'bool']
        if not names:
            return self.write_declaration()
        old, new, memory = self.random.choice(names), self.new_name(), self.new_name()
        kind, size = self.variables[new] = self.variables[old]
        if kind == 'float' or size > 1 or self.chance(.5):
            step = self.random.randint(1, LANES - 1)
            self.globals += f'shared {name_type(kind, size)} {memory}[{LANES}];\n'
            return (f'{memory}[lane] = {old};\nbarrier();\n'
                    f'{name_type(kind, size)} {new} = {memory}[(lane + {step}) % {LANES}];',
                    lambda env: env.update({new: copy.copy(env['quad'][(env['place'] + step) % LANES][old])}))
        word, (start, do) = self.random.choice([a for a in ATOMICS.items() if a[0] != 'Exchange'])
        wrap = to_int if kind == 'int' else to_uint
        self.globals += f'shared {kind} {memory};\n'

        def run(env):
            env[new] = wrap(start)
            for other in env['quad']:
                env[new] = wrap(do(env[new], other[old]))
        return (f'if (lane == 0) {memory} = {kind}({start});\nbarrier();\natomic{word}({memory}, {old});\nbarrier();\n'
                f'{kind} {new} = {memory};', run)

    def write_statement(self, depth):
        choice = self.random.random()
        if choice < .1:
            return self.write_change()
        if choice < .16:
            return self.write_new_place()
        if choice < .2:
            return self.write_atomic()
        if choice < .23:
            return self.write_picture()
        if choice < .26:
            return self.write_out_values()
        if choice < .29:
            return self.write_open_value()
        return super().write_statement(depth)

    def write_leave(self):
        if self.in_function and self.chance(.6):
            return self.write_return()
        if self.stage != 'frag' and self.in_function and not self.in_loop:
            return self.write_change()  # there is nothing to leave but the pixel
        new = super().write_leave()
        while self.stage != 'frag' and 'discard;' in new[0]:
            new = super().write_leave()
        return new

    def write_return(self):
        test = self.write_expression('bool', 1, 2)
        value = self.write_value(*self.result) if self.result else ('', lambda env: None)

        def run(env):
            if test[1](env):
                raise Returned(value[1](env))
        return f'if ({test[0]}) return {value[0]};', run

    def write_block(self, depth):
        places = dict(self.places)
        block = super().write_block(depth)
        self.places = places
        return block

    def write_call(self):
        """Parts of places can be arguments that come back. Where they lie is decided before the call."""
        if not self.procedures or self.is_pure:
            return self.write_part()
        name, parameters, run = self.random.choice(self.procedures)
        arguments, taken = [], set()
        for _, t, direction in parameters:
            if isinstance(t, Type):
                way = self.choose_way(t.is_same, direction != 'in')
            elif direction == 'in':
                value = self.write_value(*t)
                arguments.append((value[0], lambda env, value=value: (value[1](env), None)))
                continue
            else:
                way = self.choose_way(t, True)
            if not way or (direction != 'in' and way[0].name in taken):
                return self.write_change()
            place, text, path, _ = way
            if direction != 'in':
                taken.add(place.name)

            def read(env, place=place, path=path):
                where = path(env)
                return copy.deepcopy(find(place.get(env), where)), (place, where)
            arguments.append((text, read))

        def call(env):
            given = [a[1](env) for a in arguments]
            inner = {p[0]: g[0] for p, g in zip(parameters, given)}
            run({**self.constants, **inner}, back := {})
            for p, g in zip(parameters, given):
                if p[2] != 'in':
                    self.set_part(*g[1][:1], env, g[1][1], back[p[0]])
        return f'{name}({", ".join(a[0] for a in arguments)});', call

    # Functions

    def write_function(self):
        places, self.is_pure = dict(self.places), True
        text = super().write_function()
        self.places, self.is_pure, self.result = places, False, None
        *head, inner = self.functions.pop()

        def run(env):
            try:
                return inner(env)
            except Returned as end:
                return end.args[0]
        self.functions.append((*head, run))
        return text

    def write_procedure(self):
        """Its parameters can be all that a place holds, also textures."""
        places, parameters = dict(self.places), []
        for _ in range(self.random.randint(1, 4)):
            way = self.choose_way(lambda t: not t.base == 'block' and t.name[0] != 'B') if self.chance(.7) else None
            name = self.new_name()
            if way and (way[3].holds_opaque() or not is_vector(way[3])):
                direction = 'in' if way[3].holds_opaque() else self.random.choice(['in', 'inout'])
                parameters.append((name, way[3], direction))
            else:
                parameters.append((name, self.choose_vector(), self.random.choice(['in', 'out', 'inout', 'inout'])))
        self.variables = {n: t for n, t, direction in parameters if not isinstance(t, Type) and direction != 'out'}
        for n, t, direction in parameters:
            if isinstance(t, Type):
                self.places[n] = Place(t, lambda env, n=n: env[n], is_written=not t.holds_opaque(),
                                       is_uniform=t.holds_opaque(), name=n)
        first = [(n, self.write_short_value(*t)) for n, t, direction in parameters if direction == 'out']
        self.variables = {n: t for n, t, _ in parameters if not isinstance(t, Type)}
        self.in_function = True
        body, name = self.write_block(2), self.new_name()
        self.in_function, self.places = False, places

        def run(env, back):
            for n, value in first:
                env[n] = value[1](env)
            try:
                body[1](env)
            except Returned:
                pass
            back.update({n: env[n] for n, _, _ in parameters})
        self.procedures.append((name, parameters, run))
        declared = ', '.join(f'{"" if isinstance(t, Type) and t.holds_opaque() else direction} '
                             + (t.declare(n) if isinstance(t, Type) else f'{name_type(*t)} {n}')
                             for n, t, direction in parameters)
        return f'void {name}({declared}) {{\n' + ''.join(f'{n} = {v[0]};\n' for n, v in first) + f'{body[0]}\n}}\n'

    def choose_vector(self):
        return self.random.choice(['float', 'int', 'uint']), self.random.choice([1, 1, 2, 3, 4])
