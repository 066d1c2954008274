//===- SplitArrayOfStruct.cpp - An array for each member ------------------===//
//
// An array can go into registers when all of its elements are alike. Those of a structure with
// several types aren't, but the members by themselves are:
//
//   %a = alloca [3 x { float, <4 x float> }]  =>  %a.0 = alloca [3 x float]
//                                                 %a.1 = alloca [3 x <4 x float>]
//   getelementptr %a, 0, %i, 1                =>  getelementptr %a.1, 0, %i
//
// A single structure is split in the same way, so that an index into one member doesn't keep the
// others in memory. Members that are structures again are split again. All stays whole when
// somebody uses more of it than a member, or gets its address.
//
// LLVM's SROA then takes apart the arrays whose indices are all known. For each that is gone it
// looks through the list of all others, so in functions with thousands of them it is done here.
// Where an array is copied whole, SROA copies each element that somebody uses by itself. A thousand
// copies of a thousand elements would take it ten seconds, so they are counted here.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Scalar/SplitArrayOfStruct.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;

namespace zgpu {

namespace {

class SplitArrayOfStruct : public FunctionPass {
public:
  static char ID;
  SplitArrayOfStruct() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Split Array Of Struct Opt"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// The structure that the variable is, or is an array of; else null.
static StructType *getStruct(const AllocaInst &Variable) {
  Type *T = Variable.getAllocatedType();
  if (auto *Array = dyn_cast<ArrayType>(T))
    T = Array->getElementType();
  return Variable.isArrayAllocation() ? nullptr : dyn_cast<StructType>(T);
}

/// The place of the member among the indices of an address.
static unsigned getMemberIndex(const AllocaInst &Variable) {
  return Variable.getAllocatedType()->isArrayTy() ? 2 : 1;
}

static bool startsAtZero(const GetElementPtrInst &Address) {
  return match(Address.getOperand(1), PatternMatch::m_Zero());
}

/// A pointer that is only used to mark when its array is alive.
static bool isLifetimeCast(const Instruction &I) {
  return isa<BitCastInst>(I) && all_of(I.users(), [](const User *Mark) {
           return cast<Instruction>(Mark)->isLifetimeStartOrEnd();
         });
}

/// Does everybody who uses the address of a member stay in it?
static bool isSplittableUse(const Value &Member) {
  return all_of(Member.users(), [&](const User *U) {
    if (auto *Load = dyn_cast<LoadInst>(U))
      return Load->isSimple() && !Load->getType()->isStructTy();
    if (auto *Store = dyn_cast<StoreInst>(U))
      return Store->isSimple() && Store->getValueOperand() != &Member &&
             !Store->getValueOperand()->getType()->isStructTy();
    if (auto *Address = dyn_cast<GetElementPtrInst>(U))
      return startsAtZero(*Address) && isSplittableUse(*Address);
    if (auto *Cast = dyn_cast<BitCastInst>(U)) {
      const unsigned Bits = Cast->getType()->getPointerElementType()->getPrimitiveSizeInBits();
      return Bits && isSplittableUse(*Cast) &&
             Bits == Member.getType()->getPointerElementType()->getPrimitiveSizeInBits();
    }
    return false;
  });
}

/// The addresses of members. Returns false when the array has to stay whole.
static bool findMembers(AllocaInst &Array, SmallVectorImpl<GetElementPtrInst *> &Members) {
  const unsigned MemberIndex = getMemberIndex(Array);
  for (User *U : Array.users()) {
    if (isLifetimeCast(*cast<Instruction>(U)))
      continue;
    auto *Address = dyn_cast<GetElementPtrInst>(U);
    if (!Address || !startsAtZero(*Address) || Address->getNumIndices() < 2)
      return false;
    if (Address->getNumIndices() > MemberIndex) {
      if (!isSplittableUse(*Address))
        return false;
      Members.push_back(Address);
      continue;
    }
    for (User *OfElement : Address->users()) {
      auto *Member = dyn_cast<GetElementPtrInst>(OfElement);
      if (!Member || !startsAtZero(*Member) || Member->getNumIndices() < 2 ||
          !isSplittableUse(*Member))
        return false;
      Members.push_back(Member);
    }
  }
  return true;
}

static void eraseWithUsers(Instruction &I) {
  while (!I.use_empty())
    eraseWithUsers(*cast<Instruction>(I.user_back()));
  I.eraseFromParent();
}

/// Address now is that of Variable, or of what Indices choose in it.
static void replaceAddress(GetElementPtrInst &Address, AllocaInst &Variable,
                           ArrayRef<Value *> Indices) {
  Value *New = &Variable;
  if (Indices.size() > 1) {
    auto *Inner =
        GetElementPtrInst::Create(Variable.getAllocatedType(), New, Indices, "", &Address);
    Inner->setIsInBounds(Address.isInBounds());
    New = Inner;
  }
  Address.replaceAllUsesWith(New);
}

/// Members that nobody uses get no array: structures can hold millions.
static void split(AllocaInst &Array, ArrayRef<GetElementPtrInst *> Members,
                  SmallVectorImpl<AllocaInst *> &NewArrays) {
  auto *Whole = dyn_cast<ArrayType>(Array.getAllocatedType());
  IRBuilder<> Builder(&Array);
  SmallVector<AllocaInst *, 8> Arrays; // by the number of the member
  for (Type *T : getStruct(Array)->elements())
    Arrays.push_back(Builder.CreateAlloca(Whole ? ArrayType::get(T, Whole->getNumElements()) : T));

  for (GetElementPtrInst *Member : Members) {
    // Either all indices stand in one address, or those of the element in another one.
    auto *Element = dyn_cast<GetElementPtrInst>(Member->getPointerOperand());
    const unsigned MemberIndex = Element ? 1 : getMemberIndex(Array);
    SmallVector<Value *, 4> Indices(Member->idx_begin(), Member->idx_end());
    AllocaInst *Own = Arrays[cast<ConstantInt>(Indices[MemberIndex])->getZExtValue()];
    if (Element)
      Indices[MemberIndex] = Element->getOperand(2);
    else
      Indices.erase(Indices.begin() + MemberIndex);
    replaceAddress(*Member, *Own, Indices);
  }
  eraseWithUsers(Array);
  for (AllocaInst *Own : Arrays)
    if (Own->use_empty())
      Own->eraseFromParent();
    else
      NewArrays.push_back(Own);
}

/// Gives each element a variable of its own, if all indices are known.
static bool splitIntoElements(AllocaInst &Array, SmallVectorImpl<AllocaInst *> &NewVariables) {
  auto *Ty = dyn_cast<ArrayType>(Array.getAllocatedType());
  if (!Ty || Array.isArrayAllocation())
    return false;
  constexpr unsigned ElementIndex = 2;
  for (const User *U : Array.users()) {
    auto *Address = dyn_cast<GetElementPtrInst>(U);
    if (!Address || !startsAtZero(*Address) || Address->getNumOperands() <= ElementIndex)
      return false;
    auto *Index = dyn_cast<ConstantInt>(Address->getOperand(ElementIndex));
    if (!Index || Index->getValue().uge(Ty->getNumElements()) || !isSplittableUse(*Address))
      return false;
  }
  DenseMap<uint64_t, AllocaInst *> Elements; // by their indices, which have different types
  while (!Array.use_empty()) {
    auto *Address = cast<GetElementPtrInst>(Array.user_back());
    AllocaInst *&Element =
        Elements[cast<ConstantInt>(Address->getOperand(ElementIndex))->getZExtValue()];
    if (!Element) {
      Element = new AllocaInst(Ty->getElementType(), Array.getAddressSpace(),
                               /*ArraySize=*/nullptr, Array.getAlign(), "", &Array);
      NewVariables.push_back(Element);
    }
    SmallVector<Value *, 4> Indices(Address->idx_begin(), Address->idx_end());
    Indices.erase(Indices.begin() + 1);
    replaceAddress(*Address, *Element, Indices);
    Address->eraseFromParent();
  }
  Array.eraseFromParent();
  return true;
}

/// How many copies SROA makes of those that there are of the whole array.
static uint64_t countSplitCopies(const AllocaInst &Array, const DataLayout &DL) {
  uint64_t Copies = 0;
  DenseSet<int64_t> Elements; // by their offsets
  SmallVector<std::pair<const Value *, int64_t>, 16> Addresses{{&Array, 0}};
  while (!Addresses.empty()) {
    const auto [Address, Offset] = Addresses.pop_back_val();
    for (const User *U : Address->users()) {
      APInt Distance(DL.getIndexTypeSizeInBits(Address->getType()), Offset, /*isSigned=*/true);
      if (auto *Inner = dyn_cast<GEPOperator>(U)) {
        if (!Inner->accumulateConstantOffset(DL, Distance))
          return 0; // it stays whole
        Addresses.emplace_back(U, Distance.getSExtValue());
      } else if (isa<BitCastInst>(U)) {
        Addresses.emplace_back(U, Offset);
      } else if (isa<MemTransferInst>(U)) {
        ++Copies;
      } else if (isa<LoadInst, StoreInst>(U)) {
        Elements.insert(Offset);
      }
    }
  }
  return Copies * Elements.size();
}

static void checkCopies(const Function &F) {
  constexpr uint64_t FewBytes = 64;
  const DataLayout &DL = F.getParent()->getDataLayout();
  uint64_t Copies = 0;
  for (const Instruction &I : F.getEntryBlock()) {
    auto *Array = dyn_cast<AllocaInst>(&I);
    if (Array && DL.getTypeAllocSize(Array->getAllocatedType()) > FewBytes)
      Copies += countSplitCopies(*Array, DL);
  }
  if (Copies > Most::SplitCopies)
    refuseLargeShader("its copies of arrays have more than " + Twine(Most::SplitCopies) +
                      " elements");
}

bool SplitArrayOfStruct::runOnFunction(Function &F) {
  checkCopies(F);
  constexpr size_t ManyVariables = 1000;
  SmallVector<AllocaInst *, 8> Worklist;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Array = dyn_cast<AllocaInst>(&I))
      Worklist.push_back(Array);
  const bool HasMany = Worklist.size() > ManyVariables;
  bool Changed = false;
  while (!Worklist.empty()) {
    AllocaInst *Array = Worklist.pop_back_val();
    if (HasMany && splitIntoElements(*Array, Worklist)) {
      Changed = true;
      continue;
    }
    SmallVector<GetElementPtrInst *, 16> Members;
    if (!getStruct(*Array) || !findMembers(*Array, Members))
      continue;
    split(*Array, Members, Worklist);
    Changed = true;
  }
  return Changed;
}

char SplitArrayOfStruct::ID = 0;
static PassEntry<SplitArrayOfStruct> Entry("SplitArrayOfStruct", "Split arrays of structures");

FunctionPass *createSplitArrayOfStructPass() { return new SplitArrayOfStruct(); }

} // namespace zgpu
