// result gl_FragColor f32 0.0 0 0 0
// near 0.05
precision mediump float;
highp float out0;

#
# // comment
/*sfd*/        # /* */

void main()
{
    out0 = 0.0;
    gl_FragColor = vec4(out0, 0.0, 0.0, 0.0);
}
