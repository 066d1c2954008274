#version 320 es
// result where_ f32 1 0.4207317 | 1 0.525 | 0.1766917 1 | 1 0.8783186 | 0.75 0 | 0.5826446 0 | 0 0.6225166 | 0.4140508 1 | 0 0.2409091 | 0 0.02325581 | 0.1863636 1 | 0 0.3866667 | 0 0.7379576 | 0.1785714 1
// result left f32 1 2 | 1 1 | 1 1 | 0 2 | 2 1 | 3 2 | 0 1 | 2 3 | 3 4 | 1 2 | 3 1 | 0 1 | 1 2 | 1 3
// result code i32 1 1301 | 1 1001 | 2 700 | 1 302 | 0 1401 | 0 202 | 3 701 | 2 802 | 3 103 | 3 503 | 2 601 | 3 701 | 3 102 | 2 401
// near 0.003
precision highp float;
precision highp int;
layout(points, invocations = 3) in; layout(line_strip, max_vertices = 24) out;
in vec4 field[]; out vec2 where_; out float left[2]; flat out ivec2 code;
const int Cases[16] = int[](0, 0x30, 0x01, 0x31, 0x12, 0x3012, 0x02, 0x32, 0x23, 0x20, 0x0123, 0x21, 0x13, 0x10, 0x03, 0);
const vec2 Corner[4] = vec2[](vec2(0.0), vec2(1.0, 0.0), vec2(1.0), vec2(0.0, 1.0));
vec2 cut(int e, float level) { int f = (e + 1) & 3; float a = field[0][e] - level, b = field[0][f] - level; return mix(Corner[e], Corner[f], a / (a - b)); }
void put(int e, float level) { where_ = cut(e, level); code.x = e; left[e & 1] += 1.0; gl_Position = vec4(where_, level, 1.0); EmitVertex(); }
void main() {
  left[0] = left[1] = 0.0;
  for (int ring = 0; ring < 4; ++ring) {
    float level = 0.2 + 0.2 * float(ring) + 0.05 * float(gl_InvocationID); int index = 0;
    for (int i = 0; i < 4; ++i) if (field[0][i] > level) index |= 1 << i;
    code.y = index * 100 + ring;
    if (index == 0) { if (ring == 0) return; break; }
    if (index == 15) continue;
    int c = Cases[index];
    switch (index) { case 5: case 10: put(c >> 12 & 3, level); put(c >> 8 & 3, level); EndPrimitive(); c &= 0xff;
      default: put(c >> 4 & 3, level); put(c & 3, level); }
    EndPrimitive();
  }
}
