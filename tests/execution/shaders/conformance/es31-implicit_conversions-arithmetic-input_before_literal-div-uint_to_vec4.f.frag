#version 310 es
// input in0 i32 1 | 3 | 4 | 7 | 11
// result o_out0 f32 1.0 0.5 0.333333333333 0.25 | 3.0 1.5 1.0 0.75 | 4.0 2.0 1.33333333333 1.0 | 7.0 3.5 2.33333333333 1.75 | 11.0 5.5 3.66666666667 2.75
// near 0.05
#extension GL_EXT_shader_implicit_conversions : require
precision highp float;
flat in highp uint in0; highp vec4 out0; layout(location = 0) out highp vec4 o_out0;

void main()
{
    
    out0 = in0 / vec4(1.0, 2.0, 3.0, 4.0);
    o_out0 = out0;
}
