#version 310 es
// result o_out0 f32 -1.25 | -25.65 | 1.0 | 2.25 | 3.4 | 16.0
// near 0.05
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;
in mediump float te_out;
void main()
{
    out0 = te_out;
    o_out0 = out0;
}
