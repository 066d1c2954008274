#version 310 es
// input in0 i32 1 2 | 2 1 | 3 7
// result o_out0 f32 3.0 6.0 | 4.0 4.0 | 5.0 16.0
// near 0.05
#extension GL_EXT_shader_implicit_conversions : require
precision highp float;
flat in highp ivec2 in0; highp vec2 out0; layout(location = 0) out highp vec2 o_out0;

void main()
{
    
    out0 = (in0 + vec2(2.0, 1.0)) * vec2(1.0, 2.0);
    o_out0 = out0;
}
