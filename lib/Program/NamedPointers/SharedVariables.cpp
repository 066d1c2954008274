//===- SharedVariables.cpp - Memory that a work group shares ----------------===//

#include "Program/NamedPointers/SharedVariables.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/TargetTriple.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "Symbols/NamedConstants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using zgpu::ChipValue;
namespace AddressSpace = zgpu::AddressSpace;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

// When this is off, place() puts every variable into global memory.
static cl::opt<bool> SharedToLocal("enable-shared-to-local", cl::init(true), cl::Hidden,
                                   cl::desc("Enable promote shared variable to local mem"));

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

SharedVariables::SharedVariables(LoweringState &State, ConstantBuffers &Constants)
    : State(State), Constants(Constants) {
  // Other shaders get no places and empty regions, so finish() has nothing to do for them.
  if (!State.IsComputeLike)
    return;
  // Places begin behind the local memory that the module already claims, plus what is reserved for
  // matrices. With 256 bytes used and 2048 reserved, the first variable starts at 2304 or later.
  LocalLimit = zgpu::getChipValue(ChipValue::ZV_SHARED_MEM_BYTES);
  readNamedMDInteger(State.M, ModuleName::LocalScratchMemUsed, LocalUsed);
  uint32_t Reserved = 0;
  if (readNamedMDInteger(State.M, ModuleName::Reserve2kLmForCoopMat, Reserved))
    LocalUsed += Reserved;
  // Vulkan reads the pack factors at run time from a named constant, so that constant must exist.
  // OpenGL ES has a fixed number of rows in the metadata, and 1 means that nothing is packed.
  const NamedMDNode *Factors = State.M.getNamedMetadata(ModuleName::SmallWorkgroupuPackfactor);
  if (State.Options.IsVulkan)
    IsPacked = State.M.getNamedGlobal(getNamedConstantName(NamedConstant::SmallWGPackFactor)) &&
               (State.Options.PackSmallWorkGroups || Factors);
  else if (Factors && Factors->getNumOperands())
    PackedRows = zgpu::getIntOperand(Factors->getOperand(0), 1).value_or(1);

  // A MapVector keeps the order of insertion, so the offsets don't depend on the addresses of the
  // variables and are the same in each run.
  MapVector<GlobalVariable *, SmallVector<Instruction *, 4>> Accesses;
  for (Function &F : State.M)
    for (Instruction &I : instructions(F))
      if (Value *Pointer = getAccessedPointer(&I)) {
        // No single variable can be named for these pointers. They are kept for finish(), which
        // limits them when the shader is untrusted.
        if (Pointer->getType()->getPointerAddressSpace() == AddressSpace::Local)
          ByPointer.push_back(&I);
        else if (GlobalVariable *Variable = State.getBase(Pointer);
                 Variable && State.isShared(Variable))
          Accesses[Variable].push_back(&I);
      }

  // Two passes over the same map: variables without zeros are placed first, so the rest form one
  // gapless region in each memory. An untrusted shader has all its accessed variables cleared,
  // which leaves the first pass empty.
  SmallPtrSet<GlobalVariable *, 8> Zeroed;
  if (const NamedMDNode *List = State.M.getNamedMetadata(ModuleName::ZeroiinitializedSymbol))
    for (const MDNode *Node : List->operands())
      if (auto *Variable = zgpu::getListedVariable(Node))
        Zeroed.insert(Variable);
  if (State.Options.IsUntrusted)
    for (const auto &Variable : Accesses)
      Zeroed.insert(Variable.first);
  for (auto &[Variable, Users] : Accesses)
    if (!Zeroed.contains(Variable))
      place(Variable, canBe16Bit(Variable, Users));
  if (Zeroed.empty())
    return;

  // Whole words are cleared.
  LocalZeros.Start = LocalUsed = alignTo(LocalUsed, 4);
  // Both ends are rounded to words since clear() stores no less than four bytes. If 6 bytes are
  // used, the region starts at 8; three numbers of 16 bits end at 14, and the region ends at 16.
  GlobalZeros.Start = GlobalUsed = alignTo(GlobalUsed, 4);
  for (auto &[Variable, Users] : Accesses)
    if (Zeroed.contains(Variable))
      place(Variable, canBe16Bit(Variable, Users));
  LocalZeros.End = LocalUsed = alignTo(LocalUsed, 4);
  GlobalZeros.End = GlobalUsed = alignTo(GlobalUsed, 4);
}

