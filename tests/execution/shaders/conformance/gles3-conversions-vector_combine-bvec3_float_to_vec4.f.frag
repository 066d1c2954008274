#version 300 es
// input a_in0 i32 1 0 0 | 0 0 0 | 0 1 0 | 1 1 1 | 0 0 0 | 0 0 0 | 1 0 0 | 0 1 0
// input in1 f32 -0.5 | 3.5 | 2.0 | 0.0 | -8.25 | 1.0 | 36.8125 | -20.125
// result o_out0 f32 1.0 0.0 0.0 -0.5 | 0.0 0.0 0.0 3.5 | 0.0 1.0 0.0 2.0 | 1.0 1.0 1.0 0.0 | 0.0 0.0 0.0 -8.25 | 0.0 0.0 0.0 1.0 | 1.0 0.0 0.0 36.8125 | 0.0 1.0 0.0 -20.125
// near 0.05
precision mediump float;
precision mediump int;

flat in highp ivec3 a_in0; bvec3 in0; in highp float in1; highp vec4 out0; layout(location = 0) out highp vec4 o_out0;

void main()
{
    in0 = bvec3(a_in0);
    out0 = vec4(in0, in1);
    o_out0 = out0;
}
