#version 310 es
// result o_out0 f32 0.75
// near 0.05
precision highp float;
uniform highp float val0; uniform highp float val1; highp float out0; layout(location = 0) out highp float o_out0;
in mediump float te_out;
void main()
{
    out0 = te_out;
    o_out0 = out0;
}
