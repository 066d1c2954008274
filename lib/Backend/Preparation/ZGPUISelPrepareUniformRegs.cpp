//===- ZGPUISelPrepareUniformRegs.cpp - Globals in uniform registers ------===//
//
// No memory belongs to the address space __ugpr. Its globals get registers in each function
// that uses them:
//
//   load @clock       =>   %r = alloc.temp.regs(2, 1, 0)
//                          iread.temp.regs(%r, 0, 1)
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/VectorLength.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static bool isInUniformRegs(const Value *Pointer) {
  return Pointer->getType()->isPointerTy() &&
         Pointer->getType()->getPointerAddressSpace() == AddressSpace::UGPR;
}

/// What one register holds of a value with elements of this type.
static Type *getUGPRRegisterType(Type *Element) {
  // Pointers are excluded explicitly because LLVM reports a scalar size of 0 bits for them. They
  // get an i32, and so does each half of a 64-bit integer.
  LLVMContext &C = Element->getContext();
  const bool HasHalves = hasHalfUniformRegisters();
  const bool IsHalf = HasHalves && Element->getScalarSizeInBits() <= 16 && !Element->isPointerTy();
  if (Element->isFloatingPointTy())
    return IsHalf ? Type::getHalfTy(C) : Type::getFloatTy(C);
  return IsHalf ? Type::getInt16Ty(C) : Type::getInt32Ty(C);
}

static Type *withElements(Type *Element, unsigned Count) {
  return Count == 1 ? Element : FixedVectorType::get(Element, Count);
}

namespace {

/// One access: the global's registers, and which of them.
struct Place {
  GlobalVariable *Global;
  // Counted in bytes from the start of the global; divided by getRegisterBytes it gives the number
  // of the register.
  int64_t ByteOffset;
};

} // namespace

static Place getPlace(const Instruction &I, Value *Pointer) {
  // The offset needs the width of an index in this address space, or the walk below asserts. The
  // walk goes through casts and constant indices; an index that varies stops it before the global.
  APInt Offset(I.getModule()->getDataLayout().getIndexTypeSizeInBits(Pointer->getType()), 0);
  Value *Base = Pointer->stripAndAccumulateConstantOffsets(I.getModule()->getDataLayout(), Offset,
                                                           /*AllowNonInbounds=*/true);
  auto *G = dyn_cast<GlobalVariable>(Base);
  assert(G && "Invalid __ugpr use");
  return {G, Offset.getSExtValue()};
}

/// Reserved at the start of the function, but behind the preamble, until all users are known.
CallInst *ZGPUISelPrepare::getUGPRAllocation(Instruction &I, GlobalVariable &G) {
  // The blocks of all accesses are recorded here, because placeUGPRAllocations later derives the
  // place of the registers from them.
  UniformGlobal &Entry = UniformGlobals[&G];
  const bool IsFirstHere = Entry.Users.insert(I.getParent());
  if (auto *Known = cast_or_null<CallInst>(static_cast<Value *>(Entry.Allocation))) {
    // The first access in this block has to pull the allocation up in front of itself. That relies
    // on the accesses of a block being visited from top to bottom.
    if (IsFirstHere && Known->getParent() == I.getParent())
      Known->moveBefore(&I); // another block's user had it put at the end
    return Known;
  }

  BasicBlock *Start = &I.getFunction()->getEntryBlock();
  Instruction *End = Start->getTerminator();
  // The first test keeps getPrevNode from returning null in a block that has nothing but its
  // terminator.
  if (End != &Start->front() && getIntrinsicID(End->getPrevNode()) == Intrinsic::zgpu_preamble_end)
    Start = End->getSuccessor(0);

  Type *Ty = G.getValueType(), *Element = Ty->getScalarType();
  assert((Ty->isSingleValueType()) && "An array has no uniform registers");
  // A 64-bit integer takes two registers for each element, so <3 x i64> needs six.
  const bool IsWide = Element->getScalarSizeInBits() > 32;
  assert((!IsWide || Element->isIntegerTy(64)) && "Inavalid integer type");
  Type *Register = getUGPRRegisterType(Element);
  enum Kind { Full = 2, Half = 3 };
  // In the start block the registers have to come before this access; for accesses in later blocks
  // the end of the start block is early enough.
  IRBuilder<> B(I.getParent() == Start ? &I : Start->getTerminator());
  Function *Allocate = Intrinsic::getDeclaration(I.getModule(), Intrinsic::zgpu_alloc_temp_regs,
                                                 {PointerType::get(Register, AddressSpace::UGPR)});
  CallInst *New =
      B.CreateCall(Allocate, {B.getInt32(Register->getScalarSizeInBits() == 16 ? Half : Full),
                              B.getInt32(getVectorLength(Ty) * (IsWide ? 2 : 1)), B.getInt64(0)});
  Entry.Allocation = New;
  return New;
}

