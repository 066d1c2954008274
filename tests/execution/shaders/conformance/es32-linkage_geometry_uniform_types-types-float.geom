#version 320 es
layout(triangles) in; layout(triangle_strip, max_vertices = 3) out; uniform highp float val;
out mediump float geo_var;
void main()
{
    for (int ndx = 0; ndx < gl_in.length(); ++ndx)
    {
        geo_var = val;
        gl_Position = gl_in[ndx].gl_Position;
        EmitVertex();
    }
}
