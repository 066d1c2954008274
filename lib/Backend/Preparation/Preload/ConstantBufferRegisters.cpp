//===- ConstantBufferRegisters.cpp - Ranges of buffers get registers ------===//
//
// Each chosen range becomes a variable with a place in the constant registers. Its initial
// value tells the driver what to copy there before the shader starts, and its loads say
// from where in it they read:
//
//   @cb2_0_15 = constant <12 x float> <0, 0, 0, 2 (slot), 0 (bytes), 0, 16 (components), ...>
//   ldc(buffer 2, row 1) !promote.ldc !{1, @cb2_0_15, ...}
//
// Or the preamble copies the range itself. Only then can the buffer be a descriptor, or
// begin elsewhere in each draw.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Preload/ConstantBuffers.h"
#include "Backend/Preparation/Preload/Preamble.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

namespace zgpu {

// Gives the chosen ranges their places in the constant registers and records them for the driver
// and for selection. publish reports the totals that add and select left in State, then place
// takes the candidates of Selected one by one: it creates the variable, finds its register, has
// the preamble fill it where needed, and marks the loads. State.Cursor hands out registers in the
// order of Selected, so select must have run before. Selected is empty afterwards.
void ConstantBuffers::publish() {
  addUsageNode();
  for (Candidate &C : Selected)
    place(C);
  Selected.clear();
}

/// Which buffers the driver needn't bind, and how many components are still read from memory.
void ConstantBuffers::addUsageNode() {
  if (State.Options.EnableLegacyCBPreloadViaPreamble)
    State.PromotableSlots = 0;
  if (!State.PromotableSlots && !State.NumComponentsLeft)
    return;
  LLVMContext &Context = State.M.getContext();
  const uint32_t Words[] = {State.PromotableSlots, State.NumComponentsLeft};
  NamedMDNode *Usage = State.M.getOrInsertNamedMetadata(ModuleName::Cbusagedata);
  Usage->clearOperands(); // both count the whole module
  Usage->addOperand(
      MDNode::get(Context, ConstantAsMetadata::get(ConstantDataVector::get(Context, Words))));
}

//===----------------------------------------------------------------------===//
// The range
//===----------------------------------------------------------------------===//

static std::string getRangeName(const Candidate &C, unsigned Unit, bool UsesPreamble) {
  // Units 1 to 2 of slot 2, with 16 components to a unit, give cb2_16_47 without preamble loads.
  // The bounds are whole units, even when C.size ends earlier.
  std::string Name;
  raw_string_ostream OS(Name);
  OS << "cb";
  if (!UsesPreamble)
    OS << C.slot;
  else if (!C.isBindless())
    OS << C.slot << "_nonbindless";
  else if (C.isDynBindlessOffset)
    OS << C.bindlessBase << "_?_bindless";
  else
    OS << C.bindlessBase << '_' << C.descOffset << "_bindless";
  OS << '_' << Unit * C.startUnit << '_' << Unit * (C.lastUnit + 1) - 1;
  return Name;
}

/// The driver reads the words as numbers, whatever their type.
static Constant *makeUsageRecord(LLVMContext &Context, const Candidate &C, uint64_t ByteOffset) {
  constexpr unsigned NumWords = 12;
  uint32_t Words[NumWords] = {};
  // Words 4 and 5 are the low and high half of the byte offset, word 6 counts components. The
  // others stay 0.
  Words[3] = C.slot;
  Words[4] = uint32_t(ByteOffset);
  Words[5] = ByteOffset >> 32;
  Words[6] = C.size;
  if (!C.Loads.front()->getType()->isFPOrFPVectorTy())
    return ConstantDataVector::get(Context, Words);
  // Converted by value, not by bits: 16 becomes 16.0.
  SmallVector<float, NumWords> Floats(std::begin(Words), std::end(Words));
  return ConstantDataVector::get(Context, Floats);
}

void ConstantBuffers::place(Candidate &C) {
  const bool UsesPreamble = State.usesPreambleLoads(), IsShared = isSharedRange(C);
  // The chip flag that IsStored needs rules out isSharedRange, so a stored range is also
  // IsInPreamble. That is why IsStored is asked first further down.
  const bool IsStored = UsesPreamble && C.slot == SharedConstantsSlot && State.HasSharedConstants &&
                        getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC);
  const bool IsInPreamble =
      UsesPreamble && !IsShared && (IsStored || State.loadsInPreamble(C.isBindless()));
  assert(C.size != 0 && "Candidate->size != 0");
  // Returning here, before registers are allocated and loads are marked, leaves the loads reading
  // memory. The count grows by the whole range at once, so it may pass the budget; ranges after
  // that are placed.
  if (UsesPreamble && C.Loads.front()->getMetadata(ModuleName::UniformLoad) &&
      NumSkippedUniformLoads < State.UniformLoadBudget) {
    NumSkippedUniformLoads += C.Loads.size();
    return;
  }

