; Four bytes that fill a word are stored at once. A single one is put into it by atomics.
; RUN: zcc --option EnableNative8bSSBO=1 %S/../../execution/programs/byte-colours.comp.spv | FileCheck %s
; RUN: zcc --option EnableNative8bSSBO=1 %S/../../execution/programs/bytes.comp.spv | FileCheck %s --check-prefix=SINGLE

; CHECK-NOT: atomic
; CHECK: stib.untyped.u32.1d.1
; CHECK-NOT: atomic
; SINGLE: atomic.b.and
; SINGLE: atomic.b.or
