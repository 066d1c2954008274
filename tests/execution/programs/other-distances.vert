#version 320 es
#extension GL_EXT_clip_cull_distance : require
// The geometry shader reads all eight distances, and writes one of the other kind.
// run --all
void main() { gl_Position = vec4(1); gl_ClipDistance[0] = 3.0; gl_ClipDistance[7] = 7.0; }
