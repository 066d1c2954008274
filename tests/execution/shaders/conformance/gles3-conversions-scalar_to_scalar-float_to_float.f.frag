#version 300 es
// input in0 f32 0.0 | 1.0 | 2.0 | 3.5 | -0.5 | -8.25 | -20.125 | 36.8125
// result o_out0 f32 0.0 | 1.0 | 2.0 | 3.5 | -0.5 | -8.25 | -20.125 | 36.8125
// near 0.05
precision mediump float;
precision mediump int;

in highp float in0; highp float out0; layout(location = 0) out highp float o_out0;

void main()
{
    
    out0 = float(in0);
    o_out0 = out0;
}
