// result gl_FragColor f32 1.0 0 0 0
// near 0.05
#pragma
#pragma STDGL invariant(all)
#pragma debug(off)
#pragma optimize(off)

precision mediump float;
highp float out0;
varying float v_val;
void main()
{
    out0 = v_val;
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
