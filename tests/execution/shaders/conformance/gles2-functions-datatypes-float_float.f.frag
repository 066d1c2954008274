// input in0 f32 0.0 | 1.0 | -2.0 | 2.5
// result gl_FragColor f32 0.0 0 0 0 | -1.0 0 0 0 | 2.0 0 0 0 | -2.5 0 0 0
// near 0.05
precision mediump float;
varying highp float in0; highp float out0;

float func (float a)
{
    return -a;
}

void main()
{
    out0 = func(in0);
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
