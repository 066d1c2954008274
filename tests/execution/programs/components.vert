#version 320 es
// input at f32 3 4
in vec2 at;
out Pair {
  layout(location = 0, component = 0) vec2 first;
  layout(location = 0, component = 2) vec2 second;
} pair;
void main() {
  pair.first = at, pair.second = at * 2.0;
  gl_Position = vec4(0.0);
}
