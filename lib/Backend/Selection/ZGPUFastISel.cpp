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
cl::opt<bool>
    EnableFastISelVecCpy("enable-fastisel-veccpy", cl::Hidden, cl::init(false),
                         cl::desc("Disable vectorizing copys following samplers in fastisel"));
cl::opt<unsigned> EnableIDivAlgo("enable-idiv-algo", cl::Hidden, cl::init(1),
                                 cl::desc("Enable specific version of integer division algorithm"));
// enable-uniformity-transfer stands with its reader in ZGPUFastISelRegisters.cpp.

ZGPUFastISel::ZGPUFastISel(FunctionLoweringInfo &FuncInfo, const TargetLibraryInfo *LibInfo,
                           UniformityOnDemand *Analysis, bool OwnMapMode)
    : ZGPUFastISelBase(FuncInfo, LibInfo, /*SkipTargetIndependentISel=*/true),
      ZTM(static_cast<const ZGPUTargetMachine &>(TM)), TII(*ZTM.getInstrInfo()),
      TRI(*ZTM.getRegisterInfo()), Context(FuncInfo.Fn->getContext()), OwnMapMode(OwnMapMode),
      Is64Bit(ZTM.is64Bit()), Analysis(Analysis) {
  const Function &F = *FuncInfo.Fn;
  const Module &M = *F.getParent();
  CompileOptions &Opts = ZTM.getCompileOptions();

  ZTM.Symbols.clearSymbolRegsByVReg();
  Opts.SingleBlockShader = true;
  HonorReadOnlyUniformLoads = Opts.EnableReadOnlyLoadVectorization;
  HasBindlessCB = M.getNamedMetadata(ModuleName::BindlessCb);
  HasBindlessUAV = M.getNamedMetadata(ModuleName::BindlessUav);
  readShaderKind();

  setUpFunction();
}

/// LLVM's selection pass doesn't say when a function is complete. It lets go of the selector then.
ZGPUFastISel::~ZGPUFastISel() {
  if (OwnMapMode || std::uncaught_exceptions())
    return;
  try {
    finishFunction();
  } catch (...) {
    static_cast<const ZGPUTargetLowering &>(TLI).SelectionFailure = std::current_exception();
  }
}

void ZGPUFastISel::readShaderKind() {
  const Module &M = *FuncInfo.Fn->getParent();
  StageCode = getShaderLangFirstElement(&M);
  unsigned Language = getShaderKind(&M);
  auto Set = [&](bool Condition, ShaderKind Kind) {
    if (Condition)
      ShaderKindFlags |= Kind;
  };
  bool IsForeign = isForeignModule(Language);
  Set(isLegacyGraphicsModule(&M), LegacyGraphics);
  Set(IsForeign, ForeignModule);
  Set(IsForeign && StageCode == 0, ForeignVertex);
  Set(IsForeign && (StageCode == 9 || (StageCode == 4 && Language == 13)), ForeignTessellation);
  Set(isGraphicsModule(&M), AnyGraphics);
  Set(isKernelModule(&M), OpenCLModule);
  Set(isOwnGraphicsModule(Language), OwnGraphics);
  Set(isOwnGraphicsModule(Language) && ZTM.getCompileOptions().IsVulkan, DirectImageLoads);
  TII.setShaderLangCode(Language);
}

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
  raw_string_ostream(Text) << V;
  const std::string Number = Line ? "line " + std::to_string(Line.getLine()) + ", " : "";
  return (Number + "'" + MF.getName() + "', " + StringRef(Text).ltrim().take_front(MostShown))
      .str();
}

void ZGPUFastISel::reportUnsupported(const Value &V) const {
  jumpToRecoveryPoint(
      ("the shader has an instruction that isn't supported: " + describePlace(V, DbgLoc, *MF))
          .c_str());
}

bool ZGPUFastISel::SelectInstruction(const Instruction &I) {
  if (!OwnMapMode)
    return FastISel::selectInstruction(&I);
  if (isa<AllocaInst>(I))
    return true;
  DbgLoc = I.getDebugLoc();
  bool Selected = fastSelectInstruction(&I);
  DbgLoc = DebugLoc();
  return Selected;
}

