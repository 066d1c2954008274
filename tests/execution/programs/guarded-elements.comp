#version 310 es
// Nobody reads in front of an array, also while a sort asks whether there is an element: one in private memory, one
// that is shared, and one in a function.
// groups 1 1 1
// uniform count i32 6
// uniform level i32 0
// buffer Depths f32 5 3 4 1 2 6
// result Sorted f32 1 2 3 4 5 6
// result Falls i32 0 1 0 1 0 0
precision highp float; precision highp int;
layout(local_size_x = 6) in;
uniform int count, level;
layout(std430, binding = 0) readonly buffer Depths { float depths[6]; };
layout(std430, binding = 1) buffer Sorted { float sorted[6]; };
layout(std430, binding = 2) buffer Falls { int falls[6]; };
struct Layer { float depth; vec3 colour; };
Layer layers[3][60];
shared float near[6];

bool isBehind(int place, float depth) { return layers[level][place].depth > depth; }

void main() {
  int id = int(gl_LocalInvocationIndex);
  near[id] = depths[id];
  barrier();
  falls[id] = id > 0 && near[id - 1] > near[id] ? 1 : 0;
  for (int i = 0; i < count; ++i) {
    int place = i - 1;
    while (!(place < 0 || layers[level][place].depth <= near[i]) && isBehind(place, near[i])) {
      layers[level][place + 1] = layers[level][place];
      --place;
    }
    layers[level][place + 1] = Layer(near[i], vec3(i));
  }
  sorted[id] = layers[level][id].depth;
}
