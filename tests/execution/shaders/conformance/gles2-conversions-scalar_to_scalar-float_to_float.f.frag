// input in0 f32 0.0 | 1.0 | 2.0 | 3.5 | -0.5 | -8.25 | -20.125 | 36.8125
// result gl_FragColor f32 0.0 0 0 0 | 1.0 0 0 0 | 2.0 0 0 0 | 3.5 0 0 0 | -0.5 0 0 0 | -8.25 0 0 0 | -20.125 0 0 0 | 36.8125 0 0 0
// near 0.05
precision mediump float;
precision mediump int;

varying highp float in0; highp float out0;

void main()
{
    
    out0 = float(in0);
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
