#version 320 es
// input p f32 1 2 3 4 | 5 6 7 8
// capture-apart both.a gl_Position both.m
// result captured f32 2 4 6 | 10 12 14
// result captured1 f32 0.5 1 1.5 2 | 2.5 3 3.5 4
// result captured2 f32 3 4 5 6 7 8 9 9 9 | 3 4 5 6 7 8 9 9 9
precision highp float;
in vec4 p; void main() { gl_Position = p; }
