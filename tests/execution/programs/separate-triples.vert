#version 320 es
// Vectors of three lie in memory where a stage that was linked alone has written them.
// run --all --separate --option GLAPIType=1
// input p f32 1 2 3
layout(location = 0) in vec3 p;
layout(location = 0) out mat3 m;
layout(location = 3) out vec3 e[2];
layout(location = 5) out vec2 f;
void main() { m = mat3(p, p * 10.0, p * 100.0); e[0] = p + 0.5; e[1] = p + 0.25; f = p.xy; gl_Position = vec4(p, 1); }
