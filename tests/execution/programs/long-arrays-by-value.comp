#version 310 es
// Long arrays of uniforms and tables are copied, also for functions. Indices may wrap.
//
// groups 1 1 1
// uniform bones f32 40 * 1 600 * 2
// uniform colours f32 1 2 3 4 5 6 7 8 9 10 11 12 188 * 0
// uniform rows f32 16 * 0 1 2 3 4 5 6 7 8 608 * 0
// buffer Indices i32 -2147483647 -2147483646 -2147483645
// buffer Results f32 12 * 0
// result Results f32 1 1 1 0 5 1 2 5 9 2 3 0
layout(local_size_x = 3) in;
uniform mat4 bones[40];
layout(std140, binding = 0) uniform Colours { vec4 colours[50]; vec4 others[1000]; };
layout(std140, row_major, binding = 1) uniform Rows { mat4 rows[40]; };
layout(std430, binding = 0) buffer Indices { int indices[]; };
layout(std430, binding = 1) buffer Results { vec4 results[]; };

float colour(int i) {
  vec4 copy[50] = colours;
  return copy[i + 0x7FFFFFFF].x;
}
float bone(mat4 b[40], int i, int column) { return b[i][column].y; }
float row(mat4 r[40], int i) { return r[i][0].y; }
float scale(mat4 s[17], int i) { return s[i][1].y; }

void main() {
  const mat4 scales[17] =
      mat4[17](mat4(1), mat4(2), mat4(3), mat4(4), mat4(5), mat4(6), mat4(7), mat4(8), mat4(9),
               mat4(10), mat4(11), mat4(12), mat4(13), mat4(14), mat4(15), mat4(16), mat4(17));
  int i = int(gl_LocalInvocationID.x);
  results[i] = vec4(colour(indices[i]), bone(bones, 2, i), scale(scales, i), row(rows, i));
}
