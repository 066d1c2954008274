#version 310 es
// Powers of numbers with 256 bits modulo others, by products of 32 bits that keep their upper halves and carries.
// groups 1 1 1
// buffer Tasks u32 1390851129 -223916572 647892279 1695753998 -1499225008 207388624 311111475 -767621084 1823296038 253877686 -743664465 -1866362161 531725347 -225701795 958804057 42320588 -881853873 959290110 -1659914329 -1502208222 -586684208 2067707151 518991061 -894374681 65537 -1993371605 404285457 1570621944 -1791911843 249103477 -387818092 -2115547403 -1225361972 -1600162123 -1791014671 -224588375 265695473 -1816329009 -1780086027 1703729684 3327882 -1402109431 2064059218 -1364389505 383125679 -578348759 -909663120 423564407 434369028 88667 161042649 369140570 1862494042 1796035739 300026767 1033639716 389609433 -1928237362 -101983540 949539216 200071088 -1904109762 -607873333 571981485 1243862422 28127945 -544958544 -1821140976 1553151954 -988691448 1755977071 2027800479 471308411 1433863081 7
// buffer Results u32 24 * 0
// result Results u32 2103656610 183742063 -854155286 1864896136 -1290016251 1430132778 1749469895 1477743675 -1735428608 831847905 -119316260 2128259525 -1455570638 -2119375440 -957373223 -1943783554 1632540115 -1818089240 1024899347 1053781606 -2018116346 -90950305 2038539275 2105075954
precision highp int;
#define LIMBS 8
layout(local_size_x = 3) in;
struct Task { uint modulus[LIMBS], base[LIMBS], rr[LIMBS]; uint exponent; };
layout(std430, binding = 0) readonly buffer Tasks { Task tasks[]; };
layout(std430, binding = 1) writeonly buffer Results { uint results[][LIMBS]; };

// carry and sum of a * b + c + d, which never overflows
uvec2 multiplyAdd(uint a, uint b, uint c, uint d) {
  uint high, low, carry;
  umulExtended(a, b, high, low);
  low = uaddCarry(low, c, carry);
  high += carry;
  low = uaddCarry(low, d, carry);
  return uvec2(low, high + carry);
}

uint inverse32(uint m) {
  uint x = m * 3u ^ 2u;
  for (int i = 0; i < 4; ++i) x *= 2u - m * x;
  return 0u - x;
}

void montgomery(const uint a[LIMBS], const uint b[LIMBS], const uint m[LIMBS], uint m0, out uint r[LIMBS]) {
  uint t[LIMBS + 2];
  for (int i = 0; i < LIMBS + 2; ++i) t[i] = 0u;
  for (int i = 0; i < LIMBS; ++i) {
    uvec2 v;
    uint c = 0u, carry;
    for (int j = 0; j < LIMBS; ++j) { v = multiplyAdd(a[j], b[i], t[j], c); t[j] = v.x; c = v.y; }
    t[LIMBS] = uaddCarry(t[LIMBS], c, carry);
    t[LIMBS + 1] = carry;
    uint q = t[0] * m0;
    c = multiplyAdd(q, m[0], t[0], 0u).y;
    for (int j = 1; j < LIMBS; ++j) { v = multiplyAdd(q, m[j], t[j], c); t[j - 1] = v.x; c = v.y; }
    t[LIMBS - 1] = uaddCarry(t[LIMBS], c, carry);
    t[LIMBS] = t[LIMBS + 1] + carry;
  }
  uint borrow = 0u, d[LIMBS];
  for (int i = 0; i < LIMBS; ++i) {
    uint b1, b2, x = usubBorrow(t[i], m[i], b1);
    d[i] = usubBorrow(x, borrow, b2);
    borrow = b1 | b2;
  }
  bool isLess = borrow > t[LIMBS];
  for (int i = 0; i < LIMBS; ++i) r[i] = isLess ? t[i] : d[i];
}

void main() {
  uint id = gl_LocalInvocationID.x;
  Task task = tasks[id];
  uint m0 = inverse32(task.modulus[0]);
  uint x[LIMBS], power[LIMBS], one[LIMBS];
  for (int i = 0; i < LIMBS; ++i) one[i] = uint(i == 0);
  montgomery(task.base, task.rr, task.modulus, m0, power);
  montgomery(one, task.rr, task.modulus, m0, x);
  for (int bit = findMSB(task.exponent); bit >= 0; --bit) {
    montgomery(x, x, task.modulus, m0, x);
    if ((task.exponent >> bit & 1u) != 0u) montgomery(x, power, task.modulus, m0, x);
  }
  montgomery(x, one, task.modulus, m0, x);
  results[id] = x;
}
