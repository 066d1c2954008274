#version 310 es
// Two balls and a ring in three tones of colour, with a black line where a ray passes close by.
// input gl_FragCoord f32 3 33 0 1 | 15 33 0 1 | 31 33 0 1 | 55 33 0 1 | 69 33 0 1
// uniform u_light f32 0.5 1 -0.7
// result o_colour f32 0.93 0.93 0.88 1 | 0 0 0 1 | 0.2 0.5 0.9 1 | 0.36 0.12 0.08 1 | 0.63 0.21 0.14 1
// near 0.001

precision highp float;
uniform vec3 u_light;
layout(location = 0) out vec4 o_colour;

float ball(vec3 at, vec3 centre, float radius) { return length(at - centre) - radius; }

float ring(vec3 at, float radius, float thickness) {
  return length(vec2(length(at.xz) - radius, at.y)) - thickness;
}

// The distance to the nearest surface, and which one it is.
float scene(vec3 at, out int nearest) {
  float distances[3] = float[](ball(at, vec3(0.0, 0.1, 0.0), 0.6), ball(at, vec3(0.5, 0.8, 0.2), 0.25),
                               ring(at, 1.1, 0.12));
  nearest = 0;
  for (int i = 1; i < 3; ++i)
    if (distances[i] < distances[nearest]) nearest = i;
  return distances[nearest];
}

vec3 normal(vec3 at) {
  const vec2 Step = vec2(0.002, 0.0);
  int ignored;
  return normalize(vec3(scene(at + Step.xyy, ignored) - scene(at - Step.xyy, ignored),
                        scene(at + Step.yxy, ignored) - scene(at - Step.yxy, ignored),
                        scene(at + Step.yyx, ignored) - scene(at - Step.yyx, ignored)));
}

void main() {
  const vec3 Paint[3] = vec3[](vec3(0.9, 0.3, 0.2), vec3(0.95, 0.8, 0.2), vec3(0.2, 0.5, 0.9));
  vec2 screen = gl_FragCoord.xy / 64.0 - 1.0;
  vec3 eye = vec3(0.0, 1.2, -3.0), ray = normalize(vec3(screen.x, screen.y - 0.4, 1.7));
  float along = 0.0, closest = 1.0;
  o_colour = vec4(0.93, 0.93, 0.88, 1.0);
  for (int i = 0; i < 64 && along < 6.0; ++i) {
    int hit;
    float away = scene(eye + along * ray, hit);
    if (away < 0.002) {
      float light = max(dot(normal(eye + along * ray), normalize(u_light)), 0.0);
      o_colour.rgb = Paint[hit] * (light > 0.7 ? 1.0 : light > 0.25 ? 0.7 : 0.4);
      return;
    }
    if (away > closest && closest < 0.035) {
      o_colour.rgb = vec3(0.0);
      return;
    }
    closest = min(closest, away);
    along += away;
  }
}
