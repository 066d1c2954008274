#version 300 es
precision mediump float;
layout(location = 0) out mediump vec4 dEQP_FragColor;

 smooth centroid in float x0;

 flat in float x1;

 uniform float x2;

void main()
{
    float result = (x0 + x1 + x2) / 3.0;
    dEQP_FragColor = vec4(result, result, result, 1.0);
}
