#version 320 es
precision highp float;
layout(points, invocations = 2) in; layout(triangle_strip, max_vertices = 7) out;
in float height[]; uniform mat4 view; uniform float time; uniform highp sampler2D gusts;
out vec3 normal; out vec3 uvl;
mat3 turn(float a) { float s = sin(a), c = cos(a); return mat3(c, 0.0, -s, 0.0, 1.0, 0.0, s, 0.0, c); }
void main() {
  vec3 base = gl_in[0].gl_Position.xyz;
  float r = fract(sin(dot(base.xz, vec2(1.25, 7.5))) * 4.0 + float(gl_InvocationID) * 0.5);
  mat3 m = turn(r * 6.2831853);
  vec2 gust = textureLod(gusts, fract(base.xz * 0.25 + time), 0.0).xy;
  for (int i = 0; i < 7; ++i) {
    float t = float(i / 2) / 3.0;
    float x = i == 6 ? 0.0 : (i & 1) == 0 ? -0.1 : 0.1;
    vec3 p = m * vec3(x * (1.0 - t), t * height[0], t * t * 0.5); p.xz += gust * t * t;
    normal = m * vec3(0.0, -t, 1.0); uvl = vec3(x * 5.0 + 0.5, t, float(gl_InvocationID));
    gl_Position = view * vec4(base + p, 1.0); EmitVertex();
  }
  EndPrimitive();
}
