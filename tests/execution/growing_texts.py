"""Valid GLSL of any size for growing_shaders.py: constructs of the language in a row, in one another, and long types.

`$` stands for the number of the copy and `@` for what is inside. In `main` there are a float `x`, a vector `p`, a matrix `r`, an
integer `i`, the arrays `a` and `w`, and the structures `s` and `h`.
"""
import random

HEAD = '''#version 310 es
precision highp float; precision highp int; precision highp sampler2D;
uniform mat4 m; uniform int n; uniform sampler2D t; uniform vec4 u[64];
layout(std430, binding = 0) buffer B { vec4 b[]; };
layout(location = 0) in vec4 v; layout(location = 0) out vec4 o;
'''

EXPRESSIONS = '''
sin(@)  cos(@)  tan(@)  asin(@)  acos(@)  atan(@)  atan(@, x)  sinh(@)  cosh(@)  tanh(@)  asinh(@)  acosh(@)  atanh(@)
pow(@, x)  exp(@)  log(@)  sqrt(@)  inversesqrt(@)  abs(@)  sign(@)  floor(@)  round(@)  roundEven(@)  fract(@)  mod(@, x)
mod(@, 3.0)  min(@, x)  max(@, x)  clamp(@, x, 2.0)  mix(@, x, v.x)  step(@, x)  smoothstep(x, 2.0, @)  ldexp(@, n)
length(vec3(@))  distance(vec3(@), v.xyz)  dot(p, vec4(@))  cross(p.xyz, vec3(@)).x  normalize(vec3(@)).x
faceforward(v, p, vec4(@)).x  reflect(v, vec4(@)).y  refract(v, vec4(@), 0.5).z  determinant(r * (@))  inverse(r * (@))[0][0]
transpose(r * (@))[0][1]  outerProduct(p, vec4(@))[1][2]  (r * vec4(@)).x  (r * r * (@))[1][1]  matrixCompMult(r, mat4(@))[2][0]
float(packHalf2x16(vec2(@)))  unpackHalf2x16(uint(@)).x  float(bitfieldReverse(uint(@)))  float(findMSB(int(@)))
float(int(@) / n)  float(uint(@) % 7u)  float(int(@) % n)  float(int(@) / 77)  float(isnan(@))  intBitsToFloat(int(@) + 1)
texture(t, vec2(@)).x  textureLod(t, vec2(@), 0.0).x  texelFetch(t, ivec2(@), 0).x  float(textureSize(t, int(@)).x)
dFdx(@)  fwidth(@)  u[int(@) & 63].x  b[int(@)].y  a[int(@) & 7]  vec4(@)[n]  f(@)  (v.x > (@) ? x : v.y)  (n > 3 ? (@) : v.y)
(v.x > x ? (@) : f(x))  float(v.x > (@) && x < 2.0)  float(x < 2.0 || v.x > (@))  (-(@))  (@ + v.x)  (v.x - (@))  ((@) * 1.5)
(x / (@))  ((@) * v.x + x)  vec4(vec2(@), v.xy).wzyx.y  float(vec4(@) == p)  float(any(lessThan(vec4(@), p)))  mat4(@)[n].x
(x = (@))  (x += (@))  (x++, (@))  ((@) + (@) * 0.5)  (1.0 + (@))  (@ * 0.0)  min(max(@, 0.0), 1.0)  (@ == x ? 1.0 : 0.0)
'''

