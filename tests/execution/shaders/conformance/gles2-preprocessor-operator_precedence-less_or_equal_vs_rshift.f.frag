// result gl_FragColor f32 1.0 0 0 0
// near 0.05

    #if ( 8 <= 3 >> 2 ) == 0
    #define VAL 1.0
    #else
    #define VAL 0.0
    #endif
            precision mediump float;
            highp float out0;
            void main()
            {
                out0 = VAL;
                gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
            }
