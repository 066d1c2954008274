#version 320 es
// result a f32 4.734 9.006 3.961 7.147 | 4.423 5.847 4.795 5.186 | 9.789 11.887 10.043 6.766 | 10.641 9.792 4.677 9.682
// result b f32 2.107 2.641 1.522 1.932 | 2.021 3.22 3.802 3.192 | 3.999 4.517 4.963 4.619 | 3.186 2.403 4.168 3.303
// result c f32 5.259 3.964 3.162 4.856 | 6.622 5.704 5.352 5.863 | 9.864 9.657 6.347 6.66 | 6.217 6.407 5.504 6.614
// result e f32 2.852 1.317 3.979 5.715 | 4.556 4.399 4.592 6.593 | 2.759 2.19 3.989 2.814 | 2.695 2.695 4.353 4.074
// near 0.03
precision mediump float;

uniform mediump sampler3D box; uniform mediump samplerCube sky; uniform mediump samplerCubeArray skies; uniform mediump sampler2DArray pages; uniform mediump sampler2D page;
vec4 all3(mediump vec3 p, mediump float l) {
  return textureLod(box, p, l) + 2.0 * textureLodOffset(box, p, l, ivec3(1, 0, -1)) + textureProjLod(box, vec4(p * 2.0, 2.0), l) + texelFetch(box, ivec3(p * vec3(4.0, 2.0, 3.0)), int(l)) * 2.0
    + texelFetchOffset(box, ivec3(1, 0, 1), int(l), ivec3(-1, 1, 1)) + textureGrad(box, p, vec3(0.5, 0.0, 0.0), vec3(0.0)) + textureGradOffset(box, p, vec3(0.0), vec3(0.0, 1.0, 0.0), ivec3(0, -1, 1))
    + textureProjGrad(box, vec4(p * 4.0, 4.0), vec3(0.0), vec3(0.25, 0.0, 0.0));
}
vec4 cubes(mediump vec3 d, mediump float l, mediump float layer) {
  return textureLod(sky, d, l) + 2.0 * textureLod(skies, vec4(d, layer), l) + textureLod(skies, vec4(-d, 1.0 - layer), 0.0);
}
vec4 flats(mediump vec2 p, mediump float l, mediump float layer) {
  return textureLod(pages, vec3(p, layer), l) + textureLodOffset(pages, vec3(p, layer), l, ivec2(-1, 1)) * 2.0 + textureProjLodOffset(page, vec3(p * 2.0, 2.0), l, ivec2(1, 1))
    + textureProjLod(page, vec4(p * 2.0, 7.0, 2.0), l) + texelFetchOffset(pages, ivec3(2, 1, 1), int(l), ivec2(1, -1)) + textureGradOffset(pages, vec3(p, 2.0), vec2(0.5, 0.0), vec2(0.0, 0.25), ivec2(0, -1))
    + textureProjGradOffset(page, vec3(p * 0.5, 0.5), vec2(0.0), vec2(0.5), ivec2(-1, -1));
}
vec4 gathers(mediump vec2 p, mediump vec3 d, mediump float layer) {
  ivec2 o[4] = ivec2[](ivec2(0), ivec2(1, 0), ivec2(-1, 1), ivec2(0, -2));
  return textureGather(page, p) + 2.0 * textureGather(pages, vec3(p, layer), 2) + 4.0 * textureGatherOffset(pages, vec3(p, layer), ivec2(1, -1), 1) + textureGatherOffsets(page, p, ivec2[](ivec2(0), ivec2(1, 0), ivec2(-1, 1), ivec2(0, -2)), 3);
}
layout(points) in; layout(points, max_vertices = 2) out; in V { highp vec3 p, d; highp vec2 s; } o[]; out vec4 a, b, c, e;
void main() { vec3 p = o[0].p, d = o[0].d; vec2 s = o[0].s; for (int i = 0; i < 2; ++i) { a = all3(p, s.x); b = cubes(d, s.x, s.y); c = flats(p.xy, s.x, s.y); e = gathers(p.xy, d, s.y); gl_Position = a; EmitVertex(); } }
