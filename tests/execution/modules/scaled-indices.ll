; Where the chip scales an index, it counts elements, small vectors of them, and structures. It may count backwards.
;
; run
; run --chip p1100v1_64
; run --option 44=1
;
; kernel    k
; groups    1 1 1
; pointer 0 i32  0 0 0 0
; result  0 i32  118 225 332 438
; pointer 1 i32  1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16
; result  1 i32  1 2 3 100 5 6 7 200 9 10 11 300 13 14 15 400
; pointer 2 i32  2 1 0 0

target datalayout = "e-p0:32:32-p1:64:64-p2:32:32-p3:32:32-p4:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:32:32"
target triple = "q100v1_64-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
%row = type { i32, i32, i32, i32 }
define void @k(i32 addrspace(1)* %out, %row addrspace(1)* %rows, i32 addrspace(1)* %at) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %p = getelementptr i32, i32 addrspace(1)* %at, i32 %id
  %i = load i32, i32 addrspace(1)* %p
  %last = getelementptr %row, %row addrspace(1)* %rows, i32 %id, i32 3
  %old = load i32, i32 addrspace(1)* %last
  %next = add i32 %id, 1
  %hundreds = mul i32 %next, 100
  store i32 %hundreds, i32 addrspace(1)* %last
  %end = getelementptr %row, %row addrspace(1)* %rows, i32 3, i32 2
  %back = sub i32 0, %i
  %q = getelementptr i32, i32 addrspace(1)* %end, i32 %back
  %v = load i32, i32 addrspace(1)* %q
  %whole = bitcast %row addrspace(1)* %rows to <2 x i32> addrspace(1)*
  %pair = getelementptr <2 x i32>, <2 x i32> addrspace(1)* %whole, i32 %id
  %two = load <2 x i32>, <2 x i32> addrspace(1)* %pair
  %x = extractelement <2 x i32> %two, i32 0
  %s = add i32 %v, %old
  %u = add i32 %s, %x
  %t = add i32 %u, %hundreds
  %r = getelementptr i32, i32 addrspace(1)* %out, i32 %id
  store i32 %t, i32 addrspace(1)* %r
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.local.id(i32) #2
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readnone }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, %row addrspace(1)*, i32 addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"int*", !"int4*", !"int*"}
