#version 310 es
// Each product has two factors that others have, too.
// input v f32 1 2 | -1 1 | 2 -1
// result r f32 3 34 | -6 30 | 10 41
// uniform a f32 1 1 1 0
// uniform b f32 1 -1 1 -1
// uniform c f32 1 1 1 -1
uniform mat2 a, b, c;
in vec2 v;
out vec2 r;
void main() {
vec2 w = v;
r = vec2(0.0);
mat2 m2 = b;
for (int m4 = 0; m4 < 4; ++m4) {
r += m2 * v;
r += a * m2 * c * (w += 1.0);
m2[1] = v;
}
}
