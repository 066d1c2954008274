#version 320 es
// A sample whose last round is all that counts is done once behind the loop. Binning tells the driver of it, too.
// run --all --option EnableBinningShader=1
// input a f32 1 2 3 4
// texture t 1x1 0.5 0.25 0.5 0.75
// uniform rounds i32 2
// result c f32 0.5 0.25 0.5 0.75
precision highp float;
in vec4 a;
uniform sampler2D t;
uniform int rounds;
out vec4 c;
void main() {
  for (int i = 0; i < rounds; ++i) c = texture(t, a.xy);
  gl_Position = a;
}
