#version 300 es
// input in0 f32 0.0 | 1.0 | -2.0 | 2.5
// result o_out0 f32 0.0 | -1.0 | 2.0 | -2.5
// near 0.05
precision mediump float;
in highp float in0; highp float out0; layout(location = 0) out highp float o_out0;

float func (float a)
{
    return -a;
}

void main()
{
    out0 = func(in0);
    o_out0 = out0;
}
