; RUN: zgpu-run -run-pass=LowerNamedPointers %s | FileCheck %s
; RUN: sed 's/%first = icmp eq i32 %i, 0/%first = icmp eq i32 %i, 1/' %s > %t.ll
; RUN: zgpu-run -run-pass=LowerNamedPointers %t.ll | FileCheck --check-prefix=MEMORY %s
; Vertices of a patch come from local memory and go to the memory that the next stage reads.

target datalayout = "e-p:32:32-i32:32:32-v64:64:64-v96:128:128"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 8, i32 15, i32 0, i32 0>
@__tessaly_HSMetaInfo = constant <14 x i32> <i32 0, i32 0, i32 3, i32 96, i32 16, i32 24, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0>
@__tessaly_DSMetaInfo = constant <7 x i32> <i32 0, i32 2, i32 0, i32 0, i32 0, i32 0, i32 0>
@id = addrspace(8388608) global i32 0
@in = addrspace(8388609) global [3 x <4 x float>] zeroinitializer
@out = addrspace(8388610) global [3 x <4 x float>] zeroinitializer
@patch = addrspace(8388611) global float 0.0
@levels = addrspace(8388612) global [4 x float] zeroinitializer
@word = external global i32
@relative = external global i32
@"$PatchGlobalBasePtr32" = addrspace(8388613) global i32 0
@"$TessFactorGlobalBasePtr32" = addrspace(8388614) global i32 0