/// Only OpenGL ES shaders: nobody else reaches the variable there.
bool SharedVariables::canBe16Bit(GlobalVariable *Variable, ArrayRef<Instruction *> Accesses) const {
  // Arrays of any depth are judged by their innermost element, because every element has to shrink
  // alike.
  Type *Element = Variable->getValueType();
  while (auto *Array = dyn_cast<ArrayType>(Element))
    Element = Array->getElementType();
  if (State.Options.IsVulkan || !Element->isIntegerTy(32))
    return false;
  // Loads don't matter as long as they read whole elements; the stores decide. Each must write a
  // constant that survives sign extension from 16 bits: -1 and 32767 do, 40000 doesn't. Atomics
  // and stores of computed values leave Number null and so keep the full size.
  return all_of(Accesses, [&](const Instruction *I) {
    if (isa<LoadInst>(I))
      return I->getType() == Element;
    auto *Store = dyn_cast<StoreInst>(I);
    auto *Number = Store ? dyn_cast<ConstantInt>(Store->getValueOperand()) : nullptr;
    return Number && Number->getType() == Element && Number->getValue().isSignedIntN(16);
  });
}

// Takes the next free place, local if it fits and global otherwise. A large variable that is sent
// to global memory leaves LocalUsed alone, so a smaller one after it may still fit.
void SharedVariables::place(GlobalVariable *Variable, bool Is16Bit) {
  Type *T = Variable->getValueType();
  uint64_t Size = State.DL.getTypeAllocSize(T);
  Place &Where = Places[Variable];
  // The full size even for halved variables: getPointer() limits the address in terms of the
  // original type, before it is converted.
  Where.Bytes = Size;
  Where.Alignment = State.DL.getABITypeAlign(T);
  LargestAlignment = std::max(LargestAlignment, Where.Alignment);

  // With 20 bytes used, a variable of 16 bytes aligned to 16 starts at 32 and leaves LocalUsed at
  // 48. The sum has 64 bits, so a huge array can't wrap around and seem to fit.
  uint64_t Start = alignTo(LocalUsed, Where.Alignment), LocalSize = Is16Bit ? Size / 2 : Size;
  if (SharedToLocal && Start + LocalSize <= LocalLimit) {
    Where.Is16Bit = Is16Bit;
    Where.Offset = Start;
    LocalUsed = Start + LocalSize;
    return;
  }
  // Is16Bit stays false here, so in global memory the variable keeps its full size, and GlobalUsed
  // grows by Size and not by LocalSize.
  Where.IsLocal = false;
  Where.Offset = alignTo(GlobalUsed, Where.Alignment);
  assert(Where.Offset + Size <= UINT32_MAX && "the shared variables need too much memory");
  GlobalUsed = Where.Offset + Size;
}

std::optional<uint32_t> SharedVariables::getLocalOffset(GlobalVariable *Variable) const {
  // A variable that the constructor saw no access to has no entry, and is treated like one outside
  // of local memory.
  auto It = Places.find(Variable);
  if (It == Places.end() || !It->second.IsLocal)
    return std::nullopt;
  return It->second.Offset;
}

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

