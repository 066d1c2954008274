#version 310 es
#extension GL_EXT_tessellation_shader : require
layout(triangles) in;
flat in mediump ivec4 tc_out[];
flat out mediump ivec4 te_out;
void main()
{
    te_out = tc_out[2];
    gl_Position = gl_TessCoord.x * gl_in[0].gl_Position + gl_TessCoord.y * gl_in[1].gl_Position + gl_TessCoord.z * gl_in[2].gl_Position;
}
