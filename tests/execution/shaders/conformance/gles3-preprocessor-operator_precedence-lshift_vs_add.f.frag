#version 300 es
// result o_out0 f32 1.0
// near 0.05
#if ( 8 << 3 + 2 ) == 256
#define VAL 1.0
#else
#define VAL 0.0
#endif

precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;
void main()
{
    out0 = VAL;
    o_out0 = out0;
}