/// Which of the groups is it that the hardware runs as one?
Value *SharedVariables::getPackedGroup() {
  IRBuilder<> Builder(State.EntryPoint);
  // In OpenGL ES no factors are loaded, and the intrinsic gets an undefined vector of the same
  // shape.
  Value *Factors = IsPacked ? Constants.loadNamedConstant(NamedConstant::SmallWGPackFactor)
                            : UndefValue::get(FixedVectorType::get(Builder.getInt32Ty(), 3));
  Function *GetId = Intrinsic::getDeclaration(
      &State.M, Intrinsic::zgpu_get_packed_relative_group_id, {Factors->getType()});
  return Builder.CreateCall(GetId, {Factors});
}

// Made once at the entry point, where every access can use it. It needs the final LocalUsed and
// LargestAlignment, so it must not be called before the constructor has placed everything.
Value *SharedVariables::getPackedLocalBase() {
  if ((!IsPacked && PackedRows == 1) || PackedLocalBase)
    return PackedLocalBase;
  Value *Group = getPackedGroup();
  // Work groups lie as far apart as one of them needs.
  IRBuilder<> Builder(State.EntryPoint);
  // With 100 bytes used and a largest alignment of 16, groups are 112 bytes apart and group 3
  // begins at 336. finish() reports the size with the same rounding; the two must agree.
  return PackedLocalBase =
             Builder.CreateMul(Group, Builder.getInt32(alignTo(LocalUsed, LargestAlignment)));
}

// Numbers the work groups of the dispatch one after another and multiplies by the global bytes
// that each needs. With 4 by 3 groups in a plane, group (1, 2, 1) is (1 * 3 + 2) * 4 + 1 = 21; at
// 48 bytes each it begins at 1008.
Value *SharedVariables::getWorkGroupBase() {
  if (WorkGroupBase)
    return WorkGroupBase;
  Value *Counts = Constants.loadNamedConstant(NamedConstant::GLComputeNumWorkGroups);
  Value *Factors =
      IsPacked ? Constants.loadNamedConstant(NamedConstant::SmallWGPackFactor) : nullptr;
  Value *Row = PackedRows == 1 ? nullptr : getPackedGroup();
  IRBuilder<> Builder(State.EntryPoint);
  auto GetGroup = [&](unsigned Dimension) -> Value * {
    Value *Number = Builder.getInt32(Dimension);
    if (!Factors) {
      Value *Group = Builder.CreateCall(
          Intrinsic::getDeclaration(&State.M, Intrinsic::opencl_get_group_id), {Number});
      // The hardware counts stacks of groups, so the row within the stack is added to get the real
      // group: with 4 rows, stack 2 and row 3 give 2 * 4 + 3 = 11.
      if (Dimension == 1 && Row)
        Group = Builder.CreateAdd(Builder.CreateMul(Group, Builder.getInt32(PackedRows)), Row);
      return Group;
    }
    return Builder.CreateCall(
        Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_get_packed_group_id),
        {Number, Builder.CreateExtractElement(Factors, Dimension)});
  };
  // The cast picks the overload that takes an index; a plain 0 could also be a null Value pointer.
  Value *CountX = Builder.CreateExtractElement(Counts, uint64_t(0));
  Value *CountY = Builder.CreateExtractElement(Counts, uint64_t(1));
  Value *Plane = Builder.CreateMul(GetGroup(2), CountY);
  Value *Rows = Builder.CreateMul(Builder.CreateAdd(Plane, GetGroup(1)), CountX);
  Value *Group = Builder.CreateAdd(Rows, GetGroup(0));
  return WorkGroupBase =
             Builder.CreateMul(Group, Builder.getInt32(alignTo(GlobalUsed, LargestAlignment)));
}

// Offset counts from the start of this work group's part. The sum with the group's base is made in
// 32 bits and widened without a sign, so offsets above 2 GiB don't turn negative before the 64-bit
// base is added.
Value *SharedVariables::getGlobalPointer(IRBuilder<> &Builder, Value *Offset, Type *Pointee) {
  bool Is64Bit = State.DL.getPointerSizeInBits(AddressSpace::Global) == 64;
  Value *Group = getWorkGroupBase();
  Value *Base = Constants.loadNamedConstant(Is64Bit ? NamedConstant::SharedMemGlobalBasePtr64
                                                    : NamedConstant::SharedMemGlobalBasePtr32);
  Offset = Builder.CreateAdd(Offset, Group);
  if (Is64Bit)
    Offset = Builder.CreateZExt(Offset, Builder.getInt64Ty());
  return Builder.CreateIntToPtr(Builder.CreateAdd(Offset, Base),
                                Pointee->getPointerTo(AddressSpace::Global));
}

