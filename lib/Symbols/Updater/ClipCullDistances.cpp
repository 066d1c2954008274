//===- ClipCullDistances.cpp - Two arrays that the hardware sees as one ---===//
//
// A shader writes clip and cull distances to arrays of their own. The hardware reads
// eight numbers in a row, the clip distances first:
//
//   gl_ClipDistance[3], gl_CullDistance[2]
//     => gl_CombinedClipCullDistances0 = (clip0, clip1, clip2, cull0)
//        gl_CombinedClipCullDistances1 = cull1
//
// Between stages that are compiled apart the cull distances go from the end to the front. There
// gl_CullDistance[0] is the eighth number, whatever sizes both sides declare.
//
//===----------------------------------------------------------------------===//

#include "Foundation/InstructionBudget.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {
constexpr unsigned GroupSize = 4;
struct Distance {
  const GL_SYMBOL *Symbol = nullptr;
  uint32_t Element = 0;
  uint32_t Offset = 0; ///< behind the place where the symbol begins
};
} // namespace

/// Mesh shaders write attributes by calls that name the variable and its component. An element that
/// is only known when the shader runs counts from this one; both groups follow each other in
/// memory.
static void redirectMeshAttributeWrites(GlobalVariable &Element, GlobalVariable &Combined,
                                        uint32_t Component) {
  for (User *U : make_early_inc_range(Element.users()))
    if (getIntrinsicID(U) == Intrinsic::zgpu_set_mesh_attr) {
      auto *Write = cast<CallInst>(U);
      Write->setArgOperand(
          0, ConstantExpr::getPointerCast(&Combined, Write->getArgOperand(0)->getType()));
      IRBuilder<> Builder(Write);
      Value *Index = Builder.CreateZExtOrTrunc(Write->getArgOperand(3), Builder.getInt32Ty());
      Write->setArgOperand(4, Builder.CreateAdd(Index, Builder.getInt32(Component)));
      Write->setArgOperand(3, ConstantInt::get(Write->getArgOperand(3)->getType(), 0));
    }
}

static void packGroup(ModuleUpdaterHelper &Updater, ArrayRef<Distance> Group, unsigned Number) {
  unsigned Count = GroupSize;
  while (Count && !Group[Count - 1].Symbol)
    --Count;
  assert(Count && "i >= 0");
  const Distance &Last = Group[Count - 1];
  uint32_t Location = Last.Symbol->location +
                      (Last.Offset + std::max<int32_t>(Last.Symbol->component, 0)) / GroupSize;

  Module &M = *Updater.getModule();
  Type *Float = Type::getFloatTy(M.getContext());
  Type *T = Count == 1 ? Float : FixedVectorType::get(Float, Count);
  std::string Name = ("gl_CombinedClipCullDistances" + Twine(Number)).str();
  GlobalVariable *Combined =
      Updater.getOrInsertSymbolGlobal(&M, Updater.getStage(), Name, false, T, LGT_VARYING);
  Updater.addSymbolInfo(
      &M, Combined, uint64_t(Location) * GroupSize,
      makeSymbolIdWord(Semantic::ClipCullVector0 + Number, Count, /*IsInteger=*/false), Count,
      LGT_VARYING);

  SmallVector<GlobalVariable *, GroupSize> Elements;
  SmallVector<CallInst *, GroupSize> Writes;
  SmallVector<Value *, GroupSize> Values(Count, UndefValue::get(Float));
  for (unsigned I = 0; I != Count; ++I) {
    if (!Group[I].Symbol)
      continue;
    GlobalVariable *Element =
        M.getNamedGlobal(makeArrayElementName(Group[I].Symbol->getName(), Group[I].Element));
    if (!Element)
      getReturnBlock(*Updater.getMain()); // without an end there are no outputs
    assert(Element && "can't find corresponding sub GV!");
    if (Updater.getStage() == Stage::Mesh)
      redirectMeshAttributeWrites(*Element, *Combined, I);
    Elements.push_back(Element);
    if (CallInst *Write = findRegisterSetCall(Element)) {
      Values[I] = Write->getArgOperand(1);
      Writes.push_back(Write);
    }
  }
  if (!Writes.empty()) {
    // Behind all of them, in whatever order the shader writes its distances.
    CallInst *LastWrite = Writes.back();
    for (CallInst *Write : Writes)
      if (Write->getParent() == LastWrite->getParent() && LastWrite->comesBefore(Write))
        LastWrite = Write;
    IRBuilder<> Builder = Updater.getBuilder(LastWrite);
    Value *Vector = Values.front();
    if (Count > 1) {
      Vector = UndefValue::get(T);
      for (unsigned I = 0; I != Count; ++I)
        Vector = Builder.CreateInsertElement(Vector, Values[I], I);
    }
    Updater.emitRegisterSet(Combined, Count, Vector, LastWrite);
  }
  for (CallInst *Write : Writes)
    Write->eraseFromParent();
  for (GlobalVariable *Element : Elements) {
    Element->removeDeadConstantUsers();
    if (Element->use_empty())
      Element->eraseFromParent();
  }
}

void ModuleUpdaterHelper::combineClipCullDistances(const GL_SYMBOL *Clip, const GL_SYMBOL *Cull,
                                                   bool CullAtEnd) {
  uint32_t ClipCount = Clip ? Clip->arraySize : 0, CullCount = Cull ? Cull->arraySize : 0;
  if (uint64_t(ClipCount) + CullCount > Most::Distances)
    refuseManyDistances();
  uint32_t FirstCull = CullAtEnd ? Most::Distances - CullCount : ClipCount;
  std::array<Distance, Most::Distances> Table;
  for (uint32_t I = 0; I != ClipCount; ++I)
    Table[I] = {Clip, I, I};
  // A mesh shader finds elements by counting up when it runs.
  assert((!CullAtEnd || StageNumber != Stage::Mesh) && "a mesh shader can't count down");
  for (uint32_t I = 0; I != CullCount; ++I)
    Table[FirstCull + I] = {Cull, CullAtEnd ? CullCount - 1 - I : I, I};
  uint32_t ClipMask = (1u << ClipCount) - 1, CullMask = ((1u << CullCount) - 1) << FirstCull;
  if (!(ClipMask | CullMask))
    return;

  bool HasLow = (ClipMask | CullMask) & 0xF, HasHigh = (ClipMask | CullMask) & 0xF0;
  ArrayRef<Distance> Low = ArrayRef<Distance>(Table).take_front(GroupSize);
  ArrayRef<Distance> High = ArrayRef<Distance>(Table).take_back(GroupSize);
  packGroup(*this, HasLow ? Low : High, 0);
  if (HasLow && HasHigh)
    packGroup(*this, High, 1);

  GlobalVariable *Global = findDXMetaInfo(*mLLVMModule);
  assert(Global && "GV for ZCC_METADATA_SYMBOL_DX should be present");
  StageSummary Info = readDXMetaInfoGlobal(Global);
  Info.clipMask = HasLow ? ClipMask : ClipMask >> GroupSize;
  Info.cullMask = HasLow ? CullMask : CullMask >> GroupSize;
  writeDXMetaInfoGlobal(*Global, Info);
}

} // namespace zcc
