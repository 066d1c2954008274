#version 310 es
// uniform B f32 260 * 2
// buffer O f32 8 * 0
// result O f32 8 * 4
layout(local_size_x = 8) in;
struct S { vec4 a[64]; float k; };
layout(std140, binding = 0) uniform B { S s; };
layout(std430, binding = 1) buffer O { float o[]; };
void main() {
  uint l = gl_LocalInvocationIndex;
  
  o[l] = s.a[l].y * s.k;
}
