#version 310 es
// Neighbours of 32 particles by a hash grid with open addressing; lists in shared memory, densities out.
// buffer Positions f32 -0.09 -0.3 -0.87 0.88 -1.18 0.01 0.96 -1.01 0.13 0.28 -1.1 -0.29 0.49 -0.12 0.54 -0.82 -0.63 -0.93 0.02 1.02 0.22 0.66 -0.28 0.59 -0.96 -0.5 0.42 0.54 -0.19 -0.99 -0.56 -0.7 -0.53 0.74 -0.72 0.93 0.91 -1.07 -0.29 -0.02 -1.14 -0.18 0.98 -0.93 0.23 -0.91 0.19 0.95 -0.71 -1.18 -1 0.1 -1.16 -1 -0.01 1.01 -0.19 -0.24 0.33 -0.98 0.19 -0.79 0.26 1.1
// buffer Density f32 32 * 0
// buffer Stats i32 4 * 0
// result Density f32 5.0490613 4.205913 7.2971983 9.434939 0.6117158 7.810893 0 3.6698256 4.29823 10.592876 4.5639305 1.4642054 2.6466641 2.7568085 0.24685821 2.3629427 3.7894342 5.5448494 8.508977 3.035522 9.062602 8.454484 9.521038 11.2273445 1.9371239 4.3631477 0.0011222346 9.606722 6.5988264 8.536927 7.320691 7.3195925
// result Stats i32 100 19 3 0
// near 0.002
precision highp float;
precision highp int;
layout(local_size_x = 32) in;
layout(std430, binding = 0) readonly restrict buffer Positions { vec2 positions[32]; };
layout(std430, binding = 1) writeonly restrict buffer Density { float density[32]; };
layout(std430, binding = 2) coherent buffer Stats { uint neighbours, cells, fullest; int checksum; } stats;
const uint TABLE = 64u, EMPTY = 0xffffffffu;
const float H = 0.5;
shared uint keys[TABLE];
shared int heads[TABLE];
shared int next[32];

uint keyOf(ivec2 c) { return uint(c.x + 512) | uint(c.y + 512) << 16; }
uint hash(uint k) { k ^= k >> 16; k *= 0x7feb352du; k ^= k >> 15; k *= 0x846ca68bu; return (k ^ k >> 16) & (TABLE - 1u); }

uint insertKey(uint key) {
    uint slot = hash(key);
    for (;;) {
        uint old = atomicCompSwap(keys[slot], EMPTY, key);
        if (old == EMPTY) atomicAdd(stats.cells, 1u);
        if (old == EMPTY || old == key) return slot;
        slot = (slot + 1u) % TABLE;
    }
}
int findHead(uint key) {
    uint slot = hash(key);
    do {
        if (keys[slot] == key) return heads[slot];
        if (keys[slot] == EMPTY) break;
        slot = (slot + 1u) & (TABLE - 1u);
    } while (true);
    return -1;
}

void main() {
    int id = int(gl_LocalInvocationIndex);
    for (uint i = uint(id); i < TABLE; i += 32u) { keys[i] = EMPTY; heads[i] = -1; }
    barrier();
    vec2 p = positions[id];
    ivec2 cell = ivec2(floor(p / H));
    next[id] = atomicExchange(heads[insertKey(keyOf(cell))], id);
    barrier();
    uint count = 0u;
    float sum = 0.0;
    for (int y = -1; y <= 1; ++y)
        for (int x = -1; x <= 1; ++x) {
            uint inCell = 0u;
            for (int i = findHead(keyOf(cell + ivec2(x, y))); i >= 0; i = next[i], ++inCell) {
                if (i == id) continue;
                vec2 d = positions[i] - p;
                float q = H * H - dot(d, d);
                if (q <= 0.0) continue;
                sum += q * q * q;
                ++count;
                atomicAdd(stats.checksum, (id - i) * (id + i));
            }
            atomicMax(stats.fullest, inCell);
        }
    density[id] = sum * 4.0 / (3.14159265 * pow(H, 8.0));
    atomicAdd(stats.neighbours, count);
}
