#version 310 es
// A rough, partly metallic surface under several lamps, with a normal map and a shadow map.
// uniform u_lamps[0].position f32 1 4 -2
// uniform u_lamps[0].colour f32 1 0.9 0.8
// uniform u_lamps[0].range f32 12
// uniform u_lamps[0].kind i32 0
// uniform u_lamps[1].position f32 -3 1 -1
// uniform u_lamps[1].colour f32 0.2 0.4 2
// uniform u_lamps[1].range f32 9
// uniform u_lamps[1].kind i32 1
// uniform u_lamps[2].position f32 0.3 -0.8 0.5
// uniform u_lamps[2].colour f32 0.5 0.5 0.5
// uniform u_lamps[2].range f32 1
// uniform u_lamps[2].kind i32 2
// uniform u_lampCount i32 3
// uniform u_shadow f32 0.1 0 0 0  0 0.1 0 0  0 0 0.1 0  0.55 0.55 0.5 1
// texture t_colour 2x2 0.8 0.3 0.2 1 | 0.2 0.7 0.3 1 | 0.3 0.3 0.9 1 | 0.9 0.9 0.1 0.5
// texture t_normal 1x1 0.6 0.45 0.95 1
// texture t_rough 1x1 0.4 0.7 0.9 1
// texture t_depth 2x2 0.1 0 0 0 | 0.9 0 0 0 | 0.3 0 0 0 | 0.7 0 0 0
// result colour f32 0.193493441 0.0891998187 0.0682417005 1 | 0.0525455177 0.234398946 0.330676019 1 | 0.0288658515 0.0331497565 0.161625162 1
// near 0.02
precision highp float;
precision highp int;
struct Lamp { vec3 position; vec3 colour; float range; int kind; };
const int MostLamps = 4;
const float Pi = 3.14159265;
uniform Lamp u_lamps[MostLamps];
uniform int u_lampCount;
uniform mat4 u_shadow;
uniform sampler2D t_colour, t_normal, t_rough, t_depth;
in vec3 v_position;
in vec3 v_normal;
in vec4 v_tangent;
in vec2 v_place;
layout(location = 0) out vec4 colour;

struct Surface { vec3 base, normal, reflectance; float rough; };

float spread(float cosine, float rough) {
  float a = rough * rough, b = cosine * cosine * (a * a - 1.0) + 1.0;
  return a * a / (Pi * b * b);
}

float mask(float cosine, float rough) {
  float k = (rough + 1.0) * (rough + 1.0) / 8.0;
  return cosine / (cosine * (1.0 - k) + k);
}

vec3 fresnel(float cosine, vec3 head) { return head + (1.0 - head) * pow(1.0 - cosine, 5.0); }

bool findLight(Lamp lamp, out vec3 direction, out float strength) {
  strength = 1.0;
  if (lamp.kind == 2) {
    direction = normalize(-lamp.position);
    return true;
  }
  vec3 away = lamp.position - v_position;
  float far = length(away);
  if (far > lamp.range)
    return false;
  direction = away / far;
  float edge = far / lamp.range;
  strength = clamp(1.0 - edge * edge * edge * edge, 0.0, 1.0) / (far * far + 1.0) * 20.0;
  switch (lamp.kind) {
  case 1:
    strength *= smoothstep(0.2, 0.9, dot(direction, vec3(0.0, 0.6, 0.8)) * 0.5 + 0.5);
    break;
  default:
    break;
  }
  return strength > 0.001;
}

float shade(vec3 at) {
  vec4 place = u_shadow * vec4(at, 1.0);
  if (any(lessThan(place.xyz, vec3(0.0))) || any(greaterThan(place.xyz, vec3(1.0))))
    return 1.0;
  float lit = 0.0;
  for (int y = -1; y <= 1; ++y)
    for (int x = -1; x <= 1; ++x)
      lit += textureLod(t_depth, place.xy + vec2(x, y) * 0.21, 0.0).r + 0.003 < place.z ? 0.0 : 1.0;
  return lit / 9.0;
}

vec3 reflectLight(Surface s, vec3 view, vec3 light) {
  vec3 half_ = normalize(view + light);
  float nl = max(dot(s.normal, light), 0.0), nv = max(dot(s.normal, view), 0.001);
  vec3 f = fresnel(max(dot(half_, view), 0.0), s.reflectance);
  vec3 shine = f * spread(max(dot(s.normal, half_), 0.0), s.rough) * mask(nl, s.rough) * mask(nv, s.rough) / max(4.0 * nl * nv, 0.01);
  return ((1.0 - f) * s.base / Pi + shine) * nl;
}

void main() {
  vec4 texel = texture(t_colour, v_place);
  if (texel.a < 0.3)
    discard;
  vec3 packed_ = texture(t_rough, v_place).rgb;
  vec3 bump = texture(t_normal, v_place).xyz * 2.0 - 1.0;
  vec3 n = normalize(v_normal), t = normalize(v_tangent.xyz - n * dot(v_tangent.xyz, n));
  Surface s;
  s.base = pow(texel.rgb, vec3(2.2)) * (1.0 - packed_.b * 0.5);
  s.normal = normalize(mat3(t, cross(n, t) * v_tangent.w, n) * bump);
  s.reflectance = mix(vec3(0.04), texel.rgb, packed_.b);
  s.rough = clamp(packed_.g, 0.05, 1.0);
  vec3 view = normalize(-v_position), sum = 0.03 * s.base;
  for (int i = 0; i < MostLamps; ++i) {
    if (i >= u_lampCount)
      break;
    vec3 direction;
    float strength;
    if (!findLight(u_lamps[i], direction, strength))
      continue;
    vec3 light = reflectLight(s, view, direction) * u_lamps[i].colour * strength;
    sum += i == 0 ? light * shade(v_position) : light;
  }
  sum = sum * (2.51 * sum + 0.03) / (sum * (2.43 * sum + 0.59) + 0.14);
  colour = vec4(pow(clamp(sum, 0.0, 1.0), vec3(1.0 / 2.2)), texel.a);
}
