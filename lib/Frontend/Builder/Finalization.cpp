//===- Finalization.cpp - The end of a shader's code ------------------------===//
//
// When the body of `main` is built, the builder knows what the shader uses. It enters the
// global of each interface symbol into the module's lists, connects it with its real
// place, and computes built-in variables at the start of `main`.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Finalization.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/InterfaceCopies.h"
#include "Frontend/Builder/Kill.h"
#include "Frontend/Builder/MetaInfo.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/RayQueries.h"
#include "Frontend/Builder/StageVariables.h"
#include "Frontend/Builder/Variables.h"
#include "Frontend/Rays/StageCalls.h"
#include "Request/CompileData.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

//===----------------------------------------------------------------------===//
// Which symbols the outside sees
//===----------------------------------------------------------------------===//

static bool isPlacedIn(unsigned Qualifier, BuiltInPlace Place) {
  // A qualifier without a row in the table is no built-in variable, and the answer is false for
  // any place.
  const BuiltInVariable *Row = findBuiltInVariable(Qualifier);
  return Row && Row->Place == Place;
}

static bool isRayAllocation(unsigned Category) {
  return Category == LGT_RAY_PAYLOAD || Category == LGT_INCOMING_RAY_PAYLOAD ||
         Category == LGT_CALLABLE_DATA || Category == LGT_INCOMING_CALLABLE_DATA;
}

// Decides whether finalizeSymbol sees a symbol. It is more than a question: the global of an
// unused built-in variable can be erased on the way.
static bool isInterfaceSymbol(CodeGenHelper &Builder, const Symbol &Sym) {
  unsigned Qualifier = Sym.qualifier;
  // Specialization constants skip this group of checks, but not the ones after it.
  if (!Sym.has(SymbolFlag::isSpecConstant)) {
    if ((Sym.has(SymbolFlag::isInterpolatedInput) && !Sym.has(SymbolFlag::isUsed)) ||
        Sym.has(SymbolFlag::isParameter))
      return false;
    switch (Qualifier) {
    case EvqTemporary:
    case EvqGlobal:
    case EvqConst:
    case EvqIn:
    case EvqOut:
    case EvqInOut:
      return false;
    }
    // Without an address there is no global to connect. Ray payloads and callable data are left
    // out by their category.
    if (isRayAllocation(Sym.category) || Sym.name == "gl_LastFragData" || !Sym.operand ||
        !Sym.operand->getAddress())
      return false;
    if (!Builder.isVulkanShader() && (Qualifier == EvqVaryingIn || Qualifier == EvqVaryingOut) &&
        Sym.type.dimension == ST_STRUCT)
      return false;
    if ((Builder.mShaderType == ZGLC_SHADERTYPE_TessellationEval ||
         Builder.mShaderType == ZGLC_SHADERTYPE_Geometry) &&
        Qualifier == EvqOutput && Sym.type.fields)
      return false;
    // A symbol that is its own containing block is the block itself and not a member. An array of
    // blocks is left out in that case, unless it is a hit attribute.
    if (Sym.has(SymbolFlag::isArray) && Sym.m_containingUBO == &Sym &&
        Sym.category != LGT_HIT_ATTRIBUTE)
      return false;
  }
  // A mesh shader writes what belongs to a primitive at once.
  if (Builder.mShaderType == ZGLC_SHADERTYPE_Mesh &&
      (Qualifier == EvqPrimitiveShadingRate || Qualifier == EvqLayer ||
       Qualifier == EvqViewportIndex || Qualifier == EvqCullPrimitive))
    return false;

  // The type has a qualifier of its own beside that of the symbol. The checks above go by the
  // symbol's, this one by the type's.
  unsigned TypeQualifier = Sym.type.qualifier;
  if (!Sym.has(SymbolFlag::isUsed) && (TypeQualifier == EvqInput || TypeQualifier == EvqOutput ||
                                       isPlacedIn(TypeQualifier, BuiltInPlace::RayInput))) {
    // The lookup includes globals with internal linkage. One that still has uses must stay, since
    // LLVM does not allow a used value to be deleted.
    if (GlobalVariable *GV = Builder.getModule()->getGlobalVariable(Sym.name, true);
        GV && GV->use_empty())
      GV->eraseFromParent();
    return false;
  }
  // These outputs count only if the body has written them; a mere declaration is not enough.
  if (Builder.isVulkanShader() &&
      ((Qualifier == EvqCullDistanceOut && !Builder.mCullDistanceWritten) ||
       (Qualifier == EvqClipDistanceOut && !Builder.mClipDistanceWritten) ||
       (Qualifier == EvqPointSize && !Builder.mPointSizeWritten)))
    return false;
  // Asked again for specialization constants, which have skipped the same question above.
  return Sym.operand && Sym.operand->getAddress();
}

