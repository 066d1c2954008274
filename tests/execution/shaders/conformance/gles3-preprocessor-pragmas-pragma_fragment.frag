#version 300 es
// result o_out0 f32 1.0
// near 0.05
#pragma
#pragma debug(off)
#pragma optimize(off)

precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;
void main()
{
    out0 = 1.0;
    o_out0 = out0;
}
