#version 320 es
// With an invocation for each sample, those of samples that the triangle doesn't cover don't count.
// run --chip q100v1 --option Convert32BitAtomicAddByOneToAggregatedAtomicInc=1
// input gl_SampleMaskIn u32 3 | 1 | 2 | 1
// input gl_SampleID i32 0 | 1 | 1 | 0
// buffer Counters u32 5
// result Counters u32 8
// result c f32 5 0 | 0 1 | 6 1 | 7 0
precision highp float;
layout(std430, binding = 0) buffer Counters { uint up; };
layout(location = 0) out vec2 c;
void main() {
  c = vec2(atomicAdd(up, 1u), gl_SampleID);
}
