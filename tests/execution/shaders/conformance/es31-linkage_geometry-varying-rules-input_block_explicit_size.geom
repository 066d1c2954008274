#version 310 es
#extension GL_EXT_geometry_shader : require
layout(triangles) in; layout(triangle_strip, max_vertices = 3) out;
in IOBlockName
{
    mediump float var;
} inputInstanceName[3];
out mediump float geo_out;
void main()
{
    geo_out = inputInstanceName[0].var;
    gl_Position = gl_in[0].gl_Position;
    EmitVertex();
    geo_out = inputInstanceName[1].var;
    gl_Position = gl_in[1].gl_Position;
    EmitVertex();
    geo_out = inputInstanceName[2].var;
    gl_Position = gl_in[2].gl_Position;
    EmitVertex();
}
