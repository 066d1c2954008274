#version 310 es
// A number of the text is as exact as the same number in a uniform, wherever it stands: each difference is 0.
// run --all -O2
// near 1e-6
// groups 1 1 1
// buffer A f32 0.1 0.7 0.33333 2.2 1e-5 3.0
// buffer R f32 30 * 9
// result R f32 30 * 0
layout(local_size_x = 1) in;
layout(std430, binding = 0) readonly buffer A { highp float tenth, seven, third, gamma, tiny, three; };
layout(std430, binding = 1) writeonly buffer R { highp float r[30]; };
precision mediump float;

const float Weights[3] = float[](0.1, 0.7, 0.33333);
const vec2 Pairs[2] = vec2[](vec2(0.1, 0.7), vec2(0.33333, 2.2));
struct Light { float power; vec2 at; };
const Light Lights[2] = Light[](Light(0.1, vec2(0.7, 2.2)), Light(0.33333, vec2(0.7, 0.1)));
float whole = 0.7;

float scale(float x) { return x * 0.1; }
float choose(int i) { if (i > 2) return 0.1; return 0.7; }
float turn(vec2 v) { return (mat2(0.1, 0.7, 0.33333, 2.2) * v).x; }
float own(int i) { mat2 m = mat2(0.1); return m[i].x; }
void set(out float x, inout vec2 y) { x = 0.33333; y += vec2(0.1, 0.7); }

void main() {
  float a = tenth, b = seven, c = third, g = gamma, e = tiny, t = three;
  int i = int(t);
  // comparisons
  r[0] = a == 0.1 && b >= 0.7 && b <= 0.7 && !(c != 0.33333) ? 0.0 : 1.0;
  r[1] = all(equal(vec2(a, b), vec2(0.1, 0.7))) ? 0.0 : 1.0;
  // operators
  r[2] = t * 0.1 - t * a;
  r[3] = abs(t / 0.7 - t / b) < 1e-6 ? 0.0 : 1.0;
  r[4] = (t + 1e-5) - (t + e);
  r[5] = dot(vec2(t, 1.0) * vec2(0.1, 0.33333) - vec2(t, 1.0) * vec2(a, c), vec2(1.0));
  // functions
  r[6] = mix(t, 1.0, 0.7) - mix(t, 1.0, b);
  r[7] = max(a * 0.5, 0.1) + min(t, 0.33333) - a - c;
  r[8] = clamp(t, 0.1, 0.7) - b;
  r[9] = step(0.1, a) - 1.0;
  r[10] = pow(t, 2.2) - pow(t, g);
  // variables, choices, functions
  float x = 0.1;
  if (i > 2) x = 0.7;
  r[11] = x * t - b * t;
  r[12] = (i > 2 ? 0.33333 : 0.1) - c;
  r[13] = scale(t) - t * a;
  r[14] = choose(i) - a;
  float y; vec2 z = vec2(t, 0.0);
  set(y, z);
  r[15] = y - c;
  r[16] = z.y - b;
  r[17] = whole - b;
  float sum = 0.0, same = 0.0;
  for (int k = 0; k < i; ++k) { sum += 0.1; same += a; }
  r[18] = sum - same;
  float own; switch (i) { case 3: own = 0.7; break; default: own = 0.1; }
  r[19] = own - b;
  // tables
  r[20] = Weights[i - 2] - b;
  r[21] = Pairs[i - 2].y - g;
  r[22] = Lights[i - 2].power - c;
  r[23] = Lights[i - 3].at.y - g;
  float table[3] = Weights;
  table[i - 3] = 0.33333;
  r[24] = table[i - 3] + table[i - 1] - 2.0 * c;
  sum = same = 0.0;
  for (int k = 0; k < 3; ++k) sum += Weights[k] * t;
  r[25] = sum - (a * t + b * t + c * t);
  // matrices
  r[26] = abs((mat2(0.1, 0.7, 0.33333, 2.2) * vec2(t, 1.0)).x - (a * t + c)) < 1e-6 ? 0.0 : 1.0;
  mat2 m = mat2(0.1);
  r[27] = m[i - 3].x - a;
  r[28] = abs(turn(vec2(t, 1.0)) - (a * t + c)) < 1e-6 ? 0.0 : 1.0;
  r[29] = own(i - 3) - a;
}
