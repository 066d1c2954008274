#version 310 es
// result o_out0 f32 1.0
// near 0.05
#extension GL_ANDROID_extension_pack_es31a : require
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;

void main()
{
    out0 = float(GL_ANDROID_extension_pack_es31a);
    o_out0 = out0;
}
