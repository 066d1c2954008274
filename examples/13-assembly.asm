// A program written by hand: adds up the numbers from 10 down to 1 and stores the sum in global memory,
// at the address that r1.x holds.
//
// The GPU doesn't wait for results of arithmetic: others can read them four cycles later, branches and
// memory accesses seven. So there are NOPs.

dcl_archtype Quail;
dcl_sm CS;

  mov.s32s32 r0.x, 0;         // the sum
  mov.s32s32 r0.y, 10;        // the next number
  (rpt2)nop;
loop:
  add.s r0.x, r0.x, r0.y;
  add.s r0.y, r0.y, -1;
  (rpt2)nop;
  cmps.s.gt p0.x, r0.y, 0;
  (rpt5)nop;
  br p0.x, loop;
  stg.s32 g[r1.x], r0.x, 1;
  end;