//===----------------------------------------------------------------------===//
// One symbol
//===----------------------------------------------------------------------===//

/// Built-in variables that start-up code computes, or that are known already. Returns whether the
/// symbol is done.
static bool storeKnownBuiltin(CodeGenHelper &Builder, const Symbol &Sym, GlobalVariable &GV,
                              uint32_t Semantic, SubgroupGlobals &Subgroup) {
  unsigned Qualifier = Sym.type.qualifier;
  auto Store = [&](uint64_t V) {
    // The new store becomes the insertion point, so whatever is emitted next stands before it.
    // Code at the entry therefore grows backwards, and a later step must not rely on the stores of
    // an earlier one.
    Builder.mEntryInsertPoint =
        Builder.createStore(ConstantInt::get(GV.getValueType(), V), &GV, Builder.mEntryInsertPoint);
    return true;
  };
  if (Qualifier == EvqDeviceIndex)
    return Store(0);
  // The comparison relies on the order of the enumerators: whatever lies between the two ends
  // marks the module as a user of subgroups.
  if (Qualifier >= EvqSubgroupInvocationID && Qualifier <= EvqSubgroupLtMask)
    Builder.getModule()->getOrInsertNamedMetadata(ModuleName::HasSubgroup);

  if (Builder.isVulkanShader() && Semantic == Semantic::ViewId) {
    // With a single view the number is known now. A mask of 4 has only bit 2 set, so the view is
    // 2; an empty mask or fewer than two views give 0. A mask such as 6 leaves the choice open,
    // and the symbol goes on to be registered as an input.
    uint32_t Mask = Builder.getStageOptions().GLViewMask;
    if (Builder.getCompileData().EnableDeviceIndexAsViewIndex ||
        Builder.getCompileData().NumViews < 2 || !Mask)
      return Store(0);
    if (isPowerOf2_32(Mask))
      return Store(Log2_32(Mask));
  }
  if (Qualifier == EvqSubgroupSize)
    return Store(getSubgroupSize(Builder));

  if (Builder.mShaderType >= ZGLC_SHADERTYPE_RayGeneration &&
      isPlacedIn(Qualifier, BuiltInPlace::RayInput)) {
    Builder.mEntryInsertPoint = storeRayBuiltIn(Builder, Qualifier, GV, Builder.mEntryInsertPoint);
    return true;
  }
  // Compute shaders calculate the value on the spot. In the other stages the globals are only
  // noted here, because the masks depend on the invocation's number; storeSubgroupValues fills
  // them all together after the walk.
  if (Builder.mCSData) {
    if (isPlacedIn(Qualifier, BuiltInPlace::Computed)) {
      generateComputeBuiltin(Builder, Qualifier, &GV, Builder.mEntryInsertPoint, true);
      return true;
    }
  } else if (Qualifier == EvqSubgroupInvocationID) {
    Subgroup.InvocationID = &GV;
    return true;
  } else if (Qualifier >= EvqSubgroupEqMask && Qualifier <= EvqSubgroupLtMask) {
    // The distance from the first mask is the place in the array. storeSubgroupValues adds it back
    // to find the qualifier again.
    Subgroup.Masks[Qualifier - EvqSubgroupEqMask] = &GV;
    return true;
  }

  // The sample's number makes the shader run per sample only if that rate was requested. Otherwise
  // the pixel shader's flags just say that the number is needed. Either way the symbol is
  // registered as usual.
  if (Qualifier == EvqSampleID)
    Builder.mSampleRateRequested ? Builder.mSystemValueFlags |= zgpu::StageFlag::RunsPerSample
                                 : Builder.mPSMetaInfo.flags |= zgpu::PixelNeedsSampleId;
  if (Qualifier == EvqPrimitiveIDIn)
    Builder.mSystemValueFlags |= zgpu::StageFlag::NeedsPrimitiveId;
  return false;
}

