"""Blocks, branches, jumps and calls for random GLSL whose results are computed while it is written: each part is a text, and a
function that does the same to the variables in `env`."""


class Left(Exception):
    """A `break`, `continue` or `return`; its text says which."""


def run_round(body, env):
    """One time through a loop. Returns whether there may be another."""
    try:
        body(env)
    except Left as way:
        if str(way) == 'return':
            raise
        return str(way) == 'continue'
    return True


class Statements:
    """A script adds write_condition() and write_statement(depth, ways_out). `functions` has names, and how these run."""
    longest = 3  # statements in a block

    def write_block(self, depth, ways_out=(), most=None):
        statements = [self.write_statement(depth, ways_out) for _ in range(self.random.randint(1, most or self.longest))]

        def run(env):
            for _, statement in statements:
                statement(env)
        return ''.join(text + '\n' for text, _ in statements), run

    def write_branch(self, depth, ways_out):
        (condition, test), (then, run_then), (other, run_other) = self.write_condition(), *(
            self.write_block(depth - 1, ways_out) for _ in range(2))
        return f'if ({condition}) {{\n{then}}} else {{\n{other}}}', lambda env: (run_then if test(env) else run_other)(env)

    def write_jump(self, ways_out):
        (condition, test), word = self.write_condition(), self.random.choice(ways_out)

        def run(env):
            if test(env):
                raise Left(word)
        return f'if ({condition}) {word};', run

    def write_functions(self, count, depth):
        """Each can call those before it. Returns their texts."""
        self.functions, texts = [], ''
        for i in range(count):
            text, run = self.write_block(depth, ['return'])
            texts += f'void f{i}() {{\n{text}}}\n'
            self.functions.append((f'f{i}', run))
        return texts

    def write_call(self):
        name, function = self.random.choice(self.functions)

        def run(env):
            try:
                function(env)
            except Left:
                pass
        return f'{name}();', run
