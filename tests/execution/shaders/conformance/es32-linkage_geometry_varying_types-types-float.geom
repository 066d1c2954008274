#version 320 es
layout(triangles) in; layout(triangle_strip, max_vertices = 3) out;
in mediump float vtx_var[];
out mediump float geo_var;
void main()
{
    for (int ndx = 0; ndx < gl_in.length(); ++ndx)
    {
        geo_var = vtx_var[ndx];
        gl_Position = gl_in[ndx].gl_Position;
        EmitVertex();
    }
}
