#version 320 es
layout(vertices=3) out;
void main(){ }
