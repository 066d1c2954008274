#version 320 es
#extension GL_TESSALY_block_match : require
// Blocks that are described beforehand, also one of two, match as those that are named in the call.
// run --chip p1300v1
// run --chip p1300v1 -O0
// texture target 2x2 1 0 0 0 | 2 0 0 0 | 3 0 0 0 | 4 0 0 0
// texture reference 2x2 1 0 0 0 | 1 0 0 0 | 1 0 0 0 | 1 0 0 0
// uniform size i32 2
// result sums f32 6 6 1
precision highp float;
precision highp int;
uniform highp sampler2D target;
uniform highp sampler2D reference;
uniform int size;
out vec3 sums;
void main() {
  uvec2 corner = uvec2(0), block = uvec2(size);
  sums.x = blockMatchSADTESSALY(target, corner, reference, corner, block).x;
  uvec2 info = calcBlockInfo(corner, block);
  sums.y = blockMatchSADTESSALY(target, corner, reference, info).x;
  if (size > 1) info = calcBlockInfo(corner, uvec2(size, 1));
  sums.z = blockMatchSADTESSALY(target, corner, reference, info).x;
}
