#version 310 es
// Sparks that fall, bounce off the ground and lose speed. Each group counts those that lie still.
// groups 1 1 1
// buffer Sparks f32 0 1 0 0  1 0 0 0 | 2 0.01 1 0  0 -1 0 0 | -1 0.5 0 0  0.5 3 0 0 | 4 0 0 0  0 0 0 0
// buffer Still i32 0
// uniform u_step f32 0.1
// result Sparks f32 0.1 0.9019 0 0 1 -0.98100007 0 0 2 0.18810001 1 0 0 0.99050003 0 0 -0.95 0.7019 0 0 0.5 2.019 0 0 4 0.09810001 0 0 0 0.49050003 0 0
// result Still i32 2
// near 0.001

layout(local_size_x = 4) in;
uniform float u_step;

struct Spark {
  vec4 position;
  vec2 speed;
};
layout(std430, binding = 0) buffer Sparks { Spark sparks[]; };
layout(std430, binding = 1) buffer Still { uint still; };
shared uint count;

void main() {
  uint id = gl_LocalInvocationIndex;
  if (id == 0u)
    count = 0u;
  barrier();

  Spark spark = sparks[id];
  spark.speed.y -= 9.81 * u_step;
  spark.position.xy += spark.speed * u_step;
  if (spark.position.y < 0.0) {
    spark.position.y = -spark.position.y;
    spark.speed *= vec2(0.9, -0.5);
  }
  sparks[id] = spark;
  if (length(spark.speed) < 1.0)
    atomicAdd(count, 1u);
  barrier();
  if (id == 0u)
    still = count;
}
