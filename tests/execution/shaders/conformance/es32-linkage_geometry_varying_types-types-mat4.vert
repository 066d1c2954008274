#version 320 es
// run
// run --chip n100v1 -O0 --switch gra-stress-test=1
// input in0 f32 -1.25 1.25 -9.5 -12.2 -25.65 -7.25 14.21 -77.7 0.0 1.0 -1.0 2.0 2.25 2.25 22.5 225.0
in highp mat4 in0;
out mediump mat4 vtx_var;
void main()
{
    vtx_var = in0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
