#version 320 es
// input pen f32 1 0.5 0.25 0.5 | 0 1 0.5 1 | 0.5 0.5 1 0.25 | 1 0 0 2
// emits 0 1 2 3
// buffer Log f32 0 0 0 0 0 0
precision highp float;
struct Pen { vec3 colour; float width[2]; }; in vec4 pen; const vec2 Way[4] = vec2[](vec2(0.0), vec2(1.0, 0.5), vec2(2.0, 2.0), vec2(3.0, 1.0));
out Line { Pen pen; mat2 turn; flat highp ivec3 id; } line; void main() { line.pen = Pen(pen.xyz, float[](pen.w, pen.w * 0.5)); line.turn = mat2(pen.x, pen.y, -pen.y, pen.x); line.id = ivec3(gl_VertexID % 4, 7, gl_InstanceID); gl_Position = vec4(Way[gl_VertexID % 4] * 2.0, pen.z, 2.0); }
