#version 320 es
// input in0 f32 -1.25 | -25.65 | 1.0 | 2.25 | 3.4 | 16.0
in highp float in0;
out mediump float vtx_var;
void main()
{
    vtx_var = in0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
