#version 310 es
// input p f32 1 2 3 0 | 1 2 3 5
// uniform B f32 1028 * 2
// result gl_Position f32 28 28 28 28 | 28 28 28 28
struct Skin { mat4 bones[64]; vec4 scale; };
layout(std140, binding = 0) uniform B { Skin skin; };
in highp vec4 p;
void main() {
  Skin s = skin;
  gl_Position = s.bones[int(p.w)] * vec4(p.xyz, 1.0) * s.scale;
}
