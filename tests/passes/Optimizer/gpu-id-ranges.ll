; What a module says about ids lets LLVM drop masks.
; RUN: zgpu-run -chip=q100v1 -run-pass=gpu-id-ranges,instcombine %s | FileCheck %s

target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.opencl.get.group.id(i32)
declare i32 @llvm.zgpu.get.fiber.id()

; CHECK-LABEL: @masks
; CHECK:         %x = call i32 @llvm.opencl.get.local.id(i32 0){{.*}}, !range [[X:![0-9]+]]
; CHECK-NEXT:    %y = call i32 @llvm.opencl.get.local.id(i32 1){{.*}}, !range [[Y:![0-9]+]]
; CHECK-NEXT:    %group = call i32 @llvm.opencl.get.group.id(i32 2){{.*}}, !range [[GROUP:![0-9]+]]
; CHECK-NEXT:    %lane = call i32 @llvm.zgpu.get.fiber.id(){{.*}}, !range [[LANE:![0-9]+]]
; CHECK-NEXT:    %sum = add nuw nsw i32 %x, %lane
; CHECK-NEXT:    %half = and i32 %y, 1
define i32 @masks() {
  call void @llvm.opencl.reqd.work.group.size(i32 16, i32 4, i32 1)
  %x = call i32 @llvm.opencl.get.local.id(i32 0)
  %y = call i32 @llvm.opencl.get.local.id(i32 1)
  %group = call i32 @llvm.opencl.get.group.id(i32 2)
  %lane = call i32 @llvm.zgpu.get.fiber.id()
  %x.masked = and i32 %x, 15
  %lane.masked = and i32 %lane, 255
  %sum = add i32 %x.masked, %lane.masked
  %half = and i32 %y, 1
  %r1 = xor i32 %sum, %half
  %r2 = xor i32 %r1, %group
  ret i32 %r2
}

; The hardware packs small work groups, and ids go on counting. Only the limit of the module holds.
; CHECK-LABEL: @small
; CHECK:         call i32 @llvm.opencl.get.local.id(i32 0){{.*}}, !range [[LIMIT:![0-9]+]]
define i32 @small() {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 2, i32 1)
  %x = call i32 @llvm.opencl.get.local.id(i32 0)
  ret i32 %x
}

; CHECK-DAG: [[X]] = !{i32 0, i32 16}
; CHECK-DAG: [[Y]] = !{i32 0, i32 4}
; CHECK-DAG: [[GROUP]] = !{i32 0, i32 65535}
; CHECK-DAG: [[LANE]] = !{i32 0, i32 64}
; CHECK-DAG: [[LIMIT]] = !{i32 0, i32 1024}

!llvm.module.flags = !{!0, !1}
!0 = !{i32 1, !"llvm.workgroup_count_limit_z", i32 65535}
!1 = !{i32 1, !"llvm.workgroup_local_size_limit", i32 1024}
