#version 310 es
// buffer B f32 256 * 2
// buffer O f32 8 * 0
// result O f32 8 * 2
layout(local_size_x = 8) in;
layout(std430, binding = 0) readonly buffer B { vec4 a[64]; };
layout(std430, binding = 1) buffer O { float o[]; };
void main() {
  uint l = gl_LocalInvocationIndex;
  
  o[l] = a[l].y;
}
