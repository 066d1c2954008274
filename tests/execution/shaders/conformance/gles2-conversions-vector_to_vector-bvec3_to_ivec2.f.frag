// input a_in0 f32 1 0 0 | 0 0 0 | 0 1 0 | 1 1 1 | 0 0 0
// result gl_FragColor f32 1 0 0 0 | 0 0 0 0 | 0 1 0 0 | 1 1 0 0 | 0 0 0 0
// near 0.05
precision mediump float;
precision mediump int;

varying highp vec3 a_in0; bvec3 in0; highp ivec2 out0;

void main()
{
    in0 = bvec3(a_in0);
    out0 = ivec2(in0);
    gl_FragColor = vec4(out0, 0.0, 0.0);
}
