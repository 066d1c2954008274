#version 300 es
// input in0 f32 -1.25 1.25 -9.5 | -25.65 -7.25 14.21 | 0.0 1.0 -1.0 | 2.25 2.25 22.5 | 3.4 9.5 19.5 | 16.0 32.0 -64.0
in highp vec3 in0;
struct S { mediump vec3 a; };
out S var;
void main()
{
    var.a = in0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
