#version 300 es
// input in0 i32 1 | 2 | 3
// result o_out0 i32 1 | 2 | 3
precision mediump float;
flat in highp int in0; highp int out0; layout(location = 0) out highp int o_out0;
void main()
{
    
    int a = in0;
    {
        int a = a+5, b = a-5;
        out0 = b;
        a = 42;
    }
    out0 = out0 + a - in0;
    o_out0 = out0;
}
