; Each invocation sorts a row with quicksort and a stack of its own.
;
; kernel    quick
; groups    1 1 1
; pointer 0 i32  14 -6 11 -49 37 39 -34 -15 0 -49 6 27 5 13 -33 45 3 38 49 42 -6 7 10 46 -44 42 8 -5 23 40 30 -38 1 -38 47 47 13 27 20 38 7 31 19 -47 16 -50 45 -23 -31 -19 11 -48 -10 -16 -45 -46 14 -11 -47 -48 -45 19 -11 48 0 11 -35 7 48 -38 39 9 -3 -11 37 -39 -1 29 23 11 -44 3 -1 26 29 -49 -31 -3 38 -8 -17 34 -30 49 -25 16 -4 -26 -43 25 -48 28 37 -20 -4 23 -12 30 48 -2 44 -39 42 -37 -16 38 39 -26 48 -42 50 -42 -37 -11 32 -23 46 19
; result  0 i32  -49 -49 -34 -33 -15 -6 0 5 6 11 13 14 27 37 39 45
; result  0 i32  -44 -38 -6 -5 3 7 8 10 23 30 38 40 42 42 46 49
; result  0 i32  -50 -47 -38 -23 1 7 13 16 19 20 27 31 38 45 47 47
; result  0 i32  -48 -48 -47 -46 -45 -45 -31 -19 -16 -11 -11 -10 11 14 19 48
; result  0 i32  -39 -38 -35 -11 -3 -1 0 7 9 11 11 23 29 37 39 48
; result  0 i32  -49 -44 -31 -30 -25 -17 -8 -3 -1 3 16 26 29 34 38 49
; result  0 i32  -48 -43 -39 -26 -20 -12 -4 -4 -2 23 25 28 30 37 44 48
; result  0 i32  -42 -42 -37 -37 -26 -23 -16 -11 19 32 38 39 42 46 48 50

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

; Function Attrs: convergent nofree norecurse nounwind
define void @quick(i32 addrspace(1)* nocapture %data) #99 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %a = alloca [16 x i32], align 4
  %a119 = bitcast [16 x i32]* %a to i8*
  %stack = alloca [32 x i8], align 1
  %call = call i32 @llvm.opencl.get.global.id(i32 0) #4
  %mul = shl nsw i32 %call, 4
  %add.ptr = getelementptr i32, i32 addrspace(1)* %data, i32 %mul
  %add.ptr120 = bitcast i32 addrspace(1)* %add.ptr to i8 addrspace(1)*
  %0 = bitcast [16 x i32]* %a to i8*
  call void @llvm.lifetime.start.p0i8(i64 64, i8* nonnull %0) #5
  %1 = getelementptr inbounds [32 x i8], [32 x i8]* %stack, i32 0, i32 0
  call void @llvm.lifetime.start.p0i8(i64 32, i8* nonnull %1) #5
  call void @llvm.memcpy.p0i8.p1i8.i32(i8* nonnull align 4 dereferenceable(64) %a119, i8 addrspace(1)* align 4 dereferenceable(64) %add.ptr120, i32 64, i1 false)
  store i8 0, i8* %1, align 1
  %arrayidx5 = getelementptr inbounds [32 x i8], [32 x i8]* %stack, i32 0, i32 1
  store i8 15, i8* %arrayidx5, align 1
  br label %while.body

while.body:                                       ; preds = %entry, %if.end53
  %top.0116 = phi i32 [ 2, %entry ], [ %top.2, %if.end53 ]
  %dec = add nsw i32 %top.0116, -1
  %arrayidx6 = getelementptr inbounds [32 x i8], [32 x i8]* %stack, i32 0, i32 %dec
  %2 = load i8, i8* %arrayidx6, align 1
  %conv = zext i8 %2 to i32
  %dec7 = add nsw i32 %top.0116, -2
  %arrayidx8 = getelementptr inbounds [32 x i8], [32 x i8]* %stack, i32 0, i32 %dec7
  %3 = load i8, i8* %arrayidx8, align 1
  %conv9 = zext i8 %3 to i32
  %add = add nuw nsw i32 %conv9, %conv
  %div = lshr i32 %add, 1
  %arrayidx10 = getelementptr inbounds [16 x i32], [16 x i32]* %a, i32 0, i32 %div
  %4 = load i32, i32* %arrayidx10, align 4
  br label %do.body

do.body:                                          ; preds = %do.cond, %while.body
  %i.0 = phi i32 [ %conv9, %while.body ], [ %i.2, %do.cond ]
  %j.0 = phi i32 [ %conv, %while.body ], [ %j.2, %do.cond ]
  br label %while.cond11

while.cond11:                                     ; preds = %while.cond11, %do.body
  %i.1 = phi i32 [ %i.0, %do.body ], [ %inc16, %while.cond11 ]
  %arrayidx12 = getelementptr inbounds [16 x i32], [16 x i32]* %a, i32 0, i32 %i.1
  %5 = load i32, i32* %arrayidx12, align 4
  %cmp13 = icmp slt i32 %5, %4
  %inc16 = add nsw i32 %i.1, 1
  br i1 %cmp13, label %while.cond11, label %while.cond17

