#version 310 es
// input in0 i32 2 | 1 | 1 | 3 | 5
// result o_out0 f32 4.0 | 3.0 | 3.0 | 5.0 | 7.0
// near 0.05
#extension GL_EXT_shader_implicit_conversions : require
precision highp float;
flat in highp int in0; highp float out0; layout(location = 0) out highp float o_out0;

void main()
{
    
    out0 = in0 + 2.0;
    o_out0 = out0;
}
