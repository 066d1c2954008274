#version 310 es
// An array of arrays outside of a block: the driver is told of all dimensions.
// run --chip q100v1
// uniform w f32 1 2 3 4 5 6
// uniform v[1] f32 7 8
// uniform i i32 1
// buffer R f32 0 0 0
// result R f32 21 6 8
layout(local_size_x = 1) in;
uniform float w[2][3], v[3][2];
uniform int i;
layout(std430, binding = 0) buffer R { float r[3]; };
void main() {
  r[0] = w[0][0] + w[0][1] + w[0][2] + w[1][0] + w[1][1] + w[1][2];
  r[1] = w[i][i + 1];
  r[2] = v[i][i];
}
