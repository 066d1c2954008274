#version 310 es
// Long arrays of structures go out of uniform and storage blocks, through functions, and back.
// run --chip q100v1
// uniform k i32 3
// buffer Out f32 8 * 0
// buffer All f32 2640 * 0
// result Out f32 912.5 1213.5 1014.5 0 1222.5 0 0 0
precision highp float; precision highp int;
struct Bone { mat3 m; vec2 q; int id; };
struct Skeleton { int count; Bone b[2][40]; vec2 end; };
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Out { float o[]; };
layout(std430, binding = 1) buffer All { layout(row_major) Skeleton all[2]; };
uniform int k;
float use(Skeleton s, int i) { return s.b[1][i].m[1].y + s.b[1][i].q.x * 10.0 + float(s.b[0][i + 1].id) + s.end.y; }
void main() {
  Skeleton s;
  s.count = 7; s.end = vec2(8, 9);
  for (int i = 0; i < 80; ++i) { s.b[i / 40][i % 40] = Bone(mat3(float(i)), vec2(i + k, i), i * 100); s.b[i / 40][i % 40].m[1] += vec3(0.25, 0.5, 0.75); }
  all[0] = s;
  s.b[k - 2][k].q = vec2(77);
  all[1].b = s.b;
  o[0] = use(all[0], k); o[1] = use(all[1], k);
  s = all[k - 2];
  o[2] = use(s, k + 1); o[3] = float(s.count);
  all[0].b[1] = all[1].b[1];
  o[4] = use(all[0], k);
}
