; A small virtual machine.
;
; kernel    run
; pointer 0 i32  1 5 1 7 2 4 3 1 2 9 6 3 1 -3 2 5 100 7 1 2 4 0 8 0 0 0 0 0 0 0 0 0
; pointer 1 i32  16 * 0
; result  1 i32  4081205 4081201 4146800 4146794 4081213 4081225 4146804 4146798
; result  1 i32  4081221 4081217 3950124 4146802 4081229 4081209 3950128 3950122

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @run(i32 addrspace(1)* nocapture readonly %code, i32 addrspace(1)* nocapture writeonly %out) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 16, i32 1, i32 1)
  %stack = alloca [8 x i32], align 4
  %call = call i32 @llvm.opencl.get.local.id(i32 0) #3
  %0 = bitcast [8 x i32]* %stack to i8*
  call void @llvm.lifetime.start.p0i8(i64 32, i8* nonnull %0) #4
  br label %for.body

for.body:
  %i.088 = phi i32 [ 0, %entry ], [ %inc, %for.body ]
  %arrayidx = getelementptr inbounds [8 x i32], [8 x i32]* %stack, i32 0, i32 %i.088
  store i32 %i.088, i32* %arrayidx, align 4
  %inc = add nuw nsw i32 %i.088, 1
  %cmp = icmp ult i32 %i.088, 7
  br i1 %cmp, label %for.body, label %while.cond.preheader

while.cond.preheader:
  %and = and i32 %call, 3
  br label %while.cond

while.cond:
  %acc.0 = phi i32 [ %acc.2, %cleanup ], [ %call, %while.cond.preheader ]
  %sp.0 = phi i32 [ %sp.2, %cleanup ], [ 0, %while.cond.preheader ]
  %steps.0 = phi i32 [ %inc1, %cleanup ], [ 0, %while.cond.preheader ]
  %pc.0 = phi i32 [ %pc.2, %cleanup ], [ %and, %while.cond.preheader ]
  %inc1 = add nuw nsw i32 %steps.0, 1
  %cmp2 = icmp ult i32 %steps.0, 100
  br i1 %cmp2, label %while.body, label %far

while.body:
  %and3 = and i32 %pc.0, 31
  %arrayidx4 = getelementptr inbounds i32, i32 addrspace(1)* %code, i32 %and3
  %1 = load i32, i32 addrspace(1)* %arrayidx4, align 4
  %trunc = trunc i32 %1 to i4
  switch i4 %trunc, label %sw.default [
    i4 0, label %cleanup
    i4 1, label %sw.bb6
    i4 2, label %sw.bb11
    i4 3, label %sw.bb16
    i4 4, label %sw.bb20
    i4 5, label %sw.bb24
    i4 6, label %sw.bb29
    i4 7, label %sw.bb35
  ]

sw.bb6:
  %add = add nsw i32 %pc.0, 1
  %and7 = and i32 %add, 31
  %arrayidx8 = getelementptr inbounds i32, i32 addrspace(1)* %code, i32 %and7
  %2 = load i32, i32 addrspace(1)* %arrayidx8, align 4
  %add9 = add nsw i32 %2, %acc.0
  %add10 = add nsw i32 %pc.0, 2
  br label %cleanup

sw.bb11:
  %inc12 = add nsw i32 %sp.0, 1
  %and13 = and i32 %sp.0, 7
  %arrayidx14 = getelementptr inbounds [8 x i32], [8 x i32]* %stack, i32 0, i32 %and13
  store i32 %acc.0, i32* %arrayidx14, align 4
  %inc15 = add nsw i32 %pc.0, 1
  br label %cleanup

sw.bb16:
  %mul = mul nsw i32 %acc.0, 3
  %dec = add nsw i32 %sp.0, -1
  %and17 = and i32 %dec, 7
  %arrayidx18 = getelementptr inbounds [8 x i32], [8 x i32]* %stack, i32 0, i32 %and17
  %3 = load i32, i32* %arrayidx18, align 4
  %sub = sub nsw i32 %mul, %3
  %inc19 = add nsw i32 %pc.0, 1
  br label %cleanup

sw.bb20:
  %and21 = and i32 %acc.0, 1
  %tobool.not = icmp eq i32 %and21, 0
  br i1 %tobool.not, label %if.else, label %if.then

if.then:
  %add22 = add nsw i32 %pc.0, 3
  br label %cleanup

if.else:
  %inc23 = add nsw i32 %pc.0, 1
  br label %cleanup

