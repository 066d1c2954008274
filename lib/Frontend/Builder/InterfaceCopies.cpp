//===- InterfaceCopies.cpp - Inputs in, outputs out -------------------------===//
//
// A shader's body reads and writes inputs and outputs as private memory. At the end each
// of them is connected with its real place, which a null pointer of a named address
// space stands for:
//
//   start of main   %in = load <4 x float>, <4 x float> addrspace(8388611)* null
//                   store <4 x float> %in, <4 x float>* @a_position
//   end of main     %out = load <2 x float>, <2 x float>* @v_uv
//                   store <2 x float> %out, <2 x float> addrspace(8388613)* null
//
// Each piece of start-up code goes in front of the store of the former one.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/InterfaceCopies.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/Marks.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/VertexEmission.h"
#include "Request/CompileData.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Which word of the driver's limits it is.
static constexpr unsigned MaxSamplesLimit = 74;

//===----------------------------------------------------------------------===//
// Where start-up and output code goes
//===----------------------------------------------------------------------===//

/// Variables, and what the function reads from the hardware once, stand before it.
Instruction *getFirstNonAllocaInstruction(const CodeGenHelper &Builder) {
  // The semantic values are recognized by identity, as the very instructions that mSemanticValues
  // holds.
  auto IsSemantic = [&](const Instruction &I) {
    return any_of(Builder.mSemanticValues, [&](const auto &Known) { return Known.second == &I; });
  };
  for (Instruction &I : Builder.mCurrentFunction->getEntryBlock())
    if (!isa<AllocaInst>(I) && !IsSemantic(I))
      return &I;
  // Reached only if the block holds nothing else. A finished block gives at least its terminator.
  return nullptr;
}

// Has to run before patchInterfaceVariable and getNamedAddressSpace, which rely on the insertion
// points and on the map that are set up here. The entry function must be complete by then, since
// the output code goes in front of a terminator.
void initInterfacePatching(CodeGenHelper &Builder, Operand *PositionRotation,
                           AdvancedBlendInfo *Blend) {
  // After a return the common exit block is the place for outputs, otherwise the block where the
  // body ended. Tessellation evaluation and geometry shaders have exit blocks of their own, which
  // win over both.
  BasicBlock *Output = Builder.mHasReturned ? Builder.mCurrentExitBB : Builder.getCurrentBlock();
  if (Builder.mShaderType == ZGLC_SHADERTYPE_TessellationEval)
    Output = Builder.mTESExitBlock;
  else if (Builder.mShaderType == ZGLC_SHADERTYPE_Geometry)
    Output = Builder.mGSData->ExitBlock;
  Builder.mEntryInsertPoint =
      Builder.mEntryInitPoint ? Builder.mEntryInitPoint : getFirstNonAllocaInstruction(Builder);
  Builder.mExitInsertPoint = Output->getTerminator();
  assert(Builder.mEntryInsertPoint && Builder.mExitInsertPoint &&
         "the entry function isn't finished");
  Builder.mPositionRotation = PositionRotation;
  Builder.mAdvancedBlendInfo = Blend;

  // The map is rebuilt from the module's list. A variable's position in the list decides its
  // address space, so entries without a variable still count.
  Builder.mNamedSpaceOfGlobal.clear();
  const NamedMDNode *Bases = Builder.mIREmitter.getNamedAddrSpaceList();
  for (unsigned I = 0; I < Bases->getNumOperands(); ++I)
    if (auto *GV = getListedVariable(Bases->getOperand(I)))
      Builder.mNamedSpaceOfGlobal[GV] = zgpu::getNamedAddressSpace(I);
}

uint32_t getNamedAddressSpace(CodeGenHelper &Builder, GlobalVariable *GV) {
  // Inserting a zero looks the variable up and reserves its entry in one step. The zero is
  // replaced at the end, and nothing else is inserted in between that could make Known invalid.
  auto [Known, IsNew] = Builder.mNamedSpaceOfGlobal.insert({GV, 0});
  if (!IsNew)
    return Known->second;
  NamedMDNode *Bases = Builder.mIREmitter.getNamedAddrSpaceList();
  // The number is the length of the list before the new entry is added: with three variables
  // listed, the next one gets 3. Entries must not be removed or moved, or the address spaces
  // already handed out would no longer match.
  unsigned Number = Bases->getNumOperands();
  assert(Number < NamedAddressSpaceBit && "Too many named variables defined");
  Bases->addOperand(MDNode::get(Builder.getContext(), ValueAsMetadata::get(GV)));
  return Known->second = zgpu::getNamedAddressSpace(Number);
}

