#version 310 es
// Quotients and remainders of numbers with 256 bits, in digits of 16 bits.
// groups 1 1 1
// buffer Tasks u32 -37506281 1344681207 251530601 1369819853 -2004202747 1099086493 -891674774 -1184795242 -1440759503 1472485404 -761756676 1892233001 4 * 0 309222152 1801102870 2021382083 -715148531 -1238304005 78409221 1213869472 -1804759800 -1828656329 566309832 911552579 2 4 * 0 696976163 -1688477377 -982746817 1613625996 -1197896619 278537006 -1575550641 -1768704643 58616 7 * 0 -367775365 1199066957 -1524248305 353310331 2128274089 2056436502 -855612132 -908539359 -361301302 1020374466 649705377 -1868699508 1285547309 -648503100 -151232806 57461592 -317989595 975552168 871506087 -1639419908 -1272846479 -331542736 -539850387 1438410171 -1755255007 -1650256223 6 * 0 8 * -1 1 0 0 -2147483648 10 * 0 256 0 -1 -1 -1 15 5 * 0 3 0 -2147483648 4 * 0 1 0 536870912 5 * 0
// buffer Outcomes u32 128 * 0
// result Outcomes u32 -411393874 -438513744 132075088 -1530504148 1 0 0 0 991282121 -1739768829 282982471 820617167 4 * 0 1757295337 -83169187 -1027306119 -2068343908 1125651128 0 0 0 768968697 -1429153126 1999654222 1 4 * 0 700428029 1147132515 -236468579 805810170 -1294387116 -470773959 -2075849582 43098 10763 7 * 0 58 7 * 0 -887136329 2146890020 -552454521 1363699386 580974166 1014910621 -674044025 53655545 -1541011510 -1042947136 1478180459 516015580 249879409 -1959012829 0 0 824133147 749619887 6 * 0 -4 -1 -1 -1 1 0 0 0 3 7 * 0 1 0 0 16 4 * 0 1 7 * 0 -1 3 6 * 0 1 -1 536870911 5 * 0
precision highp int;
layout(local_size_x = 8) in;
struct Number { uint w[8]; };
struct Division { Number dividend, divisor; };
struct Outcome { Number quotient, remainder; };
layout(std430, binding = 0) readonly buffer Tasks { Division tasks[]; };
layout(std430, binding = 1) writeonly buffer Outcomes { Outcome outcomes[]; };

const uint BASE = 65536u;

int digitsOf(Number n, out uint d[17]) {
  int count = 0;
  for (int i = 0; i < 16; i++) {
    d[i] = n.w[i >> 1] >> ((i & 1) * 16) & 0xffffu;
    if (d[i] != 0u) count = i + 1;
  }
  d[16] = 0u;
  return count;
}

Number numberOf(uint d[17]) {
  Number n;
  for (int i = 0; i < 8; i++) n.w[i] = d[i * 2] | d[i * 2 + 1] << 16;
  return n;
}

void divide(uint u[17], int m, uint v[17], int n, out uint q[17], out uint r[17]) {
  for (int i = 0; i < 17; i++) { q[i] = 0u; r[i] = 0u; }
  if (m < n) { r = u; return; }
  if (n == 1) {
    uint k = 0u;
    for (int j = m - 1; j >= 0; j--) {
      uint t = k * BASE + u[j];
      q[j] = t / v[0];
      k = t - q[j] * v[0];
    }
    r[0] = k;
    return;
  }
  int s = 15 - findMSB(v[n - 1]);
  for (int i = n - 1; i > 0; i--) v[i] = (v[i] << s | v[i - 1] >> (16 - s)) & 0xffffu;
  v[0] = v[0] << s & 0xffffu;
  u[m] = u[m - 1] >> (16 - s);
  for (int i = m - 1; i > 0; i--) u[i] = (u[i] << s | u[i - 1] >> (16 - s)) & 0xffffu;
  u[0] = u[0] << s & 0xffffu;
  for (int j = m - n; j >= 0; j--) {
    uint top = u[j + n] * BASE + u[j + n - 1];
    uint qhat = top / v[n - 1], rhat = top - qhat * v[n - 1];
    while (qhat >= BASE || qhat * v[n - 2] > BASE * rhat + u[j + n - 2]) {
      qhat--;
      rhat += v[n - 1];
      if (rhat >= BASE) break;
    }
    int k = 0, t = 0;
    for (int i = 0; i < n; i++) {
      uint p = qhat * v[i];
      t = int(u[i + j]) - k - int(p & 0xffffu);
      u[i + j] = uint(t) & 0xffffu;
      k = int(p >> 16) - (t >> 16);
    }
    t = int(u[j + n]) - k;
    u[j + n] = uint(t) & 0xffffu;
    q[j] = qhat;
    if (t < 0) {
      q[j]--;
      uint c = 0u;
      for (int i = 0; i < n; i++) {
        c += u[i + j] + v[i];
        u[i + j] = c & 0xffffu;
        c >>= 16;
      }
      u[j + n] = (u[j + n] + c) & 0xffffu;
    }
  }
  for (int i = 0; i < n; i++) r[i] = (u[i] >> s | u[i + 1] << (16 - s)) & 0xffffu;
}

void main() {
  Division task = tasks[gl_GlobalInvocationID.x];
  uint u[17], v[17], q[17], r[17];
  int m = digitsOf(task.dividend, u), n = digitsOf(task.divisor, v);
  divide(u, m, v, n, q, r);
  outcomes[gl_GlobalInvocationID.x] = Outcome(numberOf(q), numberOf(r));
}
