// input dEQP_Position f32 0.0 0.0 0.0 1.0
precision mediump float;
attribute highp vec4 dEQP_Position;

varying lowp float x0;

uniform mediump float x1;

attribute mediump float x2;

void main()
{
    x0 = 1.0;
    gl_Position = dEQP_Position;
}
