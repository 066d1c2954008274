#version 310 es
// Registers and local memory are both reached through a0, by turns.
// run --all --option EnableSPMLMode=1
// uniform one i32 1
// uniform count i32 6
// buffer Depths f32 5 3 4 1 2 6
// result Sorted f32 1 2 3 4 5 6
precision highp float; precision highp int;
layout(local_size_x = 6) in;
uniform int one, count;
layout(std430, binding = 0) readonly buffer Depths { float depths[6]; };
layout(std430, binding = 1) buffer Sorted { float sorted[6]; };
struct Layer { float depth; vec3 colour; };
Layer layers[3][60];
shared float near[6];
void main() {
  int id = int(gl_LocalInvocationIndex), place[3];
  near[id] = depths[id];
  barrier();
  for (int i = 0; i < count; ++i) {
    place[one] = i;
    while (place[one] > 0 && layers[one][place[one] - 1].depth > near[i]) {
      layers[one][place[one]] = layers[one][place[one] - 1];
      --place[one];
    }
    layers[one][place[one]] = Layer(near[i], vec3(i));
  }
  sorted[id] = layers[one][id].depth;
}
