#version 320 es
// run --all --option EnablePreambleForGLWhenHLSQPreloadOn=1
// uniform which i32 1 2
// uniform Light[0] f32 1 2 3 4
// uniform Light[1] f32 5 6 7 8
// input x f32 1 | 2
// result colour f32 6 6 7 8 | 12 6 7 8
precision highp float;
uniform int which[2];
layout(std140, binding = 0) uniform Light { vec4 shade; } lights[2];
in float x;
out vec4 colour;
void main() {
  colour = lights[which[0]].shade;
  colour.x += x;
  if (which[1] < 2)
    colour += lights[which[1]].shade * x;
  if (x > 1.5)
    colour.x += lights[which[0]].shade.x;
}
