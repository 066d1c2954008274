#version 300 es
#pragma
#pragma STDGL invariant(all)
#pragma debug(off)
#pragma optimize(off)


void main()
{
    gl_Position = vec4(0.0, 0.0, 0.0, 1.0);
}
