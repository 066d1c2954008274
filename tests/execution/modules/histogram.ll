; Counts bytes: first in local memory, then for all groups.
;
; kernel    count
; groups    3 1 1
; pointer 0 i32  16909060 67305985 50462976 1234567 -1 0 255 65535
; pointer 0 i32  88 * 84281096
; pointer 1 i32  16 * 0
; result  1 i32  11 3 4 3 2 88 89 89 88 0 0 0 0 0 0 7

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

@count.part = internal addrspace(3) global [16 x i32] undef, align 4

define void @count(i8 addrspace(1)* nocapture readonly %in, i32 addrspace(1)* %out) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 32, i32 1, i32 1)
  %call = call i32 @llvm.opencl.get.local.id(i32 0) #4
  %cmp = icmp slt i32 %call, 16
  br i1 %cmp, label %if.then, label %if.end

if.then:
  %arrayidx = getelementptr inbounds [16 x i32], [16 x i32] addrspace(3)* @count.part, i32 0, i32 %call
  store i32 0, i32 addrspace(3)* %arrayidx, align 4
  br label %if.end

if.end:
  fence syncscope("zgpu.3.4") acq_rel
  call void @llvm.tessaly.barrier(i32 3)
  br label %for.body

for.cond.cleanup:
  fence syncscope("zgpu.3.4") acq_rel
  call void @llvm.tessaly.barrier(i32 3)
  br i1 %cmp, label %if.then10, label %if.end16

for.body:
  %n.026 = phi i32 [ 0, %if.end ], [ %inc, %for.body ]
  %call2 = call i32 @llvm.opencl.get.group.id(i32 0) #4
  %mul = shl i32 %call2, 5
  %add = add i32 %mul, %call
  %mul3 = shl i32 %add, 2
  %add4 = add i32 %mul3, %n.026
  %arrayidx5 = getelementptr inbounds i8, i8 addrspace(1)* %in, i32 %add4
  %0 = load i8, i8 addrspace(1)* %arrayidx5, align 1
  %1 = and i8 %0, 15
  %and = zext i8 %1 to i32
  %arrayidx6 = getelementptr inbounds [16 x i32], [16 x i32] addrspace(3)* @count.part, i32 0, i32 %and
  %call7 = atomicrmw add i32 addrspace(3)* %arrayidx6, i32 1 monotonic
  %inc = add nuw nsw i32 %n.026, 1
  %cmp1 = icmp ult i32 %n.026, 3
  br i1 %cmp1, label %for.body, label %for.cond.cleanup

if.then10:
  %arrayidx11 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %call
  %arrayidx13 = getelementptr inbounds [16 x i32], [16 x i32] addrspace(3)* @count.part, i32 0, i32 %call
  %2 = load i32, i32 addrspace(3)* %arrayidx13, align 4
  %call15 = atomicrmw add i32 addrspace(1)* %arrayidx11, i32 %2 monotonic
  br label %if.end16

if.end16:
  ret void
}

declare i32 @llvm.opencl.get.local.id(i32) #1

declare void @llvm.tessaly.barrier(i32) #2

declare i32 @llvm.opencl.get.group.id(i32) #1

attributes #0 = { nounwind "kernel" }
attributes #1 = { convergent nofree nounwind readnone willreturn }
attributes #2 = { convergent }
attributes #3 = { nounwind willreturn }
attributes #4 = { convergent nounwind readnone willreturn }
attributes #5 = { convergent nounwind }

!opencl.kernels = !{!900}
!900 = !{void (i8 addrspace(1)*, i32 addrspace(1)*)* @count, !901}
!901 = !{!"arg_name_type", !"int*", !"int*"}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
