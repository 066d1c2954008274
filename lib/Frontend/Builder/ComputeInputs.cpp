//===- ComputeInputs.cpp - Where a compute invocation stands ----------------===//
//
// The GPU gives an invocation its place in the work group and the group's number. All
// other built-in variables of compute, task and mesh shaders are computed from these at
// the start of `main`:
//
//   global id = group id * size + local id
//   index     = (local z * size y + local y) * size x + local x
//
// In OpenGL ES several small work groups can share a wave. They are packed along y: the
// upper bits of the raw local id then say which of the groups the invocation is in.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/InterfaceCopies.h"
#include "Frontend/Builder/MeshShaders.h"
#include "Frontend/Builder/MetaInfo.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Request/CompileData.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/NamedConstants.h"
#include "llvm/IR/MDBuilder.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// The first of three words of the driver's limits.
static constexpr unsigned WorkGroupCountLimit = 78;

//===----------------------------------------------------------------------===//
// Packing of small work groups
//===----------------------------------------------------------------------===//

void setupWorkgroupPacking(CodeGenHelper &Builder, SymbolManager &Symbols) {
  // Decides whether several groups fit into one wave and records how many. Each early return
  // leaves packFactor as it was. This must run before the ids are computed, as they read
  // packFactor.
  ComputeRecord &CS = *Builder.mCSData;
  constexpr uint32_t WaveSize = 64;
  // A size that the driver may change could no longer be packed.
  bool HasSpecializedSize = any_of(CS.workGroupSizeIds, [](uint32_t Id) { return Id != ~0u; });
  uint64_t Threads = 1;
  for (uint32_t Size : CS.workGroupSize) {
    // Packed ids are split with masks and shifts by the logarithm of the size, which works only
    // for powers of two. A size of 0 is turned away here too.
    if (!isPowerOf2_32(Size))
      return;
    // The cap keeps the product from overflowing: it is at most 64 times a 32-bit size. A capped
    // value of 64 still fails the test against half a wave below.
    Threads = std::min<uint64_t>(Threads * Size, WaveSize); // SPIR-V can name any size
  }
  const bool IsDriversChoice = Builder.getCompileData().GLAPIType == 1; // Vulkan packs them itself
  // With more than 32 threads no second group would fit into a wave of 64, so there is nothing to
  // pack.
  if (IsDriversChoice || Builder.isVulkanShader() || HasSpecializedSize || Threads > WaveSize / 2 ||
      getTargetFeatures().getValue(ChipValue::ZV_FULL_PRECISION_WAVE_SIZE) != int(WaveSize))
    return;
  // The division leaves no remainder, since Threads is a power of two of at most 32. A 4x4x1 group
  // has 16 threads and gets a factor of 4; the smallest possible factor is 2.
  uint32_t Factor = WaveSize / Threads;
  // Every group in the wave needs its own copy of the shared variables. With 3000 bytes and a
  // factor of 4 the chip must offer 12000, otherwise the groups stay unpacked.
  uint64_t SharedBytes = 0;
  for (const auto &Sym : Symbols.getAllSymbols())
    if (Sym->category == LGT_SHARED)
      SharedBytes += Sym->type.getSize();
  if (SharedBytes * Factor > getChipValue(ChipValue::ZV_SHARED_MEM_BYTES))
    return;
  // Only y is ever scaled here, so the x and z ids keep their plain meaning. The named metadata
  // gets no operands; its presence is the message.
  CS.packFactor[1] = Factor;
  Builder.getModule()->getOrInsertNamedMetadata(ModuleName::EnableWgPackingGl);
}

/// Do the ids come from a driver that may pack work groups itself?
static bool usesPackedIds(const CodeGenHelper &Builder) {
  // This is the other kind of packing, and the two exclude each other: setupWorkgroupPacking gives
  // up when GLAPIType is 1, so packFactor isn't raised for these shaders.
  return Builder.getCompileData().GLAPIType == 1 &&
         Builder.getCompileData().EnablePackSmallWorkGroup;
}

//===----------------------------------------------------------------------===//
// Sizes, local ids, group ids
//===----------------------------------------------------------------------===//

