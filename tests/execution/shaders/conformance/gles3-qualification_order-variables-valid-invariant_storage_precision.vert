#version 300 es
// input dEQP_Position f32 0.0 0.0 0.0 1.0
precision mediump float;
in highp vec4 dEQP_Position;

invariant centroid out lowp float x0;

 out mediump float x1;

 uniform highp float x2;

void main()
{
    x0 = 1.0;
    x1 = 2.0;
    gl_Position = dEQP_Position;
}