static void registerSymbol(CodeGenHelper &Builder, const Symbol &Sym, GlobalVariable &GV,
                           uint32_t Semantic) {
  // Arrays are peeled off down to the element, since the type word describes one register. For an
  // array of eight half vectors with three components, Count is 3 and Is16Bit is true.
  Type *Ty = GV.getValueType();
  while (Ty->isArrayTy())
    Ty = Ty->getArrayElementType();
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  // A matrix is a register for each column.
  unsigned Count = Vector ? Vector->getNumElements() : 1;
  Type *Element = Ty->getScalarType();
  bool Is16Bit = Element == Builder.mFloat16Ty || Element == Builder.mInt16Ty;
  uint32_t TypeWord = makeSymbolIdWord(Semantic, Count, Element->isIntegerTy(), Is16Bit);
  Builder.getModuleUpdater().addSymbolInfo(Builder.getModule(), &GV, Sym.locationWord, TypeWord,
                                           Count, Sym.category, uint32_t(int32_t(Sym.bindingSet)),
                                           Sym.binding, getOutputPrecision(Builder, Sym));
}

/// Where a member of a uniform block lies.
static void addMemberLocation(CodeGenHelper &Builder, const Symbol &Sym, GlobalVariable &GV) {
  // Sym must have a containing block, which finalizeNamedSymbol has checked. It may be the block
  // itself.
  const Symbol &Block = *Sym.m_containingUBO;
  CBLocation Location;
  Location.Global = &GV;
  // Only the low 16 bits count, and they are extended with their sign: 0xFFFF becomes 0xFFFFFFFF.
  // The index of the member is treated the same way.
  Location.cbSlot = uint32_t(int32_t(int16_t(Block.symbolID)));
  Location.MemberIndex = uint32_t(int32_t(int16_t(Sym.blockMemberIndex)));
  Location.Offset = Sym.offsetInBytes;
  Location.BufferSize = Block.type.getSize();
  Location.Binding = Block.binding;
  Location.DescriptorSet = uint32_t(int32_t(Block.bindingSet));
  Location.DescriptorStride = DescriptorBytes;
  Location.DynamicOffset = Location.LastDynamicOffset = ~0u;
  Builder.getModuleUpdater().addConstantBufferLocation(Builder.getModule(), Location);
}

// Writes an initializer leaf by leaf, with one store for each scalar or vector. A null Initializer
// stands for zeros, also for the parts below it. As each store moves the insertion point, the last
// member ends up first in the code.
static void storeInitializer(CodeGenHelper &Builder, Constant *Pointer, Constant *Initializer) {
  Type *Ty = Pointer->getType()->getPointerElementType();
  if (!Ty->isAggregateType()) {
    Builder.mEntryInsertPoint = Builder.createStore(
        Initializer ? Initializer : Constant::getNullValue(Ty), Pointer, Builder.mEntryInsertPoint);
    return;
  }
  uint64_t Members = Ty->isArrayTy() ? Ty->getArrayNumElements() : Ty->getStructNumElements();
  for (uint64_t I = 0; I < Members; ++I) {
    // Pointer is a constant, so the addresses of the members are constant expressions and add no
    // instructions.
    Constant *Indices[] = {Builder.mConstI32Zero, ConstantInt::get(Builder.mInt32Ty, I)};
    storeInitializer(Builder, ConstantExpr::getGetElementPtr(Ty, Pointer, Indices),
                     Initializer ? Initializer->getAggregateElement(I) : nullptr);
  }
}

