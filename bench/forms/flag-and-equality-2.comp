#version 310 es
// buffer I f32 1 2 3 4 5 6 7 8 1 2 3 4 5 6 7 9
// buffer O f32 0
// result O f32 9
layout(local_size_x = 1) in;
layout(std430, binding = 0) readonly restrict buffer I { float v[16]; };
layout(std430, binding = 1) restrict buffer O { float o; };
void main() {
  float m = v[0];
  int i = 1;
  bool run = true;
  while (run) {
    m = max(m, v[i]);
    i++;
    if (i == 16) run = false;
  }
  o = m;
}
