; RUN: zgpu-run -run-pass=zgpu-rounds-of-arrays %s | FileCheck %s

; Up to n rounds become the five that elements 1 to 5 allow. Those behind n leave the sum as it is.
; CHECK-LABEL: @filter(
; CHECK: [[OVER:%[a-z]+]] = icmp sgt i32 %i, %n
; CHECK: icmp uge i32 %i, 6
; CHECK: select i1 [[OVER]], float %sum, float %more
define float @filter(i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 1, %entry ], [ %next, %body ]
  %sum = phi float [ 0.0, %entry ], [ %more, %body ]
  %over = icmp sgt i32 %i, %n
  br i1 %over, label %end, label %body
body:
  %place = getelementptr [6 x float], [6 x float] addrspace(8388610)* null, i32 0, i32 %i
  %w = load float, float addrspace(8388610)* %place
  %at = insertelement <2 x float> zeroinitializer, float %w, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %x = extractelement <4 x float> %s, i32 0
  %more = fadd float %sum, %x
  %next = add i32 %i, 1
  br label %loop
end:
  ret float %sum
}

; Other rounds would read behind the second array, write, or be seen from behind the loop.
; CHECK-LABEL: @otherArray(
; CHECK-NOT: select
; CHECK-LABEL: @writing(
; CHECK-NOT: select
; CHECK-LABEL: @lastNumber(
; CHECK-NOT: select
define float @otherArray(i32 %n, float* %other) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %body ]
  %sum = phi float [ 0.0, %entry ], [ %more, %body ]
  %again = icmp slt i32 %i, %n
  br i1 %again, label %body, label %end
body:
  %place = getelementptr [6 x float], [6 x float] addrspace(8388610)* null, i32 0, i32 %i
  %w = load float, float addrspace(8388610)* %place
  %there = getelementptr float, float* %other, i32 %i
  %o = load float, float* %there
  %at = insertelement <2 x float> zeroinitializer, float %w, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %x = extractelement <4 x float> %s, i32 0
  %more = fadd float %sum, %x
  %next = add i32 %i, 1
  br label %loop
end:
  ret float %sum
}

define void @writing(i32 %n, float* %out) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %body ]
  %again = icmp slt i32 %i, %n
  br i1 %again, label %body, label %end
body:
  %place = getelementptr [6 x float], [6 x float] addrspace(8388610)* null, i32 0, i32 %i
  %w = load float, float addrspace(8388610)* %place
  %at = insertelement <2 x float> zeroinitializer, float %w, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %x = extractelement <4 x float> %s, i32 0
  store float %x, float* %out
  %next = add i32 %i, 1
  br label %loop
end:
  ret void
}

define i32 @lastNumber(i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %body ]
  %sum = phi float [ 0.0, %entry ], [ %more, %body ]
  %again = icmp slt i32 %i, %n
  br i1 %again, label %body, label %end
body:
  %place = getelementptr [6 x float], [6 x float] addrspace(8388610)* null, i32 0, i32 %i
  %w = load float, float addrspace(8388610)* %place
  %at = insertelement <2 x float> zeroinitializer, float %w, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %x = extractelement <4 x float> %s, i32 0
  %more = fadd float %sum, %x
  %next = add i32 %i, 1
  br label %loop
end:
  ret i32 %i
}
declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
