//===- ZGPULiteralLowering.cpp - The order in which literals are lowered --===//
//
// All literals of a module share the constant registers, one behind the other. Before
// them lie the uniforms and what the preamble writes; behind them the allocation of
// constant registers goes on from where the cursor stands.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPULiteralLowering.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Preparation/ZGPUBreakComplexExprUtils.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/ResourceUsage.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Generic/ConstantStore.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/KnownBits.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

// Drives literal lowering for one module: module facts are read first, then a budget of constant
// slots is set, then each function with a body is simplified, reset and lowered, and last the
// constant use is recorded as metadata. The steps hand results on through members, above all
// m_slotCursor, whose next slot is where new constants go, and Constant_Promotion_Limit. So
// readModule must come before reserveConstants, and beginFunction before lowerFunction, which
// relies on the preamble range and the emptied caches.
static cl::opt<bool> NoLiteralLowering("no-ll", cl::Hidden, cl::init(false),
                                       cl::desc("disable literal lowering"));

// Must stay a power of two, as RegisterSlots - 1 serves as a mask. The shift by 2 in
// vectorizeScalarLdc belongs to the same number.
static constexpr unsigned RegisterSlots = 4;

ZGPULiteralLowering::ZGPULiteralLowering(const ZGPUTargetMachine *TM)
    : ModulePass(ID), m_targetMachine(TM) {}

bool ZGPULiteralLowering::runOnModule(Module &M) {
  if (!m_targetMachine) {
    const Target *T = findZGPUTarget(M.getTargetTriple());
    assert(T && "literals are lowered for the GPU only");
    OwnTargetMachine.reset(static_cast<ZGPUTargetMachine *>(
        T->createTargetMachine(M.getTargetTriple(), "", "", TargetOptions(), None)));
    // The pass keeps owning the machine, so later modules find the pointer set and reuse it. The
    // temporary pass below only borrows it.
    m_targetMachine = OwnTargetMachine.get();
  }
  // What it finds out about a module, it finds out anew for the next one.
  ZGPULiteralLowering(m_targetMachine).lowerModule(M);
  return false;
}

//===----------------------------------------------------------------------===//
// The module
//===----------------------------------------------------------------------===//

void ZGPULiteralLowering::lowerModule(Module &M) {
  if (getShaderKind(&M) < 7)
    return;
  readModule(M);
  if (NoLiteralLowering) {
    // Only the returned end counts here. The records name candidates for promotion, and nothing is
    // promoted when the lowering is off.
    std::vector<KernelArgConstInfo> Unused;
    if (isCLModule) // arguments begin behind the constants of the system
      m_targetMachine->Arguments.KernelArgConstEnd = placeKernelArguments(Unused);
    return;
  }
  reserveConstants();
  // Taken behind reserveConstants, which may move the cursor itself, so that the comparison at the
  // end shows only what was placed from here on.
  const unsigned UsedConstRegBefore = m_slotCursor->next;
  // reserveConstants sets a limit for kernel and graphics modules. A module that is neither still
  // has Unset here.
  assert(Constant_Promotion_Limit != Unset && "Constant_Promotion_Limit uninitialized");

  bool IsFirst = true;
  for (Function &F : M) {
    if (F.isDeclaration())
      continue;
    // Both steps work on the whole module, so they run once, ahead of the first function with a
    // body. Promotion goes first because vectorizeScalarLdc leaves out calls that are marked as
    // promoted.
    if (IsFirst && m_isGraphics) {
      if (!m_binningScs)
        promoteGlobals();
      vectorizeScalarLdc();
    }
    IsFirst = false;
    simplifyArithmetic(F);
    beginFunction(F);
    lowerFunction(F);
    if (!isCLModule)
      lowerConstantArrayAccesses(F);
  }

  // The words of the buffer are state of the module, which beginFunction doesn't reset, so one
  // buffer is written after all functions.
  if (!m_binningScs)
    emitDriverConstantBuffer();
  recordConstantStoreUse(UsedConstRegBefore);
}

