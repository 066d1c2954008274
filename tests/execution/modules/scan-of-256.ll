; Sums of all numbers up to each one, in 256 fibers that share local memory.
;
; kernel    scan
; groups    2 1 1
; pointer 0 i32  512 * 3
; pointer 1 i32  512 * 0
; pointer 2 i32  2 * 0
; result  1 i32  0 4 12 24 40 60 84 112 120 132 148 168 192 220 252 288
; result  1 i32  304 324 348 376 408 444 484 528 552 580 612 648 688 732 780 832
; result  1 i32  864 900 940 984 1032 1084 1140 1200 1240 1284 1332 1384 1440 1500 1564 1632
; result  1 i32  1680 1732 1788 1848 1912 1980 2052 2128 2184 2244 2308 2376 2448 2524 2604 2688
; result  1 i32  2752 2820 2892 2968 3048 3132 3220 3312 3384 3460 3540 3624 3712 3804 3900 4000
; result  1 i32  4080 4164 4252 4344 4440 4540 4644 4752 4840 4932 5028 5128 5232 5340 5452 5568
; result  1 i32  5664 5764 5868 5976 6088 6204 6324 6448 6552 6660 6772 6888 7008 7132 7260 7392
; result  1 i32  7504 7620 7740 7864 7992 8124 8260 8400 8520 8644 8772 8904 9040 9180 9324 9472
; result  1 i32  9600 9732 9868 10008 10152 10300 10452 10608 10744 10884 11028 11176 11328 11484 11644 11808
; result  1 i32  11952 12100 12252 12408 12568 12732 12900 13072 13224 13380 13540 13704 13872 14044 14220 14400
; result  1 i32  14560 14724 14892 15064 15240 15420 15604 15792 15960 16132 16308 16488 16672 16860 17052 17248
; result  1 i32  17424 17604 17788 17976 18168 18364 18564 18768 18952 19140 19332 19528 19728 19932 20140 20352
; result  1 i32  20544 20740 20940 21144 21352 21564 21780 22000 22200 22404 22612 22824 23040 23260 23484 23712
; result  1 i32  23920 24132 24348 24568 24792 25020 25252 25488 25704 25924 26148 26376 26608 26844 27084 27328
; result  1 i32  27552 27780 28012 28248 28488 28732 28980 29232 29464 29700 29940 30184 30432 30684 30940 31200
; result  1 i32  31440 31684 31932 32184 32440 32700 32964 33232 33480 33732 33988 34248 34512 34780 35052 35328
; result  1 i32  256 516 780 1048 1320 1596 1876 2160 2424 2692 2964 3240 3520 3804 4092 4384
; result  1 i32  4656 4932 5212 5496 5784 6076 6372 6672 6952 7236 7524 7816 8112 8412 8716 9024
; result  1 i32  9312 9604 9900 10200 10504 10812 11124 11440 11736 12036 12340 12648 12960 13276 13596 13920
; result  1 i32  14224 14532 14844 15160 15480 15804 16132 16464 16776 17092 17412 17736 18064 18396 18732 19072
; result  1 i32  19392 19716 20044 20376 20712 21052 21396 21744 22072 22404 22740 23080 23424 23772 24124 24480
; result  1 i32  24816 25156 25500 25848 26200 26556 26916 27280 27624 27972 28324 28680 29040 29404 29772 30144
; result  1 i32  30496 30852 31212 31576 31944 32316 32692 33072 33432 33796 34164 34536 34912 35292 35676 36064
; result  1 i32  36432 36804 37180 37560 37944 38332 38724 39120 39496 39876 40260 40648 41040 41436 41836 42240
; result  1 i32  42624 43012 43404 43800 44200 44604 45012 45424 45816 46212 46612 47016 47424 47836 48252 48672
; result  1 i32  49072 49476 49884 50296 50712 51132 51556 51984 52392 52804 53220 53640 54064 54492 54924 55360
; result  1 i32  55776 56196 56620 57048 57480 57916 58356 58800 59224 59652 60084 60520 60960 61404 61852 62304
; result  1 i32  62736 63172 63612 64056 64504 64956 65412 65872 66312 66756 67204 67656 68112 68572 69036 69504
; result  1 i32  69952 70404 70860 71320 71784 72252 72724 73200 73656 74116 74580 75048 75520 75996 76476 76960
; result  1 i32  77424 77892 78364 78840 79320 79804 80292 80784 81256 81732 82212 82696 83184 83676 84172 84672
; result  1 i32  85152 85636 86124 86616 87112 87612 88116 88624 89112 89604 90100 90600 91104 91612 92124 92640
; result  1 i32  93136 93636 94140 94648 95160 95676 96196 96720 97224 97732 98244 98760 99280 99804 100332 100864
; result  2 i32  35328 100864

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

