#version 310 es
// uniform val0 f32 -1.25 1.25 -9.5 -12.2 -25.65 -7.25 14.21 -77.7 0.0 1.0 -1.0 2.0 2.25 2.25 22.5 225.0
// uniform val1 f32 1.0 1.5 2.5 -1.0 2.0 1.0 3.0 4.0 -1.0 3.0 4.5 -1.5 3.5 2.0 5.0 0.5
uniform highp mat4 val0; uniform highp mat4 val1;
void main()
{
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
