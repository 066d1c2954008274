// result gl_FragColor f32 2.19 0 0 0
// near 0.05
precision highp float;
highp float out0;

void main()
{
    const float a = 6.0/3.5 + 1.8*2.6 - 4.2;
    out0 = a;
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
