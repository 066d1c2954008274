#version 300 es
// input in0 i32 1 | 2 | 3
// result o_out0 i32 1 | 2 | 3
precision mediump float;
flat in highp int in0; highp int out0; layout(location = 0) out highp int o_out0;

struct S { int val; };

void main()
{
    
    S S = S(in0);
    out0 = S.val;
    o_out0 = out0;
}
