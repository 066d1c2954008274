; RUN: zgpu-run -run-pass=ZGPUBreakComplexExpr %s | FileCheck %s
; RUN: sed 's/i32 7, i32 7/i32 7, i32 15/' %s | zgpu-run -run-pass=ZGPUBreakComplexExpr - | FileCheck %s --check-prefix=GRAPHICS
; RUN: sed 's/^;LARGEMARK //' %s | zgpu-run -run-pass=ZGPUBreakComplexExpr - | FileCheck %s --check-prefix=LARGE
; RUN: zgpu-run -chip=p1100v1_64 -run-pass=ZGPUBreakComplexExpr %s | FileCheck %s --check-prefix=KITE
;
; Pointers of 64 bits are moved by distances of 32.

target datalayout = "e-p0:32:32-p1:64:64-p2:32:32-p3:32:32-p4:64:64"
target triple = "q100v1_64-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; A constant that only an access needs stays apart; it has room there.
; CHECK-LABEL: define float @elements
; CHECK: [[AT:%.*]] = shl i32 %i, 3
; CHECK: [[DISTANCE:%.*]] = inttoptr i32 [[AT]] to float addrspace(1)*
; CHECK: [[MOVED:%.*]] = call float addrspace(1)* @llvm.zgpu.calc.addr.{{.*}}, float addrspace(1)* [[DISTANCE]])
; CHECK: [[PLACE:%.*]] = call float addrspace(1)* @llvm.zgpu.calc.addr.{{.*}}[[MOVED]], float addrspace(1)* inttoptr (i32 4 to float addrspace(1)*))
; CHECK: load float, float addrspace(1)* [[PLACE]]
; Some chips scale an index themselves: here it counts vectors of two floats, of which the second is read.
; KITE-LABEL: define float @elements
; KITE: call float @llvm.zgpu.fldga.{{.*}}(float addrspace(1)* {{.*}}, i32 %i, i32 2, i32 1)
; In graphics distances have no sign.
; GRAPHICS-LABEL: define float @elements
; GRAPHICS-NEXT: getelementptr {{.*}} i32 %i, i32 1
; In large buffers they have 64 bits.
; LARGE-LABEL: define float @elements
; LARGE: [[P:%.*]] = ptrtoint {{.*}} %p to i64
; LARGE: [[I:%.*]] = sext i32 %i to i64
; LARGE: [[FAR:%.*]] = shl i64 [[I]], 3
; LARGE: add i64 [[P]], [[FAR]]
define float @elements({float, float} addrspace(1)* %p, i32 %i) {
  %a = getelementptr {float, float}, {float, float} addrspace(1)* %p, i32 %i, i32 1
  %x = load float, float addrspace(1)* %a
  ret float %x
}

; An index may need its 64 bits, a distance backwards its sign; short pointers are left alone.
; CHECK-LABEL: define void @others
; CHECK: [[P:%.*]] = ptrtoint {{.*}} %p to i64
; CHECK: [[FAR:%.*]] = shl i64 %i, 2
; CHECK: add i64 [[P]], [[FAR]]
; CHECK: getelementptr i32, i32 addrspace(1)* %p, i32 -1
; CHECK: getelementptr i32, i32 addrspace(3)* %q, i32 %k
; CHECK: add i64 %i, -8
; CHECK: call i32 addrspace(1)* @llvm.zgpu.calc.addr.{{.*}}, i32 addrspace(1)* inttoptr (i32 64 to i32 addrspace(1)*))
define void @others(i32 addrspace(1)* %p, i32 addrspace(3)* %q, i64 %i, i32 %k) {
  %a = getelementptr i32, i32 addrspace(1)* %p, i64 %i
  store i32 0, i32 addrspace(1)* %a
  %b = getelementptr i32, i32 addrspace(1)* %p, i32 -1
  store i32 0, i32 addrspace(1)* %b
  %c = getelementptr i32, i32 addrspace(3)* %q, i32 %k
  store i32 0, i32 addrspace(3)* %c
  %back = add i64 %i, -8
  %d = inttoptr i64 %back to i32 addrspace(1)*
  store i32 0, i32 addrspace(1)* %d
  %on = add i64 %i, 64
  %e = inttoptr i64 %on to i32 addrspace(1)*
  store i32 0, i32 addrspace(1)* %e
  ret void
}

; A sum of a wide and a narrow number.
; GRAPHICS-LABEL: define i64 @sums
; GRAPHICS: %[[K:.*]] = zext i32 %k to i64
; GRAPHICS: %[[A:.*]] = call i64 @llvm.zgpu.add64(i64 %x, i64 %[[K]])
; GRAPHICS: %[[B:.*]] = call i64 @llvm.zgpu.add64(i64 %[[A]], i64 4294967295)
; GRAPHICS: add i64 %[[B]], 4294967296
define i64 @sums(i32 %k, i64 %x) {
  %narrow = zext i32 %k to i64
  %a = add i64 %narrow, %x
  %b = add i64 %a, 4294967295
  %c = add i64 %b, 4294967296
  ret i64 %c
}

;LARGEMARK !llvm.large_buffer.enable = !{}
