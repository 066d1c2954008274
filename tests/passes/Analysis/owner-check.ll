; RUN: split-file %s %t
; RUN: zgpu-run -run-pass=OwnerCheck %t/limited.ll | FileCheck %t/limited.ll
; RUN: not zgpu-run -run-pass=OwnerCheck %t/element.ll 2>&1 | FileCheck %t/element.ll
; RUN: not zgpu-run -run-pass=OwnerCheck %t/slot.ll 2>&1 | FileCheck %t/slot.ll
; RUN: not zgpu-run -run-pass=OwnerCheck %t/address.ll 2>&1 | FileCheck %t/address.ll
; RUN: not zgpu-run -run-pass=OwnerCheck %t/compared.ll 2>&1 | FileCheck %t/compared.ll

;--- limited.ll
; Each index has a limit in another form. The patch is where the driver says, and a buffer of the app
; where the app says.
; CHECK: ret void
target triple = "q100v1"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@vRelPatchId = external global i32
@preamble_intLiteral = internal addrspace(2) global <4 x i32> <i32 0, i32 1, i32 2, i32 3>
declare i32 @llvm.umin.i32(i32, i32)
declare i32 @llvm.smin.i32(i32, i32)
declare i32 @llvm.smax.i32(i32, i32)
declare i32 @llvm.zgpu.mulhi(i32, i32)
declare i32 @llvm.zgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare i32 @llvm.zgpu.global.iget.reg.i32.p2v4i32(<4 x i32> addrspace(2)*, i32, i32)
define void @main(i32 %x, <4 x float> %v, i32 addrspace(3)* %shared) {
  store <4 x i32> <i32 0, i32 1, i32 2, i32 3>, <4 x i32> addrspace(2)* @preamble_intLiteral, align 16
  %last = call i32 @llvm.umin.i32(i32 %x, i32 3)
  %a = extractelement <4 x float> %v, i32 %last
  %few = and i32 %x, 3
  %b = insertelement <4 x float> %v, float %a, i32 %few
  %patch = call i32 @llvm.zgpu.global.iget.reg.i32.p0i32(i32* @vRelPatchId, i32 0, i32 1)
  %isInside = icmp ult i32 %x, 93
  %offset = select i1 %isInside, i32 %x, i32 4
  %start = mul i32 %patch, 120
  %place = add i32 %start, %offset
  %address = inttoptr i32 %place to float addrspace(1)*
  store float %a, float addrspace(1)* %address, align 4
  %isShort = icmp ult i32 %x, 16
  br i1 %isShort, label %short, label %end
short:
  %c = extractelement <4 x float> %b, i32 %x
  store float %c, float addrspace(1)* %address, align 4
  br label %end
end:
  %high = call i32 @llvm.zgpu.mulhi(i32 %x, i32 613566757)
  %multiple = mul nuw i32 %high, 7
  %rest = sub nuw i32 %x, %multiple
  %d = extractelement <7 x float> zeroinitializer, i32 %rest
  %own = inttoptr i32 %x to float addrspace(1)*
  store float %d, float addrspace(1)* %own, align 4
  %least = call i32 @llvm.smax.i32(i32 %x, i32 -8)
  %beforeEnd = call i32 @llvm.smin.i32(i32 %least, i32 -1)
  %fromEnd = add i32 %beforeEnd, 8
  %listed = call i32 @llvm.zgpu.global.iget.reg.i32.p2v4i32(<4 x i32> addrspace(2)* @preamble_intLiteral, i32 %few, i32 1)
  %e = extractelement <8 x float> zeroinitializer, i32 %fromEnd
  %f = extractelement <8 x float> zeroinitializer, i32 %listed
  store float %f, float addrspace(1)* %own, align 4
  store float %e, float addrspace(1)* %own, align 4
  ret void
}

;--- element.ll
; CHECK: extractelement <4 x float> %v, i32 %y has a place without a limit, made of i32 %x
target triple = "q100v1"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
define float @main(i32 %x, <4 x float> %v) {
  %y = add i32 %x, 1
  %a = extractelement <4 x float> %v, i32 %y
  ret float %a
}

;--- slot.ll
; CHECK: has a place without a limit, made of i32 %x
target triple = "q100v1"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
declare float @llvm.zgpu.interp.f32(i32, i32, i32, <2 x float>)
define float @main(i32 %x, <2 x float> %place) {
  %a = call float @llvm.zgpu.interp.f32(i32 3, i32 %x, i32 2, <2 x float> %place)
  ret float %a
}

;--- address.ll
; A limit for one part of a sum isn't one for all.
; CHECK: has a place without a limit, made of i32 %x
target triple = "q100v1"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
declare i32 @llvm.umin.i32(i32, i32)
define void @main(i32 %x) {
  %last = call i32 @llvm.umin.i32(i32 %x, i32 3)
  %sum = add i32 %last, %x
  %address = inttoptr i32 %sum to float addrspace(3)*
  store float 1.0, float addrspace(3)* %address, align 4
  ret void
}

;--- compared.ll
; CHECK: has a place without a limit, made of i32 %x
target triple = "q100v1"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
define void @main(i32 %x, i32 %n) {
  %isBehind = icmp ugt i32 %x, %n
  %place = select i1 %isBehind, i32 %x, i32 0
  %address = inttoptr i32 %place to float addrspace(3)*
  store float 1.0, float addrspace(3)* %address, align 4
  ret void
}
