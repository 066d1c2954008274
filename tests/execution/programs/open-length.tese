#version 320 es
layout(triangles) in;
out vec2 far[];
out Near { float x, y; } near[];
void main() {
  gl_Position = gl_in[0].gl_Position, far[0] = gl_Position.xy, far[1] = far[0] + 1.0;
  near[0].x = near[0].y = near[1].x = near[1].y = near[2].x = 6.0, near[2].y = 7.0;
}
