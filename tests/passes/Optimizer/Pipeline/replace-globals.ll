; RUN: zgpu-run -run-pass=ReplaceGlobalLoadStore %s | FileCheck %s

@colour = global <4 x float> zeroinitializer
@table = constant [2 x float] [float 1.0, float 2.0]
@input = external global float
@shared = addrspace(3) global float undef

@pair = global <2 x float> undef

declare float @llvm.zgpu.global.fget.reg(float*)

; Private memory moves into main. Registers that are read by name, and shared memory, don't.
; CHECK-LABEL: define void @main
; CHECK: %[[COLOUR:.*]] = alloca <4 x float>
; CHECK: store <4 x float> zeroinitializer, <4 x float>* %[[COLOUR]]
; CHECK: %[[TABLE:.*]] = alloca [2 x float], align 4, !SROA_IsConstant
; CHECK-COUNT-2: store float {{[12]}}.0
define void @main(<4 x float> %c, i32 %i) {
entry:
  %x = call float @llvm.zgpu.global.fget.reg(float* @input)
; CHECK: store <4 x float> %c, <4 x float>* %[[COLOUR]]
  store <4 x float> %c, <4 x float>* @colour
  br label %next

next:
; The expression is computed for each way by which the value comes.
; CHECK: phi float* [ %{{.*}}, %entry ], [ %{{.*}}, %next ]
  %p = phi float* [ getelementptr ([2 x float], [2 x float]* @table, i32 0, i32 1), %entry ], [ getelementptr ([2 x float], [2 x float]* @table, i32 0, i32 0), %next ]
  %y = load float, float* %p
; The place of an element is a part of the name.
; CHECK: getelementptr {{.*}} @pair, i32 0, i32 0
  %z = call float @llvm.zgpu.global.fget.reg(float* getelementptr (<2 x float>, <2 x float>* @pair, i32 0, i32 0))
  store <2 x float> undef, <2 x float>* @pair
; CHECK: store float %y, float addrspace(3)* @shared
  store float %y, float addrspace(3)* @shared
  %again = fcmp olt float %y, %x
  br i1 %again, label %next, label %done

done:
  ret void
}
