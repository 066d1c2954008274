#version 310 es
// Sums, products and quotients of 64-bit floats in pairs of words, rounded to the nearest one.
// groups 1 1 1
// buffer Questions u32 0 1072693248 0 -1074790400 -247174166 -1063435472 -1494512482 -1070760544 124576495 -1073672705 -962250633 -1080044684 -1507642795 1088831800 -1507642789 -1058651848 -565022464 1072653736 -1959532184 1078656647 1070867289 1083929497 930847394 1068275308 0 1074266112 0 1073741824 -1640994532 -1073652149 -1273683201 1073831500 899608315 -1081459541 -171252801 -1082133705 -548004480 1069464076 1347122362 -1081906190 -1979020138 -1065790322 -1607476575 1065119275 -253506153 -1065134540 -253505844 1082349108 1283288560 1070964764 1782010769 1090263168 625784932 1061760508 1425304169 1086709427 0 1073741824 0 1075314688 1331259175 1086869099 1331265397 -1060614549 793595014 1074864351 -1268436398 1060517044 1100292606 -1056956440 98206823 -1064297234 1536069554 -1075176134 77599464 -1061186065 1798849289 1072579593 1798849319 -1074904055 200691447 -1082153668 -1616140249 -1056527501 844054145 1084760470 1056934719 -1060248554 0 1075052544 0 1075970048 -963777699 1063080564 -963776761 -1084403084 -602608297 1061010177 1859620701 -1085278741 895429364 1076544922 -1671482978 1089799708 636495400 1067947632 -325568764 -1069676295 395452012 1081917250 636600184 -1065566398 -1602857002 1083979595 -1334984992 1075741948 693763747 -1086694190 347712949 -1067954176 0 1075052544 0 1075314688 1957066694 -1074414439 -879174247 1073069209
// buffer Answers u32 192 * 0
// result Answers u32 0 0 0 -1074790400 0 -1074790400 848446211 -1063420372 -1167253679 1088092101 1799469281 1080017047 -252039840 -1073656411 -1788504837 1068561985 -1283799117 1079059933 0 -1110966272 -1511048673 -1042353051 -9 -1074790401 783102764 1078688798 511482026 1078623317 893201113 1066572818 1823248976 1083929554 -873283294 1079543344 227611621 1088338550 0 1075052544 0 1075314688 0 1073217536 -1641021440 1052859979 -1749565455 -1072506227 8192 -1074790402 -1740492691 -1080747229 1910391577 1058681392 714624142 1073366826 -1790136599 1069304974 1807800003 -1085102562 428483882 -1071034310 467594342 -1065790350 -349179208 -1073315535 -28112425 -1058241859 0 1036210176 904513170 -1055433074 -511 -1074790401 -767662416 1090263173 -1604316767 1088617639 659554894 1053335918 1847748238 1086709427 -1714383323 1075918185 866009804 1047686111 0 1075838976 0 1076363264 1431655765 1070945621 0 -1102557696 596696178 -1046317471 -8191 -1074790401 35659291 1074864440 693173450 1062716831 -1803024753 1086893788 497080071 -1056948190 -124983484 1101020431 -483311868 1080034036 -294457508 -1061185857 -1367437393 1085916843 -1298634305 1058698475 0 -1125253120 1360261793 -1075011550 -32 -1074790401 -1350678995 -1056527501 -1731210981 1083599654 -1190507519 1046894014 -1301562465 -1060643920 844582784 -1048147344 1795131982 -1077291658 0 1076625408 0 1078362112 1908874354 1071761180 0 -1129492480 537196959 -1094001080 -1024 -1074790401 -2134042446 -1086252950 1338116714 -1096961628 1553388108 -1075985310 -919544681 1089799922 799692964 1093768906 -771048596 1059348444 -1266336015 -1069679314 -124193474 -1074388058 873393488 -1084677765 402653184 -1091780798 -743756744 -1056320726 -268435448 -1074790401 -1658403435 1083987408 -848736575 1087039769 -1197292594 1080923571 -1410451445 -1067954170 -1115825397 1067714437 451342921 1053907298 0 1076232192 0 1077805056 -1431655765 1072343722 1958739968 1050000537 1682510946 -1073903678 -2147483137 -1074790401
precision highp int;
layout(local_size_x = 32) in;
#define float64_t uvec2
struct Pair { float64_t a, b; };
struct Answer { float64_t sum, product, quotient; };
layout(std430, binding = 0) readonly restrict buffer Questions { Pair pairs[]; };
layout(std430, binding = 1) writeonly restrict buffer Answers { Answer answers[]; };