// Splits the old address into terms, limits them to the variable, moves them to its place and
// builds a new pointer from the number. The limit comes first because it counts from the start of
// the variable.
Value *SharedVariables::getPointer(Instruction *Access, const Place &Where, Type *Pointee) {
  // What all accesses share is made before the first of them.
  Value *PackedBase = Where.IsLocal ? getPackedLocalBase() : nullptr;
  IRBuilder<> Builder(Access);
  Value *Old = getAccessedPointer(Access);
  zgpu::AddressTerms Address = zgpu::decomposeAddressTerms(Old, State.DL);
  State.keepInside(Address, Where.Bytes, Old->getType()->getNonOpaquePointerElementType(), Builder);
  Value *Offset = nullptr;
  // The terms still count bytes of the 32-bit layout, while Where.Offset is already a real place.
  // It is therefore added after the conversion; put into Address, it would be converted too.
  if (Where.Is16Bit) {
    Offset = Builder.CreateAdd(zgpu::emitAddressInUnits(Builder, Address, 1),
                               Builder.getInt32(Where.Offset));
  } else {
    Address.Offset += Where.Offset;
    Offset = zgpu::emitAddressOffset(Builder, Address);
  }
  if (!Where.IsLocal)
    return getGlobalPointer(Builder, Offset, Pointee);
  if (PackedBase)
    Offset = Builder.CreateAdd(Offset, PackedBase);
  return Builder.CreateIntToPtr(Offset, Pointee->getPointerTo(AddressSpace::Local));
}

//===----------------------------------------------------------------------===//
// Accesses
//===----------------------------------------------------------------------===//

/// What the last operand of an atomic intrinsic says about its order.
static AtomicOrdering getOrdering(uint32_t Semantics, zgpu::Sync &Sync) {
  using zgpu::MemoryOrdering;
  using zgpu::MemoryScope;
  // If several scope bits are set, the first one tested wins. Semantics 0x32 has bit 2 and so the
  // scope WorkGroup; shifted by 4 it gives the flags 3, acquire and release together, which become
  // AcquireRelease.
  Sync.Scope = Semantics & 2   ? MemoryScope::WorkGroup
               : Semantics & 4 ? MemoryScope::CrossSubgroup
               : Semantics & 8 ? MemoryScope::CrossInvocation
                               : MemoryScope::Device;
  Sync.MemoryTypes = Semantics >> 11 & (zgpu::MemoryType::Uniform | zgpu::MemoryType::WorkGroup |
                                        zgpu::MemoryType::CrossWorkGroup | zgpu::MemoryType::Image);
  Sync.HasRead = Semantics >> 18 & 1;
  Sync.HasWrite = Semantics >> 19 & 1;
  uint32_t Flags = Semantics >> 4;
  MemoryOrdering Ordering = Flags & 8                       ? MemoryOrdering::SequentiallyConsistent
                            : Flags & 4 || (Flags & 3) == 3 ? MemoryOrdering::AcquireRelease
                            : Flags & 2                     ? MemoryOrdering::Release
                            : Flags & 1                     ? MemoryOrdering::Acquire
                                                            : MemoryOrdering::None;
  return zgpu::getIROrdering(Ordering, Sync, /*IsFence=*/false);
}

