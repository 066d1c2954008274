#version 320 es
// Nothing is left of a large value without itself, also where each use has read it anew.
// groups 1 1 1
// uniform Values i32 1343554297 3420774848 3498377272 1065353216 1200142400 1073741824 1 1
// buffer Sums f32 3 * 0
// result Sums f32 -3e7 70000.5 -3e7
// run --option GLAPIType=1
precision highp float;
layout(local_size_x = 1) in;
layout(set = 0, binding = 0, std430) buffer Sums { float sums[3]; };
layout(set = 0, binding = 1, std140) uniform Values {
  float none, far, lowest, yes, light, two; // 1e10, -3e7, -2e10, 1, 70000.5 and 2
  bool hit;
  int rounds;
} u;
layout(constant_id = 1) const highp float one = 1.0;
void main() {
  sums[0] = fma(u.far, u.yes, u.light * (one - u.yes)) - (max(u.none, u.lowest) - u.none);
  sums[1] = fma(u.light, u.yes, u.far * (one - u.yes)) + (u.none - floor(u.none));
  for (int i = 0; i < u.rounds; ++i) {
    sums[2] = (u.none - (u.hit ? u.none : u.lowest)) +
              (u.far * (1.0 - float(!u.hit)) * u.two + u.light * float(!u.hit) * u.two) * 0.5;
  }
}