static unsigned getRegisterBytes(const CallInst &Allocation) {
  return Allocation.getType()->getNonOpaquePointerElementType()->getScalarSizeInBits() / 8;
}

Value *ZGPUISelPrepare::visitUniformRegAccess(Instruction &I, IRBuilder<> &B) {
  const unsigned ID = getIntrinsicID(&I);
  const bool IsComponent =
      ID == Intrinsic::zgpu_fload_component || ID == Intrinsic::zgpu_iload_component;
  // Both kinds of loads have their address as operand 0, so one test covers them.
  if ((!IsComponent && !isa<LoadInst>(I)) || !isInUniformRegs(I.getOperand(0)))
    return nullptr;
  Place At = getPlace(I, I.getOperand(0));
  CallInst *Allocation = getUGPRAllocation(I, *At.Global);

  Type *Ty = I.getType(), *Element = Ty->getScalarType();
  const bool IsWide = Element->getScalarSizeInBits() > 32;
  // A 64-bit integer is read whole from its two registers. Narrower values are read at the width
  // of a register and cut down at the end.
  Type *Register = IsWide ? Element : getUGPRRegisterType(Element);
  Type *Read = withElements(Register, getVectorLength(Ty));
  // With registers of 4 bytes, byte offset 8 is register 2, and component 1 from there is register
  // 3.
  uint64_t Offset = At.ByteOffset / getRegisterBytes(*Allocation);
  if (IsComponent)
    Offset += cast<ConstantInt>(I.getOperand(1))->getZExtValue();
  Function *Reader =
      Intrinsic::getDeclaration(I.getModule(),
                                Register->isFloatingPointTy() ? Intrinsic::zgpu_fread_temp_regs
                                                              : Intrinsic::zgpu_iread_temp_regs,
                                {Read, Allocation->getType()});
  Value *New = B.CreateCall(
      Reader, {Allocation, B.getInt32(Offset), B.getInt32(getVectorLength(Ty) * (IsWide ? 2 : 1))});
  // The registers hold a pointer as an integer. The casts below give back New itself where it has
  // the right type already.
  if (Element->isPointerTy())
    return B.CreateIntToPtr(New, Ty);
  return Element->isFloatingPointTy() ? B.CreateFPTrunc(New, Ty) : B.CreateTrunc(New, Ty);
}

