#version 320 es
// result c f32 0.0664 0.3608 0.1404 1 | dropped | 0.5352 0.224 0.5904 1 | 0.142 0.524 0.006 1
// result n f32 -0.3886393 -0 0.92139 | dropped | -0.7043796 -0.5547002 0.4428963 | -0.6776883 -0.7071068 -0.2018381
// near 0.003
precision highp float;
uniform highp sampler2DArray blades; in vec3 normal; in vec3 uvl; layout(location = 0) out vec4 c; layout(location = 1) out vec3 n;
void main() { vec4 t = texture(blades, uvl); if (t.a < 0.3) discard; c = vec4(t.rgb * (0.4 + 0.6 * uvl.y), 1.0); n = gl_FrontFacing ? normalize(normal) : -normalize(normal); }