//===----------------------------------------------------------------------===//
// What a built-in variable is for the hardware
//===----------------------------------------------------------------------===//

/// Some chips can't deliver or take the variable in a register of its own.
static bool hasRegister(const CodeGenHelper &Builder, unsigned Qualifier) {
  // Draw parameters need the chip's support and the stage option together. Layer and viewport
  // index depend on the chip alone, and other variables have a register.
  switch (Qualifier) {
  case EvqDrawID:
  case EvqBaseVertex:
  case EvqBaseInstance:
    return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DRAW_PARAMETERS) &&
           Builder.getStageOptions().EnablePCUnrollsMultiDraw;
  case EvqLayer:
  case EvqViewportIndex:
    return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PER_VERTEX_BLOCK);
  default:
    return true;
  }
}

// Semantic and ReadOnly come in with the caller's values and are changed only where needed.
// ReadOnly is only cleared here, so it has to start as true for an input to remain one.
void mapBuiltinSemantic(CodeGenHelper &Builder, unsigned Qualifier, uint32_t &Semantic,
                        bool &ReadOnly) {
  switch (Qualifier) {
  case EvqTemporary:
  case EvqVaryingOut:
  case EvqFragOut:
  case 12: // varyings with `centroid`
  case EvqOutput:
  case EvqPatchOutput:
  case EvqPrimitiveOutput:
    ReadOnly = false;
    return;
  case EvqTessLevelOuter:
  case EvqTessLevelInner: {
    // The inner levels lie behind the four outer ones.
    uint32_t Bytes = Qualifier == EvqTessLevelOuter ? 16 : 24;
    // The four outer levels take 16 bytes, and with the two inner ones it is 24. The maximum makes
    // the order in which the variables turn up irrelevant.
    if (Builder.mShaderType == ZGLC_SHADERTYPE_TessellationEval)
      Builder.mTessFactorReadSize = std::max(Builder.mTessFactorReadSize, Bytes);
    // The levels are written in the control shader. In the evaluation shader they stay read-only.
    if (Builder.mShaderType == ZGLC_SHADERTYPE_TessellationControl)
      ReadOnly = false;
    return;
  }
  }
  const BuiltInVariable *Row = findBuiltInVariable(Qualifier);
  // A qualifier that the table doesn't know leaves both values as they came.
  if (!Row)
    return;
  if (!Row->isInput())
    ReadOnly = false;
  // A semantic that is already ViewPosition is kept. Without a register the semantic stays as it
  // came, although ReadOnly may have been cleared.
  if (Row->Semantic && Semantic != Semantic::ViewPosition && hasRegister(Builder, Qualifier))
    Semantic = Row->Semantic;
}

//===----------------------------------------------------------------------===//
// The copies
//===----------------------------------------------------------------------===//

/// gl_Position is the same in all shaders that compute it alike, unless the driver says otherwise.
PrecisionKind getOutputPrecision(const CodeGenHelper &Builder, const Symbol &Sym) {
  // Invariance is checked first and so wins over a precise symbol.
  if (Sym.has(SymbolFlag::isInvariant) ||
      (Sym.type.qualifier == EvqPosition && !Builder.getCompileData().RelaxGLPositionFastMath))
    return InvariantPrecision;
  return Sym.has(SymbolFlag::isPrecise) ? PrecisePrecision : DefaultPrecision;
}

/// The number of the element that a constant address selects; 0 for the variable itself.
static uint64_t getLastIndex(const Constant *Pointer) {
  // An address that selects word 1 of an array ends in the index 1, which is what comes back.
  auto *Element = dyn_cast<GEPOperator>(Pointer);
  auto *Index = Element ? dyn_cast<ConstantInt>(*std::prev(Element->idx_end())) : nullptr;
  return Index ? Index->getZExtValue() : 0;
}

