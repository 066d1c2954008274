#version 310 es
#extension GL_EXT_shader_io_blocks : require

out IOBlockName
{
    mediump float var;
} outputInstanceName;
void main()
{
    outputInstanceName.var = 1.0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
