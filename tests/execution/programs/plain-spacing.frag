#version 320 es
precision highp float;
layout(location = 0) in vec4 before;
layout(location = 1) in vec4 behind;
layout(location = 0) out vec4 o;
layout(location = 1) out vec4 p;
void main() {
  o = before;
  p = behind;
}
