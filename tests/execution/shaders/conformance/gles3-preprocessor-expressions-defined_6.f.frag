#version 300 es
// result o_out0 f32 1.0
// near 0.05
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;
#define X 0
#define Y 1
#undef Y
void main()
{
    #if defined(X) && (defined(Y) || (X == 0))
        out0 = 1.0;
    #else
        out0 = 0.0;
    #endif
    o_out0 = out0;
}
