#version 310 es
// result o_out0_0 f32 -1.25 1.25 -9.5 | 0.0 1.0 -1.0 | 3.4 9.5 19.5
// result o_out0_1 f32 -12.2 -25.65 -7.25 | 2.0 2.25 2.25 | 29.5 16.0 32.0
// result o_out0_2 f32 14.21 -77.7 9.9 | 22.5 225.0 -9.9 | -64.0 -128.0 256.0
// near 0.05
precision mediump float;
highp mat3 out0; layout(location = 0) out highp vec3 o_out0_0; layout(location = 1) out highp vec3 o_out0_1; layout(location = 2) out highp vec3 o_out0_2;
in mat3 geo_var;
void main()
{
    out0 = geo_var;
    o_out0_0 = out0[0]; o_out0_1 = out0[1]; o_out0_2 = out0[2];
}
