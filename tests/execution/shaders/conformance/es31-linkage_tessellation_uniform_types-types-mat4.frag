#version 310 es
// result o_out0_0 f32 0.75 4.25 -4.5 -14.2
// result o_out0_1 f32 -21.65 -5.25 20.21 -69.7
// result o_out0_2 f32 -2.0 7.0 8.0 -1.0
// result o_out0_3 f32 9.25 6.25 32.5 226.0
// near 0.05
precision highp float;
uniform highp mat4 val0; uniform highp mat4 val1; highp mat4 out0; layout(location = 0) out highp vec4 o_out0_0; layout(location = 1) out highp vec4 o_out0_1; layout(location = 2) out highp vec4 o_out0_2; layout(location = 3) out highp vec4 o_out0_3;
in mat4 te_out;
void main()
{
    out0 = te_out;
    o_out0_0 = out0[0]; o_out0_1 = out0[1]; o_out0_2 = out0[2]; o_out0_3 = out0[3];
}
