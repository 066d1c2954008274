//===- SharedConstants.cpp - Constants that others have set up ------------===//
//
// A binning shader runs before the drawing shader of the same draw. When both go through one
// command stream, it finds in its registers what the drawing shader has asked for, as the
// module's list of ranges says. Its own loads of these ranges read the registers.
//
// Stages can also share constants in registers of their own. The preamble copies them to where
// the shader reads them.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Preload/Preamble.h"
#include "Backend/Preparation/Preload/PreloadState.h"
#include "Backend/Preparation/Preload/Steps.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Constants of the drawing shader
//===----------------------------------------------------------------------===//

namespace {

/// In rows, but for the register.
struct DrawRange {
  uint32_t RegIndex, Slot, StartAddr, Size;

  bool contains(uint32_t OtherSlot, uint64_t Start, uint64_t Length) const {
    return Slot == OtherSlot && StartAddr <= Start && Start + Length <= uint64_t(StartAddr) + Size;
  }
};

} // namespace

static SmallVector<DrawRange, 8> readDrawRanges(const Module &M) {
  SmallVector<DrawRange, 8> Ranges;
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::CbScs);
  for (unsigned I = 0; I + 1 < List->getNumOperands(); ++I) { // the last node sums up the others
    uint32_t Numbers[4];
    for (unsigned N = 0; N != 4; ++N)
      Numbers[N] = getIntOperand(List->getOperand(I), N).value_or(0);
    Ranges.push_back({Numbers[0], Numbers[1], Numbers[2], Numbers[3]});
  }
  return Ranges;
}

void readDrawConstants(PreloadState &State) {
  const SmallVector<DrawRange, 8> Ranges = readDrawRanges(State.M);
  if (Ranges.empty())
    return;
  constexpr unsigned RowBytes = 16;
  for (CallInst *Load : State.ConstantLoads) {
    const ConstantLoad L(*Load);
    auto *Slot = dyn_cast<ConstantInt>(L.getBuffer());
    if (!L.hasSlot() || !Slot)
      continue;
    uint64_t Start = 0, Length = 1;
    if (L.getStaticIndex())
      Start = L.getStaticRow();
    else if (const ConstantInt *End = L.getRangeEnd())
      Length = divideCeil(End->getZExtValue(), RowBytes);
    else
      continue;
    const DrawRange *Range = find_if(Ranges, [&](const DrawRange &R) {
      return R.contains(Slot->getZExtValue(), Start, Length);
    });
    if (Range == Ranges.end())
      continue;
    // The load's index, counted from the start of the range.
    uint32_t Index = L.getStaticIndex() ? L.getStaticIndex()->getZExtValue() : 0;
    Index -= Range->StartAddr * (L.isScalar() ? RowComponents : 1);
    auto GetNumber = [&](uint32_t N) { return ConstantAsMetadata::get(State.getInt(N)); };
    Load->setMetadata(ModuleName::PromoteLdcScs,
                      MDNode::get(State.M.getContext(),
                                  {GetNumber(Index), GetNumber(Range->RegIndex),
                                   GetNumber(Range->Size), GetNumber(!L.getStaticIndex())}));
  }
}

//===----------------------------------------------------------------------===//
// Registers that stages share
//===----------------------------------------------------------------------===//

void storeSharedConstants(PreloadState &State, unsigned First, unsigned Count, GlobalVariable &G) {
  Function *Callee = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_stsc, {G.getType()});
  CallInst *Store = CallInst::Create(Callee, {&G, State.getInt(First), State.getInt(Count)}, "",
                                     &*State.F->getEntryBlock().getFirstInsertionPt());
  State.setPerShaderUniform(*Store);
  State.PreambleInserts.insert(Store);
}

constexpr unsigned IselVecLimit = 64; // components that one instruction stores

/// Components of a large read lie in several variables, one behind the other.
static void replaceElements(PreloadState &State, CallInst &Read, ArrayRef<GlobalVariable *> Parts) {
  for (User *U : make_early_inc_range(Read.users())) {
    auto *EEI = dyn_cast<ExtractElementInst>(U);
    assert(EEI && "User is not extractelement, workaround may not work");
    IRBuilder<> B(EEI);
    Value *Index = B.CreateZExtOrTrunc(EEI->getIndexOperand(), B.getInt32Ty());
    Value *Place = B.CreateURem(Index, B.getInt32(IselVecLimit));
    auto ReadFrom = [&](GlobalVariable *Part) {
      return createConstantRead(State, *Part, EEI->getType(), *Place, /*Count=*/1, *EEI);
    };
    Value *Element = nullptr;
    if (auto *Known = dyn_cast<ConstantInt>(Index)) {
      assert(Known->getZExtValue() < IselVecLimit * Parts.size() && "an element that isn't read");
      Element = ReadFrom(Parts[Known->getZExtValue() / IselVecLimit]);
    } else {
      Element = ReadFrom(Parts.front());
      for (unsigned I = 1; I != Parts.size(); ++I)
        Element = B.CreateSelect(B.CreateICmpUGE(Index, B.getInt32(I * IselVecLimit)),
                                 ReadFrom(Parts[I]), Element);
    }
    EEI->replaceAllUsesWith(Element);
    State.erase(*EEI);
  }
}

void loadSharedConstants(PreloadState &State) {
  for (CallInst *Read : State.SharedConstantReads) {
    const unsigned Start = cast<ConstantInt>(Read->getArgOperand(1))->getZExtValue();
    const unsigned ScalarSize = cast<ConstantInt>(Read->getArgOperand(2))->getZExtValue();
    assert(ScalarSize && "a read has a size");
    assert(ScalarSize <= 3 * IselVecLimit && "Unsupported STSC workaround");
    Type *Element = Read->getType()->getScalarType();
    SmallVector<GlobalVariable *, 3> Parts;
    for (unsigned Done = 0; Done < ScalarSize; Done += IselVecLimit) {
      const unsigned Count = std::min(ScalarSize - Done, IselVecLimit);
      const bool IsVector = Read->getType()->isVectorTy() && (Count > 1 || !Done);
      Type *T = IsVector ? FixedVectorType::get(Element, Count) : Element;
      Parts.push_back(createPreambleConstant(State, T, "sharedConstants"));
      storeSharedConstants(State, Start + Done, Count, *Parts.back());
    }
    if (ScalarSize > IselVecLimit)
      replaceElements(State, *Read, Parts);
    else
      Read->replaceAllUsesWith(
          createConstantRead(State, *Parts.front(), Element, *State.getInt(0), ScalarSize, *Read));
    State.erase(*Read);
  }
  State.SharedConstantReads.clear();
  State.Cursor.alignTo(State.Unit / RowComponents);
}

} // namespace zgpu
