// result gl_FragColor f32 1 0 0 0
// near 0.05
precision highp int;
bool out0;

void main()
{
    const bool a = (false == false) && (true != false) && (1 < 2) && (3 <= 3) && ((1 > 1) != (1 >= 1));
    out0 = a;
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
