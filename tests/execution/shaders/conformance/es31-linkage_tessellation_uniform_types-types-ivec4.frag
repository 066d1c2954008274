#version 310 es
// result o_out0 i32 3 7 -6 4
precision highp int;
uniform highp ivec4 val0; uniform highp ivec4 val1; highp ivec4 out0; layout(location = 0) out highp ivec4 o_out0;
flat in ivec4 te_out;
void main()
{
    out0 = te_out;
    o_out0 = out0;
}
