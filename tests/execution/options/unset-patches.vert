#version 320 es
// What the first stage of a patch doesn't write, doesn't come from another patch.
// run --all --option EnableRobustBufferAccess=1
// run --all --separate --option EnableRobustBufferAccess=1
// input p f32 1 1 1 1 | 2 2 2 2 | 3 3 3 3
// uniform m i32 3
// result o f32 0 0 0 0 | 0 0 0 0 | 0 0 0 0
in vec4 p;
void main() { gl_Position = p; }
