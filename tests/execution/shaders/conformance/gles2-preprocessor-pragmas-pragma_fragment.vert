precision mediump float;

varying float v_val;
void main()
{
    v_val = 1.0;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
