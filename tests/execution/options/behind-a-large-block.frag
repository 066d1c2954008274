#version 320 es
layout(location = 0) in highp float first;
layout(location = 0) out highp float colour;
void main() { colour = first; }
