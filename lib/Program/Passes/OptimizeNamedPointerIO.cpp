//===- OptimizeNamedPointerIO.cpp - Inputs in memory that nobody reads ----===//
//
// Tessellation and geometry shaders find their inputs in memory. Those that the linked
// shader never reads go. Outputs of a tessellation control shader that its invocations read
// back are listed, since they must stay whatever the next stage reads.
//
//===----------------------------------------------------------------------===//

#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Program/Passes/Passes.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

class OptimizeNamedPointerIO : public ModulePass {
public:
  static char ID;
  explicit OptimizeNamedPointerIO(uint32_t Stage) : ModulePass(ID), stage(Stage) {}
  StringRef getPassName() const override { return "RODeza optimize named pointer input output"; }
  bool runOnModule(Module &M) override;

private:
  uint32_t stage;
};

char OptimizeNamedPointerIO::ID;

} // namespace

bool OptimizeNamedPointerIO::runOnModule(Module &M) {
  StringRef List;
  switch (stage) {
  case Stage::TessControl:
    List = ModuleName::TcsIo;
    break;
  case Stage::TessEval:
    List = ModuleName::TesIo;
    break;
  case Stage::Geometry:
    List = ModuleName::GsIo;
    break;
  default:
    return false;
  }
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  if (!Bases)
    return false;

  // What a variable is, as front ends write it.
  enum : uint32_t {
    BlockInput = 2,
    VertexInput = 4,
    VertexOutput = 5,
    PatchOutput = 7,
    BoundingBox = 12
  };
  SmallSetVector<GlobalVariable *, 16> Unread, ReadBack;
  SmallPtrSet<GlobalVariable *, 16> Outputs;
  if (const NamedMDNode *Nodes = M.getNamedMetadata(List))
    for (const MDNode *Node : Nodes->operands()) {
      auto *Global = getListedVariable(Node);
      uint32_t Kind = 0;
      readMetaWords(getConstantOperand(Node, 1), Kind);
      if (!Global)
        continue;
      if (stage == Stage::TessEval || Kind == BlockInput || Kind == VertexInput)
        Unread.insert(Global);
      else if (stage == Stage::TessControl &&
               (Kind == VertexOutput || Kind == PatchOutput || Kind == BoundingBox))
        Outputs.insert(Global);
    }

  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (GlobalVariable *Base = isa<LoadInst>(I) ? getAccessedBase(I, Bases) : nullptr)
        if (!Unread.remove(Base) && Outputs.contains(Base))
          ReadBack.insert(Base);

  for (GlobalVariable *Global : Unread)
    eraseGlobal(Global);
  if (!ReadBack.empty()) {
    SmallVector<Metadata *, 8> Operands;
    for (GlobalVariable *Global : ReadBack)
      Operands.push_back(ConstantAsMetadata::get(Global));
    M.getOrInsertNamedMetadata(ModuleName::TcsOutputReadBack)
        ->addOperand(MDNode::get(M.getContext(), Operands));
  }
  return true;
}

ModulePass *createOptimizeNamedPointerIOPass(uint32_t Stage) {
  return new OptimizeNamedPointerIO(Stage);
}

} // namespace zcc
