#version 320 es
// run
// run --switch enable-hint-checker=1
// input a f32 1 2 3 4
// result u f32 3
in vec4 a; out float u; out float w;
void main() {
  float f = a.x; int k = 0;
  while (true) { if (k >= 2) { break; } f = f + 0.5; k = k + 1; continue; }
  w = f; gl_Position = a;
  float g = a.y; int l = 0;
  while (true) { if (l >= 2) { break; } g = g + 0.5; l = l + 1; continue; }
  u = g;
}
