#version 320 es
// uniform Light[0] f32 100 0 0 0
// uniform Light[1] f32 1 2 3 4
layout(triangles) in;
layout(std140) uniform Scene { float choice; vec4 offset; };
layout(std140) uniform Light { vec4 colour; } lights[2];
in vec4 control[];
patch in vec2 centre;
out vec4 surface;
flat out int patchNumber;   // only the geometry shader reads it
void main() {
  surface = mix(control[0], control[1], gl_TessCoord.x) + vec4(centre, 0.0, 0.0) + lights[int(choice) - 1].colour;
  patchNumber = int(centre.y) - 6;
  gl_Position = gl_in[1].gl_Position;
}
