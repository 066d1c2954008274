#version 320 es
// run --all --option EnablePreambleForGLWhenHLSQPreloadOn=1
// uniform n i32 2
// uniform t f32 3 4 5 6 7 8
// result o f32 5
precision highp float; precision highp int;
uniform int n; layout(location = 0) out float o;
uniform float t[6];
void main() { o = t[n]; }