static void finalizeNamedSymbol(CodeGenHelper &Builder, Symbol &Sym, GlobalVariable &GV,
                                bool ReadOnly) {
  const Symbol *Block = Sym.m_containingUBO;
  if (Sym.category != LGT_HIT_ATTRIBUTE && Block && Block->qualifier == EvqUniformBuffer) {
    // An array of blocks has no single location, so nothing more is recorded for it.
    if (Block == &Sym && Sym.has(SymbolFlag::isArray))
      return;
    addMemberLocation(Builder, Sym, GV);
  }
  if (Builder.mShaderType == ZGLC_SHADERTYPE_Geometry)
    addGsIoMetadata(Builder, &Sym, &GV, Sym.category);
  else if (Builder.mShaderType == ZGLC_SHADERTYPE_TessellationEval)
    addTesIoMetadata(Builder, &Sym, &GV, Sym.category);
  else if (Builder.mShaderType == ZGLC_SHADERTYPE_TessellationControl) {
    addTcsIoMetadata(Builder, &Sym, &GV, Sym.category);
    // Outputs of a tessellation control shader get their metadata, but no initial value.
    if (Sym.type.qualifier == EvqOutput)
      return;
  }
  // Read-only symbols keep what is already in their space, and so do spaces listed in
  // mAssignedNamedSpaces. For the rest, the initializer is turned into stores at the start of the
  // shader.
  if (!ReadOnly && GV.hasInitializer() && !Builder.mAssignedNamedSpaces.count(GV.getAddressSpace()))
    storeInitializer(Builder, getNullPointerInAddressSpace(&GV, GV.getAddressSpace()),
                     GV.getInitializer());
}

static void finalizeSymbol(CodeGenHelper &Builder, Symbol &Sym, bool PatchTcsOutputs,
                           bool DropSampleRate, SubgroupGlobals &Subgroup) {
  uint32_t Semantic = Sym.mSemantic;
  bool ReadOnly = true;
  mapBuiltinSemantic(Builder, Sym.type.qualifier, Semantic, ReadOnly);
  constexpr uint32_t SampleBary = 13, SampleBaryNoPerspective = 14, SampleID = 144;
  // When sample rate is dropped, these three lose their meaning as system values before anything
  // is registered under it.
  if (DropSampleRate &&
      (Semantic == SampleBary || Semantic == SampleBaryNoPerspective || Semantic == SampleID))
    Semantic = 0;
  GlobalVariable *GV = Builder.getModule()->getGlobalVariable(Sym.name);
  assert(GV && "GV != NULL");

  // Must precede registerSymbol: a variable that start-up code fills is no input, and so has no
  // place in the module's lists.
  if (storeKnownBuiltin(Builder, Sym, *GV, Semantic, Subgroup))
    return;
  registerSymbol(Builder, Sym, *GV, Semantic);
  if (Sym.type.isSamplerOrTexture() || Sym.type.isImage() ||
      Sym.type.dimension == ST_ACCELERATION_STRUCTURE ||
      Sym.type.basicType == BasicType::AtomicCounter)
    return; // the driver binds them

  // A global that already lies in a named address space needs no other place, only its metadata
  // and initial value.
  if (isNamedAddressSpace(GV->getAddressSpace()))
    return finalizeNamedSymbol(Builder, Sym, *GV, ReadOnly);
  unsigned Space = GV->getAddressSpace();
  // A patch output that is patched later keeps its address space and gets metadata instead. All
  // others receive a named space, and patchInterfaceVariable connects the global with offset zero
  // of it.
  if (PatchTcsOutputs && Sym.qualifier == EvqPatchOutput)
    addTcsIoMetadata(Builder, &Sym, GV, Sym.category);
  else
    Space = getNamedAddressSpace(Builder, GV);
  patchInterfaceVariable(Builder, Sym, ReadOnly, GV, getNullPointerInAddressSpace(GV, Space),
                         GV->hasInitializer() ? GV->getInitializer() : nullptr);
}

