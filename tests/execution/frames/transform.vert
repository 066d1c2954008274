#version 310 es
// What most games write first. Nobody needs the products of the matrices.
// input a_position f32 0.3 0.7 -0.4 | 1.2 -0.5 0.6
// input a_normal f32 0.1 0.9 0.3 | 0.5 -0.2 0.8
// uniform u_model f32 0.25 0.48 0.59 0.88 0.48 0.84 -0.94 -0.07 0.89 0.3 0.8 -0.77 -0.06 -0.51 0.09 0.15
// uniform u_view f32 -0.97 -0.57 -0.44 0.83 0.53 -0.68 0.59 -0.72 0.23 -0.75 -1 0.74 -0.58 -0.57 0.96 0.74
// uniform u_projection f32 -0.42 0.92 0.08 0.36 -0.59 0.88 0.38 0.93 0.79 -0.4 -0.28 -0.67 -0.71 -0.87 -0.4 0.21
// result gl_Position f32 1.355264 -0.8580251 -0.3631722 -1.074112 | -1.365732 -3.901706 -1.391226 -0.6344131
// result v_normal f32 -0.23479 -0.49293 0.55814 | -0.20116 -1.38444 -1.42048
// near 0.00001
precision highp float;
in vec3 a_position, a_normal;
uniform mat4 u_model, u_view, u_projection;
out vec3 v_normal;
void main() {
  mat4 modelView = u_view * u_model;
  v_normal = mat3(modelView) * a_normal;
  gl_Position = u_projection * u_view * u_model * vec4(a_position, 1.0);
}
