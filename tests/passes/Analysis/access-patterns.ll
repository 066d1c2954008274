; How the accesses of a kernel or shader lie to one another.
; RUN: zgpu-run -enable-gmem -enable-lmem -analyse=mapa %s | FileCheck %s
; RUN: zgpu-run -enable-gmem -func=lines -run-pass=mapa %s | FileCheck %s --check-prefix=COUNTS
; RUN: zgpu-run -run-pass=mapa %s | FileCheck %s --check-prefix=OFF
; RUN: zgpu-run -print-locality -func=area -run-pass=mapa %s 2>&1 | FileCheck %s --check-prefix=TEXT
; RUN: zgpu-run -zgpu-print-traces -func=area -run-pass=mapa %s 2>&1 | FileCheck %s --check-prefix=TRACE

!opencl.kernels = !{!0}
!0 = !{void (float addrspace(1)*, float addrspace(1)*, float addrspace(1)*, i32)* @lines}

declare i32 @llvm.opencl.get.global.id(i32)
declare <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32, i32)
declare <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32, i32, i32, <2 x i32>, i32, <2 x i32>, i32)
declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.v2i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, <2 x i32>)

; Neighbours; leaps; two rows of three. What is read from %row leads to no access of %row.
; CHECK-LABEL: mapa of lines:
; CHECK-NEXT:    row,X,Y,WG-X,WG-Y
; CHECK-NEXT:    Access 0,-,-,4,0
; CHECK-NEXT:    Access 1-Access 0,1,0,4,0
; CHECK-EMPTY:
; CHECK-NEXT:    leaps,X,Y,WG-X,WG-Y
; CHECK-NEXT:    Access 0,-,-,Not Computable,0
; CHECK-NEXT:    Access 1-Access 0,16,0,0,0
; CHECK:         Access 5-Access 4,1,0,0,0
; CHECK:         Buffer,Access Shape,Explanation
; CHECK-NEXT:    row,2,Row,{{$}}
; CHECK-NEXT:    leaps,2,Column/Stride,{{$}}
; CHECK-NEXT:    rows,6,Row-Major Rectangle,{{$}}
; CHECK-NEXT:    Buffer,Locality Improvement Hint
; CHECK-NEXT:    row,* Access : Has distance 1 at X dimension. Can be vectorized. {{$}}
; CHECK:         leaps, * Access 0 - 1: Large strided (stride > 2) access.
; COUNTS-DAG:    !zgpu.mem.pattern.row = !{[[ONE:![0-9]+]]}
; COUNTS-DAG:    !zgpu.mem.pattern.column = !{[[ONE]]}
; COUNTS-DAG:    !zgpu.mem.pattern.row.rect = !{[[ONE]]}
; COUNTS-DAG:    !zgpu.mem.pattern.other = !{[[NONE:![0-9]+]]}
; COUNTS-DAG:    !zgpu.good.locality = !{[[TWO:![0-9]+]]}
; COUNTS-DAG:    !zgpu.bad.locality = !{[[ONE]]}
; COUNTS-DAG:    [[ONE]] = !{i32 1}
; COUNTS-DAG:    [[TWO]] = !{i32 2}
; COUNTS-DAG:    [[NONE]] = !{i32 0}
; OFF:           !zgpu.mem.pattern.row = !{[[NONE:![0-9]+]], [[NONE]], [[NONE]], [[NONE]], [[NONE]], [[NONE]]}
define void @lines(float addrspace(1)* %row, float addrspace(1)* %leaps, float addrspace(1)* %rows, i32 %n) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %i = mul i32 %x, 4
  %i1 = add i32 %i, 1
  %r0 = getelementptr float, float addrspace(1)* %row, i32 %i
  %r1 = getelementptr float, float addrspace(1)* %row, i32 %i1
  %value = load float, float addrspace(1)* %r0
  %n16 = add i32 %n, 16
  %l0 = getelementptr float, float addrspace(1)* %leaps, i32 %n
  %l1 = getelementptr float, float addrspace(1)* %leaps, i32 %n16
  store float %value, float addrspace(1)* %l0
  %a0 = getelementptr float, float addrspace(1)* %rows, i32 0
  %a1 = getelementptr float, float addrspace(1)* %rows, i32 1
  %a2 = getelementptr float, float addrspace(1)* %rows, i32 2
  %b0 = getelementptr float, float addrspace(1)* %rows, i32 16
  %b1 = getelementptr float, float addrspace(1)* %rows, i32 17
  %b2 = getelementptr float, float addrspace(1)* %rows, i32 18
  ret void
}

