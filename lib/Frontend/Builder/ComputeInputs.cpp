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
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BuiltInQualifiers.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "llvm/IR/MDBuilder.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {
/// Numbers of named constants.
enum : unsigned { NumWorkGroups = 38, WorkgroupIDBase = 54, SmallWGPackFactor = 74 };
} // namespace

//===----------------------------------------------------------------------===//
// Packing of small work groups
//===----------------------------------------------------------------------===//

void CodeGenHelper::setupWorkgroupPacking(SymbolManager &Symbols) {
  ComputeRecord &CS = *mCSData;
  constexpr uint32_t WaveSize = 64;
  // A size that the driver may change could no longer be packed.
  bool HasSpecializedSize = any_of(CS.workGroupSizeIds, [](uint32_t Id) { return Id != ~0u; });
  uint64_t Threads = 1;
  for (uint32_t Size : CS.workGroupSize) {
    if (!isPowerOf2_32(Size))
      return;
    Threads = std::min<uint64_t>(Threads * Size, WaveSize); // SPIR-V can name any size
  }
  if (IsVulkan || HasSpecializedSize || Threads > WaveSize / 2 ||
      getTargetFeatures().getValue(ChipValue::ZV_FULL_PRECISION_WAVE_SIZE) != int(WaveSize))
    return;
  uint32_t Factor = WaveSize / Threads;
  uint64_t SharedBytes = 0;
  for (const auto &Sym : Symbols.getAllSymbols())
    if (Sym->category == LGT_SHARED)
      SharedBytes += Sym->type.getSize();
  if (SharedBytes * Factor > getTargetFeatures().getUnsignedValue(ChipValue::ZV_SHARED_MEM_BYTES))
    return;
  CS.packFactor[1] = Factor;
  getModule()->getOrInsertNamedMetadata(ModuleName::EnableWgPackingGl);
}

/// Do the ids come from a driver that may pack work groups itself?
bool CodeGenHelper::usesPackedIds() const {
  return Data.GLAPIType == 1 && Data.EnablePackSmallWorkGroup;
}

//===----------------------------------------------------------------------===//
// Sizes, local ids, group ids
//===----------------------------------------------------------------------===//

/// A call whose result is below Limit.
static void setRange(CallInst *Call, uint64_t Limit) {
  unsigned Width = Call->getType()->getIntegerBitWidth();
  if (Limit && (Width == 64 || Limit < 1ull << Width))
    Call->setMetadata(
        LLVMContext::MD_range,
        MDBuilder(Call->getContext()).createRange(APInt(Width, 0), APInt(Width, Limit)));
}

void CodeGenHelper::addCountNode(StringRef List, ArrayRef<uint32_t> Numbers) {
  SmallVector<Metadata *, 4> Operands;
  for (uint32_t Number : Numbers)
    Operands.push_back(ConstantAsMetadata::get(ConstantInt::get(mInt32Ty, Number)));
  getModule()->getOrInsertNamedMetadata(List)->addOperand(MDNode::get(getContext(), Operands));
}

void CodeGenHelper::computeSizes(Instruction *Before) {
  ComputeRecord &CS = *mCSData;
  if (CS.SizeValues[0])
    return;
  bool AreLiteral = true;
  for (unsigned D = 0; D < 3; ++D) {
    Constant *Size = ConstantInt::get(mInt32Ty, CS.workGroupSize[D]);
    CS.SizeValues[D] = Size;
    if (CS.workGroupSizeIds[D] == ~0u)
      continue;
    AreLiteral = false;
    mHasSpecConst = true;
    CS.SizeValues[D] = createSpecConstQuery(CS.workGroupSizeIds[D], Size, Before);
  }
  if (AreLiteral) {
    if (mShaderType != ZGLC_SHADERTYPE_Compute)
      addCountNode(ModuleName::WorkgroupNumThreads, CS.workGroupSize);
    addCountNode(ModuleName::WorkgroupSize,
                 CS.workGroupSize[0] * CS.workGroupSize[1] * CS.workGroupSize[2]);
  }
  callIntrinsic(zgpu::Intrinsic::opencl_reqd_work_group_size, {}, CS.SizeValues, Before);
}

