// result gl_FragColor f32 1.0 0 0 0
// near 0.05
precision mediump float;
highp float out0;
invariant varying float v_val;
void main()
{
    out0 = v_val;
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
