#version 300 es
// Phong shading. The vertex shader moves positions and normals into the view, where the camera is at 0;
// examples/phong.frag lights each pixel. `scripts/zcc examples/phong.vert examples/phong.frag`
//
// run
// run --all --option EnableStateCacheWarmInPreamble=1 --option EnableEarlyPreamble=1
// run --option EnableLiteralPreloadViaPreamble=1
//   input position f32 1 0.5 -2
//   input normal f32 0 1 1
//   input coordinates f32 0.5 0.5
//   uniform modelView f32 1 0 0 0  0 1 0 0  0 0 1 0  0 0 -1 1
//   uniform projection f32 1 0 0 0  0 1 0 0  0 0 -1 -1  0 0 -2 0

in vec3 position;
in vec3 normal;
in vec2 coordinates;

uniform mat4 modelView;
uniform mat4 projection;

out vec3 viewPosition;
out vec3 viewNormal;
out vec2 surfaceCoordinates;

void main() {
  vec4 place = modelView * vec4(position, 1.0);
  viewPosition = place.xyz;
  viewNormal = mat3(modelView) * normal;
  surfaceCoordinates = coordinates;
  gl_Position = projection * place;
}
