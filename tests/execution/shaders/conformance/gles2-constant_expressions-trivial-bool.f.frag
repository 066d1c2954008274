// result gl_FragColor f32 1 0 0 0
// near 0.05
precision highp float;
bool out0;

void main()
{
    const bool a = true;
    out0 = a;
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
