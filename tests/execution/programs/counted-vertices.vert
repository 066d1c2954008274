#version 320 es
// input value f32  5 | 5 | 5 | 50 | 50 | 50
in float value;
out float corner;
void main() { corner = value; gl_Position = vec4(0); }
