#version 320 es
// A comparison has its reference also when texture and sampler are put together in the call.
// run --all --option GLAPIType=1
// texture lamps cube1x1 0.1 0 0 0 | 0.2 0 0 0 | 0.3 0 0 0 | 0.4 0 0 0 | 0.5 0 0 0 | 0.6 0 0 0
// input p f32 0.1 0.2 1 0
// result o f32 1 0
precision highp float;
layout(set = 0, binding = 0) uniform highp textureCubeArray lamps;
layout(set = 0, binding = 1) uniform samplerShadow s;
layout(location = 0) in vec4 p;
layout(location = 0) out vec2 o;
float find(highp samplerCubeArrayShadow map, float reference) { return texture(map, p, reference); }
void main() {
  o = vec2(texture(samplerCubeArrayShadow(lamps, s), p, 0.45), find(samplerCubeArrayShadow(lamps, s), 0.55));
}
