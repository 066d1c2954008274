#version 310 es
// Hundreds of floats become indices, and all conditions read the same element of a vector.
// run --chip q100v1
// groups 1
// buffer In f32 0.5 1.25 2.5 3.75
// result Out f32 231.0
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer In { vec4 start; };
layout(std430, binding = 1) buffer Out { float result; };

float[4] turn(float parts[4], float place) {
  parts[int(place) & 3] += 0.25;
  return parts;
}

#define CALL parts = turn(parts, place); place += parts[1] - 0.5;
#define BRANCH if (start.y > place - 40.0 * ++count) result += 0.25;
#define EIGHT(X) X X X X X X X X

void main() {
  vec4 start = start;
  float parts[4], place = start.w, count = 0.0;
  for (int i = 0; i < 4; ++i) parts[i] = start[i];
  EIGHT(EIGHT(CALL CALL))
  result = parts[0] + parts[1] * 2.0 + parts[2] * 4.0 + parts[3] * 8.0;
  EIGHT(EIGHT(BRANCH BRANCH BRANCH BRANCH))
}
