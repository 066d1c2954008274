#version 320 es
// e is what s has lost, as in numbers that are made of two floats. Who subtracts it takes it as a whole.
//
// groups 1 1 1
// buffer In f32 1 1e-09 3e-09
// buffer Out f32 8 * 0
// near 1e-12
// result Out f32 2e-09 -2e-09 1e-09 1e-09 4e-09 2e-09 2e-09 2e-09
precision highp float;
layout(local_size_x = 1) in;
layout(std430, binding = 0) readonly buffer In { float a, b, c; };
layout(std430, binding = 1) writeonly buffer Out { float r[8]; };
float lost(float a, float b) { precise float s = a + b; precise float e = b - (s - a); return e; }
float read(inout float e) { return e; }
float lostAndRead(float a, float b) { precise float s = a + b; precise float e = b - (s - a); return read(e); }
float kept;
void keep(float a, float b) { precise float s = a + b; precise float e = b - (s - a); kept = e; }
void main() {
  r[0] = c - lost(a, b);
  r[1] = lost(a, b) - lost(a, c);
  r[2] = abs(-lost(a, b));
  r[3] = c - lost(a, b) - b;
  r[4] = b + (c - lost(a, b)) + b;
  r[5] = c - lostAndRead(a, b);
  keep(a, b);
  r[6] = c - kept;
  r[7] = c - max(kept, min(kept, kept));
}
