#version 300 es
// input in0 i32 1 | 2 | 3
// result o_out0 i32 1 | 2 | 3
precision mediump float;
flat in highp int in0; highp int out0; layout(location = 0) out highp int o_out0;

int a = 5;

void main()
{
    
    int i = 0;
    while (bool a = (i < 1))
    {
        i++;
    }
    out0 = in0 + a - 5;
    o_out0 = out0;
}
