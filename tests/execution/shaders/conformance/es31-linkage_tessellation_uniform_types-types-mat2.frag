#version 310 es
// result o_out0_0 f32 0.75 4.25
// result o_out0_1 f32 -4.5 -14.2
// near 0.05
precision highp float;
uniform highp mat2 val0; uniform highp mat2 val1; highp mat2 out0; layout(location = 0) out highp vec2 o_out0_0; layout(location = 1) out highp vec2 o_out0_1;
in mat2 te_out;
void main()
{
    out0 = te_out;
    o_out0_0 = out0[0]; o_out0_1 = out0[1];
}
