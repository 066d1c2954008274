#version 310 es
#extension GL_EXT_tessellation_shader : require
layout(vertices = 3) out;
in mediump mat4 vtx_var[];
out mediump mat4 tc_out[];
void main()
{
    tc_out[gl_InvocationID] = vtx_var[gl_InvocationID];
    gl_TessLevelInner[0] = 2.0; gl_TessLevelInner[1] = 2.0; gl_TessLevelOuter[0] = 2.0; gl_TessLevelOuter[1] = 2.0; gl_TessLevelOuter[2] = 2.0; gl_TessLevelOuter[3] = 2.0; gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
}
