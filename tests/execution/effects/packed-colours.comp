#version 310 es
// Colours in formats with a common exponent, with 10 and 11 bits, and with halves that are rounded by hand.
// groups 1 1 1
// buffer Colours f32 193.82195 0.31287906 124.27374 576.0848 0.28694087 6.901585 608.42865 614.066 46.279404 0.0036511796 4.081471e-05 0.006156057 3.403676 2116.8613 0.0001998169 0.00884136 0.00896953 0.0001487214 1.3593749 0.03261769 0.030485502 0.0050171698 13.578824 6.3134794 0.0009054681 0.00026684528 5.266675 0.028814094 0.21261756 0.0003353795 3.2744258e-05 0.1511638 0.0009585497 51.119728 0.08120233 0.1941892 0.11806072 0.0022436844 0.9839327 16.593533 1061.8708 0.010799969 0.0 0.0 0.0 65504.0 70000.0 1e-09
// buffer Packed u32 64 * 0
// result Packed u32 -1142684796 -1348827744 889379343 22468 -938737376 -1915073016 882368640 18151 -933337296 -1548720628 1624039617 20937 1179387631 1015108023 44931962 7758 -670952960 355734572 1747108559 2700 1209421090 294668808 546873479 2272 -2145382052 1335104470 674086256 10190 -1691654656 -1935318574 1254792483 18000 -1790705664 -1970919114 207590251 17732 1745315387 450454134 852404064 3455 1745513472 664299554 819364389 5082 -1475869799 1683397926 758305380 12855 2145387068 2005682936 412659598 15327 -805170684 1127355586 1680264230 8584 0 0 32768 0 -133955585 4063167 2080439295 0
// buffer Unpacked f32 64 * 0
// result Unpacked f32 194.0 0.5 124.5 0.31298828 576.0 0.0 6.0 0.28686523 608.0 614.0 46.0 614.0 0.0036468506 4.5776367e-05 0.006149292 4.082918e-05 0.0 2120.0 0.0 2116.0 0.008850098 0.008972168 0.00015258789 0.008972168 1.359375 0.03125 0.03125 0.03262329 0.0 13.59375 6.3125 13.578125 0.0 0.0 5.265625 0.0002667904 0.028808594 0.21240234 0.00048828125 0.21264648 0.0 0.15136719 0.0009765625 0.15112305 51.125 0.125 0.25 0.08117676 0.1171875 0.001953125 0.984375 0.002243042 16.0 1060.0 0.0 1062.0 4 * 0.0 65408.0 65408.0 0.0 inf
precision highp float;
precision highp int;
layout(local_size_x = 16) in;
layout(std430, binding = 0) readonly buffer Colours { float colours[]; };
layout(std430, binding = 1) writeonly buffer Packed { uvec4 packed_[]; };
layout(std430, binding = 2) writeonly buffer Unpacked { vec4 unpacked[]; };

uint packSharedExponent(vec3 c) {
  c = clamp(c, 0.0, 65408.0);
  float largest = max(c.r, max(c.g, c.b));
  int exponent = max(-16, int(floatBitsToUint(largest) >> 23) - 127) + 16;
  float scale = uintBitsToFloat(uint(exponent - 24 + 127) << 23);
  if (floor(largest / scale + 0.5) == 512.0) { scale *= 2.0; exponent++; }
  uvec3 m = uvec3(floor(c / scale + 0.5));
  return m.r | m.g << 9 | m.b << 18 | uint(exponent) << 27;
}

vec3 unpackSharedExponent(uint v) {
  uvec3 m = uvec3(v, v >> 9, v >> 18) & 0x1ffu;
  return vec3(m) * exp2(float(v >> 27) - 24.0);
}

uint packSmall(float v, int mantissa) {
  uint bits = floatBitsToUint(v);
  int e = int(bits >> 23) - 112;
  uint m = bits & 0x7fffffu;
  if (e >= 31) return 30u << mantissa | ((1u << mantissa) - 1u);
  if (e <= 0) return e < -mantissa ? 0u : (m | 0x800000u) >> (24 - mantissa - e);
  return uint(e) << mantissa | m >> (23 - mantissa);
}

// Rounds to the nearest one, and to the even one of two
uint toHalf(float v) {
  uint bits = floatBitsToUint(v), sign = bits >> 16 & 0x8000u, magnitude = bits & 0x7fffffffu;
  if (magnitude > 0x7f800000u) return sign | 0x7e00u;
  if (magnitude >= 0x477ff000u) return sign | 0x7c00u;
  if (magnitude < 0x38800000u) {
    int shift = 126 - int(magnitude >> 23);
    if (shift > 24) return sign;
    uint m = (magnitude & 0x7fffffu) | 0x800000u, result = m >> shift, rest = m & ((1u << shift) - 1u), half_ = 1u << (shift - 1);
    if (rest > half_ || (rest == half_ && (result & 1u) == 1u)) result++;
    return sign | result;
  }
  return sign | (magnitude + 0xfffu + (magnitude >> 13 & 1u) - 0x38000000u) >> 13;
}

float fromHalf(uint h) {
  uint e = h >> 10 & 31u, m = h & 0x3ffu, sign = (h & 0x8000u) << 16;
  if (e == 31u) return uintBitsToFloat(sign | 0x7f800000u | m << 13);
  if (e == 0u) {
    if (m == 0u) return uintBitsToFloat(sign);
    int shift = 10 - findMSB(m);
    return uintBitsToFloat(sign | uint(113 - shift) << 23 | (m << shift & 0x3ffu) << 13);
  }
  return uintBitsToFloat(sign | (e + 112u) << 23 | m << 13);
}

void main() {
  uint id = gl_GlobalInvocationID.x;
  vec3 c = vec3(colours[id * 3u], colours[id * 3u + 1u], colours[id * 3u + 2u]);
  uint shared_ = packSharedExponent(c);
  packed_[id] = uvec4(shared_, packSmall(c.r, 6) | packSmall(c.g, 6) << 11 | packSmall(c.b, 5) << 22, toHalf(-c.r) | toHalf(c.g) << 16, toHalf(c.b));
  unpacked[id] = vec4(unpackSharedExponent(shared_), fromHalf(toHalf(c.g)));
}
