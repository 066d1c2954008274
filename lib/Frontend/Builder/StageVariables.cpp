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

#include "Frontend/Builder/StageVariables.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Frontend/Builder/Variables.h"
#include "Frontend/Builder/VertexEmission.h"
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

static void addIoRecord(CodeGenHelper &Builder, StringRef List, Value *V, int Code) {
  if (Code == IoCode::None)
    return;
  const uint32_t Word[] = {uint32_t(Code)};
  Metadata *Operands[] = {ValueAsMetadata::get(V), ConstantAsMetadata::get(ConstantDataVector::get(
                                                       Builder.getContext(), Word))};
  Builder.getModule()->getOrInsertNamedMetadata(List)->addOperand(
      MDNode::get(Builder.getContext(), Operands));
}

void addTcsIoMetadata(CodeGenHelper &Builder, Symbol *Sym, Value *V, unsigned Category) {
  if (Builder.mShaderType != ZGLC_SHADERTYPE_TessellationControl || Category == zgpu::LGT_UNIFORM ||
      Category == zgpu::LGT_UNIFORM_BLOCK || Category == zgpu::LGT_STORAGE_BUFFER)
    return;
  const IoCode *Code = findIoCode(*Sym);
  assert(Code && Code->Tcs != IoCode::None && "TCS I/O with unhandled qualifier");
  addIoRecord(Builder, zgpu::ModuleName::TcsIo, V, Code->Tcs);
}

void addTesIoMetadata(CodeGenHelper &Builder, Symbol *Sym, Value *V, unsigned Category) {
  const IoCode *Code = findIoCode(*Sym);
  if (Code && Category != zgpu::LGT_UNIFORM && Category != zgpu::LGT_STORAGE_BUFFER)
    addIoRecord(Builder, zgpu::ModuleName::TesIo, V, Code->Tes);
}

void addGsIoMetadata(CodeGenHelper &Builder, Symbol *Sym, Value *V, unsigned Category) {
  const IoCode *Code = findIoCode(*Sym);
  if (Code && Category != zgpu::LGT_UNIFORM && Category != zgpu::LGT_STORAGE_BUFFER)
    addIoRecord(Builder, zgpu::ModuleName::GsIo, V, Code->Gs);
}

//===----------------------------------------------------------------------===//
// The start of `main`
//===----------------------------------------------------------------------===//

static constexpr uint32_t MergedShaderInfo =
                              zgpu::makeIntegerIdWord(zgpu::Semantic::MergedShaderInfo),
                          RelativePatchId =
                              zgpu::makeIntegerIdWord(zgpu::Semantic::RelativePatchId);

/// An input that no shader declares. Returns its value.
Value *readHiddenInput(CodeGenHelper &Builder, StringRef Name, uint64_t Location, uint32_t TypeWord,
                       Instruction *Before) {
  GlobalVariable *GV = Builder.getModule()->getGlobalVariable(Name);
  if (!GV) {
    GV = getOrInsertSymbolGlobal(Builder, Name, true, Builder.mInt32Ty, zgpu::LGT_BUILTIN_INPUT,
                                 nullptr, true);
    Builder.getModuleUpdater().addSymbolInfo(Builder.getModule(), GV, Location, TypeWord, 1,
                                             zgpu::LGT_BUILTIN_INPUT);
  }
  return Builder.getModuleUpdater().createAddressOperand(GV, 1, Before).mValues[0];
}

/// The body goes into a block of its own, so that start-up code can grow in front of it.
static Instruction *splitOffBody(CodeGenHelper &Builder) {
  BasicBlock *Entry = Builder.getCurrentBlock();
  BasicBlock *Body = BasicBlock::Create(Builder.getContext(), "", Builder.mCurrentFunction);
  BranchInst *Branch = BranchInst::Create(Body, Entry);
  Builder.setDebugLineInfo(Branch);
  Builder.setInsertBlock(Body);
  return Branch;
}

void setupTessControlEntry(CodeGenHelper &Builder) {
  Instruction *EntryEnd = splitOffBody(Builder);
  readHiddenInput(Builder, "vMisc", zgpu::LocationField::IsPlaced, MergedShaderInfo, EntryEnd);
  readHiddenInput(Builder, "vRelPatchId", zgpu::LocationField::IsPlaced | 1, RelativePatchId,
                  EntryEnd);
}

void setupTessEvalEntry(CodeGenHelper &Builder) {
  Instruction *EntryEnd = splitOffBody(Builder);
  Builder.mTESExitBlock = Builder.mCurrentExitBB;
  readHiddenInput(Builder, "vMisc", zgpu::LocationField::SystemSlot, MergedShaderInfo, EntryEnd);
  readHiddenInput(Builder, "vRelPatchId", zgpu::LocationField::IsPlaced | 1, RelativePatchId,
                  EntryEnd);
}

void setGeometryStreamActive(CodeGenHelper &Builder, unsigned Stream, bool Enable) {
  assert(Stream < GeometryRecord::NumStreams && "a geometry shader has four streams");
  Builder.mStreamMask =
      Enable ? Builder.mStreamMask | 1u << Stream : Builder.mStreamMask & ~(1u << Stream);
  if (Enable && Builder.mGSData)
    Builder.mGSData->HighestStream = std::max(Builder.mGSData->HighestStream, Stream);
}

