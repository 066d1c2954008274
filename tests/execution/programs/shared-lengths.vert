#version 320 es
// Arrays of different lengths share locations in memory.
// run --all
// run --separate
// run --all --option GLAPIType=1
// input p f32 1 2 | 5 6 | 3 4
layout(location = 0) in vec2 p;
layout(location = 1) out vec2 a[2];
layout(location = 1, component = 2) out vec2 b[3];
layout(location = 3) out float f;
void main() {
  for (int i = 0; i < 2; ++i) a[i] = p + float(10 * i);
  for (int i = 0; i < 3; ++i) b[i] = p + float(100 * i + 100);
  f = 7.0 * p.y, gl_Position = vec4(p, 0, 1);
}
