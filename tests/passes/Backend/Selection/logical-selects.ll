; RUN: zgpu-run -codegen -stop-after=ZGPUInstructionSelector -verify-machineinstrs %s | FileCheck %s
;
; Selects that stand for "and" and "or" of booleans are those, for a branch right in a predicate.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: name: both
; CHECK-NOT:   SELECT
; CHECK:       [[BOTH:%[0-9]+]]:predrc = ANDrr
; CHECK-NEXT:  BRANCH [[BOTH]]
; CHECK:       ORrr
; CHECK-NOT:   SELECT
; CHECK:       END
define void @both(i32 addrspace(1)* %out, i32 %n, i32 %m) #0 {
  %a = icmp sgt i32 %n, 3
  %b = icmp slt i32 %m, 9
  %and = select i1 %a, i1 %b, i1 false
  br i1 %and, label %write, label %done
write:
  %c = icmp eq i32 %n, 7
  %d = icmp eq i32 %m, 8
  %or = select i1 %c, i1 true, i1 %d
  %x = zext i1 %or to i32
  store i32 %x, i32 addrspace(1)* %out, align 4
  br label %done
done:
  ret void
}

; A condition that selects and logic read comes as wide as what is selected, and needs no conversion.
; CHECK-LABEL: name: several
; CHECK-NOT:   CVTr
; CHECK:       ICMP32ri {{.*}}, 9
; CHECK-NOT:   CVTr
; CHECK:       ORrr
; CHECK-NOT:   CVTr
; CHECK:       END
define void @several(i32 addrspace(1)* %out, i32 %n, i32 %m) #0 {
  %a = icmp sgt i32 %n, 3
  %b = icmp slt i32 %m, 9
  %or = or i1 %a, %b
  %x = select i1 %a, i32 %n, i32 %m
  %y = select i1 %or, i32 %x, i32 5
  store i32 %y, i32 addrspace(1)* %out, align 4
  ret void
}

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0, !2}
!0 = !{void (i32 addrspace(1)*, i32, i32)* @both, !1}
!1 = !{!"arg_name_type", !"int*", !"int", !"int"}
!2 = !{void (i32 addrspace(1)*, i32, i32)* @several, !1}
