#version 320 es
// The shader leaves the size of the work group to the driver.
// run --all --option GLAPIType=1
// groups 1 1 1
// constant 0 i32 4
// constant 1 i32 2
// result O i32 28 8 4 2 1 7
precision highp float; precision highp int;
layout(local_size_x_id = 0, local_size_y_id = 1) in;
layout(constant_id = 1) const int Rows = 1;
layout(set = 0, binding = 0) buffer O { uint o[]; };
const uint All = gl_WorkGroupSize.x * gl_WorkGroupSize.y;
shared uint indices[gl_WorkGroupSize.x * gl_WorkGroupSize.y];
shared uint last[Rows];
void main() {
  uint i = gl_LocalInvocationIndex;
  indices[i] = i;
  if (i == All - 1u) last[Rows - 1] = i;
  barrier();
  if (i != 0u) return;
  uint sum = 0u;
  for (uint k = 0u; k < All; ++k) sum += indices[k];
  o[0] = sum;
  o[1] = uint(indices.length());
  o[2] = gl_WorkGroupSize.x;
  o[3] = gl_WorkGroupSize.y;
  o[4] = gl_WorkGroupSize.z;
  o[5] = last[Rows - 1];
}
