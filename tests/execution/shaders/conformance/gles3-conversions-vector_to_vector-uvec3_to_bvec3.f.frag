#version 300 es
// input in0 i32 0 0 0 | 1 1 1 | 0 2 4 | 32 64 51 | 0 0 0
// result o_out0 i32 0 0 0 | 1 1 1 | 0 1 1 | 1 1 1 | 0 0 0
precision mediump float;
precision mediump int;

flat in highp uvec3 in0; bvec3 out0; layout(location = 0) out highp ivec3 o_out0;

void main()
{
    
    out0 = bvec3(in0);
    o_out0 = ivec3(out0);
}
