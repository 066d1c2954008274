#version 310 es
// Indices whose arithmetic wraps are right all the same.
// uniform large i32 2147483647
// uniform zero i32 0
// uniform table i32 31 32 33 34
// buffer Words i32 0 0 0 0 11 12 13 14
// buffer Rows i32 1 2 3 4 5 6 7 8 9 10 11 12
// uniform high u32 0x40000001
// buffer Result i32 15 * 0
// result Words i32 0 0 0 0 11 12 113 14
// result Result i32 12 12 12 14 5 32 22 13 5 14 12 12 12 13 14
precision highp int;
layout(local_size_x = 1) in;
uniform int large, zero, table[4];
layout(std430, binding = 0) buffer Words { ivec4 head; int words[4]; };
layout(std430, binding = 1) readonly buffer Rows { ivec4 rows[3]; };
layout(std430, binding = 2) buffer Result { int result[15]; };
uniform uint high;
shared int local[4];
void main() {
  int product = 2147483647 * large + zero; // 1
  result[0] = uint(product) < 4u ? words[product] : 9;
  result[1] = words[2147483647 * large];
  result[2] = words[large * large + zero];
  result[3] = words[large + 2147483647 + 5]; // 3
  result[4] = rows[product].x;
  result[5] = table[product];
  for (int i = 0; i < 4; ++i)
    local[i] = 21 + i;
  result[6] = local[product];
  result[7] = atomicAdd(words[product + 1], 100);
  result[8] = rows[1073741825 * (large - 2147483643) - 3].x;
  result[9] = words[table[0] - 9 + table[0] * 3 - 112]; // 3, without any wrap
  result[10] = words[(high << 2u) >> 2u];
  result[11] = words[(high * 4u) / 4u];
  result[12] = words[high % 0x40000000u];
  int later = 4 - large; // the loop's steps are known when it is unrolled
  for (int i = 0; i < 3; ++i)
    later += 2147483647;
  result[13] = words[later] - 100;
  ivec2 parts[2] = ivec2[](ivec2(2147483647, zero), ivec2(3, zero));
  result[14] = words[parts[result[12] - 12].x + large + 5];
}
