; A pointer walks through a table of constants and is compared with another one.
;
; groups    1 1 1
; buffer 0 i32  0 1 2 3 4 5 6 7
; buffer 1 i32  8 * 0
; result 1 i32  10 10 30 60 100 150 210 280

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@t = internal addrspace(2) constant [8 x i32] [i32 10, i32 20, i32 30, i32 40, i32 50, i32 60, i32 70, i32 80], align 4

define void @main() {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %xx = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %x = extractelement <1 x i32> %xx, i32 0
  br label %l
l:
  %p = phi i32 addrspace(2)* [ getelementptr ([8 x i32], [8 x i32] addrspace(2)* @t, i32 0, i32 0), %entry ], [ %q, %l ]
  %s = phi i32 [ 0, %entry ], [ %n, %l ]
  %v = load i32, i32 addrspace(2)* %p, align 4
  %n = add i32 %s, %v
  %q = getelementptr i32, i32 addrspace(2)* %p, i32 1
  %lim = getelementptr inbounds [8 x i32], [8 x i32] addrspace(2)* @t, i32 0, i32 %x
  %c = icmp ult i32 addrspace(2)* %q, %lim
  br i1 %c, label %l, label %e
e:
  %r = add i32 %n, 0
  %rr = insertelement <1 x i32> undef, i32 %r, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %rr)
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