STATEMENTS = '''
x += @;  p += vec4(@);  p.y = @;  p[n] = @;  r[0][0] = @;  r[1] = vec4(@);  r[n][i] = @;  r *= r;  r = r * (@);  r = inverse(r);
r = transpose(r);  r[0][0] = determinant(r);  a[$ & 7] = @;  a[n] = @;  a[i & 7] += @;  b[$].x = @;  b[n + $] = vec4(@);
b[i] += vec4(@);  b[i + $] = b[n];  i += int(@);  i = i * n + $;  i /= n + $;  i ^= i >> 1;  { float y = x + $.0; x *= y; }
{ vec4 y = v * (@); p += y; }  float y$ = @; x += y$;  vec4 y$ = p * (@); p += y$;  if (x > $.0) x += @;
if (n > $) x += @; else p += v;  if (x > $.0) discard;  if (n == $) { o = p; return; }  p = p.yzwx;  p.xy += p.zw * (@);
x = x > $.0 ? @ : x;  x = n > $ ? x : p.x;  for (int k = 0; k < 4; ++k) x += @;  for (int k = 0; k < 16; ++k) p += sin(v * float(k));
for (int k = 0; k < n; ++k) x += @;  for (int k = 0; k < n; ++k) p = p * v + u[k];  while (x < $.0) x += 1.0;
do { x += 1.0; } while (x < $.0);  switch (n) { case 1: x += 1.0; break; case 2: x += 2.0; default: x *= 2.0; }  a = w;  w = a;
x += float(a == w);  for (int k = 0; k < n; ++k) { if (x > $.0) break; x += @; }  if (x > v.x && n > $ || x < 0.0) x = @;
for (int k = 0; k < n; ++k) { if (x > $.0) continue; x += @; }  s.a.x += @;  s = h;  h = s;  s = g(s);  x += float(s == h);
s.b[n] += @;  x += f(x);  S y$ = s; s.a += y$.a;  float y$[4] = float[4](x, x, 1.0, v.x); x += y$[n];  ;  ++i;
const float y$[4] = float[4](1.0, 2.0, $.0, 4.0); x += y$[n];  x = u[$ & 63].x * x + u[$ & 31].y;  p = texture(t, p.xy);
p += texture(t, v.xy + float($));  x += atan(v.x, float($));  x += v.x * $.0;  x = max(x, v.x) * $.5;  x = $.0;  x = $.25 * v.y;
p = vec4(x, p.xyz);  x = p[$ & 3] + r[$ & 3][n];  const float y$ = sin($.0); x += y$;  r[$ & 3] = p * r;  p = r[$ & 3] + r[n];
{ mat4 y = r; y[n] = p; r = y; }  { float y[8] = a; y[n] = x; a = y; }  x += dFdx(x);  int y$ = i; i += y$ * y$;
'''

# What a loop and a condition behind them depend on; j is another integer, and c a condition.
INTEGERS = '''
i += j * 3 + n; j += i * 5 + n;  ++i; j += i;  i = i * 3 + 1;  i = (i << 3) & 0xfffff | 1; j += i;  i = i % 1000 + 77;  i = -i + 3;
i = int(i > 5) + 3;  i = int(i > 5) * 3 + int(i == 7);  i = c ? i + 1 : i * 3; c = i > 7;  c = c && i > j; i += j;
c = c || i > j; i += j;  c = c != (i > j); i += j;  c = !(c && i > j) || c && j < n; i += j;  c = c ? i > j : i < j; i += j;
i = min(i * 3, j + n); j = max(i, j) + 1;  if (i > j) i += n; else j += i * 3;  i = i / 3 + j; j = i % 7;  x = float(int(x)) + 0.5;
'''

# What stands around others.
FRAMES = '''
if (x > $.0) { @ }  if (n > $) { @ } else { x *= 2.0; }  if (v.x > $.0) x += 1.0; else { @ }  { float z$ = x; @ x += z$; }
for (int k$ = 0; k$ < n; ++k$) { @ }  for (int k$ = 0; k$ < 4; ++k$) { @ }  while (x < $.0) { x += 1.0; @ }  { @ }
do { x += 1.0; @ } while (x < $.0);  switch (n) { case $: @ break; default: x += 2.0; }  if (n == $) { @ return; }
for (int k$ = 0; k$ < n; ++k$) { if (x > v.x) break; @ }  for (int k$ = 0; k$ < n; ++k$) { @ if (x > $.0) continue; x += v.y; }
'''


def read_list(text):
    return [part.strip() for line in text.splitlines() for part in line.split('  ') if part.strip()]


EXPRESSIONS, STATEMENTS, INTEGERS, FRAMES = map(read_list, (EXPRESSIONS, STATEMENTS, INTEGERS, FRAMES))


