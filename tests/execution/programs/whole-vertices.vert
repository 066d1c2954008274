#version 320 es
// input at f32 1 2 | 3 4 | 5 6
struct Point { vec2 at; float size; };
in vec2 at;
out Point point;
void main() {
  point = Point(at, at.x * 2.0);
  gl_Position = vec4(0.0);
}
