#version 300 es
// input in0 i32 0 0 0 0 | 1 1 1 1 | 0 2 4 9 | 32 64 51 24 | 0 0 0 0
// result o_out0 f32 0.0 | 1.0 | 0.0 | 32.0 | 0.0
// near 0.05
precision mediump float;
precision mediump int;

flat in highp uvec4 in0; highp float out0; layout(location = 0) out highp float o_out0;

void main()
{
    
    out0 = float(in0);
    o_out0 = out0;
}
