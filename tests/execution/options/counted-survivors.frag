#version 310 es
// Who was dropped before it counts isn't counted, whether a line, a branch or a loop has dropped it.
// run --all --option Convert32BitAtomicAddByOneToAggregatedAtomicInc=1
// input a f32 0.5 | 0.6 | 0.5 | 0.25
// input b f32 1 | 3 | 1 | 1
// buffer Counters u32 5 9 1
// result Counters u32 8 11 3
precision highp float;
layout(location = 0) in float a;
layout(location = 1) in float b;
layout(std430, binding = 0) buffer Counters { uint first, second, third; };
layout(location = 0) out vec4 c;
void main() {
  if (a < 0.3) discard;
  atomicAdd(first, 1u);
  if (b > 2.0) discard;
  atomicAdd(second, 1u);
  for (float x = 0.0; x < b; ++x)
    if (a + x > 3.0) discard;
  atomicAdd(third, 1u);
  c = vec4(1.0);
}
