#version 320 es
layout(triangles) in;
layout(triangle_strip, max_vertices = 3) out;
in vec4 c[][3];
in B { vec2 w[2]; } b[];
uniform int m;
out vec4 f[2];
flat out int done;
void main() {
  for (int i = 0; i < 3; ++i) {
    gl_Position = gl_in[m].gl_Position + gl_in[-m].gl_Position + c[m][m] + c[-m][m + 1] + b[m].w[m].xyxy;
    f[m + i] = vec4(2);
    done = 1;
    EmitVertex();
  }
  EndPrimitive();
}
