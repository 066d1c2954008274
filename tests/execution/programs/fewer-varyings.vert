#version 320 es
// The programs are linked alone. Each stage hands on less than the next one reads, which gets the first place of its own
// vertices or patch, a position.
// run --all --separate --option EnableRobustBufferAccess=1
// input p f32 0 0 0 1 | 1 0 0 1 | 0 1 0 1
in vec4 p;
out gl_PerVertex { vec4 gl_Position; };
void main() { gl_Position = p; }
