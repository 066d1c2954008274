#version 320 es
// A colour of one integer is read, counted up and written; the depth that the pixel had comes along.
// texture inoutSamplerid 1x1 0 0 0 0
// texture inoutSamplergl_LastFragDepthARM 1x1 0.25 0 0 0
// result id u32 1
// result depth f32 0.5
#extension GL_EXT_shader_framebuffer_fetch : require
#extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require
precision highp float;
precision highp int;
layout(location = 0) inout highp uint id;
layout(location = 1) out float depth;
void main() {
  id += 1u;
  depth = gl_LastFragDepthARM * 2.0;
}