@scan.part = internal unnamed_addr addrspace(3) global [2 x [256 x i32]] undef, align 4

define void @scan(i32 addrspace(1)* nocapture readonly %in, i32 addrspace(1)* nocapture writeonly %out, i32 addrspace(1)* nocapture writeonly %sums) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 256, i32 1, i32 1)
  %call = call i32 @llvm.opencl.get.local.id(i32 0) #3
  %call1 = call i32 @llvm.opencl.get.group.id(i32 0) #3
  %mul = shl i32 %call1, 8
  %add = add i32 %mul, %call
  %arrayidx = getelementptr inbounds i32, i32 addrspace(1)* %in, i32 %add
  %0 = load i32, i32 addrspace(1)* %arrayidx, align 4
  %and = and i32 %call, 7
  %mul2 = mul nsw i32 %0, %and
  %add3 = add nsw i32 %mul2, %add
  %arrayidx4 = getelementptr inbounds [2 x [256 x i32]], [2 x [256 x i32]] addrspace(3)* @scan.part, i32 0, i32 0, i32 %call
  store i32 %add3, i32 addrspace(3)* %arrayidx4, align 4
  fence syncscope("zgpu.3.4") acq_rel
  call void @llvm.tessaly.barrier(i32 3)
  br label %for.body

for.cond.cleanup:
  %arrayidx16 = getelementptr inbounds [2 x [256 x i32]], [2 x [256 x i32]] addrspace(3)* @scan.part, i32 0, i32 0, i32 %call
  %1 = load i32, i32 addrspace(3)* %arrayidx16, align 4
  %arrayidx17 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %add
  store i32 %1, i32 addrspace(1)* %arrayidx17, align 4
  %cmp18 = icmp eq i32 %call, 255
  br i1 %cmp18, label %if.then19, label %if.end24

for.body:
  %step.052 = phi i32 [ 1, %entry ], [ %mul14, %if.end ]
  %side.050 = phi i32 [ 0, %entry ], [ %xor, %if.end ]
  %arrayidx6 = getelementptr inbounds [2 x [256 x i32]], [2 x [256 x i32]] addrspace(3)* @scan.part, i32 0, i32 %side.050, i32 %call
  %2 = load i32, i32 addrspace(3)* %arrayidx6, align 4
  %cmp7.not = icmp slt i32 %call, %step.052
  br i1 %cmp7.not, label %if.end, label %if.then

if.then:
  %sub = sub nsw i32 %call, %step.052
  %arrayidx9 = getelementptr inbounds [2 x [256 x i32]], [2 x [256 x i32]] addrspace(3)* @scan.part, i32 0, i32 %side.050, i32 %sub
  %3 = load i32, i32 addrspace(3)* %arrayidx9, align 4
  %add10 = add nsw i32 %3, %2
  br label %if.end

if.end:
  %value.0 = phi i32 [ %add10, %if.then ], [ %2, %for.body ]
  %xor = xor i32 %side.050, 1
  %arrayidx12 = getelementptr inbounds [2 x [256 x i32]], [2 x [256 x i32]] addrspace(3)* @scan.part, i32 0, i32 %xor, i32 %call
  store i32 %value.0, i32 addrspace(3)* %arrayidx12, align 4
  fence syncscope("zgpu.3.4") acq_rel
  call void @llvm.tessaly.barrier(i32 3)
  %mul14 = shl nsw i32 %step.052, 1
  %cmp = icmp ult i32 %mul14, 256
  br i1 %cmp, label %for.body, label %for.cond.cleanup

if.then19:
  %arrayidx23 = getelementptr inbounds i32, i32 addrspace(1)* %sums, i32 %call1
  store i32 %1, i32 addrspace(1)* %arrayidx23, align 4
  br label %if.end24

if.end24:
  ret void
}

declare i32 @llvm.opencl.get.local.id(i32) #1

declare i32 @llvm.opencl.get.group.id(i32) #1

declare void @llvm.tessaly.barrier(i32) #2

attributes #0 = { nounwind "kernel" }
attributes #1 = { convergent nofree nounwind readnone willreturn }
attributes #2 = { convergent }
attributes #3 = { convergent nounwind readnone willreturn }
attributes #4 = { convergent nounwind }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*)* @scan, !901}
!901 = !{!"arg_name_type", !"int*", !"int*", !"int*"}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
