#version 320 es
// Linked alone, both stages count the places of patch variables that nobody reads.
// run --all --separate
// input p f32 1 2 3 1
in highp vec4 p; void main() { gl_Position = p; }
