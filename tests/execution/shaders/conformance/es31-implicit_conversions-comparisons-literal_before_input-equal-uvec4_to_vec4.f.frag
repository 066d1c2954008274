#version 310 es
// input in0 i32 2 3 5 8 | 4 6 2 9 | 1 13 7 4
// result o_out0 i32 0 | 0 | 0
#extension GL_EXT_shader_implicit_conversions : require
precision highp float;
flat in highp uvec4 in0; bool out0; layout(location = 0) out highp int o_out0;

void main()
{
    
    out0 = vec4(1.0, 2.0, 3.0, 4.0) == in0;
    o_out0 = int(out0);
}
