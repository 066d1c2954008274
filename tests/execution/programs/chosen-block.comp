#version 320 es
// uniform which i32 1
// uniform Light[0] f32 1 2 3 4
// uniform Light[1] f32 5 6 7 8
// buffer Data i32 3 0
// result Data i32 3 6
layout(local_size_x = 1) in;
uniform int which;
layout(std140, binding = 0) uniform Light { vec4 colour; } lights[2];
layout(std430, binding = 0) buffer Data { int rounds, last; };
void main() {
  float found = 0.0;
  for (int i = 0; i < rounds; ++i)
    found = lights[which].colour[which];
  last = int(found);
}
