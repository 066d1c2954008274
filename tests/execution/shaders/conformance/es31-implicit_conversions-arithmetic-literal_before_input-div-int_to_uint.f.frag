#version 310 es
// input in0 i32 2 | 1 | 1 | 3 | 5
// result o_out0 i32 1 | 2 | 2 | 0 | 0
#extension GL_EXT_shader_implicit_conversions : require
precision highp float;
flat in highp int in0; highp uint out0; layout(location = 0) out highp uint o_out0;

void main()
{
    
    out0 = 2 / in0;
    o_out0 = out0;
}
