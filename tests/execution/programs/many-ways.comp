#version 310 es
// run --chip q100v1
// groups 1 1 1
// uniform ways i32 3 0 150 2 1
// uniform start i32 7
// buffer Target i32 16 * 0
// result Target i32 -94 -93 -116 -115 -114 -113 -120 -119 -118 -117 -108 -107 -106 -105 -112 -111
// A value comes to each switch by hundreds of ways, and through all of them to an index that the
// invocations share.
layout(local_size_x = 16) in;
layout(std430, binding = 0) writeonly buffer Target { int target[16]; };

uniform int ways[5];
uniform int start;
shared int squares[16];

#define CASES(n)                                       \
  case (n): other += x * (n); break;                   \
  case (n) + 1: other ^= x + (n); break;               \
  case (n) + 2: other -= x * x + (n); break;           \
  case (n) + 3: other = other * (n) + x; break;
#define MORE(n) CASES(n) CASES((n) + 4) CASES((n) + 8) CASES((n) + 12) CASES((n) + 16)
#define SWITCH(row)                                    \
  switch (ways[row]) {                                 \
    MORE(1) MORE(21) MORE(41) MORE(61) MORE(81)        \
    MORE(101) MORE(121) MORE(141) MORE(161) MORE(181)  \
    case 0: x = start + (row); break;                  \
  }

void main() {
  int id = int(gl_LocalInvocationIndex), x = start, other = id;
  squares[id] = id * id;
  barrier();
  SWITCH(0) SWITCH(1) SWITCH(2) SWITCH(3) SWITCH(4)
  target[id] = squares[x] + other;
}
