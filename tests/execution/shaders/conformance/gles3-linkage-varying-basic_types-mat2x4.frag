#version 300 es
// result o_out0_0 f32 -1.25 1.25 -9.5 -12.2
// result o_out0_1 f32 -25.65 -7.25 14.21 -77.7
// near 0.05
precision mediump float;
highp mat2x4 out0; layout(location = 0) out highp vec4 o_out0_0; layout(location = 1) out highp vec4 o_out0_1;
in mat2x4 var;
void main()
{
    out0 = var;
    o_out0_0 = out0[0]; o_out0_1 = out0[1];
}