void unpack(const in float64_t v, out uint sign, out int exponent, out uvec2 mantissa) {
  sign = v.y & 0x80000000u;
  exponent = int(bitfieldExtract(v.y, 20, 11));
  mantissa = uvec2(v.x, bitfieldInsert(v.y, 1u, 20, 12));
}
uvec2 add64(uvec2 a, uvec2 b) { uint carry; uint low = uaddCarry(a.x, b.x, carry); return uvec2(low, a.y + b.y + carry); }
uvec2 sub64(uvec2 a, uvec2 b) { uint borrow; uint low = usubBorrow(a.x, b.x, borrow); return uvec2(low, a.y - b.y - borrow); }
bool less64(uvec2 a, uvec2 b) { return a.y < b.y || (a.y == b.y && a.x < b.x); }
uvec2 shl64(uvec2 a, int n) { return n == 0 ? a : n >= 32 ? uvec2(0u, a.x << (n - 32)) : uvec2(a.x << n, a.y << n | a.x >> (32 - n)); }
// What falls out stays in the last bit.
uvec2 shrJam(uvec2 a, int n) {
  if (n == 0) return a;
  if (n >= 64) return uvec2(any(notEqual(a, uvec2(0))) ? 1 : 0, 0);
  uvec2 kept; uint lost;
  if (n >= 32) { kept = uvec2(a.y >> (n - 32), 0u); lost = a.x | (n > 32 ? a.y << (64 - n) : 0u); }
  else { kept = uvec2(a.x >> n | a.y << (32 - n), a.y >> n); lost = a.x << (32 - n); }
  kept.x |= uint(lost != 0u);
  return kept;
}
// The mantissa has its first bit at 55, and three more behind the last.
float64_t pack(uint sign, int exponent, uvec2 m) {
  if (m == uvec2(0)) return uvec2(0, sign);
  int top = m.y != 0u ? 32 + findMSB(m.y) : findMSB(m.x);
  if (top > 55) { m = shrJam(m, top - 55); exponent += top - 55; }
  else if (top < 55) { m = shl64(m, 55 - top); exponent -= 55 - top; }
  uint rest = m.x & 7u;
  m = uvec2(m.x >> 3 | m.y << 29, m.y >> 3);
  if (rest > 4u || (rest == 4u && (m.x & 1u) == 1u)) m = add64(m, uvec2(1, 0));
  if (m.y >> 21 != 0u) { m = uvec2(0); m.y = 0x100000u; ++exponent; }
  return uvec2(m.x, sign | uint(exponent) << 20 | (m.y & 0xfffffu));
}
float64_t add(float64_t a, float64_t b) {
  uint sa, sb; int ea, eb; uvec2 ma, mb;
  unpack(a, sa, ea, ma); unpack(b, sb, eb, mb);
  ma = shl64(ma, 3); mb = shl64(mb, 3);
  if (ea < eb || (ea == eb && less64(ma, mb))) {
    { uint t = sa; sa = sb; sb = t; } { int t = ea; ea = eb; eb = t; } { uvec2 t = ma; ma = mb; mb = t; }
  }
  mb = shrJam(mb, ea - eb);
  uvec2 m = sa == sb ? add64(ma, mb) : sub64(ma, mb);
  return pack(m == uvec2(0) ? 0u : sa, ea, m);
}
float64_t multiply(float64_t a, float64_t b) {
  uint sa, sb; int ea, eb; uvec2 ma, mb;
  unpack(a, sa, ea, ma); unpack(b, sb, eb, mb);
  uint w[4], hi, lo;
  umulExtended(ma.x, mb.x, hi, lo); w[0] = lo; w[1] = hi; w[2] = w[3] = 0u;
  uint c, c2;
  umulExtended(ma.x, mb.y, hi, lo); w[1] = uaddCarry(w[1], lo, c); w[2] = uaddCarry(w[2], hi, c2); w[3] += c2; w[2] = uaddCarry(w[2], c, c2); w[3] += c2;
  umulExtended(ma.y, mb.x, hi, lo); w[1] = uaddCarry(w[1], lo, c); w[2] = uaddCarry(w[2], hi, c2); w[3] += c2; w[2] = uaddCarry(w[2], c, c2); w[3] += c2;
  umulExtended(ma.y, mb.y, hi, lo); w[2] = uaddCarry(w[2], lo, c); w[3] += hi + c;
  // 104 or 105 bits; 49 of them go
  uvec2 m = uvec2(w[1] >> 17 | w[2] << 15, w[2] >> 17 | w[3] << 15);
  if ((w[0] | (w[1] & 0x1ffffu)) != 0u) m.x |= 1u;
  return pack(sa ^ sb, ea + eb - 1023, m);
}
float64_t divide(float64_t a, float64_t b) {
  uint sa, sb; int ea, eb; uvec2 ma, mb, q = uvec2(0);
  unpack(a, sa, ea, ma); unpack(b, sb, eb, mb);
  for (int i = 0; i < 56; i++) {
    q = shl64(q, 1);
    if (!less64(ma, mb)) { ma = sub64(ma, mb); q.x |= 1u; }
    ma = shl64(ma, 1);
  }
  if (ma != uvec2(0)) q.x |= 1u;
  return pack(sa ^ sb, ea - eb + 1023, q);
}
void main() {
  uint i = gl_GlobalInvocationID.x;
  Pair p = pairs[i];
  answers[i] = Answer(add(p.a, p.b), multiply(p.a, p.b), divide(p.a, p.b));
}
