#version 320 es
// input p f32 1 1 1 1
in vec4 p;
void main(){ gl_Position = p; }