  uint64_t ByteOffset = uint64_t(C.startUnit) * State.Unit * 4;
  if (IsShared) {
    // The record of a shared range starts at the lowest row that setSharedSize noted, not at its
    // unit: row 3 gives byte 48.
    const unsigned SharedConstantsOffset = State.LowestSharedOffset;
    assert(SharedConstantsOffset != UINT_MAX && "Shared constants offset not found?");
    ByteOffset = uint64_t(SharedConstantsOffset) * RowComponents * 4;
  }
  Constant *Record = makeUsageRecord(State.M.getContext(), C, ByteOffset);
  auto *Registers = new GlobalVariable(
      State.M, Record->getType(), /*isConstant=*/true, GlobalValue::InternalLinkage, Record,
      getRangeName(C, State.Unit, UsesPreamble), nullptr, GlobalValue::NotThreadLocal,
      UsesPreamble ? AddressSpace::Constant : 0);

  // The place of a shared range follows from its unit alone and takes nothing from the cursor.
  // loadInPreamble divides First by RowComponents, so it has to lie on a row boundary.
  unsigned First = SharedConstBeginReg + State.Unit * C.startUnit;
  if (!IsShared)
    First = State.Cursor.allocate(C.size, State.Unit, State.Unit);
  ZGPUSymbolInfo Symbol;
  Symbol.Var = Registers;
  Symbol.Category = IsInPreamble ? LGT_PREAMBLE_CONST : LGT_CONSTANT_BUFFER;
  Symbol.ElementCount = C.size;
  Symbol.LocationWord = First | LocationField::IsPlaced;
  Symbol.IdWord = 4;
  Symbol.Word5 = IsInPreamble ? ~0u : 0;
  State.M.getOrInsertNamedMetadata(ModuleName::SymbolsConst)
      ->addOperand(ZGPUSymbolInfo::writeToMDNode(State.M.getContext(), Symbol));

  if (IsStored)
    storeSharedConstants(State, State.Unit * C.startUnit, C.size, *Registers);
  else if (IsInPreamble)
    loadInPreamble(C, *Registers, First);
  markPromoted(C, *Registers);
  if (UsesPreamble && C.isBindless())
    addDynamicCacheData(C);
}

//===----------------------------------------------------------------------===//
// Its loads
//===----------------------------------------------------------------------===//

void ConstantBuffers::markPromoted(const Candidate &C, GlobalVariable &Registers) {
  LLVMContext &Context = State.M.getContext();
  auto GetNumber = [&](uint32_t N) { return ConstantAsMetadata::get(State.getInt(N)); };
  for (CallInst *Load : C.Loads) {
    const ConstantLoad L(*Load);
    const ConstantInt *Index = L.getStaticIndex();
    // Counted in the load's own steps, components for a scalar load and rows otherwise. With
    // startUnit 2 and units of 16, row 9 becomes 9 - 32 / 4 = 1 and component 37 becomes 5. An
    // indexed load keeps 0 and is flagged in the node instead.
    uint32_t RelativeIndex = 0;
    if (Index)
      RelativeIndex =
          Index->getZExtValue() - C.startUnit * State.Unit / (L.isScalar() ? 1 : RowComponents);
    // PerDrawOffsets::finish tells promoted loads from the others by this node, so it must be set
    // before that runs.
    Load->setMetadata(
        ModuleName::PromoteLdc,
        MDNode::get(Context, {GetNumber(RelativeIndex), ConstantAsMetadata::get(&Registers),
                              GetNumber(C.size), GetNumber(!Index), GetNumber(C.startUnit)}));
    if (!Index)
      moveToUsers(*Load);
  }
}

/// An indexed read sets up the address register, so it goes where its value is needed. Not into a
/// loop, where that would happen again and again.
void ConstantBuffers::moveToUsers(CallInst &Load) const {
  // Nothing is changed until the checks have passed: the users are extracts in the load's block,
  // and their readers share one block. The load dominates that block, so its operands are
  // available there. A PHI stops the move, since it needs its value at the end of a predecessor.
  const BasicBlock *Target = nullptr;
  for (const User *U : Load.users()) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    if (!Extract || Extract->getParent() != Load.getParent())
      return;
    for (const User *Reader : Extract->users()) {
      auto *I = dyn_cast<Instruction>(Reader);
      if (!I || isa<PHINode>(I) || (Target && Target != I->getParent()))
        return;
      Target = I->getParent();
    }
  }
  if (!Target || Target == Load.getParent() ||
      State.getLoops().getLoopFor(Target) != State.getLoops().getLoopFor(Load.getParent()))
    return;
  Load.moveBefore(&*const_cast<BasicBlock *>(Target)->getFirstInsertionPt());
  // Left in the old block, the extracts would use the load before it is defined.
  for (User *U : make_early_inc_range(Load.users()))
    cast<Instruction>(U)->moveAfter(&Load);
}