void ZGPULiteralLowering::readModule(Module &M) {
  m_module = &M;
  EndOfPlacedUniforms = None;
  m_slotCursor = &m_targetMachine->Constants.getConstSlotCursor();
  m_shaderType = getShaderLangFirstElement(&M);
  Language = getShaderKind(&M);
  isCLModule = isKernelModule(&M);
  m_isLang8to13 = Language >= 8 && Language <= 13;
  m_isGraphics = m_isLang8to13 || isOwnGraphicsModule(Language);
  m_isRegAllocLang = hasComputeRegisters(&M);
  m_slotGranule = getChipValue(ChipValue::ZV_CONST_GRANULE);
  m_i32Ty = Type::getInt32Ty(M.getContext());
  m_floatTy = Type::getFloatTy(M.getContext());

  m_binningScs = M.getNamedMetadata(ModuleName::CbScs);
  if (m_binningScs && !M.getNamedMetadata(ModuleName::Binning))
    assert(false && "Found SCS in non BS!");
  // Without literals of its own, a binning shader that shares constants must leave the cursor
  // alone. lowerFunction then skips the preload limit, the uniforms and the alignment.
  m_mayCreateLiterals = !m_binningScs || writesLiteralsInPreamble();
}

/// Sets the budget, and lets the cursor pass what other parts of the compiler have placed.
void ZGPULiteralLowering::reserveConstants() {
  if (isCLModule)
    Constant_Promotion_Limit = promoteKernelArguments();
  if (!m_isGraphics)
    return;

  // The module's use is reported in whole granules, which must stay below the limit as well.
  const unsigned Limit = getConstantPromotionLimit(*m_module);
  const unsigned Granule = std::max(m_slotGranule, 1u);
  // At least one register is held back. With a limit of 10 registers and a granule of 16 slots,
  // min(9 * 4, 40 / 16 * 16) = min(36, 32) = 32 slots. A limit of 0 is handled apart, since Limit
  // - 1 would wrap around.
  Constant_Promotion_Limit =
      Limit ? std::min((Limit - 1) * RegisterSlots, Limit * RegisterSlots / Granule * Granule) : 0;
  // A cursor that has left 0 already stands behind placed constants. Setting it again could put
  // literals on top of them.
  if (m_slotCursor->next)
    return;
  const bool SharesConstants = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SHARED_CONSTANTS) &&
                               !m_isLang8to13 && !m_isRegAllocLang;
  const bool IncludeReserved = !SharesConstants && m_shaderType != ShaderType::RayTracing;
  m_slotCursor->next = placePreambleConstants(getConstantStoreUsage(*m_module, IncludeReserved));
}

void ZGPULiteralLowering::promoteGlobals() {
  // Signed, since the cursor may already be past the limit: 32 - 40 must give -8 and not a huge
  // number of free slots.
  int64_t Budget = int64_t(Constant_Promotion_Limit) - m_slotCursor->next;
  unsigned NextSlot = m_slotCursor->next;
  for (GlobalVariable &G : m_module->globals()) {
    // Budget and NextSlot are passed by reference and carry over from one global to the next, so
    // globals that come earlier in the module get the first choice.
    int Slots = promoteGlobal(G, Budget, NextSlot, /*Forced=*/false);
    if (Slots > 0)
      m_slotCursor->allocate(Slots, 1, 1);
  }
}

