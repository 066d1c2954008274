#version 310 es
// result o_out0 f32 1.0
// near 0.05
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;
in mediump float geo_out;
void main()
{
    out0 = geo_out;
    o_out0 = out0;
}
