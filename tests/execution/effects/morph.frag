#version 320 es
// result colour f32 0.2443147 0.2090883 0.2280828 0 | 0.0163453 0.01719595 0.0176139 1 | 0.244515 0.2443121 0.2895407 0
// near 0.02
precision mediump float; precision highp int;
uniform highp samplerCubeShadow lampShadow; uniform highp samplerBuffer lights; uniform highp vec3 lamp; uniform highp float range; uniform highp vec3 eye;
layout(std140) uniform Clusters { highp uvec4 first[2]; }; in highp vec3 world; in vec3 normal; out vec4 colour;
const vec3 Disk[4] = vec3[](vec3(1.0, 1.0, 1.0), vec3(1.0, -1.0, -1.0), vec3(-1.0, -1.0, 1.0), vec3(-1.0, 1.0, -1.0));
float lit(highp vec3 at) { highp vec3 d = at - lamp; highp float ref = length(d) / range; float s = 0.0; for (int i = 0; i < 4; ++i) s += texture(lampShadow, vec4(d + Disk[i] * 0.5, ref)); return s * 0.25; }
vec3 shine(highp vec3 at, vec3 n, vec3 c, highp vec3 from) { highp vec3 l = from - at; vec3 d = normalize(l), h = normalize(d + normalize(eye - at)); float k = max(dot(n, d), 0.0) / (1.0 + float(dot(l, l))); return c * (k + pow(max(dot(n, h), 0.0), 8.0) * 0.5); }
void main() {
  vec3 n = normalize(normal), sum = shine(world, n, vec3(1.0), lamp) * lit(world);
  uint cell = uint(world.x > 0.5); uint pair = first[cell].x;
  for (uint i = pair & 0xffffu, end = i + (pair >> 16); i < end; ++i) sum += shine(world, n, texelFetch(lights, int(i) * 2 + 1).rgb, texelFetch(lights, int(i) * 2).xyz * 4.0);
  colour = vec4(sum, float(cell));
}
