// result gl_FragColor f32 7 0 0 0
// near 0.05
precision highp int;
highp int out0;

void main()
{
    const int a = 5-1 + 2*3 - 9/3;
    out0 = a;
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
