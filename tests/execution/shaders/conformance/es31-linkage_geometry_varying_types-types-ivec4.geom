#version 310 es
#extension GL_EXT_geometry_shader : require
layout(triangles) in; layout(triangle_strip, max_vertices = 3) out;
flat in mediump ivec4 vtx_var[];
flat out mediump ivec4 geo_var;
void main()
{
    for (int ndx = 0; ndx < gl_in.length(); ++ndx)
    {
        geo_var = vtx_var[ndx];
        gl_Position = gl_in[ndx].gl_Position;
        EmitVertex();
    }
}