def fill(text, inside, number):
    return text.replace('@', inside).replace('$', str(number))


def repeat(text, size, inside='v.x'):
    return '\n'.join(fill(text, inside, k) for k in range(size))


def write_main(body, functions=''):
    return f'''{HEAD}struct T {{ vec4 a; float b[4]; }}; struct S {{ vec4 a; float b[4]; T c; }};
float f(float x) {{ return x * v.x + 1.0; }}
S g(S s) {{ s.a += v; return s; }}
{functions}
void main() {{
vec4 p = v; float x = v.x; int i = n; mat4 r = m; float a[8], w[8]; S s, h; s.a = v; h.b[n] = x; a[n] = x; w[i] = v.y;
{body}
o = p + x + float(i) + r[0] + a[n & 7] + w[(n + 1) & 7] + s.a + h.a;
}}
'''


def write_counted(body):
    return write_main(f'int j = n * 3; bool c = v.x > x;\n{body}\nfor (int k = j; k < i; ++k) x += v.x; if (c && i == 7) x = v.y;')


def nest(text, size, inside):
    before, *between, after = text.split('@')
    if between:  # twice inside: doubled with each level, so not as deep
        size = size.bit_length()
        for k in range(size):
            inside = fill(text, inside, k)
        return inside
    return repeat(before, size).replace('\n', '') + inside + ''.join(fill(after, '', k) for k in reversed(range(size)))


def write_structures(size, members='S{} a;', use='.a'):
    """Each is made of the one before it."""
    return f'''{HEAD}struct S0 {{ float a; }};
{chr(10).join(f"struct S{k + 1} {{ {members.format(*[k] * members.count('{}'))} }};" for k in range(size))}
void main() {{ S{size} s; s{use * size}.a = v.x; o = vec4(s{use * size}.a); }}
'''


def write_doubled(size, first, line, last):
    """Twice as much with each line: as many lines as the size has bits."""
    lines = max(size.bit_length() - 1, 1)
    return HEAD + first + '\n' + repeat(line.replace('$$', '#'), lines).replace('#', '') + '\n' + last.replace('$', str(lines))


def write_calls(size, inside):
    """Each function calls the one before it twice."""
    lines = max(size.bit_length() - 1, 1)
    functions = 'float f0(float x) { ' + inside + ' return x; }\n' + ''.join(
        f'float f{k + 1}(float x) {{ return f{k}(x) + f{k}(x * 2.0); }}\n' for k in range(lines))
    return f'{HEAD}{functions}void main() {{ o = vec4(f{lines}(v.x)); }}\n'


def write_macros(size, inside, start=''):
    lines = max(size.bit_length() - 1, 1)
    macros = f'#define M0 {inside}\n' + ''.join(f'#define M{k + 1} M{k} M{k}\n' for k in range(lines))
    return macros, f'M{lines}'


def write_doubled_statements(size, statement):
    macros, name = write_macros(size, statement)
    return write_main(name, macros)


def fragment(body, more=''):
    return f'{HEAD}{more}\nvoid main() {{ {body} }}\n'


