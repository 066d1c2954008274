#version 300 es
// result o_out0 f32 -1.25 1.25 -9.5 | -25.65 -7.25 14.21 | 0.0 1.0 -1.0 | 2.25 2.25 22.5 | 3.4 9.5 19.5 | 16.0 32.0 -64.0
// near 0.05
precision mediump float;
highp vec3 out0; layout(location = 0) out highp vec3 o_out0;
struct S { mediump vec3 a; };
in S var;
void main()
{
    out0 = var.a;
    o_out0 = out0;
}
