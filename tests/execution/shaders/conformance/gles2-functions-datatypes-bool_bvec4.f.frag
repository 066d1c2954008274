// input a_in0 f32 1 1 1 0 | 0 0 1 1 | 1 0 0 1
// result gl_FragColor f32 0 0 0 0 | 1 0 0 0 | 1 0 0 0
// near 0.05
precision mediump float;
varying highp vec4 a_in0; bvec4 in0; bool out0;

bool func (bvec4 a)
{
    return ((a.x == a.y) == (a.z == a.w));
}

void main()
{
    in0 = bvec4(a_in0);
    out0 = func(in0);
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
