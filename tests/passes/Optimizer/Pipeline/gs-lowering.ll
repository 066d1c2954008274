; RUN: zgpu-run -run-pass=OpenGLGSLowering %s | FileCheck %s

@emit_counter = internal global i32 0
@gs_fiber_id = internal global i32 0
@gs_instance_id = internal global i32 0
@oMisc = internal global i32 0
@cut_status_0 = internal global i32 0
@rt_array_0 = internal global i32 0
@view_port_0 = internal global i32 0
@gl_Layer = internal global i32 0
declare void @llvm.zgpu.emit.vertex(i32)

; CHECK-LABEL: define void @main
; CHECK: %[[COUNT:.*]] = load i32, i32* @emit_counter
; CHECK: %[[FIBER:.*]] = load i32, i32* @gs_fiber_id
; CHECK: %[[MINE:.*]] = icmp eq i32 %[[FIBER]], %[[COUNT]]
; CHECK: br i1 %[[MINE]]
; The layer goes into the word for the GPU.
; CHECK: load i32, i32* @gl_Layer
; CHECK: shl i32 %{{.*}}, 7
; CHECK: store i32 1000000, i32* @emit_counter
; CHECK-NEXT: br label %gs_exit_bb
; CHECK: add i32 %[[COUNT]], 1
define void @main() {
  call void @llvm.zgpu.emit.vertex(i32 0)
  br label %gs_exit_bb

gs_exit_bb:
  ret void
}
