#version 310 es
// A matrix is transposed and turned so often that each element has come from somewhere else hundreds of times.
//
// run
//
// groups 1 1 1
// buffer A f32 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16
// buffer B f32 16 * 0
// result B f32 1 2 3 16 5 6 7 8 9 10 11 2 8 14 14 16
layout(local_size_x = 1) in;
layout(std430, binding = 0) readonly buffer A { mat4 a; };
layout(std430, binding = 1) writeonly buffer B { float b[16]; };
#define TURN r = transpose(r); r[1] = r[1].yzwx; r[2].w = r[0].y; r[3].xyzw = r[3].zwxy;
#define FOUR(X) X X X X
void main() {
  mat4 r = a;
  FOUR(FOUR(FOUR(FOUR(TURN))))
  for (int i = 0; i < 4; ++i)
    for (int k = 0; k < 4; ++k) b[4 * i + k] = r[i][k];
}
