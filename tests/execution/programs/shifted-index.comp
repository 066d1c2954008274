#version 310 es
// The sign of the index counts until the last shift, though its upper bits don't belong to the offset in bytes.
// groups 1 1 1
// buffer Source i32 3 1 4 1
// uniform k i32 0
// result Result i32 3 3 1 4
layout(local_size_x = 4) in;
uniform int k;
layout(std430, binding = 0) readonly buffer Source { int source[]; };
layout(std430, binding = 1) buffer Result { int result[]; };
void main() {
  int id = int(gl_LocalInvocationID.x);
  int a[3];
  a[k] = id;
  result[id] = a[k] > 0 ? source[(a[k] - 1) << k] : 3;
}
