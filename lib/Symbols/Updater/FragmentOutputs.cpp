//===- FragmentOutputs.cpp - Colours that a fragment shader writes --------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolIdWord.h"
#include "Symbols/Updater/LinkSteps.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

/// The components of a constant as floats. Nothing when it isn't a constant with Count of them.
static std::optional<SmallVector<float, 4>> getFloats(const Value *V, unsigned Count) {
  auto *C = dyn_cast<Constant>(V);
  if (!C || getVectorLength(C->getType()) != Count)
    return std::nullopt;
  SmallVector<float, 4> Floats;
  for (unsigned I = 0; I != Count; ++I) {
    auto *Component =
        dyn_cast_or_null<ConstantFP>(C->getType()->isVectorTy() ? C->getAggregateElement(I) : C);
    if (!Component)
      return std::nullopt;
    APFloat Number = Component->getValueAPF();
    bool LosesInfo;
    Number.convert(APFloat::IEEEsingle(), APFloat::rmNearestTiesToEven, &LosesInfo);
    Floats.push_back(Number.convertToFloat());
  }
  return Floats;
}

//===----------------------------------------------------------------------===//
// Outputs in half precision
//===----------------------------------------------------------------------===//

/// Matches a vector whose components are those of one constant load, each truncated. Returns the
/// load.
static CallInst *matchTruncatedConstantLoad(Value *V, unsigned Count) {
  CallInst *Load = nullptr;
  uint64_t Seen = 0;
  for (unsigned I = 0; I != Count; ++I) {
    auto *Insert = dyn_cast<InsertElementInst>(V);
    auto *Truncate =
        Insert && Insert->hasOneUse() ? dyn_cast<FPTruncInst>(Insert->getOperand(1)) : nullptr;
    auto *Extract = Truncate && Truncate->hasOneUse()
                        ? dyn_cast<ExtractElementInst>(Truncate->getOperand(0))
                        : nullptr;
    if (!Extract || !Extract->hasOneUse())
      return nullptr;
    auto *To = dyn_cast<ConstantInt>(Insert->getOperand(2));
    auto *From = dyn_cast<ConstantInt>(Extract->getIndexOperand());
    Value *Source = Extract->getVectorOperand();
    if (!To || !From || To->getZExtValue() != From->getZExtValue() ||
        getIntrinsicID(Source) != Intrinsic::zgpu_ldc || (Load && Source != Load))
      return nullptr;
    Load = cast<CallInst>(Source);
    Seen |= uint64_t(1) << To->getZExtValue();
    V = Insert->getOperand(0);
  }
  return Load && Seen == maskTrailingOnes<uint64_t>(Count) &&
                 getVectorLength(Load->getType()) == Count
             ? Load
             : nullptr;
}

/// The output that Node describes is written by Set as New, with all bits.
static void replaceHalfOutput(ModuleUpdaterHelper &Updater, MDNode *Node, ZGPUSymbolInfo &Info,
                              CallInst *Set, Value *New) {
  constexpr uint32_t ComponentMask = 0x3C0000;
  const unsigned Count = getVectorLength(New->getType());
  GlobalVariable *Half = Info.Var;
  auto *Wide = cast<GlobalVariable>(
      Updater.getModule()->getOrInsertGlobal(("$" + Half->getName()).str(), New->getType()));
  Wide->copyAttributesFrom(Half);
  Updater.emitRegisterSet(Wide, Count, New, Set, 0, PrecisionKind(Info.Precision));
  Set->eraseFromParent();
  Info.Var = Wide;
  Info.IdWord = (Info.IdWord & ComponentMask) |
                getSymbolTypeCode(Count, /*IsHalf=*/false, /*IsInteger=*/false);
  Updater.replaceSymbolInfoNode(Node, Info);
  eraseGlobal(Half);
}

/// Does nobody but the call that writes it know the variable?
static bool isWrittenOnce(GlobalVariable &Output) {
  Output.removeDeadConstantUsers();
  if (!Output.hasOneUse())
    return false;
  const User *Only = Output.user_back();
  return !isa<Constant>(Only) || Only->hasOneUse();
}

void widenConvertedOutputs(ModuleUpdaterHelper &Updater, bool HasOwnHalves) {
  NamedMDNode *Outputs = Updater.getModule()->getNamedMetadata(ModuleName::SymbolsOutput);
  if (!Outputs)
    return;
  for (MDNode *Node : SmallVector<MDNode *, 8>(Outputs->operands())) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    if (!Info.Var || Info.getId() || !isWrittenOnce(*Info.Var))
      continue;
    CallInst *Set = findRegisterSetCall(Info.Var);
    auto *Narrowed = Set ? dyn_cast<FPTruncInst>(Set->getArgOperand(1)) : nullptr;
    if (Narrowed && Narrowed->hasOneUse() && (!HasOwnHalves || Narrowed->getMetadata("reassoc")) &&
        Narrowed->getType() == Info.Var->getValueType()) {
      replaceHalfOutput(Updater, Node, Info, Set, Narrowed->getOperand(0));
      Narrowed->eraseFromParent();
    }
  }
}

