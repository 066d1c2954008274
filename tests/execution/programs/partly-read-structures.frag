#version 320 es
// Of samplers in structures only those take slots that the shader reads. An array has all of them when the GPU chooses one.
// Each keeps its own sampler, which adds its number, and no texture beside them gets the slot of another one.
// uniform n i32 1
// texture walls[1].bumps 1x1 1 0 0 0
// sampler walls[1].bumps 0.5
// texture walls[2].paint[1] 1x1 20 0 0 0
// sampler walls[2].paint[1] 0.25
// texture floors.stones[0] 1x1 300 0 0 0
// texture floors.stones[1] 1x1 400 0 0 0
// sampler floors.stones[1] 0.125
// texture sky 1x1 5000 0 0 0
// sampler sky 0.0625
// image ground 1x1 60000 0 0 0
// result red f32 65421.9375
precision highp float;
precision highp int;
struct Wall { sampler2D shadows[2], paint[2], bumps; float height; };
struct Floor { vec4 colour; sampler2D stones[2]; };
uniform Wall walls[4];
uniform sampler2D unread[9];
uniform Floor floors;
uniform sampler2D sky;
layout(r32f, binding = 0) readonly uniform highp image2D ground;
uniform int n;
out float red;
float addShadow() { return texture(walls[0].shadows[1], vec2(0.5)).x + texture(unread[n], vec2(0.5)).x; }
void main() {
  const vec2 p = vec2(0.5);
  red = texture(walls[1].bumps, p).x + texture(walls[2].paint[1], p).x + texture(floors.stones[n], p).x + texture(sky, p).x +
        imageLoad(ground, ivec2(0)).x;
}
