#version 310 es
// uniform val.a f32 1.0 2.0 3.0 4.0
// uniform val.b f32 1.0 2.0 3.0

struct Struct {mediump vec4 a; mediump vec3 b;};
uniform Struct val;
void main()
{
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
