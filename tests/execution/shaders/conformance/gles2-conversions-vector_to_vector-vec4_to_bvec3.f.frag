// input in0 f32 0.0 0.5 0.75 0.825 | 1.0 1.25 1.125 1.75 | -0.5 -2.25 -4.875 9.0 | -32.0 64.0 -51.0 24.0 | -0.75 -0.0322580645161 0.0526315789474 0.25
// result gl_FragColor f32 0 1 1 0 | 1 1 1 0 | 1 1 1 0 | 1 1 1 0 | 1 1 1 0
// near 0.05
precision mediump float;
precision mediump int;

varying highp vec4 in0; bvec3 out0;

void main()
{
    
    out0 = bvec3(in0);
    gl_FragColor = vec4(out0, 0.0);
}
