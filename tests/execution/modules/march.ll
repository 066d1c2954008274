; Follows rays through a grid of 8 x 8 x 8 cells to the first full one.
;
; kernel    march
; groups    4 1 1
; pointer 0 i32  1325891681 1961149980 -1133424231 1926799880 1871039791 1281724296 1745015341 -1004022759 76486780 1921287949 -774383846 -1372527184 -2118699969 -920774563 477984914 304291611
; pointer 1 i32  64 * 0
; result  1 i32  0 262345 196746 65603 65604 524630 196750 196751
; result  1 i32  393489 393490 327954 590243 65612 524638 459102 -1
; result  1 i32  16 17 196762 196763 65620 196765 262366 -1
; result  1 i32  196761 25 131226 65627 196765 131229 196830 65631
; result  1 i32  -1 327970 262434 65635 36 -1 -1 -1
; result  1 i32  131240 131241 131242 327971 459109 65645 46 131247
; result  1 i32  131248 196777 50 524707 65652 53 54 65655
; result  1 i32  196784 262385 58 590243 60 524654 196790 131191

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

; Function Attrs: convergent nofree norecurse nounwind
define void @march(i32 addrspace(1)* nocapture readonly %grid, i32 addrspace(1)* nocapture writeonly %out) #99 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 16, i32 1, i32 1)
  %call = call i32 @llvm.opencl.get.global.id(i32 0) #2
  %and = and i32 %call, 7
  %conv = sitofp i32 %and to float
  %add = fadd float %conv, 2.500000e-01
  %shr = ashr i32 %call, 3
  %conv1 = sitofp i32 %shr to float
  %add2 = fadd float %conv1, 5.000000e-01
  %and3 = and i32 %call, 3
  %conv4 = sitofp i32 %and3 to float
  %mul = fmul float %conv4, 0x3FB99999A0000000
  %sub = fsub float 0x3FD3333340000000, %mul
  %mul7 = fmul float %conv1, 1.250000e-01
  %sub8 = fsub float 5.000000e-01, %mul7
  %conv9 = fptosi float %add to i32
  %conv10 = fptosi float %add2 to i32
  %cmp = fcmp ogt float %sub, 0.000000e+00
  %cond = select i1 %cmp, i32 1, i32 -1
  %cmp12 = fcmp ogt float %sub8, 0.000000e+00
  %cond14 = select i1 %cmp12, i32 1, i32 -1
  %cmp15 = fcmp oeq float %sub, 0.000000e+00
  br i1 %cmp15, label %cond.end, label %cond.false

cond.false:                                       ; preds = %entry
  %call17 = call float @llvm.fabs.f32(float %sub) #2
  %div = fdiv float 1.000000e+00, %call17
  br label %cond.end

cond.end:                                         ; preds = %entry, %cond.false
  %cond18 = phi float [ %div, %cond.false ], [ 1.000000e+09, %entry ]
  %cmp19 = fcmp oeq float %sub8, 0.000000e+00
  br i1 %cmp19, label %cond.end25, label %cond.false22

cond.false22:                                     ; preds = %cond.end
  %call23 = call float @llvm.fabs.f32(float %sub8) #2
  %div24 = fdiv float 1.000000e+00, %call23
  br label %cond.end25

cond.end25:                                       ; preds = %cond.end, %cond.false22
  %cond26 = phi float [ %div24, %cond.false22 ], [ 1.000000e+09, %cond.end ]
  %conv34 = sitofp i32 %conv9 to float
  %add30 = add nsw i32 %conv9, 1
  %conv31 = sitofp i32 %add30 to float
  %conv34.sink = select i1 %cmp, float %add, float %conv34
  %add.sink = select i1 %cmp, float %conv31, float %add
  %sub35 = fsub float %add.sink, %conv34.sink
  %mul38 = fmul float %cond18, %sub35
  %conv46 = sitofp i32 %conv10 to float
  %add42 = add nsw i32 %conv10, 1
  %conv43 = sitofp i32 %add42 to float
  %conv46.sink = select i1 %cmp12, float %add2, float %conv46
  %add2.sink = select i1 %cmp12, float %conv43, float %add2
  %sub47 = fsub float %add2.sink, %conv46.sink
  %mul50 = fmul float %cond26, %sub47
  br label %for.body

for.body:                                         ; preds = %cleanup, %cond.end25
  %x.0173 = phi i32 [ %conv9, %cond.end25 ], [ %x.2, %cleanup ]
  %n.0171 = phi i32 [ 0, %cond.end25 ], [ %inc97, %cleanup ]
  %hit.0170 = phi i32 [ -1, %cond.end25 ], [ %hit.1, %cleanup ]
  %tz.0169 = phi float [ 8.750000e-01, %cond.end25 ], [ %tz.2, %cleanup ]
  %ty.0168 = phi float [ %mul50, %cond.end25 ], [ %ty.2, %cleanup ]
  %tx.0167 = phi float [ %mul38, %cond.end25 ], [ %tx.2, %cleanup ]
  %y.0166 = phi i32 [ %conv10, %cond.end25 ], [ %y.2, %cleanup ]
  %z.0165 = phi i32 [ 0, %cond.end25 ], [ %z.2, %cleanup ]
  %0 = icmp ugt i32 %x.0173, 7
  %cmp59 = icmp slt i32 %y.0166, 0
  %or.cond101 = select i1 %0, i1 true, i1 %cmp59
  %cmp62 = icmp sgt i32 %y.0166, 7
  %or.cond102 = select i1 %or.cond101, i1 true, i1 %cmp62
  %cmp65 = icmp sgt i32 %z.0165, 7
  %or.cond103 = select i1 %or.cond102, i1 true, i1 %cmp65
  br i1 %or.cond103, label %cleanup98, label %if.end

