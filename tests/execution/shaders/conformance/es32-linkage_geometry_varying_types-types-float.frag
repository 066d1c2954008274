#version 320 es
// result o_out0 f32 -1.25 | -25.65 | 1.0 | 2.25 | 3.4 | 16.0
// near 0.05
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;
in float geo_var;
void main()
{
    out0 = geo_var;
    o_out0 = out0;
}