/// The instruction that does what an atomic intrinsic does.
static Instruction *makeAtomic(CallInst *Call, Value *Pointer) {
  // What stands before ".atomic" is dropped, then two splits take off the empty part and "atomic":
  // ".atomic.add.oob" becomes "atomic.add.oob" and then "add.oob".
  StringRef Name = Intrinsic::getInfo(zgpu::getIntrinsicID(Call)).Name;
  Name = Name.drop_front(Name.find(".atomic")).split('.').second.split('.').second; // "add.oob"
  IRBuilder<> Builder(Call);
  Value *Data = Call->getArgOperand(1);

  zgpu::Sync Sync;
  auto *Semantics = cast<ConstantInt>(Call->getArgOperand(Call->arg_size() - 1));
  AtomicOrdering Ordering = getOrdering(Semantics->getZExtValue(), Sync);
  SyncScope::ID Scope = zgpu::encodeSync(Call->getContext(), Sync);
  // Operand 1 is the new value and operand 2 the one to compare with, the reverse of the builder's
  // order. A failed exchange stores nothing and may not have release ordering, so the failure
  // ordering is derived: AcquireRelease gives Acquire.
  if (Name == "cmp.xchg.oob")
    return Builder.CreateAtomicCmpXchg(
        Pointer, Call->getArgOperand(2), Data, MaybeAlign(), Ordering,
        AtomicCmpXchgInst::getStrongestFailureOrdering(Ordering), Scope);
  auto Operation = StringSwitch<AtomicRMWInst::BinOp>(Name)
                       .Case("add.oob", AtomicRMWInst::Add)
                       .Case("and.oob", AtomicRMWInst::And)
                       .Case("or.oob", AtomicRMWInst::Or)
                       .Case("xor.oob", AtomicRMWInst::Xor)
                       .Case("xchg.oob", AtomicRMWInst::Xchg)
                       .Case("imax.oob", AtomicRMWInst::Max)
                       .Case("imin.oob", AtomicRMWInst::Min)
                       .Case("umax.oob", AtomicRMWInst::UMax)
                       .Case("umin.oob", AtomicRMWInst::UMin)
                       .Default(AtomicRMWInst::BAD_BINOP);
  assert(Operation != AtomicRMWInst::BAD_BINOP && "atomic instruction is expected.");
  return Builder.CreateAtomicRMW(Operation, Pointer, Data, MaybeAlign(), Ordering, Scope);
}

/// An access at address 0 counts as aligned to everything, and isn't any more.
static void limitAlignment(Instruction *I, Align Limit) {
  // Alignment is only ever lowered: a load that claims 16 from a variable aligned to 4 gets 4, and
  // one that claims 2 keeps it.
  if (auto *Load = dyn_cast<LoadInst>(I))
    Load->setAlignment(std::min(Load->getAlign(), Limit));
  else if (auto *Store = dyn_cast<StoreInst>(I))
    Store->setAlignment(std::min(Store->getAlign(), Limit));
  else if (auto *Update = dyn_cast<AtomicRMWInst>(I))
    Update->setAlignment(std::min(Update->getAlign(), Limit));
  else if (auto *Exchange = dyn_cast<AtomicCmpXchgInst>(I))
    Exchange->setAlignment(std::min(Exchange->getAlign(), Limit));
}

