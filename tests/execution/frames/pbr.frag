#version 310 es
// input v_uv f32 0.1 0.2 | 0.35 0.2 | 0.1 0.45 | 0.35 0.45
// input v_pos f32 0.1 0.2 0.3 | 0.2 0.2 0.3 | 0.1 0.3 0.3 | 0.2 0.3 0.3
// input v_normal f32 0.1 0.9 0.2 | 0.1 0.9 0.25 | 0.1 0.8 0.2 | 0.12 0.9 0.2
// input v_tangent f32 1 0.1 0 1 | 1 0.1 0 1 | 1 0.1 0 1 | 1 0.1 0 1
// texture u_albedo 4x4 0.649 0.555 0.191 0.830 | 0.249 0.304 0.859 0.891 | 0.710 0.977 0.993 0.889 | 0.193 0.183 0.908 0.906 | 0.822 0.242 0.491 0.497 | 0.486 0.781 0.903 0.069 | 0.002 0.962 0.992 0.651 | 0.694 0.312 0.930 0.198 | 0.947 0.262 0.271 0.106 | 0.287 0.437 0.020 0.425 | 0.060 0.275 0.589 0.102 | 0.325 0.756 0.993 0.336 | 0.684 0.902 0.287 0.091 | 0.859 0.251 0.329 0.261 | 0.885 0.896 0.678 0.004 | 0.493 0.500 0.413 0.847
// texture u_normalMap 4x4 0.891 0.612 0.501 0.943 | 0.208 0.432 0.329 0.856 | 0.529 0.027 0.637 0.556 | 0.353 0.366 0.545 0.179 | 0.104 0.109 0.495 0.817 | 0.377 0.843 0.586 0.262 | 0.962 0.949 0.081 0.498 | 0.597 0.207 0.810 0.773 | 0.900 0.125 0.080 0.684 | 0.946 0.683 0.320 0.273 | 0.021 0.511 0.208 0.382 | 0.904 0.954 0.989 0.007 | 0.793 0.500 0.142 0.406 | 0.296 0.339 0.792 0.119 | 0.810 0.947 0.732 0.436 | 0.601 0.435 0.781 0.611
// texture u_orm 4x4 0.021 0.798 0.397 0.785 | 0.346 0.466 0.182 0.047 | 0.952 0.831 0.781 0.390 | 0.508 0.739 0.257 0.192 | 0.831 0.629 0.098 0.752 | 0.641 0.803 0.574 0.314 | 0.446 0.038 0.492 0.883 | 0.840 0.334 0.062 0.428 | 0.192 0.791 0.557 0.914 | 0.756 0.304 0.067 0.781 | 0.402 0.064 0.249 0.554 | 0.919 0.368 0.903 0.372 | 0.941 0.139 0.645 0.724 | 0.657 0.317 0.246 0.729 | 0.355 0.568 0.065 0.144 | 0.998 0.442 0.136 0.638
// uniform u_eye f32 1 2 3
// uniform u_sunDir f32 0.36 0.8 0.48
// uniform u_sunColour f32 2 1.9 1.7
// uniform u_ambient f32 0.1 0.12 0.15
// uniform u_lampPos f32 1 1 1 4  -1 1 0 3  0 2 0 5  0.5 0.5 2 2
// uniform u_lampColour f32 1 0.5 0.2 0  0.3 0.6 1 0  0.5 0.5 0.5 0  1 1 1 0
// uniform u_lamps i32 3
// result o_colour f32 0.0392772034 0.0239440855 0.00274167303 1 | 0.00211490248 0.00450326409 0.0576400124 1 | 0.0649037138 0.00584675418 0.0345445126 1 | 0.0183001738 0.0618281662 0.106093861 1
// near 0.001
precision highp float;
in vec2 v_uv; in vec3 v_pos; in vec3 v_normal; in vec4 v_tangent;
uniform sampler2D u_albedo, u_normalMap, u_orm;
uniform vec3 u_eye, u_sunDir, u_sunColour, u_ambient;
uniform vec4 u_lampPos[4], u_lampColour[4];
uniform int u_lamps;
out vec4 o_colour;
const float PI = 3.14159265;
vec3 shade(vec3 N, vec3 V, vec3 L, vec3 albedo, vec3 f0, float rough) {
  vec3 H = normalize(V + L);
  float nl = max(dot(N, L), 0.0), nv = max(dot(N, V), 1e-3), nh = max(dot(N, H), 0.0), vh = max(dot(V, H), 0.0);
  float a = rough * rough, a2 = a * a;
  float d = nh * nh * (a2 - 1.0) + 1.0;
  float D = a2 / (PI * d * d);
  float k = (rough + 1.0) * (rough + 1.0) / 8.0;
  float G = (nl / (nl * (1.0 - k) + k)) * (nv / (nv * (1.0 - k) + k));
  vec3 F = f0 + (1.0 - f0) * pow(1.0 - vh, 5.0);
  vec3 spec = D * G * F / max(4.0 * nl * nv, 1e-3);
  return ((1.0 - F) * albedo / PI + spec) * nl;
}
void main() {
  vec3 albedo = pow(texture(u_albedo, v_uv).rgb, vec3(2.2));
  vec3 orm = texture(u_orm, v_uv).rgb;
  vec3 n = texture(u_normalMap, v_uv).xyz * 2.0 - 1.0;
  vec3 N0 = normalize(v_normal), T = normalize(v_tangent.xyz - N0 * dot(N0, v_tangent.xyz));
  vec3 B = cross(N0, T) * v_tangent.w;
  vec3 N = normalize(mat3(T, B, N0) * n);
  vec3 V = normalize(u_eye - v_pos);
  vec3 f0 = mix(vec3(0.04), albedo, orm.b);
  vec3 sum = u_ambient * albedo * orm.r + shade(N, V, u_sunDir, albedo * (1.0 - orm.b), f0, orm.g) * u_sunColour;
  for (int i = 0; i < u_lamps; ++i) {
    vec3 to = u_lampPos[i].xyz - v_pos;
    float d2 = dot(to, to), r = u_lampPos[i].w;
    float fall = clamp(1.0 - d2 * d2 / (r * r * r * r), 0.0, 1.0);
    sum += shade(N, V, to * inversesqrt(d2), albedo * (1.0 - orm.b), f0, orm.g) * u_lampColour[i].rgb * fall * fall / (d2 + 1.0);
  }
  o_colour = vec4(sum, 1.0);
}
