#version 300 es
// input a_in0 i32 1 1 | 0 1
// result o_out0 i32 0 | 1
precision mediump float;
flat in highp ivec2 a_in0; bvec2 in0; bool out0; layout(location = 0) out highp int o_out0;

bool func (bvec2 a)
{
    return !(a.x == a.y);
}

void main()
{
    in0 = bvec2(a_in0);
    out0 = func(in0);
    o_out0 = int(out0);
}
