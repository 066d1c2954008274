#version 310 es
// Distances between boxes, balls and rods: all are boxes with a radius around them, some flat in all directions.
// groups 1 1 1
// buffer Shapes f32 -1.3316169 -1.3641096 -1.1845951 0.4 4 * 0.0 -1.9705712 -2.9835854 1.8908948 0.0 0.8794277 0.7039355 0.54486436 0.0 -0.13498937 0.83557117 -0.1459363 0.4 0.0 0.7356006 0.0 0.0 1.400757 2.8273509 -2.673327 0.4 4 * 0.0 -1.6867353 2.9038017 -2.661611 0.0 0.7637486 0.6526067 0.66902685 0.0 0.12653197 0.8425523 -0.8334208 0.4 0.0 0.8242909 0.0 0.0
// buffer Distances f32 36 * 0
// result Distances f32 0.0 2.2911484 1.3573735 4.420204 3.3044937 1.2397233 2.2911484 0.0 2.5669494 6.5603347 5.628046 2.9931014 1.3573735 2.5669494 0.0 2.4131303 1.719783 0.0 4.420204 6.5603347 2.4131303 0.0 1.9237436 1.7210478 3.3044937 5.628046 1.719783 1.9237436 0.0 1.2693161 1.2397233 2.9931014 0.0 1.7210478 1.2693161 0.0
// near 0.003
precision highp float;
precision highp int;
layout(local_size_x = 6, local_size_y = 6) in;
struct Shape { vec3 centre; float radius; vec3 extent; };
layout(std430, binding = 0) readonly buffer Shapes { Shape shapes[6]; };
layout(std430, binding = 1) writeonly buffer Distances { float distances[6][6]; };

vec3 support(Shape s, vec3 d) { return s.centre + s.extent * mix(vec3(-1.0), vec3(1.0), greaterThan(d, vec3(0.0))); }

struct Simplex { vec3 p[4]; int count; };

vec3 nearestOnLine(inout Simplex s) {
  vec3 a = s.p[0], ab = s.p[1] - a;
  float t = -dot(a, ab);
  if (t <= 0.0) { s.count = 1; return a; }
  float d = dot(ab, ab);
  if (t >= d) { s.p[0] = s.p[1]; s.count = 1; return s.p[0]; }
  return a + ab * (t / d);
}

vec3 nearestOnTriangle(inout Simplex s) {
  vec3 a = s.p[0], b = s.p[1], c = s.p[2], ab = b - a, ac = c - a, n = cross(ab, ac);
  if (dot(n, n) > 1e-12) {
    float u = dot(cross(b, c), n), v = dot(cross(c, a), n), w = dot(cross(a, b), n);
    if (u > 0.0 && v > 0.0 && w > 0.0) return n * (dot(a, n) / dot(n, n));
  }
  Simplex best;
  vec3 nearest = vec3(1e9);
  for (int i = 0; i < 3; i++) {
    Simplex side;
    side.p[0] = s.p[i];
    side.p[1] = s.p[(i + 1) % 3];
    side.count = 2;
    vec3 q = nearestOnLine(side);
    if (dot(q, q) < dot(nearest, nearest)) { nearest = q; best = side; }
  }
  s = best;
  return nearest;
}

vec3 nearestOnTetrahedron(inout Simplex s, out bool isInside) {
  isInside = true;
  Simplex best = s;
  vec3 nearest = vec3(1e9);
  for (int i = 0; i < 4; i++) {
    Simplex face;
    face.count = 3;
    for (int k = 0; k < 3; k++) face.p[k] = s.p[(i + 1 + k) & 3];
    vec3 n = cross(face.p[1] - face.p[0], face.p[2] - face.p[0]);
    // the origin lies on the other side than the fourth point
    if (dot(n, face.p[0]) * dot(n, face.p[0] - s.p[i]) > 0.0) continue;
    isInside = false;
    vec3 q = nearestOnTriangle(face);
    if (dot(q, q) < dot(nearest, nearest)) { nearest = q; best = face; }
  }
  s = best;
  return isInside ? vec3(0.0) : nearest;
}

float gap(Shape a, Shape b) {
  Simplex s;
  vec3 v = a.centre - b.centre;
  if (dot(v, v) < 1e-9) return 0.0;
  s.count = 0;
  for (int round = 0; round < 24; round++) {
    vec3 w = support(a, -v) - support(b, v);
    if (round > 0 && dot(v, v) - dot(v, w) <= 1e-5 * dot(v, v)) break;
    s.p[s.count++] = w;
    bool isInside = false;
    switch (s.count) {
    case 1: v = w; break;
    case 2: v = nearestOnLine(s); break;
    case 3: v = nearestOnTriangle(s); break;
    default: v = nearestOnTetrahedron(s, isInside);
    }
    if (isInside || dot(v, v) < 1e-8) return 0.0;
  }
  return max(length(v) - a.radius - b.radius, 0.0);
}

void main() {
  uvec2 id = gl_LocalInvocationID.xy;
  distances[id.y][id.x] = gap(shapes[id.y], shapes[id.x]);
}
