#version 320 es
// Texels of medium integer textures have 16 bits.
// run --all
// run --chip n100v1 --option EnableInitialTexture=1
// texture numbers 2x1 9.80908925027372e-45 0 0 0 | 5.605193857299268e-45 0 0 0
// input place f32 0.25 0.5 | 0.75 0.5
// result square i32 49 | 16
precision mediump float;
precision mediump int;
uniform mediump isampler2D numbers; // 7 and 4
in highp vec2 place;
out mediump int square;
void main() {
  int number = texture(numbers, place).x;
  square = number * number;
}
