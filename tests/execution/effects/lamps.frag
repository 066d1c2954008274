#version 320 es
// result a f32 8 15 0 1 | 9 15 1 3 | 3 13 1 0 | 9 15 1 3
// result b f32 0 1 1 1 | 1 0 1 1 | 1 1 0 0 | 1 0 1 1
// result g f32 3 7 7 3 | 3 7 7 3 | 6 5 2 4 | 7 7 7 7
// near 0.002
#extension GL_OES_texture_cube_map_array : enable
precision highp float;
precision highp sampler2DShadow; precision highp sampler2DArrayShadow; precision highp samplerCubeShadow;
uniform sampler2DShadow one; uniform sampler2DArrayShadow cascades; uniform samplerCubeShadow lamp; uniform highp samplerCubeArrayShadow lamps;
in vec4 place; in vec3 at; layout(location = 0) out vec4 a; layout(location = 1) out vec4 b; layout(location = 2) out vec4 g;
void main() {
  float sum = 0.0;
  for (int y = -1; y <= 1; ++y) for (int x = -1; x <= 1; ++x) sum += textureProj(one, place + vec4(float(x) * 0.25, float(y) * 0.25, 0.0, 0.0) * place.w);
  vec3 p = place.xyz / place.w;
  float off = textureProjOffset(one, place, ivec2(1, -2)) + textureOffset(one, p, ivec2(-1, 1)) * 2.0 + textureProjLod(one, place, 0.0) * 4.0 + textureLodOffset(one, p, 0.0, ivec2(2, 0)) * 8.0;
  int c = at.z < 0.5 ? 0 : at.z < 1.0 ? 1 : 2;
  a = vec4(sum, off, texture(cascades, vec4(p.xy, float(c), p.z)), textureGrad(cascades, vec4(p.xy, 1.0, p.z + 0.2), vec2(0.5), vec2(0.5)) + 2.0 * textureGradOffset(one, p, vec2(0.0), vec2(0.0), ivec2(1)));
  b = vec4(texture(lamp, vec4(at, p.z)), textureGrad(lamp, vec4(-at, p.z), at, at), texture(lamps, vec4(at, 1.0), p.z), texture(lamps, vec4(-at, 2.0), 0.5));
  g = textureGather(one, p.xy, p.z) + 2.0 * textureGatherOffset(one, p.xy, p.z, ivec2(1, 0)) + 4.0 * textureGather(cascades, vec3(p.xy, float(c)), p.z);
}
