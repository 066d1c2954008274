#version 310 es
// uniform val0 f32 -1.25 1.25 -9.5 -12.2
// uniform val1 f32 1.0 1.5 2.5 -1.0
uniform highp mat2 val0; uniform highp mat2 val1;
void main()
{
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
