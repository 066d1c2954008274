//===- NotBuilt.cpp - Operations that front ends call already ----------------===//
//
// Each of them ends the compile and says its name. It goes from here when it is built.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

Operand *CodeGenHelper::generateMatrixTimesScalar(Operand *A, Operand *B) {
  llvm_unreachable("CodeGenHelper::generateMatrixTimesScalar isn't built yet");
}
Operand *CodeGenHelper::generateMatrixTimesMatrix(Operand *A, Operand *B) {
  llvm_unreachable("CodeGenHelper::generateMatrixTimesMatrix isn't built yet");
}
Operand *CodeGenHelper::generateMatrixCompMult(Operand *A, Operand *B) {
  llvm_unreachable("CodeGenHelper::generateMatrixCompMult isn't built yet");
}
Operand *CodeGenHelper::generateOuterProduct(Operand *A, Operand *B) {
  llvm_unreachable("CodeGenHelper::generateOuterProduct isn't built yet");
}
Operand *CodeGenHelper::generateTranspose(Operand *Matrix) {
  llvm_unreachable("CodeGenHelper::generateTranspose isn't built yet");
}
Operand *CodeGenHelper::generateDeterminant(Operand *Matrix) {
  llvm_unreachable("CodeGenHelper::generateDeterminant isn't built yet");
}
Operand *CodeGenHelper::generateInverse2x2(Operand *Matrix) {
  llvm_unreachable("CodeGenHelper::generateInverse2x2 isn't built yet");
}
Operand *CodeGenHelper::generateInverse3x3(Operand *Matrix) {
  llvm_unreachable("CodeGenHelper::generateInverse3x3 isn't built yet");
}
Operand *CodeGenHelper::generateInverse4x4(Operand *Matrix) {
  llvm_unreachable("CodeGenHelper::generateInverse4x4 isn't built yet");
}
Operand *CodeGenHelper::generatePack(Operand *Vector, unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generatePack isn't built yet");
}
Operand *CodeGenHelper::generateUnpack(Operand *Scalar, unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generateUnpack isn't built yet");
}
Operand *CodeGenHelper::generatePow(Operand *X, Operand *Y) {
  llvm_unreachable("CodeGenHelper::generatePow isn't built yet");
}
Operand *CodeGenHelper::generateExp(Operand *O) {
  llvm_unreachable("CodeGenHelper::generateExp isn't built yet");
}
Operand *CodeGenHelper::generateLog(Operand *O) {
  llvm_unreachable("CodeGenHelper::generateLog isn't built yet");
}
Operand *CodeGenHelper::generateRadiansDegrees(Operand *O, unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generateRadiansDegrees isn't built yet");
}
Operand *CodeGenHelper::generateFloatMod(Operand *X, Operand *Y, bool Truncate) {
  llvm_unreachable("CodeGenHelper::generateFloatMod isn't built yet");
}
Operand *CodeGenHelper::generateAsinAcos(Operand *O, unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generateAsinAcos isn't built yet");
}
Operand *CodeGenHelper::generateAsinAcosByAtan(Operand *O, unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generateAsinAcosByAtan isn't built yet");
}
Operand *CodeGenHelper::generateAtan(Operand *Y, Operand *X) {
  llvm_unreachable("CodeGenHelper::generateAtan isn't built yet");
}
Operand *CodeGenHelper::generateTan(Operand *O) {
  llvm_unreachable("CodeGenHelper::generateTan isn't built yet");
}
Operand *CodeGenHelper::generateHyperbolic(Operand *O, unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generateHyperbolic isn't built yet");
}
Operand *CodeGenHelper::generateInverseHyperbolic(Operand *O, unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generateInverseHyperbolic isn't built yet");
}
Operand *CodeGenHelper::generateQuantizeToF16(Operand *O) {
  llvm_unreachable("CodeGenHelper::generateQuantizeToF16 isn't built yet");
}
Operand *CodeGenHelper::generateFrexp(Operand *X, Operand *Exponent, uint32_t StructTypeId) {
  llvm_unreachable("CodeGenHelper::generateFrexp isn't built yet");
}
Operand *CodeGenHelper::generateLdexp(Operand *X, Operand *Exponent) {
  llvm_unreachable("CodeGenHelper::generateLdexp isn't built yet");
}
Operand *CodeGenHelper::generateModf(Operand *X, Operand *Whole, uint32_t StructTypeId) {
  llvm_unreachable("CodeGenHelper::generateModf isn't built yet");
}
Operand *CodeGenHelper::generateCross(Operand *X, Operand *Y) {
  llvm_unreachable("CodeGenHelper::generateCross isn't built yet");
}
Operand *CodeGenHelper::generateGeometricFunction(Operand *X, Operand *Y, unsigned Operator,
                                                  bool Reciprocal) {
  llvm_unreachable("CodeGenHelper::generateGeometricFunction isn't built yet");
}
Operand *CodeGenHelper::generateMix(Operand *X, Operand *Y, Operand *Weight, unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generateMix isn't built yet");
}
Operand *CodeGenHelper::generateStep(Operand *Edge, Operand *X) {
  llvm_unreachable("CodeGenHelper::generateStep isn't built yet");
}
Operand *CodeGenHelper::generateSmoothstep(Operand *Edge0, Operand *Edge1, Operand *X) {
  llvm_unreachable("CodeGenHelper::generateSmoothstep isn't built yet");
}
Operand *CodeGenHelper::generateFaceForward(Operand *N, Operand *I, Operand *Nref) {
  llvm_unreachable("CodeGenHelper::generateFaceForward isn't built yet");
}
Operand *CodeGenHelper::generateReflect(Operand *I, Operand *N, Operand *Dot) {
  llvm_unreachable("CodeGenHelper::generateReflect isn't built yet");
}
Operand *CodeGenHelper::generateRefract(Operand *I, Operand *N, Operand *Eta) {
  llvm_unreachable("CodeGenHelper::generateRefract isn't built yet");
}
Operand *CodeGenHelper::generateIntDotProductMad(Operand *A, Operand *B, Operand *Accumulator,
                                                 bool Saturate, bool IsSigned, int Width) {
  llvm_unreachable("CodeGenHelper::generateIntDotProductMad isn't built yet");
}
Operand *CodeGenHelper::generateIntDotProduct(Operand *A, Operand *B, Operand *Accumulator,
                                              bool Packed, bool Saturate, int Width) {
  llvm_unreachable("CodeGenHelper::generateIntDotProduct isn't built yet");
}
Operand *CodeGenHelper::generateBitfieldExtract(Operand *V, Operand *Offset, Operand *Bits,
                                                bool IsUnsigned) {
  llvm_unreachable("CodeGenHelper::generateBitfieldExtract isn't built yet");
}
Operand *CodeGenHelper::generateBitfieldInsert(Operand *Base, Operand *Insert, Operand *Offset,
                                               Operand *Bits) {
  llvm_unreachable("CodeGenHelper::generateBitfieldInsert isn't built yet");
}
Operand *CodeGenHelper::generateBitfieldReverse(Operand *O, bool Result32Bit) {
  llvm_unreachable("CodeGenHelper::generateBitfieldReverse isn't built yet");
}
Operand *CodeGenHelper::generateBitCount(Operand *O) {
  llvm_unreachable("CodeGenHelper::generateBitCount isn't built yet");
}
Operand *CodeGenHelper::generateFindLsbMsb(Operand *O, unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generateFindLsbMsb isn't built yet");
}
Operand *CodeGenHelper::generateAddCarrySubBorrow(Operand *X, Operand *Y, Operand *CarryOut,
                                                  unsigned Operator, uint32_t StructTypeId,
                                                  uint32_t Widen) {
  llvm_unreachable("CodeGenHelper::generateAddCarrySubBorrow isn't built yet");
}
Operand *CodeGenHelper::generateMulExtended(Operand *X, Operand *Y, Operand *MsbOut,
                                            Operand *LsbOut, unsigned Operator,
                                            uint32_t StructTypeId) {
  llvm_unreachable("CodeGenHelper::generateMulExtended isn't built yet");
}
Operand *CodeGenHelper::generateDerivative(Operand *O, Operand *YFactor, unsigned Operator,
                                           unsigned Fine) {
  llvm_unreachable("CodeGenHelper::generateDerivative isn't built yet");
}
Operand *CodeGenHelper::generateFwidth(Operand *O, Operand *YFactor, unsigned Fine) {
  llvm_unreachable("CodeGenHelper::generateFwidth isn't built yet");
}
Operand *CodeGenHelper::generateInterpolateAtCentroid(Operand *Interpolant) {
  llvm_unreachable("CodeGenHelper::generateInterpolateAtCentroid isn't built yet");
}
Operand *CodeGenHelper::generateInterpolateAtSampleOffset(Operand *Interpolant,
                                                          Operand *SampleOrOffset,
                                                          unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generateInterpolateAtSampleOffset isn't built yet");
}
Operand *CodeGenHelper::generateTextureGather(Operand *Sampler, Operand *Coordinate,
                                              Operand *ComponentOrReference, Operand *Offset,
                                              uint32_t Flags, bool KeepLayer) {
  llvm_unreachable("CodeGenHelper::generateTextureGather isn't built yet");
}
Operand *CodeGenHelper::generateTextureSizeQuery(Operand *Sampler, Operand *Lod, uint32_t Flags) {
  llvm_unreachable("CodeGenHelper::generateTextureSizeQuery isn't built yet");
}
Operand *CodeGenHelper::generateTextureQueryLevelsOrSamples(Operand *Sampler, uint32_t Flags) {
  llvm_unreachable("CodeGenHelper::generateTextureQueryLevelsOrSamples isn't built yet");
}
Operand *CodeGenHelper::generateTextureQueryLod(Operand *Sampler, Operand *Coordinate,
                                                uint32_t Flags) {
  llvm_unreachable("CodeGenHelper::generateTextureQueryLod isn't built yet");
}
Operand *CodeGenHelper::convertYUVSample(Operand *Sampler, Operand *Sample, uint32_t Flags) {
  llvm_unreachable("CodeGenHelper::convertYUVSample isn't built yet");
}
void CodeGenHelper::setYuvConversionStandard(uint32_t Slot) {
  llvm_unreachable("CodeGenHelper::setYuvConversionStandard isn't built yet");
}
Operand *CodeGenHelper::generateImageLoadStore(Operand *Image, Operand *Coordinate, Operand *Sample,
                                               Operand *Data, unsigned Operator, bool IsLoad,
                                               bool Is16Bit, bool Is64Bit, bool UnsignedAsSigned) {
  llvm_unreachable("CodeGenHelper::generateImageLoadStore isn't built yet");
}
Operand *CodeGenHelper::generateImageSizeQuery(Operand *Image, bool LevelsOrSamples,
                                               uint32_t Flags) {
  llvm_unreachable("CodeGenHelper::generateImageSizeQuery isn't built yet");
}
Operand *CodeGenHelper::generateImageAtomic(Operand *Image, Operand *Coordinate, Operand *Sample,
                                            Operand *Data, Operand *Compare, unsigned Operator,
                                            bool ForceUint, bool ForceInt, uint32_t Semantics,
                                            bool Force64Bit) {
  llvm_unreachable("CodeGenHelper::generateImageAtomic isn't built yet");
}
Operand *CodeGenHelper::generateBufferAtomic(Operand *Address, Operand *Data, Operand *Compare,
                                             unsigned Operator, bool ForceInt, bool ForceUint,
                                             uint32_t Semantics) {
  llvm_unreachable("CodeGenHelper::generateBufferAtomic isn't built yet");
}
Operand *CodeGenHelper::generateAtomicRMW(Operand *Address, Operand *Data, Operand *Compare,
                                          unsigned Operator, bool ForceInt, bool ForceUint,
                                          uint32_t Semantics) {
  llvm_unreachable("CodeGenHelper::generateAtomicRMW isn't built yet");
}
Operand *CodeGenHelper::generateRuntimeArrayLength(Operand *Buffer, uint32_t Stride,
                                                   uint32_t ArrayOffset) {
  llvm_unreachable("CodeGenHelper::generateRuntimeArrayLength isn't built yet");
}
void CodeGenHelper::computeAtomicCounterAddress(LLVMOperand &Counter, Symbol *Sym) {
  llvm_unreachable("CodeGenHelper::computeAtomicCounterAddress isn't built yet");
}
Operand *CodeGenHelper::computeAtomicCounterElementAddress(Operand *Counter, llvm::Value *Index) {
  llvm_unreachable("CodeGenHelper::computeAtomicCounterElementAddress isn't built yet");
}
Operand *CodeGenHelper::generateAtomicCounterOp(Operand *Counter, unsigned Operator) {
  llvm_unreachable("CodeGenHelper::generateAtomicCounterOp isn't built yet");
}
void CodeGenHelper::generateEmitVertex(unsigned Stream) {
  llvm_unreachable("CodeGenHelper::generateEmitVertex isn't built yet");
}
void CodeGenHelper::generateEndPrimitive(unsigned Stream) {
  llvm_unreachable("CodeGenHelper::generateEndPrimitive isn't built yet");
}
bool CodeGenHelper::beginBoundedEmit(llvm::BasicBlock *&EmitBlock, llvm::BasicBlock *&JoinBlock) {
  llvm_unreachable("CodeGenHelper::beginBoundedEmit isn't built yet");
}
Operand *CodeGenHelper::readShaderClock(llvm::Type *ResultTy, unsigned Scope) {
  llvm_unreachable("CodeGenHelper::readShaderClock isn't built yet");
}
llvm::Value *CodeGenHelper::createPointerOffset(llvm::Value *Pointer, llvm::Value *Offset,
                                                llvm::Type *IntTy, uint32_t ResultTypeId) {
  llvm_unreachable("CodeGenHelper::createPointerOffset isn't built yet");
}
llvm::Constant *CodeGenHelper::getScalarConstant(bool IsInteger, uint32_t V,
                                                 unsigned Precision) const {
  llvm_unreachable("CodeGenHelper::getScalarConstant isn't built yet");
}
bool CodeGenHelper::isFormatSupported(unsigned Format) const {
  llvm_unreachable("CodeGenHelper::isFormatSupported isn't built yet");
}
Symbol *CodeGenHelper::getFragCoordSymbol() {
  llvm_unreachable("CodeGenHelper::getFragCoordSymbol isn't built yet");
}
Symbol *CodeGenHelper::getPackedFragCoordSymbol(SymbolManager &Symbols) {
  llvm_unreachable("CodeGenHelper::getPackedFragCoordSymbol isn't built yet");
}
Operand *CodeGenHelper::declareFragCoordUnpatched() {
  llvm_unreachable("CodeGenHelper::declareFragCoordUnpatched isn't built yet");
}
Symbol *CodeGenHelper::declareSubgroupMask(SymbolManager &Symbols, unsigned Qualifier) {
  llvm_unreachable("CodeGenHelper::declareSubgroupMask isn't built yet");
}
Symbol *CodeGenHelper::declareSubgroupLocalInvocationId(SymbolManager &Symbols) {
  llvm_unreachable("CodeGenHelper::declareSubgroupLocalInvocationId isn't built yet");
}
Symbol *CodeGenHelper::declareViewIdOVR(SymbolManager &Symbols) {
  llvm_unreachable("CodeGenHelper::declareViewIdOVR isn't built yet");
}
void CodeGenHelper::patchFragCoord(Operand *FragCoord, bool Rotate, bool Foveate) {
  llvm_unreachable("CodeGenHelper::patchFragCoord isn't built yet");
}
void CodeGenHelper::patchPointCoord(Operand *PointCoord) {
  llvm_unreachable("CodeGenHelper::patchPointCoord isn't built yet");
}
Operand *CodeGenHelper::storeFrontFacing(Operand *FrontFacing) {
  llvm_unreachable("CodeGenHelper::storeFrontFacing isn't built yet");
}
Operand *CodeGenHelper::createVkPointerVariable() {
  llvm_unreachable("CodeGenHelper::createVkPointerVariable isn't built yet");
}
llvm::Value *CodeGenHelper::storeAsVkPointer(Operand *Source, llvm::Value *Destination) {
  llvm_unreachable("CodeGenHelper::storeAsVkPointer isn't built yet");
}
llvm::Value *CodeGenHelper::loadThroughVkPointer(llvm::Value *VkPointer, llvm::Type *ResultTy) {
  llvm_unreachable("CodeGenHelper::loadThroughVkPointer isn't built yet");
}
llvm::Value *CodeGenHelper::storeValueThroughVkPointer(llvm::Value *V, llvm::Value *VkPointer) {
  llvm_unreachable("CodeGenHelper::storeValueThroughVkPointer isn't built yet");
}
Operand *CodeGenHelper::generateVkPointerAtomic(Operand *Address, Operand *Data, Operand *Compare,
                                                unsigned Operator, llvm::Type *ElementTy,
                                                uint32_t Semantics) {
  llvm_unreachable("CodeGenHelper::generateVkPointerAtomic isn't built yet");
}
llvm::Value *CodeGenHelper::offsetVkPointer(llvm::Value *VkPointer, llvm::Value *ByteOffset) {
  llvm_unreachable("CodeGenHelper::offsetVkPointer isn't built yet");
}
llvm::Value *CodeGenHelper::indexVkPointerArray(llvm::Value *VkPointer, llvm::Value *Index) {
  llvm_unreachable("CodeGenHelper::indexVkPointerArray isn't built yet");
}
llvm::Value *CodeGenHelper::selectVkPointer(llvm::Value *Condition, Operand *A, Operand *B) {
  llvm_unreachable("CodeGenHelper::selectVkPointer isn't built yet");
}
llvm::Value *CodeGenHelper::castPointerToWorkgroup(llvm::Value *Pointer) {
  llvm_unreachable("CodeGenHelper::castPointerToWorkgroup isn't built yet");
}
LLVMOperand CodeGenHelper::getBaryCoordinate(unsigned Mode, llvm::Instruction *Before) {
  llvm_unreachable("CodeGenHelper::getBaryCoordinate isn't built yet");
}
llvm::Value *CodeGenHelper::getSemanticValue(uint32_t Semantic) {
  llvm_unreachable("CodeGenHelper::getSemanticValue isn't built yet");
}
void CodeGenHelper::storeNumWorkGroupsFromSemantics(llvm::Value *Destination, bool IsTask) {
  llvm_unreachable("CodeGenHelper::storeNumWorkGroupsFromSemantics isn't built yet");
}

} // namespace zcc
