#version 310 es
// result o_out0 f32 1.0
// near 0.05
#extension GL_EXT_shader_io_blocks : require
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;
in IOBlockName
{
    mediump float var;
} inputInstanceName[2];
void main()
{
    out0 = inputInstanceName[0].var - inputInstanceName[1].var;
    o_out0 = out0;
}
