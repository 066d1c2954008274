; RUN: zgpu-run -run-pass=LowerHighLevelIntrinsics %s | FileCheck %s
;
; Images and samplers of a kernel get slots, counted for each kind.

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
%image = type opaque
%tensor = type opaque

; A tensor takes two slots. The sampler that is written as a number comes behind the argument, once.
; CHECK-LABEL: define void @slots
; CHECK: call <4 x float> @llvm.zgpu.texture.img.{{.*}}(i32 32, i32 0, i32 0, i32 0, <3 x i32> <i32 0, i32 0, i32 3>, i32 2, <2 x float> %at, <2 x i32> <i32 5, i32 6>)
; CHECK: call <4 x half> @llvm.zgpu.texture.img.{{.*}}(i32 32, i32 0, i32 0, i32 0, <3 x i32> <i32 1, i32 1, i32 3>, i32 5, <2 x i32> zeroinitializer, <2 x i32> <i32 7, i32 8>)
; CHECK: call <4 x float> @llvm.zgpu.gather.4x.{{.*}}(i32 32, i32 0, i32 0, <2 x i32> <i32 0, i32 1>, i32 2, <2 x float> %at, i32 0)
; CHECK: call <4 x float> @llvm.zgpu.load.uav.{{.*}}, i32 0, i32 0, <2 x i32> zeroinitializer)
; CHECK: call void @use(%image addrspace(1)* inttoptr (i32 3 to %image addrspace(1)*), i32 0, i32 7)
define void @slots(%image addrspace(1)* %a, i32 %s, %image addrspace(1)* "read_write" %w, %tensor addrspace(1)* "_tensor_" %t, %image addrspace(1)* %b, <2 x float> %at) #0 {
  call void @llvm.opencl.kernel.argument.samplert.fake.use(i32 %s)
  %1 = call <4 x float> @llvm.zgpu.img.v4f32.p1i8.v2f32.p1i8.v2i32(%image addrspace(1)* %a, <2 x float> %at, i32 %s, <2 x i32> <i32 6, i32 1>, %image addrspace(1)* %b, <2 x i32> <i32 5, i32 6>, i32 2)
  %2 = call <4 x half> @llvm.zgpu.accl.mm.h.p1i8.p1i8(%tensor addrspace(1)* %t, <2 x i32> zeroinitializer, %image addrspace(1)* %b, <2 x i32> <i32 7, i32 8>, i32 20)
  %3 = call <4 x float> @llvm.zgpu.gather4x.v4f32.p1i8.v2f32(%image addrspace(1)* %a, i32 20, <2 x float> %at, i32 2, <2 x i32> <i32 6, i32 1>, i16 0, i16 0)
  %4 = call <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%image addrspace(1)* %w, <2 x i32> zeroinitializer, i32 9, <2 x i32> <i32 6, i32 1>, <2 x i32> zeroinitializer, <2 x i32> zeroinitializer)
  call void @use(%image addrspace(1)* %b, i32 %s, i32 7)
  ret void
}

; A function gets the slots as numbers. The size of an array is its last element.
; CHECK-LABEL: define void @use
; CHECK: %[[SLOT:.*]] = ptrtoint %image addrspace(1)* %i to i32
; CHECK: %[[IMAGE:.*]] = insertelement <2 x i32> undef, i32 %[[SLOT]], i64 0
; CHECK: %[[BOTH:.*]] = insertelement <2 x i32> %[[IMAGE]], i32 %s, i64 1
; CHECK: call <4 x float> @llvm.zgpu.isample.{{.*}}, i32 0, i32 0, <2 x i32> %[[BOTH]], i32 1, <2 x i32> zeroinitializer, i32 4)
; CHECK: %[[SIZE:.*]] = call <4 x i16> @llvm.zgpu.texture.getsize
; CHECK: extractelement <4 x i16> %[[SIZE]], i64 3
define void @use(%image addrspace(1)* %i, i32 %s, i32 %n) {
  %1 = call <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%image addrspace(1)* %i, <2 x i32> zeroinitializer, i32 %s, <2 x i32> <i32 6, i32 577>, <2 x i32> <i32 4, i32 0>, <2 x i32> zeroinitializer)
  %2 = call i32 @llvm.zgpu.image.query.i32.p1i8(%image addrspace(1)* %i, <2 x i32> <i32 7, i32 65>, i32 5, i32 0, i32 0)
  ret void
}

; A pointer that is read like an image. The driver hears of all slots.
; CHECK-LABEL: define void @promoted
; CHECK: !opencl_resource_usage = !{![[SLOTS:[0-9]+]], ![[PROMOTED:[0-9]+]]}
; CHECK: ![[SLOTS]] = !{{.*}} @slots, ![[A:[0-9]+]], ![[L:[0-9]+]]}
; CHECK: ![[A]] = !{!"opencl_kernel_argument_slot", i32 0, i32 0, i32 0, i32 1, i32 3, i32 -1}
; CHECK: ![[L]] = !{!"opencl_kernel_sampler_literals", i32 1, i32 20}
; CHECK: ![[PROMOTED]] = !{{.*}} @promoted, ![[P:[0-9]+]]}
; CHECK: ![[P]] = !{!"opencl_kernel_argument_slot", i32 0}
define void @promoted(i32 addrspace(1)* %promoted) #0 {
  ret void
}

declare void @llvm.opencl.kernel.argument.samplert.fake.use(i32)
declare <4 x float> @llvm.zgpu.img.v4f32.p1i8.v2f32.p1i8.v2i32(%image addrspace(1)*, <2 x float>, i32, <2 x i32>, %image addrspace(1)*, <2 x i32>, i32)
declare <4 x half> @llvm.zgpu.accl.mm.h.p1i8.p1i8(%tensor addrspace(1)*, <2 x i32>, %image addrspace(1)*, <2 x i32>, i32)
declare <4 x float> @llvm.zgpu.gather4x.v4f32.p1i8.v2f32(%image addrspace(1)*, i32, <2 x float>, i32, <2 x i32>, i16, i16)
declare <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%image addrspace(1)*, <2 x i32>, i32, <2 x i32>, <2 x i32>, <2 x i32>)
declare i32 @llvm.zgpu.image.query.i32.p1i8(%image addrspace(1)*, <2 x i32>, i32, i32, i32)
attributes #0 = { nounwind "kernel" }
!zgpu.opencl.promoted.pointer = !{!0}
!0 = !{void (i32 addrspace(1)*)* @promoted, i32 0}
