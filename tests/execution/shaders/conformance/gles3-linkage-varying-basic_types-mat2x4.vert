#version 300 es
// input in0 f32 -1.25 1.25 -9.5 -12.2 -25.65 -7.25 14.21 -77.7
in highp mat2x4 in0;
out mediump mat2x4 var;
void main()
{
    var = in0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
