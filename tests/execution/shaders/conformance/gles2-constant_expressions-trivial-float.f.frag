// result gl_FragColor f32 5.0 0 0 0
// near 0.05

            precision highp float;
            highp float out0;

            void main()
            {
                const float a = 5.0;
                out0 = a;
                gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
            }
