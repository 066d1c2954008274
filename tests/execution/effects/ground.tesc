#version 320 es
// uniform eye f32 2 3 4
// uniform most f32 8
precision highp float;
layout(vertices = 3) out;
uniform vec3 eye;
uniform float most;
in vec2 place[];
out vec2 places[];
patch out vec3 tint;
float refine(vec4 a, vec4 b) {
  vec3 middle = 0.5 * (a.xyz + b.xyz);
  return clamp(most / max(distance(middle, eye), 0.5), 1.0, most);
}
void main() {
  places[gl_InvocationID] = place[gl_InvocationID];
  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
  if (gl_InvocationID == 0) {
    float sum = 0.0;
    for (int i = 0; i < 3; ++i) {
      float level = refine(gl_in[i].gl_Position, gl_in[(i + 1) % 3].gl_Position);
      gl_TessLevelOuter[i] = level;
      sum += level;
    }
    gl_TessLevelInner[0] = sum / 3.0;
    tint = vec3(sum / 24.0, most * 0.125, 0.5);
  }
}
