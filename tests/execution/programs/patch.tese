#version 320 es
layout(quads) in;
in vec4 control[];
// Nobody writes these, and nobody reads them.
patch in vec4 spare;
patch in vec2 spares[2];
patch in Spare { vec4 a; } block;
out vec4 inner;
void main() {
  inner = mix(control[0], control[1], gl_TessCoord.x) + gl_in[2].gl_Position * gl_TessCoord.y;
  gl_Position = gl_in[0].gl_Position;
}
