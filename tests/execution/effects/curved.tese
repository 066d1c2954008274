#version 320 es
precision highp float;
layout(triangles, equal_spacing) in;
struct Patch { vec3 b210, b120, b021, b012, b102, b201, b111, n110, n011, n101; };
in C { vec3 position, normal; } c[];
patch in Patch p;
out vec3 place, normal;
void main() {
  float w = gl_TessCoord.x, u = gl_TessCoord.y, v = gl_TessCoord.z;
  place = c[0].position * w * w * w + c[1].position * u * u * u + c[2].position * v * v * v +
    3.0 * (p.b210 * w * w * u + p.b120 * w * u * u + p.b201 * w * w * v + p.b021 * u * u * v + p.b102 * w * v * v + p.b012 * u * v * v) + 6.0 * p.b111 * w * u * v;
  normal = normalize(c[0].normal * w * w + c[1].normal * u * u + c[2].normal * v * v + p.n110 * w * u + p.n011 * u * v + p.n101 * w * v);
  gl_Position = vec4(place, 1.0);
}
