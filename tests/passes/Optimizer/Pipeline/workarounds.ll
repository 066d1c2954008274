; RUN: zgpu-run -run-pass=OpenGLWorkarounds %s | FileCheck %s

; Variables in memory: 0 is an input, 1 a uniform.
@input = external global float
@uniform = external global float
!zgpu.named_addrspace.bases = !{!0, !1}
!zgpu.symbols.input = !{!0}
!0 = !{float* @input}
!1 = !{float* @uniform}

declare <4 x half> @llvm.zgpu.fsample.v4f16.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <2 x i32> @llvm.zgpu.calculateBlockInfo(<2 x i32>)
declare <4 x float> @llvm.zgpu.texture.img.v4f32.v3i32.v2f32.v2i32(i32, i32, i32, i32, <3 x i32>, i32, <2 x float>, <2 x i32>)

; A stored value is flushed; arithmetic does that by itself.
; CHECK-LABEL: define float @denormals
; CHECK: [[X:%.*]] = load float
; CHECK: [[F:%.*]] = fadd float [[X]], 0.000000e+00
; CHECK: store float [[F]], float* %to
; CHECK: fmul float [[X]], 2.000000e+00
define float @denormals(float addrspace(8388609)* %from, float* %to) {
  %x = load float, float addrspace(8388609)* %from
  store float %x, float* %to
  %y = fmul float %x, 2.0
  ret float %y
}

; CHECK-LABEL: define half @packed
; CHECK: [[H:%.*]] = bitcast i16 %low to half
; CHECK: fadd half [[H]], 0xH0000
define half @packed(i32 addrspace(8388609)* %from) {
  %word = load i32, i32 addrspace(8388609)* %from
  %low = trunc i32 %word to i16
  %h = bitcast i16 %low to half
  ret half %h
}

; The first input is also read as a float, so its conversion has to stay.
; CHECK-LABEL: define void @inputs
; CHECK: fptrunc float %x to half{{$}}
; CHECK: fptrunc float %y to half, !reassoc
define void @inputs(float addrspace(8388608)* %from, float* %to) {
  %x = load float, float addrspace(8388608)* %from
  %n = fptrunc float %x to half, !reassoc !2
  %w = fpext half %n to float
  %s = fmul float %x, %w
  store float %s, float* %to
  %y = load float, float addrspace(8388608)* %from
  %m = fptrunc float %y to half, !reassoc !2
  %v = fpext half %m to float
  store float %v, float* %to
  ret void
}
!2 = !{}

; CHECK-LABEL: define float @texture
; CHECK: insertelement <2 x float> undef, float %u, i32 0
; CHECK: [[T:%.*]] = call <4 x float> @llvm.zgpu.fsample.v4f32
; CHECK-NEXT: [[R:%.*]] = extractelement <4 x float> [[T]], i32 0
; CHECK-NEXT: ret float [[R]]
define float @texture(float %u) {
  %n = fptrunc float %u to half
  %w = fpext half %n to float
  %c = insertelement <2 x float> undef, float %w, i32 0
  %t = call <4 x half> @llvm.zgpu.fsample.v4f16.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %c, i32 0)
  %r = extractelement <4 x half> %t, i32 0
  %f = fpext half %r to float
  ret float %f
}

; The blocks stay in their registers until both ways have met.
; CHECK-LABEL: define void @blocks
; CHECK-NOT: calculateBlockInfo
; CHECK: call {{.*}} @llvm.zgpu.texture.img{{.*}}, <2 x i32> %blocks)
; CHECK: end:
; CHECK-NEXT: call void @llvm.zgpu.lastuse.v2i32(<2 x i32> %blocks)
define void @blocks(<2 x i32> %blocks, <2 x float> %at, i1 %c, <4 x float>* %to) {
  %info = call <2 x i32> @llvm.zgpu.calculateBlockInfo(<2 x i32> %blocks)
  br i1 %c, label %then, label %end
then:
  %t = call <4 x float> @llvm.zgpu.texture.img.v4f32.v3i32.v2f32.v2i32(i32 0, i32 0, i32 0, i32 0, <3 x i32> undef, i32 1, <2 x float> %at, <2 x i32> %info)
  store <4 x float> %t, <4 x float>* %to
  br label %end
end:
  ret void
}

; Blocks reach the texture also in parts, or as some of several.
; CHECK-LABEL: define <4 x float> @chosenBlocks
; CHECK-NOT: calculateBlockInfo
; CHECK: select i1 %c, <2 x i32> %a, <2 x i32> %b
define <4 x float> @chosenBlocks(<2 x i32> %a, <2 x i32> %b, <2 x float> %at, i1 %c) {
  %first = call <2 x i32> @llvm.zgpu.calculateBlockInfo(<2 x i32> %a)
  %second = call <2 x i32> @llvm.zgpu.calculateBlockInfo(<2 x i32> %b)
  %info = select i1 %c, <2 x i32> %first, <2 x i32> %second
  %x = extractelement <2 x i32> %info, i32 0
  %y = extractelement <2 x i32> %info, i32 1
  %half = insertelement <2 x i32> undef, i32 %x, i32 0
  %whole = insertelement <2 x i32> %half, i32 %y, i32 1
  %t = call <4 x float> @llvm.zgpu.texture.img.v4f32.v3i32.v2f32.v2i32(i32 0, i32 0, i32 0, i32 0, <3 x i32> undef, i32 1, <2 x float> %at, <2 x i32> %whole)
  ret <4 x float> %t
}
