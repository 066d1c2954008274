#version 310 es
// groups 1 1 1
// buffer O i32 2 0 2 1 2 0 0 1 2 1 1 2 1 2 0 0 1 0 0 0 1 2 1 1 0 0 2 1 1 0 1 1 2 0 1 2 1 0 1 0 0 1 1 0 2 2 1 0 2 1 1 0 2 0 0 1 0 0 0 2 1 2 1 1
// result O i32 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0
layout(std430, binding = 0) buffer O { int o[]; }; shared int s[70];
layout(local_size_x=64) in;
void main() { int l = int(gl_LocalInvocationIndex), c = o[l]; s[l] = c; if(l<6) s[l+64]=0; barrier(); o[l] = s[l+1] == c && s[l+2] == c && s[l+3] == c && s[l+4]==c ? 1 : 0; }
