#version 320 es
// The value of an assignment whose sides have members only: its target is found once.
// input point.at f32 1 2
// input point.size f32 3
// buffer Kept f32 0 0 0 0 0 0 0 0
// result c f32 1 1 2 3
precision highp float;
struct Point { vec2 at; float size; };
in Point point;
layout(std430, binding = 0) buffer Kept { Point kept[2]; };
out vec4 c;
void main() {
  int i = 0;
  Point copy = (kept[i++] = point);
  c = vec4(i, copy.at, copy.size);
}
