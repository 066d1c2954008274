; Unpacks bytes: copies of what was written shortly before.
;
; kernel    unpack
; pointer 0 i32  67305985 1684234849 16843009 -2139062144 1229539657 33686018 84215045 67174915
; pointer 1 i32  64 * 0
; result  1 i32  1650524930 16868451 16843009 16843009 16843009 16843009 16843009 33686017
; result  1 i32  50660613 33620226 23135235 1627652866 67305985 50463073 16867588 -2139062144
; result  1 i32  1684234849 16843009 16843009 16843009 16843009 16843009 33620225 84214274
; result  1 i32  16909061 67305985 50463073 33644804 23135235 1627652866 -2139094783 -2139062144
; result  1 i32  16868451 -2139062144 -2139062144 -2139062144 -2139062144 33718400 84215042 16843267
; result  1 i32  1627652866 67305985 50463073 33644804 23135235 -2139062271 -2139062144 -2139062144
; result  1 i32  16843009 16843009 16843009 16843009 16843009 33685761 84215042 16843267
; result  1 i32  1627652866 67305985 50463073 33644804 23135235 -2139062271 -2139062144 -2139062144

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @unpack(i8 addrspace(1)* nocapture readonly %in, i8 addrspace(1)* nocapture %out) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %call = call i32 @llvm.opencl.get.local.id(i32 0) #2
  %mul = mul nsw i32 %call, 3
  %mul1 = shl i32 %call, 6
  %add.ptr = getelementptr inbounds i8, i8 addrspace(1)* %out, i32 %mul1
  br label %while.body

while.body:
  %at.074 = phi i32 [ %mul, %entry ], [ %at.2, %cleanup37 ]
  %n.073 = phi i32 [ 0, %entry ], [ %n.5, %cleanup37 ]
  %inc = add nsw i32 %at.074, 1
  %and = and i32 %at.074, 31
  %arrayidx = getelementptr inbounds i8, i8 addrspace(1)* %in, i32 %and
  %0 = load i8, i8 addrspace(1)* %arrayidx, align 1
  %conv = zext i8 %0 to i32
  %cmp2 = icmp ult i8 %0, 8
  br i1 %cmp2, label %for.cond.preheader, label %if.else

for.cond.preheader:
  %cmp770 = icmp slt i32 %n.073, 64
  br i1 %cmp770, label %for.body, label %for.cond.cleanup

for.cond.cleanup:
  %n.1.lcssa = phi i32 [ %n.073, %for.cond.preheader ], [ %inc11, %for.body ]
  %add15 = add i32 %at.074, 2
  %add16 = add i32 %add15, %conv
  br label %cleanup37

for.body:
  %i.072 = phi i32 [ %inc13, %for.body ], [ 0, %for.cond.preheader ]
  %n.171 = phi i32 [ %inc11, %for.body ], [ %n.073, %for.cond.preheader ]
  %add = add nsw i32 %i.072, %inc
  %and9 = and i32 %add, 31
  %arrayidx10 = getelementptr inbounds i8, i8 addrspace(1)* %in, i32 %and9
  %1 = load i8, i8 addrspace(1)* %arrayidx10, align 1
  %inc11 = add nsw i32 %n.171, 1
  %arrayidx12 = getelementptr inbounds i8, i8 addrspace(1)* %add.ptr, i32 %n.171
  store i8 %1, i8 addrspace(1)* %arrayidx12, align 1
  %inc13 = add nuw nsw i32 %i.072, 1
  %cmp5 = icmp ult i32 %i.072, %conv
  %cmp7 = icmp slt i32 %n.171, 63
  %2 = select i1 %cmp5, i1 %cmp7, i1 false
  br i1 %2, label %for.body, label %for.cond.cleanup

if.else:
  %3 = lshr i32 %conv, 3
  %and18 = and i32 %3, 7
  %add19.neg = xor i32 %and18, -1
  %cmp23.not = icmp slt i32 %and18, %n.073
  br i1 %cmp23.not, label %do.body.preheader, label %if.then25

do.body.preheader:
  %and21 = and i32 %conv, 7
  %add22 = add nuw nsw i32 %and21, 2
  br label %do.body

if.then25:
  %inc26 = add nsw i32 %n.073, 1
  %arrayidx27 = getelementptr inbounds i8, i8 addrspace(1)* %add.ptr, i32 %n.073
  store i8 %0, i8 addrspace(1)* %arrayidx27, align 1
  br label %cleanup37

do.body:
  %n.2 = phi i32 [ %inc30, %do.body ], [ %n.073, %do.body.preheader ]
  %len.0 = phi i32 [ %dec, %do.body ], [ %add22, %do.body.preheader ]
  %sub = add i32 %n.2, %add19.neg
  %arrayidx28 = getelementptr inbounds i8, i8 addrspace(1)* %add.ptr, i32 %sub
  %4 = load i8, i8 addrspace(1)* %arrayidx28, align 1
  %arrayidx29 = getelementptr inbounds i8, i8 addrspace(1)* %add.ptr, i32 %n.2
  store i8 %4, i8 addrspace(1)* %arrayidx29, align 1
  %inc30 = add nsw i32 %n.2, 1
  %dec = add nsw i32 %len.0, -1
  %tobool = icmp ne i32 %dec, 0
  %cmp32 = icmp slt i32 %n.2, 63
  %5 = select i1 %tobool, i1 %cmp32, i1 false
  br i1 %5, label %do.body, label %cleanup37

cleanup37:
  %n.5 = phi i32 [ %n.1.lcssa, %for.cond.cleanup ], [ %inc26, %if.then25 ], [ %inc30, %do.body ]
  %at.2 = phi i32 [ %add16, %for.cond.cleanup ], [ %inc, %if.then25 ], [ %inc, %do.body ]
  %cmp = icmp slt i32 %n.5, 64
  br i1 %cmp, label %while.body, label %while.end

while.end:
  ret void
}

declare i32 @llvm.opencl.get.local.id(i32) #1

attributes #0 = { nounwind "kernel" }
attributes #1 = { convergent nofree nounwind readnone willreturn }
attributes #2 = { convergent nounwind readnone willreturn }

!opencl.kernels = !{!900}
!900 = !{void (i8 addrspace(1)*, i8 addrspace(1)*)* @unpack, !901}
!901 = !{!"arg_name_type", !"int*", !"int*"}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