void SharedVariables::lowerAccess(Instruction *Access, GlobalVariable *Variable) {
  // Variable must have been placed by the constructor, since the result of find() isn't checked.
  // The reference stays valid because the map doesn't grow afterwards.
  const Place &Where = Places.find(Variable)->second;
  IRBuilder<> Builder(Access);
  if (Where.Is16Bit) {
    Type *Int16 = Builder.getInt16Ty();
    Value *Pointer = getPointer(Access, Where, Int16);
    // The sign has to come back: -1 is kept as 0xFFFF, and a zero extension would make 65535 of
    // it. canBe16Bit() has admitted only loads and constant stores, so the cast to StoreInst below
    // holds.
    if (isa<LoadInst>(Access)) {
      Value *Small = Builder.CreateAlignedLoad(Int16, Pointer, Align(2));
      return State.replace(Access, Builder.CreateSExt(Small, Access->getType()));
    }
    Value *Data = cast<StoreInst>(Access)->getValueOperand();
    Builder.CreateAlignedStore(Builder.CreateTrunc(Data, Int16), Pointer, Align(2));
    return State.replace(Access, nullptr);
  }

  Value *Old = getAccessedPointer(Access);
  Value *Pointer = getPointer(Access, Where, Old->getType()->getNonOpaquePointerElementType());
  Instruction *New;
  if (auto *Call = dyn_cast<CallInst>(Access)) {
    New = makeAtomic(Call, Pointer);
    New->copyMetadata(*Call);
  } else {
    // A clone keeps the type, ordering and metadata of the access; just the operand that was the
    // old pointer changes.
    New = Access->clone();
    New->insertBefore(Access);
    for (Use &Operand : New->operands())
      if (Operand == Old)
        Operand = Pointer;
  }
  limitAlignment(New, Where.Alignment);

  // Fences wait for atomics on local memory only.
  constexpr StringLiteral CheckSync = "check.sync.for.global.fence";
  // The mark is taken off in either case, and comes back under the other name only for local
  // memory.
  if (MDNode *Mark = New->getMetadata(CheckSync)) {
    New->setMetadata(CheckSync, nullptr);
    if (Where.IsLocal)
      New->setMetadata(ModuleName::NeedSyncForGlobalFence, Mark);
  }
  Value *Result = New;
  // The exchange instruction yields a pair of the old value and a success bit, while the intrinsic
  // gives only the old value. An access that was such an instruction before has users that expect
  // the pair.
  if (isa<AtomicCmpXchgInst>(New) && isa<CallInst>(Access))
    Result = Builder.CreateExtractValue(New, 0);
  State.replace(Access, Access->getType()->isVoidTy() ? nullptr : Result);
}

//===----------------------------------------------------------------------===//
// Zeros
//===----------------------------------------------------------------------===//

static CallInst *findWorkGroupSize(Module &M) {
  for (Instruction &I : instructions(*M.getFunction(ModuleName::Main)))
    if (zgpu::getIntrinsicID(&I) == Intrinsic::opencl_reqd_work_group_size)
      return cast<CallInst>(&I);
  return nullptr;
}

// Flattens the local id with x running fastest. In a group of 8 by 4 by 1, z is skipped, and the
// invocation (3, 2, 0) gets 2 * 8 + 3 = 19. Dimensions of length 1 add nothing, and a group of one
// invocation gets the constant 0.
Value *SharedVariables::getLocalInvocationIndex(IRBuilder<> &Builder) {
  unsigned ID = IsPacked ? unsigned(Intrinsic::zgpu_get_packed_local_id)
                         : unsigned(Intrinsic::opencl_get_local_id);
  Function *GetId = Intrinsic::getDeclaration(&State.M, ID);
  CallInst *Size = findWorkGroupSize(State.M);
  Value *Index = nullptr;
  for (unsigned Dimension : {2, 1, 0}) {
    auto *Length = cast<ConstantInt>(Size->getArgOperand(Dimension));
    if (Length->isOne())
      continue;
    Value *Id = Builder.CreateCall(GetId, {Builder.getInt32(Dimension)});
    // The id in y runs through all groups of the stack: with a length of 4, id 6 is row 2 of the
    // second group.
    if (Dimension == 1 && PackedRows != 1) // groups stand on one another
      Id = Builder.CreateURem(Id, Length);
    Index = Index ? Builder.CreateAdd(Builder.CreateMul(Index, Length), Id) : Id;
  }
  return Index ? Index : Builder.getInt32(0);
}

