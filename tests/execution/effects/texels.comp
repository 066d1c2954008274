#version 310 es
// Decodes blocks of 4x4 pixels of four formats: two colours and what is between them, the same with alpha, a base with
// a table of differences, and a stream of bits with two pairs of colours. One invocation is a pixel.
// groups 6 1 1
// buffer Blocks i32 0x3a096530 0x5ed34fe5 0xf658f7a7 0x6018366c 0x205738d1 0x317017a6 0xb46ee1da 0xb3510b0 0x15ceb3a2 0x230824d2 0x3f584ad4 0xcfaf0010 0xffc6e35f 0x81a0d5b3 0x359b1548 0x6694f229 0xa4517d6f 0x7c15471 0x7589ca4a 0x7cc661e9 0x74007cb6 0x63f65da8 0x7eb72f82 0x92b850ad
// buffer Pixels i32 96 * 0
// result Pixels i32 0 -6497446 -10293934 -10293934 0 -6497446 0 0 -14024886 -10293934 -6497446 -6497446 -10293934 -6497446 0 0 10228529 -541259743 -509865167 -610528463 -592638679 -507705311 -558036959 -544466887 -628352967 -611575751 -559084247 -608368607 -591591391 9181241 -609415895 -628352967 -14470126 -5324899 -7180057 -4022017 -14470126 -14470126 -7180057 -4022017 -14470126 -10127788 -7180057 -7180057 -14470126 -14470126 -7180057 -7180057 -1179724716 1535108674 1014033213 465560283 2089869129 1014033213 465560283 465560283 1014033213 -675426726 465560283 1224749411 -1179724716 977169290 861833374 1109347959 -478981533 474630878 1885031850 1095935347 -1889382505 1414941883 1178233421 1128960358 1414941883 474630878 1095935347 1260399653 1885031850 1128960358 1260399653 1211126590 -10096201 -15228055 -14438547 -15096477 -12859507 -16746177 -14701719 -14438547 -10096201 -12859507 -14438547 -14043789 -16746177 -16746177 -14438547 -14701719
precision highp int;
precision highp float;
layout(local_size_x = 4, local_size_y = 4) in;
layout(std430, binding = 0) readonly buffer Blocks { uvec4 blocks[]; };
layout(std430, binding = 1) writeonly buffer Pixels { uint pixels[]; };

const ivec4 MODIFIERS[8] = ivec4[8](ivec4(2, 8, -2, -8), ivec4(5, 17, -5, -17), ivec4(9, 29, -9, -29), ivec4(13, 42, -13, -42),
    ivec4(18, 60, -18, -60), ivec4(24, 80, -24, -80), ivec4(33, 106, -33, -106), ivec4(47, 183, -47, -183));
const uint PARTITIONS[4] = uint[](0xccccu, 0x8888u, 0xeeeeu, 0xecc8u);
const int WEIGHTS3[8] = int[8](0, 9, 18, 27, 37, 46, 55, 64);

struct BitReader { uvec4 data; int at; };

uint readBits(inout BitReader r, int n) {
    int word = r.at >> 5, bit = r.at & 31;
    uint v = r.data[word] >> bit;
    if (bit + n > 32) v |= r.data[word + 1] << (32 - bit);
    r.at += n;
    return bitfieldExtract(v, 0, n);
}

ivec3 unpack565(uint c) {
    ivec3 v = ivec3(c >> 11, (c >> 5) & 63u, c & 31u);
    return ivec3(v.r << 3 | v.r >> 2, v.g << 2 | v.g >> 4, v.b << 3 | v.b >> 2);
}
uint pack(ivec3 c, int a) {
    uvec4 u = uvec4(clamp(ivec4(c, a), 0, 255));
    return u.x | u.y << 8 | u.z << 16 | u.w << 24;
}

