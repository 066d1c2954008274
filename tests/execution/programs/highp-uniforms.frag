#version 300 es
// A result has the highest precision of its arguments, uniforms too: times and distances are large.
//
// input m f32 0.5
// uniform time f32 3001.25
// uniform eye f32 3001.25 3 4
// near 0.0001
// result a f32 1.25 3000.75317 1500.875 3001.25
// result b f32 3001.25 1501.625 -2998.75 0.5625
precision mediump float;
in float m; uniform highp float time; uniform highp vec3 eye;
layout(location = 0) out highp vec4 a; layout(location = 1) out highp vec4 b;
void main() {
  a = vec4(mod(time, m + 9.5), distance(eye, vec3(m)), mix(time, m, 0.5), max(m, time));
  b = vec4(clamp(time, m, 9000.0), time * m + 1.0, min(2.5 - time + m - 0.5, m), 0.5625);
}
