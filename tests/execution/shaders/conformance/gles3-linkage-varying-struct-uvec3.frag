#version 300 es
// result o_out0 i32 1 1 2 | 25 25 3 | 1 1 1 | 2 3 4 | 16 17 18
highp uvec3 out0; layout(location = 0) out highp uvec3 o_out0;
struct S { mediump uvec3 a; };
flat in S var;
void main()
{
    out0 = var.a;
    o_out0 = out0;
}
