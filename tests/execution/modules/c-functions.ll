; What clang makes of exp, log, pow, fmod and others in C.
; kernel k
; groups 1 1 1
; pointer 0 f32 1.5 2 88.5 0.5 0.00999999978 -20.25 7 0.100000001 2 127 1.14014995 594.356018 41 41 1.00000002e+30 3
; pointer 1 f32 80 * 9
; result 1 f32 4.48168898 0.405465096 0.176091254 2.25 0.296296299 1.5 2 1.5 2 1  2.72308792e+38 4.48300266 1.94694328 9.407444 1.44268063e-06 0.5 88.5 0 0 1  1.01005018 -4.60517025 -2 inf 1000000.06 -20.25 0.00999999978 0.00999999978 -20 1  1096.63318 1.9459101 0.845098019 1.21481407 0.002915452 0.100000001 7 0.0999998972 0 1  7.38905621 0.693147182 0.30103001 1.70141183e+38 0.125 2 127 2 127 1  3.12723732 0.131159782 0.0569619723 7.17284432e+33 0.674705267 1.14014995 594.356018 1.14014995 594 1  6.39843474e+17 3.71357203 1.61278391 inf 1.45093654e-05 41 41 0 41 1  inf 69.0775528 30 inf 0 3 1.00000002e+30 0 3 1
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32)
declare i32 @llvm.lrint.i32.f32(float)
declare i32 @llvm.flt.rounds()
declare float @llvm.exp.f32(float)
declare float @llvm.log.f32(float)
declare float @llvm.log10.f32(float)
declare float @llvm.pow.f32(float, float)
declare float @llvm.powi.f32.i32(float, i32)
declare float @llvm.minimum.f32(float, float)
declare float @llvm.maximum.f32(float, float)
define void @k(<2 x float> addrspace(1)* %in, float addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %p = getelementptr <2 x float>, <2 x float> addrspace(1)* %in, i32 %i
  %v = load <2 x float>, <2 x float> addrspace(1)* %p
  %x = extractelement <2 x float> %v, i32 0
  %y = extractelement <2 x float> %v, i32 1
  %first = mul i32 %i, 10
  %o = getelementptr float, float addrspace(1)* %out, i32 %first
  %exp = call float @llvm.exp.f32(float %x)
  %log = call float @llvm.log.f32(float %x)
  %log10 = call float @llvm.log10.f32(float %x)
  %pow = call float @llvm.pow.f32(float %x, float %y)
  %powi = call float @llvm.powi.f32.i32(float %x, i32 -3)
  %min = call float @llvm.minimum.f32(float %x, float %y)
  %max = call float @llvm.maximum.f32(float %x, float %y)
  %fmod = frem float %x, %y
  %whole = call i32 @llvm.lrint.i32.f32(float %y)
  %lrint = sitofp i32 %whole to float
  %mode = call i32 @llvm.flt.rounds()
  %rounds = sitofp i32 %mode to float
  %o0 = getelementptr float, float addrspace(1)* %o, i32 0
  store float %exp, float addrspace(1)* %o0
  %o1 = getelementptr float, float addrspace(1)* %o, i32 1
  store float %log, float addrspace(1)* %o1
  %o2 = getelementptr float, float addrspace(1)* %o, i32 2
  store float %log10, float addrspace(1)* %o2
  %o3 = getelementptr float, float addrspace(1)* %o, i32 3
  store float %pow, float addrspace(1)* %o3
  %o4 = getelementptr float, float addrspace(1)* %o, i32 4
  store float %powi, float addrspace(1)* %o4
  %o5 = getelementptr float, float addrspace(1)* %o, i32 5
  store float %min, float addrspace(1)* %o5
  %o6 = getelementptr float, float addrspace(1)* %o, i32 6
  store float %max, float addrspace(1)* %o6
  %o7 = getelementptr float, float addrspace(1)* %o, i32 7
  store float %fmod, float addrspace(1)* %o7
  %o8 = getelementptr float, float addrspace(1)* %o, i32 8
  store float %lrint, float addrspace(1)* %o8
  %o9 = getelementptr float, float addrspace(1)* %o, i32 9
  store float %rounds, float addrspace(1)* %o9
  ret void
}
attributes #0 = { nounwind "kernel" }
!opencl.kernels = !{!0}
!0 = !{void (<2 x float> addrspace(1)*, float addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"float2*", !"float*"}
