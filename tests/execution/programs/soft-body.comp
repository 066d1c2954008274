#version 310 es
// A soft body keeps its shape: the rotation that fits best comes from the eigenvectors of a matrix, by Jacobi's rotations.
// near 0.0002
// groups 1 1 1
// buffer Body f32 0.9918 1.6117 -1.3523 1 0.4669 0.6373 -3.0785 1 1.3063 0.6901 -2.1487 1 -0.8787 0.7605 -1.9742 1 0.3853 -0.0591 -2.0256 1 0.2825 0.8752 -2.5857 1 -0.2322 1.5401 -1.6113 1 2.6706 1.1554 -1.9468 1
// result Body f32 0.9367933 1.655049 -1.327468 1 0.4986292 0.5889465 -3.100137 1 1.226407 0.6781581 -2.139814 1 -0.7136197 0.7562897 -1.948029 1 0.3955271 -0.0929686 -2.036111 1 0.3306632 0.9376314 -2.641718 1 -0.106449 1.554024 -1.575069 1 2.424549 1.134069 -1.954753 1
// buffer Rest f32 0.431 0.543 0.761 0 -0.011 -0.802 -0.903 0 0.058 -0.653 0.259 0 -0.831 0.56 -0.555 0 -0.974 -0.648 -0.087 0 0.118 -0.223 -0.654 0 -0.036 0.893 0.071 0 0.883 -0.942 0.986 0
precision highp float;
layout(local_size_x = 8) in;
layout(std430, binding = 0) buffer Body { vec4 points[8]; };
layout(std430, binding = 1) readonly buffer Rest { vec4 rest[8]; };
shared vec3 centres[2];
shared mat3 covariance[8];

void rotate(inout mat3 a, inout mat3 v, int p, int q) {
  if (abs(a[p][q]) < 1e-12) return;
  float theta = (a[q][q] - a[p][p]) / (2.0 * a[p][q]);
  float t = (theta < 0.0 ? -1.0 : 1.0) / (abs(theta) + sqrt(theta * theta + 1.0));
  float c = inversesqrt(t * t + 1.0), s = t * c;
  mat3 j = mat3(1);
  j[p][p] = c; j[q][q] = c; j[q][p] = s; j[p][q] = -s;
  a = transpose(j) * a * j;
  v = v * j;
}

mat3 bestRotation(mat3 m) {
  mat3 s = transpose(m) * m, v = mat3(1);
  for (int sweep = 0; sweep < 6; ++sweep) { rotate(s, v, 0, 1); rotate(s, v, 0, 2); rotate(s, v, 1, 2); }
  vec3 root = inversesqrt(vec3(s[0][0], s[1][1], s[2][2]));
  return m * v * mat3(root.x, 0, 0, 0, root.y, 0, 0, 0, root.z) * transpose(v);
}

void main() {
  uint i = gl_LocalInvocationID.x;
  if (i < 2u) {
    vec3 sum = vec3(0);
    for (int k = 0; k < 8; ++k) sum += (i == 0u ? rest[k] : points[k]).xyz;
    centres[i] = sum / 8.0;
  }
  barrier();
  vec3 r = rest[i].xyz - centres[0], p = points[i].xyz - centres[1];
  covariance[i] = outerProduct(p, r);
  for (uint n = 4u; n > 0u; n >>= 1) {
    barrier();
    if (i < n) covariance[i] += covariance[i + n];
  }
  barrier();
  vec3 goal = bestRotation(covariance[0]) * r + centres[1];
  points[i].xyz = mix(points[i].xyz, goal, 0.5);
}