/// Reads of single words of a constant buffer become reads of whole rows:
///
///   scalar.ldc(..., %word, ...)  =>  extractelement (ldc(..., %word >> 2, ...)), %word & 3
void ZGPULiteralLowering::vectorizeScalarLdc() {
  if (!isCalled(*m_module, {Intrinsic::zgpu_scalar_ldc}))
    return;
  // Collected before anything is rewritten, because the rewriting inserts instructions into the
  // blocks that this walk goes through.
  SmallVector<CallInst *, 16> Calls;
  for (Function &F : *m_module)
    for (Instruction &I : instructions(F))
      if (getIntrinsicID(&I) == Intrinsic::zgpu_scalar_ldc &&
          !I.getMetadata(ModuleName::PromoteLdc) && !I.getMetadata(ModuleName::PromoteLdcScs))
        Calls.push_back(cast<CallInst>(&I));

  const DataLayout &DL = m_module->getDataLayout();
  for (CallInst *Call : Calls) {
    IRBuilder<> B(Call);
    Value *Index = Call->getArgOperand(3);
    assert(Index && "Index");
    auto *Vector = dyn_cast<FixedVectorType>(Call->getType());
    const unsigned Count = Vector ? Vector->getNumElements() : 1;
    auto *Row = FixedVectorType::get(Call->getType()->getScalarType(), RegisterSlots);
    auto LoadRow = [&](Value *Word) {
      SmallVector<Value *, 6> Arguments(Call->args());
      Arguments[3] = B.CreateLShr(Word, 2);
      CallInst *Load =
          B.CreateCall(Intrinsic::getDeclaration(m_module, Intrinsic::zgpu_ldc, {Row}), Arguments);
      copyResourceUsageMetadata(*Call, *Load);
      return Load;
    };

    // A vector that isn't aligned can end in the next row.
    const uint64_t LastFirst =
        (~computeKnownBits(Index, DL).Zero).getLimitedValue() & (RegisterSlots - 1);
    // LastFirst is the highest component at which the vector can start, judged by the index bits
    // not known to be zero. For %i << 2 it is 0, so three elements fit into one row. For an
    // unknown index it is 3, and two elements may cross, as 3 + 2 > 4.
    const bool MayCrossRows = LastFirst + Count > RegisterSlots;
    Value *Loaded = LoadRow(Index), *CompID = B.CreateAnd(Index, RegisterSlots - 1, "compID");
    Value *Result = Vector ? UndefValue::get(Vector) : B.CreateExtractElement(Loaded, CompID);
    for (unsigned I = 0; Vector && I != Count; ++I) {
      Value *Component = I ? B.CreateAdd(CompID, B.getInt32(I), "compID") : CompID;
      if (I && MayCrossRows) {
        Value *Word = B.CreateAdd(Index, B.getInt32(I));
        Loaded = LoadRow(Word);
        Component = B.CreateAnd(Word, RegisterSlots - 1, "compID");
      }
      Result = B.CreateInsertElement(Result, B.CreateExtractElement(Loaded, Component), I);
    }
    Call->replaceAllUsesWith(Result);
  }
  for (CallInst *Call : Calls)
    Call->eraseFromParent();
}

// Turns the cursor from slots into whole registers, rounded up to the granule: 18 slots are 5
// registers, and with a granule of 16 slots 8 are reported. It must run last, when the cursor no
// longer moves.
void ZGPULiteralLowering::recordConstantStoreUse(unsigned UsedConstRegBefore) {
  const unsigned GranuleVec4 = m_slotGranule / RegisterSlots;
  const unsigned Next = m_slotCursor->next;
  unsigned numConstUsedVec4 =
      GranuleVec4 ? alignTo(divideCeil(Next, RegisterSlots), GranuleVec4) : 0;
  const unsigned Limit =
      m_isGraphics ? getConstantPromotionLimit(*m_module) : Constant_Promotion_Limit;
  // A module that was over the limit before its functions were lowered doesn't trip the assertion,
  // as long as the cursor hasn't moved since.
  const bool NothingAdded = UsedConstRegBefore && UsedConstRegBefore == Next;
  if (numConstUsedVec4 > Limit && !NothingAdded)
    assert(false && "Exceed const reg budget");
  // Changes only the number that is reported; the cursor stays at 0.
  if (!numConstUsedVec4 && m_shaderType == ShaderType::Fragment &&
      getTargetFeatures().getWorkarounds().has(Workaround::ReserveConstRegister))
    numConstUsedVec4 = 4;

  setNamedInt(*m_module, ModuleName::ConstantStoreUsed, numConstUsedVec4);
}

//===----------------------------------------------------------------------===//
// A function
//===----------------------------------------------------------------------===//

/// A constant that goes away needs no register.
void ZGPULiteralLowering::simplifyArithmetic(Function &F) {
  // Deletion waits until the walk is over, so that the iterator stays valid. Deleting one
  // instruction can take others of the list along; their handles become null, and the permissive
  // variant passes over these and over instructions still in use.
  SmallVector<WeakTrackingVH, 32> Replaced;
  for (Instruction &I : instructions(F))
    if ((I.getOpcode() == Instruction::FAdd && combineFAdd(I)) ||
        (I.getOpcode() == Instruction::FSub && combineFSub(I)) ||
        (I.getOpcode() == Instruction::FMul && combineFMul(I)))
      Replaced.push_back(&I);
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Replaced);
}

