; All that a 64-bit integer can go through, at the numbers where words meet: carries, shifts by 0, 31, 32 and
; 63, quotients, the ends of conversions. Each work item takes a pair of numbers; result row k is operation k.
;
; kernel    wide
; pointer 0 i32  0 0 1 0 -1 0 0 1 0 -2147483648 -1 -1 -1 2147483647 -1698898192 305419896
; pointer 1 i32  0 0 -1 1 -1 0 -2147483648 0 -1 -1 1 1 0 -1 -5 0
; pointer 2 i32  0 1 31 32 33 63 62 16
; pointer 3 f32  0.0 3.75 -3.75 1099512676352.0 1e+20 -1e+20 1099511627520.0 -9.223372036854776e+18
; pointer 4 i32  0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0
; result  4 i32  0 0 0 2 -2 1 -2147483648 1 -1 2147483647 0 1 -1 2147483646 -1698898197 305419897 0 0 2 -2 0 0 -2147483648 0 1 -2147483648 -2 -2 -1 -2147483648 -1698898187 305419895 0 0 -1 1 1 -2 0 -2147483648 0 -2147483648 -1 -2 0 1 -95443632 1068969620 0 0 0 0 1 0 1 0 0 0 -1 0 0 0 305419896 0 0 0 1 0 0 0 2147483647 0 0 -2147483648 0 0 -1 2147483647 -171798712 0 0 0 0 0 1 0 1 0 -1717986919 429496729 0 0 2147483647 -1 305419896 0 0 0 1 0 4 0 2147483645 0 -3 -1 -1 -1 -2147483646 0 -171798712 0 0 0 2 0 -2147483648 2147483647 0 0 0 0 0 -2147483648 0 -1073741824 -554696704 1450744508 0 0 0 0 1 0 1 0 1073741824 0 1 0 1 0 1450744508 4660 0 0 0 0 1 0 1 0 -1073741824 -1 -1 -1 1 0 1450744508 4660 0 0 3 0 0 0 1048576 256 -1 -1 0 0 0 256 0 0 0 0 3 0 -3 -1 1048576 256 -1 2147483647 0 -2147483648 0 256 0 -2147483648 0 0 1065353216 1342177280 1333788672 1333788672 1333788672 1325400064 1593835520 -1082130432 1602224128 1333788672 1593835520 -813694976 1569825460 1333788672 16448 0 31 8448 32 8192 7968 256 0 16384 31 512 8192 8192 32 7936 269488129 16 285217040 0 269488129 16 1114128 17 285217040 0 286326800 0 4368 17 1114128 17

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define internal void @put(i64 addrspace(1)* %out, i32 %i, i32 %row, i64 %x) alwaysinline {
  %start = shl i32 %row, 3
  %n = add i32 %start, %i
  %p = getelementptr i64, i64 addrspace(1)* %out, i32 %n
  store i64 %x, i64 addrspace(1)* %p, align 8
  ret void
}

