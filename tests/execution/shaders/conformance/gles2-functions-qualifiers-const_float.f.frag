// input in0 f32 0.0 | 1.0 | -2.0 | 2.5
// result gl_FragColor f32 0.0 0 0 0 | -1.0 0 0 0 | 2.0 0 0 0 | -2.5 0 0 0
// near 0.05
precision mediump float;
precision mediump int;
varying highp float in0; highp float out0;

float func (const float a)
{
    float b = -a;
    return 2.0 * b;
}

void main()
{
    
    float f = in0;
    float g = func(f);
    out0 = f + g;
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
