#version 320 es
// Small path tracer: a tree with a stack, spheres and triangles, four materials, random numbers by hashing.
// groups 2 2 1
// uniform u_frame i32 3
// uniform u_eye f32 0 1 4
// buffer Nodes i32 0xc0a00000 0xbf8ccccd 0xc0a00000 0x1 0x40a00000 0x40466666 0x40c00000 0x0 0xbfe66666 0xbf800000 0xbf800000 0x3 0x400ccccd 0x3f800000 0x3fcccccd 0x0 0xc0a00000 0xbf8ccccd 0xc0a00000 0x3 0x40a00000 0x40466666 0x40c00000 0x3 0xbf800000 0xbf800000 0xbf800000 0x0 0x3f800000 0x3f800000 0x3f800000 0x1 0xbfe66666 0xbecccccd 0xbe4ccccd 0x1 0x400ccccd 0x3f733333 0x3fcccccd 0x2
// buffer Prims i32 0x0 0x0 0x0 0x3f800000 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x3fc00000 0x3e99999a 0x3f000000 0x3f19999a 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x1 0x0 0x0 0xbf99999a 0x3ecccccd 0x3f800000 0x3f000000 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x2 0x0 0x0 0xc0a00000 0xbf800000 0xc0a00000 0x0 0x40a00000 0xbf800000 0xc0a00000 0x0 0x0 0xbf800000 0x40c00000 0x0 0x1 0x0 0x0 0x0 0xbf800000 0x40400000 0xbf800000 0x0 0x3f800000 0x40400000 0xbf800000 0x0 0x0 0x40400000 0x3f800000 0x0 0x1 0x3 0x0 0x0 0x0 0x400ccccd 0xbf800000 0x3f333333 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x0 0x3 0x0 0x0
// buffer Image f32 64 * 0
// result Image f32 0.4724717 0.22630614 0.3 1 0 0 0 1 0.48058653 0.22813196 0.3 1 0.51380235 0.23560554 0.3 1 0.46678695 0.22502707 0.3 1 0.6087495 0.25696865 0.3 1 0.38774413 0.068715915 0.09 1 0.56605035 0.6996302 0.9 1 0.71313953 0.8278837 1 1 0.70944464 0.8256668 1 1 0.70944464 0.8256668 1 1 0.71313953 0.8278837 1 1 0.6479379 0.78876275 1 1 0.63941854 0.7836511 1 1 0.63941854 0.7836511 1 1 0.6479379 0.78876275 1 1
// near 0.02
precision highp float;
precision highp int;
layout(local_size_x = 2, local_size_y = 2) in;

struct Node { vec3 lo; int left; vec3 hi; int count; };          // count > 0: a leaf from `left` on
struct Prim { vec4 a, b, c; ivec4 info; };                       // info.x: 0 sphere, 1 triangle; info.y: material
struct Ray { vec3 o, d; };
struct Hit { float t; int prim; vec3 n; };
layout(std430, binding = 0) readonly buffer Nodes { Node nodes[]; };
layout(std430, binding = 1) readonly buffer Prims { Prim prims[]; };
layout(std430, binding = 2) buffer Image { vec4 image[]; };
uniform int u_frame;
uniform vec3 u_eye;

uint seed;
float rnd() {
    seed = seed * 747796405u + 2891336453u;
    uint w = ((seed >> ((seed >> 28u) + 4u)) ^ seed) * 277803737u;
    return float((w >> 22u) ^ w) / 4294967296.0;
}

bool slab(Ray r, vec3 inv, vec3 lo, vec3 hi, float best) {
    vec3 t0 = (lo - r.o) * inv, t1 = (hi - r.o) * inv;
    vec3 a = min(t0, t1), b = max(t0, t1);
    float near = max(max(a.x, a.y), max(a.z, 0.0)), far = min(min(b.x, b.y), min(b.z, best));
    return near <= far;
}

