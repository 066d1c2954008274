; Pointers of which only the shader knows what memory they lead to: private, shared or a buffer.
;
; kernel    f
; groups    1 1 1
; pointer 0 i32  1 -2 3 -4 500 -600 70000 -80000
; pointer 1 i32  16 * 0
; result  1 i32  1 10 5 16 1 22 5 28 2 1 4 1 2 1 4 1

target datalayout = "e-p0:32:32-p1:64:64-p2:32:32-p3:32:32-p4:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:32:32"
target triple = "q100v1_64-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@shared = internal addrspace(3) global [8 x i32] undef, align 4

define i32 @sum(i32 addrspace(4)* %p) #1 {
  %next = getelementptr i32, i32 addrspace(4)* %p, i32 1
  %a = load i32, i32 addrspace(4)* %p, align 4
  %b = load i32, i32 addrspace(4)* %next, align 4
  %a3 = mul i32 %a, 3
  %s = add i32 %a3, %b
  ret i32 %s
}

define void @f(i32 addrspace(1)* %in, i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %own = alloca [2 x i32], align 4
  %own.0 = getelementptr [2 x i32], [2 x i32]* %own, i32 0, i32 0
  %own.1 = getelementptr [2 x i32], [2 x i32]* %own, i32 0, i32 1
  store i32 %i, i32* %own.0, align 4
  store i32 7, i32* %own.1, align 4
  %from = getelementptr i32, i32 addrspace(1)* %in, i32 %i
  %x = load i32, i32 addrspace(1)* %from, align 4
  %place = getelementptr [8 x i32], [8 x i32] addrspace(3)* @shared, i32 0, i32 %i
  store i32 %x, i32 addrspace(3)* %place, align 4
  call void @llvm.tessaly.barrier(i32 3)

  %private = addrspacecast i32* %own.0 to i32 addrspace(4)*
  %global = addrspacecast i32 addrspace(1)* %in to i32 addrspace(4)*
  %odd = trunc i32 %i to i1
  %half = lshr i32 %i, 1
  %half.odd = trunc i32 %half to i1
  %p1 = select i1 %half.odd, i32 addrspace(4)* addrspacecast (i32 addrspace(3)* getelementptr ([8 x i32], [8 x i32] addrspace(3)* @shared, i32 0, i32 2) to i32 addrspace(4)*), i32 addrspace(4)* %global
  %p = select i1 %odd, i32 addrspace(4)* %private, i32 addrspace(4)* %p1
  %s = call i32 @sum(i32 addrspace(4)* %p)
  %to = getelementptr i32, i32 addrspace(1)* %out, i32 %i
  store i32 %s, i32 addrspace(1)* %to, align 4

  ; Back to each space: a pointer into another one becomes null, which is -1 here and 0 for buffers.
  %as.private = addrspacecast i32 addrspace(4)* %p to i32*
  %as.shared = addrspacecast i32 addrspace(4)* %p to i32 addrspace(3)*
  %as.global = addrspacecast i32 addrspace(4)* %p to i32 addrspace(1)*
  %is.private = icmp eq i32* %as.private, %own.0
  %is.global = icmp eq i32 addrspace(1)* %as.global, %in
  %shared.number = ptrtoint i32 addrspace(3)* %as.shared to i32
  %is.shared = icmp ne i32 %shared.number, -1
  %k1 = select i1 %is.private, i32 1, i32 0
  %k2 = select i1 %is.global, i32 2, i32 0
  %k4 = select i1 %is.shared, i32 4, i32 0
  %k3 = add i32 %k1, %k2
  %kinds = add i32 %k3, %k4
  %to.kinds = getelementptr i32, i32 addrspace(1)* %to, i32 8
  store i32 %kinds, i32 addrspace(1)* %to.kinds, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32)
declare void @llvm.tessaly.barrier(i32)

attributes #0 = { nounwind "kernel" }
attributes #1 = { noinline nounwind }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @f, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
