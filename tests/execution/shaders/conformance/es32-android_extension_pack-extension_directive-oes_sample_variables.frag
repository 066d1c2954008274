#version 320 es
// result o_out0 f32 1.0
// near 0.05
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;

void main()
{
    out0 = (gl_SampleID < 0) ? (0.0) : (1.0);
    o_out0 = out0;
}
