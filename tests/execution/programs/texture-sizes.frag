#version 320 es
// The sizes of textures behind others, when only the optimiser knows which ones are meant.
// texture v.first 1x1 0 0 0 0
// texture v.others[0] 2x1 0 0 0 0 | 0 0 0 0
// texture v.others[1] 3x1 0 0 0 0 | 0 0 0 0 | 0 0 0 0
// uniform one i32 1
// result sizes i32 2 3
struct Textures { highp sampler2D first; highp sampler2D others[2]; };
uniform Textures v;
uniform int one;
out highp ivec2 sizes;
void main() {
  sizes.x = textureSize(v.others[0 * one], 0).x;
  int i = 0;
  do {
    ++i;
    sizes.y = textureSize(v.others[i % 2], 0).x;
  } while (i < 0);
}
