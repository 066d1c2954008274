; Elements of odd types that are chosen at run time: of flags, one of them known, and of 48 bits.
;
; kernel  k
; pointer 0 i32  3 4 5 6
; result  0 i32  1003 3 1005 -65530

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(i32 addrspace(1)* %data) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %place = getelementptr inbounds i32, i32 addrspace(1)* %data, i32 %i
  %x = load i32, i32 addrspace(1)* %place, align 4

  %odd = trunc i32 %x to i1
  %f0 = insertelement <5 x i1> undef, i1 true, i32 0
  %f1 = insertelement <5 x i1> %f0, i1 false, i32 1
  %f2 = insertelement <5 x i1> %f1, i1 true, i32 2
  %f3 = insertelement <5 x i1> %f2, i1 false, i32 3
  %f4 = insertelement <5 x i1> %f3, i1 %odd, i32 4
  %flag = extractelement <5 x i1> %f4, i32 %i
  %one = zext i1 %flag to i32
  %thousand = mul i32 %one, 1000

  %wide = zext i32 %x to i48
  %high = shl i48 %wide, 16
  %w0 = insertelement <4 x i48> undef, i48 %wide, i32 0
  %w1 = insertelement <4 x i48> %w0, i48 3, i32 1
  %w2 = insertelement <4 x i48> %w1, i48 %wide, i32 2
  %w3 = insertelement <4 x i48> %w2, i48 %high, i32 3
  %w = extractelement <4 x i48> %w3, i32 %i
  %word = lshr i48 %w, 16
  %is_high = icmp ne i48 %word, 0
  %low = trunc i48 %w to i32
  %back = trunc i48 %word to i32
  %minus = sub i32 %back, 65536
  %value = select i1 %is_high, i32 %minus, i32 %low

  %result = add i32 %thousand, %value
  store i32 %result, i32 addrspace(1)* %place, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.local.id(i32) #2

attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readnone }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"int*"}
