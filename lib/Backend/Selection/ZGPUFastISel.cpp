//===- ZGPUFastISel.cpp - Which handler selects which instruction ---------===//
//
// The way of one instruction: SelectInstruction looks at the opcode and calls a
// handler; the handler gets the registers of the operands, emits machine code and
// writes the registers of the result. Calls go on to Intrinsics/.
//
// An alloca selects to nothing, as its place in the frame exists already.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUISelLowering.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "llvm/CodeGen/ISDOpcodes.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

cl::opt<bool> NoDCvtFolding("no-dcvt-folding", cl::desc("No destination conversion folding"),
                            cl::init(false));
// With this set, extractConstant may let an element of a sample call in a graphics module share
// the vector's register even when a reader is in another block. Without it, isReadNearby has to
// allow that sharing. The other conditions there hold in both cases.
cl::opt<bool>
    EnableFastISelVecCpy("enable-fastisel-veccpy", cl::Hidden, cl::init(false),
                         cl::desc("Disable vectorizing copys following samplers in fastisel"));
cl::opt<unsigned> EnableIDivAlgo("enable-idiv-algo", cl::Hidden, cl::init(1),
                                 cl::desc("Enable specific version of integer division algorithm"));
// enable-uniformity-transfer stands with its reader in Registers.cpp.

static void readShaderKind(ZGPUFastISel &S) {
  const Module &M = *S.FuncInfo.Fn->getParent();
  S.StageCode = getShaderLangFirstElement(&M);
  unsigned Language = getShaderKind(&M);
  // Set adds bits and clears none, so one module can have several kinds: a foreign one with
  // StageCode 0 gets ForeignModule and ForeignVertex.
  auto Set = [&](bool Condition, ZGPUFastISel::ShaderKind Kind) {
    if (Condition)
      S.ShaderKindFlags |= Kind;
  };
  bool IsForeign = isForeignModule(Language);
  Set(isLegacyGraphicsModule(&M), ZGPUFastISel::LegacyGraphics);
  Set(IsForeign, ZGPUFastISel::ForeignModule);
  Set(IsForeign && S.StageCode == 0, ZGPUFastISel::ForeignVertex);
  // StageCode 9 is enough in a foreign module, but 4 counts only together with Language 13.
  Set(IsForeign && (S.StageCode == 9 || (S.StageCode == 4 && Language == 13)),
      ZGPUFastISel::ForeignTessellation);
  Set(isGraphicsModule(&M), ZGPUFastISel::AnyGraphics);
  Set(isKernelModule(&M), ZGPUFastISel::OpenCLModule);
  Set(isOwnGraphicsModule(Language), ZGPUFastISel::OwnGraphics);
  // DirectImageLoads is a narrower case of OwnGraphics, so code that finds this bit set may rely
  // on the other.
  Set(isOwnGraphicsModule(Language) && S.ZTM.getCompileOptions().IsVulkan,
      ZGPUFastISel::DirectImageLoads);
  // TII belongs to the target machine and not to this selector, so the code has to be written
  // again for each module's language.
  S.TII.setShaderLangCode(Language);
}