; A pointer that a loop moves on; a table with rows and columns: x is its last index.
; CHECK-LABEL: mapa of loops:
; CHECK:         table,1,Column-Major Rectangle,
; CHECK:         moving,1,Point in Loop,
define void @loops(float addrspace(1)* %moving, [8 x [8 x float]] addrspace(1)* %table, i32 %n) {
entry:
  br label %columns
columns:
  %x = phi i32 [ 0, %entry ], [ %x.next, %next ]
  %x.next = add i32 %x, 1
  br label %rows
rows:
  %y = phi i32 [ 0, %columns ], [ %y.next, %rows ]
  %at = getelementptr [8 x [8 x float]], [8 x [8 x float]] addrspace(1)* %table, i32 0, i32 %y, i32 %x
  %y.next = add i32 %y, 1
  %more.rows = icmp slt i32 %y.next, %n
  br i1 %more.rows, label %rows, label %next
next:
  %more.columns = icmp slt i32 %x.next, %n
  br i1 %more.columns, label %columns, label %walk
walk:
  %p = phi float addrspace(1)* [ %moving, %next ], [ %p.next, %walk ]
  %p.next = getelementptr float, float addrspace(1)* %p, i32 1
  %value = load float, float addrspace(1)* %p
  %more = fcmp one float %value, 0.0
  br i1 %more, label %walk, label %exit
exit:
  ret void
}

; Texture 3 is read down and back, texture 5 beside one point, texture 7 in a block of four, and texture 9
; from right to left.
; CHECK-LABEL: mapa of area:
; CHECK:         texture 3,3,Column/Stride,
; CHECK-NEXT:    texture 5,2,Row,
; CHECK-NEXT:    texture 7,4,Row-Major Rectangle,
; TEXT-LABEL:    area: texture 3, 3 accesses: Column/Stride
; TEXT-NEXT:         Access 0 - 2: Switch the traverse order from Column-major to Row-major can improve the locality.
; TEXT-NEXT:     area: texture 5, 2 accesses: Row
; TEXT-NEXT:     area: texture 7, 4 accesses: Row-Major Rectangle
; TEXT-NEXT:     area: texture 9, 2 accesses: Row
; TEXT-NEXT:         Access : Has unsorted constant distance at X dimension. Can be reordered.
; TEXT-NEXT:     ModuleID
; TRACE:            %a = call <4 x float> @llvm.zgpu.isample
; TRACE-NEXT:       i32 %x
; TRACE-NEXT:       i32 %y
define void @area(i32 %x, i32 %y, <2 x float> %uv) {
  %x2 = add i32 %x, 2
  %p20 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x2, i32 %y)
  %x1 = add i32 %x, 1
  %y1 = add i32 %y, 1
  %y2 = add i32 %y, 2
  %p00 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x, i32 %y)
  %p10 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x1, i32 %y)
  %p01 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x, i32 %y1)
  %p11 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x1, i32 %y1)
  %p02 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x, i32 %y2)
  %a = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 3, i32 3>, i32 0, <2 x i32> %p00, i32 undef)
  %b = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 3, i32 3>, i32 0, <2 x i32> %p02, i32 undef)
  %c = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 3, i32 3>, i32 0, <2 x i32> %p01, i32 undef)
  %u = extractelement <2 x float> %uv, i32 0
  %v = extractelement <2 x float> %uv, i32 1
  %u0 = insertelement <2 x float> undef, float %u, i32 0
  %uv0 = insertelement <2 x float> %u0, float %v, i32 1
  %d = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.v2i32(i32 544, i32 0, i32 0, <2 x i32> <i32 5, i32 5>, i32 0, <2 x float> %uv0, <2 x i32> <i32 -1, i32 0>)
  %e = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.v2i32(i32 544, i32 0, i32 0, <2 x i32> <i32 5, i32 5>, i32 0, <2 x float> %uv0, <2 x i32> <i32 1, i32 0>)
  %f = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 7, i32 3>, i32 0, <2 x i32> %p00, i32 undef)
  %g = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 7, i32 3>, i32 0, <2 x i32> %p10, i32 undef)
  %h = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 7, i32 3>, i32 0, <2 x i32> %p01, i32 undef)
  %i = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 7, i32 3>, i32 0, <2 x i32> %p11, i32 undef)
  %j = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 9, i32 3>, i32 0, <2 x i32> %p20, i32 undef)
  %k = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 9, i32 3>, i32 0, <2 x i32> %p00, i32 undef)
  ret void
}

