; RUN: zgpu-run -run-pass=kill-merge %s | FileCheck %s
; RUN: sed 's/i32 2, i32 15/i32 1, i32 15/' %s > %t.ll
; RUN: zgpu-run -run-pass=kill-merge %t.ll | FileCheck --check-prefix=PIXEL %s

; The invocation whose vertex isn't emitted is killed: its outputs may be anything. A pixel's neighbours need them.
; It still reads memory, though, and not at just any place.
; CHECK: %value = phi float [ %a, %emit ], [ undef, %last ]
; CHECK: %layer = phi i32 [ 1, %emit ], [ 2, %last ]
; CHECK: %from = phi float* [ %near, %emit ], [ %far, %last ]
; PIXEL: %value = phi float [ %a, %emit ], [ %b, %last ]
@__tessaly_gShaderLang = constant <4 x i32> <i32 2, i32 15, i32 0, i32 0>
declare void @llvm.zgpu.kill(i1)
declare i32 @llvm.umin.i32(i32, i32)

define void @main(i1 %mine, float %a, float %x, float* %out, i32* %place, i32 %n, float* %near, float* %far) {
  br i1 %mine, label %emit, label %last
emit:
  br label %exit
last:
  %b = fmul float %x, %x
  %count = call i32 @llvm.umin.i32(i32 %n, i32 18)
  br label %exit
exit:
  %counter = phi i32 [ 1000000, %emit ], [ %count, %last ]
  %value = phi float [ %a, %emit ], [ %b, %last ]
  %layer = phi i32 [ 1, %emit ], [ 2, %last ]
  %from = phi float* [ %near, %emit ], [ %far, %last ]
  %read = load float, float* %from
  %missed = icmp ne i32 %counter, 1000000
  call void @llvm.zgpu.kill(i1 %missed)
  %sum = fadd float %value, %read
  store float %sum, float* %out
  store i32 %layer, i32* %place
  ret void
}
