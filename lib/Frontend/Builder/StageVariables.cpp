//===- StageVariables.cpp - What tessellation and geometry shaders need -----===//
//
// These stages read a word that tells their invocation which vertex and patch it works
// on, and their `main` gets a block of its own for the body, behind the one for start-up
// code. A geometry shader runs once for each vertex that it emits: an invocation counts
// emissions and writes its outputs at the one that it is for. If the shader never gets
// there, the invocation is killed at the end.
//
// The lists `zrodeza_tcs_io`, `zrodeza_tes_io` and `zrodeza_gs_io` tell the linker what
// kind of input or output a variable is.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Lists of inputs and outputs
//===----------------------------------------------------------------------===//

namespace {

/// What a list says of a variable with this qualifier. None: no record.
struct IoCode {
  static constexpr int None = -1;
  unsigned Qualifier;
  int Tcs, Tes, Gs;
};

constexpr IoCode IoCodes[] = {
    {EvqVaryingOut, IoCode::None, 3, IoCode::None},
    {16, 2, 2, 2},
    {17, 3, 3, 3},
    {EvqInput, 4, 4, 4},
    {EvqOutput, 5, 5, 5},
    {EvqPatchInput, IoCode::None, 6, IoCode::None},
    {EvqPatchOutput, 7, IoCode::None, IoCode::None},
    {42, 11, 11, IoCode::None},          // gl_PatchVerticesIn
    {43, 0, 0, 0},                       // gl_InvocationID
    {83, IoCode::None, 3, IoCode::None}, // gl_Position
    {97, 8, 8, IoCode::None},            // gl_TessLevelOuter
    {98, 9, 9, IoCode::None},            // gl_TessLevelInner
    {99, 12, IoCode::None, IoCode::None},
};

const IoCode *findIoCode(const Symbol &Sym) {
  auto *Code = find_if(IoCodes, [&](const IoCode &C) { return C.Qualifier == Sym.type.qualifier; });
  return Code == std::end(IoCodes) ? nullptr : Code;
}

} // namespace

void CodeGenHelper::addIoRecord(StringRef List, Value *V, int Code) {
  if (Code == IoCode::None)
    return;
  const uint32_t Word[] = {uint32_t(Code)};
  Metadata *Operands[] = {ValueAsMetadata::get(V),
                          ConstantAsMetadata::get(ConstantDataVector::get(getContext(), Word))};
  getModule()->getOrInsertNamedMetadata(List)->addOperand(MDNode::get(getContext(), Operands));
}

void CodeGenHelper::addTcsIoMetadata(Symbol *Sym, Value *V, unsigned Category) {
  if (mShaderType != ZGLC_SHADERTYPE_TessellationControl || Category == zgpu::LGT_UNIFORM ||
      Category == zgpu::LGT_UNIFORM_BLOCK || Category == zgpu::LGT_STORAGE_BUFFER)
    return;
  const IoCode *Code = findIoCode(*Sym);
  assert(Code && Code->Tcs != IoCode::None && "TCS I/O with unhandled qualifier");
  addIoRecord("zrodeza_tcs_io", V, Code->Tcs);
}

void CodeGenHelper::addTesIoMetadata(Symbol *Sym, Value *V, unsigned Category) {
  const IoCode *Code = findIoCode(*Sym);
  if (Code && Category != zgpu::LGT_UNIFORM && Category != zgpu::LGT_STORAGE_BUFFER)
    addIoRecord("zrodeza_tes_io", V, Code->Tes);
}

void CodeGenHelper::addGsIoMetadata(Symbol *Sym, Value *V, unsigned Category) {
  const IoCode *Code = findIoCode(*Sym);
  if (Code && Category != zgpu::LGT_UNIFORM && Category != zgpu::LGT_STORAGE_BUFFER)
    addIoRecord("zrodeza_gs_io", V, Code->Gs);
}

//===----------------------------------------------------------------------===//
// The start of `main`
//===----------------------------------------------------------------------===//

/// An input that no shader declares. Returns its value.
Value *CodeGenHelper::readHiddenInput(StringRef Name, uint64_t Location, uint32_t TypeWord,
                                      Instruction *Before) {
  GlobalVariable *GV = getModule()->getGlobalVariable(Name);
  if (!GV) {
    GV = getOrInsertSymbolGlobal(Name, true, mInt32Ty, zgpu::LGT_BUILTIN_INPUT, nullptr, true);
    mModuleUpdater->addSymbolInfo(getModule(), GV, Location, TypeWord, 1, zgpu::LGT_BUILTIN_INPUT);
  }
  return mModuleUpdater->createAddressOperand(GV, 1, Before).mValues[0];
}

/// The body goes into a block of its own, so that start-up code can grow in front of it.
Instruction *CodeGenHelper::splitOffBody() {
  BasicBlock *Entry = getCurrentBlock();
  BasicBlock *Body = BasicBlock::Create(getContext(), "", mCurrentFunction);
  BranchInst *Branch = BranchInst::Create(Body, Entry);
  setDebugLineInfo(Branch);
  setInsertBlock(Body);
  return Branch;
}

void CodeGenHelper::setupTessControlEntry() {
  Instruction *EntryEnd = splitOffBody();
  readHiddenInput("vMisc", zgpu::LocationField::IsPlaced, 0x4A604, EntryEnd);
  readHiddenInput("vRelPatchId", 0x10000000000001, 0x4A204, EntryEnd);
}

