#version 320 es
// buffer Kept f32 8 * 0
// result Kept f32 5 6 7 8 9 10 11 12
// result colour f32 5 6 11 12
precision highp float;
struct Lamp { vec2 place; vec2 size; };
layout(std430) buffer Kept { Lamp lamps[2]; } kept;
flat in Lamp inner;
flat in Lamp outer;
out vec4 colour;
void main() {
  kept.lamps[0] = inner;
  kept.lamps[1] = outer;
  colour = vec4(kept.lamps[0].place, kept.lamps[1].size);
}