// The cached loads point into the previous function and must go. The maps of literal globals and
// symbols stay, as they belong to the module.
void ZGPULiteralLowering::beginFunction(Function &F) {
  m_function = &F;
  m_lastEntryLoad = nullptr;
  MainBB = nullptr;
  Loads.clear();
  NarrowLoads.clear();
  FlatTables.clear();
  m_fakePreambleBlocks.clear();
  PreambleBlocks.clear();
  std::tie(m_preambleBegin, m_preambleEnd) = findPreambleBeginEnd(F);
  if (m_preambleEnd) {
    collectFakePreambleBlocks(F, m_fakePreambleBlocks);
    findPreambleBlocks();
  }

  m_sampleModeSeen = false;
  if (m_preambleBegin || !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PREAMBLE) ||
      !isCalled(*m_module, {Intrinsic::zgpu_fsample}))
    return;
  // Looked for only if the function has no preamble yet. The answer decides in lowerFunction
  // whether it gets one. A mode that isn't a constant doesn't count.
  m_sampleModeSeen = any_of(instructions(F), [](const Instruction &I) {
    if (getIntrinsicID(&I) != Intrinsic::zgpu_fsample)
      return false;
    auto *Mode = dyn_cast<ConstantInt>(cast<CallInst>(I).getArgOperand(4));
    return Mode && (Mode->isZero() || Mode->equalsInt(2));
  });
}

/// The linker can limit how much the driver loads before the shader starts.
bool ZGPULiteralLowering::isPreloadLimitReached(unsigned Slots) const {
  const NamedMDNode *List = m_module->getNamedMetadata(ModuleName::HlsqPreloadConstantLimit);
  if (!List || !List->getNumOperands() || !List->getOperand(0)->getNumOperands())
    return false;
  auto *Limit = mdconst::dyn_extract_or_null<ConstantInt>(List->getOperand(0)->getOperand(0));
  // The metadata counts registers: a limit of 8 allows 32 slots. lowerFunction asks for next + 1,
  // so with the cursor at 32 there is no room for one more literal. No readable entry means no
  // limit.
  return Limit && Slots > Limit->getZExtValue() * RegisterSlots;
}

static bool isTableRead(const Instruction &I) {
  return isa<ExtractElementInst>(I) && isa<Constant>(I.getOperand(0)) &&
         !isa<Constant>(I.getOperand(1));
}

/// Arithmetic reads a table itself when nothing else that it needs is computed behind the read. So
/// reads move down to the first reader that has to wait for something else. They keep their order,
/// or the index would change more often.
static void moveTableReadsDown(BasicBlock &BB) {
  if (none_of(BB, isTableRead))
    return;
  // Positions within this block. A value that isn't found, such as a constant, an argument or a
  // result of another block, never makes a reader wait.
  DenseMap<const Value *, unsigned> Places;
  for (Instruction &I : BB)
    Places[&I] = Places.size();
  Instruction *NextRead = BB.getTerminator();
  // Goes from the bottom up, so NextRead is the closest read below. A moved read lands in the part
  // already visited and isn't met again.
  for (Instruction &I : make_early_inc_range(reverse(BB))) {
    if (!isTableRead(I))
      continue;
    // The terminator stands in for readers in other blocks and for PHIs, which take the value at
    // the end of the block.
    Instruction *Reader = BB.getTerminator();
    for (User *U : I.users())
      if (auto Place = Places.find(U);
          Place != Places.end() && !isa<PHINode>(U) && Place->second < Places[Reader])
        Reader = cast<Instruction>(U);
    // With the read at 2 and its reader at 6, another operand computed at 5 makes the reader wait,
    // and the read moves. If that operand is at 1, the read stays where it is.
    const bool Waits = any_of(Reader->operands(), [&](const Value *V) {
      auto Operand = Places.find(V);
      return Operand != Places.end() && Operand->second > Places[&I];
    });
    if (Waits && !isa<SelectInst>(Reader)) { // conditions come late, and the next index waits
      // The earlier of the two places keeps the order of the reads: with the reader at 9 and the
      // next read at 7, this one goes in front of 7.
      Instruction *Place = Places[Reader] < Places[NextRead] ? Reader : NextRead;
      I.moveBefore(Place);
      // Nothing is renumbered; the read shares the number of the instruction it now precedes,
      // which is enough for the comparisons.
      Places[&I] = Places[Place];
    }
    NextRead = &I;
  }
}

