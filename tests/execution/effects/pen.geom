#version 320 es
// result gl_Position f32 0.6576292 0.8878316 0.25 1 | 1.342371 0.1121684 1 1 | 1.961144 2.39241 0.125 1 | 2.155425 0.4303616 2 1
// result colour f32 1 0.5 0.25 1 | 0 1 0.5 1 | 0.5 0.5 1 2 | 1 0 0 2
// result side f32 -0.5362866 0.2166462 | -0.3878316 -0.3423708 | -0.2156329 0.1767767 | -0.1554248 1.569638
// near 0.002
precision highp float;
struct Pen { vec3 colour; float width[2]; };
layout(lines_adjacency) in; layout(triangle_strip, max_vertices = 4) out; in Line { Pen pen; mat2 turn; flat highp ivec3 id; } line[];
layout(std430, binding = 2) buffer Log { int count; int last; vec2 mitres[]; };
out vec4 colour; out vec2 side;
vec2 at(int i) { return gl_in[i].gl_Position.xy / gl_in[i].gl_Position.w; }
vec2 mitre(int i) { vec2 a = normalize(at(i) - at(i - 1)), b = normalize(at(i + 1) - at(i)), n = vec2(-a.y, a.x), m = normalize(a + b); m = vec2(-m.y, m.x); return m / dot(m, n); }
void main() {
  if (gl_PrimitiveIDIn == 0) { atomicAdd(count, 1); last = line[3].id.x * 10 + line[2].id.y; mitres[0] = mitre(1); mitres[1] = mitre(2); }
  for (int i = 1; i < 3; ++i) for (int s = 0; s < 2; ++s) {
    vec2 m = mitre(i) * line[i].pen.width[s]; side = line[i].turn * m; colour = vec4(line[i].pen.colour, float(line[i].id.x));
    gl_Position = vec4(at(i) + (s == 0 ? m : -m), line[i].pen.width[1 - s], 1.0); EmitVertex();
  }
}