/// Outside of compute shaders the invocations of a subgroup are counted here.
static void storeSubgroupValues(CodeGenHelper &Builder, const SubgroupGlobals &Subgroup) {
  // If the shader reads neither the number nor a mask, no code is emitted at all.
  if (!Subgroup.InvocationID && !any_of(Subgroup.Masks, [](auto *Mask) { return Mask; }))
    return;
  auto Store = [&](Value *Id, Instruction *Before) {
    if (Subgroup.InvocationID)
      storeScalar(Builder, Id, Subgroup.InvocationID, Before);
    for (unsigned I = 0; I < array_lengthof(Subgroup.Masks); ++I)
      if (GlobalVariable *Mask = Subgroup.Masks[I])
        Builder.createStore(generateSubgroupMask(Builder, Id, getSubgroupSize(Builder), Before,
                                                 EvqSubgroupEqMask + I),
                            Mask, Before);
  };
  // Ray shaders can be suspended and go on later. The values are therefore computed at each
  // resumption as well as at the entry, each time from a lane number that is read at that very
  // place.
  if (Builder.mShaderType >= ZGLC_SHADERTYPE_RayGeneration) {
    SmallVector<Instruction *, 8> Places = findResumptions(*Builder.getModule());
    Places.push_back(Builder.mEntryInsertPoint);
    for (Instruction *Place : Places) {
      IRBuilder<> Code(Place);
      Store(createRayLane(Code), Place);
    }
    return;
  }
  // Chips with ZF_SUPPORTS_FIBER_ID deliver the number through an intrinsic. The others derive it
  // from a sequence that starts at zero and adds one.
  Store(getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FIBER_ID)
            ? Builder.callIntrinsic(zgpu::Intrinsic::zgpu_get_fiber_id, {}, {},
                                    Builder.mEntryInsertPoint)
            : generateElectedSequence(Builder, Builder.mConstI32Zero, Instruction::Add,
                                      Builder.mConstI32One, Builder.mEntryInsertPoint),
        Builder.mEntryInsertPoint);
}

//===----------------------------------------------------------------------===//
// All steps
//===----------------------------------------------------------------------===//

void finalizeShader(CodeGenHelper &Builder, SymbolManager &Symbols, Operand *PositionRotation,
                    AdvancedBlendInfo *Blend, bool PatchTcsOutputs, bool DropSampleRate) {
  initKillFlags(Builder);
  initInterfacePatching(Builder, PositionRotation, Blend);
  // Reads by intrinsics are added to what the builder has noted so far; the flag can only go from
  // false to true here.
  if (Builder.mFragCoordOperand && Builder.mFragCoordOperand->getAddress())
    if (auto *GV = dyn_cast<GlobalVariable>(Builder.mFragCoordOperand->getAddress()))
      Builder.mFragCoordUsed |= isGlobalReadByIntrinsic(GV);
  if (Builder.mCSData) {
    // Packing is set up before the workgroup code is generated by the next call.
    if (Builder.getCompileData().EnablePackSmallWorkGroup)
      setupWorkgroupPacking(Builder, Symbols);
    generateComputeBuiltin(Builder, EvqWorkGroupSetup, nullptr, Builder.mEntryInsertPoint, true);
  }
  emitGlobalKill(Builder);
  const Symbol *HelperMask = declareMaskForHelpers(Builder, Symbols);

  // Built-in variables can add symbols of driver constants, so the list grows.
  SubgroupGlobals Subgroup;
  // Walked by index, with the size asked anew in each round, because iterators might not survive
  // the growth of the list.
  for (size_t I = 0; I != Symbols.getAllSymbols().size(); ++I)
    if (Symbol &Sym = *Symbols.getAllSymbols()[I]; isInterfaceSymbol(Builder, Sym))
      finalizeSymbol(Builder, Sym, PatchTcsOutputs, DropSampleRate, Subgroup);
  // Has to wait for the end of the walk, which collects the globals in Subgroup.
  storeSubgroupValues(Builder, Subgroup);
  if (HelperMask)
    markHelpers(Builder, *HelperMask);

  // The dummy is requested only if variable rate shading is supported and enabled, the chip needs
  // it, and the shader has neither a sample number nor an incoming sample mask.
  if (getTargetFeatureFlag(ChipFlag::SupportVRS) && Builder.getStageOptions().EnableVRS &&
      getTargetFeatureFlag(ChipFlag::ZF_NEEDS_DUMMY_SAMPLE_MASK) && !Builder.mSampleIdDeclared &&
      !Builder.mSampleMaskInSymbol)
    Builder.getModule()->getOrInsertNamedMetadata(ModuleName::DummySamplemaskin);
}

} // namespace zcc
