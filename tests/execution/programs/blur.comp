#version 310 es
// run
// run --all --option EnableLegacyCBPreloadViaPreamble=1
// groups 2 1 1
// uniform weight f32 0.5 2 1
// uniform taps i32 3
// buffer Source f32 1 2 3 4 5 6 7 8
// result Target f32 7.5 11 10.5 6 21.5 25 24.5 20
layout(local_size_x = 4) in;
uniform float weight[3];
uniform uint taps;
layout(std430, binding = 0) readonly buffer Source { float x[]; };
layout(std430, binding = 1) buffer Target { float y[]; };
shared float part[4];

void main() {
  uint k = gl_LocalInvocationID.x;
  part[k] = x[gl_GlobalInvocationID.x];
  barrier();
  float sum = 0.0;
  for (uint t = 0u; t < taps; ++t)
    sum += weight[t] * part[(k + t) & 3u];
  y[gl_GlobalInvocationID.x] = sum;
}
