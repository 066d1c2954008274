#version 310 es
// result o_out0 f32 3.0
// near 0.05
precision mediump float;
struct Struct {mediump vec4 a; mediump float b;};
uniform Struct val;
highp float out0; layout(location = 0) out highp float o_out0;
in mediump float res;
void main()
{            out0 = res + val.b;
    o_out0 = out0;
}
