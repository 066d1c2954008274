#version 320 es
// result o_out0_0 f32 -1.25 1.25
// result o_out0_1 f32 -9.5 -12.2
// near 0.05
precision highp float;
uniform highp mat2 val; highp mat2 out0; layout(location = 0) out highp vec2 o_out0_0; layout(location = 1) out highp vec2 o_out0_1;
in mat2 geo_var;
void main()
{
    out0 = geo_var;
    o_out0_0 = out0[0]; o_out0_1 = out0[1];
}
