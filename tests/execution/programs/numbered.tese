#version 320 es
layout(triangles) in;
flat out int id;
void main(){ id = gl_PrimitiveID; gl_Position = vec4(float(gl_PrimitiveID)); }
