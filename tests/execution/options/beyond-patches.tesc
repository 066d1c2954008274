#version 320 es
layout(vertices = 3) out;
in vec4 c[][3];
in B { vec2 w[2]; } b[];
uniform int m;
out vec4 d[][4];
patch out vec4 e[5];
void main() {
  for (int i = 0; i < 4; ++i)
    d[gl_InvocationID][i] = vec4(0);
  for (int i = 0; i < 5; ++i)
    e[i] = vec4(0);
  gl_out[gl_InvocationID].gl_Position = gl_in[m].gl_Position + gl_in[-m].gl_Position + c[m][m] + c[-m][m + 1] + b[m].w[m].xyxy;
  d[gl_InvocationID][m] = vec4(1);
  d[gl_InvocationID][-m][m] = 3.0;
  e[m] = vec4(1);
  e[-m][m] = 2.0;
  gl_TessLevelOuter[m] = gl_TessLevelInner[m] = 1.0;
  barrier();
  gl_out[gl_InvocationID].gl_Position += gl_out[m].gl_Position + d[m][m] + d[-m][1] + e[m + 1] + gl_TessLevelOuter[-m];
}