// SkipTargetIndependentISel keeps LLVM from trying its own generic selection first, so dispatch
// decides about ordinary instructions. Members are initialized in the order of their declaration,
// and TII, TRI and Is64Bit read ZTM, so ZTM must be declared before them.
ZGPUFastISel::ZGPUFastISel(FunctionLoweringInfo &FuncInfo, const TargetLibraryInfo *LibInfo,
                           UniformityOnDemand *Analysis, bool OwnMapMode)
    : ZGPUFastISelBase(FuncInfo, LibInfo, /*SkipTargetIndependentISel=*/true),
      ZTM(static_cast<const ZGPUTargetMachine &>(TM)), TII(*ZTM.getInstrInfo()),
      TRI(*ZTM.getRegisterInfo()), Context(FuncInfo.Fn->getContext()), OwnMapMode(OwnMapMode),
      Is64Bit(ZTM.is64Bit()), Analysis(Analysis) {
  const Function &F = *FuncInfo.Fn;
  const Module &M = *F.getParent();
  CompileOptions &Opts = ZTM.getCompileOptions();

  // The symbols and options live in the target machine and outlast one function. Virtual registers
  // are numbered anew in each function, so an entry left from the last one could match an
  // unrelated register here.
  ZTM.Symbols.clearSymbolRegsByVReg();
  Opts.SingleBlockShader = true;
  HonorReadOnlyUniformLoads = Opts.EnableReadOnlyLoadVectorization;
  // Only the presence of the named metadata counts; a node without operands also gives true.
  HasBindlessCB = M.getNamedMetadata(ModuleName::BindlessCb);
  HasBindlessUAV = M.getNamedMetadata(ModuleName::BindlessUav);
  readShaderKind(*this);
  // This gets the selector itself, so it comes last, when the flags and fields above have their
  // values.
  setUpFunction(*this);
}

/// LLVM's selection pass doesn't say when a function is complete. It lets go of the selector then.
ZGPUFastISel::~ZGPUFastISel() {
  // While an exception unwinds the stack, the function may be half selected, and finishing it
  // would work on incomplete machine code. With OwnMapMode the destructor leaves finishing alone
  // as well.
  if (OwnMapMode || std::uncaught_exceptions())
    return;
  // A destructor is noexcept by default, so an exception that left it would end the process
  // through std::terminate.
  try {
    finishFunction();
  } catch (...) {
    // The exception is kept in the lowering object, which outlives this selector. It has to be
    // looked at there after the selector is gone, as nothing is thrown from here.
    static_cast<const ZGPUTargetLowering &>(TLI).SelectionFailure = std::current_exception();
  }
}

// The caller owns the result. Deleting it is more than freeing memory: with OwnMapMode false, the
// destructor runs finishFunction.
ZGPUFastISel *createZGPUFastISel(FunctionLoweringInfo &FuncInfo, const TargetLibraryInfo *LibInfo) {
  return new ZGPUFastISel(FuncInfo, LibInfo, nullptr, /*OwnMapMode=*/false);
}

FastISel *ZGPUTargetLowering::createFastISel(FunctionLoweringInfo &FuncInfo,
                                             const TargetLibraryInfo *LibInfo) const {
  return createZGPUFastISel(FuncInfo, LibInfo);
}

//===----------------------------------------------------------------------===//
// Selecting one instruction
//===----------------------------------------------------------------------===//

/// Where V stands: `line 12, 'blur', %x = frem float %a, %b`. The line is there if the module names
/// it.
static std::string describePlace(const Value &V, const DebugLoc &Line, const MachineFunction &MF) {
  constexpr unsigned MostShown = 200;
  std::string Text;
  // The temporary stream is destroyed at the end of this statement, so Text is complete before it
  // is read below.
  raw_string_ostream(Text) << V;
  const std::string Number = Line ? "line " + std::to_string(Line.getLine()) + ", " : "";
  // The concatenation refers to its parts without copying them, so str() must be called in this
  // same expression. LLVM indents a printed instruction; the blanks go first, so that the 200
  // characters that are kept are all text. An instruction of 300 characters loses its last 100.
  return (Number + "'" + MF.getName() + "', " + StringRef(Text).ltrim().take_front(MostShown))
      .str();
}

void ZGPUFastISel::reportUnsupported(const Value &V) const {
  jumpToRecoveryPoint(
      ("the shader has an instruction that isn't supported: " + describePlace(V, DbgLoc, *MF))
          .c_str());
}

