#version 320 es
// Members of a block can share a location.
// result sum f32 9 12
precision highp float;
in Pair {
  layout(location = 0, component = 0) vec2 first;
  layout(location = 0, component = 2) vec2 second;
} pair;
out vec2 sum;
void main() { sum = pair.first + pair.second; }
