#version 310 es
// Behaviour of guards: a byte code with a stack, and a machine of states that runs it.
// groups 2 1 1
// uniform u_tick i32 17
// buffer Program i32 0x40e030e 0x50d0007 0x12 0x0 0x300020e 0x1010e03 0x932000a 0x12110f0d 0xf000030e 0xb020e02 0x5070004 0x12030f0a
// buffer Agents i32 4 0 54 -12 4 0 26 -53 3 2 83 660 1 0 66 3 2 0 31 950 5 2 5 -140 1 4 45 -219 3 2 86 -463 3 1 87 -380 5 2 17 -65 1 3 78 -232 0 4 0 -518 1 1 38 98 2 1 40 365 4 3 55 -38 0 4 41 728
// result Agents i32 2 0 57 0 0 -6 41 147778251 2 -4 68 0 2 -1 66 128 4 -6 23 29811644 5 1 5 0 1 2 45 1169297711 2 -4 79 0 2 -5 68 128 5 1 17 0 1 1 78 2144490577 2 1 0 0 2 -1 38 64 2 -5 40 64 2 1 58 96 1 1 41 -2115754512
precision highp int;
precision highp float;
layout(local_size_x = 8) in;
struct Agent { int state, timer, health, memory; };
layout(std430, binding = 0) readonly buffer Program { uint code[]; };
layout(std430, binding = 1) buffer Agents { Agent agents[16]; };
uniform int u_tick;

const int IDLE = 0, PATROL = 1, CHASE = 2, ATTACK = 3, FLEE = 4, DEAD = 5;
const uint PUSH = 0u, ADD = 1u, SUB = 2u, MUL = 3u, DIV = 4u, MOD = 5u, AND = 6u, XOR = 7u, SHL = 8u, LESS = 9u, DUP = 10u,
           SWAP = 11u, JUMP = 12u, JUMPZ = 13u, LOAD = 14u, STORE = 15u, SELECT = 16u, NEG = 17u, HALT = 18u;

int fetch(int pc) { return int(code[pc >> 2] >> ((pc & 3) << 3) & 0xffu); }

int run(int pc, inout Agent me) {
    int stack[8], sp = 0, steps = 0;
    for (int i = 0; i < 8; ++i) stack[i] = 0;
    while (steps++ < 100) {
        uint op = uint(fetch(pc++));
        int a, b;
        switch (op) {
        case PUSH: stack[sp++ & 7] = (fetch(pc++) << 24) >> 24; break;
        case ADD: case SUB: case MUL: case DIV: case MOD: case AND: case XOR: case SHL: case LESS:
            b = stack[--sp & 7];
            a = stack[--sp & 7];
            switch (op) {
            case ADD: a += b; break;
            case SUB: a -= b; break;
            case MUL: a *= b; break;
            case DIV: a = b != 0 ? a / b : 0; break;
            case MOD: a = b > 0 && a >= 0 ? a % b : a; break;
            case AND: a &= b; break;
            case XOR: a ^= b; break;
            case SHL: a <<= b & 31; break;
            default: a = int(a < b);
            }
            stack[sp++ & 7] = a;
            break;
        case DUP: a = stack[(sp - 1) & 7]; stack[sp++ & 7] = a; break;
        case SWAP: a = stack[(sp - 1) & 7]; stack[(sp - 1) & 7] = stack[(sp - 2) & 7]; stack[(sp - 2) & 7] = a; break;
        case JUMP: pc = fetch(pc); continue;
        case JUMPZ: a = stack[--sp & 7]; pc = a == 0 ? fetch(pc) : pc + 1; continue;
        case LOAD: switch (fetch(pc++)) {
            case 0: a = me.state; break;
            case 1: a = me.timer; break;
            case 2: a = me.health; break;
            case 3: a = me.memory; break;
            default: a = u_tick;
            } stack[sp++ & 7] = a; break;
        case STORE: a = stack[--sp & 7]; if (fetch(pc++) == 1) me.timer = a; else me.memory = a; break;
        case SELECT: a = stack[--sp & 7]; b = stack[--sp & 7]; if (a != 0) stack[(sp - 1) & 7] = b; break;
        case NEG: stack[(sp - 1) & 7] = -stack[(sp - 1) & 7]; break;
        case HALT: return stack[(sp - 1) & 7];
        default: return -1;
        }
    }
    return -2;
}

void main() {
    int id = int(gl_GlobalInvocationID.x);
    Agent me = agents[id];
    for (int turn = 0; turn < 6; ++turn) {
        int value = run(me.state * 16 % 48, me);
        bool near = (value & 3) == 1;
        --me.timer;
        switch (me.state) {
        case IDLE:
            if (me.timer > 0) break;
            me.timer = 3;
            // goes on as if on patrol
        case PATROL:
            me.state = near ? CHASE : me.timer <= 0 ? IDLE : PATROL;
            break;
        case CHASE:
            if (value < 0) { me.state = FLEE; me.timer += 2; continue; }
            me.state = near ? ATTACK : CHASE;
            break;
        case ATTACK:
            me.health -= 7 + (value & 15);
            if (me.health < 20) me.state = FLEE;
            else if (!near) me.state = CHASE;
            break;
        case FLEE:
            if (me.health <= 0) { me.state = DEAD; break; }
            me.health += 3;
            if (me.health > 40) me.state = PATROL;
            break;
        case DEAD:
            agents[id] = me;
            return;
        }
        me.memory = me.memory * 31 + value;
    }
    agents[id] = me;
}
