#version 310 es
// Rays through a tree of boxes with a stack each; the tree is built by the group.
// buffer Hits f32 64 * 0
// result Hits f32 -1 -1 0 1 -1 -1 0 1 -1 -1 0 1 -1 -1 0 1 -1 -1 0 1 5.2163715 4 0.73370713 4 5.385607 6 0.3075995 4 -1 -1 0 4 -1 -1 0 1 -1 -1 0 4 5.270149 1e+01 0.20026058 4 -1 -1 0 4 -1 -1 0 1 -1 -1 0 1 -1 -1 0 1 -1 -1 0 1
// near 0.001
precision highp float; precision highp int;
layout(local_size_x = 4, local_size_y = 4) in;
struct Node { vec3 low; int left; vec3 high; int count; };
struct Ray { vec3 origin, direction, inverse; };
struct Hit { float t; int id; vec2 bary; };
layout(std430, binding = 0) buffer Hits { vec4 hits[]; };
shared Node nodes[15];
const float INF = 1e30;
void corners(int tri, out vec3 a, out vec3 b, out vec3 c) {
  float x = float(tri & 3), y = float(tri >> 2);
  a = vec3(x, y, 3.0 + 0.1 * x); b = a + vec3(0.9, 0.0, 0.2); c = a + vec3(0.1, 0.9, -0.1 * y);
}
bool triangle(Ray r, int id, inout Hit best) {
  vec3 a, b, c;
  corners(id, a, b, c);
  vec3 e1 = b - a, e2 = c - a, p = cross(r.direction, e2);
  float det = dot(e1, p);
  if (abs(det) < 1e-7) return false;
  float inv = 1.0 / det;
  vec3 s = r.origin - a;
  float u = dot(s, p) * inv;
  if (u < 0.0 || u > 1.0) return false;
  vec3 q = cross(s, e1);
  float v = dot(r.direction, q) * inv;
  if (v < 0.0 || u + v > 1.0) return false;
  float t = dot(e2, q) * inv;
  if (t <= 0.0 || t >= best.t) return false;
  best = Hit(t, id, vec2(u, v));
  return true;
}
float box(Ray r, Node n, float far_) {
  vec3 a = (n.low - r.origin) * r.inverse, b = (n.high - r.origin) * r.inverse;
  vec3 lo = min(a, b), hi = max(a, b);
  float near_ = max(max(lo.x, lo.y), max(lo.z, 0.0)), end = min(min(hi.x, hi.y), min(hi.z, far_));
  return near_ <= end ? near_ : INF;
}
void build(int i) {
  if (i < 7) return;
  int first = (i - 7) * 2;
  Node n; n.low = vec3(INF); n.high = vec3(-INF); n.left = first; n.count = 2;
  for (int k = 0; k < 2; ++k) { vec3 a, b, c; corners(first + k, a, b, c); n.low = min(n.low, min(a, min(b, c))); n.high = max(n.high, max(a, max(b, c))); }
  nodes[i] = n;
}
void main() {
  int id = int(gl_LocalInvocationIndex);
  if (id < 15) build(id);
  barrier();
  for (int level = 2; level >= 0; --level) {
    int first = (1 << level) - 1;
    if (id >= first && id < 2 * first + 1) {
      Node l = nodes[2 * id + 1], r = nodes[2 * id + 2];
      nodes[id] = Node(min(l.low, r.low), 2 * id + 1, max(l.high, r.high), 0);
    }
    barrier();
  }
  Ray r;
  r.origin = vec3(1.3, 1.7, -2.0);
  r.direction = normalize(vec3((vec2(gl_LocalInvocationID.xy) - 1.4) * 0.31 + 0.001, 1.0));
  r.inverse = 1.0 / r.direction;
  Hit best = Hit(INF, -1, vec2(0.0));
  int stack[8], top = 0, steps = 0;
  stack[top++] = 0;
  while (top > 0) {
    Node n = nodes[stack[--top]];
    steps++;
    if (box(r, n, best.t) >= best.t) continue;
    if (n.count > 0) {
      for (int k = 0; k < n.count; ++k) triangle(r, n.left + k, best);
      continue;
    }
    float dl = box(r, nodes[n.left], best.t), dr = box(r, nodes[n.left + 1], best.t);
    int near_ = n.left, far_ = n.left + 1;
    if (dr < dl) { int t = near_; near_ = far_; far_ = t; float d = dl; dl = dr; dr = d; }
    if (dr < best.t) stack[top++] = far_;
    if (dl < best.t) stack[top++] = near_;
  }
  hits[id] = vec4(best.id >= 0 ? best.t : -1.0, float(best.id), best.bary.x, float(steps));
}
