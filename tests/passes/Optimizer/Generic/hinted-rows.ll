; RUN: zgpu-run -run-pass=loop-unroll %s | grep -c "store volatile" | FileCheck %s

; A hint doesn't make a row of hundreds of loops: to count the rounds of each takes longer than that
; of the one before. 300 rounds that are known become three of 100.
; CHECK: {{^}}228{{$}}

target triple = "q100v1"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

define void @main(i32* %x) {
entry:
  br label %round
round:
  %n = phi i32 [ 0, %entry ], [ %next, %behind ]
  br label %inner
inner:
  %k = phi i32 [ 0, %round ], [ %sum, %inner ]
  store volatile i32 %k, i32* %x, align 4
  %sum = add i32 %k, %n
  %again = icmp ult i32 %sum, 65536
  br i1 %again, label %inner, label %behind
behind:
  %next = add nuw nsw i32 %n, 1
  %more = icmp ult i32 %next, 65536
  br i1 %more, label %round, label %end, !llvm.loop !0
end:
  ret void
}

define void @known(i32* %x) {
entry:
  br label %round
round:
  %n = phi i32 [ 0, %entry ], [ %next, %behind ]
  br label %inner
inner:
  %k = phi i32 [ 0, %round ], [ %sum, %inner ]
  store volatile i32 %k, i32* %x, align 4
  %sum = add i32 %k, %n
  %again = icmp ult i32 %sum, 65536
  br i1 %again, label %inner, label %behind
behind:
  %next = add nuw nsw i32 %n, 1
  %more = icmp ult i32 %next, 300
  br i1 %more, label %round, label %end, !llvm.loop !2
end:
  ret void
}

!0 = distinct !{!0, !1}
!1 = !{!"llvm.loop.unroll.enable"}
!2 = distinct !{!2, !1}
