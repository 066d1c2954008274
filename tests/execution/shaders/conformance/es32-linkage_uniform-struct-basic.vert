#version 310 es
// uniform val.a f32 1.0
// uniform val.b f32 2.0

struct Struct {mediump float a; mediump float b;};
uniform Struct val;
out mediump float dummy;
void main()
{
    dummy = val.a + val.b;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
