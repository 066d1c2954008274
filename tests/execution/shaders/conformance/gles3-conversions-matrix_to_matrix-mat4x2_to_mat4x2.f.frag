#version 300 es
// input in0 f32 1.0 0.0 0.0 1.0 0.0 0.0 0.0 0.0 | 6.5 32.0 12.5 0.0208333333333 -0.75 -8.425 9.975 -6.542
// result o_out0_0 f32 1.0 0.0 | 6.5 32.0
// result o_out0_1 f32 0.0 1.0 | 12.5 0.0208333333333
// result o_out0_2 f32 0.0 0.0 | -0.75 -8.425
// result o_out0_3 f32 0.0 0.0 | 9.975 -6.542
// near 0.05
precision mediump float;
precision mediump int;

in highp mat4x2 in0; highp mat4x2 out0; layout(location = 0) out highp vec2 o_out0_0; layout(location = 1) out highp vec2 o_out0_1; layout(location = 2) out highp vec2 o_out0_2; layout(location = 3) out highp vec2 o_out0_3;

void main()
{
    
    out0 = mat4x2(in0);
    o_out0_0 = out0[0]; o_out0_1 = out0[1]; o_out0_2 = out0[2]; o_out0_3 = out0[3];
}
