#version 310 es
// result o_out0 f32 3.0
// near 0.05
precision mediump float;
struct Struct {mediump vec4 a; mediump vec3 b;};
uniform Struct val;
highp float out0; layout(location = 0) out highp float o_out0;
void main()
{            out0 = val.a.x + val.b.y;
    o_out0 = out0;
}