/// Three values as one, which goes to Destination or to the variable of this name.
void CodeGenHelper::storeTriple(Value *const (&V)[3], GlobalVariable *Destination, StringRef Name,
                                Instruction *Before) {
  if (!Destination)
    Destination = cast<GlobalVariable>(getModule()->getOrInsertGlobal(Name, mInt32x3Ty));
  auto *Ty = cast<FixedVectorType>(Destination->getValueType());
  Value *Vector = UndefValue::get(Ty);
  for (unsigned I = 0; I < 3; ++I) {
    Value *Component = V[I];
    if (Component->getType() != Ty->getElementType())
      Component = createCast(Instruction::Trunc, Component, Ty->getElementType(), 0, "", Before);
    Vector = insertElementAt(Vector, Component, I, Before);
  }
  createStore(Vector, Destination, Before);
}

void CodeGenHelper::computeLocalIds(GlobalVariable *Destination, Instruction *Before) {
  ComputeRecord &CS = *mCSData;
  if (!CS.LocalIds[0]) {
    bool IsPacked = usesPackedIds();
    unsigned ID =
        IsPacked ? zgpu::Intrinsic::zgpu_get_packed_local_id : zgpu::Intrinsic::opencl_get_local_id;
    for (unsigned D = 0; D < 3; ++D) {
      bool IsLiteral = CS.workGroupSizeIds[D] == ~0u;
      uint32_t Size = CS.workGroupSize[D], Factor = CS.packFactor[D];
      if (Factor == 1 && !IsPacked && IsLiteral && Size == 1) {
        CS.LocalIds[D] = CS.RawLocalIds[D] = mConstI32Zero;
        continue;
      }
      CallInst *Raw = callIntrinsic(ID, {}, ConstantInt::get(mInt32Ty, D), Before);
      if (IsLiteral)
        setRange(Raw, uint64_t(Size) * Factor);
      CS.LocalIds[D] = CS.RawLocalIds[D] = Raw;
      if (Factor != 1)
        CS.LocalIds[D] = Size == 1
                             ? static_cast<Value *>(mConstI32Zero)
                             : createBinaryOp(Instruction::And, Raw,
                                              ConstantInt::get(mInt32Ty, Size - 1), "", Before);
    }
    storeTriple(CS.LocalIds, Destination, "gl_LocalInvocationID", Before);
  } else if (Destination) {
    storeTriple(CS.LocalIds, Destination, "", Before);
  }
}

void CodeGenHelper::computeGroupIds(GlobalVariable *Destination, Instruction *Before) {
  ComputeRecord &CS = *mCSData;
  if (CS.GroupIds[0]) {
    if (Destination)
      storeTriple(CS.GroupIds, Destination, "", Before);
    return;
  }
  bool IsMesh = mShaderType != ZGLC_SHADERTYPE_Compute, IsPacked = !IsMesh && usesPackedIds();
  Value *Base = nullptr, *PackShifts = nullptr;
  if (findNamedConstantSymbol(WorkgroupIDBase) &&
      getModule()->getGlobalVariable(getNamedConstantName(WorkgroupIDBase)))
    Base = loadNamedConstant(WorkgroupIDBase, Before);
  if (IsPacked)
    PackShifts = loadNamedConstant(SmallWGPackFactor, Before);

  for (unsigned D = 0; D < 3; ++D) {
    Value *Dimension = ConstantInt::get(mInt32Ty, D);
    CallInst *Call;
    if (IsMesh)
      Call = callIntrinsic(zgpu::Intrinsic::zgpu_get_mesh_global_group_id, {},
                           {getSemanticValue(226), Dimension}, Before);
    else if (IsPacked)
      Call = callIntrinsic(zgpu::Intrinsic::zgpu_get_packed_group_id, {},
                           {Dimension, createExtractElement(PackShifts, D, Before)}, Before);
    else
      Call = callIntrinsic(zgpu::Intrinsic::opencl_get_group_id, {}, Dimension, Before);
    setRange(Call, getShaderLimit(WorkGroupCountWord + D));
    Value *Id = Call;
    if (Base)
      Id = createBinaryOp(Instruction::Add, Id, createExtractElement(Base, D, Before), "", Before);
    if (CS.packFactor[D] != 1 && !IsMesh) {
      Value *First = createBinaryOp(
          Instruction::Shl, Id, ConstantInt::get(mInt32Ty, Log2_32(CS.packFactor[D])), "", Before);
      Value *Offset =
          createBinaryOp(Instruction::LShr, CS.RawLocalIds[D],
                         ConstantInt::get(mInt32Ty, Log2_32(CS.workGroupSize[D])), "", Before);
      Id = createBinaryOp(Instruction::Add, First, Offset, "", Before);
    }
    CS.GroupIds[D] = Id;
  }
  storeTriple(CS.GroupIds, Destination, "gl_WorkGroupID", Before);
}

