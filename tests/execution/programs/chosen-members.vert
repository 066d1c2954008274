#version 320 es
// uniform which i32 1
// uniform Light[0] f32 1 2 3 4 5 6 7 8
// uniform Light[1] f32 10 20 30 40 50 60 70 80
uniform int which;
layout(std140) uniform Light { vec4 shade; vec4 place; } lights[2];
flat out highp float found;
void main() {
  gl_Position = vec4(0.0);
  found = lights[which].shade.x;
}