ivec3 decodeColor(uvec2 b, int i, bool opaque, out int alpha) {
    uint c0 = b.x & 0xffffu, c1 = b.x >> 16, code = (b.y >> (2 * i)) & 3u;
    ivec3 p = unpack565(c0), q = unpack565(c1);
    alpha = 255;
    if (c0 > c1 || opaque)
        switch (code) { case 0u: return p; case 1u: return q; case 2u: return (2 * p + q + 1) / 3; default: return (p + 2 * q + 1) / 3; }
    switch (code) {
    case 3u: alpha = 0; return ivec3(0);
    case 2u: return (p + q) / 2;
    }
    return code == 0u ? p : q;
}

int decodeAlpha(uvec2 b, int i) {
    int a0 = int(b.x & 255u), a1 = int(b.x >> 8 & 255u), at = 16 + 3 * i, code;
    if (at < 32 && at + 3 > 32) code = int((b.x >> at | b.y << (32 - at)) & 7u);
    else code = int((at < 32 ? b.x >> at : b.y >> (at - 32)) & 7u);
    if (code < 2) return code == 0 ? a0 : a1;
    if (a0 > a1) return ((8 - code) * a0 + (code - 1) * a1) / 7;
    return code >= 6 ? (code - 6) * 255 : ((6 - code) * a0 + (code - 1) * a1) / 5;
}

ivec3 decodeDifferences(uvec2 b, ivec2 xy) {
    bool flip = (b.x & 1u) != 0u, diff = (b.x & 2u) != 0u, second = (flip ? xy.y : xy.x) >= 2;
    ivec3 base;
    if (diff) {
        base = ivec3(bitfieldExtract(b.x, 27, 5), bitfieldExtract(b.x, 19, 5), bitfieldExtract(b.x, 11, 5));
        if (second)
            base += ivec3(bitfieldExtract(int(b.x), 24, 3), bitfieldExtract(int(b.x), 16, 3), bitfieldExtract(int(b.x), 8, 3));
        base = (base << 3) | (base >> 2);
    } else {
        int s = second ? 0 : 4;
        base = 17 * ivec3(bitfieldExtract(b.x, 24 + s, 4), bitfieldExtract(b.x, 16 + s, 4), bitfieldExtract(b.x, 8 + s, 4));
    }
    uint table = second ? b.x >> 2 & 7u : b.x >> 5 & 7u;
    int i = xy.x * 4 + xy.y;
    uint code = (b.y >> (i + 16) & 1u) << 1 | (b.y >> i & 1u);
    return base + MODIFIERS[table][code];
}

uint decodeSubsets(uvec4 data, int i) {
    BitReader r = BitReader(data, 2);
    uint shape = PARTITIONS[readBits(r, 2)];
    ivec4 ends[4];
    for (int c = 0; c < 4; ++c)
        for (int e = 0; e < 4; e++)
            ends[e][c] = int(readBits(r, c == 3 ? 5 : 4));
    for (int e = 0; e < 4; ++e) {
        int p = int(readBits(r, 1));
        ends[e] = ends[e] << 1 | p;
        ends[e].rgb = ends[e].rgb << 3 | ends[e].rgb >> 2;
        ends[e].a = ends[e].a << 2 | ends[e].a >> 4;
    }
    int subset = int(shape >> i & 1u) * 2, w = 0;
    for (int k = 0; k <= i; ++k) w = int(readBits(r, k == 0 ? 2 : 3));
    w = WEIGHTS3[w];
    ivec4 v = (ends[subset] * (64 - w) + ends[subset + 1] * w + 32) >> 6;
    return pack(v.rgb, v.a);
}

void main() {
    uvec4 block = blocks[gl_WorkGroupID.x];
    ivec2 xy = ivec2(gl_LocalInvocationID.xy);
    int i = xy.y * 4 + xy.x, a;
    uint color;
    switch (block.x & 3u) {
    case 0u: { ivec3 c = decodeColor(block.yz, i, false, a); color = pack(c, a); } break;
    case 1u: { ivec3 c = decodeColor(block.xy, i, true, a); color = pack(c, decodeAlpha(block.zw, i)); } break;
    case 2u: color = pack(decodeDifferences(block.zw, xy), 255); break;
    case 3u: color = decodeSubsets(block, i); break;
    }
    pixels[gl_WorkGroupID.x * 16u + uint(i)] = color;
}
