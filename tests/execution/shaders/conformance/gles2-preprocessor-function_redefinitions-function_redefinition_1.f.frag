// result gl_FragColor f32 3.0 0 0 0
// near 0.05
precision mediump float;
# define FUNC(a,b)        a+b
# define FUNC( a, b)        a+b

highp float out0;
void main()
{
    out0 = FUNC(1.0, 2.0);
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
