#version 310 es
// The last block of this shader gets nothing but copies. The copies in front of its branch are compared with them.
//
// run -O0 --chip p1250v1
// run
//
//   buffer Made i32 0
//   result Made i32 -1

layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Made { int made[]; };

int left;
int right;
int ways[5];

int walk() {
  --right;
  switch (0) {
  case 0:
    right--;
  }
  return right++;
}

int work() {
  int i = 0;
  while (i++ < 4) {
    switch (--ways[0]) {
    case 3:
      if (1 >= 2 || left >= 3)
        continue;
      switch (walk() & 3) {
      default: {}
      case 1:
      case 2: {
        walk();
      }
      case 3: {
        left &= 3;
      }
      case 0: {
        walk();
      }
      }
    }
  }
  return -1;
}

void main() { made[0] = work(); }
