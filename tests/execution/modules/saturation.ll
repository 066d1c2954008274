; Shifts and conversions that stay at the end of the range, element by element.
;
; kernel k
; pointer 0 i32 305419872 -1985229312 -1 2147483520 0 7 -2147483648 65535
; pointer 1 i32 3 31 17 -5 1 8 12345678 -65536
; pointer 2 i32 5 0 -9 1000000 77 -1 2 33
; pointer 3 i32 0 0 0 0 0 0 0 0
; result 3 i32 -1993988817 1154884988 -8644 1073744427 516 4283 -1024359113 -33259529

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %in_a, i32 addrspace(1)* %in_b, i32 addrspace(1)* %in_c, i32 addrspace(1)* %out_o) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %aa = getelementptr i32, i32 addrspace(1)* %in_a, i32 %i
  %a = load i32, i32 addrspace(1)* %aa, align 4
  %ba = getelementptr i32, i32 addrspace(1)* %in_b, i32 %i
  %b = load i32, i32 addrspace(1)* %ba, align 4
  %ca = getelementptr i32, i32 addrspace(1)* %in_c, i32 %i
  %c = load i32, i32 addrspace(1)* %ca, align 4
  %oa = getelementptr i32, i32 addrspace(1)* %out_o, i32 %i
  br label %body
body:
  %v0 = insertelement <2 x i32> undef, i32 %a, i32 0
  %v1 = insertelement <2 x i32> %v0, i32 %b, i32 1
  %f = sitofp <2 x i32> %v1 to <2 x float>
  %g = fmul <2 x float> %f, <float 0.5, float 4.0>
  %s = call <2 x i32> @llvm.fptosi.sat.v2i32.v2f32(<2 x float> %g)
  %t = call <2 x i16> @llvm.fptoui.sat.v2i16.v2f32(<2 x float> %g)
  %u = call <2 x i32> @llvm.sshl.sat.v2i32(<2 x i32> %v1, <2 x i32> <i32 3, i32 9>)
  %e0 = extractelement <2 x i32> %s, i32 0
  %e1 = extractelement <2 x i32> %s, i32 1
  %h0 = extractelement <2 x i16> %t, i32 0
  %h1 = extractelement <2 x i16> %t, i32 1
  %k0 = extractelement <2 x i32> %u, i32 0
  %k1 = extractelement <2 x i32> %u, i32 1
  %z0 = zext i16 %h0 to i32
  %z1 = zext i16 %h1 to i32
  %x1 = xor i32 %e0, %e1
  %x2 = mul i32 %z0, %z1
  %x3 = add i32 %x1, %x2
  %x4 = xor i32 %k0, %k1
  %r = add i32 %x3, %x4
  store i32 %r, i32 addrspace(1)* %oa, align 4
  ret void
}
declare <2 x i16> @llvm.fptoui.sat.v2i16.v2f32(<2 x float>)
declare <2 x i32> @llvm.fptosi.sat.v2i32.v2f32(<2 x float>)
declare <2 x i32> @llvm.sshl.sat.v2i32(<2 x i32>, <2 x i32>)

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readonly }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"int*", !"int*", !"int*", !"int*"}
