; RUN: zgpu-run -codegen -stop-after=ZGPUInstructionSelector -verify-machineinstrs %s | FileCheck %s
; RUN: zgpu-run -codegen -verify-machineinstrs %s | FileCheck %s --check-prefix=DONE
; Products of matrices, convolutions and pipes.

; The driver learns which sampler the convolution reads.
; DONE: "opencl_kernel_sampler_literals", i32 1, i32 7}

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; The constants of the second argument begin behind the 2000 bytes of the first. The product is added
; to a copy of the old sum, which is read again.
; CHECK-LABEL: name: add_product
; CHECK: $hw_a0 = IMOVAi 0, 1
; CHECK: [[R:%[0-9]+]]:fullrc, %{{[0-9]+}}:fullrc, %{{[0-9]+}}:fullrc, %{{[0-9]+}}:fullrc, dead $hw_null0{{.*}} = FWMMaccu $pwc0_a, $hw_a0, 500, %{{[0-9]+}}, %{{[0-9]+}}, %{{[0-9]+}}, %{{[0-9]+}}, $hw_null0,{{.*}}, 0, %{{[0-9]+}}, %{{[0-9]+}}, %{{[0-9]+}}, %{{[0-9]+}}, $hw_null0
; DONE-LABEL: name: add_product
; DONE: $[[SUM:dp_r[0-9]_a]] = {{F?I?MOVrr|COPY}} {{.*}}$dp_r0_a
; DONE: $[[SUM]], {{.*}} = FWMMaccu
define void @add_product(i8 addrspace(2)* %first, i8 addrspace(2)* %second, <4 x float> addrspace(1)* %out) #0 {
  %m = load <4 x float>, <4 x float> addrspace(1)* %out
  %next = getelementptr <4 x float>, <4 x float> addrspace(1)* %out, i32 1
  %sum = load <4 x float>, <4 x float> addrspace(1)* %next
  %r = call <4 x float> @llvm.zgpu.wmm.mad.v4f32.p2i8.v4f32.v4f32(i8 addrspace(2)* %second, <4 x float> %m, <4 x float> %sum, i8 0, i32 0)
  %both = fadd <4 x float> %r, %sum
  store <4 x float> %both, <4 x float> addrspace(1)* %out
  ret void
}

; An image is an argument, and a sampler, too. So the sampler 7 gets the second slot.
; CHECK-LABEL: name: convolve
; CHECK: HIMOVri 1, 1
; CHECK: CONVr {{.*}}, 2, 0, 15
define void @convolve(i32 addrspace(1)* %image, <4 x float> addrspace(1)* %out, <2 x float> %at, <4 x half> %weights, i32 %sampler) #0 {
  call void @llvm.opencl.kernel.argument.samplert.fake.use(i32 %sampler)
  %id = ptrtoint i32 addrspace(1)* %image to i32
  %texture = inttoptr i32 %id to i32 addrspace(1)*
  %r = call <4 x float> @llvm.zgpu.conv.p1i32(i32 addrspace(1)* %texture, i32 7, <2 x float> %at, <2 x i16> <i16 3, i16 5>, <4 x half> %weights, i8 6, i32 1)
  store <4 x float> %r, <4 x float> addrspace(1)* %out
  ret void
}

; CHECK-LABEL: name: write_packet
; CHECK: [[ID:%[0-9]+]]:fullrc, %{{[0-9]+}}:fullrc, %{{[0-9]+}}:fullrc, %{{[0-9]+}}:fullrc = PIPRw
; CHECK: PIPCw [[ID]],
; The packet is written before others may read it.
; DONE-LABEL: name: write_packet
; DONE: PIPRw
; DONE: STORE
; DONE: PIPCw
define void @write_packet(<2 x i32> addrspace(1)* "_pipe_" %pipe, i32 %n) #0 {
  %info = call <4 x i32> @llvm.zgpu.get.pipe.info.p1v2i32(<2 x i32> addrspace(1)* %pipe)
  %id = call <4 x i32> @llvm.zgpu.pipe.reserve(<4 x i32> %info, i32 %n, i32 1)
  %address = extractelement <4 x i32> %id, i32 0
  %packet = inttoptr i32 %address to i32 addrspace(1)*
  store i32 %n, i32 addrspace(1)* %packet
  call void @llvm.zgpu.pipe.commit(<4 x i32> %id, i32 1)
  ret void
}

; A function that has the pipe as an argument takes the place of its calls, as does one that it gives the pipe to.
; CHECK-NOT: name: reserve
; CHECK-LABEL: name: call_with_pipe
; CHECK: PIPRr
define <4 x i32> @reserve(<2 x i32> addrspace(1)* %pipe) noinline {
  %info = call <4 x i32> @llvm.zgpu.get.pipe.info.p1v2i32(<2 x i32> addrspace(1)* %pipe)
  %id = call <4 x i32> @llvm.zgpu.pipe.reserve(<4 x i32> %info, i32 1, i32 0)
  ret <4 x i32> %id
}
define <4 x i32> @reserve_by_variable(<2 x i32> addrspace(1)* %pipe) noinline {
  %variable = alloca <2 x i32> addrspace(1)*
  store <2 x i32> addrspace(1)* %pipe, <2 x i32> addrspace(1)** %variable
  %again = load <2 x i32> addrspace(1)*, <2 x i32> addrspace(1)** %variable
  %id = call <4 x i32> @reserve(<2 x i32> addrspace(1)* %again)
  ret <4 x i32> %id
}
define void @call_with_pipe(<2 x i32> addrspace(1)* "_pipe_" %pipe) #0 {
  %id = call <4 x i32> @reserve_by_variable(<2 x i32> addrspace(1)* %pipe)
  call void @llvm.zgpu.pipe.commit(<4 x i32> %id, i32 0)
  ret void
}

declare <4 x float> @llvm.zgpu.wmm.mad.v4f32.p2i8.v4f32.v4f32(i8 addrspace(2)*, <4 x float>, <4 x float>, i8, i32)
declare void @llvm.opencl.kernel.argument.samplert.fake.use(i32)
declare <4 x float> @llvm.zgpu.conv.p1i32(i32 addrspace(1)*, i32, <2 x float>, <2 x i16>, <4 x half>, i8, i32)
declare <4 x i32> @llvm.zgpu.get.pipe.info.p1v2i32(<2 x i32> addrspace(1)*)
declare <4 x i32> @llvm.zgpu.pipe.reserve(<4 x i32>, i32, i32)
declare void @llvm.zgpu.pipe.commit(<4 x i32>, i32)
attributes #0 = { "kernel" }

!opencl.kernels = !{!0, !1, !2, !5}
!0 = !{void (i8 addrspace(2)*, i8 addrspace(2)*, <4 x float> addrspace(1)*)* @add_product}
!1 = !{void (i32 addrspace(1)*, <4 x float> addrspace(1)*, <2 x float>, <4 x half>, i32)* @convolve}
!2 = !{void (<2 x i32> addrspace(1)*, i32)* @write_packet}
!max_subgroup_constant_size = !{!3}
!3 = !{void (i8 addrspace(2)*, i8 addrspace(2)*, <4 x float> addrspace(1)*)* @add_product, !4}
!4 = !{i32 0, i32 2000, i32 1, i32 32}
!5 = !{void (<2 x i32> addrspace(1)*)* @call_with_pipe}
