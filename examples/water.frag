#version 310 es
// Waves from the sum of a few sines; their slope bends the reflection of a sky.
// input gl_FragCoord f32 0.5 0.5 0 1 | 40.5 9.5 0 1 | 100.5 63.5 0 1 | 127.5 127.5 0 1
// uniform u_time f32 1.5
// result o_colour f32 0.9 0.7 0.5 1 | 0.0020007128 0.104001425 0.16100393 1 | 0.09096722 0.16064481 0.18537615 1 | 0.0020472668 0.10409454 0.16125998 1
// near 0.01

precision highp float;
uniform float u_time;
layout(location = 0) out vec4 o_colour;

float height(vec2 at) {
  float sum = 0.0, size = 1.0;
  for (int octave = 0; octave < 4; ++octave) {
    sum += size * sin(at.x + u_time) * cos(at.y * 1.3 - u_time * 0.7);
    at = mat2(1.6, 1.2, -1.2, 1.6) * at;
    size *= 0.5;
  }
  return sum;
}

vec3 sky(vec3 direction) {
  return mix(vec3(0.9, 0.7, 0.5), vec3(0.1, 0.3, 0.7), smoothstep(-0.1, 0.6, direction.y));
}

void main() {
  vec2 at = gl_FragCoord.xy / 128.0 * 6.0;
  const float Step = 0.05;
  float here = height(at);
  vec3 normal = normalize(vec3(here - height(at + vec2(Step, 0.0)), 2.0 * Step,
                               here - height(at + vec2(0.0, Step))));
  vec3 view = normalize(vec3(at - 3.0, -4.0).xzy);
  vec3 bounced = reflect(view, normal);
  float fresnel = 0.02 + 0.98 * pow(1.0 - max(dot(-view, normal), 0.0), 5.0);
  o_colour = vec4(mix(vec3(0.0, 0.1, 0.15), sky(bounced), fresnel), 1.0);
}
