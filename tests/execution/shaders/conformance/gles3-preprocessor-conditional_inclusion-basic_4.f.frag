#version 300 es
// result o_out0 f32 1.0
// near 0.05
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;
void main()
{
#if 0
    out0 = -1.0;
#elif 0
    out0 = -2.0;
#else
    out0 = 1.0;
#endif
    o_out0 = out0;
}
