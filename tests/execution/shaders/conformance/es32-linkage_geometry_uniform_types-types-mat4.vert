#version 320 es
// uniform val f32 -1.25 1.25 -9.5 -12.2 -25.65 -7.25 14.21 -77.7 0.0 1.0 -1.0 2.0 2.25 2.25 22.5 225.0
uniform highp mat4 val;
void main()
{
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