bool ZGPUFastISel::fastSelectInstruction(const Instruction *I) {
  // What stands at the start of the block lives up to its use, so it must not be too much.
  constexpr unsigned MaxLocalValues = 128;
  NoLocalValueArea = LocalValueMap.size() > MaxLocalValues;
  try {
    if (!dispatch(*I))
      reportUnsupported(*I);
  } catch (CompileAbort &Refusal) {
    // The check that failed knows an operand or a type, but not whose it is.
    const std::string Place = describePlace(*I, DbgLoc, *MF);
    if (!StringRef(Refusal.Message).contains(Place))
      Refusal.Message += ": " + Place;
    throw;
  }
  return true;
}

/// Is I the address of a global that only a write of shader registers uses? That needs no address.
static bool feedsGlobalSetReg(const Instruction &I) {
  if (!I.hasOneUse() || !isa<GlobalVariable>(I.getOperand(0)))
    return false;
  const User *U = *I.user_begin();
  const unsigned ID = getIntrinsicID(U);
  return (ID == Intrinsic::zgpu_global_iset_reg || ID == Intrinsic::zgpu_global_fset_reg) &&
         U->getOperand(0) == &I;
}

bool ZGPUFastISel::dispatch(const Instruction &I) {
  uint32_t Flags = lookUpRecord(I).Flags;
  bool Saturate = Flags & SelectionRecord::Saturate;
  bool Converted = Flags & SelectionRecord::Converted;

  switch (I.getOpcode()) {
  case Instruction::Ret:
    return selectRet(I);
  case Instruction::Br:
    return selectBr(I);
  case Instruction::Switch:
    selectSwitch(I);
    return true;
  case Instruction::Unreachable:
    return true; // nobody comes here
  case Instruction::Add:
  case Instruction::FAdd:
    return selectAdd(I, Saturate, Converted);
  case Instruction::Sub:
  case Instruction::FSub:
    return selectSub(I, Saturate);
  case Instruction::Mul:
  case Instruction::FMul:
    return selectMul(I, Saturate, Converted);
  case Instruction::FNeg:
    return selectFNeg(I, Saturate, Converted);
  case Instruction::Freeze:
    return selectFreeze(I);
  case Instruction::UDiv:
  case Instruction::SDiv:
  case Instruction::FDiv:
    return selectDiv(I, Saturate);
  case Instruction::URem:
  case Instruction::SRem:
  case Instruction::FRem:
    return selectRem(I);
  case Instruction::Shl:
  case Instruction::LShr:
  case Instruction::AShr:
    return selectShift(I, I.getOpcode());
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    return selectLogical(I, I.getOpcode());
  case Instruction::Load:
    return selectLoad(I);
  case Instruction::Store:
    return selectStore(I);
  case Instruction::GetElementPtr:
    return feedsGlobalSetReg(I) || selectGetElementPtr(&I).isValid();
  case Instruction::Fence:
    return selectFence(I);
  case Instruction::AtomicCmpXchg:
  case Instruction::AtomicRMW:
    return selectAtomicInstruction(I);
  case Instruction::Trunc:
    return selectCast(I, ISD::TRUNCATE);
  case Instruction::ZExt:
    return selectCast(I, ISD::ZERO_EXTEND);
  case Instruction::SExt:
    return selectCast(I, ISD::SIGN_EXTEND);
  case Instruction::FPTrunc:
    return selectCast(I, ISD::FP_ROUND);
  case Instruction::FPExt:
    return selectCast(I, ISD::FP_EXTEND);
  case Instruction::FPToUI:
  case Instruction::FPToSI:
    return selectFPToInt(I);
  case Instruction::UIToFP:
  case Instruction::SIToFP:
    return selectIntToFP(I);
  case Instruction::PtrToInt:
  case Instruction::IntToPtr:
    return selectOperator(&I, I.getOpcode()).isValid();
  case Instruction::BitCast:
    return feedsGlobalSetReg(I) || selectBitCast(I);
  case Instruction::AddrSpaceCast:
    return selectAddrSpaceCast(I);
  case Instruction::ICmp:
  case Instruction::FCmp:
    return selectCmp(I);
  case Instruction::Call:
    return ZGPUSelectCall(I, Saturate, Converted);
  case Instruction::Select:
    return selectSelect(I);
  case Instruction::ExtractElement:
    return selectExtractElement(I);
  case Instruction::InsertElement:
    return selectInsertElement(I);
  case Instruction::ShuffleVector:
    return selectShuffleVector(I);
  case Instruction::ExtractValue:
    return selectExtractValue(I);
  default:
    return false;
  }
}

