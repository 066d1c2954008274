#version 310 es
// result o_out0_0 f32 0.75 4.25 -4.5
// result o_out0_1 f32 -14.2 -21.65 -5.25
// result o_out0_2 f32 20.21 -69.7 7.9
// near 0.05
precision highp float;
uniform highp mat3 val0; uniform highp mat3 val1; highp mat3 out0; layout(location = 0) out highp vec3 o_out0_0; layout(location = 1) out highp vec3 o_out0_1; layout(location = 2) out highp vec3 o_out0_2;
in mat3 te_out;
void main()
{
    out0 = te_out;
    o_out0_0 = out0[0]; o_out0_1 = out0[1]; o_out0_2 = out0[2];
}
