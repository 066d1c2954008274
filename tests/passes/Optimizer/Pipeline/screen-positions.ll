; RUN: zgpu-run -run-pass=InstPatternMatch %s | FileCheck %s
; A texel at the pixel's own place may come from either unit; the driver hears of no others.

@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 8, i32 0, i32 0>
@position = addrspace(8388608) global <4 x float> zeroinitializer
@other = addrspace(8388609) global <4 x float> zeroinitializer

declare <4 x float> @llvm.zgpu.isample.v4f32.i32.v2i32.i32(i32, i32, i32, i32, i32, <2 x i32>, i32)
declare <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32, i32)

; CHECK: isample{{.*}}%at, i32 0){{.*}}!zgpu.balance.candidate ![[BOTH:[0-9]+]]
; CHECK: isample{{.*}}%away, i32 0){{.*}}!zgpu.balance.candidate ![[TEXTURE:[0-9]+]]
define <4 x float> @main() {
  %p = load <4 x float>, <4 x float> addrspace(8388608)* null
  %x = extractelement <4 x float> %p, i32 0
  %y = extractelement <4 x float> %p, i32 1
  %ix = fptosi float %x to i32
  %iy = fptosi float %y to i32
  %at = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %ix, i32 %iy)
  %a = call <4 x float> @llvm.zgpu.isample.v4f32.i32.v2i32.i32(i32 33, i32 0, i32 0, i32 0, i32 0, <2 x i32> %at, i32 0), !zgpu.screen_coord_tex_usage !3, !zgpu.balance.candidate !5
  %away = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %iy, i32 %ix)
  %b = call <4 x float> @llvm.zgpu.isample.v4f32.i32.v2i32.i32(i32 33, i32 0, i32 0, i32 0, i32 0, <2 x i32> %away, i32 0), !zgpu.screen_coord_tex_usage !4, !zgpu.balance.candidate !5
  %sum = fadd <4 x float> %a, %b
  ret <4 x float> %sum
}

; CHECK: !zgpu.screen_coord_tex_usage = !{![[KEPT:[0-9]+]]}
; CHECK-DAG: ![[KEPT]] = !{<4 x i32> <i32 0, i32 0, i32 1, i32 0>}
; CHECK-DAG: ![[BOTH]] = !{i32 4, i32 0}
; CHECK-DAG: ![[TEXTURE]] = !{i32 2, i32 0}
!zgpu.named_addrspace.bases = !{!0, !1}
!zgpu.variable_info = !{!2}
!zgpu.screen_coord_tex_usage = !{!3, !4}
!0 = !{<4 x float> addrspace(8388608)* @position}
!1 = !{<4 x float> addrspace(8388609)* @other}
!2 = !{<4 x float> addrspace(8388608)* @position, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 152}
!3 = !{<4 x i32> <i32 0, i32 0, i32 1, i32 0>}
!4 = !{<4 x i32> <i32 0, i32 0, i32 2, i32 0>}
!5 = !{i32 2, i32 0}
