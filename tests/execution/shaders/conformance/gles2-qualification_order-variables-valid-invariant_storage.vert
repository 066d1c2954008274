// input dEQP_Position f32 0.0 0.0 0.0 1.0
precision mediump float;
attribute highp vec4 dEQP_Position;

invariant varying float x0;

 uniform float x1;

 attribute float x2;

void main()
{
    x0 = 1.0;
    gl_Position = dEQP_Position;
}
