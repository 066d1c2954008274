#version 310 es
// The bits of this position are those of and-light.vert, which has the same text for it.
// Exact bits, which a chip with other multiply-adds wouldn't give.
// run --chip q100v1
// input p f32 0.3687051 0.725361 0.8855807 | 1.327351 0.7196957 1.266975
// input w f32 0.3713 0.6287 | 0.1731 0.8269
// input ix i32 0 1 | 1 0
// uniform mvp f32 -0.09279286 -0.7602815 0.1312826 0.2218236 -1.460657 -0.8498106 -0.6615529 1.249036 0.7971764 -1.021187 0.891441 -1.083698 0.3523576 -1.119902 -1.494675 1.114214
// uniform bones f32 -1.062894 -1.304581 -0.5959227 0.30933 -1.489851 0.5338027 -0.4863094 -0.5701262 0.9555542 -0.05776444 -0.5526207 -0.05634484 0.6140074 -1.328997 1.425299 -1.431403 0.7493851 1.034643 -1.445797 0.8632149 -0.4014466 0.2355565 -1.472765 -1.359819
// result gl_Position i32 -1084418048 1070211232 -1068828347 1076649159 1080202215 1076611082 -1089383143 -1075067227
precision highp float;
in vec3 p;
in vec2 w;
in ivec2 ix;
uniform mat4 mvp;
uniform vec4 bones[6];
void main() {
  vec4 h = vec4(p, 1.0);
  vec3 s = vec3(0.0);
  for (int i = 0; i < 2; i++) {
    int b = ix[i] * 3;
    s += w[i] * vec3(dot(bones[b], h), dot(bones[b + 1], h), dot(bones[b + 2], h));
  }
  gl_Position = mvp * vec4(s, 1.0);
}
