#version 310 es

out highp float geo_in;
void main()
{
    geo_in = 1.0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
