; RUN: zgpu-run -run-pass=dead-stores %s | FileCheck %s

target triple = "q100v1-mobile-win32"

@out = addrspace(1) global [16 x i32] zeroinitializer

declare void @llvm.zgpu.kill(i1)

; The second store writes both words of the first two.
; CHECK-LABEL: @overwritten
; CHECK-NOT: store i32
; CHECK: store <2 x i32>
; CHECK-NEXT: ret
define void @overwritten(i32 addrspace(1)* %p, <2 x i32> %v) {
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %both = bitcast i32 addrspace(1)* %p to <2 x i32> addrspace(1)*
  store i32 1, i32 addrspace(1)* %p
  store i32 2, i32 addrspace(1)* %q
  store <2 x i32> %v, <2 x i32> addrspace(1)* %both
  ret void
}

; Two halves together write the whole, on both ways.
; CHECK-LABEL: @halves
; CHECK-NOT: store <2 x i32>
; CHECK: ret
define void @halves(i32 addrspace(1)* %p, <2 x i32> %v, i1 %c) {
  %q = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %both = bitcast i32 addrspace(1)* %p to <2 x i32> addrspace(1)*
  store <2 x i32> %v, <2 x i32> addrspace(1)* %both
  store i32 1, i32 addrspace(1)* %p
  br i1 %c, label %then, label %else
then:
  store i32 2, i32 addrspace(1)* %q
  ret void
else:
  store i32 3, i32 addrspace(1)* %q
  ret void
}

; One way leaves the first store as it is, a fiber may end before the second one, and somebody may
; read through another pointer.
; CHECK-LABEL: @seen
; CHECK: store i32 1
; CHECK: store i32 2
; CHECK: store i32 3
; CHECK: store volatile i32 4
; CHECK: store volatile i32 5
; CHECK: store i32 6
define i32 @seen(i32 addrspace(1)* %p, i32 addrspace(1)* %q, i1 %c) {
  store i32 1, i32 addrspace(1)* %p
  %read = load i32, i32 addrspace(1)* %q
  store i32 2, i32 addrspace(1)* %p
  call void @llvm.zgpu.kill(i1 %c)
  store i32 3, i32 addrspace(1)* %p
  br i1 %c, label %then, label %end
then:
  store volatile i32 4, i32 addrspace(1)* %p
  store volatile i32 5, i32 addrspace(1)* %p
  br label %end
end:
  store i32 6, i32 addrspace(1)* %q
  ret i32 %read
}

; The address is another one in each round.
; CHECK-LABEL: @rounds
; CHECK: store i32 1
; CHECK: store i32 2
define void @rounds(i32 addrspace(1)* %p, i32 %n) {
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %between ]
  %at = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  %isOdd = trunc i32 %i to i1
  br i1 %isOdd, label %write, label %between
write:
  store i32 1, i32 addrspace(1)* %at
  br label %between
between:
  %next = add i32 %i, 1
  %more = icmp slt i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  store i32 2, i32 addrspace(1)* %at
  ret void
}

; What the function keeps for itself: nothing reads the array behind the last store.
; CHECK-LABEL: @variable
; CHECK: store i32 1
; CHECK-NOT: store i32 2
; CHECK-NOT: memset
; CHECK: ret
define i32 @variable(i32 %i) {
  %array = alloca [4 x i32]
  %unread = alloca [4 x i32]
  %at = getelementptr [4 x i32], [4 x i32]* %array, i32 0, i32 %i
  %first = getelementptr [4 x i32], [4 x i32]* %array, i32 0, i32 0
  %bytes = bitcast [4 x i32]* %unread to i8*
  call void @llvm.memset.p0i8.i32(i8* %bytes, i8 0, i32 16, i1 false)
  store i32 1, i32* %at
  %read = load i32, i32* %first
  store i32 2, i32* %at
  ret i32 %read
}

declare void @llvm.memset.p0i8.i32(i8*, i8, i32, i1)

; CHECK-LABEL: @back
; CHECK-NEXT: load i32, i32 addrspace(1)* %q
; CHECK-NEXT: store i32 1
; CHECK-NEXT: store i32 %b
; CHECK-NEXT: ret
define void @back(i32 addrspace(1)* %p, i32 addrspace(1)* %q) {
  %a = load i32, i32 addrspace(1)* %p
  store i32 %a, i32 addrspace(1)* %p
  %b = load i32, i32 addrspace(1)* %q
  store i32 1, i32 addrspace(1)* %p
  store i32 %b, i32 addrspace(1)* %q
  ret void
}

; A mark of the combiner's: this never runs.
; CHECK-LABEL: @undefined
; CHECK-NEXT: ret
define void @undefined() {
  store float poison, float addrspace(8388613)* null
  ret void
}
