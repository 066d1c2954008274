; RUN: zgpu-run -run-pass=move-into-branches %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

declare <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32, i32, i32, i32)
declare void @use(float, float)
declare void @write()

; Two users in one branch. The second load would pass a store.
; CHECK-LABEL: define void @loads
; CHECK: next:
; CHECK-NEXT: %late = call <1 x float> @llvm.zgpu.load.uav
; CHECK-NEXT: call void @write()
; CHECK: then:
; CHECK-NEXT: %v = call <1 x float> @llvm.zgpu.load.uav
define void @loads(i1 %c) {
  br label %next
next:
  %late = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 1)
  call void @write()
  %v = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 0)
  br i1 %c, label %then, label %end
then:
  %a = extractelement <1 x float> %v, i32 0
  %b = extractelement <1 x float> %v, i32 0
  %l = extractelement <1 x float> %late, i32 0
  %m = extractelement <1 x float> %late, i32 0
  call void @use(float %a, float %b)
  call void @use(float %l, float %m)
  br label %end
end:
  ret void
}

; Only one way adds. Both ways step.
; CHECK-LABEL: define i32 @loop
; CHECK: some:
; CHECK: %s = add i32 %x, %y
; CHECK: join:
; CHECK: phi i32 [ %y, %work ], [ %s, %some ]
; CHECK: latch:
; CHECK-NEXT: %i.next = add i32 %i, 1
define i32 @loop(i32 %n, i32 %m) {
entry:
  %y = mul i32 %n, %m
  br label %head
head:
  %i = phi i32 [ 0, %entry ], [ %i.next, %latch ]
  %sum = phi i32 [ 0, %entry ], [ %new, %latch ]
  %more = icmp ult i32 %i, %n
  br i1 %more, label %work, label %end
work:
  %odd = trunc i32 %i to i1
  br i1 %odd, label %some, label %join
some:
  %x = xor i32 %i, %m
  br label %join
join:
  %p = phi i32 [ 0, %work ], [ %x, %some ]
  %s = add i32 %p, %y
  %new = xor i32 %sum, %s
  %c = icmp ult i32 %new, %n
  br i1 %c, label %one, label %other
one:
  %i1 = add nsw i32 %i, 1
  call void @write()
  br label %latch
other:
  %i2 = add nuw i32 %i, 1
  br label %latch
latch:
  %i.next = phi i32 [ %i1, %one ], [ %i2, %other ]
  br label %head
end:
  ret i32 %sum
}

; A loop keeps the condition, and not the four constants that it chooses.
; CHECK-LABEL: @choice
; CHECK:       rare:
; CHECK-NEXT:    select i1 %c, <4 x float>
define <4 x float> @choice(float %x, i32 %n) {
entry:
  %c = fcmp olt float %x, 0.0
  %chosen = select i1 %c, <4 x float> <float 0.0, float 1.0, float 0.0, float 1.0>, <4 x float> zeroinitializer
  br label %head
head:
  %i = phi i32 [ 0, %entry ], [ %i.next, %latch ]
  %v = phi <4 x float> [ undef, %entry ], [ %w, %latch ]
  %odd = trunc i32 %i to i1
  br i1 %odd, label %rare, label %latch
rare:
  br label %latch
latch:
  %w = phi <4 x float> [ %v, %head ], [ %chosen, %rare ]
  %i.next = add i32 %i, 1
  %more = icmp ult i32 %i.next, %n
  br i1 %more, label %head, label %end
end:
  ret <4 x float> %w
}
