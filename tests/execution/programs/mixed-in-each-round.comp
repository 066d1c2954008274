#version 320 es
// 32 numbers that depend on one another in hundreds of lines of a loop: their road through all rounds has no end.
// groups 1 1 1
// buffer Sums i32 3 0
// result Sums i32 3 3567712201
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Sums { uint count, sum; };

#define MIX(A, B) B += A * 3u + i;
#define FOUR(A, B, C, D, E) MIX(A, B) MIX(B, C) MIX(C, D) MIX(D, E)
#define ROW FOUR(a, b, c, d, e) FOUR(e, f, g, h, j) FOUR(j, k, l, m, n) FOUR(n, o, p, q, r) \
            FOUR(r, s, t, u, v) FOUR(v, w, x, y, z) FOUR(z, A, B, C, D) FOUR(D, E, F, G, a)
#define ROWS ROW ROW ROW ROW
#define ADD(A, B, C, D) sum = ((((sum * 31u + A) * 31u + B) * 31u + C) * 31u) + D;

void main() {
  uint a = 1u, b = 2u, c = 3u, d = 4u, e = 5u, f = 6u, g = 7u, h = 8u, j = 9u, k = 10u, l = 11u, m = 12u, n = 13u,
       o = 14u, p = 15u, q = 16u, r = 17u, s = 18u, t = 19u, u = 20u, v = 21u, w = 22u, x = 23u, y = 24u, z = 25u,
       A = 26u, B = 27u, C = 28u, D = 29u, E = 30u, F = 31u, G = 32u;
  for (uint i = 0u; i < count; ++i) { ROWS ROWS ROWS if (b == 5u) break; }
  ADD(a, b, c, d) ADD(e, f, g, h) ADD(j, k, l, m) ADD(n, o, p, q)
  ADD(r, s, t, u) ADD(v, w, x, y) ADD(z, A, B, C) ADD(D, E, F, G)
}