while.cond17:                                     ; preds = %while.cond11, %while.cond17
  %j.1 = phi i32 [ %dec22, %while.cond17 ], [ %j.0, %while.cond11 ]
  %arrayidx18 = getelementptr inbounds [16 x i32], [16 x i32]* %a, i32 0, i32 %j.1
  %6 = load i32, i32* %arrayidx18, align 4
  %cmp19 = icmp sgt i32 %6, %4
  %dec22 = add nsw i32 %j.1, -1
  br i1 %cmp19, label %while.cond17, label %while.end23

while.end23:                                      ; preds = %while.cond17
  %cmp24.not = icmp sgt i32 %i.1, %j.1
  br i1 %cmp24.not, label %do.cond, label %if.then

if.then:                                          ; preds = %while.end23
  store i32 %6, i32* %arrayidx12, align 4
  store i32 %5, i32* %arrayidx18, align 4
  %inc30 = add nsw i32 %i.1, 1
  %dec31 = add nsw i32 %j.1, -1
  br label %do.cond

do.cond:                                          ; preds = %while.end23, %if.then
  %i.2 = phi i32 [ %inc30, %if.then ], [ %i.1, %while.end23 ]
  %j.2 = phi i32 [ %dec31, %if.then ], [ %j.1, %while.end23 ]
  %cmp32.not = icmp sgt i32 %i.2, %j.2
  br i1 %cmp32.not, label %do.end, label %do.body

do.end:                                           ; preds = %do.cond
  %cmp34 = icmp sgt i32 %j.2, %conv9
  br i1 %cmp34, label %if.then36, label %if.end43

if.then36:                                        ; preds = %do.end
  %conv40 = trunc i32 %j.2 to i8
  store i8 %conv40, i8* %arrayidx6, align 1
  br label %if.end43

if.end43:                                         ; preds = %if.then36, %do.end
  %top.1 = phi i32 [ %top.0116, %if.then36 ], [ %dec7, %do.end ]
  %cmp44 = icmp slt i32 %i.2, %conv
  br i1 %cmp44, label %if.then46, label %if.end53

if.then46:                                        ; preds = %if.end43
  %conv47 = trunc i32 %i.2 to i8
  %inc48 = add nsw i32 %top.1, 1
  %arrayidx49 = getelementptr inbounds [32 x i8], [32 x i8]* %stack, i32 0, i32 %top.1
  store i8 %conv47, i8* %arrayidx49, align 1
  %inc51 = add nsw i32 %top.1, 2
  %arrayidx52 = getelementptr inbounds [32 x i8], [32 x i8]* %stack, i32 0, i32 %inc48
  store i8 %2, i8* %arrayidx52, align 1
  br label %if.end53

if.end53:                                         ; preds = %if.then46, %if.end43
  %top.2 = phi i32 [ %inc51, %if.then46 ], [ %top.1, %if.end43 ]
  %tobool.not = icmp eq i32 %top.2, 0
  br i1 %tobool.not, label %for.body60.preheader, label %while.body

for.body60.preheader:                             ; preds = %if.end53
  call void @llvm.memcpy.p1i8.p0i8.i32(i8 addrspace(1)* align 4 dereferenceable(64) %add.ptr120, i8* nonnull align 4 dereferenceable(64) %a119, i32 64, i1 false)
  call void @llvm.lifetime.end.p0i8(i64 32, i8* nonnull %1) #5
  call void @llvm.lifetime.end.p0i8(i64 64, i8* nonnull %0) #5
  ret void
}

; Function Attrs: argmemonly mustprogress nofree nosync nounwind willreturn
declare void @llvm.lifetime.start.p0i8(i64 immarg, i8* nocapture) #1

; Function Attrs: convergent mustprogress nofree nounwind readnone willreturn
declare i32 @llvm.opencl.get.global.id(i32 noundef) #2

; Function Attrs: argmemonly mustprogress nofree nosync nounwind willreturn
declare void @llvm.lifetime.end.p0i8(i64 immarg, i8* nocapture) #1

; Function Attrs: argmemonly nofree nounwind willreturn
declare void @llvm.memcpy.p0i8.p1i8.i32(i8* noalias nocapture writeonly, i8 addrspace(1)* noalias nocapture readonly, i32, i1 immarg) #3

; Function Attrs: argmemonly nofree nounwind willreturn
declare void @llvm.memcpy.p1i8.p0i8.i32(i8 addrspace(1)* noalias nocapture writeonly, i8* noalias nocapture readonly, i32, i1 immarg) #3

attributes #0 = { convergent nofree nounwind }
attributes #1 = { nofree nounwind willreturn }
attributes #2 = { convergent nofree nounwind readnone willreturn }
attributes #3 = { nofree nounwind willreturn }
attributes #4 = { convergent nounwind readnone willreturn }
attributes #5 = { nounwind }

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
attributes #99 = { nounwind "kernel" }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*)* @quick, !901}
!901 = !{!"arg_name_type", !"int*"}