define void @wide(i64 addrspace(1)* %as, i64 addrspace(1)* %bs, i32 addrspace(1)* %shifts, float addrspace(1)* %fs,
                  i64 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %a.at = getelementptr i64, i64 addrspace(1)* %as, i32 %i
  %a = load i64, i64 addrspace(1)* %a.at, align 8
  %b.at = getelementptr i64, i64 addrspace(1)* %bs, i32 %i
  %b = load i64, i64 addrspace(1)* %b.at, align 8
  %s.at = getelementptr i32, i32 addrspace(1)* %shifts, i32 %i
  %s.word = load i32, i32 addrspace(1)* %s.at
  %s = zext i32 %s.word to i64
  %f.at = getelementptr float, float addrspace(1)* %fs, i32 %i
  %f = load float, float addrspace(1)* %f.at
  %d = or i64 %b, 1
  %d.cut = and i64 %d, -5
  %e = or i64 %d.cut, 2
  %add = add i64 %a, %b
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 0, i64 %add)
  %sub = sub i64 %a, %b
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 1, i64 %sub)
  %mul = mul i64 %a, %b
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 2, i64 %mul)
  %udiv = udiv i64 %a, %d
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 3, i64 %udiv)
  %urem = urem i64 %a, %d
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 4, i64 %urem)
  %sdiv = sdiv i64 %a, %e
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 5, i64 %sdiv)
  %srem = srem i64 %a, %e
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 6, i64 %srem)
  %shl = shl i64 %a, %s
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 7, i64 %shl)
  %lshr = lshr i64 %a, %s
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 8, i64 %lshr)
  %ashr = ashr i64 %a, %s
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 9, i64 %ashr)
  %from.unsigned = fptoui float %f to i64
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 10, i64 %from.unsigned)
  %from.signed = fptosi float %f to i64
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 11, i64 %from.signed)
  %unsigned = uitofp i64 %a to float
  %signed = sitofp i64 %b to float
  %unsigned.bits = bitcast float %unsigned to i32
  %signed.bits = bitcast float %signed to i32
  %floats = insertelement <2 x i32> undef, i32 %unsigned.bits, i32 0
  %both = insertelement <2 x i32> %floats, i32 %signed.bits, i32 1
  %floats.of = bitcast <2 x i32> %both to i64
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 12, i64 %floats.of)
  %leading = call i64 @llvm.ctlz.i64(i64 %b, i1 false)
  %trailing = call i64 @llvm.cttz.i64(i64 %b, i1 false)
  %ones = call i64 @llvm.ctpop.i64(i64 %b)
  %trailing.up = shl i64 %trailing, 8
  %ones.up = shl i64 %ones, 40
  %two = or i64 %leading, %trailing.up
  %counts = or i64 %two, %ones.up
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 13, i64 %counts)
  %eq = icmp eq i64 %a, %b
  %eq.bit = select i1 %eq, i64 1, i64 0
  %upto.eq = or i64 %eq.bit, 0
  %ne = icmp ne i64 %a, %b
  %ne.bit = select i1 %ne, i64 16, i64 0
  %upto.ne = or i64 %ne.bit, %upto.eq
  %ult = icmp ult i64 %a, %b
  %ult.bit = select i1 %ult, i64 256, i64 0
  %upto.ult = or i64 %ult.bit, %upto.ne
  %ule = icmp ule i64 %a, %b
  %ule.bit = select i1 %ule, i64 4096, i64 0
  %upto.ule = or i64 %ule.bit, %upto.ult
  %ugt = icmp ugt i64 %a, %b
  %ugt.bit = select i1 %ugt, i64 65536, i64 0
  %upto.ugt = or i64 %ugt.bit, %upto.ule
  %uge = icmp uge i64 %a, %b
  %uge.bit = select i1 %uge, i64 1048576, i64 0
  %upto.uge = or i64 %uge.bit, %upto.ugt
  %slt = icmp slt i64 %a, %b
  %slt.bit = select i1 %slt, i64 16777216, i64 0
  %upto.slt = or i64 %slt.bit, %upto.uge
  %sle = icmp sle i64 %a, %b
  %sle.bit = select i1 %sle, i64 268435456, i64 0
  %upto.sle = or i64 %sle.bit, %upto.slt
  %sgt = icmp sgt i64 %a, %b
  %sgt.bit = select i1 %sgt, i64 4294967296, i64 0
  %upto.sgt = or i64 %sgt.bit, %upto.sle
  %sge = icmp sge i64 %a, %b
  %sge.bit = select i1 %sge, i64 68719476736, i64 0
  %upto.sge = or i64 %sge.bit, %upto.sgt
  %compared = add i64 %upto.sge, 0
  call void @put(i64 addrspace(1)* %out, i32 %i, i32 14, i64 %compared)
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32)
declare i64 @llvm.ctlz.i64(i64, i1)
declare i64 @llvm.cttz.i64(i64, i1)
declare i64 @llvm.ctpop.i64(i64)

attributes #0 = { "kernel" }
!opencl.kernels = !{!0}
!0 = !{void (i64 addrspace(1)*, i64 addrspace(1)*, i32 addrspace(1)*, float addrspace(1)*, i64 addrspace(1)*)* @wide}
