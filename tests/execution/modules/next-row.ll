; A row of a table, read with indices that lead into the next one, in a kernel of 2,000 blocks that
; waits for a lock.
;
;   int table[2][3] = {{a, b, c}, {41, 42, 43}};
;   out[0] = table[0][b + 2]; out[1] = table[0][5];
;
; run --all
; kernel k
; pointer 0 i32 0 0 0
; result 0 i32 42 43 0
; pointer 1 i32 5 2 9

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(i32 addrspace(1)* %out, i32 addrspace(1)* %in) "kernel" {
  %table = alloca [2 x [3 x i32]]
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %lock = getelementptr i32, i32 addrspace(1)* %out, i32 2
  br label %try

try:
  %was = atomicrmw xchg i32 addrspace(1)* %lock, i32 1 acquire
  %is.taken = icmp ne i32 %was, 0
  br i1 %is.taken, label %try, label %work

work:
  %in.1 = getelementptr i32, i32 addrspace(1)* %in, i32 1
  %in.2 = getelementptr i32, i32 addrspace(1)* %in, i32 2
  %a = load i32, i32 addrspace(1)* %in
  %b = load i32, i32 addrspace(1)* %in.1
  %c = load i32, i32 addrspace(1)* %in.2
  %row.0 = getelementptr [2 x [3 x i32]], [2 x [3 x i32]]* %table, i32 0, i32 0
  %row.1 = getelementptr [2 x [3 x i32]], [2 x [3 x i32]]* %table, i32 0, i32 1
  store [3 x i32] [i32 41, i32 42, i32 43], [3 x i32]* %row.1
  %row.0.0 = getelementptr [3 x i32], [3 x i32]* %row.0, i32 0, i32 0
  %row.0.1 = getelementptr [3 x i32], [3 x i32]* %row.0, i32 0, i32 1
  %row.0.2 = getelementptr [3 x i32], [3 x i32]* %row.0, i32 0, i32 2
  store i32 %a, i32* %row.0.0
  store i32 %b, i32* %row.0.1
  store i32 %c, i32* %row.0.2
  %next = add i32 %b, 2
  %beyond = getelementptr [3 x i32], [3 x i32]* %row.0, i32 0, i32 %next
  %last = getelementptr [3 x i32], [3 x i32]* %row.0, i32 0, i32 5
  %x = load i32, i32* %beyond
  %y = load i32, i32* %last
  %out.1 = getelementptr i32, i32 addrspace(1)* %out, i32 1
  store i32 %x, i32 addrspace(1)* %out
  store i32 %y, i32 addrspace(1)* %out.1
  call void @check1000(i32 addrspace(1)* %out)
  store atomic i32 0, i32 addrspace(1)* %lock release, align 4
  ret void
}

define internal void @check1000(i32 addrspace(1)* %out) {
  call void @check100(i32 addrspace(1)* %out)
  call void @check100(i32 addrspace(1)* %out)
  call void @check100(i32 addrspace(1)* %out)
  call void @check100(i32 addrspace(1)* %out)
  call void @check100(i32 addrspace(1)* %out)
  call void @check100(i32 addrspace(1)* %out)
  call void @check100(i32 addrspace(1)* %out)
  call void @check100(i32 addrspace(1)* %out)
  call void @check100(i32 addrspace(1)* %out)
  call void @check100(i32 addrspace(1)* %out)
  ret void
}

define internal void @check100(i32 addrspace(1)* %out) {
  call void @check10(i32 addrspace(1)* %out)
  call void @check10(i32 addrspace(1)* %out)
  call void @check10(i32 addrspace(1)* %out)
  call void @check10(i32 addrspace(1)* %out)
  call void @check10(i32 addrspace(1)* %out)
  call void @check10(i32 addrspace(1)* %out)
  call void @check10(i32 addrspace(1)* %out)
  call void @check10(i32 addrspace(1)* %out)
  call void @check10(i32 addrspace(1)* %out)
  call void @check10(i32 addrspace(1)* %out)
  ret void
}

define internal void @check10(i32 addrspace(1)* %out) {
  call void @check(i32 addrspace(1)* %out)
  call void @check(i32 addrspace(1)* %out)
  call void @check(i32 addrspace(1)* %out)
  call void @check(i32 addrspace(1)* %out)
  call void @check(i32 addrspace(1)* %out)
  call void @check(i32 addrspace(1)* %out)
  call void @check(i32 addrspace(1)* %out)
  call void @check(i32 addrspace(1)* %out)
  call void @check(i32 addrspace(1)* %out)
  call void @check(i32 addrspace(1)* %out)
  ret void
}

define internal void @check(i32 addrspace(1)* %out) {
  %old = load i32, i32 addrspace(1)* %out
  %is.wrong = icmp eq i32 %old, 7
  br i1 %is.wrong, label %wrong, label %right
wrong:
  store i32 8, i32 addrspace(1)* %out
  br label %right
right:
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
