#version 310 es
// A uniform is asked for in front of an inner loop and in it, in loops that are too long to have a copy for each answer.
// groups 1 1 1
// buffer R i32 24 * 0
// uniform flag i32 0
// uniform other i32 0
// uniform mode i32 1
// uniform count i32 3
// result R i32 3 -9 7 3 1 7 3 9 7 3 7 3 3 7 3 3 15 11 3 23 7 3 15 3
layout(local_size_x = 8) in;
layout(std430, binding = 0) buffer R { int r[24]; };
uniform bool flag, other;
uniform int mode, count;
void main() {
  int me = int(gl_LocalInvocationIndex), x = me, y = me * 3 - 4, z = 7;
  ivec4 a = ivec4(me, 1, 2, me + mode);
  int data[8] = int[](1, 2, 3, 4, 5, 6, 7, me);
  for (int i = 0; i < count; ++i) {
    for (int j = 0; j < count; ++j) {
      if (other && data[j & 7] * i + 4 < a.z + j + y) {
      } else {
        if (flag) {
          switch (mode) {
            case 0:
              z = j * x;
              y += (data[y & 7] * z - (a.w - y)) & ((x & i) - (y | j));
              x ^= ((7 * z) | (5 ^ i)) | ((j & i) & (y * x));
              z -= (data[j & 7] & j) + x;
              y -= ((j * x) & (z + x)) & (j * (x - data[x & 7]));
            default: z -= (i - z) & ((j * x) * (3 ^ y));
          }
        } else {
          x = data[j & 7];
        }
        for (int k = 0; k < count; ++k) {
          if ((i | (z - y)) < (i ^ data[j & 7])) z = a.y + ((k | z) & (y ^ k));
          if (!flag) y ^= i & ((j | data[i & 7]) & (k - 1));
        }
      }
    }
    y += ((data[z & 7] & y) - a.y) | i;
  }
  r[me * 3] = x;
  r[me * 3 + 1] = y;
  r[me * 3 + 2] = z;
}
