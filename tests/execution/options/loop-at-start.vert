#version 310 es
// A loop that begins the shader: what the preamble is followed by stays in front of it.
// run --all --option EnableEarlyPreamble=1 --option EnableLegacyCBPreloadViaPreamble=1
// uniform first f32 1
// uniform last f32 0
// input corner f32 1 2 3 4
// result gl_Position f32 1 2 3 4
uniform highp float first, last;
in highp vec4 corner;
void main() {
  do {
  } while (last - first > last);
  gl_Position = corner;
}