; Fractions are apart by constants, or it isn't known how far. A sum of unnamed values isn't told
; from another one by its text.
; CHECK-LABEL: mapa of unknown:
; CHECK:         Access 1-Access 0,0.25,0,0,0
; CHECK:         Access 2-Access 1,Not Analyzable Coordinate X,N/A,N/A,N/A
; CHECK:         numbers,3,Complex, *Access 1: Distance at X to previous access is not computable
; CHECK-NEXT:     *Access 2: Distance at X to previous access is not computable
; CHECK:         texture 0,3,Row,
define void @unknown(float addrspace(1)* %numbers, i32 %0, i32 %1, float %u, float %v, float %w) {
  %u1 = fadd float %u, 0.25
  %a0 = insertelement <2 x float> undef, float %v, i32 1
  %a = insertelement <2 x float> %a0, float %u, i32 0
  %b = insertelement <2 x float> %a0, float %u1, i32 0
  %c = insertelement <2 x float> %a0, float %w, i32 0
  %x = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.v2i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %a, <2 x i32> undef)
  %y = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.v2i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %b, <2 x i32> undef)
  %z = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.v2i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %c, <2 x i32> undef)
  %sum = add i32 %0, %1
  %n0 = getelementptr float, float addrspace(1)* %numbers, i32 0
  %n1 = getelementptr float, float addrspace(1)* %numbers, i32 %0
  %n2 = getelementptr float, float addrspace(1)* %numbers, i32 %sum
  ret void
}

; A work group's table: its own work items count.
; CHECK-LABEL: mapa of shared:
; CHECK:         Access 0,-,-,1,0
; CHECK:         tile,1,Point,
@tile = external addrspace(3) global [16 x [16 x float]]
define void @shared() {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %at = getelementptr [16 x [16 x float]], [16 x [16 x float]] addrspace(3)* @tile, i32 0, i32 2, i32 %x
  ret void
}

; A place of medium precision has 16 bits, and what is computed from it has 32.
; CHECK-LABEL: mapa of medium:
; CHECK:         texture 3,2,Column/Stride,
; CHECK:         texture 5,2,Row,
declare <2 x i16> @llvm.zgpu.icreate.map2.v2i16.i16(i16, i16)
declare <2 x half> @llvm.zgpu.fcreate.map2.v2f16.f16(half, half)
declare <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float, float)
declare <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i16.i16(i32, i32, i32, <2 x i32>, i32, <2 x i16>, i16)
declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f16.i16(i32, i32, i32, <2 x i32>, i32, <2 x half>, i16)
declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
define void @medium(i16 %x, i16 %y, half %u, half %v) {
  %here = call <2 x i16> @llvm.zgpu.icreate.map2.v2i16.i16(i16 %x, i16 %y)
  %x32 = sext i16 %x to i32
  %y32 = sext i16 %y to i32
  %y1 = add i32 %y32, 1
  %below = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x32, i32 %y1)
  %a = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i16.i16(i32 32, i32 0, i32 0, <2 x i32> <i32 3, i32 3>, i32 0, <2 x i16> %here, i16 undef)
  %b = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 3, i32 3>, i32 0, <2 x i32> %below, i32 undef)
  %point = call <2 x half> @llvm.zgpu.fcreate.map2.v2f16.f16(half %u, half %v)
  %u32 = fpext half %u to float
  %v32 = fpext half %v to float
  %u1 = fadd float %u32, 0.25
  %beside = call <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %u1, float %v32)
  %c = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f16.i16(i32 32, i32 0, i32 0, <2 x i32> <i32 5, i32 3>, i32 0, <2 x half> %point, i16 undef)
  %d = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 5, i32 3>, i32 0, <2 x float> %beside, i32 undef)
  ret void
}
