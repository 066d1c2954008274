#version 320 es
// result o_out0 f32 -1.25
// near 0.05
precision highp float;
uniform highp float val; highp float out0; layout(location = 0) out highp float o_out0;
in mediump float geo_var;
void main()
{
    out0 = geo_var;
    o_out0 = out0;
}
