#version 310 es
// Only a case that never runs reads component 70 of the vector, and a weight by it.
// uniform one i32 1
// uniform weight f32 2 3 4
// buffer Result f32 0
// result Result f32 3
layout(local_size_x = 1) in;
uniform int one;
uniform float weight[3];
layout(std430, binding = 0) buffer Result { float result; };
void main() {
  uvec4 index;
  index[one] = gl_LocalInvocationID.x + 1u;
  float sum = 0.0;
  for (int i = 0; i < one; ++i)
    switch (one) {
    case 1: sum += weight[i + 1]; break;
    case 70: sum += weight[index[one]]; break;
    }
  result = sum;
}
