; A ray pipeline in one shader: the ray and its hit are variables of `main`. Hit and miss shaders that have moved in ask
; for them by the same functions as everywhere. `TraceRayImpl` is in the library of ray functions.

%RayDesc = type { <4 x float>, <4 x float> }
; Numbers of the hit: primitive, custom index, instance, geometry, flags, kind, record, unused; t; attributes; payload;
; node; state.
%Hit = type { i32, i32, i32, i32, i32, i32, i32, i32, float, <2 x float>, <2 x float>, i8*, <2 x i32>, i32 }

@zgpu.rt.structure = internal global <2 x i32> zeroinitializer, align 8
@zgpu.rt.flags = internal global i32 0, align 4
@zgpu.rt.mask = internal global i32 0, align 4
@zgpu.rt.records = internal global <4 x i32> zeroinitializer, align 16 ; offset, stride, miss index
@zgpu.rt.ray = internal global %RayDesc zeroinitializer, align 16
@zgpu.rt.hit = internal global %Hit zeroinitializer, align 16

define void @StoreRayInfo(<2 x i32> %structure, i32 %flags, i32 %mask, i32 %offset, i32 %stride, i32 %miss, <3 x float> %origin, float %tMin, <3 x float> %direction, float %tMax) {
  store <2 x i32> %structure, <2 x i32>* @zgpu.rt.structure, align 8
  %flags12 = and i32 %flags, 4095
  store i32 %flags12, i32* @zgpu.rt.flags, align 4
  %mask8 = and i32 %mask, 255
  store i32 %mask8, i32* @zgpu.rt.mask, align 4
  %offset4 = and i32 %offset, 15
  %stride4 = and i32 %stride, 15
  %miss16 = and i32 %miss, 65535
  %r0 = insertelement <4 x i32> zeroinitializer, i32 %offset4, i32 0
  %r1 = insertelement <4 x i32> %r0, i32 %stride4, i32 1
  %r2 = insertelement <4 x i32> %r1, i32 %miss16, i32 2
  store <4 x i32> %r2, <4 x i32>* @zgpu.rt.records, align 16
  %o = shufflevector <3 x float> %origin, <3 x float> undef, <4 x i32> <i32 0, i32 1, i32 2, i32 undef>
  %o4 = insertelement <4 x float> %o, float %tMin, i32 3
  store <4 x float> %o4, <4 x float>* getelementptr (%RayDesc, %RayDesc* @zgpu.rt.ray, i32 0, i32 0), align 16
  %d = shufflevector <3 x float> %direction, <3 x float> undef, <4 x i32> <i32 0, i32 1, i32 2, i32 undef>
  %d4 = insertelement <4 x float> %d, float %tMax, i32 3
  store <4 x float> %d4, <4 x float>* getelementptr (%RayDesc, %RayDesc* @zgpu.rt.ray, i32 0, i32 1), align 16
  ret void
}

define void @SetupTraversal(float %tMax) {
  ret void
}

define void @StorePLCDPointer(i8* %payload) {
  store i8* %payload, i8** getelementptr (%Hit, %Hit* @zgpu.rt.hit, i32 0, i32 11), align 4
  ret void
}

define void @TraceRay() {
  %pair = load <2 x i32>, <2 x i32>* @zgpu.rt.structure, align 8
  %structure = bitcast <2 x i32> %pair to i64
  %flags = load i32, i32* @zgpu.rt.flags, align 4
  %mask = load i32, i32* @zgpu.rt.mask, align 4
  %records = load <4 x i32>, <4 x i32>* @zgpu.rt.records, align 16
  %offset = extractelement <4 x i32> %records, i32 0
  %stride = extractelement <4 x i32> %records, i32 1
  %miss = extractelement <4 x i32> %records, i32 2
  ; A hit shader that isn't run leaves t where a miss shader looks for it.
  %direction = load <4 x float>, <4 x float>* getelementptr (%RayDesc, %RayDesc* @zgpu.rt.ray, i32 0, i32 1), align 16
  %tMax = extractelement <4 x float> %direction, i32 3
  store float %tMax, float* getelementptr (%Hit, %Hit* @zgpu.rt.hit, i32 0, i32 8), align 4
  %specialization = call i32 @getSpecializationIndex()
  %hitTable = call i64 @llvm.zgpu.get.rt.stbl.baseaddr.hit()
  %hitStride = call i32 @llvm.zgpu.get.rt.hit.stbl.stride()
  %missTable = call i64 @llvm.zgpu.get.rt.stbl.baseaddr.miss()
  %missStride = call i32 @llvm.zgpu.get.rt.miss.stbl.stride()
  %next = call i32 @TraceRayImpl(i32 %specialization, i32 0, i64 %structure, i32 %flags, i32 %mask, %RayDesc* @zgpu.rt.ray, i32 %offset, i32 %stride, i64 %hitTable, i32 %hitStride, i32 %miss, i64 %missTable, i32 %missStride, i64 0, i64 0, i64 0, i64 0, i64 0, i64 0, i64 0, i1 true, %Hit* @zgpu.rt.hit)
  ret void
}

