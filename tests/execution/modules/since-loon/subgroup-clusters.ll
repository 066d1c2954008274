; Reductions over clusters of a wave, and of numbers of 64 bits: a row of results for each call.
;
; kernel    waves
; pointer 0 i32  -6 12 11 10 9 8 7 6 5 4 3 2 1 0 -1 -2 -3 -4 -5 -6 12 11 10 9 8 7 6 5 4 3 2 1 0 -1 -2 -3 -4 -5 -6 12 11 10 9 8 7 6 5 4
; pointer 1 i32  288 * 0
; result  1 i32  57 57 57 57 57 57 57 57 9 9 0 9 9 9 9 9 24 24 24 24 24 24 24 24 33 33 33 33 33 0 33 33 -9 -9 -9 -9 -9 -9 -9 -9 60 60 60 60 60 60 60 60
; result  1 i32  -1061158912 -1061158912 -1061158912 -1061158912 1086324736 1086324736 1086324736 1086324736 1073741824 1073741824 0 1073741824 -1073741824 -1073741824 -1073741824 -1073741824 -1061158912 -1061158912 -1061158912 -1061158912 1091567616 1091567616 1091567616 1091567616 1084227584 1084227584 1084227584 1084227584 1065353216 0 1065353216 1065353216 -1069547520 -1069547520 -1069547520 -1069547520 -1061158912 -1061158912 -1061158912 -1061158912 1090519040 1090519040 1090519040 1090519040 1082130432 1082130432 1082130432 1082130432
; result  1 i32  1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 0 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 1123418112 0 1123418112 1123418112 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992 1112276992
; result  1 i32  0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0
; result  1 i32  -2147483648 105 224 224 224 224 224 224 224 224 0 224 224 224 224 224 224 224 224 224 224 224 224 224 224 224 224 224 224 0 224 224 224 224 224 224 224 224 224 224 224 224 224 224 224 224 224 224
; result  1 i32  528 528 528 528 528 528 528 528 528 528 0 528 528 528 528 528 728 728 728 728 728 728 728 728 728 728 728 728 728 0 728 728 920 920 920 920 920 920 920 920 920 920 920 920 920 920 920 920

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
  %r0 = call i32 @llvm.zgpu.subgroup.clustered.int.i32(i32 0, i32 0, i32 %x.i32, i32 8) #1
  %i0 = add i32 %id, 0
  %p0 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i0
  store i32 %r0, i32 addrspace(1)* %p0, align 4
  %r1 = call float @llvm.zgpu.subgroup.clustered.float.f32(i32 2, float 0x7FF0000000000000, float %x.float, i32 4) #1
  %b1 = bitcast float %r1 to i32
  %i1 = add i32 %id, 48
  %p1 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i1
  store i32 %b1, i32 addrspace(1)* %p1, align 4
  %r2 = call half @llvm.zgpu.subgroup.clustered.float.f16(i32 0, half 0xH0000, half %x.half, i32 32) #1
  %c2 = fpext half %r2 to float
  %b2 = bitcast float %c2 to i32
  %i2 = add i32 %id, 96
  %p2 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i2
  store i32 %b2, i32 addrspace(1)* %p2, align 4
  %r3 = call i64 @llvm.zgpu.subgroup.reduce.int.i64(i32 1, i64 1, i64 %x.i64) #1
  %lo3 = trunc i64 %r3 to i32
  %sh3 = lshr i64 %r3, 32
  %hi3 = trunc i64 %sh3 to i32
  %x3 = mul i32 %hi3, 7
  %s3 = xor i32 %x3, %lo3
  %i3 = add i32 %id, 144
  %p3 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i3
  store i32 %s3, i32 addrspace(1)* %p3, align 4
  %r4 = call i64 @llvm.zgpu.subgroup.exclusive.int.i64(i32 4, i64 -9223372036854775808, i64 %x.i64) #1
  %lo4 = trunc i64 %r4 to i32
  %sh4 = lshr i64 %r4, 32
  %hi4 = trunc i64 %sh4 to i32
  %x4 = mul i32 %hi4, 7
  %s4 = xor i32 %x4, %lo4
  %i4 = add i32 %id, 192
  %p4 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i4
  store i32 %s4, i32 addrspace(1)* %p4, align 4
  %r5 = call i64 @llvm.zgpu.subgroup.clustered.int.i64(i32 0, i64 0, i64 %x.i64, i32 16) #1
  %lo5 = trunc i64 %r5 to i32
  %sh5 = lshr i64 %r5, 32
  %hi5 = trunc i64 %sh5 to i32
  %x5 = mul i32 %hi5, 7
  %s5 = xor i32 %x5, %lo5
  %i5 = add i32 %id, 240
  %p5 = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i5
  store i32 %s5, i32 addrspace(1)* %p5, align 4
  br label %done

done:
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #2
declare i32 @llvm.opencl.get.local.id(i32) #3
declare float @llvm.zgpu.subgroup.clustered.float.f32(i32, float, float, i32) #1
declare half @llvm.zgpu.subgroup.clustered.float.f16(i32, half, half, i32) #1
declare i32 @llvm.zgpu.subgroup.clustered.int.i32(i32, i32, i32, i32) #1
declare i64 @llvm.zgpu.subgroup.clustered.int.i64(i32, i64, i64, i32) #1
declare i64 @llvm.zgpu.subgroup.exclusive.int.i64(i32, i64, i64) #1
declare i64 @llvm.zgpu.subgroup.reduce.int.i64(i32, i64, i64) #1

attributes #0 = { "kernel" }
attributes #1 = { convergent nounwind }
attributes #2 = { nounwind }
attributes #3 = { nounwind readnone }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @waves}
