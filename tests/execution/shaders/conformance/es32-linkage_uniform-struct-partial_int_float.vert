#version 310 es
// uniform val.a f32 1.0
// uniform val.b i32 2

struct Struct {mediump float a; mediump int b;};
uniform Struct val;
out mediump float res;
void main()
{
    res = val.a;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
