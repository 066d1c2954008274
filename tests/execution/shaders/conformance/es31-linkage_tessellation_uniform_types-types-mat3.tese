#version 310 es
#extension GL_EXT_tessellation_shader : require
layout(triangles) in; uniform highp mat3 val0; uniform highp mat3 val1;
in mediump mat3 tc_out[];
out mediump mat3 te_out;
void main()
{
    te_out = tc_out[2] + 2.0 * val1;
    gl_Position = gl_TessCoord.x * gl_in[0].gl_Position + gl_TessCoord.y * gl_in[1].gl_Position + gl_TessCoord.z * gl_in[2].gl_Position;
}
