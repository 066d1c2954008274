; Generic pointers to more buffers than most kernels have.
; kernel k
; pointer 0 i32 0
; pointer 1 i32 1
; pointer 2 i32 2
; pointer 3 i32 3
; pointer 4 i32 4
; pointer 5 i32 5
; pointer 6 i32 6
; pointer 7 i32 7
; pointer 8 i32 8
; pointer 9 i32 9
; pointer 10 i32 10
; pointer 11 i32 11
; pointer 12 i32 12
; pointer 13 i32 13
; pointer 14 i32 14
; pointer 15 i32 15
; pointer 16 i32 16
; pointer 17 i32 17
; result 15 i32 16
; result 16 i32 17

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %p0, i32 addrspace(1)* %p1, i32 addrspace(1)* %p2, i32 addrspace(1)* %p3, i32 addrspace(1)* %p4, i32 addrspace(1)* %p5, i32 addrspace(1)* %p6, i32 addrspace(1)* %p7, i32 addrspace(1)* %p8, i32 addrspace(1)* %p9, i32 addrspace(1)* %p10, i32 addrspace(1)* %p11, i32 addrspace(1)* %p12, i32 addrspace(1)* %p13, i32 addrspace(1)* %p14, i32 addrspace(1)* %p15, i32 addrspace(1)* %p16, i32 addrspace(1)* %p17) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %g0 = addrspacecast i32 addrspace(1)* %p0 to i32 addrspace(4)*
  %v0 = load i32, i32 addrspace(4)* %g0
  %w0 = add i32 %v0, 1
  store i32 %w0, i32 addrspace(4)* %g0
  %g1 = addrspacecast i32 addrspace(1)* %p1 to i32 addrspace(4)*
  %v1 = load i32, i32 addrspace(4)* %g1
  %w1 = add i32 %v1, 1
  store i32 %w1, i32 addrspace(4)* %g1
  %g2 = addrspacecast i32 addrspace(1)* %p2 to i32 addrspace(4)*
  %v2 = load i32, i32 addrspace(4)* %g2
  %w2 = add i32 %v2, 1
  store i32 %w2, i32 addrspace(4)* %g2
  %g3 = addrspacecast i32 addrspace(1)* %p3 to i32 addrspace(4)*
  %v3 = load i32, i32 addrspace(4)* %g3
  %w3 = add i32 %v3, 1
  store i32 %w3, i32 addrspace(4)* %g3
  %g4 = addrspacecast i32 addrspace(1)* %p4 to i32 addrspace(4)*
  %v4 = load i32, i32 addrspace(4)* %g4
  %w4 = add i32 %v4, 1
  store i32 %w4, i32 addrspace(4)* %g4
  %g5 = addrspacecast i32 addrspace(1)* %p5 to i32 addrspace(4)*
  %v5 = load i32, i32 addrspace(4)* %g5
  %w5 = add i32 %v5, 1
  store i32 %w5, i32 addrspace(4)* %g5
  %g6 = addrspacecast i32 addrspace(1)* %p6 to i32 addrspace(4)*
  %v6 = load i32, i32 addrspace(4)* %g6
  %w6 = add i32 %v6, 1
  store i32 %w6, i32 addrspace(4)* %g6
  %g7 = addrspacecast i32 addrspace(1)* %p7 to i32 addrspace(4)*
  %v7 = load i32, i32 addrspace(4)* %g7
  %w7 = add i32 %v7, 1
  store i32 %w7, i32 addrspace(4)* %g7
  %g8 = addrspacecast i32 addrspace(1)* %p8 to i32 addrspace(4)*
  %v8 = load i32, i32 addrspace(4)* %g8
  %w8 = add i32 %v8, 1
  store i32 %w8, i32 addrspace(4)* %g8
  %g9 = addrspacecast i32 addrspace(1)* %p9 to i32 addrspace(4)*
  %v9 = load i32, i32 addrspace(4)* %g9
  %w9 = add i32 %v9, 1
  store i32 %w9, i32 addrspace(4)* %g9
  %g10 = addrspacecast i32 addrspace(1)* %p10 to i32 addrspace(4)*
  %v10 = load i32, i32 addrspace(4)* %g10
  %w10 = add i32 %v10, 1
  store i32 %w10, i32 addrspace(4)* %g10
  %g11 = addrspacecast i32 addrspace(1)* %p11 to i32 addrspace(4)*
  %v11 = load i32, i32 addrspace(4)* %g11
  %w11 = add i32 %v11, 1
  store i32 %w11, i32 addrspace(4)* %g11
  %g12 = addrspacecast i32 addrspace(1)* %p12 to i32 addrspace(4)*
  %v12 = load i32, i32 addrspace(4)* %g12
  %w12 = add i32 %v12, 1
  store i32 %w12, i32 addrspace(4)* %g12
  %g13 = addrspacecast i32 addrspace(1)* %p13 to i32 addrspace(4)*
  %v13 = load i32, i32 addrspace(4)* %g13
  %w13 = add i32 %v13, 1
  store i32 %w13, i32 addrspace(4)* %g13
  %g14 = addrspacecast i32 addrspace(1)* %p14 to i32 addrspace(4)*
  %v14 = load i32, i32 addrspace(4)* %g14
  %w14 = add i32 %v14, 1
  store i32 %w14, i32 addrspace(4)* %g14
  %g15 = addrspacecast i32 addrspace(1)* %p15 to i32 addrspace(4)*
  %v15 = load i32, i32 addrspace(4)* %g15
  %w15 = add i32 %v15, 1
  store i32 %w15, i32 addrspace(4)* %g15
  %g16 = addrspacecast i32 addrspace(1)* %p16 to i32 addrspace(4)*
  %v16 = load i32, i32 addrspace(4)* %g16
  %w16 = add i32 %v16, 1
  store i32 %w16, i32 addrspace(4)* %g16
  %g17 = addrspacecast i32 addrspace(1)* %p17 to i32 addrspace(4)*
  %v17 = load i32, i32 addrspace(4)* %g17
  %w17 = add i32 %v17, 1
  store i32 %w17, i32 addrspace(4)* %g17
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
