#version 310 es
// input in0 f32 1.0
#extension GL_ANDROID_extension_pack_es31a : require
in highp float in0;
out highp float geo_in;
void main()
{
    geo_in = in0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
