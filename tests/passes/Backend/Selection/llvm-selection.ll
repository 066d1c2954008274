; With LLVM's selection pass, switches and PHIs of long integers still come to our selector.
;
; RUN: zgpu-run -enable-zgpu-isel=2 -codegen -O2 -stop-after=finalize-isel %s | FileCheck %s

; CHECK-LABEL: name: choose
; CHECK:       ICMP32ri {{%[0-9]+}}, 7, 4
; CHECK:       ICMP32ri {{%[0-9]+}}, 3, 4
; CHECK-NOT:   stack
; CHECK:       fullrc = PHI
; CHECK-NEXT:  {{%[0-9]+}}:fullrc = PHI
; CHECK:       ISTOREg {{%[0-9]+}}, 8,
; CHECK-NEXT:  END

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @choose(i64 addrspace(1)* %out, i32 %n) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %wide = zext i32 %n to i64
  switch i32 %n, label %done [
    i32 3, label %three
    i32 7, label %seven
  ]
three:
  store i64 5, i64 addrspace(1)* %out, align 8
  br label %done
seven:
  %twice = shl i64 %wide, 1
  br label %done
done:
  %x = phi i64 [ %wide, %entry ], [ 9, %three ], [ %twice, %seven ]
  %next = getelementptr i64, i64 addrspace(1)* %out, i32 1
  store i64 %x, i64 addrspace(1)* %next, align 8
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0}
!0 = !{void (i64 addrspace(1)*, i32)* @choose, !1}
!1 = !{!"arg_name_type", !"long*", !"int"}
