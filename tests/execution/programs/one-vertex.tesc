#version 320 es
layout(vertices = 1) out;
struct Sums { vec2 all; float constant; };
patch out Sums sums;
patch out Parts { mat2 frame; float steps[3]; } parts;
patch out float sum;
out vec2 point[];
void add(float x) {
  sum += x;
  sums.all += x;
  parts.steps[int(x) % 3] = sum;
}
void main() {
  sums.all = vec2(0);
  sums.constant = 7.0;
  sum = 1.0;
  parts.frame = mat2(1, 2, 3, 4);
  for (int i = 0; i < 3; ++i) add(gl_in[i].gl_Position.x);
  parts.frame[1] = parts.frame * parts.frame[0];
  point[gl_InvocationID] = vec2(sum, sums.all.x);
  gl_out[gl_InvocationID].gl_Position = gl_in[1].gl_Position;
  gl_TessLevelOuter[0] = sum;
  gl_TessLevelOuter[1] = 2.0;
}
