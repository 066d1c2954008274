#version 320 es
// The built-in structure is a type like those of the shader.
// uniform gl_DepthRange.near f32 0.25
// uniform gl_DepthRange.far f32 0.75
// uniform gl_DepthRange.diff f32 0.5
// result o f32 1 1.25 0
precision highp float;
out vec3 o;
float add(gl_DepthRangeParameters range) { return range.near + range.far; }
void main() {
  gl_DepthRangeParameters wider = gl_DepthRange;
  wider.diff += 0.75;
  o = vec3(add(gl_DepthRange), wider.diff, wider == gl_DepthRange);
}
