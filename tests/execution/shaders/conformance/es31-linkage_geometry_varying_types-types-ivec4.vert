#version 310 es
// input in0 i32 -1 1 -2 2 | -25 25 -3 3 | 1 1 1 1 | 2 3 4 5 | 16 17 18 19
in highp ivec4 in0;
flat out mediump ivec4 vtx_var;
void main()
{
    
    vtx_var = in0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
