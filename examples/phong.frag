#version 300 es
// Phong shading, second half: each pixel gets a diffuse colour from the surface's texture, and a highlight.
//
//   uniform light f32 1 2 0
//   uniform shininess f32 8
//   texture surface 1x1 0.8 0.4 0.2 1
//   result colour f32 0.8390 0.4195 0.2098 1
//   near 0.002

precision highp float;

in vec3 viewPosition;
in vec3 viewNormal;
in vec2 surfaceCoordinates;

uniform vec3 light; // where it is in the view
uniform float shininess;
uniform sampler2D surface;

out vec4 colour;

void main() {
  vec3 normal = normalize(viewNormal);
  vec3 toLight = normalize(light - viewPosition);
  vec3 toCamera = normalize(-viewPosition);
  float diffuse = max(dot(normal, toLight), 0.0);
  float highlight = pow(max(dot(reflect(-toLight, normal), toCamera), 0.0), shininess);
  vec3 base = texture(surface, surfaceCoordinates).rgb;
  colour = vec4(base * (0.1 + diffuse) + 0.5 * highlight, 1.0);
}
