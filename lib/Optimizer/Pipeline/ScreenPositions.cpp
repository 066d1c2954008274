#include "Optimizer/Pipeline/ScreenPositions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/Semantics.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// The language whose shaders have such marks.
static constexpr unsigned MarkedLanguage = 8;

/// The variable with the pixel's place; null when the module doesn't say which one it is.
static const GlobalVariable *findScreenPosition(const Module &M) {
  constexpr unsigned IdOperand = 13;
  if (const NamedMDNode *Variables = M.getNamedMetadata(ModuleName::VariableInfo))
    for (const MDNode *Node : Variables->operands()) {
      auto *Variable = Node->getNumOperands() > IdOperand ? getListedVariable(Node) : nullptr;
      auto *Id = Variable ? mdconst::dyn_extract_or_null<ConstantInt>(Node->getOperand(IdOperand))
                          : nullptr;
      if (Id && Id->equalsInt(Semantic::Position))
        return Variable;
    }
  return nullptr;
}

/// Is Place made of the pixel's x and y?
static bool isScreenPosition(const Value *Place, const Module &M, const NamedMDNode *Bases) {
  const unsigned ID = getIntrinsicID(Place);
  if (ID != Intrinsic::zgpu_icreate_map2 && ID != Intrinsic::zgpu_fcreate_map2)
    return false;
  const GlobalVariable *Position = findScreenPosition(M);
  for (unsigned I = 0; I != 2; ++I) {
    auto *Cast = dyn_cast<CastInst>(cast<CallInst>(Place)->getArgOperand(I));
    Value *Vector;
    if (!Cast || !isa<FPToUIInst, FPToSIInst>(Cast) ||
        !match(Cast->getOperand(0), m_ExtractElt(m_Value(Vector), m_SpecificInt(I))))
      return false;
    auto *Load = dyn_cast<LoadInst>(Vector);
    if (!Load ||
        ZGPUNamedPointer::getAddrSpaceBase(Load->getPointerOperandType(), Bases) != Position)
      return false;
  }
  return true;
}

bool isScreenPositionFetch(const CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  return (ID == Intrinsic::zgpu_isample || ID == Intrinsic::zgpu_gather_4x) &&
         Call.hasMetadataOtherThanDebugLoc() && Call.getMetadata(ModuleName::ScreenCoordTexUsage) &&
         getShaderKind(Call.getModule()) == MarkedLanguage;
}

bool checkScreenPositionFetch(CallInst &Call) {
  enum : unsigned { AttributesOperand = 0, PlaceOperand = 5 };
  enum : uint64_t {
    Dimension = 7 << 4,
    Plane = 2 << 4,
    HasOffset = 1 << 9,
    IsArray = 1 << 10,
    IsLine = 1 << 28
  };
  constexpr uint32_t ScreenPosition = 4;
  Module &M = *Call.getModule();
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  auto *Attributes = dyn_cast<ConstantInt>(Call.getArgOperand(AttributesOperand));
  if (Bases && Attributes &&
      (Attributes->getZExtValue() & (Dimension | HasOffset | IsArray | IsLine)) == Plane &&
      isScreenPosition(Call.getArgOperand(PlaceOperand), M, Bases)) {
    if (!Call.getMetadata(ModuleName::BalanceCandidate))
      return false;
    auto GetWord = [&](uint32_t Word) {
      return ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(M.getContext()), Word));
    };
    Call.setMetadata(ModuleName::BalanceCandidate,
                     MDNode::get(M.getContext(), {GetWord(ScreenPosition), GetWord(0)}));
    M.getOrInsertNamedMetadata(ModuleName::HasBalanceCandidate);
    return true;
  }

  NamedMDNode *List = M.getNamedMetadata(ModuleName::ScreenCoordTexUsage);
  const MDNode *Entry = Call.getMetadata(ModuleName::ScreenCoordTexUsage);
  if (!List || !is_contained(List->operands(), Entry))
    return false;
  SmallVector<MDNode *, 8> Others;
  copy_if(List->operands(), std::back_inserter(Others),
          [&](const MDNode *Node) { return Node != Entry; });
  List->clearOperands();
  for (MDNode *Node : Others)
    List->addOperand(Node);
  if (Others.empty())
    List->eraseFromParent();
  return true;
}

} // namespace zgpu
