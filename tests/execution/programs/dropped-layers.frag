#version 320 es
// Dropped pixels stay for their neighbours in a loop that counts, also when pixels meet there, when it counts with
// floats, and when one in it doesn't count.
// input x f32 3 | 4 | 5 | 6
// uniform layers f32 3
// buffer C i32 0
// result C i32 2
// result o f32 3 0 9 | dropped | 3 0 9 | 3 0 9
precision highp float;
in float x;
uniform float layers;
out vec3 o;
layout(std430, binding = 0) buffer C { int hits; };
void main() {
  o = vec3(0.0);
  for (int i = 0; i < 3; ++i) {
    if (x == 6.0 && i == 1) atomicAdd(hits, 1);
    if (x == 4.0) discard;
    o.x += dFdx(x);
  }
  for (float i = 0.0; i < layers && o.x < 90.0; i += 1.0) {
    if (x == 3.0 && i == 2.0) atomicAdd(hits, 1);
    if (x == 4.0 + layers) discard;
    o.y += dFdx(i);
  }
  for (float i = layers; i > 0.0; --i) {
    for (float t = 0.0; t < 4.0; t += x)
      if (t + x == 4.0) discard;
    o.z += dFdx(x) * layers;
  }
}
