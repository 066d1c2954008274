#version 320 es
// result a f32 -0.1981126 0.3010618 0.9327986 1 | 0.4874311 0.863855 0.1271434 1
// result b f32 0 0.06499282 0 880 | 0 0 0.4939916 993
// near 0.01
precision highp float;
in vec3 distances; in vec3 n; flat in ivec2 ids; layout(location = 0) out vec4 a; layout(location = 1) out vec4 b;
void main() { float d = min(distances.x, min(distances.y, distances.z)); a = vec4(n, exp2(-d * d)); b = vec4(distances, float(ids.x * 100 + ids.y * 10 + gl_PrimitiveID)); }
