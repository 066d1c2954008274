#version 320 es
precision highp float;
in vec2 far[2];
in Near { float x, y; } near[3];
out vec4 colour;
void main() { colour = vec4(far[0], far[1].x, near[2].y); }
