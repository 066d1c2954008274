// input a_in0 f32 1 | 0
// result gl_FragColor f32 1 1 1 1 | 0 0 0 0
// near 0.05
precision mediump float;
precision mediump int;

varying highp float a_in0; bool in0; bvec4 out0;

void main()
{
    in0 = bool(a_in0);
    out0 = bvec4(in0);
    gl_FragColor = vec4(out0);
}
