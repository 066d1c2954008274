#version 310 es
// Numbers in the text and truth values have the precision of what they are for, or else that of the default. A medium number
// becomes one of another kind with all digits, also in a vector. Rows of operators can be long.
// uniform b i32 1
// uniform i i32 30001
// uniform u i32 40001
// uniform f f32 40000
// buffer R i32 18 * 0
// result R i32 1 4 20001 20001 20001 30001 40001 40000 40001 30001 40001 30001 40000 40001 -30001 30001 50001 1
layout(local_size_x = 1) in;
uniform bool b;
uniform highp int i;
uniform highp uint u;
uniform highp float f;
layout(std430, binding = 1) buffer R { highp int r[18]; };
mediump int i16;
mediump uint u16;
mediump float f16;

precision mediump float;
precision highp int;
void findPlaces() {
  const float places[4] = float[4](1.0, 2.0, 3.0, 4.0);
  r[0] = int(b) * 300 * 300 > 30000 ? 1 : 0;
  highp float place = places[int(b) * 300 * 300 / 30000];
  r[1] = int(place);
}

precision highp float;
precision mediump int;
int choose(bool b) { return int(b ? 20001.0 : 2.0); }
void convertFloats() {
  int first = int(b ? 20001.0 : 2.0), second = int(float(b) * 20.001 * 1000.0 + 0.1);
  r[2] = first; r[3] = second; r[4] = choose(b);
  bool isNothing = (b ? 20001.0 : 2.0) * (b ? 20001.0 : 2.0) * float(!b) < 2.0;
  r[17] = int(isNothing);
  vec2 both = b ? vec2(i16, u16) : vec2(1.0);
  r[5] = int(both.x); r[6] = int(both.y);
}

precision mediump float;
void convertAll() {
  r[7] = int(f16);
  r[8] = int(u16);
  highp float x = float(i16), many[2] = float[2](float(i16), 1.0);
  highp vec2 y = vec2(u16), z = vec2(i16, f16);
  highp ivec2 v = ivec2(f16), w = ivec2(u16);
  highp uvec2 minus = uvec2(-i16);
  r[9] = int(x); r[10] = int(y.x); r[11] = int(z.x); r[12] = v.y; r[13] = w.y; r[14] = int(minus.x); r[15] = int(many[0]);
}

#define TEN(X) X X X X X X X X X X
#define ROW TEN(TEN(TEN(TEN(+ 1.0))))
void main() {
  i16 = i; u16 = u; f16 = f;
  findPlaces();
  convertFloats();
  convertAll();
  highp float sum = float(b) ROW ROW ROW ROW ROW;
  r[16] = int(sum);
}