# Whole shaders: the number of something in declarations, and the lengths of arrays.
SHADERS = {
    'uniforms': lambda n: fragment(f'o = v; {repeat("o += q$;", min(n, 200))}', repeat('uniform vec4 q$;', min(n, 200))),
    'unused uniforms': lambda n: fragment('o = v;', repeat('uniform vec4 q$;', n)),
    'members of a block': lambda n: fragment(f'o = v; {repeat("o += q$;", n)}', 'layout(std140) uniform Q {' + repeat('vec4 q$;', n) + '};'),
    'members of a structure': lambda n: fragment(f'Q q; {repeat("q.q$ = v.x + $.0;", n)} o = v; {repeat("o += q.q$;", n)}',
                                                 'struct Q {' + repeat('float q$;', n) + '};'),
    'global variables': lambda n: fragment(repeat('q$ = v + $.0;', n) + 'o = v;' + repeat('o *= q$;', n), repeat('vec4 q$;', n)),
    'variables': lambda n: fragment(repeat('vec4 q$ = v * $.0;', n) + 'o = v;' + repeat('o = sin(o * q$);', n)),
    'global constants': lambda n: fragment('o = v;' + repeat('o += q$;', n), repeat('const vec4 q$ = vec4($);', n)),
    'functions': lambda n: fragment('o = v;' + repeat('q$(o.x);', n), repeat('void q$(inout float x) { x += v.y * $.0; }', n)),
    'functions in a chain': lambda n: fragment(f'o = vec4(q{n}(v.x));', 'float q0(float x) { return x; }\n' + '\n'.join(
        f'float q{k + 1}(float x) {{ return q{k}(x) * v.y; }}' for k in range(n))),
    'functions with arrays in a chain': lambda n: fragment(f'float a[4]; a[n] = v.x; o = vec4(q{n}(a)[n]);',
        'float[4] q0(float x[4]) { return x; }\n' + '\n'.join(
            f'float[4] q{k + 1}(float x[4]) {{ x[n] += v.y; return q{k}(x); }}' for k in range(n))),
    'overloaded functions': lambda n: fragment('o = v;', '\n'.join(
        f'void q(int x, {", ".join("ivec" + str(k // 3 ** d % 3 + 2) for d in range(8))}) {{}}' for k in range(min(n, 6561)))),
    'parameters': lambda n: fragment(f'o = vec4(q({", ".join(["v.x"] * n)}));',
                                     f'float q({", ".join(f"float x{k}" for k in range(n))}) {{ return {" + ".join(f"x{k}" for k in range(n))}; }}'),
    'one structure in another': write_structures,
    'structures that double': lambda n: write_structures(n.bit_length() - 1, 'S{} a, b;'),
    'structures that double by value': lambda n: write_structures(n.bit_length() - 1, 'S{} a, b;').replace(
        'void main() {', f'S{n.bit_length() - 1} f(S{n.bit_length() - 1} x) {{ x{".b" * (n.bit_length() - 1)}.a += v.x; return x; }}\nvoid main() {{').replace(
        ' o =', ' s = f(s); s = f(s); s = f(s); o ='),
    'structures that double compared': lambda n: write_structures(n.bit_length() - 1, 'S{} a, b;').replace(
        ' o =', f' S{n.bit_length() - 1} z; z = s; z{".b" * (n.bit_length() - 1)}.a = v.y; if (z == s) discard; o ='),
    'dimensions': lambda n: fragment(f'float a{"[1]" * n}; a{"[n]" * n} = v.x; o = vec4(a{"[n]" * n});'),
    'dimensions of two': lambda n: fragment(f'float a{"[2]" * (n.bit_length() - 1)}; a{"[n]" * (n.bit_length() - 1)} = v.x; o = vec4(a{"[1]" * (n.bit_length() - 1)});'),
    'cases': lambda n: write_main('switch (n) {' + repeat('case $: x += $.0 * v.y; break;', n) + '}'),
    'cases that fall through': lambda n: write_main('switch (n) {' + repeat('case $: x += $.0 * v.y;', n) + '}'),
    'cases in a loop': lambda n: write_main('for (int k = 0; k < 50; ++k) switch (i % 603) {' + repeat('case $: i = i * $ + 7; if (i == $) return; break;', n) + '}'),
    'discards before a loop that counts': lambda n: write_main(
        repeat('if (x > $.0) { x = x * v.y + $.5; if (x < v.z) discard; }', n) + 'while (atomicAdd(c[0], 1u) < 9u) x += v.z;',
        'layout(std430, binding = 1) buffer C { uint c[]; };'),
    'sums by compare and swap': lambda n: write_main(
        repeat('for (;;) { uint c$ = c[$]; if (atomicCompSwap(c[$], c$, c$ * 3u) == c$) break; }', n),
        'layout(std430, binding = 1) buffer C { uint c[]; };'),
    'ways out of a loop that counts': lambda n: write_main(
        'for (;;) {' + repeat('if (x > $.0) c[$] = uint(i); if (i++ == n) break;', n) + '} atomicAdd(c[i], 1u);',
        'layout(std430, binding = 1) buffer C { uint c[]; };'),
    'else if': lambda n: write_main('if (x < 0.0) x = 1.0;' + repeat('else if (x < $.0) x += v.y;', n)),
    'sum': lambda n: write_main('x = x' + repeat(' + v.x * $.0', n) + ';'),
    'product': lambda n: write_main('x = x' + repeat(' * (v.x + $.0)', n) + ';'),
    'sum of integers': lambda n: write_main('i = i' + repeat(' + n / $7', n) + ';'),
    'comma': lambda n: write_main('x += 1.0' + repeat(', x += v.x * $.0', n) + ';'),
    'and': lambda n: write_main('if (x > 0.0' + repeat(' && v.x < $.0 + x', n) + ') x = 1.0;'),
    'and of calls': lambda n: write_main('if (x > 0.0' + repeat(' && f(x) < $.0', n) + ') x = 1.0;'),
    'and of elements': lambda n: write_main('if (x > 0.0' + repeat(' && a[(n + $) & 7] < $.0', n) + ') x = 1.0;'),
    'conditions': lambda n: write_main('x = ' + repeat('v.x > $.0 ? $.5 :', n) + ' x;'),
    'constructor of an array': lambda n: write_main(f'float y[{n}] = float[{n}](' + repeat('v.x * $.0,', n)[:-1] + '); x = y[n];'),
    'constant array': lambda n: write_main(f'const float y[{n}] = float[{n}](' + repeat('$.0,', n)[:-1] + '); x = y[n];'),
    'global constant array': lambda n: write_main('x = y[n] + y[i];', f'const vec4 y[{n}] = vec4[{n}](' + repeat('vec4($),', n)[:-1] + ');').replace('y[n] + y[i]', '(y[n] + y[i]).x'),
    'elements of a constant array': lambda n: write_main('x = 0.0' + repeat(' + y[$]', n) + ';', f'const float y[{n}] = float[{n}](' + repeat('$.0,', n)[:-1] + ');'),
    'constant sum': lambda n: write_main('x = 0.0' + repeat(' + $.0', n) + ';'),
    'equal arrays': lambda n: fragment(f'float a[{n}], b[{n}]; a[n] = v.x; b[n] = v.y; o = vec4(a == b);').replace(' b[];', ' c[];'),
    'equal arrays of structures': lambda n: fragment(f'Q a[{n}], q[{n}]; a[n].a = v; q[n].a = v.yzwx; o = vec4(a == q);', 'struct Q { vec4 a; float b[2]; };'),
    'copied array': lambda n: fragment(f'float a[{n}], q[{n}]; a[n] = v.x; q = a; q[n + 1] = v.y; a = q; o = vec4(a[n], q[n], a[1], q[2]);'),
    'array by value': lambda n: fragment(f'float a[{n}]; a[n] = v.x; a = q(q(q(a))); o = vec4(a[n]);', f'float[{n}] q(float x[{n}]) {{ x[n] += v.y; return x; }}'),
    'array in a structure by value': lambda n: fragment('Q a; a.q[n] = v.x; a = q(q(q(a))); o = vec4(a.q[n]);',
                                                       f'struct Q {{ float q[{n}]; float x; }}; Q q(Q x) {{ x.q[n] += v.y; return x; }}'),
    'calls with long structures': lambda n: fragment(
        f'Q a; a.q1 = v.x; a.q2 = v.y; {"a = q(a); " * (n // 2)} o = vec4(a.q1, a.q2, a.q1, 1.0);',
        'struct Q {' + repeat('float q$;', max(n // 2, 3)) + '}; Q q(Q x) { x.q1 += v.x; x.q2 *= x.q1; return x; }'),
    'long structures chosen': lambda n: fragment(
        f'Q a, b; a.q1 = b.q2 = v.x; {"if (a.q1 > v.y) a = b; else b = a; a.q1 *= b.q2; " * (n // 8)} o = vec4(a.q1, a.q2, b.q1, 1.0);',
        'struct Q {' + repeat('float q$;', max(n // 2, 3)) + '};'),
    'long structures compared': lambda n: fragment(
        f'Q a, b; a.q1 = b.q2 = v.x; {"if (a == b) a.q1 += v.y; " * (n // 4)} o = vec4(a.q1, a.q2, b.q1, 1.0);',
        'struct Q {' + repeat('float q$;', max(n // 2, 3)) + '};'),
    'tables passed often': lambda n: write_main(
        'mat3 y[3] = mat3[3](mat3(1.0), mat3(2.0), mat3(3.0));' + repeat('x += (q(y)[n] * v.xyz).x;', n),
        'mat3[3] q(mat3[3] y) { return y; }'),
    'long arrays passed often': lambda n: fragment(
        f'float a[{max(n // 2, 3)}]; a[n] = v.x; {"a = q(a); " * (n // 2)} o = vec4(a[n], a[1], a[2], 1.0);',
        f'float[{max(n // 2, 3)}] q(float x[{max(n // 2, 3)}]) {{ x[n] += v.x; return x; }}'),
    'arrays of vectors copied in turn': lambda n: fragment(
        f'Q a, b; a.q[n] = v; b.q[n + 1] = v; {"a = b; b.q[n] += v; b = a; a.q[n] *= v; " * (n // 2)} o = a.q[n];',
        'struct Q { vec4 q[60]; };'),
    'uniform array by value': lambda n: fragment(f'o = vec4(q(z));', f'uniform float z[{min(n, 512)}]; float q(float x[{min(n, 512)}]) {{ x[n] += v.y; return x[n + 1]; }}'),
    'array of matrices': lambda n: fragment(f'mat4 a[{n}], q[{n}]; a[n] = m; q = a; o = q[n] * v; if (q == a) o = v;'),
    'global array': lambda n: fragment(f'a[n] = v.x; o = vec4(a[n + 1]);', f'float a[{n}];'),
    'buffer by value': lambda n: fragment('Q a = z; a.q[n] = v; z = a; o = a.q[n + 1];', f'struct Q {{ vec4 q[{n}]; float x; }}; layout(std430, binding = 1) buffer Z {{ Q z; }};'),
    'calls that double': lambda n: write_calls(n, 'x += v.y;'),
    'calls of atan that double': lambda n: write_calls(n, 'x = atan(x, v.y);'),
    'calls with loops that double': lambda n: write_calls(n, 'for (int k = 0; k < n; ++k) x = x * v.y + v.x;'),
    'calls with elements that double': lambda n: write_calls(n, '{ float q[4]; q[n & 3] = x; q[n + 1 & 3] += v.y; q[n & 3] *= v.x; x += q[n + 2 & 3]; }'),
    'calls with switches that double': lambda n: write_calls(n, 'switch (n) { case 1: x += 1.0; break; case 2: x += 2.0; default: x *= v.y; }'),
    'macros that double': lambda n: write_doubled_statements(n, 'x += v.y * x;'),
    'macros of inversions that double': lambda n: write_doubled_statements(n, 'r = inverse(r);'),
    'macros of quotients that double': lambda n: write_doubled_statements(n, 'i = i / n;'),
    'macros of products that double': lambda n: write_doubled_statements(n, 'p = outerProduct(v, v.wzyx) * mod(p, 8.0);'),
    'macros of atomic operations that double': lambda n: write_doubled_statements(n, 'atomicAdd(c[3], 1u);').replace('struct T', 'buffer C { uint c[]; }; struct T', 1),
    'macros of returns that double': lambda n: write_doubled_statements(n, 'if (x < 0.0 || x > 1.0) return;'),
    'macros of nothing that double': lambda n: write_doubled_statements(n, ';'),
    'macros of arguments that double': lambda n: write_main(f'x = M{n.bit_length() - 1}(x);', '#define M0(a) a + v.x\n' + ''.join(
        f'#define M{k + 1}(a) M{k}((M{k}(a)))\n' for k in range(n.bit_length() - 1))),
    'macros': lambda n: write_main(repeat('x += M$;', n), repeat('#define M$ (v.x * $.0)', n)),
    'macros in a chain': lambda n: write_main(f'x += M{n};', '#define M0 v.x\n' + ''.join(f'#define M{k + 1} M{k}\n' for k in range(n))),
    'nested arguments of a macro': lambda n: write_main(f'x = {"M(" * n}x{")" * n};', '#define M(a) (a)\n'),
    'undefined macros': lambda n: write_main('', repeat('#define M$ $\n#undef M$', n)),
    'nested #if': lambda n: write_main('', '#if 1\n' * n + '#endif\n' * n),
    '#elif': lambda n: write_main('', '#if 0\n' + repeat('#elif $ == -1', n) + '\n#endif\n'),
    'sum in #if': lambda n: write_main('', '#if 0' + ' + 1' * n + '\n#endif\n'),
    'comments': lambda n: write_main('/* */ ' * n),
    'continued lines': lambda n: write_main('x += 1.0 \\\n' + '\\\n' * n + ';'),
    'long name': lambda n: write_main(f'float {"y" * min(n, 1000)} = x; x += {"y" * min(n, 1000)};'),
    'swizzles': lambda n: write_main(f'p = p{".wzyx" * n};'),
    'statements with nothing between': lambda n: write_main(';' * n),
    'conditions in one another': lambda n: write_main(f'x = {"(x > v.y ? " * n}x{" : v.z + 1.0)" * n};'),
    'switches in loops': lambda n: write_main(repeat(
        'for (int k = 0; k < n; ++k) switch (i + k) { case $: x += v.y; continue; case 7$: x *= v.z; break; default: i += $; }', n)),
    'functions that call one of two': lambda n: fragment(f'o = vec4(q{n}(v.x));', 'float q0(float x) { return x; }\nfloat q1(float x) { return x * v.z; }\n' + '\n'.join(
        f'float q{k}(float x) {{ return x > {k}.0 ? q{k - 1}(x) : q{k // 2}(x * v.y); }}' for k in range(2, n + 1))),
    'arrays of structures compared': lambda n: write_main(
        repeat('x += float(y == z); y[n].q[i & 1].a = p; z[$ & 3] = y[i & 3];', n), 'struct Q { vec4 a; float b[2]; }; struct Z { Q q[2]; }; Z y[4], z[4];'),
    'transposed between loops': lambda n: write_main(
        repeat('r = transpose(r); do { x += 1.0; a[n] = (r * r * x)[1][1]; } while (x < $.0);', n)),
    'columns read in a loop': lambda n: write_main(
        repeat('r = transpose(r); r[1] = r[1].yzwx; r[2].w = r[0].y;', n) + 'for (int j = 0; j < 65535; ++j) for (int k = 0; k < 4; ++k) b[j].x = r[j][k];'),
    'swizzled stores': lambda n: write_main(repeat('p.zx = p.yw * v.xy; s.a.wzy += p.xyz; r[$ & 3].yx = s.a.zw;', n)),
    'inout structures': lambda n: write_main(repeat('q(s, h, x);', n),
        'void q(inout S s, inout S h, inout float x) { s.a += h.a; h.b[n] = x; x += s.c.b[1]; s.c.a.x *= x; }'),
    'inout elements': lambda n: write_main(repeat('q(a[i & 7], p[n & 3], r[$ & 3]);', n),
        'void q(inout float x, inout float y, inout vec4 z) { x += y; y *= z.x; z.y += x; }'),
    'indices from a constant array': lambda n: write_main('x += float(y[y[y[n]]]);' + repeat('i += y[y[$]];', n), f'const int y[{n}] = int[{n}]({repeat("$,", n)[:-1]});'),
    '#if with names': lambda n: write_main('', repeat('#if defined(M$) || $ * 3 > 7 && !defined(Q$)\n#define Q$ 1\n#else\n#define M$ 2\n#endif', n)),
    'products of matrices': lambda n: write_main('mat3 y = mat3(r), z = y;' + repeat('y *= z; z = y * z;', n) + 'p.xyz += y * z[n];'),
    'nested arrays': lambda n: write_main(f'float y{"[2]" * min(n.bit_length() - 1, 12)}; y{"[n]" * min(n.bit_length() - 1, 12)} = x; x += y{"[1]" * min(n.bit_length() - 1, 12)};'),
    'discards in loops': lambda n: write_main(
        repeat('for (int k = 0; k < n; ++k) { p = texture(t, p.xy); if (p.x > $.0) discard; } b[i].x = x;', n)),
    'variables of short loops': lambda n: write_main(
        ' '.join(f'int c{k} = i + {k};' for k in range(48))
        + repeat('for (int k = 0; k < 5; ++k) {' + ' '.join(f'c{k} += $ + {k};' for k in range(48)) + ' b[k].x += float(c0); }', n)
        + ' '.join(f'i ^= c{k};' for k in range(48))),
    'loops that wait for what the next one changes': lambda n: write_main(
        repeat('while (atomicAdd(c[i], 1u) < 3u);', n), 'layout(std430, binding = 1) coherent buffer C { uint c[]; };'),
    'loops that begin where the last one ended': lambda n: write_main(repeat('while (i-- > 2) { x -= 0.5; a[i & 7] += x; }', n)),
    'places found in lists': lambda n: write_main(
        repeat('{ int k = 0; while (k < 8 && a[k] > v[$ & 3]) ++k; if (k < 8) { a[k] = x; w[k] = a[7 - k]; } }', n)),
    'rows of branches to one place': lambda n: write_main(
        'do {' + repeat('if (x > $.5) { a[$ & 7] = x; if (v.y > x) { a[1$ & 7] = v.y; if (v.z > x) { i += $; continue; } } }', n) + '} while (i < n);'),
    'arrays changed in loops': lambda n: write_main(
        repeat('{ float y[8] = a; for (int k = 0; k < n; ++k) y[k] += w[i & 7]; w = y; }', n)),
    'structures exchanged in loops': lambda n: write_main(
        repeat('for (int k = 0; k < n; ++k) { S y = s; s = h; h = y; s.b[k] = x; }', n)),
    'elements of matrices by index': lambda n: write_main(repeat('r[i & 3][n] += r[n][i & 3]; if (x > $.0) r = m * r;', n)),
    'matrices at an index': lambda n: write_main(repeat('p += y[int(p.x) & 7] * p;', n), 'uniform mat4 y[8];'),
    'mixed precisions': lambda n: write_main(
        'mediump vec4 z = v; mediump int j = n;' + repeat('z = z * p + float(j); p += z; j += i + $; i ^= j;', n) + 'x += z.x;'),
}


def get_patterns():
    """By name: what writes a text of a size."""
    patterns = dict(SHADERS)
    for text in EXPRESSIONS:
        patterns[f'nested {text}'] = lambda n, text=text: write_main(f'x = {nest(text, n, "x")};')
        patterns[f'row of {text}'] = lambda n, text=text: write_main(repeat('x += @;', n, text.replace('@', '(x * $.5)')))
    for text in STATEMENTS:
        patterns[f'row of {text}'] = lambda n, text=text: write_main(repeat(text, n))
    for text in INTEGERS:
        patterns[f'in front of a loop {text}'] = lambda n, text=text: write_counted(repeat(text, n))
        patterns[f'in a loop {text}'] = lambda n, text=text: write_counted(f'for (int k = 0; k < n; ++k) {{ {repeat(text, n)} }}')
    for text in FRAMES:
        patterns[f'nested {text}'] = lambda n, text=text: write_main(nest(text, n, 'x += v.y;'))
    return patterns


def write_random(seed, size):
    """Some statements in some frames, again and again."""
    r = random.Random(seed)

    def make(depth):
        if depth and r.random() < .6:
            # Names of counters differ, as frames of the same kind may stand in one another.
            frame = r.choice(FRAMES).replace('k$', f'k{depth}_$').replace('z$', f'z{depth}_$')
            before, after = frame.split('@')
            return before + ' '.join(make(depth - 1) for _ in range(r.randint(1, 2))) + after
        statement = r.choice([s for s in STATEMENTS if 'y$' not in s])
        return statement.replace('@', r.choice(EXPRESSIONS).replace('@', 'x'))
    return write_main(repeat(' '.join(make(2) for _ in range(r.randint(1, 3))), size))
