#version 320 es
layout(vertices = 3) out;
uniform int m;
out vec4 d[];
out vec4 never[];
patch out vec3 e;
void main() {
  gl_out[gl_InvocationID].gl_Position = vec4(1);
  if (m > 5) {
    d[gl_InvocationID] = vec4(1);
    e = vec3(2);
  }
  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = gl_TessLevelInner[0] = 1.0;
}
