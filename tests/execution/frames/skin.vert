#version 310 es
// input a_position f32 1 2 3 | -1 0.5 2 | 0.25 -2 1
// input a_normal f32 0 1 0 | 0.6 0 0.8 | 0 -0.6 0.8
// input a_bones u32 0 1 2 3 | 3 2 1 0 | 1 1 2 0
// input a_weights f32 0.5 0.25 0.125 0.125 | 0.7 0.3 0 0 | 0.25 0.25 0.25 0.25
// texture u_palette 8x2 0.447 0.123 0.790 0.370 | 0.565 0.043 0.486 0.222 | 0.672 0.400 0.976 0.840 | 0.561 0.708 0.139 0.824 | 0.596 0.346 0.133 0.470 | 0.748 0.296 0.809 0.301 | 0.476 0.173 0.035 0.771 | 0.112 0.009 0.723 0.500 | 0.456 0.589 0.821 0.149 | 0.856 0.150 0.155 0.525 | 0.257 0.005 0.620 0.445 | 0.250 0.885 0.465 0.006 | 0.909 0.435 0.887 0.213 | 0.187 0.290 0.699 0.778 | 0.474 0.769 0.847 0.345 | 0.953 0.876 0.222 0.013
// uniform u_viewProjection f32 1.5 0 0 0  0 2 0 0  0 0 -1.02 -1  0 0 -0.2 0
// result gl_Position f32 2.71753073 -0.686799526 -3.82261729 -3.55158567 | 2.76967669 -2.11191893 -1.93423414 -1.70022953 | 2.37644482 3.0774951 0.862455785 1.04162335
// result v_normal f32 -0.391137898 -0.480263829 0.785084546 | 0.949979901 0.269304454 -0.158156395 | 0.974053681 0.152285695 -0.167417407
// near 0.001
precision highp float;
in vec3 a_position, a_normal; in uvec4 a_bones; in vec4 a_weights;
uniform sampler2D u_palette; uniform mat4 u_viewProjection; out vec3 v_normal;
// dual quaternions: two texels for each bone
void main() {
  vec4 real = vec4(0), dual = vec4(0), first = texelFetch(u_palette, ivec2(a_bones.x, 0), 0);
  for (int i = 0; i < 4; ++i) {
    vec4 r = texelFetch(u_palette, ivec2(a_bones[i], 0), 0), d = texelFetch(u_palette, ivec2(a_bones[i], 1), 0);
    float w = dot(r, first) < 0.0 ? -a_weights[i] : a_weights[i];
    real += r * w; dual += d * w;
  }
  float n = 1.0 / length(real); real *= n; dual *= n;
  vec3 p = a_position + 2.0 * cross(real.xyz, cross(real.xyz, a_position) + real.w * a_position);
  p += 2.0 * (real.w * dual.xyz - dual.w * real.xyz + cross(real.xyz, dual.xyz));
  v_normal = a_normal + 2.0 * cross(real.xyz, cross(real.xyz, a_normal) + real.w * a_normal);
  gl_Position = u_viewProjection * vec4(p, 1.0);
}
