#version 320 es
// Standards of videos are values: functions and variables hand them on.
// uniform full i32 1
// near 1e-05
// result o f32 0.4150772 0.41025 0.3696028
#extension GL_EXT_YUV_target : require
precision highp float;
const yuvCscStandardEXT first = itu_601;
uniform bool full;
out vec3 o;
float getLuma(yuvCscStandardEXT standard) { return rgb_2_yuv(vec3(0.5, 0.25, 1.0), standard).x; }
void main() {
  yuvCscStandardEXT chosen = first;
  o.x = getLuma(chosen);
  if (full) chosen = itu_601_full_range;
  o.yz = vec2(getLuma(chosen), getLuma(full ? itu_709 : itu_601));
}
