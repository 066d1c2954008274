#version 310 es
// result o_out0_0 f32 -1.25 1.25 -9.5 -12.2
// result o_out0_1 f32 -25.65 -7.25 14.21 -77.7
// result o_out0_2 f32 0.0 1.0 -1.0 2.0
// result o_out0_3 f32 2.25 2.25 22.5 225.0
// near 0.05
precision mediump float;
highp mat4 out0; layout(location = 0) out highp vec4 o_out0_0; layout(location = 1) out highp vec4 o_out0_1; layout(location = 2) out highp vec4 o_out0_2; layout(location = 3) out highp vec4 o_out0_3;
in mat4 geo_var;
void main()
{
    out0 = geo_var;
    o_out0_0 = out0[0]; o_out0_1 = out0[1]; o_out0_2 = out0[2]; o_out0_3 = out0[3];
}
