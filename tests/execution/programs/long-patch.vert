#version 320 es
// A patch of 24 invocations never lies in two waves, so its barrier needs no wait.
// input p f32 1 | 2 | 3
in highp float p; out highp float v; void main() { v = p + float(gl_VertexID % 3); }
