// result gl_FragColor f32 8.0 0 0 0
// near 0.05
precision highp float;
highp float out0;

void main()
{
    const mat3 a = mat3(3.0) * mat3(4.0);
    const mat4 b = mat4(a[1][1])*2.0;
    const mat2 c = mat2(b[0][0]) / 3.0;
    out0 = c[0][0]+c[1][0];
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
