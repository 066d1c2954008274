// result gl_FragColor f32 1.0 0 0 0
// near 0.05
precision mediump float;
highp float out0;

float func (float f[3])
{
    return f[0];
}

float func (float f[4])
{
    return f[1];
}

void main ()
{
    
    float x[4];
    x[0] = -1.0;
    x[1] = 1.0;
    x[2] = x[3] = 0.0;
    out0 = func(x);
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
