#version 320 es
// What is known of a shared variable from before a store to it doesn't come back behind stores to buffers.
// result RF f32 47.25 38
// buffer B2 i32 0xffff 0x0 0x0 0x0 0xfffffed4 0x4e20 0xffffff9c 0x0 0x41200000 0xc0000000 0x3e800000 0x0
// buffer B8 i32 0x3e800000 0x41200000 0x41200000 0x0
// uniform c10 f32 0.25
// uniform c11 f32 4.0
// uniform c12 f32 31.0
// uniform c13 f32 0.5
// uniform c14 f32 0.0
// uniform c15 f32 10.0
// uniform c16 f32 1.0
// uniform c17 f32 7.0
// uniform c19 i32 2
// uniform c21 i32 1
// uniform c22 i32 0
// uniform c23 i32 1
// uniform c25 i32 1
// uniform c29 f32 -1.5
// uniform c30 f32 0.0
// uniform c31 f32 0.5
// uniform c32 f32 3.0
// uniform c33 f32 4.0
// uniform c34 f32 2.5
// uniform c35 f32 -0.75
// uniform c36 i32 3
// uniform c43 i32 3
// texture t53 2x2 3.0 0.25 3.0 0.25 | 7.0 0.25 0.5 1.0 | 7.0 1.0 2.0 0.0 | 2.0 1.0 3.0 0.0
// uniform c54 f32 0.75
// uniform c59 i32 1000
// uniform c60 i32 7
// uniform c61 i32 40000
// uniform c62 i32 4000
// buffer RF f32 23 * 0
// buffer RI i32 6 * 0
// buffer RU i32 1 * 0
precision mediump float; precision mediump int;
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer RF { highp float rf[23]; };
layout(std430, binding = 1) buffer RI { highp int ri[6]; };
layout(std430, binding = 12) buffer RU { highp uint ru[1]; };
layout(std430, column_major, binding = 2) buffer B2 { mediump uint m3; mediump ivec3 m4; highp vec3 m5; } b1;
shared highp mat4 g6;
layout(std430, column_major, binding = 3) buffer B8 { highp float[3] m9; } b7;
uniform mediump float c10;
uniform mediump float c11;
uniform mediump float c12;
uniform mediump float c13;
uniform mediump float c14;
uniform mediump float c15;
uniform mediump float c16;
uniform mediump float c17;
uniform mediump uint c19;
uniform highp uint c21;
uniform mediump int c22;
uniform highp int c23;
uniform mediump int c25;
uniform mediump float c29;
uniform mediump float c30;
uniform mediump float c31;
uniform mediump float c32;
uniform mediump float c33;
uniform mediump float c34;
uniform mediump float c35;
uniform mediump uint c36;
uniform mediump uint c43;
uniform lowp sampler2D t53;
uniform highp float c54;
uniform mediump uint c59;
uniform mediump uint c60;
uniform mediump uint c61;
uniform mediump uint c62;
void main() {
g6 = (mat4(c10, (-1.5), c11, c12, c13, (c14 + float(gl_LocalInvocationIndex)), 1.0, c15, 31.0, c16, (-1.5), (c11 + float(gl_LocalInvocationIndex)), c10, (-1.0), c17, 2.5) + mat4((c15 + float(gl_LocalInvocationIndex)), 2.5, c12, c29, c30, c31, c32, c31, c32, c33, (c34 + float(gl_LocalInvocationIndex)), c11, c15, c12, c16, (c35 + float(gl_LocalInvocationIndex))));
g6[0].yzwx -= (outerProduct(b1.m5.xyxx, g6[c36].zyz) * b1.m5);
if ((bool(b1.m3) ^^ (b1.m4[1u] == b1.m4.x))) {
} else {
for (mediump int k52 = 0; k52 < c23; ++k52) {
}
g6[1].wyzx = mix(((g6[1].w * g6[(c19 + uint(gl_LocalInvocationIndex))]) - (c34 * b7.m9[1])), texelFetch(t53, ivec2(c25, 1), 0).zxzw, 0.25);
 bvec3 r55 = greaterThan(textureLod(t53, vec2(0.25, c54), c14).yyy, g6[c43].zxw);
ri[0] = int(r55[0]);
}
g6[3] += g6[2];
mediump ivec2 r63 = ivec2((bitfieldExtract(uvec2(c59, c60), 1, 0) + min(uvec2((c60 + uint(gl_LocalInvocationIndex)), c60), uvec2(c61, c62))));
ri[3] = int(r63[0]);
ri[4] = int(r63[1]);
if ((b1.m4[c21] != int(bvec4((c22 == 1), (1 == 1), (c25 == 1), (c23 == 1))))) {
mediump float r65 = ((all(bvec2(false, (c22 == 1))) ? roundEven(g6[0].w) : c35) / 4.0);
rf[0] = r65;
for (mediump uint k66 = 0u; k66 < 4u; k66++) g6[k66] += vec4(k66);
} else {
}
rf[0] = g6[3].x; rf[1] = g6[3].y;
}
