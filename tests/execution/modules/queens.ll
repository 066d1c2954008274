; The number of ways to put queens on boards of 6x6 and 7x7, with loops that go on and end early.
;
; kernel    queens
; pointer 0 i32  8 * 0
; result  0 i32  4 36 3 23 0 4 4 36

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @queens(i32 addrspace(1)* nocapture writeonly %out) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %at = alloca [8 x i32], align 4
  %at84 = bitcast [8 x i32]* %at to i8*
  %call = call i32 @llvm.opencl.get.local.id(i32 0) #4
  %and = and i32 %call, 1
  %0 = bitcast [8 x i32]* %at to i8*
  call void @llvm.lifetime.start.p0i8(i64 32, i8* nonnull %0) #5
  call void @llvm.memset.p0i8.i32(i8* nonnull align 4 dereferenceable(32) %at84, i8 -1, i32 32, i1 false)
  %add = or i32 %and, 6
  %rem = srem i32 %call, %add
  %cmp1 = icmp slt i32 %call, 4
  %sub = sext i1 %cmp1 to i32
  %add2 = add i32 %rem, %sub
  %arrayidx3 = getelementptr inbounds [8 x i32], [8 x i32]* %at, i32 0, i32 0
  store i32 %add2, i32* %arrayidx3, align 4
  %sub36 = add nuw nsw i32 %and, 5
  br label %while.body

while.body:
  %row.082 = phi i32 [ 0, %entry ], [ %row.2, %cleanup44 ]
  %count.080 = phi i32 [ 0, %entry ], [ %count.2, %cleanup44 ]
  %arrayidx6 = getelementptr inbounds [8 x i32], [8 x i32]* %at, i32 0, i32 %row.082
  %1 = load i32, i32* %arrayidx6, align 4
  %inc7 = add nsw i32 %1, 1
  store i32 %inc7, i32* %arrayidx6, align 4
  %cmp8.not = icmp slt i32 %inc7, %add
  br i1 %cmp8.not, label %for.cond11.preheader, label %if.then

for.cond11.preheader:
  %cmp1278 = icmp sgt i32 %row.082, 0
  br i1 %cmp1278, label %for.body15, label %if.end35

if.then:
  %dec = add nsw i32 %row.082, -1
  store i32 -1, i32* %arrayidx6, align 4
  br label %cleanup44

for.cond11:
  %cmp12 = icmp sgt i32 %row.082, %inc32
  br i1 %cmp12, label %for.body15, label %if.end35

for.body15:
  %r.079 = phi i32 [ %inc32, %for.cond11 ], [ 0, %for.cond11.preheader ]
  %arrayidx16 = getelementptr inbounds [8 x i32], [8 x i32]* %at, i32 0, i32 %r.079
  %2 = load i32, i32* %arrayidx16, align 4
  %cmp17 = icmp eq i32 %2, %inc7
  br i1 %cmp17, label %cleanup44, label %lor.lhs.false

lor.lhs.false:
  %cmp20 = icmp sgt i32 %2, %inc7
  %sub23 = sub nsw i32 %2, %inc7
  %sub25 = sub nsw i32 %inc7, %2
  %cond = select i1 %cmp20, i32 %sub23, i32 %sub25
  %sub26 = sub nsw i32 %row.082, %r.079
  %cmp27 = icmp eq i32 %cond, %sub26
  %inc32 = add nuw nsw i32 %r.079, 1
  br i1 %cmp27, label %cleanup44, label %for.cond11

if.end35:
  %cmp37 = icmp eq i32 %row.082, %sub36
  br i1 %cmp37, label %if.then39, label %if.end41

if.then39:
  %inc40 = add nsw i32 %count.080, 1
  br label %cleanup44

if.end41:
  %inc42 = add nsw i32 %row.082, 1
  br label %cleanup44

cleanup44:
  %count.2 = phi i32 [ %count.080, %if.then ], [ %inc40, %if.then39 ], [ %count.080, %if.end41 ], [ %count.080, %for.body15 ], [ %count.080, %lor.lhs.false ]
  %row.2 = phi i32 [ %dec, %if.then ], [ %row.082, %if.then39 ], [ %inc42, %if.end41 ], [ %row.082, %for.body15 ], [ %row.082, %lor.lhs.false ]
  %cmp4 = icmp sgt i32 %row.2, -1
  br i1 %cmp4, label %while.body, label %while.end

while.end:
  %arrayidx45 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %call
  store i32 %count.2, i32 addrspace(1)* %arrayidx45, align 4
  call void @llvm.lifetime.end.p0i8(i64 32, i8* nonnull %0) #5
  ret void
}

declare void @llvm.lifetime.start.p0i8(i64 immarg, i8* nocapture) #1

declare i32 @llvm.opencl.get.local.id(i32) #2

declare void @llvm.lifetime.end.p0i8(i64 immarg, i8* nocapture) #1

declare void @llvm.memset.p0i8.i32(i8* nocapture writeonly, i8, i32, i1 immarg) #3

attributes #0 = { nounwind "kernel" }
attributes #1 = { argmemonly nofree nosync nounwind willreturn }
attributes #2 = { convergent nofree nounwind readnone willreturn }
attributes #3 = { argmemonly nofree nounwind willreturn writeonly }
attributes #4 = { convergent nounwind readnone willreturn }
attributes #5 = { nounwind }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*)* @queens, !901}
!901 = !{!"arg_name_type", !"int*"}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
