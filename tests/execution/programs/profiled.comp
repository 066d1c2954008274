#version 310 es
// run --option ShaderProfileFlags=1
// uniform steps i32 5
// result B i32 58 155 188 285
// result profile i32 4 20 4 0
layout(local_size_x = 4) in;
layout(std430, binding = 0) buffer B { int r[4]; };
uniform int steps;
void main() {
  int sum = 0, id = int(gl_LocalInvocationID.x);
  for (int i = 0; i < steps; ++i)
    sum = (sum * 3 + i) ^ id;
  r[id] = sum;
}
