#!/usr/bin/env python3
"""Writes vertex shaders that take vectors through products of matrices, whole or from variables that somebody changes in between,
in branches, loops and functions. Numbers are small and whole, so that every order of the products gives the same. What they must
give is computed while they are written down.

  random_products.py 17             prints the shader of seed 17
  random_products.py --run 1 200 [PROCESSES]    runs these seeds, with options of the driver by chance; prints those that fail

  ctest random_products: --run 1 60
"""
import random

import random_shaders
from random_matrix_rows import Number, add, multiply, transpose

UNIFORMS, VERTICES = 'abc', [(1, 2), (-1, 1), (2, -1)]
HEAD = '''uniform mat2 a, b, c;
in vec2 v;
out vec2 r;
void turn(inout mat2 m) { m = m * b; }
void fill(out mat2 m) { m = a * c; }
vec2 move(mat2 m, vec2 x) { mat2 n = c * m; return n * x; }
'''


class Variable:
    """A matrix, or a vector as its only column. No function calls itself, so each variable has one place."""

    def __init__(self, name, value=None):
        self.name, self.value = name, value


def make_vector(*numbers):
    return [[Number(n) for n in numbers]]


class Shader(random_shaders.Retrying):
    """What writes text also returns how to run it. `seen` has the matrices that an expression may name."""

    def __init__(self, seed):
        self.random = random.Random(seed)

    def new_name(self):
        self.names += 1
        return f'm{self.names}'

    def write_matrix(self, seen, depth=2):
        choice = self.random.random()
        if not depth or choice < .25:
            own = [m for m in seen.values() if m not in self.uniforms.values()]
            m = self.random.choice(own if own and self.random.random() < .7 else [*seen.values()])
            return m.name, lambda: m.value
        (a, x), (b, y) = (self.write_matrix(seen, depth - 1) for _ in range(2))
        if choice < .7:  # `a * b * c` is a row, `a * (b * c)` isn't
            return f'{a} * {b if b.isalnum() else f"({b})"}', lambda: multiply(x(), y())
        if choice < .82:
            return f'({a} + {b})', lambda: add(x(), y())
        if choice < .94:
            return f'2.0 * {a if a.isalnum() else f"({a})"}', lambda: multiply([[Number(2)]], x())
        return f'transpose({a})', lambda: transpose(x())

    def write_vector(self, seen, depth=1):
        """`w` is only written by the last factor, and never read but there."""
        choice, (a, x) = self.random.random(), self.write_matrix(seen)
        b, y = self.write_vector(seen, depth - 1) if depth and choice < .4 else ('v', lambda: self.v.value)
        if choice < .2:
            return f'move({a}, {b})', lambda: multiply(multiply(self.uniforms['c'].value, x()), y())
        if choice > .8:
            def step():
                m = x()
                self.w.value = add(self.w.value, make_vector(1, 1))
                return multiply(m, self.w.value)
            return f'{a} * (w += 1.0)', step
        return f'{a} * {b if b.isalnum() else f"({b})"}', lambda: multiply(x(), y())

    def write_statement(self, seen, own, depth):
        """`own` are the variables among those that are seen."""
        choice = self.random.random()
        if not own or choice < .2:
            (a, x), m = self.write_matrix(seen), Variable(self.new_name())
            seen[m.name] = own[m.name] = m
            return f'mat2 {m.name} = {a};', lambda: setattr(m, 'value', x())
        if choice < .55:
            a, x = self.write_vector(seen)
            return f'r += {a};', lambda: setattr(self.r, 'value', add(self.r.value, x()))
        m = self.random.choice([*own.values()])
        if choice < .7:
            a, x = self.write_matrix(seen)
            return f'{m.name} = {a};', lambda: setattr(m, 'value', x())
        if choice < .75:
            return f'turn({m.name});', lambda: setattr(m, 'value', multiply(m.value, self.uniforms['b'].value))
        if choice < .8:
            return f'fill({m.name});', lambda: setattr(m, 'value', multiply(self.uniforms['a'].value, self.uniforms['c'].value))
        if choice < .87 or not depth:
            return f'{m.name}[1] = v;', lambda: setattr(m, 'value', [m.value[0], self.v.value[0]])
        if choice < .94:
            (a, x), (b, y) = (self.write_block(seen, own, depth - 1) for _ in range(2))
            return f'if (v.x > 0.0) {a} else {b}', lambda: x() if self.v.value[0][0].value > 0 else y()
        # The variable gets its first value in the loop.
        first, i = Variable(self.new_name()), self.new_name()
        a, x = self.write_matrix(seen)
        b, y = self.write_block(seen, own, depth - 1)

        def run():
            for _ in range(2):
                first.value = x()
                y()
        seen[first.name] = own[first.name] = first
        return f'mat2 {first.name};\nfor (int {i} = 0; {i} < 2; ++{i}) {{\n{first.name} = {a};\n{b}\n}}', run

    def write_block(self, seen, own, depth, size=3):
        """What it declares may hide a uniform."""
        seen, own, lines = dict(seen), dict(own), []
        if depth < 2 and self.random.random() < .3:
            name = self.random.choice(UNIFORMS)
            (a, x), m = self.write_matrix({n: other for n, other in seen.items() if n != name}), Variable(name)
            seen[name] = own[name] = m
            lines.append((f'mat2 {name} = {a};', lambda: setattr(m, 'value', x())))
        lines += [self.write_statement(seen, own, depth) for _ in range(self.random.randint(size // 2, size))]

        def run():
            for _, step in lines:
                step()
        return '{\n' + '\n'.join(text for text, _ in lines) + '\n}', run

    def try_to_write(self):
        self.names, Number.limit = 0, 1 << 24
        columns = ((0, 1), (1, 0), (1, 1), (-1, 0), (1, -1), (-1, -1))
        choose = lambda: make_vector(*self.random.choice(columns))
        self.uniforms = {n: Variable(n, choose() + choose()) for n in UNIFORMS}
        self.v, self.w, self.r = Variable('v'), Variable('w'), Variable('r')
        text, run = self.write_block(self.uniforms, {}, 2, 16)
        given, results = [], []
        for vertex in VERTICES:
            self.v.value = self.w.value = make_vector(*vertex)
            self.r.value = make_vector(0, 0)
            run()
            given += self.v.value
            results += self.r.value
        write_rows = lambda rows, between=' | ': between.join(' '.join(str(x.value) for x in row) for row in rows)
        return ('#version 310 es\n' + f'// input v f32 {write_rows(given)}\n// result r f32 {write_rows(results)}\n'
                + ''.join(f'// uniform {n} f32 {write_rows(m.value, " ")}\n' for n, m in self.uniforms.items())
                + f'{HEAD}void main() {{\nvec2 w = v;\nr = vec2(0.0);\ngl_Position = vec4(0.0);\n{text}\n}}\n')


if __name__ == '__main__':
    random_shaders.main(Shader, '.vert')
