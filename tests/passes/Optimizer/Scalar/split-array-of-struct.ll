; RUN: zgpu-run -run-pass=SplitArrayOfStruct %s | FileCheck %s

; CHECK-LABEL: define float @members
; CHECK: %[[A:.*]] = alloca [3 x float]
; CHECK: %[[V:.*]] = alloca [3 x <2 x float>]
; CHECK-NOT: alloca
; CHECK: getelementptr [3 x <2 x float>], [3 x <2 x float>]* %[[V]], i32 0, i32 %i, i32 1
; CHECK: getelementptr [3 x float], [3 x float]* %[[A]], i32 0, i32 %i
define float @members(i32 %i, float %x) {
  %a = alloca [3 x { float, { <2 x float> } }]
  %inner = getelementptr [3 x { float, { <2 x float> } }], [3 x { float, { <2 x float> } }]* %a, i32 0, i32 %i, i32 1, i32 0, i32 1
  store float %x, float* %inner
  %element = getelementptr [3 x { float, { <2 x float> } }], [3 x { float, { <2 x float> } }]* %a, i32 0, i32 %i
  %first = getelementptr { float, { <2 x float> } }, { float, { <2 x float> } }* %element, i32 0, i32 0
  %y = load float, float* %first
  ret float %y
}

; The second structure is reached from the first one, and somebody gets an address.
; CHECK-LABEL: define void @whole
; CHECK: alloca [2 x { i32, float }]
; CHECK: alloca [2 x { i32, float }]
declare void @f(i32*)
define void @whole(i32 %i) {
  %a = alloca [2 x { i32, float }]
  %element = getelementptr [2 x { i32, float }], [2 x { i32, float }]* %a, i32 0, i32 0
  %next = getelementptr { i32, float }, { i32, float }* %element, i32 1, i32 0
  store i32 %i, i32* %next
  %b = alloca [2 x { i32, float }]
  %member = getelementptr [2 x { i32, float }], [2 x { i32, float }]* %b, i32 0, i32 %i, i32 0
  call void @f(i32* %member)
  ret void
}


; A single structure: only the array in it has an index.
; CHECK-LABEL: define float @single
; CHECK: %[[A:.*]] = alloca float
; CHECK: %[[V:.*]] = alloca [3 x float]
; CHECK: getelementptr [3 x float], [3 x float]* %[[V]], i32 0, i32 %i
; CHECK: store float %x, float* %[[A]]
define float @single(i32 %i, float %x) {
  %a = alloca { float, [3 x float] }
  %first = getelementptr { float, [3 x float] }, { float, [3 x float] }* %a, i32 0, i32 0
  %at = getelementptr { float, [3 x float] }, { float, [3 x float] }* %a, i32 0, i32 1, i32 %i
  store float %x, float* %first
  %y = load float, float* %at
  ret float %y
}
