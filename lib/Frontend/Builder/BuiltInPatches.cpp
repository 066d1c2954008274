//===- BuiltInPatches.cpp - Built-in variables as languages define them -----===//
//
// The GPU delivers some inputs in a form of its own, and some values come from the
// driver. What start-up code has loaded is corrected here before the shader sees it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/InterfaceCopies.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Variables.h"
#include "Request/CompileData.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/Support/SaveAndRestore.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

// Turns what start-up code has loaded for a built-in input into the value that the languages
// define. patchBuiltinInput is the way in for inputs: it chooses by the symbol's qualifier and
// returns either the load itself or a new value computed before the entry insertion point. Outputs
// are corrected at the exit instead, by convertShadingRateOutput and rotatePosition. Driver values
// such as rotations, sizes and draw parameters come from named constants. The load of the sample
// id and the input with the foveation quality are made once and kept in the builder for all users.
SymbolType makeUniformType(unsigned Dimension, unsigned ArraySize = 0,
                           unsigned Basic = BasicType::Float) {
  SymbolType Ty(Dimension, EvpqHigh, ArraySize != 0, EvqUniform, ArraySize);
  Ty.basicType = Basic;
  return Ty;
}

} // namespace

/// The value of a named constant, from the start of its storage.
LoadInst *loadNamedConstant(CodeGenHelper &Builder, unsigned Number, Instruction *Before) {
  // The global is looked up for its type and address space only. The load goes through the null
  // pointer of that space, which is offset 0. The constant must have been declared before, as the
  // assertion demands.
  GlobalVariable *GV = Builder.getModule()->getGlobalVariable(getNamedConstantName(Number));
  assert(GV && "namedConstant doesn't exist");
  return Builder.createLoad(getNullPointerInAddressSpace(GV, GV->getAddressSpace()), "", Before);
}

/// V as an integer of Ty, before the insertion point of start-up code.
static Value *resizeAtEntry(CodeGenHelper &Builder, Value *V, Type *Ty, bool IsSigned) {
  // V must be a scalar integer, but Ty may be a vector, in which case its element type counts.
  // Equal widths add no instruction. The sign matters only for widening: 16 bits of 0xFFFF become
  // -1 or 65535.
  unsigned From = V->getType()->getIntegerBitWidth(), To = Ty->getScalarSizeInBits();
  if (From == To)
    return V;
  Instruction::CastOps Op = From > To  ? Instruction::Trunc
                            : IsSigned ? Instruction::SExt
                                       : Instruction::ZExt;
  return Builder.createCast(Op, V, Ty->getScalarType(), 0, "", Builder.mEntryInsertPoint);
}

//===----------------------------------------------------------------------===//
// Samples
//===----------------------------------------------------------------------===//

/// One load serves all that ask for the sample in start-up code.
static Value *loadSampleID(CodeGenHelper &Builder) {
  // The load goes before the entry insertion point, where its users are put afterwards, so it
  // precedes them all.
  if (!Builder.mSampleIDLoad) {
    // declareSampleID must have run before, since the variable is found by the name of its symbol.
    // Without a symbol there is nothing to load and the assertion fails.
    GlobalVariable *GV = Builder.mSampleIDSymbol
                             ? Builder.getModule()->getGlobalVariable(Builder.mSampleIDSymbol->name)
                             : nullptr;
    assert(GV && "Unable to find SampleID symbol for patching Sample Position");
    Builder.mSampleIDLoad =
        Builder.createLoad(getNullPointerInAddressSpace(GV, getNamedAddressSpace(Builder, GV)), "",
                           Builder.mEntryInsertPoint);
  }
  return Builder.mSampleIDLoad;
}

static Value *loadSampleCount(CodeGenHelper &Builder, Type *Ty) {
  // The count arrives as a 16-bit integer in front of the entry insertion point and is then
  // brought to the type that the input was loaded with.
  Operand *Count = createRGetInfoOperand(Builder, Builder.mEntryInsertPoint);
  return resizeAtEntry(Builder, Count->getLLVMOperand()->mValues[0], Ty, true);
}

