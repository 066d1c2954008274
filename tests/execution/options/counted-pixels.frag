#version 310 es
// Pixels that only help their neighbours don't count.
// run --chip q100v1 --option Convert32BitAtomicAddByOneToAggregatedAtomicInc=1
// input gl_SampleMaskIn u32 1 | 0 | 1 | 1
// input a f32 0.5 | 0.5 | 0.5 | 0.25
// buffer Counters u32 5 9
// result Counters u32 8 7
// result c f32 5 9 0.5 1 | 0 0 0.5 1 | 6 8 0.5 1 | 7 0 0.25 1
precision highp float;
layout(location = 0) in float a;
layout(std430, binding = 0) buffer Counters { uint up, down; };
layout(location = 0) out vec4 c;
void main() {
  uint first = atomicAdd(up, 1u), second = 0u;
  if (a > 0.3)
    second = atomicAdd(down, -1u);
  c = vec4(first, second, a, 1.0);
}
