#version 320 es
// The driver hears of a descriptor that one way reads, though LLVM reads it before the branch.
// run --all --option GLAPIType=1 --option EnableBindlessCBuffer=1
// input a f32 1
// uniform U f32 3 0 0 0
// result o f32 3
precision highp float;
layout(location = 0) in float a;
layout(set = 0, binding = 1) uniform U { float u; };
layout(location = 0) out float o;
void main() {
  o = 1.0;
  if (a > 0.5)
    o = u;
}
