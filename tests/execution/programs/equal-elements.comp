#version 310 es
// A vector whose elements stay equal, and sums that pick one value by its index.
// groups 1 1 1
// buffer Values f32 0.5 1 2 4 3
// buffer Results f32 16 * 0
// result Results f32 0.5 2 1.75 1.75 1 2 3.5 3.5 2 2 7 7 4 2 14 14

layout(local_size_x = 4) in;
layout(std430, binding = 0) buffer Values { float values[]; };
layout(std430, binding = 1) buffer Results { vec4 results[]; };

void main() {
  const vec4 X = vec4(1, 0, 0, 0), Y = vec4(0, 1, 0, 0), Z = vec4(0, 0, 1, 0), W = vec4(0, 0, 0, 1);
  int i = int(gl_LocalInvocationID.x), rounds = int(values[4]), second = rounds - 1;
  vec4 sum = vec4(0.0), last;
  for (int round = 0; round < rounds; ++round)
    last = (sum += values[round] * values[i]);
  float mine = values[0] * X[i] + values[1] * Y[i] + values[2] * Z[i] + values[3] * W[i];
  float shared_one = values[0] * X[second] + values[1] * Y[second] + values[2] * Z[second];
  results[i] = vec4(mine, shared_one, sum.y, last.z);
}
