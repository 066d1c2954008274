#version 300 es
// input in0 i32 1 | 2 | 3
// result o_out0 i32 1 | 2 | 3
precision mediump float;
flat in highp int in0; highp int out0; layout(location = 0) out highp int o_out0;

int a = -1;

void main()
{
    
    {
        int a = in0;

        out0 = a;
    }
    o_out0 = out0;
}
