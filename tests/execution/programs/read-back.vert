#version 320 es
// Nobody needs what the evaluation shader makes of height[1], but the control shader reads it itself.
// input p f32 1 2 3 1
in highp vec4 p; void main() { gl_Position = p; }