bool ZGPUISelPrepare::storeToUniformRegs(StoreInst &I) {
  if (!isInUniformRegs(I.getPointerOperand()))
    return false;
  Place At = getPlace(I, I.getPointerOperand());
  CallInst *Allocation = getUGPRAllocation(I, *At.Global);
  IRBuilder<> B(&I);
  Value *Data = I.getValueOperand();
  Type *Element = Data->getType()->getScalarType();
  const unsigned Count = getVectorLength(Data->getType());
  const bool IsWide = Element->getScalarSizeInBits() > 32;
  // Narrow values are widened to a register, the reverse of what visitUniformRegAccess does after
  // reading.
  if (!IsWide) {
    Type *Written = withElements(getUGPRRegisterType(Element), Count);
    Data = Element->isPointerTy()         ? B.CreatePtrToInt(Data, Written)
           : Element->isFloatingPointTy() ? B.CreateFPExt(Data, Written)
                                          : B.CreateZExt(Data, Written);
  }
  Function *Writer =
      Intrinsic::getDeclaration(I.getModule(),
                                Element->isFloatingPointTy() ? Intrinsic::zgpu_fwrite_temp_regs
                                                             : Intrinsic::zgpu_iwrite_temp_regs,
                                {Allocation->getType(), Data->getType()});
  B.CreateCall(Writer, {Allocation, Data, B.getInt32(At.ByteOffset / getRegisterBytes(*Allocation)),
                        B.getInt32(Count * (IsWide ? 2 : 1))});
  // The address has to be fetched before the store is erased, and only afterwards can it be dead.
  // A store straight to the global has no such instruction.
  auto *Address = dyn_cast<Instruction>(I.getPointerOperand());
  eraseInstruction(I);
  if (Address)
    eraseDeadCombineAware(*Address);
  return true;
}

static bool isRead(const Instruction &Access) {
  const unsigned ID = getIntrinsicID(&Access);
  return ID == Intrinsic::zgpu_fread_temp_regs || ID == Intrinsic::zgpu_iread_temp_regs;
}

/// Does one lane of those that come to a branch write all registers behind it?
static bool isByOneLane(const CallInst &Write) {
  const unsigned ID = getIntrinsicID(&Write);
  if (ID != Intrinsic::zgpu_fwrite_temp_regs && ID != Intrinsic::zgpu_iwrite_temp_regs)
    return false;
  // The block must have no other way in than the true edge of a branch on zgpu_getone.
  const BasicBlock *Block = Write.getParent(), *Before = Block->getSinglePredecessor();
  auto *Branch = Before ? dyn_cast<BranchInst>(Before->getTerminator()) : nullptr;
  // Constants are unique in LLVM, so comparing the pointers compares the counts: the write has to
  // cover as many registers as were allocated.
  return Branch && Branch->isConditional() && Branch->getSuccessor(0) == Block &&
         getIntrinsicID(Branch->getCondition()) == Intrinsic::zgpu_getone &&
         Write.getArgOperand(3) == cast<CallInst>(Write.getArgOperand(0))->getArgOperand(1);
}

/// Does one lane of those that come through Place write all registers before anybody reads them?
static bool isWrittenBehind(const BasicBlock &Place, const CallInst &Allocation) {
  const CallInst *Write = nullptr;
  for (const User *U : Allocation.users()) {
    auto *Access = cast<CallInst>(U);
    if (isRead(*Access))
      continue;
    // A second write, or one that isn't by a single lane, leaves open which values are read.
    if (Write || !isByOneLane(*Access))
      return false;
    Write = Access;
  }
  // An access in Place would come before the write. One in the block of the write is refused too,
  // as the order in there isn't examined.
  return Write && Write->getParent()->getSinglePredecessor() == &Place &&
         none_of(Allocation.users(), [&](const User *U) {
           const BasicBlock *Block = cast<Instruction>(U)->getParent();
           return U != Write && (Block == &Place || Block == Write->getParent());
         });
}

