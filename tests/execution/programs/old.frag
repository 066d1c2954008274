#version 100
// input v f32 0.5 2.0 | -1.0 0.25
// uniform l[0].c f32 1 2 3
// uniform l[0].r f32 0.5
// uniform l[1].c f32 4 5 6
// uniform l[1].r f32 2
// result gl_FragColor f32 38.25 49.5 60.75 2.7400312 | 4.78125 6.1875 7.59375 3.396614
// near 0.01
precision highp float;
struct L { vec3 c; float r; }; uniform L l[2]; varying vec2 v;
vec3 sum(L a, vec3 x) { return a.c * a.r + x; }
void main() { if (v.x > 0.0) int s; else int s; vec3 s = vec3(0.0); for (int i = 0; i < 2; i++) s = sum(l[i], s); s *= mod(v.x, 0.75) + pow(v.y, 2.0); gl_FragColor = vec4(s, exp2(v.x) + atan(v.y, v.x)); }