/// A call whose result is below Limit.
static void setRange(CallInst *Call, uint64_t Limit) {
  // The metadata describes the half-open range from 0 to Limit. A limit of 0 adds nothing, and
  // neither does one that the type can't hold, such as 1 << 32 for 32 bits. Width 64 is tested
  // first because shifting a 64-bit number by 64 is undefined.
  unsigned Width = Call->getType()->getIntegerBitWidth();
  if (Limit && (Width == 64 || Limit < 1ull << Width))
    Call->setMetadata(
        LLVMContext::MD_range,
        MDBuilder(Call->getContext()).createRange(APInt(Width, 0), APInt(Width, Limit)));
}

// Appends one node holding all the numbers to the named list. Nothing looks for an existing node,
// so a second call would add a second one; computeSizes avoids that by running once.
void addCountNode(CodeGenHelper &Builder, StringRef List, ArrayRef<uint32_t> Numbers) {
  SmallVector<Metadata *, 4> Operands;
  for (uint32_t Number : Numbers)
    Operands.push_back(ConstantAsMetadata::get(ConstantInt::get(Builder.mInt32Ty, Number)));
  Builder.getModule()->getOrInsertNamedMetadata(List)->addOperand(
      MDNode::get(Builder.getContext(), Operands));
}

// Fills SizeValues, on which the global id, the local index and the number of subgroups depend. A
// set first entry marks the work as done, so later built-ins reuse values created at the first
// Before, which must therefore come ahead of their uses.
static void computeSizes(CodeGenHelper &Builder, Instruction *Before) {
  ComputeRecord &CS = *Builder.mCSData;
  if (CS.SizeValues[0])
    return;
  bool AreLiteral = true;
  for (unsigned D = 0; D < 3; ++D) {
    Constant *Size = ConstantInt::get(Builder.mInt32Ty, CS.workGroupSize[D]);
    CS.SizeValues[D] = Size;
    // An id of ~0u means that the size is a literal. Otherwise it is a specialization constant,
    // and the query replaces the number that was put in above.
    if (CS.workGroupSizeIds[D] == ~0u)
      continue;
    AreLiteral = false;
    CS.SizeValues[D] = createSpecConstQuery(Builder, CS.workGroupSizeIds[D], Size, Before);
  }
  // The metadata holds plain numbers, so it is written only if none of the sizes can be
  // specialized. An 8x8x1 group is noted as 64, and shaders other than compute also get the three
  // numbers separately.
  if (AreLiteral) {
    if (Builder.mShaderType != ZGLC_SHADERTYPE_Compute)
      addCountNode(Builder, ModuleName::WorkgroupNumThreads, CS.workGroupSize);
    addCountNode(Builder, ModuleName::WorkgroupSize,
                 CS.workGroupSize[0] * CS.workGroupSize[1] * CS.workGroupSize[2]);
  }
  // This call is made in both cases, since its arguments may be constants or queries.
  Builder.callIntrinsic(zgpu::Intrinsic::opencl_reqd_work_group_size, {}, CS.SizeValues, Before);
}

/// Three values as one, which goes to Destination or to the variable of this name.
static void storeTriple(CodeGenHelper &Builder, Value *const (&V)[3], GlobalVariable *Destination,
                        StringRef Name, Instruction *Before) {
  // Without a Destination the variable is found, or made, by Name. With one, Name is not read,
  // which is why callers then pass an empty string.
  if (!Destination)
    Destination =
        cast<GlobalVariable>(Builder.getModule()->getOrInsertGlobal(Name, Builder.mInt32x3Ty));
  auto *Ty = cast<FixedVectorType>(Destination->getValueType());
  Value *Vector = UndefValue::get(Ty);
  for (unsigned I = 0; I < 3; ++I) {
    Value *Component = V[I];
    // The ids are computed with 32 bits, but the variable may have narrower components.
    if (Component->getType() != Ty->getElementType())
      Component =
          Builder.createCast(Instruction::Trunc, Component, Ty->getElementType(), 0, "", Before);
    Vector = Builder.insertElementAt(Vector, Component, I, Before);
  }
  Builder.createStore(Vector, Destination, Before);
}

