#version 310 es
// uniform val0 f32 -1.25
// uniform val1 f32 1.0
uniform highp float val0; uniform highp float val1;
void main()
{
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
