#version 100
// input p f32 0 | 1 | 14 | 15
// uniform u f32 1 2 3 4 5 6 7 8 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 3 5 7 9 2 4 6 8
// result gl_FragColor f32 1 2 3 4 | 5 6 7 8 | 3 5 7 9 | 2 4 6 8
precision highp float;
uniform vec4 u[16];
varying float p;
void main() {
  vec4 v = vec4(0.0);
  for (int i = 0; i < 16; ++i)
    if (i == int(p)) { v = u[i]; break; }
  gl_FragColor = v;
}