static Value *loadInvocationCount(CodeGenHelper &Builder, Type *Ty) {
  // Under other values of GLAPIType the driver supplies the count in a named constant. Under 1 it
  // follows from the options: all samples with sample shading, otherwise a constant 1.
  if (Builder.getCompileData().GLAPIType != 1)
    return resizeAtEntry(Builder,
                         loadNamedConstant(Builder, NamedConstant::FragInvocationCountEXT,
                                           Builder.mEntryInsertPoint),
                         Ty, false);
  return Builder.getCompileData().EnableSampleShading ? loadSampleCount(Builder, Ty)
                                                      : ConstantInt::get(Ty, 1);
}

static Value *computeSamplePosition(CodeGenHelper &Builder, Type *Ty, const Symbol &Sym) {
  Instruction *Before = Builder.mEntryInsertPoint;
  // The position query is given a 32-bit number, while the variable of the sample id has 16 bits.
  Value *Id = resizeAtEntry(Builder, loadSampleID(Builder), Builder.mInt32Ty, true);
  Value *Place = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_rgetpos, {}, Id, Before);
  LLVMOperand Offset;
  // Half-precision components are extended, because the rotation and the shift by 0.5 below work
  // in 32 bits.
  for (unsigned I = 0; I < 2; ++I) {
    Value *V = Builder.createExtractElement(Place, I, Before);
    Offset.set(I,
               V->getType() == Builder.mFloat32Ty
                   ? V
                   : Builder.createCast(Instruction::FPExt, V, Builder.mFloat32Ty, 0, "", Before));
  }
  // The GPU counts from the middle of the pixel, on the screen as it is turned.
  Operand *Rotation = loadRotationMatrixConstant(
      Builder,
      getOrCreateNamedConstantSymbol(Builder, NamedConstant::FragCoordRot,
                                     makeUniformType(ST_MAT2)),
      true, Before);
  // The rotation has to come before the 0.5 is added, while the offset still counts from the
  // middle. With a quarter turn (x, y) -> (-y, x), the offset (0.125, -0.375) becomes (0.375,
  // 0.125) and then (0.875, 0.625). Added first, the result would be (-0.125, 0.625), outside the
  // pixel.
  LLVMOperand Position =
      *generateVectorTimesMatrix(Builder, Builder.createOperand(Offset, 0), Rotation, Before)
           ->getLLVMOperand();
  for (unsigned I = 0; I < 2; ++I)
    Position.mValues[I] =
        Builder.createBinaryOp(Instruction::FAdd, Position.mValues[I],
                               ConstantFP::get(Builder.mFloat32Ty, 0.5), "", Before);
  // Narrowing comes last, so that rotation and addition keep full precision.
  if (Ty->getScalarType() == Builder.mFloat16Ty)
    Position = castOperandComponents(Builder, Position, Builder.mFloat16Ty, Instruction::FPTrunc, 0,
                                     Before);
  Position.mMap = nullptr;
  return Builder.gatherVector(Position, 2, {}, Before);
}

//===----------------------------------------------------------------------===//
// Shading rates
//===----------------------------------------------------------------------===//

/// How finely the part of the picture is drawn, where that varies.
static GlobalVariable *getFovQualityInput(CodeGenHelper &Builder) {
  // Created at the first request only, so that the global and its symbol information are
  // registered once, although both the shading rate and the fragment size read it.
  if (!Builder.mFovQualityInput) {
    Builder.mFovQualityInput = getOrInsertSymbolGlobal(
        Builder, "vFovQualityRegId", true, Builder.mInt32Ty, LGT_BUILTIN_INPUT, nullptr, true);
    Builder.getModuleUpdater().addSymbolInfo(Builder.getModule(), Builder.mFovQualityInput, 0,
                                             makeIntegerIdWord(Semantic::FoveationQuality), 1,
                                             LGT_BUILTIN_INPUT);
  }
  return Builder.mFovQualityInput;
}

static bool convertsShadingRates(const CodeGenHelper &Builder) {
  // The chip and the stage's options must both agree. Input rate, output rate and fragment size
  // all ask here, which keeps their conversions in step.
  return getTargetFeatureFlag(ChipFlag::SupportVRS) &&
         Builder.getStageOptions().UseVRSFoveationQuality;
}