//===----------------------------------------------------------------------===//
// Copies by the preamble
//===----------------------------------------------------------------------===//

void ConstantBuffers::loadInPreamble(const Candidate &C, GlobalVariable &Registers,
                                     unsigned First) {
  constexpr unsigned MostRows = 256; // that one instruction copies
  const unsigned UnitRows = State.Unit / RowComponents;
  // Of the last unit only what is read. A size that isn't a multiple of a unit ends there already.
  unsigned Rows = divideCeil(C.size, RowComponents);
  // Units 1 and 2 with 4 rows each, size 32, last row read 9: of 8 rows, 4 - 1 - 9 % 4 = 2 are
  // dropped, which leaves rows 4 to 9.
  if (C.size % State.Unit == 0)
    Rows -= UnitRows - 1 - C.maxIndex % UnitRows;

  Instruction *Place = nullptr; // behind it
  Value *Descriptor = State.getInt(C.descOffset), *StartRow = nullptr;
  if (C.isDynBindlessOffset) {
    // Loads of one candidate agree in the value number of their descriptor, so the first one's
    // operand serves for the range. The copy must come after that value is computed.
    Descriptor = C.Loads.front()->getArgOperand(2);
    Place = dyn_cast<Instruction>(Descriptor);
    assert(Place && "not an instruction");
  }
  if (Instruction *Offset = C.PerDraw.V) {
    assert(!C.isDynBindlessOffset && "Cannot be DBO");
    // The offset is in bytes, the copy counts rows: 48 >> 4 = 3.
    Place = BinaryOperator::CreateLShr(Offset, State.getInt(Log2_32(RowComponents * 4)));
    Place->insertAfter(Offset);
    State.setPerShaderUniform(*Place);
    StartRow = Place;
  }

  IRBuilder<> Builder(State.M.getContext());
  // Ordinary instructions can't stand among PHIs, so behind a PHI means the first insertion point
  // of its block. Without a Place the operands are constants, and the entry block will do.
  if (Place)
    Builder.SetInsertPoint(Place->getParent(), isa<PHINode>(Place)
                                                   ? Place->getParent()->getFirstInsertionPt()
                                                   : std::next(Place->getIterator()));
  else
    Builder.SetInsertPoint(&*State.F->getEntryBlock().getFirstInsertionPt());
  Function *Callee = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_noptr_ldck);
  // 300 rows take two copies, of 256 and 44. The register operand stays at the start of the range;
  // Done moves the source row and is passed on its own as well.
  for (unsigned Done = 0; Done < Rows; Done += MostRows) {
    Value *Source = State.getInt(C.startUnit * UnitRows + Done);
    if (StartRow) {
      Source = Builder.CreateAdd(StartRow, Source);
      State.setPerShaderUniform(*Source);
    }
    CallInst *Copy = Builder.CreateCall(Callee, {State.getInt(First / RowComponents), Source,
                                                 State.getInt(C.slot), State.getInt(Done),
                                                 State.getInt(std::min(Rows - Done, MostRows)),
                                                 State.getInt(C.bindlessBase), Descriptor});
    Copy->setMetadata(ModuleName::LdckDef,
                      MDNode::get(State.M.getContext(), ConstantAsMetadata::get(&Registers)));
    State.setPerShaderUniform(*Copy);
    State.PreambleInserts.insert(Copy);
  }
}

/// What the driver must keep at hand of buffers that are indexed.
void ConstantBuffers::addDynamicCacheData(const Candidate &C) {
  LLVMContext &Context = State.M.getContext();
  for (const CallInst *Load : C.Loads) {
    if (ConstantLoad(*Load).getStaticIndex())
      continue;
    const MDNode *Identity = Load->getMetadata(ModuleName::Cbidentifydata);
    if (!Identity)
      return;
    uint32_t Numbers[4];
    for (unsigned I = 0; I != 4; ++I) {
      const std::optional<uint32_t> Number = getIntOperand(Identity, I);
      assert(Number && "incorrect MD layout");
      Numbers[I] = *Number;
    }
    // 32 components and the numbers 7, 16, 64 give the words 128, 7 and 80.
    const uint32_t Words[] = {C.size * 4, Numbers[0], Numbers[2] + Numbers[1]};
    State.M.getOrInsertNamedMetadata(ModuleName::Cbdyncachedata)
        ->addOperand(
            MDNode::get(Context, ConstantAsMetadata::get(ConstantDataVector::get(Context, Words))));
  }
}

} // namespace zgpu
