// input a_in0 f32 1 0 | 0 0 | 1 0 | 0 1 | 0 0 | 0 1 | 0 0 | 1 1
// input in1 f32 2.0 | 36.8125 | 0.0 | -20.125 | 1.0 | -0.5 | -8.25 | 3.5
// result gl_FragColor f32 1 0 2 0 | 0 0 36 0 | 1 0 0 0 | 0 1 -20 0 | 0 0 1 0 | 0 1 0 0 | 0 0 -8 0 | 1 1 3 0
// near 0.05
precision mediump float;
precision mediump int;

varying highp vec2 a_in0; bvec2 in0; varying highp float in1; highp ivec3 out0;

void main()
{
    in0 = bvec2(a_in0);
    out0 = ivec3(in0, in1);
    gl_FragColor = vec4(out0, 0.0);
}
