; Only a loop writes a component. The compiler makes copies of the body, and the last write counts.
;
; input a_position f32 1 2 3 1 | -4 6 0.5 1 | 8 -8 1 2
; input a_uv f32 0 1 | 0.25 0.5 | 1 0
; result gl_Position f32 1 2 3 7 | -4 6 0.5 18.5 | 8 -8 1 -24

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
@Camera = global { <4 x float>, <4 x float>, <4 x float>, <4 x float> } zeroinitializer

define void @main() {
  %p0 = call float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @a_position, i32 0, i32 1)
  %p1 = call float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @a_position, i32 1, i32 1)
  %p2 = call float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @a_position, i32 2, i32 1)
  %t1 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @a_uv, i32 1, i32 1)
  call void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float* bitcast (<4 x float>* @gl_Position to float*), float %p0, i32 0, i32 1)
  call void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float* bitcast (<4 x float>* @gl_Position to float*), float %p1, i32 1, i32 1)
  call void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float* bitcast (<4 x float>* @gl_Position to float*), float %p2, i32 2, i32 1)
  br label %loop
loop:
  %n = phi i32 [ 0, %0 ], [ %next, %loop ]
  %sum = phi float [ %t1, %0 ], [ %more, %loop ]
  %more = fadd float %sum, %p1
  call void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float* bitcast (<4 x float>* @gl_Position to float*), float %more, i32 3, i32 1)
  %next = add i32 %n, 1
  %again = icmp ult i32 %next, 3
  br i1 %again, label %loop, label %end
end:
  ret void
}
declare float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>*, i32, i32) #0
declare float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>*, i32, i32) #0
declare void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float*, float, i32, i32) #0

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
!3 = !{{ <4 x float>, <4 x float>, <4 x float>, <4 x float> }* @Camera, i32 1, i32 1, i64 u0xA0000000, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 0, i32 0}
!4 = !{<4 x float>* @a_position, i32 2, i32 4, i64 u0x30000000, i32 u0x3C0024, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!5 = !{<2 x float>* @a_uv, i32 2, i32 2, i64 u0x30000004, i32 u0xC0023, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!6 = !{<2 x float>* @v_uv, i32 3, i32 2, i64 u0x50000000, i32 u0xC0023, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!7 = !{float* @v_height, i32 3, i32 1, i64 u0x50000004, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!8 = !{<4 x float>* @gl_Position, i32 5, i32 4, i64 u0x530000008, i32 u0x3C9824, i32 0, i32 undef, i32 0, i32 1, i32 -1, i32 -1, i32 0}
