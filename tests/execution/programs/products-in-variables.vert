#version 310 es
// Matrices in variables that hold a product of uniforms, until somebody writes to them.
// input v f32 1 2 | -3 1
// uniform a f32 1 2 3 -1
// uniform b f32 2 0 -1 4
// result whole f32 24 -8 | 5 -18
// result stretched f32 26 -4 | -1 -30
// result chosen f32 14 0 | 5 -18
// result squared f32 -40 144 | -188 128
// result kept f32 14 28 | -77 42
// result scaled f32 48 -16 | 10 -36
// result added f32 31 -8 | 5 -25
// result moved f32 7 84 | -42 56
// result carried f32 14 0 | 7 -28
// result gl_Position f32 0 0 0 1 | 0 0 0 1
uniform mat2 a, b;
in vec2 v;
out vec2 whole, stretched, chosen, squared, kept, scaled, added, moved, carried;

void square(inout mat2 m) { m = m * m; }

void main() {
  mat2 m = a * b;
  whole = m * v;
  m[0] *= 2.0;
  stretched = m * v;

  mat2 one = a * b;
  if (v.x > 0.0)
    one = b * a;
  chosen = one * v;

  mat2 twice = a * b;
  square(twice);
  squared = twice * v;

  mat2 inner = a * b;
  mat2 outer = inner * a;
  inner = b;
  kept = outer * v;

  mat2 part = a * b;
  scaled = 2.0 * part * v;
  added = (a + part) * v;
  vec2 w = v;
  moved = a * part * (w += 1.0);

  mat2 last;
  for (int i = 0; i < 2; ++i) {
    last = part * a;
    part = b;
  }
  carried = last * v;
  gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