static void computeLocalIds(CodeGenHelper &Builder, GlobalVariable *Destination,
                            Instruction *Before) {
  ComputeRecord &CS = *Builder.mCSData;
  // The first call computes the ids; a later one only stores them again, and only if it has a
  // destination. RawLocalIds keeps the ids as the hardware gives them, for computeGroupIds to take
  // the packed group from.
  if (!CS.LocalIds[0]) {
    bool IsPacked = usesPackedIds(Builder);
    unsigned ID =
        IsPacked ? zgpu::Intrinsic::zgpu_get_packed_local_id : zgpu::Intrinsic::opencl_get_local_id;
    for (unsigned D = 0; D < 3; ++D) {
      bool IsLiteral = CS.workGroupSizeIds[D] == ~0u;
      uint32_t Size = CS.workGroupSize[D], Factor = CS.packFactor[D];
      // In a dimension of size 1 the id can only be 0, so no call is needed. With packing this
      // doesn't hold, because the raw id also carries the number of the group.
      if (Factor == 1 && !IsPacked && IsLiteral && Size == 1) {
        CS.LocalIds[D] = CS.RawLocalIds[D] = Builder.mConstI32Zero;
        continue;
      }
      CallInst *Raw = Builder.callIntrinsic(ID, {}, ConstantInt::get(Builder.mInt32Ty, D), Before);
      // With a size of 4 and a factor of 4 the raw id lies in 0 to 15. The product is formed in 64
      // bits so that it can't wrap, and a size that may be specialized gives no bound at all.
      if (IsLiteral)
        setRange(Raw, uint64_t(Size) * Factor);
      CS.LocalIds[D] = CS.RawLocalIds[D] = Raw;
      // The low bits are the place within the group: for size 4, a raw id of 13 gives 13 & 3 = 1.
      // With size 1 there are no low bits, so the id is 0 and the raw id is purely the group's
      // offset.
      if (Factor != 1)
        CS.LocalIds[D] =
            Size == 1
                ? static_cast<Value *>(Builder.mConstI32Zero)
                : Builder.createBinaryOp(Instruction::And, Raw,
                                         ConstantInt::get(Builder.mInt32Ty, Size - 1), "", Before);
    }
    // Even when the caller wants the ids only for its own computation, the first call stores them
    // into the named variable.
    storeTriple(Builder, CS.LocalIds, Destination, "gl_LocalInvocationID", Before);
  } else if (Destination) {
    storeTriple(Builder, CS.LocalIds, Destination, "", Before);
  }
}

static void computeGroupIds(CodeGenHelper &Builder, GlobalVariable *Destination,
                            Instruction *Before) {
  ComputeRecord &CS = *Builder.mCSData;
  // As with the local ids, a set first entry means that only a store may be left to do.
  if (CS.GroupIds[0]) {
    if (Destination)
      storeTriple(Builder, CS.GroupIds, Destination, "", Before);
    return;
  }
  bool IsMesh = Builder.mShaderType != ZGLC_SHADERTYPE_Compute,
       IsPacked = !IsMesh && usesPackedIds(Builder);
  // Both stay null unless they are needed. A null Base means that nothing is added to the group
  // id.
  Value *Base = nullptr, *PackShifts = nullptr;
  if (findNamedConstantSymbol(Builder, NamedConstant::WorkgroupIDBase) &&
      Builder.getModule()->getGlobalVariable(getNamedConstantName(NamedConstant::WorkgroupIDBase)))
    Base = loadNamedConstant(Builder, NamedConstant::WorkgroupIDBase, Before);
  // generateComputeBuiltin has declared this constant before it calls here; loading it relies on
  // that.
  if (IsPacked)
    PackShifts = loadNamedConstant(Builder, NamedConstant::SmallWGPackFactor, Before);

  for (unsigned D = 0; D < 3; ++D) {
    Value *Dimension = ConstantInt::get(Builder.mInt32Ty, D);
    CallInst *Call;
    if (IsMesh)
      Call = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_get_mesh_global_group_id, {},
                                   {getSemanticValue(Builder, Semantic::MeshChunkId), Dimension},
                                   Before);
    else if (IsPacked)
      Call = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_get_packed_group_id, {},
                                   {Dimension, Builder.createExtractElement(PackShifts, D, Before)},
                                   Before);
    else
      Call = Builder.callIntrinsic(zgpu::Intrinsic::opencl_get_group_id, {}, Dimension, Before);
    // The bound belongs to the number that the call returns, before a base or packing changes it.
    setRange(Call, Builder.getShaderLimit(WorkGroupCountLimit + D));
    Value *Id = Call;
    if (Base)
      Id = Builder.createBinaryOp(Instruction::Add, Id,
                                  Builder.createExtractElement(Base, D, Before), "", Before);
    // The hardware counts waves of packed groups here, so the number is scaled up and the group's
    // offset in the wave is added. With factor 4, size 4, id 2 and raw local id 13 this is (2 <<
    // 2) + (13 >> 2) = 8 + 3 = 11. RawLocalIds must be filled by then, so computeLocalIds has to
    // run first.
    if (CS.packFactor[D] != 1 && !IsMesh) {
      Value *First = Builder.createBinaryOp(
          Instruction::Shl, Id, ConstantInt::get(Builder.mInt32Ty, Log2_32(CS.packFactor[D])), "",
          Before);
      Value *Offset = Builder.createBinaryOp(
          Instruction::LShr, CS.RawLocalIds[D],
          ConstantInt::get(Builder.mInt32Ty, Log2_32(CS.workGroupSize[D])), "", Before);
      Id = Builder.createBinaryOp(Instruction::Add, First, Offset, "", Before);
    }
    CS.GroupIds[D] = Id;
  }
  storeTriple(Builder, CS.GroupIds, Destination, "gl_WorkGroupID", Before);
}

