// result gl_FragColor f32 1.0 2.0 3.0 4.0
// near 0.05
precision highp float;
highp vec4 out0;

void main()
{
    out0 = vec4(1.0, 2.0, 3.0, 4.0);
    out0.xy *= mat2(1.0, 0.0, 0.0, 1.0);
    gl_FragColor = vec4(out0);
}
