#version 320 es
// A colour without alpha goes out as it is.
// uniform $AdvancedBlendingEquationsMaskUint32 i32 1
// result o f32 0.25 0.5 0.75
precision highp float;
layout(blend_support_multiply) out;
layout(location = 0) out vec3 o;
void main() { o = vec3(0.25, 0.5, 0.75); }