// Needs LocalIds and SizeValues to be filled already. In a group of 8x4x2 the local id (3, 2, 1)
// gives (1 * 4 + 2) * 8 + 3 = 51. The result is kept and reused.
static Value *computeLocalIndex(CodeGenHelper &Builder, Instruction *Before) {
  ComputeRecord &CS = *Builder.mCSData;
  if (CS.LocalIndex)
    return CS.LocalIndex;
  auto Op = [&](Instruction::BinaryOps Code, Value *L, Value *R) {
    return Builder.createBinaryOp(Code, L, R, "", Before);
  };
  Value *Rows =
      Op(Instruction::Add, Op(Instruction::Mul, CS.LocalIds[2], CS.SizeValues[1]), CS.LocalIds[1]);
  return CS.LocalIndex =
             Op(Instruction::Add, Op(Instruction::Mul, Rows, CS.SizeValues[0]), CS.LocalIds[0]);
}

/// The number of the invocation in its subgroup.
static Value *computeSubgroupInvocationID(CodeGenHelper &Builder, Instruction *Before) {
  ComputeRecord &CS = *Builder.mCSData;
  if (!CS.SubgroupInvocationID) {
    emitDisableTiledWorkItemRasterization(Builder);
    Value *Index =
        Builder.callIntrinsic(zgpu::Intrinsic::zgpu_get_fiber_index_in_wg, {}, {}, Before);
    // Masking replaces a remainder and needs a subgroup size that is a power of two. With 64,
    // invocation 70 of the group is number 6 in its subgroup.
    CS.SubgroupInvocationID = Builder.createBinaryOp(
        Instruction::And, Index, ConstantInt::get(Builder.mInt32Ty, getSubgroupSize(Builder) - 1),
        "", Before);
  }
  return CS.SubgroupInvocationID;
}

// Rounds up, so that a last subgroup which is only partly filled counts too.
static Value *computeNumSubgroups(CodeGenHelper &Builder, Instruction *Before) {
  ComputeRecord &CS = *Builder.mCSData;
  uint32_t Size = getSubgroupSize(Builder);
  auto Op = [&](Instruction::BinaryOps Code, Value *L, Value *R) {
    return Builder.createBinaryOp(Code, L, R, "", Before);
  };
  // The product is widened to 64 bits before the division. With literal sizes the answer is a
  // constant: 100 threads in subgroups of 64 give 2.
  uint64_t Literal = uint64_t(CS.workGroupSize[0]) * CS.workGroupSize[1] * CS.workGroupSize[2];
  if (all_of(CS.workGroupSizeIds, [](uint32_t Id) { return Id == ~0u; }))
    return ConstantInt::get(Builder.mInt32Ty, divideCeil(Literal, Size));
  // This path reads SizeValues, so computeSizes must have run. Adding Size - 1 before the shift
  // does the rounding: (100 + 63) >> 6 = 2, the same as the literal path gives.
  Value *Threads = Op(Instruction::Mul, Op(Instruction::Mul, CS.SizeValues[0], CS.SizeValues[1]),
                      CS.SizeValues[2]);
  Value *Rounded = Op(Instruction::Add, Threads, ConstantInt::get(Builder.mInt32Ty, Size - 1));
  return Op(Instruction::LShr, Rounded, ConstantInt::get(Builder.mInt32Ty, Log2_32(Size)));
}

