#version 310 es
// run --all --option EnableSPMLMode=1
// buffer A f32 1 2 3 4
// buffer R f32 20 * 9
// result R f32 4 8 12 16  3 4 5 6  4 5 6 7  10 20 30 40  4 4 4 5
layout(local_size_x = 4) in;
layout(std430, binding = 0) buffer A { float a[4]; };
layout(std430, binding = 1) buffer R { float r[20]; };
shared float s[600];
void main() {
  uint i = gl_LocalInvocationID.x;
  s[i] = a[i];
  s[i + 500u] = a[i] + 1.0;
  barrier();
  float far = s[501], before = s[2];
  r[i] = a[i] * s[3];
  barrier();
  if (i == 0u)
    s[2] = 7.0;
  barrier();
  r[i + 4u] = before + float(i);
  r[i + 8u] = far + float(i) + s[2] - 6.0;
  // Each round reads what the one before has written, in several places.
  float sum = 0.0, product = float(i) + 2.0;
  for (int n = 0; n < int(a[3]); n++) {
    barrier();
    float own = s[0];
    sum += own * (float(i) + 1.0);
    product = max(product, own) + own * 0.0;
    barrier();
    if (i == 0u)
      s[0] = own + 1.0;
  }
  r[i + 12u] = sum;
  r[i + 16u] = product;
}
