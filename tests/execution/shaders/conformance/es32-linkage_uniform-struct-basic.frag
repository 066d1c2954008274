#version 310 es
// result o_out0 f32 3.0
// near 0.05
precision mediump float;
struct Struct {mediump float a; mediump float b;};
uniform Struct val;
in mediump float dummy;
highp float out0; layout(location = 0) out highp float o_out0;
void main()
{
    out0 = val.b + val.a;
    out0 = out0 + dummy;
    out0 = out0 - dummy;
    o_out0 = out0;
}
