#version 320 es
// input size f32 1 | 1.5
precision highp float;
const vec3 Points[3] = vec3[](vec3(0.0), vec3(2.0, 0.0, 0.5), vec3(0.5, 2.0, 0.0));
const vec3 Normals[3] = vec3[](vec3(-0.3, -0.2, 1.0), vec3(0.5, -0.1, 1.0), vec3(0.0, 0.6, 1.0));
in float size; out V { vec3 position, normal; } o;
void main() { o.position = Points[gl_VertexID % 3] * size; o.normal = normalize(Normals[gl_VertexID % 3]); }