if.end:                                           ; preds = %for.body
  %mul67 = shl nsw i32 %y.0166, 3
  %mul69 = shl nsw i32 %z.0165, 6
  %add68 = add i32 %mul67, %mul69
  %add70 = add i32 %add68, %x.0173
  %shr71 = ashr i32 %add70, 5
  %arrayidx = getelementptr inbounds i32, i32 addrspace(1)* %grid, i32 %shr71
  %1 = load i32, i32 addrspace(1)* %arrayidx, align 4
  %sub73 = sub nsw i32 15, %shr71
  %arrayidx74 = getelementptr inbounds i32, i32 addrspace(1)* %grid, i32 %sub73
  %2 = load i32, i32 addrspace(1)* %arrayidx74, align 4
  %and76 = and i32 %add70, 31
  %3 = shl i32 1, %and76
  %and75 = and i32 %1, %3
  %4 = and i32 %and75, %2
  %tobool.not = icmp eq i32 %4, 0
  br i1 %tobool.not, label %if.end80, label %if.then79

if.then79:                                        ; preds = %if.end
  %shl = shl i32 %n.0171, 16
  %or = or i32 %add70, %shl
  br label %cleanup

if.end80:                                         ; preds = %if.end
  %cmp81 = fcmp olt float %tx.0167, %ty.0168
  %cmp83 = fcmp olt float %tx.0167, %tz.0169
  %or.cond = select i1 %cmp81, i1 %cmp83, i1 false
  br i1 %or.cond, label %if.then85, label %if.else

if.then85:                                        ; preds = %if.end80
  %add86 = add nsw i32 %x.0173, %cond
  %add87 = fadd float %cond18, %tx.0167
  br label %cleanup

if.else:                                          ; preds = %if.end80
  %cmp88 = fcmp olt float %ty.0168, %tz.0169
  br i1 %cmp88, label %if.then90, label %if.else93

if.then90:                                        ; preds = %if.else
  %add91 = add nsw i32 %y.0166, %cond14
  %add92 = fadd float %cond26, %ty.0168
  br label %cleanup

if.else93:                                        ; preds = %if.else
  %inc = add nsw i32 %z.0165, 1
  %add94 = fadd float %tz.0169, 1.000000e+00
  br label %cleanup

cleanup:                                          ; preds = %if.then85, %if.else93, %if.then90, %if.then79
  %z.2 = phi i32 [ %z.0165, %if.then79 ], [ %z.0165, %if.then85 ], [ %z.0165, %if.then90 ], [ %inc, %if.else93 ]
  %y.2 = phi i32 [ %y.0166, %if.then79 ], [ %y.0166, %if.then85 ], [ %add91, %if.then90 ], [ %y.0166, %if.else93 ]
  %tx.2 = phi float [ %tx.0167, %if.then79 ], [ %add87, %if.then85 ], [ %tx.0167, %if.then90 ], [ %tx.0167, %if.else93 ]
  %ty.2 = phi float [ %ty.0168, %if.then79 ], [ %ty.0168, %if.then85 ], [ %add92, %if.then90 ], [ %ty.0168, %if.else93 ]
  %tz.2 = phi float [ %tz.0169, %if.then79 ], [ %tz.0169, %if.then85 ], [ %tz.0169, %if.then90 ], [ %add94, %if.else93 ]
  %hit.1 = phi i32 [ %or, %if.then79 ], [ %hit.0170, %if.then85 ], [ %hit.0170, %if.then90 ], [ %hit.0170, %if.else93 ]
  %x.2 = phi i32 [ %x.0173, %if.then79 ], [ %add86, %if.then85 ], [ %x.0173, %if.then90 ], [ %x.0173, %if.else93 ]
  %inc97 = add nuw nsw i32 %n.0171, 1
  %cmp52 = icmp ult i32 %n.0171, 23
  %or.cond174 = select i1 %tobool.not, i1 %cmp52, i1 false
  br i1 %or.cond174, label %for.body, label %cleanup98

cleanup98:                                        ; preds = %for.body, %cleanup
  %hit.2 = phi i32 [ %hit.1, %cleanup ], [ %hit.0170, %for.body ]
  %arrayidx99 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %call
  store i32 %hit.2, i32 addrspace(1)* %arrayidx99, align 4
  ret void
}

; Function Attrs: convergent mustprogress nofree nounwind readnone willreturn
declare i32 @llvm.opencl.get.global.id(i32 noundef) #1

; Function Attrs: convergent mustprogress nofree nounwind readnone willreturn
declare float @llvm.fabs.f32(float noundef) #1

attributes #0 = { convergent nofree nounwind }
attributes #1 = { convergent nofree nounwind readnone willreturn }
attributes #2 = { convergent nounwind readnone willreturn }

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
attributes #99 = { nounwind "kernel" }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @march, !901}
!901 = !{!"arg_name_type", !"int*", !"int*"}
