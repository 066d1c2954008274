//===- LocalAddresses.cpp - Distances in memory that a work group shares --===//
//
// An access adds up to 4 KB to its address for nothing. Accesses that differ only by a constant
// share an address, and further ones get one for each 4 KB:
//
//   load (%i * 4 + 5000)           %far = add (shl %i, 2), 4992
//   load (%i * 4 + 5004)     =>    load (%far + 8)
//   load (%i * 4 + 7680)           load (%far + 12)
//                                  load (%far + 2688)
//
// LLVM hides some of them, as an `or` needs no cleared bits:
//
//   %a = and %i, 60; %b = or %i, 192        =>        %b = add %a, 192
//
// What follows can then tell neighbours by their distance.
//
//===----------------------------------------------------------------------===//

#include "Analysis/AddressTerms.h"
#include "Analysis/KnownBits.h"
#include "Backend/Preparation/Passes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include <map>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// What an access adds to its address is below this, and not below its negative.
static constexpr int32_t Reach = 4096;

static bool isNear(int64_t Distance) { return Distance >= -Reach && Distance < Reach; }

namespace {

struct LocalAccess {
  Instruction *I;
  Value *Address; ///< a number of 32 bits
  int32_t Offset;
};

/// Accesses whose addresses differ by constants, in a block and in those that only it leads to.
/// Blocks that are far apart would have to keep a register for the address.
struct Family {
  AddressTerms Terms; ///< without the offset
  SmallVector<LocalAccess, 8> Members;
};

class LocalAddresses : public FunctionPass {
public:
  static char ID;
  LocalAddresses() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Share addresses in local memory"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  bool showSums(Value *Address);
  bool showSum(BinaryOperator &Or);
  bool share(Family &Accesses, const DominatorTree &Dominators, const LoopInfo &Loops) const;

  const DataLayout *DL = nullptr;
  SmallPtrSet<Value *, 32> Seen;
};

} // namespace

/// The number that I takes as an address in local memory, if it is one.
static Value *getLocalAddress(Instruction &I) {
  Value *Pointer = getLoadStorePointerOperand(&I), *Address;
  return Pointer && Pointer->getType()->getPointerAddressSpace() == AddressSpace::Local &&
                 match(Pointer, m_IntToPtr(m_Value(Address))) && !isa<Constant>(Address) &&
                 Address->getType()->isIntegerTy(32)
             ? Address
             : nullptr;
}

//===----------------------------------------------------------------------===//
// Hidden sums
//===----------------------------------------------------------------------===//

/// Or sets bits that its operand may have. Where another instruction clears just these, it is that
/// one's result and a constant.
bool LocalAddresses::showSum(BinaryOperator &Or) {
  auto *X = dyn_cast<Instruction>(Or.getOperand(0));
  const APInt *Set, *Kept;
  if (!X || !match(Or.getOperand(1), m_APInt(Set)))
    return false;
  const APInt Possible = ~gpuKnownBits(X, *DL).Zero;
  if (!Possible.intersects(*Set))
    return false; // plain enough
  for (User *U : X->users()) {
    if (!match(U, m_And(m_Specific(X), m_APInt(Kept))) || (*Kept & Possible) != (~*Set & Possible))
      continue;
    auto *Rest = cast<Instruction>(U);
    Rest->moveBefore(isa<PHINode>(X) ? &*X->getParent()->getFirstInsertionPt() : X->getNextNode());
    auto *Sum = BinaryOperator::CreateAdd(Rest, Or.getOperand(1), "", &Or);
    Or.replaceAllUsesWith(Sum);
    Or.eraseFromParent();
    return true;
  }
  return false;
}

