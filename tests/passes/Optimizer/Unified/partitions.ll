; RUN: zgpu-run -run-pass=UnifiedExpansion %s | FileCheck %s

; A loop serves one key after another. What only the lanes with this key do stands in a block of its
; own, and so does the sum over them: nobody needs their mask.

declare <4 x i32> @llvm.zgpu.subgroup.wavematch.float.f32(float)
declare i32 @llvm.zgpu.subgroup.wavemulti.prefix.i32.i32(i32, i32, i32, i32, i32, i32)

; CHECK-LABEL: define i32 @main
; Bits are compared, since a number that isn't one equals nothing.
; CHECK: %[[KEY:[0-9]+]] = bitcast float %x to i32
; CHECK: br label %[[BODY:.*]]
; CHECK: [[BODY]]:
; CHECK: call void @llvm.zgpu.iwrite.temp.regs.p5i32.i32(i32 addrspace(5)* %{{.*}}, i32 %[[KEY]]
; CHECK: icmp eq i32 %{{.*}}, %[[KEY]]
; CHECK: br i1 %[[MATCH:.*]], label %[[PULL:.*]], label %[[EXIT:.*]]
; CHECK: [[PULL]]:
; CHECK-NOT: get.active.mask
; CHECK: call i32 @llvm.zgpu.subgroup.exclusive.int.i32(i32 6, i32 -1, i32 %y)
; CHECK: [[EXIT]]:
; CHECK-NEXT: br i1 %[[MATCH]], label %[[DONE:.*]], label %[[BODY]]
; CHECK: [[DONE]]:
; CHECK-NEXT: %[[RESULT:.*]] = call i32 @llvm.zgpu.iread.temp.regs
; CHECK: ret i32 %[[RESULT]]
define i32 @main(float %x, i32 %y) {
  %mask = call <4 x i32> @llvm.zgpu.subgroup.wavematch.float.f32(float %x)
  %m0 = extractelement <4 x i32> %mask, i32 0
  %m1 = extractelement <4 x i32> %mask, i32 1
  %m2 = extractelement <4 x i32> %mask, i32 2
  %m3 = extractelement <4 x i32> %mask, i32 3
  %common = call i32 @llvm.zgpu.subgroup.wavemulti.prefix.i32.i32(i32 %y, i32 %m0, i32 %m1, i32 %m2, i32 %m3, i32 6)
  ret i32 %common
}