//===----------------------------------------------------------------------===//
// The built-in variables
//===----------------------------------------------------------------------===//

void generateComputeBuiltin(CodeGenHelper &Builder, unsigned Qualifier, GlobalVariable *GV,
                            Instruction *Before, bool WithSizes) {
  // The order here matters: sizes come first, then local ids, then group ids, and the switch
  // combines what they left in CS. A caller that passes false for WithSizes must have the sizes
  // computed already if the built-in needs them.
  ComputeRecord &CS = *Builder.mCSData;
  // computeGroupIds loads this constant when the driver packs groups, so it has to exist before
  // then. The lookup keeps a second built-in from declaring it again.
  if (usesPackedIds(Builder) && !Builder.getModule()->getGlobalVariable(
                                    getNamedConstantName(NamedConstant::SmallWGPackFactor))) {
    SymbolType Ty(ST_UVEC2 + 1, EvpqHigh, false, EvqUniform, 0);
    Ty.basicType = BasicType::UInt;
    declareWithOperand(
        Builder, getOrCreateNamedConstantSymbol(Builder, NamedConstant::SmallWGPackFactor, Ty),
        Builder.mInt32Ty, nullptr, TypeFlag::Unsigned);
  }
  // These range tests rely on the qualifiers of the masks, and those of the other subgroup
  // variables, standing next to each other in their enumeration.
  bool IsMask = Qualifier >= EvqSubgroupEqMask && Qualifier <= EvqSubgroupLtMask;
  if (IsMask || (Qualifier >= EvqSubgroupInvocationID && Qualifier <= EvqNumSubgroups))
    emitDisableTiledWorkItemRasterization(Builder);
  if (WithSizes)
    computeSizes(Builder, Before);

  bool NeedsIndex = Qualifier == EvqLocalInvocationIndex;
  bool IsPacked = any_of(CS.packFactor, [](uint32_t Factor) { return Factor != 1; });
  // A packed group id needs the raw local ids, so asking for the group id alone also computes
  // those. The destination is passed only when the local id is itself the variable asked for.
  if (Qualifier == EvqLocalInvocationID || Qualifier == EvqGlobalInvocationID || NeedsIndex ||
      (Qualifier == EvqWorkGroupID && IsPacked))
    computeLocalIds(Builder, Qualifier == EvqLocalInvocationID ? GV : nullptr, Before);
  if (Qualifier == EvqWorkGroupID || Qualifier == EvqGlobalInvocationID)
    computeGroupIds(Builder, Qualifier == EvqWorkGroupID ? GV : nullptr, Before);

  Value *Result = nullptr;
  switch (Qualifier) {
  // A group id of 2, a size of 8 and a local id of 3 give 2 * 8 + 3 = 19 in that dimension.
  case EvqGlobalInvocationID: {
    Value *Ids[3];
    for (unsigned D = 0; D < 3; ++D)
      Ids[D] = Builder.createBinaryOp(
          Instruction::Add,
          Builder.createBinaryOp(Instruction::Mul, CS.GroupIds[D], CS.SizeValues[D], "", Before),
          CS.LocalIds[D], "", Before);
    storeTriple(Builder, Ids, GV, "", Before);
    break;
  }
  case EvqLocalInvocationIndex:
    Result = computeLocalIndex(Builder, Before);
    break;
  case EvqSubgroupInvocationID:
    Result = computeSubgroupInvocationID(Builder, Before);
    break;
  case EvqSubgroupID:
    // The quotient that goes with the mask in computeSubgroupInvocationID: for a subgroup size of
    // 64, invocation 70 is in subgroup 70 >> 6 = 1.
    Result = Builder.createBinaryOp(
        Instruction::LShr,
        Builder.callIntrinsic(zgpu::Intrinsic::zgpu_get_fiber_index_in_wg, {}, {}, Before),
        ConstantInt::get(Builder.mInt32Ty, Log2_32(getSubgroupSize(Builder))), "", Before);
    break;
  case EvqNumSubgroups:
    Result = computeNumSubgroups(Builder, Before);
    break;
  case EvqNumWorkGroups:
    // Task and mesh shaders get the counts from semantics, and the helper stores them itself.
    // Compute shaders read them from a named constant.
    if (Builder.mShaderType != ZGLC_SHADERTYPE_Compute)
      storeNumWorkGroupsFromSemantics(Builder, GV, Builder.mShaderType == ZGLC_SHADERTYPE_Task);
    else
      Builder.createStore(loadNamedConstant(Builder, NamedConstant::GLComputeNumWorkGroups, Before),
                          GV, Before);
    break;
  default:
    // Local id and group id also arrive here, but they were stored above and leave Result null.
    if (IsMask)
      Result = generateSubgroupMask(Builder, computeSubgroupInvocationID(Builder, Before),
                                    getSubgroupSize(Builder), Before, Qualifier);
  }
  // Cases that stored their variable themselves leave Result null, so nothing is written twice.
  if (Result)
    storeScalar(Builder, Result, GV, Before);

  static constexpr StringLiteral Flags[] = {ModuleName::WorkgroupCountLimitX,
                                            ModuleName::WorkgroupCountLimitY,
                                            ModuleName::WorkgroupCountLimitZ};
  // This runs for every built-in variable. setModuleFlag replaces a flag of the same name, so
  // repeated calls leave one entry per dimension.
  for (unsigned D = 0; D < 3; ++D)
    Builder.getModule()->setModuleFlag(
        Module::Error, Flags[D],
        ConstantAsMetadata::get(
            ConstantInt::get(Builder.mInt32Ty, Builder.getShaderLimit(WorkGroupCountLimit + D))));
}

