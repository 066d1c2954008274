; Five rounds of the game of life, in bytes of local memory.
;
; kernel    life
; pointer 0 i32  0 0 0 0 0 0 0 0 0 0 1 0 0 0 0 0 0 0 0 1 0 0 0 0 0 1 1 1 0 0 0 0 0 0 0 0 0 0 0 0 0 1 1 0 0 0 0 0 0 1 1 0 0 0 1 0 0 0 0 0 0 0 1 0
; result  0 i32  0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0
; result  0 i32  0 0 0 1 0 0 0 0 0 0 1 0 1 0 0 0
; result  0 i32  0 1 0 1 0 0 0 0 1 0 0 1 0 0 0 0
; result  0 i32  1 0 1 0 0 0 0 0 0 1 0 0 0 0 0 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

@life.board = internal unnamed_addr addrspace(3) global [2 x [64 x i8]] undef, align 1

define void @life(i32 addrspace(1)* nocapture %cells) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 8, i32 1)
  %call = call i32 @llvm.opencl.get.local.id(i32 0) #3
  %call1 = call i32 @llvm.opencl.get.local.id(i32 1) #3
  %mul = shl nsw i32 %call1, 3
  %add = add nsw i32 %mul, %call
  %arrayidx = getelementptr inbounds i32, i32 addrspace(1)* %cells, i32 %add
  %0 = load i32, i32 addrspace(1)* %arrayidx, align 4
  %conv = trunc i32 %0 to i8
  %arrayidx2 = getelementptr inbounds [2 x [64 x i8]], [2 x [64 x i8]] addrspace(3)* @life.board, i32 0, i32 0, i32 %add
  store i8 %conv, i8 addrspace(3)* %arrayidx2, align 1
  fence syncscope("zgpu.3.4") acq_rel
  call void @llvm.tessaly.barrier(i32 3)
  br label %for.cond4.preheader

for.cond4.preheader:
  %t.078 = phi i32 [ 0, %entry ], [ %inc41, %lor.end ]
  %and = and i32 %t.078, 1
  br label %for.cond9.preheader

for.cond.cleanup:
  %arrayidx43 = getelementptr inbounds [2 x [64 x i8]], [2 x [64 x i8]] addrspace(3)* @life.board, i32 0, i32 1, i32 %add
  %1 = load i8, i8 addrspace(3)* %arrayidx43, align 1
  %conv44 = zext i8 %1 to i32
  store i32 %conv44, i32 addrspace(1)* %arrayidx, align 4
  ret void

for.cond9.preheader:
  %dy.077 = phi i32 [ -1, %for.cond4.preheader ], [ %inc25, %for.cond.cleanup12 ]
  %n.076 = phi i32 [ 0, %for.cond4.preheader ], [ %n.2, %for.cond.cleanup12 ]
  %add15 = add nsw i32 %dy.077, %call1
  %and16 = shl i32 %add15, 3
  %mul17 = and i32 %and16, 56
  br label %for.body13

for.cond.cleanup7:
  switch i32 %n.2, label %lor.end.fold.split [
    i32 3, label %lor.end
    i32 2, label %land.rhs
  ]

for.cond.cleanup12:
  %inc25 = add nsw i32 %dy.077, 1
  %cmp5 = icmp slt i32 %dy.077, 1
  br i1 %cmp5, label %for.cond9.preheader, label %for.cond.cleanup7

for.body13:
  %dx.074 = phi i32 [ -1, %for.cond9.preheader ], [ %inc, %for.inc ]
  %n.173 = phi i32 [ %n.076, %for.cond9.preheader ], [ %n.2, %for.inc ]
  %or = or i32 %dx.074, %dy.077
  %tobool.not = icmp eq i32 %or, 0
  br i1 %tobool.not, label %for.inc, label %if.then

if.then:
  %add18 = add nsw i32 %dx.074, %call
  %and19 = and i32 %add18, 7
  %add20 = or i32 %and19, %mul17
  %arrayidx21 = getelementptr inbounds [2 x [64 x i8]], [2 x [64 x i8]] addrspace(3)* @life.board, i32 0, i32 %and, i32 %add20
  %2 = load i8, i8 addrspace(3)* %arrayidx21, align 1
  %conv22 = zext i8 %2 to i32
  %add23 = add nsw i32 %n.173, %conv22
  br label %for.inc

for.inc:
  %n.2 = phi i32 [ %add23, %if.then ], [ %n.173, %for.body13 ]
  %inc = add nsw i32 %dx.074, 1
  %cmp10 = icmp slt i32 %dx.074, 1
  br i1 %cmp10, label %for.body13, label %for.cond.cleanup12

land.rhs:
  %and31 = and i32 %t.078, 1
  %arrayidx33 = getelementptr inbounds [2 x [64 x i8]], [2 x [64 x i8]] addrspace(3)* @life.board, i32 0, i32 %and31, i32 %add
  %3 = load i8, i8 addrspace(3)* %arrayidx33, align 1
  %tobool35 = icmp ne i8 %3, 0
  br label %lor.end

lor.end.fold.split:
  br label %lor.end

lor.end:
  %4 = phi i1 [ true, %for.cond.cleanup7 ], [ %tobool35, %land.rhs ], [ false, %lor.end.fold.split ]
  %conv36 = zext i1 %4 to i8
  %neg = and i32 %t.078, 1
  %and37 = xor i32 %neg, 1
  %arrayidx39 = getelementptr inbounds [2 x [64 x i8]], [2 x [64 x i8]] addrspace(3)* @life.board, i32 0, i32 %and37, i32 %add
  store i8 %conv36, i8 addrspace(3)* %arrayidx39, align 1
  fence syncscope("zgpu.3.4") acq_rel
  call void @llvm.tessaly.barrier(i32 3)
  %inc41 = add nuw nsw i32 %t.078, 1
  %cmp = icmp ult i32 %t.078, 4
  br i1 %cmp, label %for.cond4.preheader, label %for.cond.cleanup
}

declare i32 @llvm.opencl.get.local.id(i32) #1

declare void @llvm.tessaly.barrier(i32) #2

attributes #0 = { nounwind "kernel" }
attributes #1 = { convergent nofree nounwind readnone willreturn }
attributes #2 = { convergent }
attributes #3 = { convergent nounwind readnone willreturn }
attributes #4 = { convergent nounwind }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*)* @life, !901}
!901 = !{!"arg_name_type", !"int*"}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
