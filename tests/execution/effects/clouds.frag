#version 310 es
// A ray walks through noise and gathers light.
// input gl_FragCoord f32 10.5 20.5 0 1 | 90.5 40.5 0 1 | 50.5 80.5 0 1 | 120.5 100.5 0 1
// uniform u_time f32 2.5
// uniform u_sun f32 0.6 0.64 -0.48
// uniform u_steps i32 10
// result colour f32 0.737894058 0.770075381 0.762228906 1 | 0.720228374 0.772961259 0.766290724 1 | 0.632257044 0.67352277 0.658625543 1 | 0.666512072 0.747564971 0.730535686 1
// near 0.02
precision highp float;
precision highp int;
uniform float u_time;
uniform vec3 u_sun;
uniform int u_steps;
layout(location = 0) out vec4 colour;

uint hash(uvec3 p) {
  uint h = p.x * 374761393u + p.y * 668265263u + p.z * 2147483647u;
  h = (h ^ (h >> 13)) * 1274126177u;
  return h ^ (h >> 16);
}

float lattice(ivec3 p) { return float(hash(uvec3(p)) & 1023u) / 1023.0; }

float noise(vec3 at) {
  vec3 cell = floor(at), f = at - cell;
  ivec3 p = ivec3(cell);
  f = f * f * (3.0 - 2.0 * f);
  float corners[8];
  for (int i = 0; i < 8; ++i)
    corners[i] = lattice(p + ivec3(i & 1, (i >> 1) & 1, i >> 2));
  for (int width = 4, axis = 2; width > 0; width /= 2, --axis)
    for (int i = 0; i < width; ++i)
      corners[i] = mix(corners[i], corners[i + width], f[axis]);
  return corners[0];
}

float density(vec3 at) {
  const mat3 Turn = mat3(0.0, 0.8, 0.6, -0.8, 0.36, -0.48, -0.6, -0.48, 0.64);
  float sum = 0.0, size = 0.5;
  at.x += u_time * 0.1;
  for (int octave = 0; octave < 4; ++octave, size *= 0.5) {
    sum += size * noise(at);
    at = Turn * at * 2.02;
  }
  return clamp(sum * 2.0 - 0.7, 0.0, 1.0);
}

void main() {
  vec3 ray = normalize(vec3(gl_FragCoord.xy / 64.0 - 1.0, 1.8)), at = vec3(0.0, 1.0, 0.0);
  vec4 sum = vec4(0.0);
  float along = 0.4;
  for (int i = 0; i < u_steps; i++) {
    vec3 here = at + ray * along;
    float d = density(here);
    if (d > 0.01) {
      float lit = clamp((d - density(here + 0.3 * u_sun)) / 0.6, 0.0, 1.0);
      vec4 puff = vec4(mix(vec3(1.0, 0.95, 0.8), vec3(0.25, 0.3, 0.35), d), d * 0.4);
      puff.rgb *= vec3(0.65, 0.7, 0.75) * 1.4 + vec3(1.0, 0.6, 0.3) * lit;
      puff.rgb *= puff.a;
      sum += puff * (1.0 - sum.a);
      if (sum.a > 0.95)
        break;
    }
    along += max(0.25, 0.05 * along);
  }
  float sun = clamp(dot(u_sun, ray), 0.0, 1.0);
  vec3 sky = vec3(0.6, 0.71, 0.75) - ray.y * 0.2 * vec3(1.0, 0.5, 1.0) + 0.15 * 0.5;
  sky += 0.2 * vec3(1.0, 0.6, 0.1) * pow(sun, 8.0);
  colour = vec4(sky * (1.0 - sum.a) + sum.rgb, 1.0);
}
