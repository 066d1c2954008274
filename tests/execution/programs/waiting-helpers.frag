#version 320 es
// input v f32 0.5 0.5 | 0.5 0.5
// input gl_SampleMaskIn i32 1 | 0
// buffer Lock i32 5
// result Lock i32 6
// texture t 1x1 1 2 3 4
// result o f32 1 2 3 4 | 1 2 3 4
precision highp float;
uniform sampler2D t;
layout(binding = 0) buffer Lock { uint lock; };
in vec2 v;
out vec4 o;
void main() {
  // The second pixel lies beside the triangle: it can't change the lock, and nobody will open it.
  while (atomicCompSwap(lock, 5u, 6u) != 5u) ;
  o = texture(t, v);
}
