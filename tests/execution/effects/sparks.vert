#version 320 es
// input place f32 1 0.25 0.75 0.5 | 2.5 1.5 0.3 0.0625 | 0.1 0.9 1.7 2
// input speed f32 1 0 0 1 | 0 1 0 2 | 0 0.5 1 3
// input seed u32 1 77 123456
// uniform dt f32 0.125
// capture newPlace newSpeed grown[0] grown[1]
// texture noise 2x3+0.25  -0.863 0.998 -0.076 0.835 | 0.164 -0.244 -0.59 -0.63 | -0.025 0.694 -0.055 0.904 | -0.085 -0.643 0.159 -0.27 | 0.761 -0.035 0.765 -0.14 | 0.443 -0.541 -0.022 -0.499 | -0.916 -0.111 -0.016 -0.777 | -0.437 -0.419 0.128 -0.273 | 0.759 0.516 -0.467 0.198 | -0.299 0.366 0.81 -0.869 | -0.219 0.613 -0.427 0.605 | -0.771 -0.797 -0.569 -0.079 | -0.957 -0.843 -0.858 -0.446 | 0.551 -0.409 -0.367 -0.656 | -0.205 0.574 -0.446 -0.122 | 0.938 0.258 -0.934 0.989 | -0.147 -0.266 0.548 0.313 | 0.116 0.027 -0.092 -0.156 | 0.56 0.692 -0.814 -0.575 | 0.6 0.432 0.141 -0.899 | 0.5 -0.818 -0.499 -0.706 | 0.782 0.091 -0.426 0.709 | -0.044 0.855 0.896 0.939 | 0.763 0.815 0.616 -0.322
// texture curve 8x1  0.582 0.52 0.466 0.777 | 0.423 0.033 0.417 0.809 | 0.612 0.715 0.182 0.516 | 0.562 0.249 0.92 0.111 | 0.658 0.328 0.185 0.671 | 0.919 0.131 0.411 0.849 | 0.41 0.033 0.566 0.804 | 0.148 0.903 0.48 0.451
// result captured f32 1.124562 0.2373125 0.7545781 0.375 0.9965 -0.1015 0.036625 1 0.562 0.249 0.92 0.61 0.2885 0.5525 | 0 1 0 0.004837036 0 0 0 0 0.582 0.52 0.466 0.5025 0.2765 0.4415 | 0.1202813 0.9494687 1.818812 1.875 0.16225 0.39575 0.9505 3 0.148 0.903 0.48 0.148 0.903 0.48
// near 0.002
#extension GL_EXT_texture_buffer : enable
precision highp float;
precision highp sampler3D; precision highp samplerBuffer;
layout(location = 0) in vec4 place; layout(location = 1) in vec4 speed; layout(location = 2) in uint seed;
uniform sampler3D noise; uniform samplerBuffer curve; uniform float dt;
out vec4 newPlace; out vec4 newSpeed; flat out uint newSeed; out vec3 grown[2];
uint next(uint s) { s ^= s << 13; s ^= s >> 17; s ^= s << 5; return s; }
void main() {
  newSeed = next(seed);
  vec3 force = textureLod(noise, fract(place.xyz * 0.5), 1.0).xyz + textureLodOffset(noise, fract(place.xyz * 0.5), 0.0, ivec3(0, 1, -1)).zyx;
  float life = place.w - dt;
  if (life <= 0.0) { newPlace = vec4(0.0, 1.0, 0.0, float(newSeed >> 16) / 65536.0); newSpeed = vec4(0.0); }
  else { newSpeed = vec4(speed.xyz + force * dt, speed.w); newPlace = vec4(place.xyz + newSpeed.xyz * dt, life); }
  int at = int(clamp(life, 0.0, 0.99) * float(textureSize(curve)));
  grown[0] = texelFetch(curve, at).rgb; grown[1] = mix(grown[0], texelFetch(curve, min(at + 1, 7)).rgb, 0.5);
  gl_Position = newPlace;
}