void CodeGenHelper::setupTessEvalEntry() {
  Instruction *EntryEnd = splitOffBody();
  mTESExitBlock = mCurrentExitBB;
  readHiddenInput("vMisc", zgpu::LocationField::SystemSlot, 0x4A604, EntryEnd);
  readHiddenInput("vRelPatchId", 0x10000000000001, 0x4A204, EntryEnd);
}

void CodeGenHelper::setGeometryStreamActive(unsigned Stream, bool Enable) {
  assert(Stream < GeometryRecord::NumStreams && "a geometry shader has four streams");
  mStreamMask = Enable ? mStreamMask | 1u << Stream : mStreamMask & ~(1u << Stream);
  if (Enable && mGSData)
    mGSData->HighestStream = std::max(mGSData->HighestStream, Stream);
}

GlobalVariable *CodeGenHelper::getOrInsertIntGlobal(const Twine &Name) {
  SmallString<32> Buffer;
  return cast<GlobalVariable>(getModule()->getOrInsertGlobal(Name.toStringRef(Buffer), mInt32Ty));
}

void CodeGenHelper::declareGeometryGlobals() {
  GeometryRecord &GS = *mGSData;
  if (GS.HasGlobals)
    return;
  GS.HasGlobals = true;
  for (unsigned Stream = 0; Stream < GeometryRecord::NumStreams; ++Stream) {
    if (mStreamMask >> Stream & 1)
      GS.HighestStream = Stream;
    GS.CutStatus[Stream] = getOrInsertIntGlobal("cut_status_" + Twine(Stream));
    // The shader may have declared its own already.
    if (!GS.Layer[Stream])
      GS.Layer[Stream] = getOrInsertIntGlobal("rt_array_" + Twine(Stream));
    if (!GS.ViewportIndex[Stream])
      GS.ViewportIndex[Stream] = getOrInsertIntGlobal("view_port_" + Twine(Stream));
  }
  GS.emit_counter = getOrInsertIntGlobal("emit_counter");
  if (mBoundedEmit)
    GS.emit_flag = getOrInsertIntGlobal("emit_flag");
  GS.gs_fiber_id = getOrInsertIntGlobal("gs_fiber_id");
  GS.gs_instance_id = getOrInsertIntGlobal("gs_instance_id");
}

void CodeGenHelper::setupGeometryEntry() {
  GeometryRecord &GS = *mGSData;
  Instruction *EntryEnd = splitOffBody();
  GS.ExitBlock = mCurrentExitBB;
  Instruction *Exit = mCurrentExitBB->getTerminator();
  assert(Exit && "ExitBB has NULL terminator.");

  GS.vMisc = readHiddenInput("vMisc", zgpu::LocationField::IsPlaced, 0x4A604, EntryEnd);
  for (unsigned Stream = 0; Stream < GeometryRecord::NumStreams; ++Stream) {
    createStore(mConstI32Four, GS.CutStatus[Stream], EntryEnd);
    createStore(mConstI32Zero, GS.Layer[Stream], EntryEnd);
    createStore(mConstI32Zero, GS.ViewportIndex[Stream], EntryEnd);
  }
  createStore(mConstI32Zero, GS.emit_counter, EntryEnd);
  if (GS.emit_flag)
    createStore(mConstI32Zero, GS.emit_flag, EntryEnd);

  // The matching emission has set the counter so far that no other one can match.
  Value *Emitted = createLoad(GS.emit_flag ? GS.emit_flag : GS.emit_counter, "", Exit);
  Value *Missed = createCmp(CmpInst::ICMP_NE, Emitted,
                            ConstantInt::get(mInt32Ty, GeometryRecord::EmittedMark), "", Exit);
  callIntrinsic(zgpu::Intrinsic::zgpu_kill, {}, Missed, Exit);

  Symbol *Misc = mSymbolManager->createSymbol(SymbolType(ST_SCALAR, EvpqHigh, false, EvqVaryingOut,
                                                         0, 0, 0, nullptr, nullptr, BasicType::Int),
                                              0);
  Misc->name = "oMisc";
  constexpr uint32_t GeometryFlags = 167; // the driver finds it by this code
  Misc->mSemantic = GeometryFlags;
  Misc->category = zgpu::LGT_BUILTIN_OUTPUT;
  Misc->operand = createOperand(declareVariable("oMisc", mInt32Ty, Misc), TypeFlag::Integer, Misc);
  GS.oMisc = cast<GlobalVariable>(Misc->operand->getAddress());

  createStore(createLoad(GS.oMisc, "", EntryEnd), GS.gs_instance_id, EntryEnd);
  const zgpu::GpuCapabilities &Chip = zgpu::getTargetFeatures();
  unsigned Shift = Chip.getValue(zgpu::ChipValue::ZV_GS_FIBER_SHIFT);
  unsigned Width = Chip.getValue(zgpu::ChipValue::ZV_GS_FIBER_WIDTH);
  uint32_t Mask = Width ? ~0u >> (32 - Width) : ~0u;
  Value *FiberId =
      createBinaryOp(Instruction::LShr, GS.vMisc, ConstantInt::get(mInt32Ty, Shift), "", EntryEnd);
  FiberId =
      createBinaryOp(Instruction::And, FiberId, ConstantInt::get(mInt32Ty, Mask), "", EntryEnd);
  createStore(FiberId, GS.gs_fiber_id, EntryEnd);
}

} // namespace zcc
