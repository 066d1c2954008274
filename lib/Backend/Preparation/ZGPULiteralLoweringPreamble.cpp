//===- ZGPULiteralLoweringPreamble.cpp - Values that the preamble writes --===//
//
// A preamble is code at the start of a shader that runs once for all fibers:
//
//   entry:        %preamble_uid = call i32 @llvm.zgpu.preamble.begin()
//                 ...                            what it computes goes into constant registers
//                 call void @llvm.zgpu.preamble.end(i32 %preamble_uid)
//                 br label %main_shader
//   main_shader:  ...
//
// Those registers lie in front of all literals. When the driver can't write literals,
// the preamble stores them as well.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPULiteralLowering.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

/// Every way from the begin of the preamble leads to its end.
void ZGPULiteralLowering::findPreambleBlocks() {
  SmallVector<const BasicBlock *, 8> Worklist{m_preambleBegin->getParent()};
  PreambleBlocks.insert(m_preambleEnd->getParent());
  while (!Worklist.empty()) {
    const BasicBlock *BB = Worklist.pop_back_val();
    if (PreambleBlocks.insert(BB).second)
      append_range(Worklist, successors(BB));
  }
}

ZGPULiteralLowering::Region ZGPULiteralLowering::getRegion(const BasicBlock &BB) const {
  if (PreambleBlocks.count(&BB))
    return Region::Preamble;
  return is_contained(m_fakePreambleBlocks, &BB) ? Region::FakePreamble : Region::Shader;
}

/// The first block of the shader itself.
BasicBlock &ZGPULiteralLowering::getMainBlock() {
  if (MainBB)
    return *MainBB;
  BasicBlock *Last =
      m_fakePreambleBlocks.empty() ? m_preambleEnd->getParent() : m_fakePreambleBlocks.back();
  MainBB = Last->getSingleSuccessor();
  assert(MainBB && "preamble has more than one successor?");
  if (isa<PHINode>(MainBB->front())) // a loop begins here, and needs its literals before
    MainBB = SplitEdge(Last, MainBB);
  return *MainBB;
}

//===----------------------------------------------------------------------===//
// Constants that the preamble computes
//===----------------------------------------------------------------------===//

/// Gives them slots from Slot on and returns the first one behind.
unsigned ZGPULiteralLowering::placePreambleConstants(unsigned Slot) {
  NamedMDNode *Constants = m_module->getNamedMetadata(ModuleName::PreambleConst);
  if (!Constants || !Constants->getNumOperands())
    return Slot;
  const unsigned Start = Slot;
  for (unsigned I = 0, E = Constants->getNumOperands(); I != E; ++I) {
    MDNode *Old = Constants->getOperand(I);
    assert(Old && "Operand is NULL");
    ZGPUSymbolInfo Symbol;
    ZGPUSymbolInfo::readFromMDNode(Old, Symbol);
    Symbol.LocationWord =
        LocationField::withLocation(Symbol.LocationWord, Slot) | LocationField::IsPlaced;
    MDNode *New = ZGPUSymbolInfo::writeToMDNode(m_module->getContext(), Symbol);
    if (New != Old)
      replaceInNamedLists(*m_module, Old, New);
    Slot += Symbol.ElementCount;
  }
  return Slot > Start && m_slotGranule ? alignTo(Slot, m_slotGranule) : Slot;
}

//===----------------------------------------------------------------------===//
// A preamble for literals
//===----------------------------------------------------------------------===//

static void moveAllocas(BasicBlock &From, Instruction &Place) {
  for (Instruction &I : make_early_inc_range(From))
    if (isa<AllocaInst>(I))
      I.moveBefore(&Place);
}

std::pair<CallInst *, CallInst *> getOrCreatePreamble(Function &F) {
  auto Calls = findPreambleBeginEnd(F);
  if (Calls.second)
    return Calls;
  Module *M = F.getParent();
  BasicBlock &Entry = F.getEntryBlock();
  BasicBlock *Shader = Entry.splitBasicBlock(Entry.begin(), "main_shader");
  assert(Entry.getTerminator() && "the entry BB shoud have a terminator");
  moveAllocas(*Shader, *Entry.getTerminator());

  IRBuilder<> B(Entry.getTerminator());
  CallInst *Begin = B.CreateCall(Intrinsic::getDeclaration(M, Intrinsic::zgpu_preamble_begin), {},
                                 "preamble_uid");
  CallInst *End = B.CreateCall(Intrinsic::getDeclaration(M, Intrinsic::zgpu_preamble_end), {Begin});
  return {Begin, End};
}

void removeUnusedPreamble(Function &F) {
  if (!findPreambleBeginEnd(F).first)
    return;
  BasicBlock &Entry = F.getEntryBlock();
  BasicBlock *Main = Entry.getSingleSuccessor();
  assert(Main && "preamble has more than one successor?");
  moveAllocas(Entry, Main->front());
  const std::string Name = Entry.getName().str();
  DeleteDeadBlock(&Entry);
  Main->setName(Name);
}

Instruction *storeLiteralInPreamble(Constant *V, GlobalVariable *G, Instruction &Place) {
  assert(V && "Val");
  assert(V->getType() && "Value has no type");
  assert(G && "GV");
  constexpr unsigned UniformStore = 4;
  auto *Store = new StoreInst(V, G, Place.getNextNode());
  LLVMContext &Context = G->getContext();
  Store->setMetadata(ModuleName::Uniform,
                     MDNode::get(Context, ConstantAsMetadata::get(ConstantInt::get(
                                              Type::getInt32Ty(Context), UniformStore))));
  return Store;
}

void ZGPULiteralLowering::writeLiteralsInPreamble() {
  if (m_preambleGlobals.empty())
    return;
  assert(m_preambleBegin && "Need SHPS for insertpt");
  Instruction *Place = m_preambleBegin;
  for (GlobalVariable *G : m_preambleGlobals) {
    assert(G && "Invalid gv");
    assert(G->hasInitializer() && "Missing const");
    Place = storeLiteralInPreamble(G->getInitializer(), G, *Place);
  }
  m_writtenLiterals.insert(m_preambleGlobals.begin(), m_preambleGlobals.end());
  m_preambleGlobals.clear();
}

} // namespace zgpu
