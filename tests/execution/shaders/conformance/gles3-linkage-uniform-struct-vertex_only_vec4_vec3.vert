#version 300 es
// uniform val.a f32 1.0 2.0 3.0 4.0
// uniform val.b f32 1.0 2.0 3.0

struct Struct {mediump vec4 a; mediump vec3 b;};
uniform Struct val;
out mediump float res;
void main()
{
    res = val.a.x + val.b.y;
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
