#version 320 es
// The geometry shader subtracts from the index of a clip distance.
// run --separate
// input value f32  1 2 | 3 4
#extension GL_EXT_clip_cull_distance : require
out gl_PerVertex { vec4 gl_Position; float gl_PointSize; float gl_ClipDistance[3]; float gl_CullDistance[2]; };
in vec2 value;
layout(location = 0) out vec2 place;
void main() {
  gl_Position = vec4(value, 5.0, 1.0);
  gl_PointSize = 3.0;
  for (int i = 0; i < 3; ++i) gl_ClipDistance[i] = value.x + float(i);
  for (int i = 0; i < 2; ++i) gl_CullDistance[i] = value.y * float(i + 10);
  place = vec2(2.0, 3.0);
}