sw.bb24:
  %and25 = and i32 %acc.0, 7
  %arrayidx26 = getelementptr inbounds [8 x i32], [8 x i32]* %stack, i32 0, i32 %and25
  %4 = load i32, i32* %arrayidx26, align 4
  %and27 = and i32 %acc.0, 3
  %shl = shl i32 %4, %and27
  %xor = xor i32 %shl, %acc.0
  %inc28 = add nsw i32 %pc.0, 1
  br label %cleanup

sw.bb29:
  %cmp30 = icmp sgt i32 %acc.0, 1000
  br i1 %cmp30, label %cleanup, label %if.end32

if.end32:
  %sub33 = add nsw i32 %pc.0, -2
  %add34 = add nsw i32 %acc.0, 77
  br label %cleanup

sw.bb35:
  %and36 = and i32 %sp.0, 7
  %arrayidx37 = getelementptr inbounds [8 x i32], [8 x i32]* %stack, i32 0, i32 %and36
  %5 = load i32, i32* %arrayidx37, align 4
  %or = or i32 %5, 1
  %div = sdiv i32 %acc.0, %or
  %inc38 = add nsw i32 %pc.0, 1
  br label %cleanup

sw.default:
  %inc39 = add nsw i32 %pc.0, 1
  %dec40 = add nsw i32 %acc.0, -1
  br label %cleanup

cleanup:
  %acc.2 = phi i32 [ %acc.0, %while.body ], [ %acc.0, %sw.bb29 ], [ %dec40, %sw.default ], [ %div, %sw.bb35 ], [ %add34, %if.end32 ], [ %xor, %sw.bb24 ], [ %acc.0, %if.then ], [ %acc.0, %if.else ], [ %sub, %sw.bb16 ], [ %acc.0, %sw.bb11 ], [ %add9, %sw.bb6 ]
  %sp.2 = phi i32 [ %sp.0, %while.body ], [ %sp.0, %sw.bb29 ], [ %sp.0, %sw.default ], [ %sp.0, %sw.bb35 ], [ %sp.0, %if.end32 ], [ %sp.0, %sw.bb24 ], [ %sp.0, %if.then ], [ %sp.0, %if.else ], [ %dec, %sw.bb16 ], [ %inc12, %sw.bb11 ], [ %sp.0, %sw.bb6 ]
  %pc.2 = phi i32 [ %pc.0, %while.body ], [ %pc.0, %sw.bb29 ], [ %inc39, %sw.default ], [ %inc38, %sw.bb35 ], [ %sub33, %if.end32 ], [ %inc28, %sw.bb24 ], [ %add22, %if.then ], [ %inc23, %if.else ], [ %inc19, %sw.bb16 ], [ %inc15, %sw.bb11 ], [ %add10, %sw.bb6 ]
  %cleanup.dest.slot.0 = phi i4 [ -8, %while.body ], [ -7, %sw.bb29 ], [ 0, %sw.default ], [ 0, %sw.bb35 ], [ 0, %if.end32 ], [ 0, %sw.bb24 ], [ 0, %if.then ], [ 0, %if.else ], [ 0, %sw.bb16 ], [ 0, %sw.bb11 ], [ 0, %sw.bb6 ]
  switch i4 %cleanup.dest.slot.0, label %unreachable [
    i4 0, label %while.cond
    i4 -7, label %far
    i4 -8, label %done
  ]

far:
  %inc1.lcssa = phi i32 [ 101, %while.cond ], [ %inc1, %cleanup ]
  %acc.3 = phi i32 [ %acc.0, %while.cond ], [ %acc.2, %cleanup ]
  %add41 = add nsw i32 %acc.3, 1000000
  br label %done

done:
  %inc191 = phi i32 [ %inc1.lcssa, %far ], [ %inc1, %cleanup ]
  %acc.4 = phi i32 [ %add41, %far ], [ %acc.2, %cleanup ]
  %mul42 = shl nsw i32 %inc191, 16
  %add43 = add nsw i32 %acc.4, %mul42
  %arrayidx44 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %call
  store i32 %add43, i32 addrspace(1)* %arrayidx44, align 4
  call void @llvm.lifetime.end.p0i8(i64 32, i8* nonnull %0) #4
  ret void

unreachable:
  unreachable
}

declare void @llvm.lifetime.start.p0i8(i64 immarg, i8* nocapture) #1

declare i32 @llvm.opencl.get.local.id(i32) #2

declare void @llvm.lifetime.end.p0i8(i64 immarg, i8* nocapture) #1

attributes #0 = { nounwind "kernel" }
attributes #1 = { argmemonly nofree nosync nounwind willreturn }
attributes #2 = { convergent nofree nounwind readnone willreturn }
attributes #3 = { convergent nounwind readnone willreturn }
attributes #4 = { nounwind }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @run, !901}
!901 = !{!"arg_name_type", !"int*", !"int*"}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