bool intersectPrim(Ray r, int i, inout Hit h) {
    Prim p = prims[i];
    switch (p.info.x) {
    case 0: {
        vec3 oc = r.o - p.a.xyz;
        float b = dot(oc, r.d), c = dot(oc, oc) - p.a.w * p.a.w, d = b * b - c;
        if (d < 0.0) return false;
        d = sqrt(d);
        float t = -b - d;
        if (t < 1e-3) t = -b + d;
        if (t < 1e-3 || t >= h.t) return false;
        h = Hit(t, i, (oc + r.d * t) / p.a.w);
        return true;
    }
    case 1: {
        vec3 e1 = p.b.xyz - p.a.xyz, e2 = p.c.xyz - p.a.xyz, q = cross(r.d, e2);
        float det = dot(e1, q);
        if (abs(det) < 1e-7) return false;
        float f = 1.0 / det;
        vec3 s = r.o - p.a.xyz;
        float u = f * dot(s, q);
        if (u < 0.0 || u > 1.0) return false;
        vec3 k = cross(s, e1);
        float v = f * dot(r.d, k), t = f * dot(e2, k);
        if (v < 0.0 || u + v > 1.0 || t < 1e-3 || t >= h.t) return false;
        h.t = t; h.prim = i; h.n = normalize(cross(e1, e2));
        return true;
    }
    default: return false;
    }
}

Hit traverse(Ray r) {
    Hit h = Hit(1e20, -1, vec3(0));
    vec3 inv = 1.0 / r.d;
    int stack[12], top = 0;
    stack[top++] = 0;
    while (top > 0) {
        Node n = nodes[stack[--top]];
        if (!slab(r, inv, n.lo, n.hi, h.t)) continue;
        if (n.count > 0) {
            for (int i = 0; i < n.count; ++i) intersectPrim(r, n.left + i, h);
        } else {
            stack[top++] = n.left + 1;
            stack[top++] = n.left;
        }
    }
    return h;
}

vec3 cosineDir(vec3 n) {
    float a = 6.2831853 * rnd(), z = 2.0 * rnd() - 1.0, r = sqrt(1.0 - z * z);
    return normalize(n * 1.001 + vec3(r * cos(a), r * sin(a), z));
}

vec3 radiance(Ray r) {
    vec3 light = vec3(0), through = vec3(1);
    for (int bounce = 0; bounce < 4; ++bounce) {
        Hit h = traverse(r);
        if (h.prim < 0) return light + through * mix(vec3(1), vec3(0.5, 0.7, 1), 0.5 * r.d.y + 0.5);
        bool inside = dot(h.n, r.d) > 0.0;
        vec3 n = inside ? -h.n : h.n;
        r.o += r.d * h.t;
        switch (prims[h.prim].info.y) {
        case 0: through *= vec3(0.8, 0.3, 0.3); r.d = cosineDir(n); break;
        case 1: through *= 0.9; r.d = reflect(r.d, n); break;
        case 2: {
            float eta = inside ? 1.5 : 1.0 / 1.5;
            vec3 t = refract(r.d, n, eta);
            r.d = t == vec3(0) ? reflect(r.d, n) : t;
            break;
        }
        case 3: light += through * vec3(4, 3, 2);   // falls through: lamps absorb
        default: return light;
        }
    }
    return light;
}

void main() {
    ivec2 p = ivec2(gl_GlobalInvocationID.xy), size = ivec2(gl_NumWorkGroups.xy * gl_WorkGroupSize.xy);
    seed = uint(p.x + p.y * 57 + u_frame * 1000);
    vec2 uv = (vec2(p) + 0.5) / vec2(size) * 2.0 - 1.0;
    vec3 c = radiance(Ray(u_eye, normalize(vec3(uv, -1.5))));
    int at = p.y * size.x + p.x;
    image[at] = mix(image[at], vec4(c, 1), 1.0 / float(u_frame - 2));
}
