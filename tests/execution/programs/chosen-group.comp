#version 320 es
// The driver chooses the size of the work group, and with it that of shared arrays.
// run --all --option GLAPIType=1
// groups 1 1 1
// constant 5 i32 32
// image img 2x1 0 0 0 0 | 0 0 0 0
// result img f32 496 0 0 0 33 31 0 0
layout(local_size_x = 4, local_size_x_id = 5) in;
layout(set=0, binding=0, rgba32f) writeonly uniform highp image2D img;
shared int s[gl_WorkGroupSize.x + 1u];
void main() {
  s[gl_LocalInvocationIndex] = int(gl_LocalInvocationIndex);
  barrier();
  if (gl_LocalInvocationIndex == 0u) {
    int t = 0;
    for (uint i = 0u; i < gl_WorkGroupSize.x; ++i) t += s[i];
    imageStore(img, ivec2(0, 0), vec4(t, 0, 0, 0));
    imageStore(img, ivec2(1, 0), vec4(s.length(), s[31], 0, 0));
  }
}