// Loads the input from its real place, adapts it and stores it to the private variable, all at the
// start of main.
static void copyInterfaceIn(CodeGenHelper &Builder, const Symbol &Sym, Constant *Private,
                            Constant *Interface) {
  unsigned Qualifier = Sym.type.qualifier;
  constexpr unsigned SamplesOfWord = 32;
  // Rounds up to whole words of 32 samples: a limit of 4 gives one word, 33 gives two.
  unsigned MaskWords =
      (Builder.getShaderLimit(MaxSamplesLimit) + SamplesOfWord - 1) / SamplesOfWord;
  Value *V;
  // Mask words beyond the sample limit are set to zero and not read. The maximum with 1 makes sure
  // that word 0 is read even if the limit is 0.
  if (Qualifier == EvqSampleMaskIn && getLastIndex(Interface) >= std::max(MaskWords, 1u)) {
    V = Constant::getNullValue(Interface->getType()->getPointerElementType());
  } else {
    LoadInst *Load = Builder.createLoad(Interface, "", Builder.mEntryInsertPoint);
    // Volatile keeps LLVM from removing or merging the loads of a matrix's columns.
    Load->setVolatile(Sym.type.isMatrix());
    // This remembers the bare load, before patchBuiltinInput may put something else in its place.
    if (Qualifier == EvqSampleID)
      Builder.mSampleIDLoad = Load;
    V = patchBuiltinInput(Builder, Load, Sym);
  }
  StoreInst *Store = Builder.createStore(V, Private, Builder.mEntryInsertPoint);
  // For two inputs the order becomes load 1, load 2, store 2, store 1. The loads stay in order and
  // gather in front of the stores.
  Builder.mEntryInsertPoint = Store;
}

// Changes the value between its load from private memory and its store to the real output. New
// instructions have to go before mExitInsertPoint, so that they stand between the two.
static Value *patchBuiltinOutput(CodeGenHelper &Builder, Value *V, unsigned Qualifier) {
  switch (Qualifier) {
  case EvqPosition:
    return Builder.mPositionRotation && V->getType()->isVectorTy() ? rotatePosition(Builder, V) : V;
  case EvqPointSize:
    // With foveation the point size is scaled for that, and the named scale factor below isn't
    // applied.
    if (Builder.getCompileData().EnableFSFovPatching)
      return scalePointSizeForFoveation(Builder, V, Builder.mExitInsertPoint);
    if (Builder.mScalePointSize) {
      GlobalVariable *GV = Builder.getModule()->getGlobalVariable(
          getNamedConstantName(NamedConstant::GLPointSizeScaleFactor));
      assert(GV && "point size scal factor named const is expected");
      // The constant is read through a null pointer in its own address space, as interface
      // variables are.
      Value *Scale = Builder.createLoad(getNullPointerInAddressSpace(GV, GV->getAddressSpace()), "",
                                        Builder.mExitInsertPoint);
      // A point size of lower precision needs the scale in its own type, since both factors of
      // FMul must agree.
      if (Scale->getType() != V->getType())
        Scale = Builder.createCast(Instruction::FPTrunc, Scale, V->getType(), 0, "",
                                   Builder.mExitInsertPoint);
      return Builder.createBinaryOp(Instruction::FMul, Scale, V, "", Builder.mExitInsertPoint);
    }
    return V;
  case EvqPrimitiveShadingRate:
    assert((Builder.mShaderType == ZGLC_SHADERTYPE_Vertex ||
            Builder.mShaderType == ZGLC_SHADERTYPE_TessellationEval ||
            Builder.mShaderType == ZGLC_SHADERTYPE_Geometry) &&
           "only these stages set the shading rate of a primitive");
    return convertShadingRateOutput(Builder, V);
  default:
    return V;
  }
}

/// Only colours with an alpha are blended, and no integers.
static bool isBlendable(Type *Ty) {
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  return Vector && Vector->getNumElements() == 4 && Vector->isFPOrFPVectorTy();
}

static void copyInterfaceOut(CodeGenHelper &Builder, const Symbol &Sym, Constant *Private,
                             Constant *Interface, Constant *Initializer) {
  unsigned Qualifier = Sym.type.qualifier;
  // An output that the shader never writes gets its initializer, or zero, and so has a defined
  // value at the end. The shading rate of a primitive is left out of this.
  if (Qualifier != EvqPrimitiveShadingRate) {
    Type *Ty = Private->getType()->getPointerElementType();
    Builder.mEntryInsertPoint = Builder.createStore(
        Initializer ? Initializer : Constant::getNullValue(Ty), Private, Builder.mEntryInsertPoint);
  }

  // The blend applies to one output only, the colour at location 0 or without a location, and the
  // flag keeps it from being generated twice. It works on the private variable and so has to stand
  // before the load below.
  if (Qualifier == EvqFragOut && Builder.mAdvancedBlendInfo && !Builder.mAdvancedBlendDone &&
      (Sym.location == 0 || Sym.location == NoLocation) &&
      isBlendable(Private->getType()->getPointerElementType())) {
    Builder.mAdvancedBlendDone = true;
    generateAdvancedBlend(Builder, Private, *Builder.mAdvancedBlendInfo, Builder.mExitInsertPoint);
  }

  PrecisionKind Precision = getOutputPrecision(Builder, Sym);
  LoadInst *Load = Builder.createLoad(keepOutput(Builder, Private), "", Builder.mExitInsertPoint);
  // Load and store get the same precision, so that an invariant or precise output keeps it on both
  // sides of the patching.
  Builder.mIREmitter.applyPrecision(Load, Precision);
  Value *V = patchBuiltinOutput(Builder, Load, Qualifier);
  Builder.mIREmitter.applyPrecision(Builder.createStore(V, Interface, Builder.mExitInsertPoint),
                                    Precision);
}

