#version 320 es
precision highp float;
precision highp sampler2D;
layout(vertices = 4) out;
uniform sampler2D heights; uniform vec3 eye;
in vec2 place[]; out vec2 corner[]; out float far[]; patch out vec4 levels; patch out float most;
vec3 displaced(vec2 at) { return vec3(at.x, textureLod(heights, at * 0.125, 2.0).r * 3.0, at.y); }
void main() {
  int i = gl_InvocationID;
  vec2 at = i < 3 ? place[i] : place[1] + place[2] - place[0];
  corner[gl_InvocationID] = at;
  vec3 p = displaced(at);
  gl_out[gl_InvocationID].gl_Position = vec4(p, 1.0);
  far[gl_InvocationID] = distance(p, eye);
  barrier();
  float own = 0.5 * (far[i] + far[(i + 1) & 3]);
  gl_TessLevelOuter[i] = clamp(16.0 / own, 1.0, 64.0);
  if (i == 0) {
    most = max(max(far[0], far[1]), max(far[2], far[3]));
    for (int k = 0; k < 4; ++k) levels[k] = 16.0 / (0.5 * (far[k] + far[(k + 1) % 4]));
    gl_TessLevelInner[0] = max(levels[1], levels[3]); gl_TessLevelInner[1] = max(levels[0], levels[2]);
  }
}