/// Zeros at Offset and at Count - 1 places behind it.
void SharedVariables::storeZeros(IRBuilder<> &Builder, Value *Offset, Type *Zeros, uint32_t Count,
                                 uint32_t Distance, bool IsLocal) {
  // Distance is in bytes and covers one piece for each invocation, so the stores of one invocation
  // never meet those of another.
  for (uint32_t I = 0; I != Count; ++I) {
    Value *Place = Builder.CreateAdd(Offset, Builder.getInt32(I * Distance));
    Value *Pointer = IsLocal
                         ? Builder.CreateIntToPtr(Place, Zeros->getPointerTo(AddressSpace::Local))
                         : getGlobalPointer(Builder, Place, Zeros);
    Builder.CreateAlignedStore(Constant::getNullValue(Zeros), Pointer, Align(4));
  }
}

/// The invocations take turns:
///
///   for (i = index; i < pieces; i += invocations)
///     memory[i] = 0;
///
/// Pieces have four words when these fill the memory. Several rounds are one when no invocation has
/// more of them than others.
void SharedVariables::clear(Region Zeros, bool IsLocal) {
  if (zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_TILED_RASTERIZATION))
    State.M.getOrInsertNamedMetadata(ModuleName::DisableTiledWiRasterization);
  CallInst *reqdGroupSizeIntrinsics = findWorkGroupSize(State.M);
  assert(reqdGroupSizeIntrinsics && "shared memory needs a work group of known size");
  uint32_t Invocations = 1;
  for (unsigned I = 0; I != 3; ++I)
    Invocations *= cast<ConstantInt>(reqdGroupSizeIntrinsics->getArgOperand(I))->getZExtValue();
  constexpr uint32_t Vector = 16, MostRounds = 16;
  // From 32 to 2080 both ends divide by 16, which gives 128 pieces. With 64 invocations each has
  // 2, and MinAlign makes that 2 rounds: two stores 1024 bytes apart and no loop. With 24 pieces
  // each, 8 rounds are joined and the loop runs 3 times.
  const bool IsWide = (Zeros.Start | Zeros.End) % Vector == 0;
  const uint32_t Bytes = IsWide ? Vector : 4, Pieces = (Zeros.End - Zeros.Start) / Bytes;
  const uint32_t Rounds = Pieces % Invocations ? 1 : MinAlign(Pieces / Invocations, MostRounds);

  // Behind the values that all accesses share, since some give the address.
  Value *PackedBase = IsLocal ? getPackedLocalBase() : nullptr;
  // Called only to fill the cached value. The split below can move the entry point behind the
  // loop, and a base first made by storeZeros() would then come too late for it.
  if (!IsLocal)
    getWorkGroupBase();
  // The call that gives the group size stays in front of the loop, even when it is itself the
  // entry point.
  Instruction *Start = State.EntryPoint;
  if (Start == reqdGroupSizeIntrinsics)
    Start = Start->getNextNode();
  BasicBlock *Before = Start->getParent();
  BasicBlock *After = SplitBlock(Before, Start);
  After->setName("wginit_tail");
  BasicBlock *Loop = BasicBlock::Create(State.M.getContext(), "wginit", Before->getParent(), After);

  IRBuilder<> Builder(Before->getTerminator());
  Value *Index = getLocalInvocationIndex(Builder);
  // Large groups have invocations without work.
  if (Invocations > Pieces)
    Builder.CreateCondBr(Builder.CreateICmpULT(Index, Builder.getInt32(Pieces)), Loop, After);
  else
    Builder.CreateBr(Loop);
  // For a moment the block ends in two branches. The last one, which SplitBlock made, is removed,
  // and the new one stays.
  Before->getTerminator()->eraseFromParent();

  Builder.SetInsertPoint(Loop);
  PHINode *Piece = Builder.CreatePHI(Builder.getInt32Ty(), 2);
  Piece->addIncoming(Index, Before);
  Value *Offset =
      Builder.CreateAdd(Builder.CreateShl(Piece, Log2_32(Bytes)), Builder.getInt32(Zeros.Start));
  if (PackedBase)
    Offset = Builder.CreateAdd(Offset, PackedBase);
  Type *Word = Builder.getInt32Ty();
  storeZeros(Builder, Offset, IsWide ? FixedVectorType::get(Word, Vector / 4) : Word, Rounds,
             Invocations * Bytes, IsLocal);
  // Rounds divides the pieces of an invocation whenever it is more than 1, so no pass runs over
  // the end. With 10 pieces and 4 invocations, index 1 clears 1, 5 and 9 and stops at 13.
  if (Pieces == Invocations * Rounds) {
    Builder.CreateBr(After);
  } else {
    Value *Next = Builder.CreateAdd(Piece, Builder.getInt32(Invocations * Rounds));
    Piece->addIncoming(Next, Loop);
    Builder.CreateCondBr(Builder.CreateICmpULT(Next, Builder.getInt32(Pieces)), Loop, After);
  }

  // Nobody reads before all have cleared their part.
  if (Invocations == 1)
    return;
  constexpr uint32_t Wait = 1, WaitForGlobalMemory = 3;
  // The barrier stands at the head of the tail and not in the loop, so invocations that had
  // nothing to clear reach it as well.
  Builder.SetInsertPoint(&After->front());
  Builder.CreateCall(Intrinsic::getDeclaration(&State.M, Intrinsic::tessaly_barrier),
                     {Builder.getInt32(IsLocal ? Wait : WaitForGlobalMemory)});
}

