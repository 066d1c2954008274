#version 320 es
// uniform val f32 -1.25
uniform highp float val;
void main()
{
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
