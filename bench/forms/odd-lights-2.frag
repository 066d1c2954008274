#version 310 es
// texture t 2x2  0.2 0 0 1 | 0.6 1 0 1 | 0.4 0 1 1 | 0.8 1 1 1
// input p f32 0.25 0.35
// near 0.01
// result c f32 0 0 0 1
// uniform L[0] f32 1 2 3 4
precision highp float;
uniform sampler2D t; in vec2 p; out vec4 c; uniform vec4 L[64],K[64];
float h(vec2 q){ return fract(sin(dot(q,vec2(12.98,78.2)))*43.5); }
float no(vec2 x){ vec2 i=floor(x),f=fract(x); return mix(mix(h(i),h(i+vec2(1,0)),f.x),mix(h(i+vec2(0,1)),h(i+vec2(1,1)),f.x),f.y); }
void main(){ vec3 s=vec3(0); for(int i=0;i<17;i++){ vec3 d=L[i].xyz-vec3(p,0); s+=K[i].rgb*L[i].w/dot(d,d); } c=vec4(s,1); }
