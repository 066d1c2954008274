#version 320 es
// The only invocation of a patch writes all its values, also from functions, and reads them back.
// input k f32 1 | 2
in float k;
void main() { gl_Position = vec4(gl_VertexID % 3, k, 3, 4); }