bool LocalAddresses::showSums(Value *Address) {
  bool Changed = false;
  SmallVector<Value *, 8> Worklist = {Address};
  while (!Worklist.empty()) {
    auto *I = dyn_cast<BinaryOperator>(Worklist.pop_back_val());
    if (!I || !Seen.insert(I).second)
      continue;
    switch (I->getOpcode()) {
    case Instruction::Add:
    case Instruction::Shl:
    case Instruction::Mul:
      Worklist.append(I->op_begin(), I->op_end());
      break;
    case Instruction::Or:
      Changed |= showSum(*I);
      break;
    default:
      break;
    }
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Common addresses
//===----------------------------------------------------------------------===//

/// Do the accesses have one address already, with distances that they can add themselves?
static bool isShared(const Family &Accesses) {
  const Value *Common = nullptr;
  return all_of(Accesses.Members, [&](const LocalAccess &Access) {
    Value *Base = Access.Address;
    const APInt *Distance;
    if (match(Base, m_Add(m_Value(Base), m_APInt(Distance))) && !isNear(Distance->getSExtValue()))
      return false;
    if (!Common)
      Common = Base;
    return Base == Common;
  });
}

/// The block that leads to this one, and to no other place from which one gets there: accesses
/// behind an `if` mostly have the address of those in front of it.
static BasicBlock *getFirstOfRow(BasicBlock *Block, const LoopInfo &Loops) {
  while (BasicBlock *Before = Block->getSinglePredecessor()) {
    if (Loops.getLoopFor(Before) != Loops.getLoopFor(Block))
      break;
    Block = Before;
  }
  return Block;
}

/// Behind the last of the terms, all of which are known where the accesses are. When the
/// accesses stand further down, the address needs no register before that, unless they are in a
/// loop.
static Instruction *findPlace(const Family &Accesses, const DominatorTree &Dominators,
                              const LoopInfo &Loops) {
  Instruction *Last = nullptr;
  for (const auto &Term : Accesses.Terms.Terms)
    if (auto *I = dyn_cast<Instruction>(Term.first); I && (!Last || Dominators.dominates(Last, I)))
      Last = I;
  if (!Last)
    return nullptr;
  BasicBlock *Block = Accesses.Members.front().I->getParent();
  for (const LocalAccess &Access : Accesses.Members)
    Block = Dominators.findNearestCommonDominator(Block, Access.I->getParent());
  if (Block != Last->getParent() && Loops.getLoopFor(Block) == Loops.getLoopFor(Last->getParent()))
    return &*Block->getFirstInsertionPt();
  return isa<PHINode>(Last) ? &*Last->getParent()->getFirstInsertionPt() : Last->getNextNode();
}

bool LocalAddresses::share(Family &Accesses, const DominatorTree &Dominators,
                           const LoopInfo &Loops) const {
  constexpr int32_t Alignment = 16;
  if (Accesses.Members.size() < 2 || isShared(Accesses))
    return false;
  Instruction *Place = findPlace(Accesses, Dominators, Loops);
  if (!Place)
    return false;
  llvm::stable_sort(Accesses.Members,
                    [](const LocalAccess &A, const LocalAccess &B) { return A.Offset < B.Offset; });
  IRBuilder<> Common(Place);
  Value *Base = nullptr;
  int32_t Start = 0;
  for (const LocalAccess &Access : Accesses.Members) {
    if (!Base || !isNear(int64_t(Access.Offset) - Start)) {
      Start = isNear(Access.Offset) ? 0 : Access.Offset & -Alignment;
      AddressTerms Terms = Accesses.Terms;
      Terms.Offset = Start;
      Base = emitAddressOffset(Common, Terms);
    }
    IRBuilder<> Builder(Access.I);
    Value *Address = Access.Offset == Start
                         ? Base
                         : Builder.CreateAdd(Base, Builder.getInt32(Access.Offset - Start));
    Value *Old = getLoadStorePointerOperand(Access.I);
    Access.I->replaceUsesOfWith(Old, Builder.CreateIntToPtr(Address, Old->getType()));
  }
  return true;
}

bool LocalAddresses::runOnFunction(Function &F) {
  DL = &F.getParent()->getDataLayout();
  Seen.clear();
  SmallVector<Instruction *, 32> Accesses;
  for (Instruction &I : instructions(F))
    if (getLocalAddress(I))
      Accesses.push_back(&I);
  if (Accesses.size() < 2)
    return false;
  bool Changed = false;
  for (Instruction *I : Accesses)
    Changed |= showSums(getLocalAddress(*I));

  const DominatorTree Dominators(F);
  const LoopInfo Loops(Dominators);
  std::vector<Family> Families;
  std::map<std::pair<BasicBlock *, std::vector<std::pair<Value *, uint32_t>>>, size_t>
      Numbers; // never walked through
  for (Instruction *I : Accesses) {
    Value *Address = getLocalAddress(*I);
    AddressTerms Terms = decomposeAddressTerms(Address, *DL);
    std::vector<std::pair<Value *, uint32_t>> Key(Terms.Terms.begin(), Terms.Terms.end());
    llvm::sort(Key);
    const auto [Known, IsNew] =
        Numbers.insert({{getFirstOfRow(I->getParent(), Loops), Key}, Families.size()});
    const int32_t Offset = Terms.Offset;
    Terms.Offset = 0;
    if (IsNew)
      Families.push_back({Terms, {}});
    Families[Known->second].Members.push_back({I, Address, Offset});
  }
  for (Family &Accesses : Families)
    Changed |= share(Accesses, Dominators, Loops);
  return Changed;
}

char LocalAddresses::ID = 0;
static PassEntry<LocalAddresses> Entry("LocalAddresses", "Share addresses in local memory");

FunctionPass *createLocalAddresses() { return new LocalAddresses; }

} // namespace zgpu