void ZGPULiteralLowering::lowerFunction(Function &F) {
  // Without room for even one literal the function keeps its constants as they are.
  if (m_mayCreateLiterals && isPreloadLimitReached(m_slotCursor->next + 1))
    return;
  Optional<size_t> OwnPreambleSize;
  if (writesLiteralsInPreamble() && !m_preambleBegin &&
      getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PREAMBLE)) {
    if (!m_sampleModeSeen)
      return;
    std::tie(m_preambleBegin, m_preambleEnd) = getOrCreatePreamble(F);
    findPreambleBlocks();
    // Remembers the size of the block while the new preamble is still empty, to see at the end
    // whether anything was written into it.
    OwnPreambleSize = m_preambleBegin->getParent()->size();
  }
  if (m_mayCreateLiterals) {
    // Uniforms keep their registers. The lowering itself adds none to the module.
    if (!EndOfPlacedUniforms)
      EndOfPlacedUniforms = findEndOfPlacedUniforms();
    m_slotCursor->next = std::max(m_slotCursor->next, *EndOfPlacedUniforms);
    // Aligned only while a whole granule still fits below the limit. With the cursor at 18 and a
    // granule of 16, a limit of 64 allows the step, but a limit of 32 doesn't, and the slots from
    // 18 on remain usable.
    if (m_slotCursor->next + m_slotGranule < Constant_Promotion_Limit)
      m_slotCursor->alignTo(m_slotGranule);
  }

  for (BasicBlock &BB : F)
    moveTableReadsDown(BB);
  collectPHIUses(F);
  // Instructions to be removed are queued and not erased at once, or this walk would lose its
  // place.
  for (Instruction &I : instructions(F))
    lowerInstructionLiterals(I);
  // Backwards, so that an instruction queued after one whose result it uses is gone first.
  for (Instruction *I : reverse(m_eraseQueue)) {
    I->dropAllReferences();
    I->eraseFromParent();
  }
  m_eraseQueue.clear();
  PHIUses.clear();

  if (writesLiteralsInPreamble())
    writeLiteralsInPreamble();
  // Checked only after the literals have been written. An unchanged size means that the preamble
  // made above serves nothing; one that the shader brought along is never removed here. The
  // pointers are cleared because the calls they point to go away.
  if (OwnPreambleSize && m_preambleBegin->getParent()->size() == *OwnPreambleSize) {
    removeUnusedPreamble(F);
    m_preambleBegin = m_preambleEnd = nullptr;
    PreambleBlocks.clear();
  }
}

/// The slot behind the uniforms that the linker has placed.
unsigned ZGPULiteralLowering::findEndOfPlacedUniforms() const {
  constexpr unsigned OutsideStore = 180;
  const NamedMDNode *Constants = m_module->getNamedMetadata(ModuleName::SymbolsConst);
  if (!Constants)
    return 0;
  unsigned End = 0;
  const unsigned FileSize = getConstRegFileSize(*m_module);
  for (const MDNode *Node : Constants->operands()) {
    ZGPUSymbolInfo Symbol;
    ZGPUSymbolInfo::readFromMDNode(Node, Symbol);
    // Symbols located beyond the register file mustn't push the cursor there. Of the others the
    // furthest end counts: location 20 with 6 elements gives 26.
    if (Symbol.Category == LGT_UNIFORM && Symbol.getId() != OutsideStore && Symbol.isPlaced() &&
        Symbol.getLocation() / RegisterSlots < FileSize)
      End = std::max(End, Symbol.getLocation() + Symbol.ElementCount);
  }
  return End;
}

// LLVM identifies the pass by the address of this variable; its value has no meaning.
char ZGPULiteralLowering::ID = 0;

static PassEntry<ZGPULiteralLowering> Entry("ZGPULiteralLowering",
                                            "Lowering literal operands in Corvid BC instructions");

// The caller owns the new pass, as a pass manager does once it is added. TM is kept as a plain
// pointer, so it must outlive the pass.
ModulePass *createZGPULiteralLoweringPass(const ZGPUTargetMachine *TM) {
  return new ZGPULiteralLowering(TM);
}

} // namespace zgpu
