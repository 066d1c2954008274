#version 310 es
// input in0 f32 -1.25 1.25 -9.5 -12.2 -25.65 -7.25 14.21 -77.7 9.9 | 0.0 1.0 -1.0 2.0 2.25 2.25 22.5 225.0 -9.9 | 3.4 9.5 19.5 29.5 16.0 32.0 -64.0 -128.0 256.0
in highp mat3 in0;
out mediump mat3 vtx_var;
void main()
{
    vtx_var = in0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