static void setNumber(Module &M, StringRef List, uint32_t Number) {
  M.getOrInsertNamedMetadata(List);
  replaceNamedMDInteger(M, List, Number);
}

/// Nobody knows which variable a pointer leads to that steps from element to element. Shaders that
/// nobody trusts stay inside of all that they have.
void SharedVariables::limitByPointer(Instruction &Access) {
  // The limit counts from the start of this group's part, so the base is taken off before it and
  // added again after it.
  Value *Base = getPackedLocalBase(), *Old = getAccessedPointer(&Access);
  IRBuilder<> Builder(&Access);
  const uint32_t Bytes =
      State.DL.getTypeAllocSize(Old->getType()->getNonOpaquePointerElementType());
  const Align Alignment(MinAlign(Bytes, 4)); // the last of small elements may lie within a word
  // The last place where the access still fits: with 100 bytes used and 16 accessed it is 84, and
  // the length passed on is 85. If less memory is used than the access needs, Last is 0.
  const uint32_t Last = alignDown(LocalUsed - std::min(LocalUsed, Bytes), Alignment.value());
  Value *Place = Builder.CreatePtrToInt(Old, Builder.getInt32Ty());
  if (Base)
    Place = Builder.CreateSub(Place, Base);
  Place = zgpu::limitToLength(Builder, Place, uint64_t(Last) + 1);
  if (Base)
    Place = Builder.CreateAdd(Place, Base);
  Access.replaceUsesOfWith(Old, Builder.CreateIntToPtr(Place, Old->getType()));
  // A limited address may be Last, which is a multiple of Alignment but perhaps not of what the
  // access claimed: 84 for a vector of 16 bytes.
  limitAlignment(&Access, Alignment);
}

// Pointers are limited before the loops are added, while the entry point is still in its first
// block. A handle in ByPointer is null once its instruction has been deleted, and is skipped.
void SharedVariables::finish() {
  if (State.Options.IsUntrusted)
    for (WeakVH &Access : ByPointer)
      if (Access)
        limitByPointer(*cast<Instruction>(Access));
  if (LocalZeros.End != LocalZeros.Start)
    clear(LocalZeros, true);
  if (GlobalZeros.End != GlobalZeros.Start)
    clear(GlobalZeros, false);
  if (LocalUsed)
    setNumber(State.M, ModuleName::LocalScratchMemUsed, alignTo(LocalUsed, LargestAlignment));
  // This is the size for one work group, rounded as in getWorkGroupBase(), where it is the
  // distance between groups.
  if (GlobalUsed)
    setNumber(State.M, ModuleName::GlobalScratchMemUsed, alignTo(GlobalUsed, LargestAlignment));
}

} // namespace zcc
