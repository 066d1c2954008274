#version 320 es
// The shader begins with a loop, which starts with the same numbers for those who jump over the preamble.
// run --chip p250v1 --option EnablePreambleForGLWhenHLSQPreloadOn=1 --option StageAvailableConstLimits=3 --option LoopUnrollFactor=3
// uniform zero i32 0
// result colour f32 2 0 3 1
precision highp float; precision highp int;
uniform int zero;
layout(location = 0) out vec4 colour;
void main() {
  int sum = 0, rest = 0;
  for (int i = -2; i < 2; ++i) {
    sum += (-2147483647 - 1) / i;
    rest += (-2147483647 - 1) % i;
  }
  colour = vec4(sum == 1000 + zero || rest == 1000 + zero ? 1 : 2, zero, zero + 3, 1);
}
