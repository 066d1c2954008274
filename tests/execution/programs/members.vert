#version 300 es
// input p f32 1 2 3 1 | -1 0.5 0.25 1
// input q i32 1 | 2
// uniform M f32 1 0 0 0  0 2 0 0  0 0 3 0  1 1 1 1
// uniform U f32 1 2 3 0 4 5 6 0 7 8 9 0  0.5 0 0 0 1.5 0 0 0 2.5 0 0 0
// result o f32 0.6625 1e+01 13.872984 8929 | 0.525 1e+01 3.2706907 602
// result s f32 2.4610004 2.9914486 9.105882 | -1.0937037 0.6316805 0.21284601
// near 0.001
in vec4 p; in int q; uniform mat4 M;
layout(std140) uniform U { mat3 n; float w[3]; } b;
out vec4 o; out vec3 s;
const float T[5] = float[5](0.1, 0.2, 0.3, 0.4, 0.5);
float acc = 1.0;
void add(float x) { acc += x; }
void main() {
  add(b.w[q]); for (int i = 0; i < 5; ++i) { if (i == q) continue; if (i == 4) break; add(T[i]); }
  vec3 n = b.n * p.xyz; n = n * b.n; s = normalize(cross(n, vec3(acc, 1.0, 0.0))) + reflect(p.xyz, vec3(0.0, 1.0, 0.0)) + mix(n, p.zyx, 0.25) * 0.01;
  o = M * p + vec4(acc, b.n[q].y, length(p), dot(n, b.n[1]));
  o.w += float(gl_VertexID); gl_Position = o;
  do { o.x *= 0.5; } while (o.x > 1.0);
}
