#version 310 es
// A small machine with sixteen registers, a stack and a screen of 32 x 32, all in arrays, runs three programs.
// groups 1 1 1
// buffer Programs u32 23134304 8522858 276829314 -8773503 101711930 871418016 -1063229966 40698732 159176156 54748 38 * 0 -1869573904 240 14 * 0 6357088 349225120 339743776 101711872 0 109118320 310575729 -301986172 40 * 0 1014922812 15 * 0 1710735520 76021864 612897928 1200108936 1669878152 243823240 -794786176 24860152 1355 34610939 38 * 0 -964871978 -387130053 14 * 0
// buffer Screens u32 108 * 0
// result Screens u32 0 0 504299520 302579712 302579712 302579712 504299520 25 * 0 263169 0 0 524 1006632960 2113929216 2038431744 455980768 1509949552 1379926128 686667488 25 * 0 888 37 * 0 83886080 0
precision highp int;
layout(local_size_x = 3) in;
layout(std430, binding = 0) readonly buffer Programs { uint programs[3][64]; };
struct Screen { uint rows[32]; uint registers[4]; };
layout(std430, binding = 1) writeonly buffer Screens { Screen screens[3]; };

uint memory[64];
uint V[16];
uint stack[8];

uint read(uint at) { return memory[(at & 255u) >> 2] >> ((at & 3u) << 3) & 255u; }
void write(uint at, uint value) {
  uint shift = (at & 3u) << 3, w = (at & 255u) >> 2;
  memory[w] = (memory[w] & ~(255u << shift)) | (value & 255u) << shift;
}

void main() {
  uint id = gl_LocalInvocationID.x;
  memory = programs[id];
  for (int i = 0; i < 16; ++i) V[i] = 0u;
  uint screen[32];
  for (int i = 0; i < 32; ++i) screen[i] = 0u;
  uint I = 0u, pc = 0u, sp = 0u;
  for (int steps = 0; steps < 400; ++steps) {
    uint op = read(pc) << 8 | read(pc + 1u);
    pc = (pc + 2u) & 255u;
    uint x = op >> 8 & 15u, y = op >> 4 & 15u, nn = op & 255u, n = op & 15u;
    if (op == 0u) break;
    switch (op >> 12) {
    case 0u: pc = stack[--sp]; break;
    case 2u: stack[sp++] = pc; // and jumps
    case 1u: pc = nn; break;
    case 3u: if (V[x] == nn) pc += 2u; break;
    case 4u: if (V[x] != nn) pc += 2u; break;
    case 5u: if (V[x] == V[y]) pc += 2u; break;
    case 6u: V[x] = nn; break;
    case 7u: V[x] = (V[x] + nn) & 255u; break;
    case 8u: {
      uint a = V[x], b = V[y];
      switch (n) {
      case 0u: V[x] = b; break;
      case 1u: V[x] |= b; break;
      case 2u: V[x] &= b; break;
      case 3u: V[x] ^= b; break;
      case 4u: V[x] = (a + b) & 255u; V[15] = (a + b) >> 8; break;
      case 5u: V[x] = (a - b) & 255u; V[15] = uint(a >= b); break;
      case 6u: V[x] = a >> 1; V[15] = a & 1u; break;
      case 7u: V[x] = (b - a) & 255u; V[15] = uint(b >= a); break;
      case 14u: V[x] = a << 1 & 255u; V[15] = a >> 7; break;
      }
      break;
    }
    case 10u: I = nn; break;
    case 13u:
      V[15] = 0u;
      for (uint r = 0u; r < n; ++r) {
        uint bits = read(I + r) << 24 >> (V[x] & 31u), row = (V[y] + r) & 31u;
        if ((screen[row] & bits) != 0u) V[15] = 1u;
        screen[row] ^= bits;
      }
      break;
    case 15u:
      switch (nn) {
      case 0x1eu: I = (I + V[x]) & 255u; break;
      case 0x33u: write(I, V[x] / 100u); write(I + 1u, V[x] / 10u % 10u); write(I + 2u, V[x] % 10u); break;
      case 0x55u: for (uint i = 0u; i <= x; ++i) write(I + i, V[i]); break;
      case 0x65u: for (uint i = 0u; i <= x; ++i) V[i] = read(I + i); break;
      }
    }
  }
  screens[id].rows = screen;
  for (int i = 0; i < 4; ++i) screens[id].registers[i] = V[i * 4] | V[i * 4 + 1] << 8 | V[i * 4 + 2] << 16 | V[i * 4 + 3] << 24;
}