void widenSingleHalfOutput(ModuleUpdaterHelper &Updater) {
  constexpr uint32_t HalfVector = 32;
  Module &M = *Updater.getModule();
  NamedMDNode *Outputs = M.getNamedMetadata(ModuleName::SymbolsOutput);
  if (!Outputs || Outputs->getNumOperands() != 1)
    return;
  MDNode *Node = Outputs->getOperand(0);
  ZGPUSymbolInfo Info;
  ZGPUSymbolInfo::readFromMDNode(Node, Info);
  CallInst *Set = Info.Var && !Info.getId() && Info.getDataTypeCode() == HalfVector
                      ? findRegisterSetCall(Info.Var)
                      : nullptr;
  auto *Count =
      Set && Set->arg_size() >= 4 ? dyn_cast<ConstantInt>(Set->getArgOperand(3)) : nullptr;
  if (!Count || Count->getZExtValue() != 4)
    return;

  Value *Old = Set->getArgOperand(1), *New;
  if (std::optional<SmallVector<float, 4>> Floats = getFloats(Old, 4))
    New = ConstantDataVector::get(M.getContext(), *Floats);
  else
    New = matchTruncatedConstantLoad(Old, 4);
  if (!New)
    return;
  replaceHalfOutput(Updater, Node, Info, Set, New);
  // The narrow vector goes with its last use.
  for (unsigned I = 0; I != 4 && isa<InsertElementInst>(Old); ++I) {
    auto *Insert = cast<InsertElementInst>(Old);
    auto *Truncate = cast<Instruction>(Insert->getOperand(1));
    auto *Extract = cast<Instruction>(Truncate->getOperand(0));
    Old = Insert->getOperand(0);
    for (Instruction *Dead : {static_cast<Instruction *>(Insert), Truncate, Extract})
      Dead->eraseFromParent();
  }
}

//===----------------------------------------------------------------------===//
// What the driver wants to know, or to have
//===----------------------------------------------------------------------===//

void recordConstantColorOutputs(Module &M) {
  const NamedMDNode *Outputs = M.getNamedMetadata(ModuleName::SymbolsOutput);
  if (!Outputs)
    return;
  SmallVector<MDNode *, 8> Colors;
  LLVMContext &C = M.getContext();
  for (const MDNode *Node : Outputs->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    CallInst *Set = Info.Var && !Info.getId() ? findRegisterSetCall(Info.Var) : nullptr;
    auto *Count =
        Set && Set->arg_size() >= 4 ? dyn_cast<ConstantInt>(Set->getArgOperand(3)) : nullptr;
    std::optional<SmallVector<float, 4>> Color;
    if (Count && Count->getZExtValue() <= 4)
      Color = getFloats(Set->getArgOperand(1), Count->getZExtValue());
    if (!Color)
      return; // all or none
    Color->resize(4);
    SmallVector<Metadata *, 5> Words = {
        ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(C), Info.getLocation() / 4))};
    for (float Component : *Color)
      Words.push_back(ConstantAsMetadata::get(ConstantFP::get(Type::getFloatTy(C), Component)));
    Colors.push_back(MDNode::get(C, Words));
  }
  for (MDNode *Color : Colors)
    M.getOrInsertNamedMetadata(ModuleName::ConstColorOutputData)->addOperand(Color);
}

void swizzleColorOutput(Module &M, const StageSymbolTable &Symbols) {
  GlobalVariable *Color = M.getNamedGlobal("$gv0");
  if (!Color)
    for (const GL_SYMBOL &Symbol : Symbols[SymbolKind::Output])
      if (Symbol.location == 0 && !Symbol.dualSrcBlendingIndex) {
        // The elements of an array are variables of their own.
        Color = M.getNamedGlobal(makeArrayElementName(Symbol.getName(), 0));
        if (!Color)
          Color = M.getNamedGlobal(Symbol.getName());
        break;
      }
  if (!Color || getVectorLength(Color->getValueType()) != 4)
    return;
  auto Swizzle = [](User *U) {
    unsigned ID = getIntrinsicID(U);
    if (ID != Intrinsic::zgpu_global_fset_reg && ID != Intrinsic::zgpu_global_iset_reg)
      return;
    auto *Set = cast<CallInst>(U);
    Value *V = Set->getArgOperand(1);
    assert(getVectorLength(V->getType()) == 4 &&
           "Store has to be a vec4 else patching will be messy");
    IRBuilder<> Builder(Set);
    Value *New = UndefValue::get(V->getType());
    unsigned To = 0;
    for (uint64_t From : {1, 2, 0, 3})
      New = Builder.CreateInsertElement(New, Builder.CreateExtractElement(V, From), To++);
    Set->setArgOperand(1, New);
  };
  SmallVector<User *, 8> Users(Color->users());
  for (User *U : Users) {
    Swizzle(U);
    if (isa<ConstantExpr>(U))
      for (User *Outer : SmallVector<User *, 4>(U->users()))
        Swizzle(Outer);
  }
}

} // namespace zcc
