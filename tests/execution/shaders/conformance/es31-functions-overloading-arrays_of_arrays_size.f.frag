#version 310 es
// result o_out0 f32 1.0
// near 0.05
precision mediump float;
highp float out0; layout(location = 0) out highp float o_out0;

float func (float f[4][3])
{
    return f[0][0];
}

float func (float f[4][4])
{
    return f[1][1];
}

void main ()
{
    
    float[4][4] x = float[4][4] (    float[4] (0.0, 0.0, -1.0, 1.0),
                                    float[4] (-1.0, 1.0, 0.0, 0.0),
                                    float[4] (0.0, 0.0, -1.0, 1.0),
                                    float[4] (-1.0, 1.0, 0.0, 0.0) );
    out0 = func(x);
    o_out0 = out0;
}
