; A table's element is read in a loop, at an address that LLVM computes in front of it.
;
; buffer 0 i32  0 1 2 3
; buffer 1 i32  4 * 0
; result 1 i32  0 200 300 400

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@numbers = internal addrspace(2) constant [4 x i32] [i32 100, i32 200, i32 300, i32 400], align 4

define void @main() {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %load = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %x = extractelement <1 x i32> %load, i32 0
  br label %loop

loop:
  %n = phi i32 [ 0, %entry ], [ %next, %more ]
  %sum = phi i32 [ 0, %entry ], [ %number, %more ]
  %test = icmp eq i32 %n, %x
  br i1 %test, label %end, label %more

more:
  %at = getelementptr inbounds [4 x i32], [4 x i32] addrspace(2)* @numbers, i32 0, i32 %x
  %number = load i32, i32 addrspace(2)* %at, align 4
  %next = add i32 %n, 1
  %again = icmp ult i32 %next, 3
  br i1 %again, label %loop, label %end

end:
  %result = phi i32 [ %sum, %loop ], [ %number, %more ]
  %data = insertelement <1 x i32> undef, i32 %result, i32 0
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
