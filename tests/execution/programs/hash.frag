#version 300 es
// Nothing says how large an integer is, and the hash needs all 32 bits.
// input p f32 1.5 2.5 | 100.5 7.5 | 1234.5 999.5
// near 0.001
// result c f32 0.49190748 0.84705883 0.92831314 1 | 0.7721579 0.68235296 0.6724193 1 | 0.6650739 0.84705883 0.25889984 1
precision highp float;
in vec2 p; out vec4 c;
uint pcg(uint v) { uint s = v * 747796405u + 2891336453u; uint w = ((s >> ((s >> 28) + 4u)) ^ s) * 277803737u; return (w >> 22) ^ w; }
void main() {
  uint h = pcg(uint(p.x) + pcg(uint(p.y)));
  c = vec4(float(h) / 4294967295.0, float(h & 255u) / 255.0, float((h >> 8) & 0xffffu) / 65535.0, 1.0);
}
