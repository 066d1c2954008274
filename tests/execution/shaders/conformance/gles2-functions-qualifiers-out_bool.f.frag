// input a_in0 f32 1 | 0
// result gl_FragColor f32 0 0 0 0 | 1 0 0 0
// near 0.05
precision mediump float;
varying highp float a_in0; bool in0; bool out0;

void func (out bool a)
{
    a = false;
}

void main()
{
    in0 = bool(a_in0);
    bool f = true;
    func(f);
    out0 = (in0 == f);
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
