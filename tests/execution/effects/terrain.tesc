#version 320 es
precision highp float;
layout(vertices = 4) out;
layout(std140) uniform Terrain { float size; float height; float step_; mat4 camera; vec2 target; };
in Tile { vec2 at; float level; } tile[];
out Corner { vec2 uv; vec4 bounds; } corner[];
patch out vec4 levels;
patch out Info { mediump float inner[2]; int number; } info;
float edge(int a, int b) { return max(tile[a].level, tile[b].level) + float(a + b); }
void main() {
  int i = min(gl_InvocationID, 2), next = (i + 1) % 3;
  corner[gl_InvocationID].uv = tile[i].at / size * float(gl_InvocationID + 1);
  corner[gl_InvocationID].bounds = vec4(min(tile[i].at, tile[next].at), max(tile[i].at, tile[next].at));
  gl_out[gl_InvocationID].gl_Position = gl_in[i].gl_Position + vec4(gl_InvocationID);
  levels[gl_InvocationID] = edge(i, next);
  barrier();
  gl_TessLevelOuter[gl_InvocationID] = levels[(gl_InvocationID + 1) & 3];
  if (gl_InvocationID < 2) {
    gl_TessLevelInner[gl_InvocationID] = 0.5 * (levels[gl_InvocationID] + levels[gl_InvocationID + 2]);
    info.inner[gl_InvocationID] = gl_TessLevelInner[gl_InvocationID];
  }
  if (gl_InvocationID == 3) info.number = gl_PatchVerticesIn * 100 + int(corner[1].uv.x * 16.0);
}