/// Between the codes of the API and those of the hardware.
static Value *generateShadingRate(CodeGenHelper &Builder, bool IsInput, Value *Rate,
                                  Instruction *Before) {
  // Some chips take the codes as they are. The value comes back with its own type then, while the
  // path through the tables gives 32 bits; callers have to handle both.
  if (getTargetFeatureFlag(ChipFlag::ZF_SHADING_RATE_AS_IS))
    return Rate;
  static constexpr uint32_t Input1[] = {0, 4, 8, 0, 1, 5, 9, 0, 2, 6, 10, 11, 11, 11, 11, 11,
                                        0, 1, 2, 0, 4, 5, 6, 0, 8, 9, 10, 11, 11, 11, 11, 11};
  static constexpr uint32_t Output1[] = {0, 4, 8, 11, 1, 5, 9, 11, 2, 6, 10, 11, 11, 11, 11, 11,
                                         0, 1, 2, 11, 4, 5, 6, 11, 8, 9, 10, 11, 11, 11, 11, 11};
  static constexpr uint32_t Input2[] = {0, 4, 5, 9, 0, 1, 5, 6};
  static constexpr uint32_t Output2[] = {0,  11, 11, 11, 1,  5,  11, 11, 11, 6, 11,
                                         11, 11, 11, 11, 11, 0,  11, 11, 11, 4, 5,
                                         11, 11, 11, 9,  11, 11, 11, 11, 11, 11};
  bool IsKind1 = getTargetFeatures().getValue(ChipValue::ZV_SHADING_RATE_KIND) == 1;
  // The mask further down needs sizes that are powers of two: Input2 has 8 entries, the others 32.
  // An index of 35 into 32 entries becomes 35 & 31 = 3.
  ArrayRef<uint32_t> Table = IsKind1 ? (IsInput ? makeArrayRef(Input1) : makeArrayRef(Output1))
                                     : (IsInput ? makeArrayRef(Input2) : makeArrayRef(Output2));

  auto Resize = [&](Value *V) -> Value * {
    return V->getType() == Builder.mInt32Ty
               ? V
               : Builder.createCast(Instruction::ZExt, V, Builder.mInt32Ty, 0, "", Before);
  };
  // The index has 32 bits, extended with zeros, so a code with its top bit set can't turn
  // negative.
  Value *Index = Resize(Rate);
  if (Builder.getCompileData().GLAPIType == 1 &&
      Builder.getCompileData().EnableVKPreRotationPatching) {
    // A turned screen exchanges width and height: the other half of the table.
    Symbol *Rotation =
        getOrCreateNamedConstantSymbol(Builder, NamedConstant::ShadingRateKHRRotation,
                                       makeUniformType(ST_SCALAR, 0, BasicType::UInt));
    declareNamedConstantVariable(Builder, Rotation, Builder.mConstI32Zero);
    Value *Turned = Builder.createLoad(Rotation->operand->getAddress(), "", Before);
    // Reinterprets the bits and doesn't convert a number, so the loaded type must have 32 bits as
    // well.
    if (Turned->getType() != Builder.mInt32Ty)
      Turned = Builder.createCast(Instruction::BitCast, Turned, Builder.mInt32Ty, 0, "", Before);
    // Moves the index by half a table: 1 << 2 = 4 for the 8 entries of Input2, 1 << 4 = 16 for the
    // tables with 32. In Input1, code 1 reads entry 1, which is 4; turned, it reads entry 17,
    // which is 1.
    Value *Half = Builder.createBinaryOp(
        Instruction::Shl, Turned, ConstantInt::get(Builder.mInt32Ty, IsInput && !IsKind1 ? 2 : 4),
        "", Before);
    Index = Builder.createBinaryOp(Instruction::Add, Index, Half, "", Before);
  }
  // What lies beyond the table would be undefined.
  Index = Builder.createBinaryOp(Instruction::And, Index,
                                 ConstantInt::get(Builder.mInt32Ty, Table.size() - 1), "", Before);
  return Builder.createExtractElementAt(ConstantDataVector::get(Builder.getContext(), Table), Index,
                                        Before);
}

