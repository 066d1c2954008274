//===- kernel_math.cl - Functions of C that kernels call ------------------===//
//
// The GPU has a unit for 2^x and log2(x), whose results have 24 bits. Where an argument is large, a
// product in front of it would have lost what these need. So whole numbers go their own way: they
// are exact in both functions.
//
//===----------------------------------------------------------------------===//

typedef unsigned int uint;

#define SIGN 0x80000000u
#define INFINITE 0x7F800000u
#define MANTISSA 0x7FFFFFu

static uint toBits(float x) { return __builtin_astype(x, uint); }
static float toFloat(uint bits) { return __builtin_astype(bits, float); }
static float makeNaN(void) { return toFloat(0x7FC00000); }

/// 2^(whole + rest), where whole is a whole number and rest the smaller part.
static float power(float whole, float rest) {
  // What is beyond these goes over to the rest, and on to infinity or 0.
  float n = whole > 127 ? 127 : whole < -126 ? -126 : whole;
  return __builtin_exp2f(rest + (whole - n)) * __builtin_exp2f(n);
}

float exp_f32(float x) {
  const float Log2E = 1.44269504f;
  const float Ln2High = 0.693145752f, Ln2Low = 1.42860677e-6f; // the first has 15 bits
  if (!(x < 89)) // infinite or no number
    return x * toFloat(INFINITE);
  if (x < -104)
    return 0;
  float n = __builtin_rintf(x * Log2E);
  return power(n, (x - n * Ln2High - n * Ln2Low) * Log2E);
}

float log_f32(float x) { return __builtin_log2f(x) * 0.693147181f; }
float log10_f32(float x) { return __builtin_log2f(x) * 0.301029996f; }

/// The upper half of a float's digits: products of two such numbers are exact.
static float cut(float x) { return toFloat(toBits(x) & 0xFFFFF000); }

/// x^y for x > 0, both finite. A large y needs more digits of the logarithm than the unit gives. With
/// x = 2^e * f and s = (f - 1) / (f + 1) they come from log2(f) = 2 / ln(2) * (s + s^3 / 3 + ...).
static float powerOf(float x, float y) {
  const uint RootOfHalf = 0x3F3504F3;
  const float FactorHigh = 2.884765625f, Factor = 2.88539008f, FactorLow = 6.24456e-4f; // 2 / ln(2)
  int e = (int)(toBits(x) - RootOfHalf) >> 23;
  float f = toFloat(toBits(x) - ((uint)e << 23));
  float s = (f - 1) / (f + 1), sHigh = cut(s), fHigh = cut(f);
  float sLow = (f - 1 - sHigh - sHigh * fHigh - sHigh * (f - fHigh)) / (f + 1);
  float t = s * s, series = t * (0.333333333f + t * (0.2f + t * (0.142857143f + t * 0.12f)));
  float first = FactorHigh * sHigh, second = FactorLow * sHigh + Factor * (sLow + s * series);
  float high = cut(first + second), low = first - high + second;

  float yHigh = cut(y), yLow = y - yHigh;
  float most = yHigh * e, more = yHigh * high, rest = yLow * (e + high) + y * low;
  if (__builtin_fabsf(most + more) > 200)
    return most + more > 0 ? toFloat(INFINITE) : 0;
  float n = __builtin_rintf(most + more);
  return power(n, most - n + more + rest);
}

float pow_f32(float x, float y) {
  const float FirstEven = 16777216; // from here on all floats are
  float size = __builtin_fabsf(x), steps = __builtin_fabsf(y), middle = 0.5f * y;
  bool isWhole = __builtin_truncf(y) == y;
  bool isOdd = isWhole && steps < FirstEven && __builtin_truncf(middle) != middle;
  if (y == 0 || x == 1)
    return 1;
  if (x != x || y != y)
    return makeNaN();
  if (toBits(steps) == INFINITE)
    return size == 1 ? 1 : (size > 1) == (y > 0) ? toFloat(INFINITE) : 0;
  uint sign = isOdd ? toBits(x) & SIGN : 0;
  if (size == 0 || toBits(size) == INFINITE)
    return toFloat((size == 0) == (y < 0) ? INFINITE | sign : sign);
  if (x < 0 && !isWhole)
    return makeNaN();
  return toFloat(toBits(powerOf(size, y)) | sign);
}

float powi_f32(float x, int n) {
  float result = 1;
  for (uint rest = n < 0 ? 0u - (uint)n : n; rest; rest >>= 1) {
    if (rest & 1)
      result *= x;
    x *= x;
  }
  return n < 0 ? 1 / result : result;
}

/// A division by hand, eight bits at a time: quotients may have more than 250.
float fmod_f32(float x, float y) {
  uint a = toBits(x) & ~SIGN, b = toBits(y) & ~SIGN, sign = toBits(x) & SIGN;
  if (a >= INFINITE || b > INFINITE || b <= MANTISSA) // denormals are 0
    return makeNaN();
  if (a < b)
    return x;
  uint rest = (a & MANTISSA) | (MANTISSA + 1), divisor = (b & MANTISSA) | (MANTISSA + 1);
  int distance = (int)(a >> 23) - (int)(b >> 23);
  rest %= divisor;
  while (distance > 0 && rest) {
    int step = distance < 8 ? distance : 8;
    rest = (rest << step) % divisor;
    distance -= step;
  }
  // The rest counts units in the last place of y.
  const uint Unit = 150;
  uint bits = toBits((float)(int)rest);
  int exponent = (int)(bits >> 23) + (int)(b >> 23) - (int)Unit;
  return toFloat(rest == 0 || exponent <= 0 ? sign : sign | (uint)exponent << 23 | (bits & MANTISSA));
}

/// Unlike fmin, these give no number when one operand isn't any.
float minimum_f32(float x, float y) {
  if (x != x || y != y)
    return makeNaN();
  return x == y ? toFloat(toBits(x) | toBits(y)) : x < y ? x : y;
}
float maximum_f32(float x, float y) {
  if (x != x || y != y)
    return makeNaN();
  return x == y ? toFloat(toBits(x) & toBits(y)) : x > y ? x : y;
}

/// The reciprocal of the largest numbers is a denormal, which would become 0.
float divide_f32(float x, float y) {
  float scale = __builtin_fabsf(y) > 0x1p126f ? 0.25f : 1;
  return x / (y * scale) * scale;
}
