#version 320 es
// result c f32 0
precision highp float;
flat in highp int id;
out float c;
void main(){ c = float(id); }
