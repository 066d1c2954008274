// input in0 f32 -0.5 | 1.5
// result gl_FragColor f32 0.5 0 0 0 | -1.5 0 0 0
// near 0.05
precision mediump float;
varying highp float in0; highp float out0;

float func (float a)
{
    if (a == 0.0)
        return 1.0;
    else
        return -a;
    return 1.0;
}

void main()
{
    
    out0 = func(in0);
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
