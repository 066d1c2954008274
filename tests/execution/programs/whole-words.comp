#version 310 es
// groups 1 1 1
// buffer Target i32 40 * 0
// uniform limit i32 65535
// texture image 3x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1 | 0 0 0 0 | 1 0 1 0
// result Target i32 939606016 0 305419896 2147418112 -65536 305419896 305419896 759933320
// result Target i32 939621377 1 -305419896 2147418113 0 1370773113 -1842063751 768321929
// result Target i32 939622402 1 -305419895 2147418114 1 1379161722 1379161722 772516234
// result Target i32 939622915 1 -305419894 2147418115 2 1383356027 -768321925 776710539
// result Target i32 300000 131079 40000 200000 65536 100000 0 65535
// What has 32 bits keeps them, also when all around is mediump.
layout(local_size_x = 4) in;
layout(std430, binding = 1) writeonly buffer Target { uint target[40]; };
uniform mediump sampler2D image;
uniform highp int limit;
precision mediump float;
precision mediump int;
void main() {
  uint id = gl_LocalInvocationIndex;
  float x = float(id);
  highp uint place = gl_LocalInvocationIndex * 8u, one = gl_LocalInvocationIndex;
  target[place] = (packHalf2x16(vec2(x, 0.5)) + 0x00014000u) + one;
  target[place + 1u] = packSnorm4x8(vec4(x, 0.0, 1.0, -1.0)) == 0x817f007fu ? 1u : 0u;
  target[place + 2u] = (packUnorm4x8(vec4(x)) ^ 0x12345678u) + one;
  target[place + 3u] = (packSnorm2x16(vec2(x, 1.0)) & 0xffff0000u) + one;
  target[place + 4u] = (packUnorm2x16(vec2(x, 1.0)) | 0x10000u) + one;
  target[place + 5u] = (floatBitsToUint(x) + 0x12345678u) + one;
  target[place + 6u] = (bitfieldReverse(id) + 0x12345678u) + one;
  target[place + 7u] = (uint(floatBitsToInt(x + 1.0) - 0x12345678)) + one;
  if (one == 0u) {
    target[32] = uint(textureSize(image, 0).x * 100000) + one;
    target[33] = uint(textureSize(image, 0).y * 65536 + 7) + one;
    target[34] = uint((id == 0u ? 40000 : 7) + int(one));
    highp int large = 200000 + int(one);
    int small = int(id);
    target[35] = uint(ivec2(one > 3u ? small : large, small).x);
    target[36] = uint(max(small, 65536));
    highp float zero = float(one);
    target[37] = uint(zero + (x > 5.0 ? 1.0 : 100000.0));
    target[38] = uint(min(small, limit));
    target[39] = uint(small + limit);
  }
}
