#version 300 es
// input in0 i32 0 | 1 | -2 | 4
// result o_out0 i32 0 | -1 | 2 | -4
precision mediump float;
precision mediump int;
flat in highp int in0; highp int out0; layout(location = 0) out highp int o_out0;

int func (in highp int a)
{
    a = -a;
    return 2 * a;
}

void main()
{
    
    int f = in0;
    int g = func(f);
    out0 = f + g;
    o_out0 = out0;
}