Value *CodeGenHelper::computeLocalIndex(Instruction *Before) {
  ComputeRecord &CS = *mCSData;
  if (CS.LocalIndex)
    return CS.LocalIndex;
  auto Op = [&](Instruction::BinaryOps Code, Value *L, Value *R) {
    return createBinaryOp(Code, L, R, "", Before);
  };
  Value *Rows =
      Op(Instruction::Add, Op(Instruction::Mul, CS.LocalIds[2], CS.SizeValues[1]), CS.LocalIds[1]);
  return CS.LocalIndex =
             Op(Instruction::Add, Op(Instruction::Mul, Rows, CS.SizeValues[0]), CS.LocalIds[0]);
}

/// The number of the invocation in its subgroup.
Value *CodeGenHelper::computeSubgroupInvocationID(Instruction *Before) {
  ComputeRecord &CS = *mCSData;
  if (!CS.SubgroupInvocationID) {
    emitDisableTiledWorkItemRasterization();
    Value *Index = callIntrinsic(zgpu::Intrinsic::zgpu_get_fiber_index_in_wg, {}, {}, Before);
    CS.SubgroupInvocationID = createBinaryOp(
        Instruction::And, Index, ConstantInt::get(mInt32Ty, getSubgroupSize() - 1), "", Before);
  }
  return CS.SubgroupInvocationID;
}

Value *CodeGenHelper::computeNumSubgroups(Instruction *Before) {
  ComputeRecord &CS = *mCSData;
  uint32_t Size = getSubgroupSize();
  auto Op = [&](Instruction::BinaryOps Code, Value *L, Value *R) {
    return createBinaryOp(Code, L, R, "", Before);
  };
  uint64_t Literal = uint64_t(CS.workGroupSize[0]) * CS.workGroupSize[1] * CS.workGroupSize[2];
  if (all_of(CS.workGroupSizeIds, [](uint32_t Id) { return Id == ~0u; }))
    return ConstantInt::get(mInt32Ty, divideCeil(Literal, Size));
  Value *Threads = Op(Instruction::Mul, Op(Instruction::Mul, CS.SizeValues[0], CS.SizeValues[1]),
                      CS.SizeValues[2]);
  Value *Rounded = Op(Instruction::Add, Threads, ConstantInt::get(mInt32Ty, Size - 1));
  return Op(Instruction::LShr, Rounded, ConstantInt::get(mInt32Ty, Log2_32(Size)));
}

//===----------------------------------------------------------------------===//
// The built-in variables
//===----------------------------------------------------------------------===//

