#version 310 es
#extension GL_EXT_geometry_shader : require
layout(triangles) in; layout(triangle_strip, max_vertices = 3) out;
in lowp float geo_in[];
out mediump float geo_out;
void main()
{
    for (int ndx = 0; ndx < gl_in.length(); ++ndx)
    {
        geo_out = geo_in[ndx];
        gl_Position = gl_in[ndx].gl_Position;
        EmitVertex();
    }
}
