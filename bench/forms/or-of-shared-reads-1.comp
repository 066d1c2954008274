#version 310 es
// result O i32 13 14 10 10 12 11 11 11 15 11 12 11 13 14 15 12 13 11 12 12 12 11 15 13 13 11 11 15 11 13 12 13 11 13 15 10 10 11 12 11 13 11 11 12 14 12 12 12 11 12 11 11 15 13 11 13 12 12 11 12 11 13 11 11
// groups 1 1 1
// buffer O i32 90 -94 42 32 61 13 44 -65 99 2 -77 -22 -92 94 -99 11 83 -40 4 50 -8 -63 -99 90 -86 -28 -38 97 15 84 -73 64 21 88 -98 37 32 -56 -20 -50 75 -60 -31 9 92 45 -72 58 26 -8 -63 43 97 71 24 -78 1 -19 44 45 -56 74 -53 20
layout(std430, binding = 0) buffer O { int o[]; }; shared int s[64];
layout(local_size_x=64) in;
void main() { int l = int(gl_LocalInvocationIndex), v = o[l], r = 0; s[l] = v; barrier(); for (int i = 0; i < 16; i++) { int a = s[i], b = s[i + 1]; if (a < v || b > v) r++; } o[l] = r; }
