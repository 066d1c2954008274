#version 320 es
// uniform val f32 -1.25 1.25 -9.5 -12.2
uniform highp mat2 val;
void main()
{
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
