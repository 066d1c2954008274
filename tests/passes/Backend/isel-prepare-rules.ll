; RUN: zgpu-run -run-pass=ZGPUISelPrepare %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
@clock = addrspace(5) global i64 0
@color = addrspace(5) global <2 x float> undef

; CHECK-LABEL: define {{.*}}@integers
; CHECK-NEXT: %positive
; CHECK-NEXT: %[[S:.*]] = lshr i32 %positive, 4
; CHECK-NEXT: %[[T:.*]] = add i32 %[[S]], 4
; CHECK-NEXT: %[[F:.*]] = call i32 @llvm.zgpu.fcmpx.i32.f32(float %f, float 1.000000e+00, i32 4, i32 1)
; CHECK-NEXT: %[[R:.*]] = add i32 %[[T]], %[[F]]
; CHECK-NEXT: ret i32 %[[R]]
define i32 @integers(i32 %x, float %f) {
  %positive = lshr i32 %x, 1
  %sum = add i32 %positive, 64
  %s = lshr i32 %sum, 4
  %up = add i32 %s, 5
  %same = add i32 %up, -5
  %c = fcmp olt float %f, 1.0
  %z = zext i1 %c to i32
  %r = add i32 %same, %z
  ret i32 %r
}

; Elements of vectors are known only now. A negated float costs nothing, so its select stays.
; CHECK-LABEL: define {{.*}}@known
; CHECK-NEXT: %n = call float @llvm.zgpu.absneg
; CHECK-NEXT: %c = icmp eq i32 %x, 0
; CHECK-NEXT: %s = select i1 %c, float %f, float %n
; CHECK-NEXT: store float %s
; CHECK-NEXT: ret i32 48
define i32 @known(i32 %x, float %f, float* %p) {
  %n = call float @llvm.zgpu.absneg.f32(float %f, i32 1)
  %c = icmp eq i32 %x, 0
  %s = select i1 %c, float %f, float %n
  store float %s, float* %p
  %v = insertelement <2 x i32> <i32 undef, i32 4>, i32 3, i32 0
  %a = extractelement <2 x i32> %v, i32 0
  %b = extractelement <2 x i32> %v, i32 1
  %r = shl i32 %a, %b
  ret i32 %r
}

; CHECK-LABEL: define {{.*}}@floats
; CHECK-NEXT: %[[N:.*]] = call float @llvm.zgpu.absneg.f32(float %x, i32 1)
; CHECK-NEXT: %[[I:.*]] = call float @llvm.zgpu.rcp.f32(float %[[N]])
; CHECK-NEXT: %[[A:.*]] = call float @llvm.zgpu.absneg.f32(float %y, i32 2)
; CHECK-NEXT: %[[M:.*]] = call {{.*}}float @llvm.zgpu.mad{{.*}}(float %[[I]], float %[[A]], float %y)
; CHECK-NEXT: ret float %[[M]]
define float @floats(float %x, float %y) {
  %i = fdiv float -1.0, %x
  %a = call float @llvm.fabs.f32(float %y)
  %n = call float @llvm.zgpu.absneg.f32(float %a, i32 1)
  %p = fmul contract float %i, %n
  %m = fadd contract float %p, %y
  ret float %m
}

; A cast in each block that reads the pointer; a PHI with one value, and an index of zero, are nothing.
; CHECK-LABEL: define {{.*}}@addresses
; CHECK: entry:
; CHECK-NEXT: br
; CHECK: then:
; CHECK-NEXT: %[[Q:.*]] = bitcast i32 addrspace(1)* %p to float addrspace(1)*
; CHECK-NEXT: store float 1.000000e+00, float addrspace(1)* %[[Q]]
; CHECK: end:
; CHECK-NEXT: store i32 1, i32 addrspace(1)* %p
define void @addresses(i32 addrspace(1)* %p, i1 %c) {
entry:
  %q = bitcast i32 addrspace(1)* %p to float addrspace(1)*
  br i1 %c, label %then, label %end
then:
  store float 1.0, float addrspace(1)* %q
  br label %end
end:
  %same = phi i32 addrspace(1)* [ %p, %entry ], [ %p, %then ]
  %first = getelementptr i32, i32 addrspace(1)* %same, i32 0
  store i32 1, i32 addrspace(1)* %first
  ret void
}

