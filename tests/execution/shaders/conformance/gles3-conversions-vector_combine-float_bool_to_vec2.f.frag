#version 300 es
// input in0 f32 2.0 | 3.5 | 1.0 | -20.125 | -8.25 | 0.0 | -0.5 | 36.8125
// input a_in1 i32 0 | 1 | 1 | 0 | 0 | 1 | 0 | 1
// result o_out0 f32 2.0 0.0 | 3.5 1.0 | 1.0 1.0 | -20.125 0.0 | -8.25 0.0 | 0.0 1.0 | -0.5 0.0 | 36.8125 1.0
// near 0.05
precision mediump float;
precision mediump int;

in highp float in0; flat in highp int a_in1; bool in1; highp vec2 out0; layout(location = 0) out highp vec2 o_out0;

void main()
{
    in1 = bool(a_in1);
    out0 = vec2(in0, in1);
    o_out0 = out0;
}
