#version 320 es
// Of a vector that all invocations share, either all parts are computed once or none.
// run --chip n100v1 -O1 --option DisableCBCaching=1 --option EnableUGPR=1
// uniform p i32 0 -2 5 5000 -3 17 1 0 17 1 -3 5000
// buffer Found i32 77
// result Found i32 0
// uniform B2 i32 1172967424 1159991296 1152278528 1154809856 1145339904 1163493376 1145274368 1175438336
layout(local_size_x = 1) in;
uniform int p[12];
layout(std430, binding = 0) buffer Found { int result; };
layout(std140, column_major, binding = 2) uniform B2 {
  mat2x4 b2_0;
};
void main() {
  int found = 0;
  mat2x4 v1 = b2_0;
  v1[0][1] = float((p[9] + 7389));
  if (floatBitsToUint(v1[0][3]) != 1154809856u && found == 0) found = 1;
  mat2x4 v4 = b2_0;
  v4[0][1] = float((p[7] + 978));
  if (floatBitsToUint(v4[0][2]) != 1152278528u && found == 0) found = 7;
  mat2x4 v7 = b2_0;
  v7[0][2] = float((p[9] + 7689));
  v7[1][3] = float((p[9] + 5005));
  if (floatBitsToUint(v7[0][0]) != 1172967424u && found == 0) found = 10;
  if (floatBitsToUint(b2_0[1][3]) != 1175438336u && found == 0) found = 13;
  if (floatBitsToUint(b2_0[0][(p[3] - 4999)]) != 1159991296u && found == 0) found = 14;
  if (floatBitsToUint(b2_0[1][(p[5] - 14)]) != 1175438336u && found == 0) found = 15;
  mat2x4 v9 = b2_0;
  if (floatBitsToUint(v9[0][1]) != 1159991296u && found == 0) found = 16;
  v9[1][2] = float((p[11] - 3514));
  result = found;
}
