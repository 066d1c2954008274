#version 300 es
// input in0 i32 1 1 2 | 25 25 3 | 1 1 1 | 2 3 4 | 16 17 18
in highp uvec3 in0;
struct S { mediump uvec3 a; };
flat out S var;
void main()
{
    
    var.a = in0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
