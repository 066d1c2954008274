#version 310 es
// input a_place f32 1 2 | -1 0.5 | 0.25 -2
// uniform u_waves f32 1 0 0.25 6  0.7 0.7 0.2 4  0 1 0.15 2.5  -0.6 0.8 0.1 1.5
// uniform u_time f32 1.25
// uniform u_viewProjection f32 1.5 0 0 0  0 2 0 0  0 0 -1.02 -1  0 0 -0.2 0
// result gl_Position f32 1.16450977 -0.422457635 -2.24805975 -2.00790167 | -1.27232754 0.783103764 -0.7713992 -0.560195327 | 0.213757262 0.23254925 1.76645863 1.92790067
// result v_normal f32 0.176333785 0.984214723 -0.015093389 | -0.324719936 0.939836264 -0.106135406 | 0.0365154706 0.995568275 -0.0866627619
// result v_world f32 0.776339889 -0.211228818 2.00790167 | -0.848218381 0.391551882 0.560195327 | 0.142504841 0.116274625 -1.92790067
// near 0.001
precision highp float;
in vec2 a_place; uniform vec4 u_waves[4]; uniform float u_time; uniform mat4 u_viewProjection; out vec3 v_normal, v_world;
void main() {
  vec3 p = vec3(a_place.x, 0.0, a_place.y), tangent = vec3(1, 0, 0), side = vec3(0, 0, 1);
  for (int i = 0; i < 4; ++i) {
    vec4 w = u_waves[i];
    float k = 6.2831853 / w.w, c = sqrt(9.8 / k), a = w.z / k;
    vec2 d = normalize(w.xy);
    float f = k * (dot(d, a_place) - c * u_time), s = sin(f), o = cos(f);
    tangent += vec3(-d.x * d.x * w.z * s, d.x * w.z * o, -d.x * d.y * w.z * s);
    side += vec3(-d.x * d.y * w.z * s, d.y * w.z * o, -d.y * d.y * w.z * s);
    p += vec3(d.x * a * o, a * s, d.y * a * o);
  }
  v_normal = normalize(cross(side, tangent)); v_world = p;
  gl_Position = u_viewProjection * vec4(p, 1.0);
}
