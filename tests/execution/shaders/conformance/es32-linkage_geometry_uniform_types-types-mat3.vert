#version 320 es
// uniform val f32 -1.25 1.25 -9.5 -12.2 -25.65 -7.25 14.21 -77.7 9.9
uniform highp mat3 val;
void main()
{
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
