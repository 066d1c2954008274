#version 320 es
// input joints u32 0 2 1 3 | 3 1 0 0
// input shares f32 0.5 0.25 0.25 0 | 0.75 0.25 0 0
// uniform size f32 64 48
// emits 1 2
// invocation 0 1
// texture bones 12x1  0.139 -0.484 -0.352 0.946 | -0.378 0.585 0.105 0.445 | 0.988 0.194 0.846 0.292 | 0.39 0.298 -0.314 0.037 | 0.754 -0.94 0.957 0.49 | 0.226 0.519 -0.376 0.417 | 0.633 -0.46 0.634 -0.656 | -0.852 -0.528 0.19 -0.561 | -0.664 0.966 0.618 0.367 | 0.771 -0.623 -0.459 0.102 | -0.573 -0.804 -0.98 -0.412 | 0.006 0.946 -0.63 0.228
precision highp float;
const vec3 Points[3] = vec3[](vec3(0.0, 0.0, 1.0), vec3(2.0, 0.0, 0.5), vec3(0.5, 2.0, 0.0));
precision highp samplerBuffer;
uniform samplerBuffer bones;
in uvec4 joints; in vec4 shares; out vec3 place; out vec3 normal;
mat4x3 bone(uint i) { int at = int(i) * 3; return transpose(mat3x4(texelFetch(bones, at), texelFetch(bones, at + 1), texelFetch(bones, at + 2))); }
void main() {
  mat4x3 m = bone(joints.x) * shares.x;
  for (int i = 1; i < 4; ++i) if (shares[i] > 0.0) m += bone(joints[i]) * shares[i];
  place = m * vec4(Points[gl_VertexID % 3], 1.0); normal = normalize(mat3(m) * vec3(0.25 * float(gl_VertexID % 3), 0.5, 1.0));
}
