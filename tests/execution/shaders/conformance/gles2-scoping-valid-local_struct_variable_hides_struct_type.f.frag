#version 100
// input a_in0 f32 1 | 2 | 3
// result gl_FragColor f32 1 0 0 0 | 2 0 0 0 | 3 0 0 0
// near 0.05
precision mediump float;
varying highp float a_in0; highp int in0; highp int out0;

struct S { int val; };

void main()
{
    in0 = int(a_in0);
    S S = S(in0);
    out0 = S.val;
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
