#version 320 es
layout(quads) in;
in vec4 control[];
out vec4 inner;
void main() {
  inner = mix(control[0], control[1], gl_TessCoord.x) + gl_in[2].gl_Position * gl_TessCoord.y;
  gl_Position = gl_in[0].gl_Position;
}
