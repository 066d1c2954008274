; A loop with two ways in, which some fibers enter in its middle.
;
; kernel    jump
; pointer 0 i32  16 * 0
; result  0 i32  581209 581209 581209 783409 408810 72108 1428107 581209
; result  0 i32  24504 777708 3501 844907 996409 408810 1059405 1169209

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @jump(i32 addrspace(1)* nocapture writeonly %out) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 16, i32 1, i32 1)
  %call = call i32 @llvm.opencl.get.local.id(i32 0) #2
  %and = and i32 %call, 1
  %tobool.not = icmp eq i32 %and, 0
  br i1 %tobool.not, label %top, label %middle.preheader

top:
  %n.0 = phi i32 [ 0, %entry ], [ %inc, %if.end7 ]
  %s.0 = phi i32 [ %call, %entry ], [ %xor, %if.end7 ]
  %mul = mul nsw i32 %s.0, 3
  %add = add nsw i32 %mul, 1
  %cmp = icmp sgt i32 %mul, 4999
  br i1 %cmp, label %end, label %middle.preheader

middle.preheader:
  %n.1.ph = phi i32 [ 0, %entry ], [ %n.0, %top ]
  %s.1.ph = phi i32 [ %call, %entry ], [ %add, %top ]
  br label %middle

middle:
  %n.1 = phi i32 [ %inc, %middle2 ], [ %n.1.ph, %middle.preheader ]
  %s.1 = phi i32 [ %sub, %middle2 ], [ %s.1.ph, %middle.preheader ]
  %inc = add nsw i32 %n.1, 1
  %xor = xor i32 %s.1, %n.1
  %and3 = and i32 %xor, 4
  %tobool4.not = icmp eq i32 %and3, 0
  br i1 %tobool4.not, label %if.end7, label %if.then5

if.then5:
  %add6 = add nsw i32 %xor, 5
  br label %middle2

if.end7:
  %cmp8 = icmp slt i32 %n.1, 19
  br i1 %cmp8, label %top, label %middle2

middle2:
  %s.2 = phi i32 [ %add6, %if.then5 ], [ %xor, %if.end7 ]
  %sub = sub nsw i32 %s.2, %inc
  %cmp11 = icmp sgt i32 %n.1, 28
  %rem = srem i32 %sub, 7
  %tobool12.not = icmp eq i32 %rem, 0
  %or.cond = select i1 %cmp11, i1 true, i1 %tobool12.not
  br i1 %or.cond, label %end, label %middle

end:
  %n.2 = phi i32 [ %n.0, %top ], [ %inc, %middle2 ]
  %s.3 = phi i32 [ %add, %top ], [ %sub, %middle2 ]
  %mul15 = mul nsw i32 %s.3, 100
  %add16 = add nsw i32 %mul15, %n.2
  %arrayidx = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %call
  store i32 %add16, i32 addrspace(1)* %arrayidx, align 4
  ret void
}

declare i32 @llvm.opencl.get.local.id(i32) #1

attributes #0 = { nounwind "kernel" }
attributes #1 = { convergent nofree nounwind readnone willreturn }
attributes #2 = { convergent nounwind readnone willreturn }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*)* @jump, !901}
!901 = !{!"arg_name_type", !"int*"}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
