#version 320 es
layout(isolines) in;
struct Sums { vec2 all; float constant; };
patch in Sums sums;
patch in Parts { mat2 frame; float steps[3]; } parts;
patch in float sum;
in vec2 point[];
out vec4 first, second;
void main() {
  first = vec4(sums.all, sums.constant, parts.frame[1].y + parts.frame[0].x * 100.0);
  second = vec4(parts.steps[0], parts.steps[1], parts.steps[2] + sum * 10.0, point[0].x + point[0].y * 10.0);
  gl_Position = gl_in[0].gl_Position + gl_TessLevelOuter[0];
}
