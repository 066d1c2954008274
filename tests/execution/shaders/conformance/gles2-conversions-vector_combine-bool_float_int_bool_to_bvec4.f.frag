// input a_in0 f32 1 | 1 | 1 | 0 | 0 | 0 | 1 | 0 | 1 | 0
// input in1 f32 1.0 | 2.0 | 1.0 | 0.0 | 36.8125 | -8.25 | -0.5 | 3.5 | -20.125 | 0.0
// input a_in2 f32 -192 | -12 | 2 | -66 | 255 | 8 | 0 | 5 | 11 | 1
// input a_in3 f32 1 | 1 | 0 | 0 | 1 | 0 | 0 | 0 | 1 | 1
// result gl_FragColor f32 1 1 1 1 | 1 1 1 1 | 1 1 1 0 | 0 0 1 0 | 0 1 1 1 | 0 1 1 0 | 1 1 0 0 | 0 1 1 0 | 1 1 1 1 | 0 0 1 1
// near 0.05
precision mediump float;
precision mediump int;

varying highp float a_in0; bool in0; varying highp float in1; varying highp float a_in2; highp int in2; varying highp float a_in3; bool in3; bvec4 out0;

void main()
{
    in0 = bool(a_in0); in2 = int(a_in2); in3 = bool(a_in3);
    out0 = bvec4(in0, in1, in2, in3);
    gl_FragColor = vec4(out0);
}