/// An inlined function and an unrolled round have the same global in several places. When each of
/// them writes before it reads, it gets registers of its own, which nobody has to keep up to the
/// next one.
static bool separateCopies(CallInst &Allocation) {
  // The accesses by the block where the lane that writes and the others meet.
  SmallMapVector<BasicBlock *, SmallVector<CallInst *, 4>, 4> Copies;
  for (User *U : Allocation.users()) {
    auto *Access = cast<CallInst>(U);
    if (isRead(*Access))
      continue;
    // Each write must be part of a triangle: a block branches to the write or past it, and both
    // ways meet in Join. Two writes with the same Join are refused.
    BasicBlock *Join = Access->getParent()->getSingleSuccessor();
    if (!isByOneLane(*Access) || !Join || !Join->hasNPredecessors(2) ||
        !is_contained(predecessors(Join), Access->getParent()->getSinglePredecessor()) ||
        !Copies.insert({Join, {Access}}).second)
      return false;
  }
  if (Copies.size() < 2)
    return false;
  for (User *U : Allocation.users()) {
    auto *Access = cast<CallInst>(U);
    if (!isRead(*Access))
      continue;
    BasicBlock *Block = Access->getParent();
    // A block that leads straight into a join may be the one with the write, and a read in there
    // could stand before or behind it.
    const bool IsBeforeJoin = Copies.count(Block->getSingleSuccessor());
    // A read belongs to the copy whose join is found by walking up through single predecessors. A
    // block with several predecessors, or none, ends the walk without an answer.
    while (Block && !Copies.count(Block))
      Block = Block->getSinglePredecessor();
    if (!Block || IsBeforeJoin)
      return false;
    Copies[Block].push_back(Access);
  }
  // No instruction has been changed up to here, so each refusal above leaves the function intact.
  // The write is the first in its list; the copy's registers go to the end of the block that
  // branches to it, which dominates both the write and the join.
  for (const auto &[Join, Accesses] : Copies) {
    Instruction *Own = Allocation.clone();
    Own->insertBefore(Accesses[0]->getParent()->getSinglePredecessor()->getTerminator());
    for (CallInst *Access : Accesses)
      Access->setArgOperand(0, Own);
  }
  Allocation.eraseFromParent();
  return true;
}

/// The registers are reserved as late as possible, but not once for each round of a loop, unless
/// there are too many for the whole loop and no round needs what the last one left.
bool ZGPUISelPrepare::placeUGPRAllocations() {
  if (UniformGlobals.empty())
    return false;
  constexpr uint64_t FewRegisters = 16;
  // The loops are derived from the dominator tree, so it has to be up to date by now.
  const LoopInfo Loops(*DT);
  // All globals count together, a half register as much as a full one. A sum of 16 is still few,
  // 17 is not.
  uint64_t Count = 0;
  for (auto &[Global, Entry] : UniformGlobals)
    if (auto *Allocation = cast_or_null<CallInst>(static_cast<Value *>(Entry.Allocation)))
      Count += cast<ConstantInt>(Allocation->getArgOperand(1))->getZExtValue();
  bool Changed = false;
  for (auto &[Global, Entry] : UniformGlobals) {
    auto *Allocation = cast_or_null<CallInst>(static_cast<Value *>(Entry.Allocation));
    if (!Allocation)
      continue;
    // After a success the allocation is erased, so the rest of this round must not touch it.
    if (Count > FewRegisters && separateCopies(*Allocation)) {
      Changed = true;
      continue;
    }
    BasicBlock *Place = Entry.Users.front();
    for (BasicBlock *User : Entry.Users)
      Place = DT->findNearestCommonDominator(Place, User);
    const bool StaysInLoop = Count > FewRegisters && isWrittenBehind(*Place, *Allocation);
    // The immediate dominator of a header is outside that loop but may be inside an outer one, so
    // this repeats until no loop is left. It exists because the entry block can't be the header of
    // a loop.
    while (const Loop *L = StaysInLoop ? nullptr : Loops.getLoopFor(Place))
      Place = DT->getNode(L->getHeader())->getIDom()->getBlock();
    // Registers only move down the dominator tree; if Place isn't properly below them, they stay
    // where they are.
    if (Place == Allocation->getParent() || !DT->properlyDominates(Allocation->getParent(), Place))
      continue;
    // An access in Place itself needs the registers before it, so they go to the front, behind the
    // phis. Otherwise the end of the block is the latest point that still dominates the users.
    Allocation->moveBefore(Entry.Users.contains(Place) ? Place->getFirstNonPHI()
                                                       : Place->getTerminator());
    Changed = true;
  }
  return Changed;
}

} // namespace zgpu
