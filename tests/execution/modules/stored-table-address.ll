; The address of a table's element waits in a private variable.
;
; groups 1 1 1
; buffer 0 i32  0 1 2 3
; buffer 1 i32  0 0 0 0
; result 1 i32  100 200 300 400

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@numbers = internal addrspace(2) constant [4 x i32] [i32 100, i32 200, i32 300, i32 400], align 4

define void @main() {
  %kept = alloca i32 addrspace(2)*, align 4
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %load = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %x = extractelement <1 x i32> %load, i64 0
  %at = getelementptr inbounds [4 x i32], [4 x i32] addrspace(2)* @numbers, i32 0, i32 %x
  store i32 addrspace(2)* %at, i32 addrspace(2)** %kept, align 4
  %number = load i32, i32 addrspace(2)* %at, align 4
  %data = insertelement <1 x i32> undef, i32 %number, i64 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %data)
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32, i32, i32, i32)
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!0 = !{i32 5}
!1 = !{i32 192}
!2 = !{i32 512}