/// Stores a number into a variable that may have 16 bits.
void storeScalar(CodeGenHelper &Builder, Value *V, GlobalVariable *GV, Instruction *Before) {
  // An integer of another width is cut or extended with zeros, which fits these numbers because
  // they are never negative. Variables of other types, such as vectors, are stored as they are, so
  // V must already match them.
  Type *Ty = GV->getValueType();
  if (V->getType() != Ty && Ty->isIntegerTy())
    V = Builder.createCast(V->getType()->getIntegerBitWidth() > Ty->getIntegerBitWidth()
                               ? Instruction::Trunc
                               : Instruction::ZExt,
                           V, Ty, 0, "", Before);
  Builder.createStore(V, GV, Before);
}

//===----------------------------------------------------------------------===//
// Subgroups
//===----------------------------------------------------------------------===//

Value *generateSubgroupMask(CodeGenHelper &Builder, Value *Id, uint32_t SubgroupSize,
                            Instruction *Before, unsigned Qualifier) {
  assert((SubgroupSize == 16 || SubgroupSize == 32 || SubgroupSize == 64 || SubgroupSize == 128) &&
         "Invalid subgroup Size Specified ");
  assert(Id && "ID is null");
  Type *Ty = Id->getType();
  // The mask with only the invocation's own bit is the one case that doesn't depend on the
  // subgroup size.
  if (Qualifier == EvqSubgroupEqMask)
    return Builder.callIntrinsic(zgpu::Intrinsic::zgpu_subgroup_builtin_eqmask, Ty, Id, Before);
  // The order must follow the qualifiers from EvqSubgroupGeMask on, because the table is indexed
  // by the distance from it. Changing the enumeration means changing this table as well.
  static constexpr unsigned IDs[] = {
      zgpu::Intrinsic::zgpu_subgroup_builtin_Gemask, zgpu::Intrinsic::zgpu_subgroup_builtin_Gtmask,
      zgpu::Intrinsic::zgpu_subgroup_builtin_Lemask, zgpu::Intrinsic::zgpu_subgroup_builtin_Ltmask};
  assert(Qualifier > EvqSubgroupEqMask && Qualifier <= EvqSubgroupLtMask &&
         "incorrect Builtin Mask specified");
  return Builder.callIntrinsic(IDs[Qualifier - EvqSubgroupGeMask], {Ty, Builder.mInt16Ty},
                               {Id, ConstantInt::get(Builder.mInt16Ty, SubgroupSize)}, Before);
}