//===----------------------------------------------------------------------===//
// Emitting
//===----------------------------------------------------------------------===//

InstrBuilder ZGPUFastISel::emit(unsigned Opcode) {
  return emitAt(*FuncInfo.MBB, FuncInfo.InsertPt, Opcode);
}

InstrBuilder ZGPUFastISel::emit(unsigned Opcode, Register Def) { return emit(Opcode).addDef(Def); }

static void addSources(const InstrBuilder &MIB, ArrayRef<ZGPUFastISel::Source> Sources,
                       uint64_t Mods) {
  for (const ZGPUFastISel::Source &S : Sources)
    switch (S.K) {
    case ZGPUFastISel::Source::Reg:
      MIB.addReg(S.Value);
      break;
    case ZGPUFastISel::Source::Imm:
      MIB.addImm(S.Value);
      break;
    case ZGPUFastISel::Source::Frame:
      MIB.addFrameIndex(S.Value);
      break;
    }
  MIB.addImm(Mods);
}

void ZGPUFastISel::buildInstr_r(unsigned Opcode, Register Dst, Source A, uint64_t Mods) {
  addSources(emit(Opcode, Dst), {A}, Mods);
}

/// Not all chips can read a constant register and an immediate in one instruction.
static void separateConstants(ZGPUFastISel &S, unsigned Opcode, ZGPUFastISel::Source &A,
                              ZGPUFastISel::Source &B) {
  using Source = ZGPUFastISel::Source;
  if (A.K == B.K || getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE) ||
      ZGPUInstrInfo::getInstrClass(Opcode) != ZGPU::ZIC_ALU2)
    return;
  Source &Other = A.K == Source::Reg ? A : B;
  if (Other.K != Source::Reg || !Other.Value)
    return;
  Register Reg = Other.Value;
  const TargetRegisterClass *RC = S.getRegClass(Reg);
  if (!ZGPURegisterInfo::isConstRegisterClass(RC))
    return;
  S.moveToGPR(Reg, RC == &ZGPU::FullCCRegClass ? MVT::i32 : MVT::i16);
  Other = Reg;
}

void ZGPUFastISel::buildInstr(unsigned Opcode, Register Dst, Source A, Source B, uint64_t Mods) {
  separateConstants(*this, Opcode, A, B);
  addSources(emit(Opcode, Dst), {A, B}, Mods);
}

void ZGPUFastISel::buildInstr_rrr(unsigned Opcode, Register Dst, Source A, Source B, Source C,
                                  uint64_t Mods) {
  separateConstants(*this, Opcode, A, B);
  addSources(emit(Opcode, Dst), {A, B, C}, Mods);
}

Register ZGPUFastISel::emitInst_r(unsigned Opcode, const RegClass *RC, Source A, uint64_t Mods) {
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
  return materializeInt(VT, Imm);
}

unsigned ZGPUFastISel::fastEmit_f(MVT VT, MVT, unsigned, const ConstantFP *FPImm) {
  return materializeFP(VT, FPImm);
}

unsigned ZGPUFastISel::fastMaterializeConstant(const Constant *C) {
  return TargetMaterializeConstant(C);
}

unsigned ZGPUFastISel::fastMaterializeAlloca(const AllocaInst *Alloca) {
  return TargetMaterializeAlloca(Alloca);
}

bool ZGPUFastISel::fastLowerArguments() { return selectFunctionEntry(*FuncInfo.Fn); }

} // namespace zgpu
