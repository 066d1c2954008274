#version 320 es
// uniform val i32 -25 25 -3 3
uniform highp ivec4 val;
void main()
{
    
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