declare i32 @getSpecializationIndex()
declare i32 @TraceRayImpl(i32, i32, i64, i32, i32, %RayDesc*, i32, i32, i64, i32, i32, i64, i32, i64, i64, i64, i64, i64, i64, i64, i1, %Hit*)
declare i64 @llvm.zgpu.get.rt.stbl.baseaddr.hit()
declare i32 @llvm.zgpu.get.rt.hit.stbl.stride()
declare i64 @llvm.zgpu.get.rt.stbl.baseaddr.miss()
declare i32 @llvm.zgpu.get.rt.miss.stbl.stride()

; What hit and miss shaders ask.

define i64 @loadAccelStructPtr() {
  %pair = load <2 x i32>, <2 x i32>* @zgpu.rt.structure, align 8
  %v = bitcast <2 x i32> %pair to i64
  ret i64 %v
}
define i32 @getInRayFlags() {
  %v = load i32, i32* @zgpu.rt.flags, align 4
  ret i32 %v
}
define i32 @getCullMask() {
  %v = load i32, i32* @zgpu.rt.mask, align 4
  ret i32 %v
}
define <3 x float> @getWorldRayOri() {
  %r = load <4 x float>, <4 x float>* getelementptr (%RayDesc, %RayDesc* @zgpu.rt.ray, i32 0, i32 0), align 16
  %v = shufflevector <4 x float> %r, <4 x float> undef, <3 x i32> <i32 0, i32 1, i32 2>
  ret <3 x float> %v
}
define <3 x float> @getWorldRayDir() {
  %r = load <4 x float>, <4 x float>* getelementptr (%RayDesc, %RayDesc* @zgpu.rt.ray, i32 0, i32 1), align 16
  %v = shufflevector <4 x float> %r, <4 x float> undef, <3 x i32> <i32 0, i32 1, i32 2>
  ret <3 x float> %v
}
define float @getRayTMin() {
  %r = load <4 x float>, <4 x float>* getelementptr (%RayDesc, %RayDesc* @zgpu.rt.ray, i32 0, i32 0), align 16
  %v = extractelement <4 x float> %r, i32 3
  ret float %v
}
define float @getRayTMax(i32 %stage) {
  %v = load float, float* getelementptr (%Hit, %Hit* @zgpu.rt.hit, i32 0, i32 8), align 4
  ret float %v
}
define i32 @getPrimID() {
  %v = load i32, i32* getelementptr (%Hit, %Hit* @zgpu.rt.hit, i32 0, i32 0), align 4
  ret i32 %v
}
define i32 @getInstCustomIdx() {
  %v = load i32, i32* getelementptr (%Hit, %Hit* @zgpu.rt.hit, i32 0, i32 1), align 4
  ret i32 %v
}
define i32 @getInstID(i32 %stage) {
  %v = load i32, i32* getelementptr (%Hit, %Hit* @zgpu.rt.hit, i32 0, i32 2), align 4
  ret i32 %v
}
define i32 @getGeomIdx() {
  %v = load i32, i32* getelementptr (%Hit, %Hit* @zgpu.rt.hit, i32 0, i32 3), align 4
  ret i32 %v
}
define i32 @getHitKind() {
  %v = load i32, i32* getelementptr (%Hit, %Hit* @zgpu.rt.hit, i32 0, i32 5), align 4
  ret i32 %v
}
