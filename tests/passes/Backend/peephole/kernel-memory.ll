; RUN: zgpu-run -codegen -stop-after=zgpu-pre-sched-peephole -verify-machineinstrs %s | FileCheck %s

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
@first = internal addrspace(3) global [64 x i32] undef, align 4
@second = internal addrspace(3) global [64 x i32] undef, align 4

; The place of a shared variable stands in its accesses.
; CHECK-LABEL: name: shared
; CHECK:       [[At:%[0-9]+]]:fullrc = ISHLri {{.*}}, 2
; CHECK:       ISTOREl [[At]], 0,
; CHECK:       ISTOREl {{.*}}, 256,
; CHECK-NOT:   ADD
; CHECK:       END
define void @shared(i32 %n) #0 {
  %p = getelementptr [64 x i32], [64 x i32] addrspace(3)* @first, i32 0, i32 %n
  store i32 %n, i32 addrspace(3)* %p
  %q = getelementptr [64 x i32], [64 x i32] addrspace(3)* @second, i32 0, i32 %n
  store i32 %n, i32 addrspace(3)* %q
  ret void
}

; A stored byte needs no mask.
; CHECK-LABEL: name: bytes
; CHECK-NOT:   AND
; CHECK:       {{H[IU]STORE8g}}
define void @bytes(i8 addrspace(1)* %out, i32 %n) #0 {
  %byte = trunc i32 %n to i8
  store i8 %byte, i8 addrspace(1)* %out
  ret void
}

attributes #0 = { nounwind "kernel" }
