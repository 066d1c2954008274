#version 320 es
// result colour f32 1.585 2.303 1.26 2.853 | 104.108 103.719 103.752 104.849 | 206.8 206.477 205.144 205.474 | 308.36 307.374 307.679 307.757 | 410.019 410.948 410.011 410.561 | 511.777 511.674 511.154 511.578
// near 0.001
precision highp float;
uniform highp samplerCube before; in vec3 dir; flat in int face; uniform float rough; out vec4 colour;
void main() { vec3 r = reflect(normalize(dir), vec3(0.0, 1.0, 0.0)); colour = textureLod(before, r, rough) + texture(before, dir, 0.5) + vec4(float(gl_Layer * 100 + face)); }