bool ZGPUFastISel::SelectInstruction(const Instruction &I) {
  // LLVM's selectInstruction does its own bookkeeping and then comes back through
  // fastSelectInstruction. With OwnMapMode that detour is left out, and the steps below stand in
  // for it.
  if (!OwnMapMode)
    return FastISel::selectInstruction(&I);
  // dispatch has no case for an alloca and would refuse it, so it must be caught before.
  if (isa<AllocaInst>(I))
    return true;
  // Error texts take their line from DbgLoc, so it must be set before the handler runs. It is
  // emptied afterwards so that later work isn't put down to this instruction.
  DbgLoc = I.getDebugLoc();
  bool Selected = fastSelectInstruction(&I);
  DbgLoc = DebugLoc();
  return Selected;
}

/// Is I the address of a global that only a write of shader registers uses? That needs no address.
static bool feedsGlobalSetReg(const Instruction &I) {
  // The test for one use comes first, as it also makes the read of the first user below valid.
  if (!I.hasOneUse() || !isa<GlobalVariable>(I.getOperand(0)))
    return false;
  const User *U = *I.user_begin();
  const unsigned ID = getIntrinsicID(U);
  // The address must be operand 0 of the call. As another argument it is an ordinary value and
  // needs its register.
  return (ID == Intrinsic::zgpu_global_iset_reg || ID == Intrinsic::zgpu_global_fset_reg) &&
         U->getOperand(0) == &I;
}

static bool dispatch(ZGPUFastISel &S, const Instruction &I) {
  // A flag has an effect only where the case below hands it on. Add, Mul, FNeg and Call get both,
  // Sub and Div get Saturate alone, so whoever sets a flag on an instruction must keep to these
  // opcodes.
  uint32_t Flags = S.lookUpRecord(I).Flags;
  bool Saturate = Flags & SelectionRecord::Saturate;
  bool Converted = Flags & SelectionRecord::Converted;

  switch (I.getOpcode()) {
  case Instruction::Ret:
    return selectRet(S, I);
  case Instruction::Br:
    return selectBr(S, I);
  case Instruction::Switch:
    // selectSwitch has no result to test, so a switch counts as selected unless an exception is
    // thrown.
    selectSwitch(S, I);
    return true;
  case Instruction::Unreachable:
    return true; // nobody comes here
  case Instruction::Add:
  case Instruction::FAdd:
    return selectAdd(S, I, Saturate, Converted);
  case Instruction::Sub:
  case Instruction::FSub:
    return selectSub(S, I, Saturate);
  case Instruction::Mul:
  case Instruction::FMul:
    return selectMul(S, I, Saturate, Converted);
  case Instruction::FNeg:
    return selectFNeg(S, I, Saturate, Converted);
  case Instruction::Freeze:
    return selectFreeze(S, I);
  case Instruction::UDiv:
  case Instruction::SDiv:
  case Instruction::FDiv:
    return selectDiv(S, I, Saturate);
  case Instruction::URem:
  case Instruction::SRem:
  case Instruction::FRem:
    return selectRem(S, I);
  case Instruction::Shl:
  case Instruction::LShr:
  case Instruction::AShr:
    return selectShift(S, I, I.getOpcode());
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    return selectLogical(S, I, I.getOpcode());
  case Instruction::Load:
    return selectLoad(S, I);
  case Instruction::Store:
    return selectStore(S, I);
  case Instruction::GetElementPtr:
    // When feedsGlobalSetReg holds, the instruction counts as selected although no register was
    // written. The call that uses it must therefore find the global through the operand, not
    // through a register.
    return feedsGlobalSetReg(I) || selectGetElementPtr(S, &I).isValid();
  case Instruction::Fence:
    return selectFence(S, I);
  case Instruction::AtomicCmpXchg:
  case Instruction::AtomicRMW:
    return selectAtomicInstruction(S, I);
  case Instruction::Trunc:
    return selectCast(S, I, ISD::TRUNCATE);
  case Instruction::ZExt:
    return selectCast(S, I, ISD::ZERO_EXTEND);
  case Instruction::SExt:
    return selectCast(S, I, ISD::SIGN_EXTEND);
  case Instruction::FPTrunc:
    return selectCast(S, I, ISD::FP_ROUND);
  case Instruction::FPExt:
    return selectCast(S, I, ISD::FP_EXTEND);
  case Instruction::FPToUI:
  case Instruction::FPToSI:
    return selectFPToInt(S, I);
  case Instruction::UIToFP:
  case Instruction::SIToFP:
    return selectIntToFP(S, I);
  case Instruction::PtrToInt:
  case Instruction::IntToPtr:
    // The handler returns a register here, and an invalid one means refusal.
    return selectOperator(S, &I, I.getOpcode()).isValid();
  case Instruction::BitCast:
    return feedsGlobalSetReg(I) || selectBitCast(S, I);
  case Instruction::AddrSpaceCast:
    return selectAddrSpaceCast(S, I);
  case Instruction::ICmp:
  case Instruction::FCmp:
    return selectCmp(S, I);
  case Instruction::Call:
    return ZGPUSelectCall(S, I, Saturate, Converted);
  case Instruction::Select:
    return selectSelect(S, I);
  case Instruction::ExtractElement:
    return selectExtractElement(S, I);
  case Instruction::InsertElement:
    return selectInsertElement(S, I);
  case Instruction::ShuffleVector:
    return selectShuffleVector(S, I);
  case Instruction::ExtractValue:
    return selectExtractValue(S, I);
  // A new opcode needs a case above. InsertValue, for instance, has none, so it ends in
  // reportUnsupported.
  default:
    return false;
  }
}

