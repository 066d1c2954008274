#version 320 es
// run
// gl_BoundingBox takes no place among the outputs of a patch.
// run --separate
// input p f32 1 2 3 | -9 2 3
// buffer Bones f32 1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1  1 0 0 0 0 1 0 0 0 0 1 0 10 20 30 1
precision highp float;
layout(std430, binding = 0) readonly buffer Bones { mat4 bones[]; };
in vec3 p; centroid out vec3 skinned; flat out highp uvec2 key;
void main() { int bone = gl_VertexID & 1; vec4 s = (bones[bone] + bones[1]) * vec4(p, 0.5); skinned = s.xyz * 0.5; key = uvec2(bone, bones.length()); gl_Position = s; }
