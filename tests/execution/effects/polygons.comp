#version 310 es
// The hulls of some points, cut to a window, and how large these are.
// groups 1 1 1
// buffer Points f32 0.10353709 0.63428956 0.06224782 0.067347616 0.20876318 0.1623032 0.34005365 0.052575603 0.0002332819 0.15126494 0.10146437 0.3636099 0.025500886 0.87433237 0.614069 0.14855048 0.25225776 0.34738955 0.36416343 0.12284223 0.8489369 0.9931027 0.46598947 0.48383465 0.08588466 0.10218762 0.34263584 0.2647569 0.8288554 0.16143861 0.023095721 0.95098555 0.52825737 0.14660254 0.5431724 0.027042491 0.52810943 0.97850126 0.86332506 0.6961968 0.2611152 0.36669978 0.16704203 0.7719379 0.5325924 0.7790549 0.329665 0.22304167 0.8115112 0.98492604 0.8526288 0.8060786 0.81833297 0.739873 0.2267395 0.51763874 0.35556254 0.02898015 0.027937075 0.27941853 0.25917438 0.6925219 0.9565151 0.4472277 0.9370212 0.98803806 0.95500064 0.36463588 0.22046232 0.22684583 0.19670616 0.20437336 0.6240664 0.9003083 0.8404355 0.4794734 0.65297806 0.79964375 0.08477849 0.66058564 0.90977716 0.78230286 0.7501405 0.47803274 0.17852172 0.78913546 0.3325172 0.80082357 0.9716573 0.3958385 0.40138683 0.946797 0.7247987 0.17000365 0.12703837 0.1511507 0.2 0.25 0.8 0.2 0.9 0.75 0.45 0.9 0.15 0.7
// buffer Areas f32 16 * 0
// result Areas f32 6.0 0.59675294 5.0 0.3242211 6.0 0.66358554 7.0 0.39570048 7.0 0.5443268 7.0 0.36175865 8.0 0.5608882 6.0 0.4040817
// near 0.0005
precision highp float;
precision highp int;
layout(local_size_x = 4) in;
layout(std430, binding = 0) readonly buffer Points { vec2 clouds[4][12]; vec2 window[5]; };
layout(std430, binding = 1) writeonly buffer Areas { vec4 areas[4]; };
#define MOST 20
struct Polygon { vec2 corners[MOST]; int count; };

float turn(vec2 a, vec2 b, vec2 c) { return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x); }

void sortPoints(inout vec2 p[12]) {
  for (int i = 1; i < 12; i++) {
    vec2 v = p[i];
    int j = i - 1;
    while (j >= 0 && (p[j].x > v.x || (p[j].x == v.x && p[j].y > v.y))) { p[j + 1] = p[j]; j--; }
    p[j + 1] = v;
  }
}

Polygon hull(vec2 points[12]) {
  sortPoints(points);
  Polygon h;
  h.count = 0;
  for (int side = 0; side < 2; side++) {
    int first = h.count;
    for (int i = 0; i < 12; i++) {
      vec2 p = points[side == 0 ? i : 11 - i];
      while (h.count >= first + 2 && turn(h.corners[h.count - 2], h.corners[h.count - 1], p) <= 0.0) h.count--;
      h.corners[h.count++] = p;
    }
    h.count--;
  }
  return h;
}

Polygon clip(Polygon shape) {
  for (int i = 0; i < 5; i++) {
    vec2 a = window[i], b = window[(i + 1) % 5];
    Polygon next;
    next.count = 0;
    for (int j = 0; j < shape.count; j++) {
      vec2 p = shape.corners[j == 0 ? shape.count - 1 : j - 1], q = shape.corners[j];
      float sp = turn(a, b, p), sq = turn(a, b, q);
      if ((sp >= 0.0) != (sq >= 0.0)) next.corners[next.count++] = mix(p, q, sp / (sp - sq));
      if (sq >= 0.0) next.corners[next.count++] = q;
    }
    shape = next;
  }
  return shape;
}

float area(const Polygon p) {
  float sum = 0.0;
  for (int i = 0; i < p.count; i++) {
    vec2 a = p.corners[i], b = p.corners[i + 1 == p.count ? 0 : i + 1];
    sum += a.x * b.y - b.x * a.y;
  }
  return 0.5 * sum;
}

void main() {
  uint id = gl_LocalInvocationIndex;
  Polygon whole = hull(clouds[id]), seen = clip(whole);
  areas[id] = vec4(whole.count, area(whole), seen.count, area(seen));
}
