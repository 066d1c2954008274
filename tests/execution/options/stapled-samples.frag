#version 320 es
// Many samples in a row put their results into the half registers that waves share.
// run --chip q1500v1 --option EnableBGPR=1 --option EnableUnifiedScheduler=1
// input a f32 0.5 0.5
// input b f32 0.25 0.5
// texture s[0] 1x1 0 1 2 3
// texture s[1] 1x1 1 1 2 3
// texture s[2] 1x1 2 1 2 3
// texture s[3] 1x1 3 1 2 3
// texture s[4] 1x1 4 1 2 3
// texture s[5] 1x1 5 1 2 3
// texture s[6] 1x1 6 1 2 3
// texture s[7] 1x1 7 1 2 3
// result o f32 76
precision mediump float;
uniform sampler2D s[8];
in highp vec2 a, b;
out float o;
#define SUM(p, c) texture(s[0], p).c + texture(s[1], p).c + texture(s[2], p).c + texture(s[3], p).c + \
                  texture(s[4], p).c + texture(s[5], p).c + texture(s[6], p).c + texture(s[7], p).c
void main() {
  o = SUM(a, x);
  o += SUM(b, y);
  o += SUM(a.yx, z);
  o += SUM(b.yx, w);
}
