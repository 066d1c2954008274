#version 320 es
#extension GL_EXT_clip_cull_distance : require
// input a f32 1 2 3 4
// capture O[1].m O[0].r[1] O[0].m O[1].s O[0].s.y
// result captured f32 4 3 2 1  6  1 2 3 4  12 13  11
struct S { float x; float y; };
in vec4 a;
out O { mat2 m; float r[2]; S s; } o[2];
void main() {
  o[0].m = mat2(a);
  o[1].m = mat2(a.wzyx);
  o[0].r[0] = 5.0;
  o[0].r[1] = 6.0;
  o[1].r[0] = 7.0;
  o[1].r[1] = 8.0;
  o[0].s = S(10.0, 11.0);
  o[1].s = S(12.0, 13.0);
  gl_ClipDistance[0] = a.x;
  gl_ClipDistance[1] = a.y;
  gl_ClipDistance[2] = a.z;
  gl_Position = a;
}
