#version 320 es
// Builds a tree of boxes over points without a loop over levels, and asks it for the points in some balls.
// buffer Tree i32 504 * 0
// buffer Found u32 12 * 0
// groups 1 1 1
// buffer Points f32 0.671875 0.96875 0.25 0.03125 0.453125 0.59375 0.3125 0.03125 0.359375 0.3125 0.375 0.03125 0.59375 0.296875 0.375 0.03125 0.765625 0.03125 0.5625 0.03125 0.734375 0.3125 0.21875 0.03125 0.796875 0.234375 0.1875 0.03125 0.4375 0.703125 0.109375 0.03125 0.328125 0.328125 0.828125 0.03125 0.4375 0.859375 0.171875 0.03125 0.34375 0.65625 0.890625 0.03125 0.453125 0.21875 0.125 0.03125 0.53125 0.1875 0.8125 0.03125 0.84375 0.1875 0.28125 0.03125 0.8125 0.640625 0.8125 0.03125 0.34375 0.125 0.296875 0.03125 0.796875 0.265625 0.34375 0.03125 0.421875 0.421875 0.40625 0.03125 0.921875 0.15625 0.0 0.03125 0.9375 0.875 0.984375 0.03125 0.4375 0.953125 0.921875 0.03125 0.21875 0.75 0.84375 0.03125 0.65625 0.515625 0.28125 0.03125 0.34375 0.234375 0.0625 0.03125 0.59375 0.28125 0.8125 0.03125 0.046875 0.90625 0.6875 0.03125 0.921875 0.890625 0.90625 0.03125 0.578125 0.015625 0.75 0.03125 0.171875 0.296875 0.65625 0.03125 0.53125 0.40625 0.9375 0.03125 0.609375 0.34375 0.25 0.03125 0.859375 0.484375 0.78125 0.03125 0.50097656 0.50097656 0.50097656 0.25097656 0.10253906 0.90722656 0.30566406 0.30566406 0.70410156 0.20410156 0.80566406 0.20410156 0.0009765625 0.0009765625 0.0009765625 0.50097656
// result Found i32 1015021568 -1132462080 -1124073472 0 1064828928 1065353216 1065484288 131074 0 16781312 8421376 0
precision highp float;
precision highp int;
#define N 32
layout(local_size_x = N) in;
layout(std430, binding = 0) readonly buffer Points { vec4 points[N]; vec4 balls[4]; };
struct Node { vec3 low; int left; vec3 high; int right; };
layout(std430, binding = 1) coherent buffer Tree { Node nodes[N * 2 - 1]; }; // N - 1 inner ones, then the leaves
layout(std430, binding = 2) buffer Found { vec3 low, high; uint found[4]; };

shared uint codes[N];
shared uint items[N];
shared int parents[N * 2 - 1];
shared uint visits[N - 1];

uint spread(uint v) {
  v = (v * 0x00010001u) & 0xFF0000FFu;
  v = (v * 0x00000101u) & 0x0F00F00Fu;
  v = (v * 0x00000011u) & 0xC30C30C3u;
  v = (v * 0x00000005u) & 0x49249249u;
  return v;
}

uint morton(vec3 p) {
  uvec3 v = uvec3(clamp(p * 1024.0, 0.0, 1023.0));
  return spread(v.x) << 2 | spread(v.y) << 1 | spread(v.z);
}

int prefix(int i, int j) {
  if (j < 0 || j >= N) return -1;
  uint a = codes[i], b = codes[j];
  return a == b ? 32 + 31 - findMSB(uint(i ^ j)) : 31 - findMSB(a ^ b);
}

void sortCodes(uint id) {
  for (uint k = 2u; k <= uint(N); k <<= 1)
    for (uint j = k >> 1; j > 0u; j >>= 1) {
      uint other = id ^ j;
      uvec2 a = uvec2(codes[id], items[id]), b = uvec2(codes[other], items[other]);
      bool up = (id & k) == 0u, isLower = id < other;
      bool less = a.x < b.x || (a.x == b.x && a.y < b.y);
      barrier();
      if (less != (up == isLower)) { codes[id] = b.x; items[id] = b.y; }
      barrier();
    }
}

void split(int i) {
  int d = prefix(i, i + 1) - prefix(i, i - 1) > 0 ? 1 : -1;
  int least = prefix(i, i - d), most = 2;
  while (prefix(i, i + most * d) > least) most *= 2;
  int l = 0;
  for (int t = most / 2; t >= 1; t /= 2)
    if (prefix(i, i + (l + t) * d) > least) l += t;
  int j = i + l * d, shared_ = prefix(i, j), s = 0;
  for (int t = l; t > 1;) {
    t = (t + 1) / 2;
    if (prefix(i, i + (s + t) * d) > shared_) s += t;
  }
  int gamma = i + s * d + min(d, 0);
  int left = min(i, j) == gamma ? N - 1 + gamma : gamma, right = max(i, j) == gamma + 1 ? N + gamma : gamma + 1;
  nodes[i].left = left;
  nodes[i].right = right;
  parents[left] = parents[right] = i;
}

void main() {
  uint id = gl_LocalInvocationIndex;
  codes[id] = morton(points[id].xyz);
  items[id] = id;
  if (id == 0u) parents[0] = -1;
  barrier();
  sortCodes(id);
  if (id < uint(N - 1)) { visits[id] = 0u; split(int(id)); }
  vec4 p = points[items[id]];
  int leaf = N - 1 + int(id);
  nodes[leaf] = Node(p.xyz - p.w, -1, p.xyz + p.w, int(items[id]));
  memoryBarrierBuffer();
  barrier();
  // Who comes second knows both boxes.
  for (int at = parents[leaf]; at >= 0; at = parents[at]) {
    memoryBarrierBuffer();
    if (atomicAdd(visits[at], 1u) == 0u) break;
    Node a = nodes[nodes[at].left], b = nodes[nodes[at].right];
    nodes[at].low = min(a.low, b.low);
    nodes[at].high = max(a.high, b.high);
    memoryBarrierBuffer();
  }
  memoryBarrierBuffer();
  barrier();
  if (id == 0u) { low = nodes[0].low; high = nodes[0].high; }
  if (id < 4u) {
    vec4 ball = balls[id];
    int stack[16], top = 0;
    stack[top++] = 0;
    uint mask = 0u;
    while (top > 0) {
      Node node = nodes[stack[--top]];
      vec3 d = clamp(ball.xyz, node.low, node.high) - ball.xyz;
      if (dot(d, d) > ball.w * ball.w) continue;
      if (node.left < 0) {
        if (distance(points[node.right].xyz, ball.xyz) <= ball.w) mask |= 1u << node.right;
      } else {
        stack[top++] = node.left;
        stack[top++] = node.right;
      }
    }
    found[id] = mask;
  }
}
