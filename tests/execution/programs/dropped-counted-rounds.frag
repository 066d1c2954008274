#version 320 es
// Some rounds count, some also discard or go on early, and neighbours need textures behind them.
// input x f32 0.0 | 1.0 | 2.0 | 2.0
// input n f32 1.0 | 1.0 | 2.0 | 3.0
// input p f32 0.0 | 1.0 | 2.0 | 3.0
// uniform u i32 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// buffer C i32 12 * 0
// result C i32 0 0 3 0 0 3 4 4 5 6 10 14
// result o f32 dropped | 1.0 1.0 | 1.0 1.0 | 1.0 1.0
precision highp float;
precision highp int;
in float x, n, p;
out vec2 o;
uniform sampler2D s;
uniform int u;
layout(std430, binding = 0) buffer C { int c[12]; };
float a = 0.0, b = 1.0;
void f0() {
int t1 = 0;
do {
t1 += int(x);
b = mod(b + texture(s, vec2(x)).x, 32.0);
} while (t1 < 7);
float t2 = n;
do {
t2 -= x;
if (b < (b + 0.0)) {
if (x < 1.0) discard;
if (mod((a + 1.0), 4.0) == 1.0) continue;
} else {
if (n > 100.0 || n <= 0.0) discard;
a = mod(a + texture(s, vec2(b)).x, 32.0);
b = mod(b * 2.0 + (b + 2.0), 32.0);
}
if (x < 1.0 || n > 100.0 || n <= 0.0) discard;
b = mod(b + texture(s, vec2((a + 0.0))).x, 32.0);
} while (t2 > 0.0);
a = mod(a + texture(s, vec2(b)).x, 32.0);
}
void main() {
o = vec2(0);
a = float(atomicAdd(c[8 + int(p)], 1) & 3);
int t3 = int(n);
while (t3 > 0) {
--t3;
a = float(atomicAdd(c[8 + int(p)], 1) & 3);
int t4 = 0;
while (t4 < 3) {
++t4;
a = float(atomicAdd(c[8 + int(p)], 1) & 3);
if ((a + 3.0) < a) continue;
}
}
if (x < 1.0 || n > 100.0 || n <= 0.0) discard;
a = float(atomicAdd(c[8 + int(p)], 1) & 3);
c[4 + int(p)] = int((x + 2.0));
atomicAdd(c[2], 1);
o = vec2(a, b);
}
