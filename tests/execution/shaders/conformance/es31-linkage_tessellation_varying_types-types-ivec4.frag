#version 310 es
// result o_out0 i32 -1 1 -2 2 | -25 25 -3 3 | 1 1 1 1 | 2 3 4 5 | 16 17 18 19
highp ivec4 out0; layout(location = 0) out highp ivec4 o_out0;
flat in ivec4 te_out;
void main()
{
    out0 = te_out;
    o_out0 = out0;
}
