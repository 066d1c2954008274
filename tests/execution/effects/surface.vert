#version 310 es
// Skinned vertices: four bones each, with a morph target on top.
// input a_position f32 1 2 3 | -1 0.5 2 | 0.25 -2 1
// input a_normal f32 0 1 0 | 0.6 0 0.8 | 0 -0.6 0.8
// input a_tangent f32 1 0 0 1 | 0 1 0 -1 | 1 0 0 1
// input a_place f32 0.3 0.4 | 0.8 0.1 | 0.1 0.9
// input a_bones i32 0 1 2 3 | 3 2 1 0 | 1 1 2 0
// input a_weights f32 0.5 0.25 0.125 0.125 | 0.7 0.3 0 0 | 0.25 0.25 0.25 0.25
// uniform Bones f32 1 0 0 0 0 1 0 0 0 0 1 0  0 -1 0 1 1 0 0 2 0 0 1 0  1 0 0 0.5 0 0 -1 0 0 1 0 1  2 0 0 0 0 2 0 0 0 0 2 1
// uniform u_view f32 0.8 0 0.6 0  0 1 0 0  -0.6 0 0.8 0  0 -1 -5 1
// uniform u_projection f32 1.5 0 0 0  0 2 0 0  0 0 -1.02 -1  0 0 -0.2 0
// uniform u_morph f32 0.25
// uniform u_count i32 4
precision highp float;
in vec3 a_position;
in vec3 a_normal;
in vec4 a_tangent;
in vec2 a_place;
in uvec4 a_bones;
in vec4 a_weights;
layout(std140) uniform Bones { vec4 rows[12]; };
uniform mat4 u_view, u_projection;
uniform float u_morph;
uniform int u_count;
out vec3 v_position;
out vec3 v_normal;
out vec4 v_tangent;
out vec2 v_place;

struct Frame { vec3 position, normal, tangent; };

vec3 turn(uint bone, vec4 v) {
  uint row = 3u * bone;
  return vec3(dot(rows[row], v), dot(rows[row + 1u], v), dot(rows[row + 2u], v));
}

Frame blend(Frame rest) {
  Frame result = Frame(vec3(0.0), vec3(0.0), vec3(0.0));
  float sum = 0.0;
  for (int i = 0; i < u_count; ++i) {
    float weight = a_weights[i];
    if (weight <= 0.0)
      continue;
    result.position += weight * turn(a_bones[i], vec4(rest.position, 1.0));
    result.normal += weight * turn(a_bones[i], vec4(rest.normal, 0.0));
    result.tangent += weight * turn(a_bones[i], vec4(rest.tangent, 0.0));
    sum += weight;
  }
  if (sum == 0.0)
    return rest;
  result.position /= sum;
  return result;
}

void main() {
  vec3 bulge = a_position + a_normal * u_morph * length(a_position.xz);
  Frame frame = blend(Frame(bulge, a_normal, a_tangent.xyz));
  vec4 seen = u_view * vec4(frame.position, 1.0);
  mat3 turned = mat3(u_view);
  v_position = seen.xyz;
  v_normal = normalize(turned * frame.normal);
  v_tangent = vec4(normalize(turned * frame.tangent), a_tangent.w);
  v_place = a_place * 2.0 - 0.5;
  gl_Position = u_projection * seen;
}