static GlobalVariable *getOrInsertIntGlobal(CodeGenHelper &Builder, const Twine &Name) {
  SmallString<32> Buffer;
  return cast<GlobalVariable>(
      Builder.getModule()->getOrInsertGlobal(Name.toStringRef(Buffer), Builder.mInt32Ty));
}

void declareGeometryGlobals(CodeGenHelper &Builder) {
  GeometryRecord &GS = *Builder.mGSData;
  if (GS.HasGlobals)
    return;
  GS.HasGlobals = true;
  for (unsigned Stream = 0; Stream < GeometryRecord::NumStreams; ++Stream) {
    if (Builder.mStreamMask >> Stream & 1)
      GS.HighestStream = Stream;
    GS.CutStatus[Stream] = getOrInsertIntGlobal(Builder, "cut_status_" + Twine(Stream));
    // The shader may have declared its own already.
    if (!GS.Layer[Stream])
      GS.Layer[Stream] = getOrInsertIntGlobal(Builder, "rt_array_" + Twine(Stream));
    if (!GS.ViewportIndex[Stream])
      GS.ViewportIndex[Stream] = getOrInsertIntGlobal(Builder, "view_port_" + Twine(Stream));
  }
  GS.emit_counter = getOrInsertIntGlobal(Builder, "emit_counter");
  if (Builder.mBoundedEmit)
    GS.emit_flag = getOrInsertIntGlobal(Builder, "emit_flag");
  GS.gs_fiber_id = getOrInsertIntGlobal(Builder, "gs_fiber_id");
  GS.gs_instance_id = getOrInsertIntGlobal(Builder, "gs_instance_id");
}

void setupGeometryEntry(CodeGenHelper &Builder) {
  GeometryRecord &GS = *Builder.mGSData;
  Instruction *EntryEnd = splitOffBody(Builder);
  GS.ExitBlock = Builder.mCurrentExitBB;
  Instruction *Exit = Builder.mCurrentExitBB->getTerminator();
  assert(Exit && "ExitBB has NULL terminator.");

  GS.vMisc =
      readHiddenInput(Builder, "vMisc", zgpu::LocationField::IsPlaced, MergedShaderInfo, EntryEnd);
  for (unsigned Stream = 0; Stream < GeometryRecord::NumStreams; ++Stream) {
    Builder.createStore(Builder.mConstI32Four, GS.CutStatus[Stream], EntryEnd);
    Builder.createStore(Builder.mConstI32Zero, GS.Layer[Stream], EntryEnd);
    Builder.createStore(Builder.mConstI32Zero, GS.ViewportIndex[Stream], EntryEnd);
  }
  Builder.createStore(Builder.mConstI32Zero, GS.emit_counter, EntryEnd);
  if (GS.emit_flag)
    Builder.createStore(Builder.mConstI32Zero, GS.emit_flag, EntryEnd);

  // The matching emission has set the counter so far that no other one can match.
  Value *Emitted = Builder.createLoad(GS.emit_flag ? GS.emit_flag : GS.emit_counter, "", Exit);
  Value *Missed =
      Builder.createCmp(CmpInst::ICMP_NE, Emitted,
                        ConstantInt::get(Builder.mInt32Ty, GeometryRecord::EmittedMark), "", Exit);
  Builder.callIntrinsic(zgpu::Intrinsic::zgpu_kill, {}, Missed, Exit);

  Symbol *Misc =
      Builder.mSymbolManager->createSymbol(SymbolType(ST_SCALAR, EvpqHigh, false, EvqVaryingOut, 0,
                                                      0, 0, nullptr, nullptr, BasicType::Int),
                                           0);
  Misc->name = "oMisc";
  Misc->mSemantic = zgpu::Semantic::GeometryFlags; // the driver finds it by this code
  Misc->category = zgpu::LGT_BUILTIN_OUTPUT;
  Misc->operand = Builder.createOperand(declareVariable(Builder, "oMisc", Builder.mInt32Ty, Misc),
                                        TypeFlag::Integer, Misc);
  GS.oMisc = cast<GlobalVariable>(Misc->operand->getAddress());

  Builder.createStore(Builder.createLoad(GS.oMisc, "", EntryEnd), GS.gs_instance_id, EntryEnd);
  const zgpu::GpuCapabilities &Chip = zgpu::getTargetFeatures();
  unsigned Shift = Chip.getValue(zgpu::ChipValue::ZV_GS_FIBER_SHIFT);
  unsigned Width = Chip.getValue(zgpu::ChipValue::ZV_GS_FIBER_WIDTH);
  uint32_t Mask = Width ? ~0u >> (32 - Width) : ~0u;
  Value *FiberId = Builder.createBinaryOp(Instruction::LShr, GS.vMisc,
                                          ConstantInt::get(Builder.mInt32Ty, Shift), "", EntryEnd);
  FiberId = Builder.createBinaryOp(Instruction::And, FiberId,
                                   ConstantInt::get(Builder.mInt32Ty, Mask), "", EntryEnd);
  Builder.createStore(FiberId, GS.gs_fiber_id, EntryEnd);
}

} // namespace zcc
