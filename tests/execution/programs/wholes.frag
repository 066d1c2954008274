#version 320 es
// uniform first i32 0
// result lengths f32 8 8 3 5
precision mediump float;
precision mediump int;
struct Point { float x, y; };
in Point point;
in Ring { Point centre; float radius; } ring;
uniform bool first;
out vec4 lengths;

// Its definition has the precision of this declaration.
bool isLong(float x, bool orNot);
float sum(Point p) { return isLong(p.x, true) ? p.x + p.y : 0.0; }
precision highp float;
precision highp int;
bool isLong(float x, bool orNot) { return x > 1.0 && orNot; }

Point choose() { return first ? point : ring.centre; }

void main() {
  Point a, b;
  a = b = point;
  Point centre = (b = a, ring.centre);
  lengths = vec4(sum(point), sum(choose()), ring.radius, a == centre ? b.x + 1.0 : 0.0);
}
