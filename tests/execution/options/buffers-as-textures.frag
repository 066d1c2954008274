#version 320 es
// result shown i32 339
flat in highp int sum;
layout(location = 0) out highp int shown;
void main() { shown = sum; }
