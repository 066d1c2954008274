#version 310 es
// The lock is taken once, in a function that is called at once. The second pixel, beside the triangle, never gets it and must give up.
// run --all
// input gl_SampleMaskIn i32 1 | 0
// buffer Lock i32 0
// result Lock i32 1
// texture t 1x1 1 2 3 4
// result o f32 1 2 3 4 | 1 2 3 4
precision highp float;
uniform sampler2D t;
layout(std430, binding = 0) buffer Lock { uint lock; };
out vec4 o;
void take() { while (atomicExchange(lock, 1u) != 0u) ; }
void main() {
  take();
  o = texture(t, vec2(0));
}