; CHECK-LABEL: define void @main
define void @main() {
  ; One word has the primitive's number and the vertex's.
  ; CHECK: [[WORD:%.*]] = call i32 @llvm.zgpu.global.iget.reg.i32.p0i32(i32* @word
  ; CHECK: [[SHIFTED:%.*]] = lshr i32 [[WORD]], 11
  ; CHECK: [[I:%.*]] = and i32 [[SHIFTED]], 31
  ; CHECK: [[PRIMITIVE:%.*]] = call i32 @llvm.zgpu.umul24.i32(i32 {{%.*}}, i32 96)
  ; CHECK: [[PATCH:%.*]] = call i32 @llvm.zgpu.umul24.i32(i32 %reg_relative_0, i32 136)
  ; CHECK: [[POINTS:%.*]] = add i32 [[PATCH]], 96
  ; CHECK: [[LEVELS:%.*]] = add i32 [[POINTS]], 16
  ; A wave has more invocations than the patch has points.
  ; CHECK: icmp uge i32 [[I]], 3
  ; CHECK-NEXT: br i1
  %i = load i32, i32 addrspace(8388608)* null
  %from = getelementptr [3 x <4 x float>], [3 x <4 x float>] addrspace(8388609)* null, i32 0, i32 %i
  ; CHECK: [[AT:%.*]] = add i32 {{%.*}}, [[PRIMITIVE]]
  ; CHECK: add i32 [[AT]], 48
  ; CHECK: call <4 x i32> @llvm.zgpu.ldlw.v4i32
  %v = load <4 x float>, <4 x float> addrspace(8388609)* %from
  %to = getelementptr [3 x <4 x float>], [3 x <4 x float>] addrspace(8388610)* null, i32 0, i32 %i
  ; CHECK: [[AT:%.*]] = add i32 {{%.*}}, [[PATCH]]
  ; CHECK: add i32 [[AT]], 48
  ; CHECK: store <4 x float> {{%.*}}, <4 x float> addrspace(1)*
  store <4 x float> %v, <4 x float> addrspace(8388610)* %to
  %first = icmp eq i32 %i, 0
  %hidden = fcmp olt <4 x float> %v, zeroinitializer
  %behind = extractelement <4 x i1> %hidden, i32 2
  br i1 %first, label %choose, label %last
choose:
  br i1 %behind, label %nothing, label %something
  ; Nobody sees a patch without levels: it ends here.
  ; CHECK: nothing:
  ; CHECK-NEXT: br label %[[END:.*]]
nothing:
  store float 0.0, float addrspace(8388612)* inttoptr (i32 4 to float addrspace(8388612)*)
  br label %last
  ; CHECK: something:
  ; CHECK-NEXT: br label %last
something:
  store float 3.0, float addrspace(8388612)* inttoptr (i32 4 to float addrspace(8388612)*)
  br label %last
last:
  ; CHECK: last:
  ; CHECK: add i32 [[POINTS]], 8
  ; CHECK: store float 2.000000e+00, float addrspace(1)*
  store float 2.0, float addrspace(8388611)* null
  ; The first invocation gives the levels of a triangle to the tessellator: three outer ones, an inner one.
  ; They have stayed in registers. The next stage may read the one that the shader has written, if it's drawn.
  ; CHECK: [[END]]:
  ; CHECK-DAG: [[LEVEL:%.*]] = phi float {{.*}}[ 0.000000e+00, %nothing ]
  ; CHECK-DAG: [[DRAWN:%.*]] = phi i1 {{.*}}[ false, %nothing ]
  ; CHECK: icmp eq i32 [[I]], 0
  ; CHECK-NOT: nop.with.sync
  ; CHECK: br i1 [[DRAWN]]
  ; CHECK: add i32 [[LEVELS]], 4
  ; CHECK: store float [[LEVEL]], float addrspace(1)*
  ; CHECK-COUNT-4: store float
  ; CHECK-NOT: store float
  ; What another invocation has written comes from memory.
  ; MEMORY: something:
  ; MEMORY: store float 3.000000e+00, float addrspace(1)*
  ; MEMORY: patch_end:
  ; MEMORY-NEXT: call void @llvm.zgpu.nop.with.sync(i16 1, i16 2)
  ; Four reads wait together, not each for itself.
  ; MEMORY: load float, float addrspace(1)*
  ; MEMORY-NOT: store float
  ; MEMORY: load float, float addrspace(1)*
  ; MEMORY-NOT: store float
  ; MEMORY: load float, float addrspace(1)*
  ; MEMORY-NOT: store float
  ; MEMORY: load float, float addrspace(1)*
  ; MEMORY-COUNT-4: store float
  ret void
}

!zgpu.named_addrspace.bases = !{!0, !1, !2, !3, !4, !5, !6}
!0 = !{i32 addrspace(8388608)* @id}
!1 = !{[3 x <4 x float>] addrspace(8388609)* @in}
!2 = !{[3 x <4 x float>] addrspace(8388610)* @out}
!3 = !{float addrspace(8388611)* @patch}
!4 = !{[4 x float] addrspace(8388612)* @levels}
!5 = !{i32 addrspace(8388613)* @"$PatchGlobalBasePtr32"}
!6 = !{i32 addrspace(8388614)* @"$TessFactorGlobalBasePtr32"}
!zrodeza_tcs_io = !{!10, !11, !12, !13, !14}
!10 = !{i32 addrspace(8388608)* @id, <1 x i32> <i32 0>}
!11 = !{[3 x <4 x float>] addrspace(8388609)* @in, <1 x i32> <i32 4>}
!12 = !{[3 x <4 x float>] addrspace(8388610)* @out, <1 x i32> <i32 5>}
!13 = !{float addrspace(8388611)* @patch, <1 x i32> <i32 7>}
!14 = !{[4 x float] addrspace(8388612)* @levels, <1 x i32> <i32 8>}
!zgpu.symbols.input = !{!20, !21, !22}
!20 = !{[3 x <4 x float>] addrspace(8388609)* @in, i32 2, i32 4, i64 0, i32 3932196, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!21 = !{i32* @word, i32 4, i32 1, i64 0, i32 304644, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!22 = !{i32* @relative, i32 4, i32 1, i64 0, i32 303620, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!zgpu.symbols.output = !{!23, !24, !25}
!23 = !{[3 x <4 x float>] addrspace(8388610)* @out, i32 3, i32 4, i64 0, i32 3932196, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!24 = !{float addrspace(8388611)* @patch, i32 3, i32 1, i64 2, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!25 = !{[4 x float] addrspace(8388612)* @levels, i32 5, i32 4, i64 0, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!zgpu.tcs.input.controlpoints = !{!30}
!30 = !{i32 3}
!zgpu.previous.vertex.size = !{!31}
!31 = !{i32 32}
!zgpu.input.gl.pervertex.size = !{!32}
!zgpu.output.gl.pervertex.size = !{!32}
!32 = !{i32 16}
!zrodeza_default_ubo_size = !{!33}
!33 = !{i32 0}
!zrodeza_cb_locations = !{!34, !35}
!34 = !{i32 addrspace(8388613)* @"$PatchGlobalBasePtr32", <13 x i32> <i32 14, i32 -1, i32 0, i32 0, i32 16, i32 0, i32 0, i32 -1, i32 0, i32 64, i32 0, i32 -1, i32 -1>}
!35 = !{i32 addrspace(8388614)* @"$TessFactorGlobalBasePtr32", <13 x i32> <i32 14, i32 -1, i32 4, i32 0, i32 16, i32 0, i32 0, i32 -1, i32 0, i32 64, i32 0, i32 -1, i32 -1>}
