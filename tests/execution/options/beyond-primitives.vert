#version 320 es
// An index behind the vertices of a primitive leads to no other primitive.
// run --all --option EnableRobustBufferAccess=1
// run --all --separate --option EnableRobustBufferAccess=1
// input p f32 1 1 1 1 | 2 2 2 2 | 3 3 3 3
// uniform m i32 100000
// result done i32 1 | 1 | 1
in vec4 p;
uniform int m;
out vec4 c[3];
out B { vec2 w[2]; } b;
void main() {
  gl_Position = p;
  c[m] = p;
  b.w[m] = p.xy;
}
