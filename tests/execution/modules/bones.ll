; A vertex between two bones: matrices of three rows from a palette, found by numbers in an attribute.
;
; uniform 0           f32  2 1 1 2 0 -1 0.5 0 0.5 0 1 -1 | 0.5 -1 2 0 2 0.5 0 0.5 -1 1 0.5 -1 | 0.5 0 0.5 2 2 -1 0.5 0.5 0 0 0.5 0.5
; input   a_position  f32  1 2 3 1 | -4 6 0.5 1 | 8 -8 1 1
; input   a_uv        f32  0.25 4 | 1 2 | 0.5 9
; result  v_uv        f32  0.25 4 | 1 2 | 0.5 9
; result  v_height    f32  2 | 6 | -8
; result  gl_Position f32  5.625 2.5 1.75 1 | 0.25 -13.25 0.75 1 | 10.25 18.75 -7.75 1

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>, align 16
; Word 1: 16 bytes for gl_Position and for each varying. Word 7: mask of the uniform blocks.
@__tessaly_DXMetaInfo = constant [48 x i32] [
  i32 0, i32 48, i32 0, i32 0, i32 0, i32 0, i32 0, i32 1,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16

@a_position = external global <4 x float>, align 16
@a_uv = external global <2 x float>, align 16
@v_uv = external global <2 x float>, align 16
@v_height = external global float, align 4
@gl_Position = external global <4 x float>, align 16
@Camera = global [9 x <4 x float>] zeroinitializer

define void @main() {
entry:
  %reg_a_position_0 = call float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @a_position, i32 0, i32 1)
  %reg_a_position_1 = call float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @a_position, i32 1, i32 1)
  %reg_a_position_2 = call float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @a_position, i32 2, i32 1)
  %reg_a_position_3 = call float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @a_position, i32 3, i32 1)
  %reg_a_uv_0 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @a_uv, i32 0, i32 1)
  %reg_a_uv_1 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @a_uv, i32 1, i32 1)

  %bones = fptoui float %reg_a_uv_1 to i32
  br label %loop

loop:
  %weight = phi float [ %reg_a_uv_0, %entry ], [ %weight.next, %loop ]
  %left = phi i32 [ %bones, %entry ], [ %left.next, %loop ]
  %round = phi i32 [ 0, %entry ], [ %round.next, %loop ]
  %x = phi float [ 0.000000e+00, %entry ], [ %x.next, %loop ]
  %y = phi float [ 0.000000e+00, %entry ], [ %y.next, %loop ]
  %z = phi float [ 0.000000e+00, %entry ], [ %z.next, %loop ]
  %bone = and i32 %left, 3
  %row.x = mul nuw nsw i32 %bone, 3
  %row.y = add nuw nsw i32 %row.x, 1
  %row.z = add nuw nsw i32 %row.x, 2
  %m.x = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 288, i32 -1, i32 0, i32 %row.x, i32 0, i32 144), !resource_usage !10
  %m.x0 = extractelement <4 x float> %m.x, i32 0
  %m.x1 = extractelement <4 x float> %m.x, i32 1
  %m.x2 = extractelement <4 x float> %m.x, i32 2
  %m.x3 = extractelement <4 x float> %m.x, i32 3
  %x.3 = fmul float %m.x3, %reg_a_position_3
  %x.2 = call float @llvm.zgpu.mad.f32(float %m.x2, float %reg_a_position_2, float %x.3)
  %x.1 = call float @llvm.zgpu.mad.f32(float %m.x1, float %reg_a_position_1, float %x.2)
  %x.0 = call float @llvm.zgpu.mad.f32(float %m.x0, float %reg_a_position_0, float %x.1)
  %x.next = call float @llvm.zgpu.mad.f32(float %x.0, float %weight, float %x)
  %m.y = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 288, i32 -1, i32 0, i32 %row.y, i32 0, i32 144), !resource_usage !10
  %m.y0 = extractelement <4 x float> %m.y, i32 0
  %m.y1 = extractelement <4 x float> %m.y, i32 1
  %m.y2 = extractelement <4 x float> %m.y, i32 2
  %m.y3 = extractelement <4 x float> %m.y, i32 3
  %y.3 = fmul float %m.y3, %reg_a_position_3
  %y.2 = call float @llvm.zgpu.mad.f32(float %m.y2, float %reg_a_position_2, float %y.3)
  %y.1 = call float @llvm.zgpu.mad.f32(float %m.y1, float %reg_a_position_1, float %y.2)
  %y.0 = call float @llvm.zgpu.mad.f32(float %m.y0, float %reg_a_position_0, float %y.1)
  %y.next = call float @llvm.zgpu.mad.f32(float %y.0, float %weight, float %y)
  %m.z = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 288, i32 -1, i32 0, i32 %row.z, i32 0, i32 144), !resource_usage !10
  %m.z0 = extractelement <4 x float> %m.z, i32 0
  %m.z1 = extractelement <4 x float> %m.z, i32 1
  %m.z2 = extractelement <4 x float> %m.z, i32 2
  %m.z3 = extractelement <4 x float> %m.z, i32 3
  %z.3 = fmul float %m.z3, %reg_a_position_3
  %z.2 = call float @llvm.zgpu.mad.f32(float %m.z2, float %reg_a_position_2, float %z.3)
  %z.1 = call float @llvm.zgpu.mad.f32(float %m.z1, float %reg_a_position_1, float %z.2)
  %z.0 = call float @llvm.zgpu.mad.f32(float %m.z0, float %reg_a_position_0, float %z.1)
  %z.next = call float @llvm.zgpu.mad.f32(float %z.0, float %weight, float %z)
  %weight.next = fsub float 1.000000e+00, %weight
  %left.next = lshr i32 %left, 2
  %round.next = add nuw nsw i32 %round, 1
  %again = icmp eq i32 %round, 0
  br i1 %again, label %loop, label %end