; A flag becomes a float in one step. To find out where a generic pointer leads takes more than one,
; which nobody repeats.
; CHECK-LABEL: define {{.*}}@casts
; CHECK-NEXT: entry:
; CHECK-NEXT: %q = addrspacecast
; CHECK-NEXT: br
; CHECK: store float 1.0
; CHECK: %f = uitofp i1 %c to float
define float @casts(float addrspace(4)* %p, i1 %c) {
entry:
  %q = addrspacecast float addrspace(4)* %p to float addrspace(3)*
  br i1 %c, label %then, label %end
then:
  store float 1.0, float addrspace(3)* %q
  br label %end
end:
  %z = zext i1 %c to i32
  %f = uitofp i32 %z to float
  ret float %f
}

; Registers are reserved once, not in each round of the loop.
; CHECK-LABEL: define {{.*}}@uniform
; CHECK: entry:
; CHECK-NEXT: %[[C:.*]] = call i32 addrspace(5)* @llvm.zgpu.alloc.temp.regs{{.*}}(i32 2, i32 2, i64 0)
; CHECK-NEXT: br
; CHECK: loop:
; CHECK-NEXT: %{{.*}}iread.temp.regs{{.*}}(i32 addrspace(5)* %[[C]], i32 1, i32 1)
; CHECK: iwrite.temp.regs{{.*}}(i32 addrspace(5)* %[[C]], i32 %{{.*}}, i32 1, i32 1)
define void @uniform(i32 %n) {
entry:
  br label %loop
loop:
  %high = getelementptr i32, i32 addrspace(5)* bitcast (i64 addrspace(5)* @clock to i32 addrspace(5)*), i32 1
  %v = load i32, i32 addrspace(5)* %high
  %w = add i32 %v, %n
  store i32 %w, i32 addrspace(5)* %high
  %c = icmp ult i32 %w, 100
  br i1 %c, label %loop, label %end
end:
  ret void
}

; CHECK-LABEL: define {{.*}}@barrier
; CHECK: call void @llvm.zgpu.work.group.barrier
; CHECK-NEXT: br label %[[B:.*split]]
; CHECK: [[B]]:
; CHECK-NEXT: store i32 2
define void @barrier(i32 addrspace(3)* %p) {
  store i32 1, i32 addrspace(3)* %p
  call void @llvm.zgpu.work.group.barrier(i32 1, i32 0)
  store i32 2, i32 addrspace(3)* %p
  ret void
}

