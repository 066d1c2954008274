; RUN: zgpu-run -run-pass=MemoryCopies %s | FileCheck %s

; All loads come first; what the alignment doesn't allow is copied by bytes.
; CHECK-LABEL: @short(
; CHECK: load <4 x i32>, {{.*}} align 4
; CHECK: load <2 x i32>, {{.*}} align 4
; CHECK: load i16, {{.*}} align 2
; CHECK: load i8, {{.*}} align 1
; CHECK: store <4 x i32>
; CHECK: store <2 x i32>
; CHECK: store i16
; CHECK: store i8
; CHECK-NOT: memcpy
; CHECK: load i8
; CHECK-NEXT: {{.*}} getelementptr
; CHECK: load i8
; CHECK: store i8
; CHECK: store i8
define void @short(i8 addrspace(1)* %to, i8 addrspace(1)* %from) {
  call void @llvm.memcpy.p1i8.p1i8.i32(i8 addrspace(1)* align 4 %to, i8 addrspace(1)* align 16 %from, i32 27, i1 false)
  call void @llvm.memmove.p1i8.p1i8.i32(i8 addrspace(1)* %to, i8 addrspace(1)* %from, i32 2, i1 false)
  ret void
}

; CHECK-LABEL: @fill(
; CHECK: store <4 x i32> <i32 117901063, i32 117901063, i32 117901063, i32 117901063>
; CHECK-NEXT: getelementptr
; CHECK: store i32 117901063
; CHECK: loop.body.mem:
; CHECK: store <4 x i32>
; CHECK: br i1
; CHECK: loop.body.mem{{[0-9]+}}:
; CHECK: store i8
define void @fill(i8 addrspace(1)* %to, i8 %value, i32 %length) {
  call void @llvm.memset.p1i8.i32(i8 addrspace(1)* align 16 %to, i8 7, i32 20, i1 false)
  call void @llvm.memset.p1i8.i32(i8 addrspace(1)* align 16 %to, i8 %value, i32 %length, i1 false)
  ret void
}

; Long copies go round a loop, long moves and volatile copies stay for later.
; CHECK-LABEL: @long(
; CHECK: loop.body.mem:
; CHECK-COUNT-4: load <4 x i32>
; CHECK-COUNT-4: store <4 x i32>
; CHECK: icmp ult i32 %{{.*}}, 15
; CHECK: load <4 x i32>
; CHECK: store <4 x i32>
; CHECK: call void @llvm.memmove
; CHECK: call void @llvm.memcpy
define void @long(i8 addrspace(1)* %to, i8 addrspace(1)* %from) {
  call void @llvm.memcpy.p1i8.p1i8.i32(i8 addrspace(1)* align 4 %to, i8 addrspace(1)* align 4 %from, i32 976, i1 false)
  call void @llvm.memmove.p1i8.p1i8.i32(i8 addrspace(1)* align 4 %to, i8 addrspace(1)* align 4 %from, i32 976, i1 false)
  call void @llvm.memcpy.p1i8.p1i8.i32(i8 addrspace(1)* align 4 %to, i8 addrspace(1)* align 4 %from, i32 8, i1 true)
  ret void
}

declare void @llvm.memcpy.p1i8.p1i8.i32(i8 addrspace(1)*, i8 addrspace(1)*, i32, i1)
declare void @llvm.memmove.p1i8.p1i8.i32(i8 addrspace(1)*, i8 addrspace(1)*, i32, i1)
declare void @llvm.memset.p1i8.i32(i8 addrspace(1)*, i8, i32, i1)
