#version 100
// input a_in0 f32 1 | 2 | 3
// result gl_FragColor f32 1 0 0 0 | 2 0 0 0 | 3 0 0 0
// near 0.05
precision mediump float;
varying highp float a_in0; highp int in0; highp int out0;
void main()
{
    in0 = int(a_in0);
    int a = in0;
    int i = 0;
    while (bool a = (i < 1))
    {
        i++;
    }
    out0 = a;
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
