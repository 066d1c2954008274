#version 310 es
// The fragment shader declares another component and doesn't read it.
layout(location = 1, component = 1) out highp float v;
void main() {
  gl_Position = vec4(0.0);
  v = 1.0;
}
