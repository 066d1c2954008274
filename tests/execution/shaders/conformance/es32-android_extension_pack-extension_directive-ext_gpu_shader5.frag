#version 320 es
// result o_out0 f32 2.0
// near 0.05
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;
in mediump float v_var;
void main()
{
    precise float fmaResult = fma(v_var, v_var, v_var);
    out0 = fmaResult;
    o_out0 = out0;
}
