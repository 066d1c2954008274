; RUN: zgpu-run -run-pass=ZGPUOptimize %s | FileCheck %s
; RUN: zgpu-run -run-pass=ZGPUOptimize -enable-div-opt=false %s | FileCheck %s --check-prefix=OFF

; OFF-LABEL: @unsigned(
; OFF: udiv i32 %x, 10
; OFF: urem i32 %x, 10
; CHECK-LABEL: @unsigned(
; CHECK-NEXT: %[[H:.*]] = call i32 @llvm.zgpu.mulhi(i32 %x, i32 -858993459)
; CHECK-NEXT: %[[Q:.*]] = lshr i32 %[[H]], 3
; CHECK-NEXT: store volatile i32 %[[Q]]
; CHECK-NEXT: %[[H:.*]] = call i32 @llvm.zgpu.mulhi(i32 %x, i32 613566757)
; CHECK-NEXT: %[[S:.*]] = call i32 @llvm.zgpu.uadd.shr.i32(i32 %[[H]], i32 %x)
; CHECK-NEXT: %[[Q:.*]] = lshr i32 %[[S]], 2
; CHECK-NEXT: store volatile i32 %[[Q]]
; CHECK-NEXT: %[[Q:.*]] = lshr i32 %x, 4
; CHECK-NEXT: store volatile i32 %[[Q]]
; CHECK: %[[P:.*]] = mul nuw i32 %{{.*}}, 10
; CHECK-NEXT: %[[R:.*]] = sub nuw i32 %x, %[[P]]
; CHECK-NEXT: store volatile i32 %[[R]]
; CHECK-NEXT: store volatile i32 -1
; CHECK-NEXT: ret
define void @unsigned(i32 %x, i32* %p) {
  %a = udiv i32 %x, 10
  store volatile i32 %a, i32* %p
  %b = udiv i32 %x, 7
  store volatile i32 %b, i32* %p
  %c = udiv i32 %x, 16
  store volatile i32 %c, i32* %p
  %d = urem i32 %x, 10
  store volatile i32 %d, i32* %p
  %e = urem i32 %x, 0
  store volatile i32 %e, i32* %p
  ret void
}

; Sixteen bits are enough for one product.
; CHECK-LABEL: @short(
; CHECK: %[[P:.*]] = call i32 @llvm.zgpu.umull16.i32(i32 %s, i32 52429)
; CHECK-NEXT: lshr i32 %[[P]], 19
; CHECK: %[[P:.*]] = call i32 @llvm.zgpu.umul16(i16 %h, i16 9363)
; CHECK-NEXT: %[[W:.*]] = lshr i32 %[[P]], 16
; CHECK-NEXT: %[[H:.*]] = trunc i32 %[[W]] to i16
; CHECK-NEXT: %[[S:.*]] = call i16 @llvm.zgpu.uadd.shr.i16(i16 %[[H]], i16 %h)
; CHECK-NEXT: lshr i16 %[[S]], 2
define i16 @short(i32 %x, i16 %h, i32* %p) {
  %s = lshr i32 %x, 16
  %a = udiv i32 %s, 10
  store i32 %a, i32* %p
  %b = udiv i16 %h, 7
  ret i16 %b
}

; CHECK-LABEL: @signed(
; CHECK-NEXT: %[[H:.*]] = call i32 @llvm.zgpu.mulshi(i32 %x, i32 -1840700269)
; CHECK-NEXT: %[[S:.*]] = add i32 %[[H]], %x
; CHECK-NEXT: %[[Q:.*]] = ashr i32 %[[S]], 2
; CHECK-NEXT: %[[N:.*]] = icmp slt i32 %[[Q]], 0
; CHECK-NEXT: %[[O:.*]] = zext i1 %[[N]] to i32
; CHECK-NEXT: add i32 %[[Q]], %[[O]]
; CHECK: %[[B:.*]] = select i1 %{{.*}}, i32 3, i32 0
; CHECK-NEXT: %[[S:.*]] = add i32 %x, %[[B]]
; CHECK-NEXT: %[[Q:.*]] = ashr i32 %[[S]], 2
; CHECK-NEXT: sub i32 0, %[[Q]]
; CHECK: sdiv i32 %x, %y
define void @signed(i32 %x, i32 %y, i32* %p) {
  %a = sdiv i32 %x, 7
  store volatile i32 %a, i32* %p
  %b = sdiv i32 %x, -4
  store volatile i32 %b, i32* %p
  %c = sdiv i32 %x, %y
  store volatile i32 %c, i32* %p
  ret void
}

; CHECK-LABEL: @products(
; CHECK-NEXT: %[[A:.*]] = call i32 @llvm.zgpu.umull16.i32(i32 %x, i32 300)
; CHECK-NEXT: store volatile i32 %[[A]]
; CHECK-NEXT: %[[B:.*]] = call i32 @llvm.zgpu.mul16(i16 %h, i16 -5)
; CHECK-NEXT: store volatile i32 %[[B]]
; CHECK-NEXT: %[[C:.*]] = call i32 @llvm.zgpu.mgen(i32 %x, i32 4)
; CHECK-NEXT: store volatile i32 %[[C]]
; CHECK-NEXT: call i16 @llvm.zgpu.imad.i16(i16 %h, i16 %h, i16 3)
define i16 @products(i32 %x, i16 %h, i32* %p) {
  %low = and i32 %x, 65535
  %a = mul i32 %low, 300
  store volatile i32 %a, i32* %p
  %s = sext i16 %h to i32
  %b = mul i32 %s, -5
  store volatile i32 %b, i32* %p
  %ones = shl i32 -1, %x
  %mask = xor i32 %ones, -1
  %c = shl i32 %mask, 4
  store volatile i32 %c, i32* %p
  %square = mul i16 %h, %h
  %d = add i16 %square, 3
  ret i16 %d
}

; CHECK-LABEL: @floats(
; CHECK-NEXT: %[[R:.*]] = call contract float @llvm.zgpu.rsq.f32(float %y)
; CHECK-NEXT: %[[A:.*]] = fmul contract float %x, %[[R]]
; CHECK-NEXT: store volatile float %[[A]]
; CHECK-NEXT: %[[N:.*]] = call float @llvm.zgpu.absneg.f32(float %y, i32 1)
; CHECK-NEXT: %[[B:.*]] = call float @llvm.zgpu.rcp.f32(float %[[N]])
; CHECK-NEXT: store volatile float %[[B]]
; CHECK-NEXT: fdiv double
define double @floats(float %x, float %y, double %d, float* %p) {
  %root = call float @llvm.sqrt.f32(float %y)
  %a = fdiv contract float %x, %root
  store volatile float %a, float* %p
  %b = fdiv float -1.0, %y
  store volatile float %b, float* %p
  %c = fdiv double %d, %d
  ret double %c
}
declare float @llvm.sqrt.f32(float)

; Neighbours in a row of small numbers share a conversion. A large one would be rounded otherwise.
; CHECK-LABEL: @conversions(
; CHECK: %[[N:.*]] = uitofp i32 %x to float
; CHECK-NEXT: %[[A:.*]] = fadd reassoc float %[[N]], 3.000000e+00
; CHECK-NEXT: store volatile float %[[A]]
; CHECK: uitofp i32 %next to float
define float @conversions(i32 %n, float* %p) {
  %x = and i32 %n, 7
  %second = add nuw i32 %x, 2
  %a = uitofp i32 %second to float
  %b = fadd reassoc float %a, 1.0
  store volatile float %b, float* %p
  %next = add i32 %n, 1
  %c = uitofp i32 %next to float
  ret float %c
}

; Only a multiple of four can leave the shift.
; CHECK-LABEL: @coordinates(
; CHECK: %[[S:.*]] = ashr i32 %small, 2
; CHECK-NEXT: %[[T:.*]] = add i32 %[[S]], 2
; CHECK-NEXT: call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 0, i32 0, i32 0, i32 %[[T]])
; CHECK: %odd = ashr i32 %one, 1
define <4 x i32> @coordinates(i32 %x) {
  %small = ashr i32 %x, 3
  %sum = add i32 %small, 8
  %even = ashr i32 %sum, 2
  %a = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 0, i32 0, i32 0, i32 %even)
  %one = add i32 %small, 1
  %odd = ashr i32 %one, 1
  %b = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 0, i32 0, i32 0, i32 %odd)
  %r = add <4 x i32> %a, %b
  ret <4 x i32> %r
}
declare <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32, i32, i32, i32)

; The smaller or larger number of two needs no compare. A byte has no such instruction.
; CHECK-LABEL: @limits(
; CHECK-NEXT: %[[A:.*]] = call i32 @llvm.zgpu.imin.i32(i32 %x, i32 255)
; CHECK-NEXT: store volatile i32 %[[A]]
; CHECK-NEXT: %[[B:.*]] = call i16 @llvm.zgpu.umax.i16(i16 %h, i16 %i)
; CHECK-NEXT: zext i16 %[[B]] to i32
; CHECK: call <2 x i32> @llvm.smax.v2i32(<2 x i32> %v, <2 x i32> zeroinitializer)
; CHECK: select i1 %{{.*}}, i8 %b, i8 9
define i8 @limits(i32 %x, i16 %h, i16 %i, <2 x i32> %v, i8 %b, i32* %p, <2 x i32>* %q) {
  %small = icmp slt i32 %x, 255
  %a = select i1 %small, i32 %x, i32 255
  store volatile i32 %a, i32* %p
  %less = icmp ult i16 %h, %i
  %c = select i1 %less, i16 %i, i16 %h
  %d = zext i16 %c to i32
  store volatile i32 %d, i32* %p
  %positive = icmp sgt <2 x i32> %v, zeroinitializer
  %e = select <2 x i1> %positive, <2 x i32> %v, <2 x i32> zeroinitializer
  store volatile <2 x i32> %e, <2 x i32>* %q
  %few = icmp slt i8 %b, 9
  %f = select i1 %few, i8 %b, i8 9
  ret i8 %f
}
