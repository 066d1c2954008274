#version 320 es
precision highp float;
layout(isolines, point_mode) in;
struct Both { vec3 a; mat3 m; vec2 b; };
out Both both;
void main() { gl_Position = (gl_in[0].gl_Position + gl_in[1].gl_Position) * gl_TessCoord.x; both.a = gl_in[1].gl_Position.xyz * 2.0; both.b = vec2(1.0); both.m = mat3(3.0, 4.0, 5.0, 6.0, 7.0, 8.0, 9.0, 9.0, 9.0);  }
