//===- InlineAssembly.cpp - Assembly in the middle of IR ------------------===//
//
// The text stays as it is until the encoder puts the allocated registers into it. The
// constraints become operands, each with LLVM's flag word in front:
//
//   %s = call i32 asm "add.s $0, $1, $2;", "=r,r,c"(i32 %a, i32 %k)
//     =>   INLINEASM &"add.s $0, $1, $2;", 0, 10, def %s, 9, %a, 9, $c3_x
//          EXTENDREGUSE %a
//
// The text may consist of several instructions, so the inputs are kept behind it: no
// result takes the register of an input that is still to be read. An input that must
// lie in the register of a result is copied there before registers are allocated
// (OverwrittenValues.cpp).
//
// Letters of our own: c reads a constant register in place, u wants a uniform one. The
// name of a directive instead of letters changes a setting of the function.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/StableConstants.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/IR/InlineAsm.h"

using namespace llvm;

namespace zgpu {

/// The assembly invalidates the instruction cache, which short programs don't need.
static constexpr unsigned InvalidatesCache = 4;

//===----------------------------------------------------------------------===//
// Parts of registers in the text
//===----------------------------------------------------------------------===//

/// Reads what follows a '$'. Returns the operand whose part it names, as in $1.lo or $2.xy.hi, or
/// -1 for a whole one.
static int readPartReference(StringRef Rest) {
  unsigned Number;
  if (Rest.consumeInteger(10, Number) || !Rest.consume_front(".") || Number > INT_MAX)
    return -1;
  auto NamesPart = [](StringRef Text) {
    return Text.startswith("full") || Text.startswith("lo") || Text.startswith("hi");
  };
  if (NamesPart(Rest))
    return Number;
  const size_t End = Rest.find_first_not_of("xyzws!< 0123456789abcdef>");
  return End && End != StringRef::npos && Rest[End] == '.' && NamesPart(Rest.substr(End + 1))
             ? int(Number)
             : -1;
}

static SmallSet<int, 8> findPartReferences(StringRef Text) {
  SmallSet<int, 8> Result;
  for (size_t At = Text.find('$'); At != StringRef::npos; At = Text.find('$', At + 1))
    Result.insert(readPartReference(Text.substr(At + 1)));
  return Result;
}

//===----------------------------------------------------------------------===//
// Directives
//===----------------------------------------------------------------------===//

namespace {

enum class Directive { None, Unknown, Broadcast, NoWaits, LocalMemory, Attribute, MatrixSize };

struct DirectiveRow {
  StringLiteral Name;
  Directive Kind;
  unsigned Attribute = 0;
  bool IsFlag = false;
};

} // namespace

static constexpr DirectiveRow Directives[] = {
    {"SPML_mode_enable", Directive::Attribute, FuncBroadcastsLocalMem, true},
    {"disable_latency_fill", Directive::NoWaits},
    {"lm_size", Directive::LocalMemory},
    {"use_wmm", Directive::Attribute, FuncUsesWaveMatrix, true},
    {"wg_rasterization", Directive::Attribute, FuncRasterization},
    {"per_wave_const", Directive::Attribute, FuncPerWaveConstSize},
    {"malu_matrix_c_size", Directive::MatrixSize, FuncMatrixAccumulators},
};

/// The parser makes one code of each letter. Something else with the length and the first letter of
/// a directive is passed over.
static const DirectiveRow *findDirective(ArrayRef<std::string> Codes, bool &IsDirective) {
  std::string Name;
  for (const std::string &Code : Codes)
    Name += Code;
  IsDirective = false;
  for (const DirectiveRow &Row : Directives) {
    IsDirective |= Row.Name.size() == Codes.size() && Row.Name.front() == Codes.front().front();
    if (Row.Name == Name)
      return &Row;
  }
  return nullptr;
}

static void applyDirective(ZGPUFastISel &S, const DirectiveRow &Row, const Value *Argument,
                           InlineAsmOperandInfo &Info) {
  constexpr unsigned MaxMatrixSize = 64;
  const uint32_t Value = cast<ConstantInt>(Argument)->getZExtValue();
  const Function *F = S.FuncInfo.Fn;
  switch (Row.Kind) {
  case Directive::Attribute:
    S.ZTM.Functions.setFunctionAttribute(F, Row.Attribute, Row.IsFlag ? Value != 0 : Value);
    break;
  case Directive::NoWaits:
    Info.DisableLatencyFill = Value != 0;
    break;
  case Directive::LocalMemory: { // beside the kernel's variables, which have their places
    constexpr unsigned CommonBytes = 32768;
    S.ZTM.Functions.addLocalMemSize(F->getName(), Value);
    const unsigned Bytes = S.ZTM.Functions.getLocalMemSize(F->getName());
    assert(Bytes <= CommonBytes + getChipValue(ChipValue::ExtraLocalMemBytes) &&
           "LM allocated exceeds architecture limit");
    if (Bytes > CommonBytes)
      S.ZTM.Functions.setFunctionAttribute(F, FuncNeedsMoreLocalMem, 1);
    break;
  }
  case Directive::MatrixSize: {
    const uint64_t Val = uint64_t(S.ZTM.Functions.getFunctionAttribute(F, Row.Attribute)) + Value;
    assert((Val <= MaxMatrixSize) && "malu matrix c size must be 0~64!");
    S.ZTM.Functions.setFunctionAttribute(F, Row.Attribute, Val);
    break;
  }
  default:
    llvm_unreachable("not a directive");
  }
}

//===----------------------------------------------------------------------===//
// Constant registers
//===----------------------------------------------------------------------===//

/// Where an argument of the kernel lies: the data of a buffer that moved into constant registers,
/// else the argument itself. 0: nowhere there.
static uint32_t getConstRegOfArgument(ZGPUFastISel &S, const Argument &A) {
  const Function &F = *A.getParent();
  ZGPUKernelArgInfo Record;
  if (!isKernel(F) ||
      !S.MF->getInfo<ZGPUMachineFunctionInfo>()->getKernelArgInfo(A.getArgNo(), Record))
    return 0;
  return std::max(Record.info, Record.reg) < ZGPU::FirstStableFull ? 0
         : Record.info >= ZGPU::FirstStableFull                    ? Record.info
                                                                   : Record.reg;
}

/// The number of an element behind an argument, which must be known, in components. Null when
/// Pointer leads elsewhere: what isn't an argument's has a register of its own.
static const Value *stripConstantIndex(const Value *Pointer, int64_t &Component) {
  Component = 0;
  auto *GEP = dyn_cast<GEPOperator>(Pointer->stripPointerCasts());
  if (!GEP)
    return Pointer->stripPointerCasts();
  if (!isa<Argument>(GEP->getPointerOperand()->stripPointerCasts()))
    return nullptr;
  auto *Index = dyn_cast<ConstantInt>(GEP->getOperand(1));
  if (!Index || GEP->getNumIndices() != 1)
    assert(false && "only imm offset GEP");
  auto *Vector = dyn_cast<FixedVectorType>(GEP->getSourceElementType());
  Component = Index->getSExtValue() * (Vector ? Vector->getNumElements() : 1);
  return GEP->getPointerOperand()->stripPointerCasts();
}

/// The constant register that V can be read from in place, 0 when there is none.
static Register findConstReg(ZGPUFastISel &S, const Value *V) {
  if (auto *G = dyn_cast<GlobalVariable>(V)) {
    ZGPUSymbolRegInfo Symbol;
    const bool IsPlaced = S.ZTM.Symbols.getSymbolRegByValue(G, Symbol) && Symbol.hwReg &&
                          Symbol.hwReg != ZGPUSymbolRegInfo::NoRegister;
    return IsPlaced ? ZGPU::fromStableReg(Symbol.hwReg) : 0;
  }
  if (auto *A = dyn_cast<Argument>(V))
    return ZGPU::fromStableReg(getConstRegOfArgument(S, *A));

  int64_t Component = 0;
  const Value *Base = nullptr;
  if (auto *Load = dyn_cast<LoadInst>(V)) {
    if (isa<GEPOperator>(Load->getPointerOperand()))
      Base = stripConstantIndex(Load->getPointerOperand(), Component);
  } else if (const unsigned ID = getIntrinsicID(V);
             ID == Intrinsic::zgpu_fload_component || ID == Intrinsic::zgpu_iload_component) {
    auto *Call = cast<CallInst>(V);
    auto *Offset = dyn_cast<ConstantInt>(Call->getArgOperand(1));
    if (Offset && Call->getMetadata(ModuleName::PromoteToBuffer)) {
      Base = stripConstantIndex(Call->getArgOperand(0), Component);
      Component += Offset->getSExtValue();
    }
  }
  auto *A = dyn_cast_or_null<Argument>(Base);
  ZGPUKernelArgInfo Record;
  // Only a buffer that has moved has its data there.
  if (!A || !S.MF->getInfo<ZGPUMachineFunctionInfo>()->getKernelArgInfo(A->getArgNo(), Record) ||
      Record.info < ZGPU::toStableReg(ZGPU::constFull(0)))
    return Register();
  const bool IsShort = isHalfType(S, V->getType()->getScalarType());
  const uint32_t First = IsShort ? ZGPU::toStableReg(ZGPU::constHalf(0)) +
                                       2 * (Record.info - ZGPU::toStableReg(ZGPU::constFull(0)))
                                 : Record.info;
  return ZGPU::fromStableReg(First + Component);
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// The unit for traversals works on this many registers, always the same ones.
static constexpr unsigned TraversalSize = 16;
static constexpr unsigned TraversalBlock = ZGPU::R2_a;

namespace {

using Constraint = TargetLowering::AsmOperandInfo;
using RegisterGroup = SmallVector<Register, 16>;

class AssemblyOperands {
public:
  AssemblyOperands(ZGPUFastISel &S, const CallInst &Call, unsigned ExtraInfo);
  void run(const TargetLowering::AsmOperandInfoVector &Constraints);

private:
  void addOutput(const Constraint &C);
  void addInput(const Constraint &C, InlineAsmOperandInfo &Info);
  void addDirective(const DirectiveRow *Row, const Value *Argument, InlineAsmOperandInfo &Info);
  void addClobber(const Constraint &C);
  RegisterGroup getInputRegs(const Value *V, const Constraint &C);
  /// Other registers for the group, where the constraint asks for them; else First.
  Register getPlace(const Constraint &C, Register First, unsigned Count);
  Register findNamedRegister(StringRef Code) const;
  const TargetRegisterClass *getUniformClass(Register Reg) const {
    return isHalfPrecisionReg(S, Reg) ? &ZGPU::HUGPRCRegClass : &ZGPU::UGPRCRegClass;
  }
  void addGroup(unsigned Kind, ArrayRef<Register> Regs, unsigned Flags = 0, int Match = -1);

  ZGPUFastISel &S;
  const CallInst &Call;
  const StringRef Text;
  const bool IsTraversal;
  const InstrBuilder MIB; ///< enters the block when its operands are complete
  unsigned NumArguments = 0, NumOutputs = 0, NumResultRegs = 0;
  SmallVector<RegisterGroup, 8> Groups; ///< one for each constraint
  RegisterGroup KeptAlive;
  SmallVector<std::pair<Register, Register>, 8> CopiesBefore, CopiesBehind; ///< to, from
};

} // namespace

AssemblyOperands::AssemblyOperands(ZGPUFastISel &S, const CallInst &Call, unsigned ExtraInfo)
    : S(S), Call(Call), Text(cast<InlineAsm>(Call.getCalledOperand())->getAsmString()),
      IsTraversal(Text.contains("tree_traversal")),
      MIB(BuildMI(*S.MF, S.DbgLoc, S.TII.get(TargetOpcode::INLINEASM)), S.MRI) {
  MIB.addExternalSymbol(S.MF->createExternalSymbolName(Text)).addImm(ExtraInfo);
}

void AssemblyOperands::addGroup(unsigned Kind, ArrayRef<Register> Regs, unsigned Flags, int Match) {
  const unsigned Word = InlineAsm::getFlagWord(Kind, Regs.size());
  MIB.addImm(Match < 0 ? Word : InlineAsm::getFlagWordForMatchingOp(Word, Match));
  for (Register Reg : Regs)
    MIB.addReg(Reg, Flags);
  Groups.emplace_back(Regs.begin(), Regs.end());
}

/// The register of a constraint such as {r0.x}.
Register AssemblyOperands::findNamedRegister(StringRef Code) const {
  static constexpr StringLiteral From = ".chpruxyzw", To = "_CHPRUabcd";
  if (!Code.startswith("{"))
    return Register();
  std::string Name = Code.str();
  for (char &C : Name)
    if (const size_t Place = From.find(C); Place != StringRef::npos)
      C = To[Place];
  return S.TLI.getRegForInlineAsmConstraint(&S.TRI, Name, MVT::Other).first;
}

Register AssemblyOperands::getPlace(const Constraint &C, Register First, unsigned Count) {
  if (Register Named = findNamedRegister(C.Codes.front()))
    return Named;
  if (IsTraversal && Count == TraversalSize) {
    assert(S.ZTM.Facts.isTTUFromInlineAsm() && "Expect either InlineAsm or intrinsic, not both");
    return TraversalBlock;
  }
  if (C.Codes.front() == "u" && !ZGPURegisterInfo::isUGPRRegisterClass(S.getRegClass(First)))
    return S.createResultRegs(getUniformClass(First), Count, ZGPURI::RegMustVec);
  return First;
}

void AssemblyOperands::addOutput(const Constraint &C) {
  if (C.isIndirect) { // the text knows where the memory is
    ++NumArguments;
    return addGroup(InlineAsm::Kind_RegDef, {});
  }
  assert(!Call.getType()->isVoidTy() && "Bad inline asm!");
  auto *Struct = dyn_cast<StructType>(Call.getType());
  const unsigned Count = getNumRegComponents(
      S.getLegalVT(Struct ? Struct->getElementType(NumOutputs++) : Call.getType()));
  const Register Result = S.getRegForValue(&Call) + NumResultRegs;
  NumResultRegs += Count;

  const Register First = getPlace(C, Result, Count);
  if (First.isVirtual() && Count > 1)
    S.setVectorRegHints(First, ZGPURI::RegMustVec, Count, 0);
  RegisterGroup Regs;
  for (unsigned I = 0; I != Count; ++I) {
    Regs.push_back(First + I);
    if (First != Result)
      CopiesBehind.push_back({Result + I, First + I});
  }
  addGroup(InlineAsm::Kind_RegDef, Regs, RegState::Define);
}

RegisterGroup AssemblyOperands::getInputRegs(const Value *V, const Constraint &C) {
  const unsigned Count = getNumRegComponents(S.getLegalVT(V->getType()));
  Register First;
  if (C.Codes.front() == "c") {
    First = findConstReg(S, isCreateMapCall(V) ? cast<CallInst>(V)->getArgOperand(0) : V);
    if (!First)
      First = S.getRegForValue(V);
  } else {
    First = getValueGroup(S, V);
  }
  RegisterGroup Regs;
  for (unsigned I = 0; I != Count; ++I)
    Regs.push_back(First + I);
  return Regs;
}

void AssemblyOperands::addDirective(const DirectiveRow *Row, const Value *Argument,
                                    InlineAsmOperandInfo &Info) {
  constexpr unsigned NumNullRegs = 4;
  if (Row)
    applyDirective(S, *Row, Argument, Info);
  auto *Vector = dyn_cast<FixedVectorType>(Argument->getType());
  RegisterGroup Nulls;
  for (unsigned I = 0, E = Vector ? Vector->getNumElements() : 1; I != E; ++I)
    Nulls.push_back(ZGPU::HW_NULL0 + I % NumNullRegs);
  addGroup(InlineAsm::Kind_RegUse, Nulls, RegState::Undef);
}

void AssemblyOperands::addInput(const Constraint &C, InlineAsmOperandInfo &Info) {
  const Value *V = Call.getArgOperand(NumArguments++);
  bool IsDirective;
  const DirectiveRow *Row = findDirective(C.Codes, IsDirective);
  if (IsDirective)
    return addDirective(Row, V, Info);

  RegisterGroup Regs = getInputRegs(V, C);
  int Match = -1; // the result whose register the input shares
  StringRef(C.Codes.front()).getAsInteger(10, Match);
  Register Place = Match < 0 ? getPlace(C, Regs.front(), Regs.size()) : Regs.front();
  if (Match >= 0) {
    const RegisterGroup &Output = Groups[Match];
    assert(Output.size() == Regs.size() && "an input is larger than the output that it shares");
    if (!Output.front().isVirtual())
      Place = Output.front();
  }
  if (Place != Regs.front())
    for (Register &Reg : Regs) {
      CopiesBefore.push_back({Place, Reg});
      Reg = Place;
      Place = Place + 1;
    }
  if (Match < 0)
    copy_if(Regs, std::back_inserter(KeptAlive), [&](Register Reg) {
      return Reg.isVirtual() && !ZGPURegisterInfo::isConstRegisterClass(S.getRegClass(Reg));
    });
  addGroup(InlineAsm::Kind_RegUse, Regs, 0, Match);
}

void AssemblyOperands::addClobber(const Constraint &C) {
  if (Register Reg = findNamedRegister(C.Codes.front()))
    return addGroup(InlineAsm::Kind_Clobber, Reg,
                    RegState::Define | RegState::EarlyClobber | RegState::Dead);
  addGroup(InlineAsm::Kind_Clobber, {});
}

void AssemblyOperands::run(const TargetLowering::AsmOperandInfoVector &Constraints) {
  std::map<unsigned, InlineAsmOperandInfo> &Table =
      S.MF->getInfo<ZGPUMachineFunctionInfo>()->InlineAsmOperands[MIB];
  Table.clear();
  const SmallSet<int, 8> Parts = findPartReferences(Text);
  for (unsigned I = 0; I != Constraints.size(); ++I) {
    const Constraint &C = Constraints[I];
    InlineAsmOperandInfo &Info = Table[I];
    Info.FirstOperand = MIB->getNumOperands() + 1;
    Info.Codes = C.Codes;
    Info.PartSelect = Parts.count(I);
    if (C.Type == InlineAsm::isOutput)
      addOutput(C);
    else if (C.Type == InlineAsm::isInput)
      addInput(C, Info);
    else
      addClobber(C);
    Info.NumOperands = Groups.back().size();
  }

  for (auto [To, From] : CopiesBefore)
    S.emit(TargetOpcode::COPY, To).addReg(From);
  S.FuncInfo.MBB->insert(S.FuncInfo.InsertPt, MIB);
  for (Register Reg : KeptAlive)
    S.emit(ZGPU::EXTENDREGUSE).addReg(Reg).addImm(0);
  for (auto [To, From] : CopiesBehind)
    S.emit(TargetOpcode::COPY, To).addReg(From);
}

//===----------------------------------------------------------------------===//
// The instruction
//===----------------------------------------------------------------------===//

/// Some assembly is there only for chips with a fault, whose number it clobbers. Returns whether
/// this chip needs it.
static bool isNeeded(ZGPUFastISel &S, const TargetLowering::AsmOperandInfoVector &Constraints,
                     unsigned &ExtraInfo) {
  auto HasClobber = [&](StringRef Name) {
    return any_of(Constraints, [&](const Constraint &C) {
      return C.Type == InlineAsm::isClobber && C.Codes.front() == Name;
    });
  };
  const Workarounds Faults = getTargetFeatures().getWorkarounds();
  if (HasClobber("{Errata#292}") && !Faults.has(Workaround::KeepErrata292Assembly))
    return false;
  if (!HasClobber("{Errata#70}"))
    return true;
  if (!Faults.has(Workaround::InsertICINVKite) && !Faults.has(Workaround::InsertICINVLoon))
    return false;
  ExtraInfo |= InvalidatesCache;
  S.ZTM.Facts.HasErrata70InlineAsm = true;
  return true;
}

bool ZGPUSelectInlineAsm(ZGPUFastISel &S, const CallInst &Call) {
  auto *Asm = dyn_cast<InlineAsm>(Call.getCalledOperand());
  if (!Asm)
    return false;
  unsigned ExtraInfo = (Asm->hasSideEffects() ? InlineAsm::Extra_HasSideEffects : 0) |
                       (Asm->isAlignStack() ? InlineAsm::Extra_IsAlignStack : 0) |
                       (Call.mayReadFromMemory() ? InlineAsm::Extra_MayLoad : 0) |
                       (Call.mayWriteToMemory() ? InlineAsm::Extra_MayStore : 0) |
                       (Call.isConvergent() ? InlineAsm::Extra_IsConvergent : 0);
  const auto Constraints = S.TLI.ParseConstraints(S.DL, &S.TRI, Call);
  assert(none_of(Constraints, [](const Constraint &C) { return C.Codes.empty(); }) &&
         "an operand of inline assembly doesn't say what it is");
  if (isNeeded(S, Constraints, ExtraInfo))
    AssemblyOperands(S, Call, ExtraInfo).run(Constraints);
  else if (!Call.getType()->isVoidTy()) // whoever reads the result can take any value
    S.UpdateValueMap(&Call, S.getRegForValue(UndefValue::get(Call.getType())), 1);
  return true;
}

} // namespace zgpu
