; RUN: zgpu-run -chip=q100v1 -run-pass=IntrBalance %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

declare <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.i32.i32(i32, i32, i32, <2 x i32>, i32, i32, i32)
declare <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.v2i32.i32(i32, i32, i32, <2 x i32>, i32, <2 x i32>, i32)
declare <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32, i32, i32, i32)
declare void @use(<4 x i32>)
declare float @llvm.zgpu.rcp.f32(float)

; Two fetches of one buffer stay together, whatever that makes of the balance.
; CHECK-LABEL: define void @together
; CHECK-COUNT-2: call <4 x i32> @llvm.zgpu.isample
define void @together(i32 %i) {
  %a = call <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.i32.i32(i32 1, i32 1, i32 1, <2 x i32> <i32 5, i32 0>, i32 0, i32 %i, i32 undef), !zgpu.balance.candidate !0
  %b = call <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.i32.i32(i32 1, i32 1, i32 1, <2 x i32> <i32 5, i32 0>, i32 0, i32 7, i32 undef), !zgpu.balance.candidate !0
  call void @use(<4 x i32> %a)
  call void @use(<4 x i32> %b)
  ret void
}

; Of three buffers one moves: 48 to 0 becomes 32 to 32.
; CHECK-LABEL: define void @shared
; CHECK: %[[A:.*]] = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 524545, i32 1, i32 5, i32 %i){{.*}} !resource_usage
; CHECK-COUNT-2: call <4 x i32> @llvm.zgpu.isample
; CHECK: call void @use(<4 x i32> %[[A]])
define void @shared(i32 %i, float %x) {
  %a = call <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.i32.i32(i32 1025, i32 1, i32 1, <2 x i32> <i32 5, i32 0>, i32 0, i32 %i, i32 undef), !zgpu.balance.candidate !0, !resource_usage !2
  %b = call <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.i32.i32(i32 1, i32 1, i32 1, <2 x i32> <i32 6, i32 0>, i32 0, i32 %i, i32 undef), !zgpu.balance.candidate !0
  %c = call <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.i32.i32(i32 1, i32 1, i32 1, <2 x i32> <i32 7, i32 0>, i32 0, i32 %i, i32 undef), !zgpu.balance.candidate !0
  call void @use(<4 x i32> %a)
  call void @use(<4 x i32> %b)
  call void @use(<4 x i32> %c)
  %x1 = udiv i32 %i, 3
  %x2 = udiv i32 %x1, %i
  %x3 = udiv i32 %x2, %i
  ret void
}

; The flag asks for the other unit. The number of the sample is a part of the load's coordinate.
; CHECK-LABEL: define void @asked
; CHECK: %[[AT:.*]] = insertelement <3 x i32> %{{.*}}, i32 %s, i64 2
; CHECK: load.uav.v4i32.v3i32(i32 528385, i32 1, i32 5, <3 x i32> %[[AT]])
; CHECK: %[[SLOT:.*]] = call <2 x i32> @llvm.zgpu.icreate.map2{{.*}}(i32 9, i32 0)
; CHECK: isample{{.*}}(i32 4194305, i32 1, i32 0, <2 x i32> %[[SLOT]], i32 0, i32 %s, i32 undef)
define void @asked(<2 x i32> %at, i32 %s) {
  %a = call <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.v2i32.i32(i32 1, i32 1, i32 1, <2 x i32> <i32 5, i32 0>, i32 2, <2 x i32> %at, i32 %s), !zgpu.balance.candidate !1
  %b = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 67108865, i32 1, i32 9, i32 %s), !zgpu.balance.candidate !1
  call void @use(<4 x i32> %a)
  call void @use(<4 x i32> %b)
  ret void
}

; It stays asked for when other fetches of the buffer follow, which join those before it.
; CHECK-LABEL: define void @asked_among_others
; CHECK: %a = call <4 x i32> @llvm.zgpu.isample
; CHECK: load.uav{{.*}}i32 2)
; CHECK: %c = call <4 x i32> @llvm.zgpu.isample
define void @asked_among_others(i32 addrspace(1)* %busy) {
  %a = call <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.i32.i32(i32 1, i32 1, i32 1, <2 x i32> <i32 5, i32 0>, i32 0, i32 1, i32 undef), !zgpu.balance.candidate !0
  %b = call <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.i32.i32(i32 1, i32 1, i32 1, <2 x i32> <i32 5, i32 0>, i32 0, i32 2, i32 undef), !zgpu.balance.candidate !1
  %c = call <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.i32.i32(i32 1, i32 1, i32 1, <2 x i32> <i32 5, i32 0>, i32 0, i32 3, i32 undef), !zgpu.balance.candidate !0
  call void @use(<4 x i32> %a)
  %m0 = load volatile i32, i32 addrspace(1)* %busy
  %m1 = load volatile i32, i32 addrspace(1)* %busy
  %m2 = load volatile i32, i32 addrspace(1)* %busy
  %m3 = load volatile i32, i32 addrspace(1)* %busy
  call void @use(<4 x i32> %b)
  call void @use(<4 x i32> %c)
  ret void
}

; The other unit would find another resource in a slot of this number.
; CHECK-LABEL: define void @in_slot
; CHECK: call <4 x i32> @llvm.zgpu.isample
define void @in_slot(i32 %i) {
  %a = call <4 x i32> @llvm.zgpu.isample.v4i32.v2i32.i32.i32(i32 0, i32 1, i32 1, <2 x i32> <i32 5, i32 0>, i32 0, i32 %i, i32 undef), !zgpu.balance.candidate !1
  call void @use(<4 x i32> %a)
  ret void
}

!0 = !{i32 2, i32 0}
!1 = !{i32 1, i32 1}
!2 = !{i32 1}