/// The invocations of a subgroup take turns: each reads the subgroup's counter and advances it.
Value *generateElectedSequence(CodeGenHelper &Builder, Constant *Start, Instruction::BinaryOps Op,
                               Value *Step, Instruction *Before) {
  // Each invocation gets the counter as it was before its own step. With Add and steps of 5, 3 and
  // 2, taken in that order, they get 0, 5 and 8. Which invocation goes first is left to the
  // election.
  Type *Ty = Start->getType();
  // One counter is shared by the subgroup through the uniform registers. A new variable is made at
  // each call, so separate sequences don't count on from one another.
  auto *Counter = new GlobalVariable(*Builder.getModule(), Ty, false, GlobalValue::InternalLinkage,
                                     Constant::getNullValue(Ty), "ugpr", nullptr,
                                     GlobalValue::NotThreadLocal, AddressSpace::UGPR);
  // These belong to a single invocation and have to outlive the passes of the loop, hence stack
  // slots in the entry block.
  AllocaInst *Mine = Builder.createEntryAlloca(Ty),
             *Done = Builder.createEntryAlloca(Builder.mInt1Ty);
  auto Synchronize = [&](Instruction *Place) {
    Builder.callIntrinsic(
        zgpu::Intrinsic::zgpu_sub_group_barrier, {},
        {Builder.mConstI32One, ConstantInt::get(Builder.mInt32Ty, AddressSpace::UGPR)}, Place);
  };
  Builder.createStore(Start, Mine, Before);
  Builder.createStore(ConstantInt::getFalse(Builder.getContext()), Done, Before);
  // The counter is cleared before the barrier, so that the first one elected doesn't read it ahead
  // of the reset.
  Builder.createStore(Constant::getNullValue(Ty), Counter, Before);
  Synchronize(Before);

  // Before and what follows it move to Tail. The split ends Head with a branch to Tail, which is
  // then redirected into the loop.
  BasicBlock *Head = Before->getParent();
  BasicBlock *Tail = Head->splitBasicBlock(Before->getIterator());
  BasicBlock *Blocks[4];
  for (BasicBlock *&Block : Blocks)
    Block = BasicBlock::Create(Builder.getContext(), "", Tail->getParent(), Tail);
  // Elect picks one invocation for Turn and sends the others straight to Check. From there, those
  // that have had their turn leave for Finish and the rest go back to Elect.
  auto [Elect, Turn, Check, Finish] = Blocks;
  Head->getTerminator()->setSuccessor(0, Elect);

  BasicBlock *Current = Builder.getCurrentBlock();
  Builder.setInsertBlock(Elect);
  Builder.createCondBranch(Elect, Turn, Check,
                           Builder.callIntrinsic(zgpu::Intrinsic::zgpu_getone, {}, {}));
  Builder.setInsertBlock(Turn);
  Value *Taken = Builder.createLoad(Counter);
  // The old value is kept before the counter advances; swapping the two would make the result
  // include the invocation's own step.
  Builder.createStore(Taken, Mine);
  Builder.createStore(Builder.createBinaryOp(Op, Taken, Step), Counter);
  // Without this mark the invocation would be elected again and the loop wouldn't end.
  Builder.createStore(ConstantInt::getTrue(Builder.getContext()), Done);
  Builder.createBranch(Check);
  Builder.setInsertBlock(Check);
  // The elected invocation and the waiting ones meet here, so the next one elected reads the
  // advanced counter.
  Synchronize(nullptr);
  Builder.createCondBranch(Check, Finish, Elect, Builder.createLoad(Done, "bsel_val"));
  Builder.setInsertBlock(Finish);
  Synchronize(nullptr);
  // Finish is the only way into Tail, so the loaded value can be used anywhere after the sequence.
  Value *Result = Builder.createLoad(Mine);
  Builder.createBranch(Tail);
  // If the builder was working in Head, its place is now after the split and it must go on in
  // Tail. Any other block is simply restored.
  Builder.setInsertBlock(Current == Head ? Tail : Current);
  return Result;
}

} // namespace zcc
