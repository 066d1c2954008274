#version 300 es
// input in0 i32 13 | 5 | 3 | 1 | 14 | 12 | 9 | 8 | 7 | 10
// result o_out0 f32 0.468418 | 0.886325 | 0.625848 | -0.419144 | 0.091143 | -0.549422 | -0.818481 | 0.844853 | -0.916329 | -0.430844
// near 0.05
precision mediump float;

flat in highp int in0; highp float out0; layout(location = 0) out highp float o_out0;

void main()
{
    const float array[16] = float[](
    0.820844,
    -0.419144,
    -0.977806,
    0.625848,
    -0.879658,
    0.886325,
    0.920155,
    -0.916329,
    0.844853,
    -0.818481,
    -0.430844,
    -0.102321,
    -0.549422,
    0.468418,
    0.091143,
    -0.391751);

    
    out0 = array[in0];
    o_out0 = out0;
}
