; RUN: zgpu-run -chip=q100v1 -run-pass=UnifiedExpansion %s | FileCheck %s
; RUN: zgpu-run -chip=p2120v1 -run-pass=UnifiedExpansion %s | FileCheck %s --check-prefix=OLD

declare i64 @llvm.zgpu.get.physical.resource.addr(i32, i64, i32, i32)

; The address of a buffer stands in its descriptor, of which each takes 64 bytes. The third structure is
; wanted.
; CHECK: %[[OFFSET:.*]] = mul i32 %i, 64
; CHECK: load <4 x i32>, {{.*}} !read_only_global_uniform_load
; CHECK-NOT: load
; CHECK: and i32 %{{.*}}, 131071
; CHECK: %[[SIZE:.*]] = lshr i32 %{{.*}}, 16
; CHECK: mul i32 %[[SIZE]], 3
; Older chips keep it further behind.
; OLD: %[[OFFSET:.*]] = mul i32 %i, 64
; OLD: add i32 %[[OFFSET]], 16
define i64 @main(i64 %descriptors, i32 %i) {
  %address = call i64 @llvm.zgpu.get.physical.resource.addr(i32 24, i64 %descriptors, i32 %i, i32 3)
  ret i64 %address
}