void CodeGenHelper::generateComputeBuiltin(unsigned Qualifier, GlobalVariable *GV,
                                           Instruction *Before, bool WithSizes) {
  ComputeRecord &CS = *mCSData;
  if (usesPackedIds() && !getModule()->getGlobalVariable(getNamedConstantName(SmallWGPackFactor))) {
    SymbolType Ty(ST_UVEC2 + 1, EvpqHigh, false, EvqUniform, 0);
    Ty.basicType = BasicType::UInt;
    declareWithOperand(getOrCreateNamedConstantSymbol(SmallWGPackFactor, Ty), mInt32Ty, nullptr,
                       TypeFlag::Unsigned);
  }
  bool IsMask = Qualifier >= EvqSubgroupEqMask && Qualifier <= EvqSubgroupLtMask;
  if (IsMask || (Qualifier >= EvqSubgroupInvocationID && Qualifier <= EvqNumSubgroups))
    emitDisableTiledWorkItemRasterization();
  if (WithSizes)
    computeSizes(Before);

  bool NeedsIndex = Qualifier == EvqLocalInvocationIndex;
  bool IsPacked = any_of(CS.packFactor, [](uint32_t Factor) { return Factor != 1; });
  if (Qualifier == EvqLocalInvocationID || Qualifier == EvqGlobalInvocationID || NeedsIndex ||
      (Qualifier == EvqWorkGroupID && IsPacked))
    computeLocalIds(Qualifier == EvqLocalInvocationID ? GV : nullptr, Before);
  if (Qualifier == EvqWorkGroupID || Qualifier == EvqGlobalInvocationID)
    computeGroupIds(Qualifier == EvqWorkGroupID ? GV : nullptr, Before);

  Value *Result = nullptr;
  switch (Qualifier) {
  case EvqGlobalInvocationID: {
    Value *Ids[3];
    for (unsigned D = 0; D < 3; ++D)
      Ids[D] = createBinaryOp(
          Instruction::Add,
          createBinaryOp(Instruction::Mul, CS.GroupIds[D], CS.SizeValues[D], "", Before),
          CS.LocalIds[D], "", Before);
    storeTriple(Ids, GV, "", Before);
    break;
  }
  case EvqLocalInvocationIndex:
    Result = computeLocalIndex(Before);
    break;
  case EvqSubgroupInvocationID:
    Result = computeSubgroupInvocationID(Before);
    break;
  case EvqSubgroupID:
    Result =
        createBinaryOp(Instruction::LShr,
                       callIntrinsic(zgpu::Intrinsic::zgpu_get_fiber_index_in_wg, {}, {}, Before),
                       ConstantInt::get(mInt32Ty, Log2_32(getSubgroupSize())), "", Before);
    break;
  case EvqNumSubgroups:
    Result = computeNumSubgroups(Before);
    break;
  case EvqNumWorkGroups:
    if (mShaderType != ZGLC_SHADERTYPE_Compute)
      storeNumWorkGroupsFromSemantics(GV, mShaderType == ZGLC_SHADERTYPE_Task);
    else
      createStore(loadNamedConstant(NumWorkGroups, Before), GV, Before);
    break;
  default:
    if (IsMask)
      Result = generateSubgroupMask(computeSubgroupInvocationID(Before), getSubgroupSize(), Before,
                                    Qualifier);
  }
  if (Result)
    storeScalar(Result, GV, Before);

  static constexpr const char *Flags[] = {"llvm.workgroup_count_limit_x",
                                          "llvm.workgroup_count_limit_y",
                                          "llvm.workgroup_count_limit_z"};
  for (unsigned D = 0; D < 3; ++D)
    getModule()->setModuleFlag(Module::Error, Flags[D],
                               ConstantAsMetadata::get(ConstantInt::get(
                                   mInt32Ty, getShaderLimit(WorkGroupCountWord + D))));
}

/// Stores a number into a variable that may have 16 bits.
void CodeGenHelper::storeScalar(Value *V, GlobalVariable *GV, Instruction *Before) {
  Type *Ty = GV->getValueType();
  if (V->getType() != Ty && Ty->isIntegerTy())
    V = createCast(V->getType()->getIntegerBitWidth() > Ty->getIntegerBitWidth()
                       ? Instruction::Trunc
                       : Instruction::ZExt,
                   V, Ty, 0, "", Before);
  createStore(V, GV, Before);
}

