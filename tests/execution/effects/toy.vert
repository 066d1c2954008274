// input a_position f32 1 2 0.5 | -1 1 0.25
// input a_normal f32 0 0.6 0.8 | 1 0 0
// input a_texture f32 0.25 0.25 | 0.75 0.25
// uniform u_model f32 1 0 0 0  0 1 0 0  0 0 1 0  0.5 0 -2 1
// uniform u_lights[0].direction f32 0 0.8 0.6
// uniform u_lights[0].diffuse f32 1 0.5 0.25
// uniform u_lights[1].direction f32 1 0 0
// uniform u_lights[1].diffuse f32 0.25 0.25 1
// uniform u_fog f32 1 5
attribute vec3 a_position;
attribute vec3 a_normal;
attribute vec2 a_texture;
struct Light { vec3 direction; vec3 diffuse; };
uniform Light u_lights[2];
uniform mat4 u_model;
uniform vec2 u_fog;
varying lowp vec4 v_colour;
varying mediump vec2 v_texture;
varying mediump float v_fog;
vec3 lightAll(vec3 normal) {
  vec3 sum = vec3(0.1);
  for (int i = 0; i < 2; i++)
    sum += max(dot(normal, u_lights[i].direction), 0.0) * u_lights[i].diffuse;
  return min(sum, 1.0);
}
void main() {
  vec4 seen = u_model * vec4(a_position, 1.0);
  v_colour = vec4(lightAll(mat3(u_model[0].xyz, u_model[1].xyz, u_model[2].xyz) * a_normal), 1.0);
  v_texture = a_texture;
  v_fog = clamp((u_fog.y + seen.z) / (u_fog.y - u_fog.x), 0.0, 1.0);
  gl_Position = vec4(seen.xy, -1.0, -seen.z);
}
