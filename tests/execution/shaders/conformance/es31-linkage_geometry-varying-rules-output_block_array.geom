#version 310 es
#extension GL_EXT_geometry_shader : require
layout(triangles) in; layout(triangle_strip, max_vertices = 3) out;
out IOBlockName
{
    mediump float var;
} outputInstanceName[2];
void main()
{
    for (int ndx = 0; ndx < gl_in.length(); ++ndx)
    {
        outputInstanceName[0].var = 2.0;
        outputInstanceName[1].var = 1.0;
        gl_Position = gl_in[ndx].gl_Position;
        EmitVertex();
    }
}
