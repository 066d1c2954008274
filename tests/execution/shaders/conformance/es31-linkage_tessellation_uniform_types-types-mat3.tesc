#version 310 es
#extension GL_EXT_tessellation_shader : require
layout(vertices = 3) out; uniform highp mat3 val0; uniform highp mat3 val1;
out mediump mat3 tc_out[];
void main()
{
    tc_out[gl_InvocationID] = val0;
    gl_TessLevelInner[0] = 2.0; gl_TessLevelInner[1] = 2.0; gl_TessLevelOuter[0] = 2.0; gl_TessLevelOuter[1] = 2.0; gl_TessLevelOuter[2] = 2.0; gl_TessLevelOuter[3] = 2.0; gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
}
