#version 320 es
layout(triangles) in;
in vec4 d[][4];
patch in vec4 e[5];
uniform int m;
out vec4 f[2];
flat out int done;
void main() {
  gl_Position = gl_in[m].gl_Position + gl_in[-m].gl_Position + d[m][m] + d[-m][m + 1] + e[m] + e[-m][m] + gl_TessLevelOuter[m] +
                gl_TessLevelInner[-m];
  f[m] = vec4(2);
  done = 1;
}
