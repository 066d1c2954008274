//===- SetupZGPUIntrinsics.cpp - Inputs and outputs move to registers -----===//
//
// Front ends access a stage's interface by name, through null pointers into address
// spaces. Once the program is known, each access becomes a register for each component:
//
//   %uv = load <2 x float>, <2 x float> addrspace(8388609)* null
//     =>
//   %uv.x = call float @llvm.zgpu.global.fget.reg(@uv, i32 0, i32 1)
//   %uv.y = call float @llvm.zgpu.global.fget.reg(@uv, i32 1, i32 1)
//
// Arrays become a variable for each element. What is unused then goes.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/SymbolInfo.h"
#include "Program/Passes/Passes.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

class SetupZGPUIntrinsics : public ModulePass {
public:
  static char ID;
  SetupZGPUIntrinsics(uint32_t Stage, ModuleUpdaterHelper &Updater)
      : ModulePass(ID), ShaderStage(Stage), Updater(Updater) {}
  StringRef getPassName() const override { return "RODeza SetupZGPUIntrinsics"; }
  bool runOnModule(Module &M) override;

private:
  void collectDowngraded(const Module &M, StringRef List);
  void prepareInterpolationArrays(Module &M, const SymbolInfoMap &Infos);
  void detachArrays(Module &M);
  void eraseUnused(const SymbolInfoMap &Infos);

  uint32_t ShaderStage;
  ModuleUpdaterHelper &Updater;
  /// Arrays whose elements are variables now: their records stay without them.
  SmallVector<MDNode *, 16> Downgraded;
  /// Read at places that only the shader knows.
  SmallPtrSet<GlobalVariable *, 4> InterpolatedAt;
};

template <typename Function> void forEachGlobal(const Module &M, StringRef List, Function Do) {
  if (const NamedMDNode *Nodes = M.getNamedMetadata(List))
    for (const MDNode *Node : Nodes->operands())
      if (auto *Global = getListedVariable(Node))
        Do(Global, const_cast<MDNode *>(Node));
}

} // namespace

char SetupZGPUIntrinsics::ID = 0;

bool SetupZGPUIntrinsics::runOnModule(Module &M) {
  Downgraded.clear();
  InterpolatedAt.clear();
  Updater.clearDeadInstructions();
  Updater.clearPerVertexSymbols();
  M.getOrInsertNamedMetadata(ModuleName::SymbolsInput);
  M.getOrInsertNamedMetadata(ModuleName::SymbolsOutput);
  forEachGlobal(M, ModuleName::SymbolsInterpolateAt,
                [&](GlobalVariable *G, MDNode *) { InterpolatedAt.insert(G); });
  forEachGlobal(M, ModuleName::SymbolsPervertexKHR,
                [&](GlobalVariable *G, MDNode *) { Updater.addPerVertexSymbol(G); });

  // Arrays over the vertices of a primitive stay arrays in memory.
  bool IsTessControl = ShaderStage == Stage::TessControl;
  if (!IsTessControl && ShaderStage != Stage::TessEval && ShaderStage != Stage::Geometry)
    collectDowngraded(M, ModuleName::SymbolsInput);
  if (!IsTessControl)
    collectDowngraded(M, ModuleName::SymbolsOutput);

  SymbolInfoMap Infos = buildSymbolInfoMap(M);
  prepareInterpolationArrays(M, Infos);
  // The first interpolation moves the reads of its coordinates, so nobody walks the blocks then.
  std::vector<Instruction *> Instructions;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      Instructions.push_back(&I);
  for (Instruction *I : Instructions)
    Updater.rewriteNamedPointerAccess(I, Infos);
  Updater.eraseDeadInstructions();
  if (!Infos.empty()) {
    detachArrays(M);
    eraseUnused(Infos);
  }

  bool HasOutputs = M.getNamedMetadata(ModuleName::SymbolsOutput)->getNumOperands();
  if (ShaderStage == Stage::Vertex && !Updater.isPositionWritten() &&
      (!Updater.isVulkan() || !HasOutputs))
    Updater.ensurePositionOutput();
  return true;
}

void SetupZGPUIntrinsics::collectDowngraded(const Module &M, StringRef List) {
  forEachGlobal(M, List, [&](GlobalVariable *G, MDNode *Node) {
    if (G->getValueType()->isArrayTy() && !ZGPUNamedPointer::IsNamedPointer(G))
      Downgraded.push_back(Node);
  });
}

/// The elements must be there before somebody asks for their places.
void SetupZGPUIntrinsics::prepareInterpolationArrays(Module &M, const SymbolInfoMap &Infos) {
  constexpr uint64_t InputLocation = 8;
  if (ShaderStage != Stage::Fragment || (!M.getNamedMetadata(ModuleName::SymbolsPervertexKHR) &&
                                         !M.getNamedMetadata(ModuleName::SymbolsInterpolateAt)))
    return;
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  for (Function &F : M)
    if (getIntrinsicID(F) == Intrinsic::zgpu_get_sym_loc_by_enum)
      for (User *U : F.users()) {
        auto *Query = cast<CallInst>(U);
        Value *Pointer = Query->getArgOperand(0);
        if (cast<ConstantInt>(Query->getArgOperand(2))->getZExtValue() != InputLocation ||
            !ZGPUNamedPointer::IsNamedPointer(Pointer))
          continue;
        assert(Bases && "Can't find named meta data");
        GlobalVariable *Global = ZGPUNamedPointer::getAddrSpaceBase(Pointer->getType(), Bases);
        auto Found = Infos.find(Global);
        if (Found != Infos.end())
          Updater.splitArrayedSymbol(Global, Found->second);
      }
}

void SetupZGPUIntrinsics::detachArrays(Module &M) {
  for (MDNode *Node : Downgraded) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    Info.Var = nullptr;
    replaceInNamedLists(M, Node, ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info));
  }
}

void SetupZGPUIntrinsics::eraseUnused(const SymbolInfoMap &Infos) {
  for (const auto &Entry : Infos) {
    GlobalVariable *Global = Entry.first;
    if (Global->use_empty() && !Global->getValueType()->isArrayTy() &&
        !ZGPUNamedPointer::IsNamedPointer(Global) && !Updater.isViewIdInput(Global) &&
        !InterpolatedAt.contains(Global) && !Updater.isPerVertexSymbol(Global))
      Global->eraseFromParent();
  }
}

ModulePass *createSetupZGPUIntrinsicsPass(uint32_t Stage, ModuleUpdaterHelper &Updater) {
  return new SetupZGPUIntrinsics(Stage, Updater);
}

} // namespace zcc
