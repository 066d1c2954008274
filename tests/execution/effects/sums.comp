#version 310 es
// A running sum over a work-group, then a histogram and a median of three.
// groups 1 1 1
// buffer Source i32 3 1 4 1 5 9 2 6 5 3 5 8 9 7 9 3
// result Result i32 51 67 129 148 229 373 406 501 581 629 709 840 984 1097 1239 1283
// result Counts i32 20 40 6 16
precision highp int;
layout(local_size_x = 16) in;
layout(std430, binding = 0) readonly buffer Source { int source[]; };
layout(std430, binding = 1) buffer Result { int result[]; };
layout(std430, binding = 2) buffer Counts { uint counts[4]; };
shared int sums[2][16];
shared uint bins[4];

int median(int a, int b, int c) { return max(min(a, b), min(max(a, b), c)); }

void main() {
  int id = int(gl_LocalInvocationID.x), from = 0;
  sums[0][id] = source[id];
  if (id < 4)
    bins[id] = 0u;
  barrier();
  for (int step = 1; step < 16; step <<= 1) {
    int sum = sums[from][id];
    if (id >= step)
      sum += sums[from][id - step];
    sums[1 - from][id] = sum;
    from = 1 - from;
    barrier();
  }
  int left = id > 0 ? source[id - 1] : source[id], right = source[min(id + 1, 15)];
  int middle = median(left, source[id], right);
  atomicAdd(bins[middle & 3], uint(middle));
  result[id] = sums[from][id] * 16 + middle;
  barrier();
  if (id < 4)
    counts[id] = bins[id];
}
