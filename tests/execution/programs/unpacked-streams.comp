#version 310 es
// Unpacks three streams as zip files have them: with codes of their own, with the known ones, and stored.
// groups 3 1 1
// buffer Packed u32 239176845 1142169794 805778095 1888977085 2533100497 1040550495 1310118533 3325213231 2469750552 3439163769 387560280 2400080140 3017559625 1941047563 1265555140 4001972405 606978000 4124187851 2419555461 1581376294 923711101 405519466 1838709786 1853252806 3592342234 1935825324 3665392872 3658465853 2618221641 177019242 1433813573 1875787947 3860975781 189952940 2387141905 248830 0 1430833419 1288514600 709383886 1406087114 1353698120 768420552 801658408 676474187 619137537 2754237782 703309796 351346820 1397912458 3249375755 10072138 0 0 3875543041 1701336319 1769304352 1646291811 1853321074 2020566560 1836411424 112 0
// buffer Unpacked u32 288 * 0
// buffer Sizes u32 3 * 0
// uniform start i32 0 148 216
// result Unpacked u32 543516756 1667855729 1919033451 544110447 544763750 1886221674 1986994291 1948283493 1814062440 544832097 778530660 1701336096 2053205024 1868832889 1819484263 1936745829 1752440891 1970348133 543908713 2003792482 1868963950 1969889400 544436333 1767991137 1851859054 1734418532 544106849 543452769 1767991137 1344286318 543908705 1646295405 1998616687 543716457 1702259046 2054120480 1814064741 1869967721 1969889394 539784039 1852139636 1667330080 2037194859 2020565536 1953068832 1768300648 1679844726 1852144239 1919905056 1696607845 1668905587 2037408873 1836413039 1885628282 1953394017 2002876793 2054711663 1801745256 1969316193 1634558322 1633771873 1633771873 1633771873 1633771873 1633771873 1633771873 1633771873 1633771873 1633771873 24929 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 543516756 1667855729 1919033451 544110447 544763750 1886221674 1986994291 1948283493 1814062440 544832097 778530660 1701336096 2053205024 1868832889 1819484263 1936745829 1752440891 1970348133 543908713 2003792482 1868963950 1969889400 28781 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 543516756 1667855729 1919033451 544110447 544763750 1886221674 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0
// result Sizes u32 278 90 24
precision highp float;
precision highp int;
layout(local_size_x = 1) in;

layout(std430, binding = 0) readonly buffer Packed { uint packed_[]; };
layout(std430, binding = 1) buffer Unpacked { uint unpacked[3][96]; };
layout(std430, binding = 2) writeonly buffer Sizes { uint sizes[3]; };
uniform int start[3];

const int lengthBase[29] = int[](3, 4, 5, 6, 7, 8, 9, 10, 11, 13, 15, 17, 19, 23, 27, 31, 35, 43, 51, 59, 67, 83, 99, 115, 131, 163, 195, 227, 258);
const int lengthExtra[29] = int[](0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0);
const int distBase[30] = int[](1, 2, 3, 4, 5, 7, 9, 13, 17, 25, 33, 49, 65, 97, 129, 193, 257, 385, 513, 769, 1025, 1537, 2049, 3073, 4097, 6145, 8193, 12289, 16385, 24577);
const int order[19] = int[](16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15);

struct Huffman { int count[16]; int symbol[288]; };

uint position;   // in bits
int written;

int bits(int n) {
  uint value = packed_[position >> 5u] >> (position & 31u);
  if ((position & 31u) + uint(n) > 32u) value |= packed_[(position >> 5u) + 1u] << (32u - (position & 31u));
  position += uint(n);
  return int(value & ((1u << uint(n)) - 1u));
}

void build(out Huffman h, const int lengths[320], int first, int n) {
  int offsets[16];
  for (int i = 0; i < 16; i++) h.count[i] = 0;
  for (int i = 0; i < n; i++) h.count[lengths[first + i]]++;
  h.count[0] = 0;
  offsets[1] = 0;
  for (int i = 1; i < 15; i++) offsets[i + 1] = offsets[i] + h.count[i];
  for (int i = 0; i < n; i++)
    if (lengths[first + i] != 0) h.symbol[offsets[lengths[first + i]]++] = i;
}

int decode(const Huffman h) {
  int code = 0, first = 0, index = 0;
  for (int len = 1; len <= 15; len++) {
    code |= bits(1);
    int count = h.count[len];
    if (code - count < first) return h.symbol[index + (code - first)];
    index += count;
    first = (first + count) << 1;
    code <<= 1;
  }
  return -1;
}

int get(int at) { return int(bitfieldExtract(unpacked[gl_WorkGroupID.x][at >> 2], (at & 3) * 8, 8)); }
void put(int value) {
  unpacked[gl_WorkGroupID.x][written >> 2] = bitfieldInsert(unpacked[gl_WorkGroupID.x][written >> 2], uint(value), (written & 3) * 8, 8);
  written++;
}

void codes(const Huffman literals, const Huffman distances) {
  for (;;) {
    int symbol = decode(literals);
    if (symbol == 256 || symbol < 0) return;
    if (symbol < 256) { put(symbol); continue; }
    symbol -= 257;
    int len = lengthBase[symbol] + bits(lengthExtra[symbol]);
    int d = decode(distances);
    int dist = distBase[d] + bits(d < 4 ? 0 : (d >> 1) - 1);
    while (len-- > 0) put(get(written - dist));
  }
}

void main() {
  position = uint(start[gl_WorkGroupID.x]) * 8u;
  written = 0;
  int last;
  do {
    last = bits(1);
    int type = bits(2);
    if (type == 0) {
      position = (position + 7u) & ~7u;
      int len = bits(16);
      bits(16);
      while (len-- > 0) put(bits(8));
    } else {
      int lengths[320];
      int nlen = 288, ndist = 30;
      if (type == 1) {
        for (int i = 0; i < 320; i++) lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : i < 288 ? 8 : 5;
      } else {
        nlen = bits(5) + 257;
        ndist = bits(5) + 1;
        int ncode = bits(4) + 4;
        for (int i = 0; i < 19; i++) lengths[order[i]] = i < ncode ? bits(3) : 0;
        Huffman h;
        build(h, lengths, 0, 19);
        for (int i = 0; i < nlen + ndist;) {
          int symbol = decode(h);
          if (symbol < 16) { lengths[i++] = symbol; continue; }
          int again = 0, times;
          switch (symbol) {
            case 16: again = lengths[i - 1]; times = 3 + bits(2); break;
            case 17: times = 3 + bits(3); break;
            default: times = 11 + bits(7);
          }
          while (times-- > 0) lengths[i++] = again;
        }
      }
      Huffman literals, distances;
      build(literals, lengths, 0, nlen);
      build(distances, lengths, nlen, ndist);
      codes(literals, distances);
    }
  } while (last == 0);
  sizes[gl_WorkGroupID.x] = uint(written);
}