// Takes an aggregate apart and connects each leaf with a copy of its own: a mat4 output of type [4
// x <4 x float>] gets four. Private and Interface must have the same shape, as both are followed
// with the same indices.
void patchInterfaceVariable(CodeGenHelper &Builder, const Symbol &Sym, bool ReadOnly,
                            Constant *Private, Constant *Interface, Constant *Initializer) {
  // This runs again for each member, which does no harm because the metadata is inserted only
  // once.
  if (Sym.dualSrcBlendingIndex)
    Builder.getModule()->getOrInsertNamedMetadata(ModuleName::HasDualSrcBlending);

  Type *Ty = Interface->getType()->getPointerElementType();
  if (!Ty->isAggregateType()) {
    // Specialization constants are copied in even when the caller doesn't call them read-only.
    if (ReadOnly || Sym.has(SymbolFlag::isSpecConstant))
      copyInterfaceIn(Builder, Sym, Private, Interface);
    else
      copyInterfaceOut(Builder, Sym, Private, Interface, Initializer);
    return;
  }
  // For outputs a fetchMask of 5 connects members 0 and 2 and skips the rest. A mask of 0 skips
  // nothing.
  uint64_t Members = Ty->isArrayTy() ? Ty->getArrayNumElements() : Ty->getStructNumElements();
  for (uint64_t I = 0; I < Members; ++I) {
    // The framebuffer keeps what the shader doesn't mention.
    if (!ReadOnly && Sym.fetchMask && !(Sym.fetchMask >> I & 1))
      continue;
    // The first index steps through the pointer and the second one chooses the member. Struct
    // members need a 32-bit constant there.
    Constant *Indices[] = {Builder.mConstI32Zero, ConstantInt::get(Builder.mInt32Ty, I)};
    auto Member = [&](Constant *Pointer) {
      return ConstantExpr::getGetElementPtr(Pointer->getType()->getPointerElementType(), Pointer,
                                            Indices);
    };
    // A member without an initializer of its own passes null on, and copyInterfaceOut then stores
    // zero.
    patchInterfaceVariable(Builder, Sym, ReadOnly, Member(Private), Member(Interface),
                           Initializer ? Initializer->getAggregateElement(I) : nullptr);
  }
}

// Before has to lie where its results reach the end of the entry block, because
// markLastRegisterUse puts the uses there.
void preloadBarycentrics(CodeGenHelper &Builder, unsigned InterpolationKind, Instruction *Before) {
  // By the interpolation of a varying: center, centroid and sample, each also without perspective.
  static constexpr uint8_t Modes[] = {0, 0, 0, 2, 1, 3, 4, 5};
  // A kind beyond the table falls back to mode 0. Kind 3, for example, gives mode 2.
  unsigned Mode = InterpolationKind < array_lengthof(Modes) ? Modes[InterpolationKind] : 0;
  Value *Coordinate = getBaryCoordinate(Builder, Mode, Before);
  // Both coordinates are marked as used at the end of the entry block.
  for (unsigned I = 0; I < 2; ++I)
    markLastRegisterUse(Builder, Builder.createExtractElement(Coordinate, I, Before));
  Builder.mBaryPreloaded = true;
}

// Gives the first output of the previous stage at this location, or nullptr if there is no
// previous stage or no match. The pointer leads into that stage's own table and is valid only as
// long as the table is.
const GL_SYMBOL *findReferenceSymbolRecord(const CodeGenHelper &Builder, uint32_t Location) {
  if (!Builder.mPreviousStage)
    return nullptr;
  ArrayRef<GL_SYMBOL> Outputs = (*Builder.mPreviousStage)[SymbolKind::Output];
  auto *Found = find_if(Outputs, [&](const GL_SYMBOL &S) { return S.location == int(Location); });
  return Found == Outputs.end() ? nullptr : Found;
}

} // namespace zcc
