#version 310 es
// uniform val0 i32 -1 1 -2 2
// uniform val1 i32 2 3 -2 1
uniform highp ivec4 val0; uniform highp ivec4 val1;
void main()
{
    
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