//===----------------------------------------------------------------------===//
// Subgroups
//===----------------------------------------------------------------------===//

Value *CodeGenHelper::generateSubgroupMask(Value *Id, uint32_t SubgroupSize, Instruction *Before,
                                           unsigned Qualifier) {
  assert((SubgroupSize == 16 || SubgroupSize == 32 || SubgroupSize == 64 || SubgroupSize == 128) &&
         "Invalid subgroup Size Specified ");
  assert(Id && "ID is null");
  Type *Ty = Id->getType();
  if (Qualifier == EvqSubgroupEqMask)
    return callIntrinsic(zgpu::Intrinsic::zgpu_subgroup_builtin_eqmask, Ty, Id, Before);
  static constexpr unsigned IDs[] = {
      zgpu::Intrinsic::zgpu_subgroup_builtin_Gemask, zgpu::Intrinsic::zgpu_subgroup_builtin_Gtmask,
      zgpu::Intrinsic::zgpu_subgroup_builtin_Lemask, zgpu::Intrinsic::zgpu_subgroup_builtin_Ltmask};
  assert(Qualifier > EvqSubgroupEqMask && Qualifier <= EvqSubgroupLtMask &&
         "incorrect Builtin Mask specified");
  return callIntrinsic(IDs[Qualifier - EvqSubgroupGeMask], {Ty, mInt16Ty},
                       {Id, ConstantInt::get(mInt16Ty, SubgroupSize)}, Before);
}

/// The invocations of a subgroup take turns: each reads the subgroup's counter and advances it.
Value *CodeGenHelper::generateElectedSequence(Constant *Start, Instruction::BinaryOps Op,
                                              Value *Step, Instruction *Before) {
  Type *Ty = Start->getType();
  auto *Counter = new GlobalVariable(*getModule(), Ty, false, GlobalValue::InternalLinkage,
                                     Constant::getNullValue(Ty), "ugpr", nullptr,
                                     GlobalValue::NotThreadLocal, AddressSpace::UGPR);
  AllocaInst *Mine = createEntryAlloca(Ty), *Done = createEntryAlloca(mInt1Ty);
  auto Synchronize = [&](Instruction *Place) {
    callIntrinsic(zgpu::Intrinsic::zgpu_sub_group_barrier, {},
                  {mConstI32One, ConstantInt::get(mInt32Ty, AddressSpace::UGPR)}, Place);
  };
  createStore(Start, Mine, Before);
  createStore(ConstantInt::getFalse(getContext()), Done, Before);
  createStore(Constant::getNullValue(Ty), Counter, Before);
  Synchronize(Before);

  BasicBlock *Head = Before->getParent();
  BasicBlock *Tail = Head->splitBasicBlock(Before->getIterator());
  BasicBlock *Blocks[4];
  for (BasicBlock *&Block : Blocks)
    Block = BasicBlock::Create(getContext(), "", Tail->getParent(), Tail);
  auto [Elect, Turn, Check, Finish] = Blocks;
  Head->getTerminator()->setSuccessor(0, Elect);

  BasicBlock *Current = getCurrentBlock();
  setInsertBlock(Elect);
  createCondBranch(Elect, Turn, Check, callIntrinsic(zgpu::Intrinsic::zgpu_getone, {}, {}));
  setInsertBlock(Turn);
  Value *Taken = createLoad(Counter);
  createStore(Taken, Mine);
  createStore(createBinaryOp(Op, Taken, Step), Counter);
  createStore(ConstantInt::getTrue(getContext()), Done);
  createBranch(Check);
  setInsertBlock(Check);
  Synchronize(nullptr);
  createCondBranch(Check, Finish, Elect, createLoad(Done, "bsel_val"));
  setInsertBlock(Finish);
  Synchronize(nullptr);
  Value *Result = createLoad(Mine);
  createBranch(Tail);
  setInsertBlock(Current == Head ? Tail : Current);
  return Result;
}

} // namespace zcc