; Rows of one argument are read through the first address.
; CHECK-LABEL: define {{.*}}@rows
; CHECK: call float @llvm.zgpu.fload.component{{.*}}(<4 x float> addrspace(2)* %p, i32 1,
; CHECK-NEXT: %y = call float @llvm.zgpu.fload.component{{.*}}(<4 x float> addrspace(2)* %p, i32 9,
define float @rows(<4 x float> addrspace(2)* %row, i32 %i) {
  call void @llvm.zgpu.ldck.p2v4f32.p2v4f32(<4 x float> addrspace(2)* %row, i32 0, i32 0, i32 0, i32 0, <4 x float> addrspace(2)* %row)
  %p = getelementptr <4 x float>, <4 x float> addrspace(2)* %row, i32 %i
  %x = call float @llvm.zgpu.fload.component.f32.p2v4f32(<4 x float> addrspace(2)* %p, i32 1, i32 0, i32 0)
  %j = add i32 %i, 2
  %q = getelementptr <4 x float>, <4 x float> addrspace(2)* %row, i32 %j
  %y = call float @llvm.zgpu.fload.component.f32.p2v4f32(<4 x float> addrspace(2)* %q, i32 1, i32 0, i32 0)
  %s = fadd float %x, %y
  ret float %s
}

; Selection takes instructions only. Those of a PHI stand where the value comes from.
; CHECK-LABEL: define {{.*}}@expressions
; CHECK: entry:
; CHECK-NEXT: %[[A:.*]] = getelementptr {{.*}}@shared, i32 0, i32 3
; CHECK-NEXT: %[[N:.*]] = ptrtoint i32 addrspace(3)* %[[A]] to i32
; CHECK-NEXT: br
; CHECK: phi i32 [ %[[N]], %entry ]
@shared = internal addrspace(3) global [8 x i32] undef
define i32 @expressions(i32 %x, i1 %c) {
entry:
  br i1 %c, label %then, label %end
then:
  br label %end
end:
  %r = phi i32 [ ptrtoint (i32 addrspace(3)* getelementptr ([8 x i32], [8 x i32] addrspace(3)* @shared, i32 0, i32 3) to i32), %entry ], [ %x, %then ]
  ret i32 %r
}

declare float @llvm.fabs.f32(float)
declare float @llvm.zgpu.absneg.f32(float, i32)
declare void @llvm.zgpu.work.group.barrier(i32, i32)
declare void @llvm.zgpu.ldck.p2v4f32.p2v4f32(<4 x float> addrspace(2)*, i32, i32, i32, i32, <4 x float> addrspace(2)*)
declare float @llvm.zgpu.fload.component.f32.p2v4f32(<4 x float> addrspace(2)*, i32, i32, i32)

; One instruction shifts and merges what has no bit in common, or shifts and masks. A constant takes
; one product less when it fits into 16 bits.
; CHECK-LABEL: define {{.*}}@shifts
; CHECK-NEXT: %[[L:.*]] = and i32 %x, 63
; CHECK-NEXT: %[[A:.*]] = call i32 @llvm.zgpu.shlg.i32.i32(i32 6, i32 %y, i32 %[[L]])
; CHECK-NEXT: %[[B:.*]] = call i32 @llvm.zgpu.shrm.i32.i32(i32 3, i32 %[[A]], i32 255)
; CHECK-NEXT: %[[C:.*]] = call i32 @llvm.zgpu.umull16.i32(i32 %x, i32 600)
; CHECK-NEXT: %[[D:.*]] = call i32 @llvm.zgpu.mmadsh.i32(i32 600, i32 %x, i32 %[[C]])
; CHECK-NEXT: xor i32 %[[B]], %[[D]]
define i32 @shifts(i32 %x, i32 %y) {
  %low = and i32 %x, 63
  %high = shl i32 %y, 6
  %a = add i32 %high, %low
  %s = lshr i32 %a, 3
  %b = and i32 %s, 255
  %d = mul i32 %x, 600
  %r = xor i32 %b, %d
  ret i32 %r
}

; A sample can't flip signs, so the sum before it does.
; CHECK-LABEL: define {{.*}}@signs
; CHECK-NEXT: %[[X:.*]] = call nsz float @llvm.zgpu.absneg.f32(float %x, i32 1)
; CHECK-NEXT: %[[Z:.*]] = call nsz float @llvm.zgpu.absneg.f32(float %z, i32 1)
; CHECK-NEXT: call nsz float @llvm.zgpu.mad.f32(float %[[X]], float %y, float %[[Z]])
; CHECK: sub i32 0, %i
; CHECK: uitofp i16 %s to float
define <2 x float> @signs(float %x, float %y, float %z, i32 %i, i16 %s) {
  %m = call nsz float @llvm.zgpu.mad.f32(float %x, float %y, float %z)
  %n = fneg nsz float %m
  %k = mul i32 %i, -1
  %j = bitcast i32 %k to float
  %w = zext i16 %s to i32
  %f = sitofp i32 %w to float
  %t = fadd float %j, %f
  %r = call <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %n, float %t)
  ret <2 x float> %r
}

declare float @llvm.zgpu.mad.f32(float, float, float)
declare <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float, float)

; A branch takes a condition of its own block at once.
; CHECK-LABEL: define {{.*}}@condition
; CHECK-NOT:   icmp
; CHECK:       behind:
; CHECK-NEXT:    icmp eq i32 %x, 3
; CHECK-NEXT:    br i1
define i32 @condition(i32 %x, i32* %p) {
  %c = icmp eq i32 %x, 3
  br label %behind
behind:
  br i1 %c, label %yes, label %no
yes:
  ret i32 1
no:
  ret i32 0
}

; The vote has decided about an `if`, of which only values are left.
; CHECK-LABEL: define {{.*}}@vote
; CHECK-NEXT: %sum = add i32 %x, %y
; CHECK-NEXT: ret i32 %sum
define i32 @vote(i32 %x, i32 %y) {
  %here = call i1 @llvm.zgpu.subgroup.bany(i1 true)
  %a = select i1 %here, i32 %x, i32 %y
  %b = select i1 %here, i32 %y, i32 3
  %sum = add i32 %a, %b
  ret i32 %sum
}

declare i1 @llvm.zgpu.subgroup.bany(i1)
