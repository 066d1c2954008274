#version 320 es
// Vectors of three lie apart in blocks, and side by side elsewhere.
// run --all
// buffer In f32 1 2 3 0 4 5 6 0
// result Out f32 4 5 6 1 2 3
layout(local_size_x = 1) in;
layout(std430, binding = 0) readonly buffer In { vec3 a[2]; };
layout(std430, binding = 1) buffer Out { float r[6]; };
shared vec3 s[2][2];
void main() {
  s[1] = a;
  vec3 own[2];
  own = a;
  r[0] = s[1][1].x, r[1] = s[1][1].y, r[2] = own[1].z;
  r[3] = own[0].x, r[4] = own[0].y, r[5] = s[1][0].z;
}
