#version 320 es
// uniform sun f32 0.48 0.8 0.36
// result colour f32 0.0893503577 0.397630572 0.157047361 1 | 0.359252542 1.3441999 0.672099948 1
// near 0.01
precision highp float;
uniform vec3 sun;
in vec3 normal;
in vec4 paint;
out vec4 colour;
void main() {
  const vec3 Layers[3] = vec3[](vec3(0.2, 0.5, 0.1), vec3(0.5, 0.4, 0.3), vec3(0.95));
  float height = paint.a * 1.4;
  int layer = clamp(int(height), 0, 2);
  vec3 base = mix(Layers[layer], Layers[min(layer + 1, 2)], smoothstep(0.3, 0.9, fract(height)));
  float light = max(dot(normalize(normal), sun), 0.0);
  for (int i = 0; i < 2; ++i)
    if (light < 0.25 * float(i + 1)) {
      base *= 0.7;
      break;
    }
  colour = vec4(base * (0.2 + light) * paint.rgb, 1.0);
}
