#version 310 es
#extension GL_ANDROID_extension_pack_es31a : require


void main()
{
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
