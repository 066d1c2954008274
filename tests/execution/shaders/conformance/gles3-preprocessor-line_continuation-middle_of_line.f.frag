#version 300 es
// result o_out0 f32 1.0
// near 0.05
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;
#define A a \ b
#define B 1.0

void main ()
{
    out0 = B;
    o_out0 = out0;
}
