#version 310 es
// run --all --option EnableAliasRT=1 --option EnableEarlyPreamble=1 --option EnableLegacyCBPreloadViaPreamble=1 --option EnablePreambleForGLWhenHLSQPreloadOn=1
// input a f32  0.1 0.1 | 0.6 0.1 | 0.1 0.6 | 0.6 0.6
// texture t 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// uniform u f32 2 3
// result c f32 1 0 4 0.25 | 0 1 4 0.25 | 0 0 4 0.25 | 1 1 4 0.25
// result d f32 0 0 | 0.5 0 | 0 0 | 0.5 0
// result gl_FragDepth f32 3 3 3 3
precision highp float;
layout(location = 0) in vec2 a;
layout(binding = 0) uniform mediump sampler2D t;
uniform vec2 u;
layout(location = 0) out vec4 c;
layout(location = 1) out vec2 d; // a branch writes it for some pixels only
void main() {
  c = vec4(texture(t, a).xy, exp2(u.x), 0.25);
  gl_FragDepth = u.y; // no colour, so it has no alias
  d = vec2(0.0);
  if (a.x > 0.5)
    d.x = 0.5;
}
