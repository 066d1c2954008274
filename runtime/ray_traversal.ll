; The search for hits as a shader of its own. `traverse` is in the library of ray functions.

@__tessaly_gShaderLang = constant <4 x i32> <i32 12, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] zeroinitializer, align 16

declare void @traverse()
define void @main() {
  call void @traverse()
  ret void
}

!llvm.module.flags = !{!0}
!0 = !{i32 1, !"zgpu.trace.ray.shader", i32 1}
!zgpu.force.ray.tracing = !{}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.bindless.cb = !{}
!zgpu.bindless.uav = !{}
!zgpu.subgroupsize.is.compilerchoice = !{}
!zgpu.subgroupsize = !{!1}
!zgpu.subgroupsize_log2 = !{!2}
!1 = !{i32 64}
!2 = !{i32 6}
