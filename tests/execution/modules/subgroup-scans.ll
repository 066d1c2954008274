; Reductions and scans over a wave in which some fibers are missing: a row of results for each call.
;
; kernel    waves
; pointer 0 i32  -6 12 11 10 9 8 7 6 5 4 3 2 1 0 -1 -2 -3 -4 -5 -6 12 11 10 9 8 7 6 5 4 3 2 1 0 -1 -2 -3 -4 -5 -6 12 11 10 9 8 7 6 5 4
; pointer 1 i32  336 * 0
; result  1 i32  174 174 174 174 174 174 174 174 174 174 0 174 174 174 174 174 174 174 174 174 174 174 174 174 174 174 174 174 174 0 174 174 174 174 174 174 174 174 174 174 174 174 174 174 174 174 174 174
; result  1 i32  -6 -72 -792 -7920 -71280 -570240 -3991680 -23950080 -119750400 -479001600 0 -958003200 -958003200 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0
; result  1 i32  2147483647 -6 -6 -6 -6 -6 -6 -6 -6 -6 0 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 0 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6 -6
; result  1 i32  0 -1061158912 1086324736 1099431936 1104674816 1108344832 1110441984 1112276992 1113849856 1115160576 0 1115947008 1116209152 1116340224 1116340224 1116209152 1115947008 1115422720 1114374144 1113063424 1111490560 1114636288 1116602368 1117913088 1119092736 1120141312 1121058816 1121845248 1122500608 0 1123024896 1123287040 1123418112 1123418112 1123287040 1123024896 1122631680 1122107392 1121452032 1120665600 1122238464 1123680256 1124532224 1125122048 1125646336 1126105088 1126498304 1126825984
; result  1 i32  -1061158912 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 0 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 0 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344 1094713344
; result  1 i32  65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 0 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 0 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535 65535
; result  1 i32  0 -1061158912 1086324736 1099431936 1104674816 1108344832 1110441984 1112276992 1113849856 1115160576 0 1115947008 1116209152 1116340224 1116340224 1116209152 1115947008 1115422720 1114374144 1113063424 1111490560 1114636288 1116602368 1117913088 1119092736 1120141312 1121058816 1121845248 1122500608 0 1123024896 1123287040 1123418112 1123418112 1123287040 1123024896 1122631680 1122107392 1121452032 1120665600 1122238464 1123680256 1124532224 1125122048 1125646336 1126105088 1126498304 1126825984

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @waves(i32 addrspace(1)* nocapture readonly %in, i32 addrspace(1)* nocapture writeonly %out) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 48, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %p = getelementptr inbounds i32, i32 addrspace(1)* %in, i32 %id
  %x.i32 = load i32, i32 addrspace(1)* %p, align 4
  %missing = icmp eq i32 %x.i32, 3
  br i1 %missing, label %done, label %some

some:
  %x.i16 = trunc i32 %x.i32 to i16
  %wide = sext i32 %x.i32 to i64
  %x.i64 = mul i64 %wide, 4294967311
  %x.float = sitofp i32 %x.i32 to float
  %x.half = fptrunc float %x.float to half
  %r0 = call i32 @llvm.zgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %x.i32) #1
  %i0 = add i32 %id, 0
  %p0 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i0
  store i32 %r0, i32 addrspace(1)* %p0, align 4
  %r1 = call i32 @llvm.zgpu.subgroup.inclusive.int.i32(i32 1, i32 1, i32 %x.i32) #1
  %i1 = add i32 %id, 48
  %p1 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i1
  store i32 %r1, i32 addrspace(1)* %p1, align 4
  %r2 = call i32 @llvm.zgpu.subgroup.exclusive.int.i32(i32 2, i32 2147483647, i32 %x.i32) #1
  %i2 = add i32 %id, 96
  %p2 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i2
  store i32 %r2, i32 addrspace(1)* %p2, align 4
  %r3 = call float @llvm.zgpu.subgroup.exclusive.float.f32(i32 0, float 0.0, float %x.float) #1
  %b3 = bitcast float %r3 to i32
  %i3 = add i32 %id, 144
  %p3 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i3
  store i32 %b3, i32 addrspace(1)* %p3, align 4
  %r4 = call half @llvm.zgpu.subgroup.inclusive.float.f16(i32 4, half 0xHFC00, half %x.half) #1
  %c4 = fpext half %r4 to float
  %b4 = bitcast float %c4 to i32
  %i4 = add i32 %id, 192
  %p4 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i4
  store i32 %b4, i32 addrspace(1)* %p4, align 4
  %r5 = call i16 @llvm.zgpu.subgroup.reduce.int.i16(i32 5, i16 0, i16 %x.i16) #1
  %c5 = zext i16 %r5 to i32
  %i5 = add i32 %id, 240
  %p5 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i5
  store i32 %c5, i32 addrspace(1)* %p5, align 4
  %r6 = call half @llvm.zgpu.subgroup.exclusive.float.f16(i32 0, half 0xH0000, half %x.half) #1
  %c6 = fpext half %r6 to float
  %b6 = bitcast float %c6 to i32
  %i6 = add i32 %id, 288
  %p6 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i6
  store i32 %b6, i32 addrspace(1)* %p6, align 4
  br label %done

done:
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #2
declare i32 @llvm.opencl.get.local.id(i32) #3
declare float @llvm.zgpu.subgroup.exclusive.float.f32(i32, float, float) #1
declare half @llvm.zgpu.subgroup.exclusive.float.f16(i32, half, half) #1
declare half @llvm.zgpu.subgroup.inclusive.float.f16(i32, half, half) #1
declare i16 @llvm.zgpu.subgroup.reduce.int.i16(i32, i16, i16) #1
declare i32 @llvm.zgpu.subgroup.exclusive.int.i32(i32, i32, i32) #1
declare i32 @llvm.zgpu.subgroup.inclusive.int.i32(i32, i32, i32) #1
declare i32 @llvm.zgpu.subgroup.reduce.int.i32(i32, i32, i32) #1

attributes #0 = { "kernel" }
attributes #1 = { convergent nounwind }
attributes #2 = { nounwind }
attributes #3 = { nounwind readnone }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @waves}
