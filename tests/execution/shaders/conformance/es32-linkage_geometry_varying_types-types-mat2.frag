#version 320 es
// result o_out0_0 f32 1.0 1.0 | -1.25 1.25 | -25.65 -7.25 | 0.0 1.0 | 2.25 2.25 | 3.4 9.5 | 16.0 32.0
// result o_out0_1 f32 1.0 1.0 | -9.5 -12.2 | 14.21 -77.7 | -1.0 2.0 | 22.5 225.0 | 19.5 29.5 | -64.0 -128.0
// near 0.05
precision mediump float;
highp mat2 out0; layout(location = 0) out highp vec2 o_out0_0; layout(location = 1) out highp vec2 o_out0_1;
in mat2 geo_var;
void main()
{
    out0 = geo_var;
    o_out0_0 = out0[0]; o_out0_1 = out0[1];
}
