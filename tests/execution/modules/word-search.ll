; Looks for words in a text: a hash of each window, then a comparison byte by byte.
;
; kernel    search
; groups    2 1 1
; pointer 0 i32  1684234849 1684234849 1650614882 1633837924 1684234849 1633771873 1684234849 1650614882 1633837924 1684234849 1684234849 1684234849 1633837924 1633771873 1684234849 1650614882 1684234849 0
; pointer 1 i32  1684234849 25185
; pointer 2 i32  64 * 7
; result  2 i32  6 -3 -3 -1 -3 -3 -3 -1 -1 -1 -1 -6 -1 -1 -1 -1
; result  2 i32  -3 -3 -3 -1 -1 -1 -1 -1 -3 -3 -3 -1 -1 -1 -1 -6
; result  2 i32  -1 -1 -1 -1 6 -3 -3 -1 6 -3 -3 -1 -3 -3 -3 -1
; result  2 i32  -1 -1 -1 -1 -1 -1 -1 -1 -3 -3 -3 -1 -1 -1 -1 -1

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

; Function Attrs: convergent nofree norecurse nounwind
define void @search(i8 addrspace(1)* nocapture readonly %text, i8 addrspace(1)* nocapture readonly %word, i32 addrspace(1)* nocapture writeonly %out) #99 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 32, i32 1, i32 1)
  %call = call i32 @llvm.opencl.get.global.id(i32 0) #2
  %0 = load i8, i8 addrspace(1)* %word, align 1
  %tobool.not63 = icmp eq i8 %0, 0
  br i1 %tobool.not63, label %while.end, label %while.body

while.body:                                       ; preds = %entry, %while.body
  %1 = phi i8 [ %3, %while.body ], [ %0, %entry ]
  %want.066 = phi i32 [ %add, %while.body ], [ 5381, %entry ]
  %have.065 = phi i32 [ %add6, %while.body ], [ 5381, %entry ]
  %length.064 = phi i32 [ %inc, %while.body ], [ 0, %entry ]
  %mul = mul i32 %want.066, 33
  %conv = zext i8 %1 to i32
  %add = add i32 %mul, %conv
  %mul2 = mul i32 %have.065, 33
  %add3 = add nsw i32 %length.064, %call
  %arrayidx4 = getelementptr inbounds i8, i8 addrspace(1)* %text, i32 %add3
  %2 = load i8, i8 addrspace(1)* %arrayidx4, align 1
  %conv5 = zext i8 %2 to i32
  %add6 = add i32 %mul2, %conv5
  %inc = add nuw nsw i32 %length.064, 1
  %arrayidx = getelementptr inbounds i8, i8 addrspace(1)* %word, i32 %inc
  %3 = load i8, i8 addrspace(1)* %arrayidx, align 1
  %tobool.not = icmp eq i8 %3, 0
  br i1 %tobool.not, label %while.end, label %while.body

while.end:                                        ; preds = %while.body, %entry
  %length.0.lcssa = phi i32 [ 0, %entry ], [ %inc, %while.body ]
  %have.0.lcssa = phi i32 [ 5381, %entry ], [ %add6, %while.body ]
  %want.0.lcssa = phi i32 [ 5381, %entry ], [ %add, %while.body ]
  %cmp = icmp eq i32 %want.0.lcssa, %have.0.lcssa
  br i1 %cmp, label %for.cond.preheader, label %if.else

for.cond.preheader:                               ; preds = %while.end
  %cmp869.not = icmp eq i32 %length.0.lcssa, 0
  br i1 %cmp869.not, label %if.end32, label %for.body

for.body:                                         ; preds = %for.cond.preheader, %for.inc
  %k.070 = phi i32 [ %inc18, %for.inc ], [ 0, %for.cond.preheader ]
  %add10 = add nsw i32 %k.070, %call
  %arrayidx11 = getelementptr inbounds i8, i8 addrspace(1)* %text, i32 %add10
  %4 = load i8, i8 addrspace(1)* %arrayidx11, align 1
  %arrayidx13 = getelementptr inbounds i8, i8 addrspace(1)* %word, i32 %k.070
  %5 = load i8, i8 addrspace(1)* %arrayidx13, align 1
  %cmp15.not = icmp eq i8 %4, %5
  br i1 %cmp15.not, label %for.inc, label %if.end32

for.inc:                                          ; preds = %for.body
  %inc18 = add nuw nsw i32 %k.070, 1
  %cmp8 = icmp ult i32 %inc18, %length.0.lcssa
  br i1 %cmp8, label %for.body, label %if.end32

if.else:                                          ; preds = %while.end
  %arrayidx19 = getelementptr inbounds i8, i8 addrspace(1)* %text, i32 %call
  %6 = load i8, i8 addrspace(1)* %arrayidx19, align 1
  %add20 = add nsw i32 %call, 1
  %arrayidx21 = getelementptr inbounds i8, i8 addrspace(1)* %text, i32 %add20
  %7 = load i8, i8 addrspace(1)* %arrayidx21, align 1
  %conv22 = sext i8 %6 to i16
  %conv23 = sext i8 %7 to i16
  %sub = sub nsw i16 %conv22, %conv23
  %narrow = mul nsw i16 %sub, 3
  %cmp26.inv = icmp sgt i16 %sub, -1
  %narrow62 = select i1 %cmp26.inv, i16 -1, i16 %narrow
  %result.1 = sext i16 %narrow62 to i32
  br label %if.end32

if.end32:                                         ; preds = %for.body, %for.inc, %for.cond.preheader, %if.else
  %result.2 = phi i32 [ %result.1, %if.else ], [ %length.0.lcssa, %for.cond.preheader ], [ %length.0.lcssa, %for.inc ], [ %k.070, %for.body ]
  %arrayidx33 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %call
  store i32 %result.2, i32 addrspace(1)* %arrayidx33, align 4
  ret void
}

; Function Attrs: convergent mustprogress nofree nounwind readnone willreturn
declare i32 @llvm.opencl.get.global.id(i32 noundef) #1

attributes #0 = { convergent nofree nounwind }
attributes #1 = { convergent nofree nounwind readnone willreturn }
attributes #2 = { convergent nounwind readnone willreturn }

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
attributes #99 = { nounwind "kernel" }

!opencl.kernels = !{!900}
!900 = !{void (i8 addrspace(1)*, i8 addrspace(1)*, i32 addrspace(1)*)* @search, !901}
!901 = !{!"arg_name_type", !"int*", !"int*", !"int*"}
