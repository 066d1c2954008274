#version 310 es
// groups 1 1 1
// buffer I i32 0 1 2 2 3 0 2 3 2 3 0 3 0 0 0 0 1 2 2 0 3 3 2 1 3 0 2 2 3 3 0 2 0 0 3 2 2 1 2 0 2 3 2 3 3 0 0 3 2 0 2 3 3 0 1 0 1 0 1 3 1 2 2 1
// buffer O i32 64 * 0
// result O i32 6 5 4 5 6 7 7 7 4 2 2 3 4 4 4 5 4 2 3 3 3 4 4 6 6 3 3 1 1 1 2 5 6 3 2 0 1 3 4 6 6 3 2 0 2 3 5 6 5 2 2 0 2 3 4 5 7 5 5 3 4 4 5 6
layout(local_size_x=8,local_size_y=8) in;
layout(std430,binding=0) readonly buffer I{int a[];}; layout(std430,binding=1) buffer O{int o[];};
shared int s[8][8];
void main(){ ivec2 g=ivec2(gl_LocalInvocationID.xy); s[g.y][g.x]=a[g.y*8+g.x]; barrier(); int n=0; for(int y=g.y-1;y<=g.y+1;y++) for(int x=g.x-1;x<=g.x+1;x++) if(x<0||y<0||x>7||y>7||s[y][x]==0) n++; o[g.y*8+g.x]=n; }
