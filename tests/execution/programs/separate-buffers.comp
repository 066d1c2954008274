#version 310 es
// Nothing else overlaps these buffers, so reads pass writes to other ones. Within a buffer all keep their order.
// groups 1 1 1
// buffer From f32  1 2 3 4  5 6 7 8
// buffer To f32  0 0 0 0  0 0 0 0  0 0 0 0
// result To f32  2 4 6 8  11 14 17 20  1 5 20 8
layout(local_size_x = 1) in;
layout(std430, binding = 0) restrict buffer From { float from[]; };
layout(std430, binding = 1) restrict buffer To { float to[]; };

void main() {
  for (int i = 0; i < 4; ++i)
    to[i] = from[i] * 2.0;
  for (int i = 0; i < 4; ++i) {
    from[i] += from[i + 4];
    to[i + 4] = from[i] + from[i + 4];
  }
  int last = int(to[0]) + 5;
  to[8] = 1.0;
  to[last + 1] = to[8];
  to[9] = to[6] - to[3] - 4.0;
  to[10] = to[last];
  to[11] = to[3];
}
