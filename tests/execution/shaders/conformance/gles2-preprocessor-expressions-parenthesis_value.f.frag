// result gl_FragColor f32 1.0 0 0 0
// near 0.05
precision mediump float;
highp float out0;
void main()
{
    #define VAL ((  (4   ) )  )
    out0 = 0.0;
    #if VAL >= 4
        out0 = 1.0;
    #endif
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
