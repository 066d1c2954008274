#version 320 es
// Transparent layers: fragments go to a list for each pixel, then each pixel sorts and blends its own.
// run
// run --option EnableLMSpilling=1 --option StageAvailableGprLimits=8
// groups 1 1 1
// image u_heads 4x4 64 * 0
// image u_target 4x4 64 * 0
// buffer Pool i32 256 * 0
// buffer Stats i32 4 * 0
// uniform u_fragments i32 40
// result u_target f32 0.40346786 0.31798878 0.6761579 0.6392441 0.24174424 0.27033803 0.20419726 0.5372473 0.13591696 0.1946436 0.2950773 0.13176471 0.1 0.2 0.3 0 0.25750643 0.3122767 0.33806032 0.47239685 0.27271628 0.32287198 0.26947522 0.1970588 0.23061082 0.26059878 0.4012926 0.2473126 0.117369235 0.2576613 0.21345988 0.45138407 0.18474618 0.37160367 0.34265977 0.5951544 0.14904845 0.34775087 0.42050174 0.30882353 0.35274708 0.33611074 0.5752918 0.5779051 0.52303845 0.40249732 0.41688842 0.80320674 0.110257596 0.22765091 0.3361246 0.22745097 0.31909314 0.43868583 0.297042 0.53885853 0.3096471 0.38313773 0.3729134 0.5210816 0.1 0.2 0.3 0
// result Stats i32 40 5 0 89513
// near 0.002
precision highp float; precision highp int; precision highp uimage2D; precision highp image2D;
layout(local_size_x = 4, local_size_y = 4) in;
struct Fragment { uint color; float depth; uint next; uint coverage; };
layout(r32ui, binding = 0) coherent uniform uimage2D u_heads;
layout(rgba32f, binding = 1) writeonly uniform image2D u_target;
layout(std430, binding = 2) coherent buffer Pool { Fragment pool[64]; };
layout(std430, binding = 3) buffer Stats { uint used; uint deepest; uint dropped; uint mask; };
uniform int u_fragments;
const int MAX_LAYERS = 5;

uint random(inout uint s) { s ^= s << 13; s ^= s >> 17; s ^= s << 5; return s; }

void emit(ivec2 p, uint color, float depth, uint coverage) {
    uint slot = atomicAdd(used, 1u) + 1u;
    if (slot >= uint(pool.length())) { atomicAdd(dropped, 1u); return; }
    pool[slot].color = color;
    pool[slot].depth = depth;
    pool[slot].coverage = coverage;
    pool[slot].next = imageAtomicExchange(u_heads, p, slot);
}

void main() {
    int id = int(gl_LocalInvocationIndex);
    for (int i = id; i < u_fragments; i += 16) {
        uint s = uint(i) * 747796405u + 12345u;
        for (int k = 0; k < 4; ++k) random(s);
        ivec2 p = ivec2(random(s) % 4u, random(s) % 4u);
        uint color = random(s);
        float depth = float(random(s) & 0xffffu) / 65536.0 + float(i) * 1e-6;
        emit(p, color, depth, random(s) & 15u);
    }
    memoryBarrier(); barrier();
    ivec2 pixel = ivec2(gl_LocalInvocationID);
    Fragment layers[MAX_LAYERS];
    int n = 0;
    uint total = 0u, cover = 0u;
    for (uint at = imageLoad(u_heads, pixel).x; at != 0u; at = pool[at].next, ++total) {
        Fragment f = pool[at];
        cover ^= f.coverage << (uint(id) & 15u);
        int place = n;
        while (place > 0 && layers[place - 1].depth > f.depth) --place;      // nearest first
        if (place >= MAX_LAYERS) continue;
        for (int i = min(n, MAX_LAYERS - 1); i > place; --i) layers[i] = layers[i - 1];
        layers[place] = f;
        n = min(n + 1, MAX_LAYERS);
    }
    vec3 sum = vec3(0);
    float through = 1.0;
    for (int i = 0; i < n; ++i) {
        vec4 c = unpackUnorm4x8(layers[i].color);
        float a = c.a * float(bitCount(layers[i].coverage)) * 0.25;
        sum += through * a * c.rgb;
        through *= 1.0 - a;
        if (through < 0.02) break;
    }
    imageStore(u_target, pixel, vec4(sum + through * vec3(0.1, 0.2, 0.3), 1.0 - through));
    atomicMax(deepest, total);
    atomicXor(mask, cover);
}