static Value *convertShadingRateInput(CodeGenHelper &Builder, LoadInst *Loaded) {
  if (!convertsShadingRates(Builder))
    return Loaded;
  // The rate is read anew from the foveation quality. The loaded value serves only for its type,
  // to which the result is resized.
  Value *Rate = Builder.getModuleUpdater()
                    .createAddressOperand(getFovQualityInput(Builder), 1, Builder.mEntryInsertPoint)
                    .mValues[0];
  return resizeAtEntry(Builder, generateShadingRate(Builder, true, Rate, Builder.mEntryInsertPoint),
                       Loaded->getType(), false);
}

Value *convertShadingRateOutput(CodeGenHelper &Builder, Value *V) {
  // Outputs need one more ability of the chip than inputs do. Without it the shader's value goes
  // out unchanged.
  if (!convertsShadingRates(Builder) ||
      !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PRIMITIVE_SHADING_RATE))
    return V;
  Value *Rate = generateShadingRate(Builder, false, V, Builder.mExitInsertPoint);
  // Where the codes pass unchanged, the types agree and no cast is made. A result from the tables
  // has 32 bits and is cut back to the output's type; the entries go no higher than 11, so nothing
  // is lost in 8 or 16 bits.
  return Rate->getType() == V->getType()
             ? Rate
             : Builder.createCast(Instruction::Trunc, Rate, V->getType(), 0, "",
                                  Builder.mExitInsertPoint);
}

static Value *computeFragmentSize(CodeGenHelper &Builder, LoadInst *Loaded) {
  Instruction *Before = Builder.mEntryInsertPoint;
  Symbol *Sizes = findNamedConstantSymbol(Builder, NamedConstant::FragmentSize);
  // The array has one element for each view, and at least one, since NumViews may be 0.
  Operand *Array = declareNamedConstantArray(
      Builder, Sizes, 2, std::max(Builder.getCompileData().NumViews, 1u), false, true);
  // Element 0 is read, whatever the number of views.
  Value *Size =
      Builder.createLoad(Builder.extractElementAt(Array->getAddress(), 0, Before), "", Before);
  Value *Sides[2];
  for (unsigned I = 0; I < 2; ++I)
    Sides[I] = Builder.createExtractElement(Size, I, Before);

  Type *Ty = Loaded->getType()->getScalarType();
  if (convertsShadingRates(Builder)) {
    Value *Quality = resizeAtEntry(Builder,
                                   Builder.getModuleUpdater()
                                       .createAddressOperand(getFovQualityInput(Builder), 1, Before)
                                       .mValues[0],
                                   Builder.mInt16Ty, false);
    unsigned Width = getTargetFeatures().getValue(ChipValue::ZV_SHADING_RATE_WIDTH);
    // The quality holds two fields of Width bits, each the logarithm of a factor, with the first
    // side in the lower one. For Width 2 the mask is 3, and 0b0110 splits into 2 and 1, which are
    // factors of 4 and 2.
    Value *Mask = ConstantInt::get(Builder.mInt16Ty, (1u << Width) - 1);
    Value *Logs[2];
    Logs[0] = Builder.createBinaryOp(Instruction::And, Quality, Mask, "", Before);
    Logs[1] = Builder.createBinaryOp(
        Instruction::And,
        Builder.createBinaryOp(Instruction::LShr, Quality,
                               ConstantInt::get(Builder.mInt16Ty, Width), "", Before),
        Mask, "", Before);
    // With one bit for each field, the first side adds both. Code 1 gives logarithms (1, 0), a
    // factor of 2x1; code 2 gives (1, 1), 2x2; code 3 gives (2, 1), 4x2.
    if (Width == 1)
      Logs[0] = Builder.createBinaryOp(Instruction::Add, Logs[0], Logs[1], "", Before);
    for (unsigned I = 0; I < 2; ++I) {
      // 1 << log turns the field into the factor, which multiplies the size from the constant:
      // side 1 with logarithm 2 becomes 4.
      Value *Factor =
          Builder.createBinaryOp(Instruction::Shl, Builder.mConstI16One, Logs[I], "", Before);
      Sides[I] = Builder.createBinaryOp(
          Instruction::Mul, resizeAtEntry(Builder, Factor, Builder.mInt32Ty, false),
          resizeAtEntry(Builder, Sides[I], Builder.mInt32Ty, false), "", Before);
    }
    // Applies to sizes scaled by the foveation quality only. Those straight from the constant keep
    // their order.
    if (getTargetFeatureFlag(ChipFlag::ZF_FRAGMENT_SIZE_SWAPPED))
      std::swap(Sides[0], Sides[1]);
  }
  Value *Result = Loaded;
  // Both components of the loaded vector are replaced one after the other, each resized to the
  // vector's element type first.
  for (unsigned I = 0; I < 2; ++I)
    Result =
        Builder.insertElementAt(Result, resizeAtEntry(Builder, Sides[I], Ty, false), I, Before);
  return Result;
}

