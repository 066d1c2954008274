#version 320 es
// Only what the shader reads takes slots, of which there are 16: a member of a structure, the colour's former value, and
// an image that is a texture, too.
// texture materials[3].normals 1x1 1 2 3 4
// texture picture 1x1 10 20 30 40
// texture inoutSamplercolour 1x1 100 200 300 400
// image sky 1x1 1000 2000 3000 4000
// result colour f32 1111 2222 3333 4444
#extension GL_EXT_shader_framebuffer_fetch : require
precision highp float;
struct Material { sampler2D colours, normals; };
uniform sampler2D shadows[16];
uniform Material materials[12];
uniform sampler2D picture;
layout(rgba32f, binding = 0) readonly uniform highp image2D sky;
layout(location = 0) inout vec4 colour;
vec4 addShadow(int i) { return texture(shadows[i], vec2(0.5)); }
void main() {
  colour += texture(materials[3].normals, vec2(0.5)) + texture(picture, vec2(0.5)) + imageLoad(sky, ivec2(0));
}
