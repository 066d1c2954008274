#version 320 es
// input a f32 1 2 3 4 | 5 6 7 8
// capture gl_Position c[1] m Out.inner gl_PointSize uv
// result captured f32 2 4 6 8  20  1 2 3 4  7 8  3  1 2 | 10 12 14 16  20  5 6 7 8  7 8  3  5 6
in vec4 a;
out vec2 uv;
out float c[3];
out mat2 m;
out Out { vec3 outer; vec2 inner; } o;
void main() { uv = a.xy; c[0] = 10.0; c[1] = 20.0; c[2] = 30.0; m = mat2(a.xy, a.zw); o.outer = vec3(5.0); o.inner = vec2(7.0, 8.0); gl_PointSize = 3.0; gl_Position = a * 2.0; }