//===----------------------------------------------------------------------===//
// Draw parameters
//===----------------------------------------------------------------------===//

static Value *patchDrawParameter(CodeGenHelper &Builder, LoadInst *Loaded, unsigned Qualifier) {
  Instruction *Before = Builder.mEntryInsertPoint;
  // In task and mesh shaders an intrinsic supplies the number of the draw. It takes the variable
  // itself, so the loaded value isn't used, and the flags and constants below don't matter.
  if (Qualifier == EvqDrawID && (Builder.mShaderType == ZGLC_SHADERTYPE_Task ||
                                 Builder.mShaderType == ZGLC_SHADERTYPE_Mesh)) {
    GlobalVariable *GV = Builder.getModule()->getGlobalVariable("gl_DrawID");
    assert(GV && "the draw's number has a variable");
    return Builder.callIntrinsic(zgpu::Intrinsic::zgpu_get_mesh_draw_index, GV->getType(), GV,
                                 Before);
  }

  // The distance from EvqDrawID is the component in both vectors below and also the shift for the
  // flag. The three qualifiers, the flags from NeedsDrawId on and the components must therefore
  // keep the same order.
  unsigned Component = Qualifier - EvqDrawID;
  Builder.mSystemValueFlags |= zgpu::StageFlag::NeedsDrawId << Component;
  GlobalVariable *GV = Builder.getModule()->getGlobalVariable("$drawParameters");
  Value *V = Loaded;
  // Here the loaded value is already the right one. If there is no variable with the parameters,
  // it is returned at once, without a look at the preloaded ones.
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DRAW_PARAMETERS) &&
      Builder.getStageOptions().EnablePCUnrollsMultiDraw) {
    if (!GV)
      return V;
  } else {
    assert(GV && "drawParamGV != NULL");
    // All four components are fetched from the variable, of which the one that belongs to the
    // qualifier is kept.
    V = Builder.getModuleUpdater().createAddressOperand(GV, 4, Before).mValues[Component];
  }
  if (!Builder.getStageOptions().EnablePreloadDrawParam)
    return V;
  Value *Preloaded = loadNamedConstant(Builder, NamedConstant::DrawParameters, Before);
  // Component 3 of the constant tells whether the driver has filled in the others. The cut to one
  // bit looks at the lowest bit alone: 1 and 3 are valid, 0 and 2 are not.
  Value *IsValid =
      Builder.createCast(Instruction::Trunc, Builder.createExtractElement(Preloaded, 3, Before),
                         Builder.mInt1Ty, 0, "", Before);
  // The choice is made when the shader runs, so V must be computed in either case.
  return Builder.createSelect(IsValid, Builder.createExtractElement(Preloaded, Component, Before),
                              V, "", Before);
}

static Value *addBaseInstance(CodeGenHelper &Builder, LoadInst *Loaded, const Symbol &Sym) {
  // Nothing to add where the chip puts the offset into the number itself, or where a Vulkan shader
  // doesn't use the variable.
  if (getTargetFeatureFlag(ChipFlag::SupportOffsetInstanceIDInVFD) ||
      (Builder.isVulkanShader() && !Sym.has(SymbolFlag::isUsed)))
    return Loaded;
  GlobalVariable *GV =
      Builder.getModule()->getGlobalVariable(getNamedConstantName(NamedConstant::GLBaseInstance));
  // The constant may not exist yet when the shader never named it. It is declared here then, and
  // looked up again by the name of its symbol.
  if (!GV) {
    Symbol *First = getOrCreateNamedConstantSymbol(Builder, NamedConstant::GLBaseInstance,
                                                   makeUniformType(ST_SCALAR, 0, BasicType::UInt));
    declareScalarSymbol(Builder, 0, First, true, true);
    GV = Builder.getModule()->getGlobalVariable(First->name);
    assert(GV && "Can't find named constant global variable!");
  }
  Value *First = Builder.createLoad(getNullPointerInAddressSpace(GV, GV->getAddressSpace()), "",
                                    Builder.mEntryInsertPoint);
  // Instance 3 of a draw that starts at instance 100 gets 103. The first instance is brought to
  // the width of the loaded number before the addition.
  return Builder.createBinaryOp(Instruction::Add,
                                resizeAtEntry(Builder, First, Loaded->getType(), false), Loaded, "",
                                Builder.mEntryInsertPoint);
}

