#include "Backend/Scheduling/OnRequest/LongSyncNotes.h"
#include "Foundation/ModuleNames.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static StringRef getName(const MachineBasicBlock &MBB) {
  return MBB.getBasicBlock() ? MBB.getBasicBlock()->getName() : "(null)";
}

static void addNote(const MachineBasicBlock &MBB, StringRef List, Metadata *Detail = nullptr) {
  Module &M = *const_cast<Module *>(MBB.getParent()->getFunction().getParent());
  SmallVector<Metadata *, 2> Operands = {MDString::get(M.getContext(), getName(MBB))};
  if (Detail)
    Operands.push_back(Detail);
  M.getOrInsertNamedMetadata(List)->addOperand(MDNode::get(M.getContext(), Operands));
}

void LongSyncNotes::noteOrderedSamples(const MachineBasicBlock &MBB, unsigned Opcode) {
  Type *Int32 = Type::getInt32Ty(MBB.getParent()->getFunction().getContext());
  addNote(MBB, ModuleName::BbLongSyncGroupLocalityInfo,
          ConstantAsMetadata::get(ConstantInt::get(Int32, Opcode)));
}

void LongSyncNotes::noteKeptOrder(const MachineBasicBlock &MBB) {
  addNote(MBB, ModuleName::PreserveLsyncOrderForCoopMat);
}

void LongSyncNotes::read(const Module &M) {
  auto ForEachNote = [&](StringRef List, auto Visit) {
    if (const NamedMDNode *Notes = M.getNamedMetadata(List))
      for (const MDNode *Note : Notes->operands())
        if (const auto *Name =
                Note->getNumOperands() ? dyn_cast_or_null<MDString>(Note->getOperand(0)) : nullptr)
          Visit(Name->getString(), *Note);
  };
  ForEachNote(ModuleName::BbLongSyncGroupLocalityInfo, [&](StringRef Name, const MDNode &Note) {
    if (Note.getNumOperands() < 2)
      return;
    const auto *Opcode = mdconst::dyn_extract_or_null<ConstantInt>(Note.getOperand(1));
    if (Opcode && Opcode->getValue().getActiveBits() <= 32)
      Blocks[Name].Opcodes.insert(Opcode->getZExtValue());
  });
  ForEachNote(ModuleName::PreserveLsyncOrderForCoopMat,
              [&](StringRef Name, const MDNode &) { Blocks[Name].KeepsOrder = true; });
}

const LongSyncNotes::BlockNotes *LongSyncNotes::find(const MachineBasicBlock &MBB) const {
  const auto Found = Blocks.find(getName(MBB));
  return Found == Blocks.end() ? nullptr : &Found->second;
}

} // namespace zgpu