end:
  %uv.x = insertelement <2 x float> undef, float %reg_a_uv_0, i32 0
  %uv.y = insertelement <2 x float> %uv.x, float %reg_a_uv_1, i32 1
  call void @llvm.zgpu.global.fset.reg.p0f32.v2f32(float* bitcast (<2 x float>* @v_uv to float*), <2 x float> %uv.y, i32 0, i32 2)
  call void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float* @v_height, float %reg_a_position_1, i32 0, i32 1)
  %position.x = insertelement <4 x float> undef, float %x.next, i32 0
  %position.y = insertelement <4 x float> %position.x, float %y.next, i32 1
  %position.z = insertelement <4 x float> %position.y, float %z.next, i32 2
  %position.w = insertelement <4 x float> %position.z, float 1.000000e+00, i32 3
  call void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* bitcast (<4 x float>* @gl_Position to float*), <4 x float> %position.w, i32 0, i32 4), !invariant !0
  ret void
}

declare float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* nocapture, i32, i32) #0
declare float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* nocapture, i32, i32) #0
declare <4 x float> @llvm.zgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32) #1
declare float @llvm.zgpu.mad.f32(float, float, float) #1
declare void @llvm.zgpu.global.fset.reg.p0f32.v2f32(float* nocapture, <2 x float>, i32, i32) #0
declare void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float* nocapture, float, i32, i32) #0
declare void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* nocapture, <4 x float>, i32, i32) #0

attributes #0 = { nounwind }
attributes #1 = { nounwind readnone }

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.symbols.const = !{!3}
!zgpu.symbols.input = !{!4, !5}
!zgpu.symbols.output = !{!6, !7, !8}

!0 = !{i32 0}
!1 = !{i32 208}
!2 = !{i32 768}

; Global, category, components, location, type, ... Categories: 1 uniform block, 2 attribute,
; 3 varying, 5 built-in output. Four to a location: a_uv has location 1 and so ends in 4.
!3 = !{[9 x <4 x float>]* @Camera, i32 1, i32 1, i64 u0xA0000000, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 0, i32 0}
!4 = !{<4 x float>* @a_position, i32 2, i32 4, i64 u0x30000000, i32 u0x3C0024, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!5 = !{<2 x float>* @a_uv, i32 2, i32 2, i64 u0x30000004, i32 u0xC0023, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!6 = !{<2 x float>* @v_uv, i32 3, i32 2, i64 u0x50000000, i32 u0xC0023, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!7 = !{float* @v_height, i32 3, i32 1, i64 u0x50000004, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!8 = !{<4 x float>* @gl_Position, i32 5, i32 4, i64 u0x530000008, i32 u0x3C9824, i32 0, i32 undef, i32 0, i32 1, i32 -1, i32 -1, i32 0}

!10 = !{!11}
!11 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