//===----------------------------------------------------------------------===//
// Positions and points
//===----------------------------------------------------------------------===//

Value *rotatePosition(CodeGenHelper &Builder, Value *Position) {
  auto *Ty = cast<FixedVectorType>(Position->getType());
  // Vectors with fewer than three components come back unchanged, as they can't be a full
  // position.
  if (Ty->getNumElements() < 3)
    return Position;
  BasicBlock *Current = Builder.getCurrentBlock();
  // The helpers called below insert at the builder's current block, so it is switched to the exit
  // block and set back before the return.
  Builder.setInsertBlock(Builder.mExitInsertPoint->getParent());
  LLVMOperand Plane;
  for (unsigned I = 0; I < 2; ++I)
    Plane.set(I, Builder.createExtractElement(Position, I));
  // mPositionRotation must have been set before. The matrix stands on the left here, while
  // computeSamplePosition has the vector on the left, which amounts to the transposed matrix.
  LLVMOperand Turned = *generateMatrixTimesVector(Builder, Builder.mPositionRotation,
                                                  Builder.createOperand(Plane, 0))
                            ->getLLVMOperand();
  // Only x and y are replaced; the other components pass through. The product may differ in
  // precision from the position, hence the cast to its element type.
  for (unsigned I = 0; I < 2; ++I)
    Position = Builder.insertElementAt(
        Position, Builder.createImplicitCast(Turned.mValues[I], Ty->getElementType(), true, true),
        I);
  Builder.setInsertBlock(Current);
  return Position;
}

Value *scalePointSizeForFoveation(CodeGenHelper &Builder, Value *V, Instruction *Before) {
  // NumViews may be 0, but the array needs at least one element. The factor is taken from element
  // 0.
  unsigned Views = std::max(Builder.getCompileData().NumViews, 1u);
  Symbol *Scale = getOrCreateNamedConstantSymbol(Builder, NamedConstant::PointSizeFovScaleFactor,
                                                 makeUniformType(ST_SCALAR, Views));
  Operand *Array = declareNamedConstantArray(Builder, Scale, 1, Views, false, false);
  Value *Factor =
      Builder.createLoad(Builder.extractElementAt(Array->getAddress(), 0, Before), "", Before);
  // The cast can only narrow: a 32-bit factor is cut to 16 bits for a point size in half
  // precision. V must not be wider than the factor.
  if (Factor->getType() != V->getType())
    Factor = Builder.createCast(Instruction::FPTrunc, Factor, V->getType(), 0, "", Before);
  return Builder.createBinaryOp(Instruction::FMul, V, Factor, "", Before);
}

//===----------------------------------------------------------------------===//
// Which variable needs what
//===----------------------------------------------------------------------===//

