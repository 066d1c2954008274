#version 310 es
// input v_uv f32 0.1 0.2 | 0.35 0.2 | 0.1 0.45 | 0.35 0.45
// uniform u_time f32 1.5
// result o_colour f32 0.445187896 0.423121333 0.399838835 1 | 0.728340328 0.636401534 0.528709888 1 | 0.719455779 0.84712255 0.957923055 1 | 0.72084254 0.848210216 0.958805144 1
// near 0.01
precision highp float;
in vec2 v_uv; uniform float u_time; out vec4 o_colour;
float join(float a, float b, float k) { float h = clamp(0.5 + 0.5 * (b - a) / k, 0.0, 1.0); return mix(b, a, h) - k * h * (1.0 - h); }
float map(vec3 p) {
  float ground = p.y + 1.0;
  float ball = length(p - vec3(sin(u_time), 0.0, 0.0)) - 0.8;
  vec3 q = abs(p - vec3(0.0, -0.2, 1.0)) - vec3(0.5);
  float box = length(max(q, 0.0)) + min(max(q.x, max(q.y, q.z)), 0.0);
  vec2 r = vec2(length(p.xz - vec2(-1.0, 0.5)) - 0.7, p.y);
  return min(ground, join(join(ball, box, 0.3), length(r) - 0.2, 0.2));
}
vec3 normal(vec3 p) { const vec2 e = vec2(1, -1) * 0.001; return normalize(e.xyy * map(p + e.xyy) + e.yyx * map(p + e.yyx) + e.yxy * map(p + e.yxy) + e.xxx * map(p + e.xxx)); }
float shadow(vec3 from, vec3 to) {
  float lit = 1.0, t = 0.02;
  for (int i = 0; i < 24; ++i) { float h = map(from + to * t); lit = min(lit, 8.0 * h / t); t += clamp(h, 0.02, 0.25); if (h < 0.001 || t > 3.0) break; }
  return clamp(lit, 0.0, 1.0);
}
void main() {
  vec3 ray = normalize(vec3(v_uv * 2.0 - 1.0, -1.5)), eye = vec3(0, 0.5, 4);
  float t = 0.0;
  for (int i = 0; i < 64; ++i) { float h = map(eye + ray * t); if (h < 0.001 * t || t > 20.0) break; t += h; }
  vec3 colour = vec3(0.5, 0.7, 0.9) - 0.3 * ray.y;
  if (t < 20.0) {
    vec3 p = eye + ray * t, n = normal(p), sun = vec3(0.57735);
    float diffuse = max(dot(n, sun), 0.0) * shadow(p, sun), sky = 0.5 + 0.5 * n.y;
    colour = mix(vec3(0.4, 0.3, 0.2) * (diffuse * 2.0 + sky * 0.4), colour, 1.0 - exp(-0.001 * t * t * t));
  }
  o_colour = vec4(sqrt(colour), 1.0);
}