// This gives no false to LLVM, which would take that as a request to try its slower selector. A
// refusal by a handler goes to reportUnsupported instead.
bool ZGPUFastISel::fastSelectInstruction(const Instruction *I) {
  // What stands at the start of the block lives up to its use, so it must not be too much.
  constexpr unsigned MaxLocalValues = 128;
  // Worked out anew for each instruction, since the map grows within a block: 128 entries still
  // leave the area open, 129 close it.
  NoLocalValueArea = LocalValueMap.size() > MaxLocalValues;
  try {
    if (!dispatch(*this, *I))
      reportUnsupported(*I);
  } catch (CompileAbort &Refusal) {
    // The check that failed knows an operand or a type, but not whose it is.
    const std::string Place = describePlace(*I, DbgLoc, *MF);
    // reportUnsupported has already put the same text into its message, built from the same
    // instruction and line. The test keeps the place from standing there twice.
    if (!StringRef(Refusal.Message).contains(Place))
      Refusal.Message += ": " + Place;
    // The exception was caught by reference, so this passes on the same object with the longer
    // message.
    throw;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Emitting
//===----------------------------------------------------------------------===//

InstrBuilder ZGPUFastISel::emit(unsigned Opcode) {
  return emitAt(*FuncInfo.MBB, FuncInfo.InsertPt, Opcode);
}

// The defined register must be the first operand, ahead of the sources. Instructions with several
// results, such as IINSERT, use the form without Def and add their own.
InstrBuilder ZGPUFastISel::emit(unsigned Opcode, Register Def) { return emit(Opcode).addDef(Def); }

static void addSources(const InstrBuilder &MIB, ArrayRef<Source> Sources, uint64_t Mods) {
  for (const Source &S : Sources)
    switch (S.K) {
    case Source::Reg:
      MIB.addReg(S.Value);
      break;
    case Source::Imm:
      MIB.addImm(S.Value);
      break;
    case Source::Frame:
      MIB.addFrameIndex(S.Value);
      break;
    }
  // The modifiers stand behind the sources, as the last operand. extractRelative looks for them
  // there when it adds Mod::Keep to a definition.
  MIB.addImm(Mods);
}

void ZGPUFastISel::buildInstr_r(unsigned Opcode, Register Dst, Source A, uint64_t Mods) {
  addSources(emit(Opcode, Dst), {A}, Mods);
}

/// Not all chips can read a constant register and an immediate in one instruction.
static void separateConstants(ZGPUFastISel &S, unsigned Opcode, Source &A, Source &B) {
  // Two sources of the same kind can't be a register beside an immediate, so they stay as they
  // are.
  if (A.K == B.K || getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE) ||
      ZGPUInstrInfo::getInstrClass(Opcode) != ZGPU::ZIC_ALU2)
    return;
  // Other is the source that may be a register. A frame index counts like an immediate here:
  // beside a constant register it causes the move too, while a frame index with an immediate
  // leaves at the next test.
  Source &Other = A.K == Source::Reg ? A : B;
  if (Other.K != Source::Reg || !Other.Value)
    return;
  Register Reg = Other.Value;
  const TargetRegisterClass *RC = S.getRegClass(Reg);
  if (!ZGPURegisterInfo::isConstRegisterClass(RC))
    return;
  // moveToGPR puts the new register into Reg. Other refers to the caller's A or B, so the
  // assignment below changes what the caller emits: a constant register with the immediate 5
  // becomes a general register with 5.
  S.moveToGPR(Reg, RC == &ZGPU::FullCCRegClass ? MVT::i32 : MVT::i16);
  Other = Reg;
}

void ZGPUFastISel::buildInstr(unsigned Opcode, Register Dst, Source A, Source B, uint64_t Mods) {
  // This must come before emit, as the move that it may add has to stand in front of the
  // instruction that reads it.
  separateConstants(*this, Opcode, A, B);
  addSources(emit(Opcode, Dst), {A, B}, Mods);
}

void ZGPUFastISel::buildInstr_rrr(unsigned Opcode, Register Dst, Source A, Source B, Source C,
                                  uint64_t Mods) {
  // Only A and B are checked; C goes into the instruction as the caller gave it.
  separateConstants(*this, Opcode, A, B);
  addSources(emit(Opcode, Dst), {A, B, C}, Mods);
}

Register ZGPUFastISel::emitInst_r(unsigned Opcode, const RegClass *RC, Source A, uint64_t Mods) {
  // Each call makes a new virtual register, so it has a single definition. RC must suit the
  // opcode, as nothing here compares them.
  Register Dst = MRI.createVirtualRegister(RC);
  buildInstr_r(Opcode, Dst, A, Mods);
  return Dst;
}

Register ZGPUFastISel::emitInst_rr(unsigned Opcode, const RegClass *RC, Source A, Source B,
                                   uint64_t Mods) {
  Register Dst = MRI.createVirtualRegister(RC);
  buildInstr(Opcode, Dst, A, B, Mods);
  return Dst;
}

Register ZGPUFastISel::emitInst_rrr(unsigned Opcode, const RegClass *RC, Source A, Source B,
                                    Source C, uint64_t Mods) {
  Register Dst = MRI.createVirtualRegister(RC);
  buildInstr_rrr(Opcode, Dst, A, B, C, Mods);
  return Dst;
}

//===----------------------------------------------------------------------===//
// The interface of LLVM's selection pass
//===----------------------------------------------------------------------===//

unsigned ZGPUFastISel::fastEmit_i(MVT VT, MVT, unsigned, uint64_t Imm) {
  // The result type and the opcode that LLVM passes are ignored; VT and the value decide. LLVM
  // reads a result of 0 as no register.
  return materializeInt(*this, VT, Imm);
}

unsigned ZGPUFastISel::fastEmit_f(MVT VT, MVT, unsigned, const ConstantFP *FPImm) {
  return materializeFP(*this, VT, FPImm);
}

unsigned ZGPUFastISel::fastMaterializeConstant(const Constant *C) {
  return TargetMaterializeConstant(*this, C);
}

unsigned ZGPUFastISel::fastMaterializeAlloca(const AllocaInst *Alloca) {
  return TargetMaterializeAlloca(*this, Alloca);
}

// True tells LLVM that the arguments are in registers already; after false it would lower them
// itself.
bool ZGPUFastISel::fastLowerArguments() { return selectFunctionEntry(*FuncInfo.Fn); }

} // namespace zgpu