Value *patchBuiltinInput(CodeGenHelper &Builder, LoadInst *Loaded, const Symbol &Sym) {
  Type *Ty = Loaded->getType();
  Instruction *Before = Builder.mEntryInsertPoint;
  // Returning Loaded means that the value stays as it was. Qualifiers without a case, and the
  // point size without foveation, go on to the test for specialization constants below the switch.
  switch (Sym.type.qualifier) {
  case EvqDrawID:
  case EvqBaseVertex:
  case EvqBaseInstance:
    return patchDrawParameter(Builder, Loaded, Sym.type.qualifier);
  case EvqInstanceIndex:
    return addBaseInstance(Builder, Loaded, Sym);
  case EvqFace:
  case EvqFragCoord:
    // The value itself isn't changed. What counts is the preloading of the barycentrics, skipped
    // if mBaryPreloaded is set, and for the coordinate if the shader doesn't use it. The mode is
    // the 4-bit field of the location word.
    if ((Sym.type.qualifier == EvqFace || Builder.mFragCoordUsed) && !Builder.mBaryPreloaded &&
        !Builder.getCompileData().DisableDummyNonperspectiveIJPatching)
      preloadBarycentrics(Builder, Sym.locationWord >> zgpu::LocationField::Interpolation & 0xF,
                          Before);
    return Loaded;
  case EvqNumSamples:
    // Doesn't use the loaded value beyond its type: the count comes from the query.
    return loadSampleCount(Builder, Ty);
  case EvqSamplePosition:
    return computeSamplePosition(Builder, Ty, Sym);
  case EvqSampleMaskIn: {
    // Under per-sample shading an invocation covers its own sample only.
    if (!Builder.mSampleIdDeclared || Builder.mSampleIdFromMask)
      return Loaded;
    // With sample 2 the bit is 0b0100, and a loaded mask of 0b1111 becomes 0b0100. When
    // getFirstCoveredSample derives the sample from the mask, the test above has kept the mask
    // whole.
    Value *Id = loadSampleID(Builder);
    if (Id->getType() != Builder.mInt32Ty)
      Id = Builder.createCast(Instruction::ZExt, Id, Builder.mInt32Ty, 0, "", Before);
    Value *Bit = Builder.createBinaryOp(Instruction::Shl, Builder.mConstI32One, Id, "", Before);
    return Builder.createBinaryOp(Instruction::And, Loaded, Bit, "", Before);
  }
  case EvqShadingRate:
    return convertShadingRateInput(Builder, Loaded);
  case EvqFramebufferClock: {
    GlobalVariable *Time = Builder.getModule()->getGlobalVariable("$constRam_framebufferTime");
    if (!Time)
      return Loaded;
    // The time consists of two words, which are gathered into one vector. Without the variable the
    // loaded value stays.
    LLVMOperand Words = Builder.getModuleUpdater().createAddressOperand(Time, 2, Before);
    return Builder.gatherVector(Words, 2, {}, Before);
  }
  case EvqFragSize:
    return computeFragmentSize(Builder, Loaded);
  case EvqFragInvocationCount:
    return loadInvocationCount(Builder, Ty);
  case EvqPointSize:
    if (Builder.getCompileData().EnableFSFovPatching)
      return scalePointSizeForFoveation(Builder, Loaded, Before);
    break;
  }
  if (!Sym.has(SymbolFlag::isSpecConstant))
    return Loaded;
  // The key holds the symbol as well as the id, so symbols that share an id can have defaults of
  // their own. If none is recorded, zero is the default.
  Constant *Default = Builder.mSpecConstDefaults.lookup({Sym.type.specConstantId, &Sym});
  if (!Default)
    Default = Constant::getNullValue(Ty);
  // The driver gives GLSL's constants 32 bits, whatever their precision is.
  const bool IsWidened = !Builder.isVulkanShader() && Ty->getPrimitiveSizeInBits() == 16;
  // A 16-bit type is asked for as the 32-bit type of its kind. Other types, bool among them, are
  // asked for as they are.
  Type *const GivenTy = !IsWidened ? Ty : Ty->isIntegerTy() ? Builder.mInt32Ty : Builder.mFloat32Ty;
  // Set while the default is converted and the query is built; the old value returns when the
  // function ends. The cast<Constant> below requires that the converted default is still a
  // constant and not an instruction.
  SaveAndRestore<bool> IsGlobal(Builder.mGlobalScopeCode, true);
  Value *Given = createSpecConstQuery(
      Builder, Sym.type.specConstantId,
      cast<Constant>(Builder.createImplicitCast(Default, GivenTy, true, true)), Before);
  // Brings the answer back to the variable's type: a 16-bit default of 1.5 goes into the query as
  // a 32-bit 1.5, and the 32-bit answer is truncated to 16 bits.
  return IsWidened
             ? Builder.createCast(Ty->isIntegerTy() ? Instruction::Trunc : Instruction::FPTrunc,
                                  Given, Ty, 0, "", Before)
             : Given;
}

} // namespace zcc
