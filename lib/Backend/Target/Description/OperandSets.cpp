//===- OperandSets.cpp - Finds and reads hardware operands ----------------===//
//
// The encoder and the scheduler ask for every operand of every instruction. Finding one is a short
// sum over the layout record; a set lies on the caller's stack, and only sets of more than ten
// elements need the heap.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/OperandSets.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Where a hardware operand lies
//===----------------------------------------------------------------------===//

static constexpr uint16_t Layouts[] = {
#include "Backend/Target/Description/OperandLayouts.def"
};

/// The same records, but with the place where an operand ends instead of its length.
static constexpr auto LayoutEnds = [] {
  // Both arrays share their indices, so one layout offset serves either. A record is the number of
  // results, the number of sources, then one length per operand, results first. A record 1, 2, 2,
  // 4, 1 becomes 1, 2, 2, 6, 7: the counts stay and the lengths turn into running sums.
  std::array<uint16_t, std::size(Layouts)> Ends = {};
  // Records lie back to back, so the last one must end exactly where the array does. If it didn't,
  // this constant evaluation would read outside the array and fail to compile.
  for (size_t Record = 0; Record != std::size(Layouts);) {
    const size_t First = Record + 2, End = First + Layouts[Record] + Layouts[Record + 1];
    for (; Record != First; ++Record)
      Ends[Record] = Layouts[Record];
    // The sum starts again at 0 for each record, because ends count from the first machine operand
    // of the instruction.
    for (uint16_t Last = 0; Record != End; ++Record)
      Ends[Record] = Last += Layouts[Record];
  }
  return Ends;
}();

// The offset counts array elements, not bytes, and points at the record's number of results.
static unsigned getLayoutOffset(const MCInstrDesc &Desc) {
  return ZGPU::getFlagsField(Desc.TSFlags, 51, 12);
}

// Generic opcodes have no offset into Layouts, so their records stand here in the same format.
// They are static because callers keep the pointer. REG_SEQUENCE and its neighbours show their
// result alone; their other machine operands don't appear as sources.
static const uint16_t *getGenericLayout(unsigned Opcode) {
  static constexpr uint16_t Nothing[] = {0, 0}, Result[] = {1, 0, 1},
                            ResultAndSource[] = {1, 1, 1, 1};
  switch (Opcode) {
  case TargetOpcode::EXTRACT_SUBREG:
  case TargetOpcode::INSERT_SUBREG:
  case TargetOpcode::IMPLICIT_DEF:
  case TargetOpcode::SUBREG_TO_REG:
  case TargetOpcode::REG_SEQUENCE:
    return Result;
  case TargetOpcode::COPY:
  case TargetOpcode::COPY_TO_REGCLASS:
    return ResultAndSource;
  default:
    return Nothing;
  }
}

// Gives lengths, not ends: element 0 is the number of results, element 1 the number of sources,
// and the lengths follow.
const uint16_t *ZGPUInstrInfo::getOprndLayout(unsigned Opcode) {
  return ZGPU::isGenericOpcode(Opcode) ? getGenericLayout(Opcode)
                                       : Layouts + getLayoutOffset(ZGPUInsts[Opcode]);
}

/// A result or source. Its type is that of its first machine operand.
static ZGPUTDOprnd findOprnd(const MCInstrDesc &Desc, bool IsSource, unsigned Index) {
  if (ZGPU::isGenericOpcode(Desc.Opcode)) { // at most one of each, and one operand long
    // IsSource serves as an index here: 0 picks the number of results, 1 the number of sources.
    if (Index >= getGenericLayout(Desc.Opcode)[IsSource])
      return {};
    // The result is machine operand 0 and the source machine operand 1, so COPY gives 0 to 1 and 1
    // to 2, with the end excluded.
    return {uint16_t(IsSource), uint16_t(IsSource + 1), MCOI::OPERAND_REGISTER};
  }
  const uint16_t *Layout = LayoutEnds.data() + getLayoutOffset(Desc), *Ends = Layout + 2;
  if (Index >= Layout[IsSource])
    return {};
  // Sources are numbered behind the results, as their ends are in the record.
  const unsigned Number = IsSource ? Layout[0] + Index : Index;
  // An operand begins where the one before it ends. With the ends 2, 6, 7 and one result, source 0
  // is number 1 and covers machine operands 2 to 5: First is 2, End is 6.
  const uint16_t First = Number ? Ends[Number - 1] : 0, End = Ends[Number];
  // An operand of length zero counts as absent. This also keeps its First from being used to look
  // up a type that belongs to the next operand.
  return First == End ? ZGPUTDOprnd() : ZGPUTDOprnd{First, End, Desc.OpInfo[First].OperandType};
}

/// Replaces "register or immediate" by what the instruction has.
static void resolveType(ZGPUTDOprnd &Oprnd, const MachineInstr &MI) {
  // The first machine operand decides for the whole hardware operand, so its components must be of
  // one sort.
  if (Oprnd.Type != ZGPU::OPERAND_REG_OR_IMM)
    return;
  const MachineOperand &First = MI.getOperand(Oprnd.First);
  assert((First.isReg() || First.isImm() || First.isFPImm()) && "Bad overloading!");
  Oprnd.Type = First.isReg() ? MCOI::OPERAND_REGISTER : MCOI::OPERAND_IMMEDIATE;
}

// LLVM numbers immediate, register and memory in a row, so a range test covers the three. Type 0,
// which an absent operand has, fails it.
static bool isKnownType(const ZGPUTDOprnd &Oprnd) {
  return Oprnd.Type >= MCOI::OPERAND_IMMEDIATE && Oprnd.Type <= MCOI::OPERAND_MEMORY;
}

// There is no instruction here to settle an overloaded type, so the description of a result must
// already name a plain one.
ZGPUTDOprnd ZGPUInstrInfo::getDstOprndByOpcode(unsigned Opcode, unsigned Index) {
  const ZGPUTDOprnd Found = findOprnd(ZGPUInsts[Opcode], /*IsSource=*/false, Index);
  assert((Found.isAbsent() || isKnownType(Found)) && "Invalid TD operand type");
  return Found;
}

// The type can still be OPERAND_REG_OR_IMM, since an opcode alone doesn't settle it. Where the
// type matters, getSrcOprnd resolves it from the instruction.
ZGPUTDOprnd ZGPUInstrInfo::getSrcOprndByOpcode(unsigned Opcode, unsigned Index) {
  return findOprnd(ZGPUInsts[Opcode], /*IsSource=*/true, Index);
}

// The type must be resolved before the filter sees it. A source whose type is still none of the
// three known ones is reported as absent, so ZGPUOpdSet::init doesn't meet it.
ZGPUTDOprnd ZGPUInstrInfo::getSrcOprnd(const MachineInstr &MI, unsigned Index) {
  ZGPUTDOprnd Found = findOprnd(MI.getDesc(), /*IsSource=*/true, Index);
  resolveType(Found, MI);
  return isKnownType(Found) ? Found : ZGPUTDOprnd();
}

// Walks the lengths until the operand that covers OpNum. With the lengths 2, 4, 1, OpNum 4 gives
// number 1 and IsFirst false, as that operand starts at 2. OpNum 7 lies behind them all and gives
// 3, the number of operands; IsFirst is true there, so check the number first.
unsigned ZGPUInstrInfo::getTDOprndIndexOfOperand(unsigned Opcode, unsigned OpNum, bool *IsFirst) {
  const uint16_t *Spans = getOprndLayoutSpans(Opcode);
  const unsigned Count = getNumISADstOpds(Opcode) + getNumISASrcOpds(Opcode);
  unsigned First = 0, Number = 0;
  // Testing Number first keeps the loop from reading a length behind the record. Operands of
  // length zero are stepped over, because OpNum is never less than First here.
  while (Number != Count && OpNum >= First + Spans[Number])
    First += Spans[Number++];
  if (IsFirst)
    *IsFirst = OpNum == First;
  return Number;
}

// Takes any machine operand to the hardware operand around it. First and End cover all of that
// operand, while Type is the one of OpNum itself, which can differ from that of the first
// component.
ZGPUTDOprnd ZGPUInstrInfo::getTDOprndOfOperand(const MachineInstr &MI, unsigned OpNum) {
  const unsigned Opcode = MI.getOpcode(), Number = getTDOprndIndexOfOperand(Opcode, OpNum);
  const unsigned NumResults = getNumISADstOpds(Opcode);
  // OpNum lies behind the last source, as the modifier word does.
  if (Number == NumResults + getNumISASrcOpds(Opcode))
    return {};
  const bool IsSource = Number >= NumResults;
  ZGPUTDOprnd Found =
      findOprnd(ZGPUInsts[Opcode], IsSource, IsSource ? Number - NumResults : Number);
  if (!ZGPU::isGenericOpcode(Opcode))
    Found.Type = MI.getDesc().OpInfo[OpNum].OperandType;
  // An overloaded type is still settled by the first component, not by OpNum.
  resolveType(Found, MI);
  return Found;
}

//===----------------------------------------------------------------------===//
// Its values
//===----------------------------------------------------------------------===//

/// Is Op the address register a0?
static bool isA0(const MachineOperand &Op) { return Op.isReg() && Op.getReg() == ZGPU::HW_A0; }

// Relies on the four null registers having consecutive numbers.
static bool isNullReg(Register Reg) { return Reg >= ZGPU::HW_NULL0 && Reg <= ZGPU::HW_NULL3; }

/// Does the opcode have a source in local memory at a0 plus an offset?
static bool hasLocalAtA0(const MachineInstr &MI) {
  // The answer is for the instruction as a whole and doesn't tell which source is meant. So
  // readRegisters also checks that the operand has the shape a0, immediate.
  return (isClass(MI, ZGPU::ZIC_MOV) && hasFlag(MI, ZGPU::MOV_LocalAtA0)) ||
         (isClass(MI, ZGPU::ZIC_ALU2) &&
          hasAnyFlag(MI, ZGPU::ALU2_Source0LocalAtA0, ZGPU::ALU2_Source1LocalAtA0)) ||
         (isClass(MI, ZGPU::ZIC_ALU3) &&
          hasAnyFlag(MI, ZGPU::ALU3_Source0LocalAtA0, ZGPU::ALU3_Source2LocalAtA0));
}

// An indexed register has a0 right behind it, as r0.x has in "r0.x, a0, 0". Where a0 is the base
// of a local memory address, or the instruction is a MOVSra, the operand in front of a0 isn't
// indexed by it. The bounds test comes first, since OpNum may be the last operand.
bool ZGPUInstrInfo::isIndexedOperand(const MachineInstr &MI, unsigned OpNum) {
  return OpNum + 1 < MI.getNumOperands() && isA0(MI.getOperand(OpNum + 1)) && !hasLocalAtA0(MI) &&
         !isMOVSra(MI);
}

/// Is the source that begins at machine operand OpNum in local memory at an immediate address?
static bool isLocalAtImm(const MachineInstr &MI, unsigned OpNum) {
  // Machine operand 1 is source 0, because the result takes operand 0. In the two ALU classes any
  // other number asks about the later source that has such a flag.
  if (isClass(MI, ZGPU::ZIC_MOV))
    return OpNum == 1 && hasFlag(MI, ZGPU::MOV_LocalAtImm);
  if (isClass(MI, ZGPU::ZIC_ALU2))
    return hasFlag(MI, OpNum == 1 ? ZGPU::ALU2_Source0LocalAtImm : ZGPU::ALU2_Source1LocalAtImm);
  if (isClass(MI, ZGPU::ZIC_ALU3))
    return hasFlag(MI, OpNum == 1 ? ZGPU::ALU3_Source0LocalAtImm : ZGPU::ALU3_Source2LocalAtImm);
  return false;
}

void ZGPUOpdSet::readRegisters(const MachineInstr &MI, ZGPUTDOprnd Operand) {
  unsigned First = Operand.First, End = Operand.End;
  // This must come before the general case, which would take a0 for a register of the vector and
  // then ask the immediate for a register. The set gets no elements; the address is all in Offset
  // and RegRelAddr.
  if (Operand.size() == 2 && hasLocalAtA0(MI) && isA0(MI.getOperand(First)) &&
      MI.getOperand(First + 1).isImm()) {
    SetKind = LocalMemory;
    Offset = MI.getOperand(First + 1).getImm();
    RegRelAddr = true;
    return;
  }
  SetKind = Registers;
  if (ZGPUInstrInfo::isMOVSra(MI) && isA0(MI.getOperand(First)))
    RegRelAddr = true;
  // A trailing pair "a0, immediate" is the index, not two components. At least three machine
  // operands are needed so that a register remains in front of it. "r0.x, a0, 2" becomes the
  // single element r0.x with Offset 2.
  if (Operand.size() >= 3 && isA0(MI.getOperand(End - 2)) && MI.getOperand(End - 1).isImm()) {
    RegRelAddr = true;
    Offset = MI.getOperand(End - 1).getImm();
    End -= 2;
  }

  // Null registers in front are components that nobody wants; behind, they end the vector.
  for (unsigned I = First; I != End; ++I) {
    const MachineOperand &Op = MI.getOperand(I);
    // A frame index has no register yet, so the stack pointer stands for it. It also ends the
    // vector, see below.
    Register Reg = Op.isFI() ? Register(ZGPU::HW_SP) : Op.getReg();
    // Null, null, r1.x, r1.y, null gives the elements r1.x and r1.y. A null register after the
    // first element ends the loop, so a vector can't have holes.
    if (isNullReg(Reg) && Elements.empty())
      continue;
    if (!Reg || isNullReg(Reg))
      break;
    // Source is the first component that was kept, which needn't be Operand.First. It stays null
    // when nothing was kept.
    if (Elements.empty())
      Source = &Op;
    Elements.push_back(Reg);
    if (Op.isFI())
      break;
  }
  // This may be 0 although the kind is Registers, so callers check the number before they ask for
  // register 0.
  NumElems = Elements.size();
}

// Integers alone are copied into Elements. Floating-point values, globals and blocks are reached
// through Source, so getElement has nothing for them.
void ZGPUOpdSet::readImmediates(const MachineInstr &MI, ZGPUTDOprnd Operand) {
  Source = &MI.getOperand(Operand.First);
  // An immediate that is an address in local memory looks like any other integer; the flag of the
  // opcode tells them apart, so it is asked first.
  if (Operand.size() == 1 && isLocalAtImm(MI, Operand.First)) {
    SetKind = LocalMemory;
    Offset = Source->getImm();
    return;
  }
  NumElems = Operand.size();
  if (Source->isFPImm()) {
    SetKind = FPImmediate;
  } else if (Source->isGlobal()) {
    SetKind = GlobalAddress;
    Offset = Source->getOffset();
  } else if (Source->isMBB()) {
    SetKind = Block;
  } else {
    SetKind = IntImmediates;
    for (unsigned I = Operand.First; I != Operand.End; ++I) {
      assert(MI.getOperand(I).isImm() && "Unknown immediate operand type");
      // Elements have 32 bits, so a 64-bit immediate of -1 is kept as 0xFFFFFFFF.
      Elements.push_back(MI.getOperand(I).getImm());
    }
  }
}

// Accepts "base, offset" as well as "base, index, offset". Elements has four fixed places whatever
// the form: base, index, offset and frame index. NumElems is 1 all the same, as it counts the
// operand and not these places.
void ZGPUOpdSet::readMemory(const MachineInstr &MI, ZGPUTDOprnd Operand) {
  assert(Operand.size() >= 2 && "Memory operand must have two or more components");
  SetKind = Memory;
  NumElems = 1;
  Source = &MI.getOperand(Operand.First);
  const MachineOperand &Index = MI.getOperand(Operand.First + 1);
  // With two components, Index and Last are the same machine operand. An immediate there is the
  // offset; a register there is the index, and the offset is then 0.
  const MachineOperand &Last = MI.getOperand(Operand.End - 1);
  HasIndex = !Source->isFI() && Index.isReg() && Index.getReg() && !isNullReg(Index.getReg());
  // A frame index has HW_FR as its base and keeps its number in the last place. Without one, ~0u
  // comes back from getFrameIndex as -1. Negative offsets survive the trip through uint32_t in the
  // same way.
  Elements = {Source->isFI() ? Register(ZGPU::HW_FR) : Source->getReg(),
              HasIndex ? Index.getReg() : Register(), uint32_t(Last.isImm() ? Last.getImm() : 0),
              Source->isFI() ? uint32_t(Source->getIndex()) : ~0u};
}

void ZGPUOpdSet::init(const MachineInstr &MI, ZGPUTDOprnd Operand, unsigned RepeatCount,
                      bool Increments) {
  // Callers use one set for several operands, so leftovers must go. A set of kind Nothing still
  // has its initial values, because each reader sets a kind, and needs no reset.
  if (SetKind != Nothing)
    *this = ZGPUOpdSet();
  if (Operand.isAbsent())
    return;
  switch (Operand.Type) {
  case MCOI::OPERAND_IMMEDIATE:
    readImmediates(MI, Operand);
    break;
  case MCOI::OPERAND_REGISTER:
    readRegisters(MI, Operand);
    break;
  default:
    assert(Operand.Type == MCOI::OPERAND_MEMORY && "Invalid TD operand type");
    readMemory(MI, Operand);
    // Memory leaves here, so its NumElems stays 1 however often the instruction repeats.
    return;
  }

  if (!RepeatCount || SetKind == LocalMemory || SetKind == GlobalAddress || SetKind == Block)
    return;
  if (SetKind == Registers && MI.getOpcode() == ZGPU::BARYi)
    RepeatCount = 1; // its pair of coordinates, however often it repeats
  // The count is of repetitions after the first run: 3 means four elements. Elements isn't filled
  // up; the two flags below say how element k follows from element 0.
  NumElems = RepeatCount + 1;
  // Registers and integers can advance, floating-point values stay the same. Exactly one of the
  // two flags is set from here on.
  RptRegInc = Increments && SetKind != FPImmediate;
  Replicated = !RptRegInc;
}

// Call it after init without a repeat count, as getDstOpdSet does: it replaces the number of
// elements that init found. With r4.x and a count of 2 the set is r4.x, r4.y, r4.z.
void ZGPUOpdSet::repeatResult(unsigned RepeatCount) {
  if (!RepeatCount)
    return;
  assert(getNumElems() == 1 && "Instruction with rpt must have only scalar operands");
  SetKind = Registers;
  NumElems = RepeatCount + 1;
  RptRegInc = true;
}

// A replicated set answers for any Index, as the range is checked after that case. An advancing
// set has to be read through getRegister.
uint32_t ZGPUOpdSet::getElement(unsigned Index) const {
  assert(!RptRegInc && "RptRegInc is only for registers");
  if (Replicated)
    return Elements[0];
  assert(Index < NumElems && "idx is out of range");
  return Elements[Index];
}

// For an advancing set just element 0 is stored, so Index 2 is its number plus 2. Reading
// Elements[2] there would go past the end.
Register ZGPUOpdSet::getRegister(unsigned Index) const {
  assert(Index < NumElems && "idx is out of range");
  if (RptRegInc)
    return Elements[0] + Index;
  return Elements[Replicated ? 0 : Index];
}

// Goes through getRegister, so it finds registers that repetition adds and that Elements doesn't
// hold. The base and index of a memory operand don't count.
bool ZGPUOpdSet::containsRegister(Register Reg) const {
  if (SetKind != Registers)
    return false;
  for (unsigned I = 0; I != NumElems; ++I)
    if (getRegister(I) == Reg)
      return true;
  return false;
}

/// How often MI repeats, for opcodes that can.
static unsigned getRepeatCount(const MachineInstr &MI) {
  // The flag is tested first, so that the modifier word of an opcode that can't repeat isn't read
  // for a count.
  return hasFlag(MI, ZGPU::CanRepeat) ? Mod::RepeatCount.get(ZGPUInstrInfo::getInstrModifiers(MI))
                                      : 0;
}

void ZGPUInstrInfo::getDstOpdSet(ZGPUOpdSet &Set, const MachineInstr &MI, unsigned Index) {
  ZGPUTDOprnd Oprnd = getDstOprnd(MI, Index);
  // The repeat count is left out on purpose: a result advances without a flag, and repeatResult
  // sees to that.
  Set.init(MI, Oprnd);
  // Without this test an absent result of a repeating instruction would reach repeatResult, which
  // expects one element.
  if (!Oprnd.isAbsent())
    Set.repeatResult(getRepeatCount(MI));
}

// Each source has its own flag that says whether it advances or is read again unchanged.
void ZGPUInstrInfo::getSrcOpdSet(ZGPUOpdSet &Set, const MachineInstr &MI, unsigned Index) {
  Set.init(MI, getSrcOprnd(MI, Index), getRepeatCount(MI), getSrcRptFlag(MI, Index));
}

//===----------------------------------------------------------------------===//
// Descriptions for the encoder
//===----------------------------------------------------------------------===//

/// What results and sources have in common: registers and memory.
static void describe(ZGPUOprndInfo &Info, const MachineInstr &MI, const ZGPUOpdSet &Set,
                     bool WantClass, bool WantEncoding) {
  // A register set must have at least one element here, since getRegister(0) is read. Both callers
  // check that.
  const bool IsMemory = Set.getKind() == ZGPUOpdSet::Memory;
  Info.kind = IsMemory ? ZGPUOprndInfo::Memory : ZGPUOprndInfo::Register;
  Info.Reg = IsMemory ? Set.getBase() : Set.getRegister(0);
  Info.NumRegs = IsMemory ? 1 + Set.hasIndex() : Set.getNumElems();
  Info.Offset = IsMemory ? Set.getMemOffset() : Set.isRegRelAddr() ? Set.getOffset() : 0;
  // Three answers: 0 for memory, HW_A0 for registers reached through a0, NoRegister for registers
  // named directly.
  Info.RelativeBase = IsMemory             ? 0
                      : Set.isRegRelAddr() ? unsigned(ZGPU::HW_A0)
                                           : ZGPUOprndInfo::NoRegister;
  if (WantClass)
    Info.trc = ZGPUInstrInfo::getRegClassOfReg(MI, Info.Reg);
  if (WantEncoding && Info.Reg.isPhysical())
    Info.HWEncoding = ZGPURegisterInfo::getHWEncoding(Info.Reg);
}

/// Most operands are one register of an instruction that doesn't repeat. They need no set. False
/// for others.
static bool describeSingle(ZGPUOprndInfo &Info, const MachineInstr &MI, ZGPUTDOprnd Oprnd,
                           bool WantClass, bool WantEncoding) {
  // An absent operand has size 0 and leaves here as well.
  if (Oprnd.size() != 1 || Oprnd.Type != MCOI::OPERAND_REGISTER)
    return false;
  const MachineOperand &Op = MI.getOperand(Oprnd.First);
  // Null registers, a0 and repetition need the rules of readRegisters and init, so they take the
  // long way. What passes must get the same record as it would through a set.
  if (!Op.isReg() || !Op.getReg() || isNullReg(Op.getReg()) || isA0(Op) || getRepeatCount(MI))
    return false;
  Info.kind = ZGPUOprndInfo::Register;
  Info.Reg = Op.getReg();
  Info.NumRegs = 1;
  Info.RelativeBase = ZGPUOprndInfo::NoRegister;
  if (WantClass)
    Info.trc = ZGPUInstrInfo::getRegClassOfReg(MI, Info.Reg);
  if (WantEncoding && Info.Reg.isPhysical())
    Info.HWEncoding = ZGPURegisterInfo::getHWEncoding(Info.Reg);
  // Results are definitions and so are never marked as killed; nor are registers of HWRCRegClass.
  Info.IsKill = Op.isUse() && Op.isKill() && !ZGPU::HWRCRegClass.contains(Info.Reg);
  return true;
}

/// A record that describes nothing is as it was made.
static void clear(ZGPUOprndInfo &Info) {
  // Resetting is skipped when the kind is None. That works as long as whoever fills in another
  // field sets the kind, too.
  if (Info.kind != ZGPUOprndInfo::None)
    Info = ZGPUOprndInfo();
}

void ZGPUInstrInfo::getDstOprndInfo(ZGPUOprndInfo &Info, const MachineInstr &MI, unsigned Index,
                                    bool WantClass, bool WantEncoding) {
  clear(Info);
  if (describeSingle(Info, MI, getDstOprnd(MI, Index), WantClass, WantEncoding))
    return;
  ZGPUOpdSet Set;
  getDstOpdSet(Set, MI, Index);
  // Absent results and those made of null registers alone leave the record at None.
  if (Set.getKind() != ZGPUOpdSet::Memory && !(Set.isRegisters() && Set.getNumElems()))
    return;
  describe(Info, MI, Set, WantClass, WantEncoding);
}

void ZGPUInstrInfo::getSrcOprndInfo(ZGPUOprndInfo &Info, const MachineInstr &MI, unsigned Index,
                                    bool WantClass, bool WantEncoding) {
  clear(Info);
  const ZGPUTDOprnd Oprnd = getSrcOprnd(MI, Index);
  if (Oprnd.isAbsent() || describeSingle(Info, MI, Oprnd, WantClass, WantEncoding))
    return;
  ZGPUOpdSet Set;
  getSrcOpdSet(Set, MI, Index);
  switch (Set.getKind()) {
  case ZGPUOpdSet::Nothing:
    return;
  case ZGPUOpdSet::Registers:
    if (!Set.getNumElems())
      return;
    describe(Info, MI, Set, WantClass, WantEncoding);
    // A source that repeats without advancing has the same register in each element. NumRegs
    // counts different registers, so with a repeat count of 3 it is 1 here, but 4 for an advancing
    // source.
    if (Set.getNumElems() >= 2 && Set.getRegister(1) == Set.getRegister(0))
      Info.NumRegs = 1;
    // The first operand may be a frame index, which has no kill flag, so isReg must be asked
    // first.
    Info.IsKill = Set.getFirstOperand()->isReg() && Set.getFirstOperand()->isKill() &&
                  !ZGPU::HWRCRegClass.contains(Info.Reg);
    return;
  case ZGPUOpdSet::Memory:
    describe(Info, MI, Set, WantClass, WantEncoding);
    return;
  case ZGPUOpdSet::IntImmediates:
    Info.kind = ZGPUOprndInfo::IntImmediate;
    // Describes the first integer of the operand; spread derives those of further components.
    Info.Imm = int32_t(Set.getFirstOperand()->getImm());
    return;
  case ZGPUOpdSet::FPImmediate: {
    APFloat Value = Set.getFPImm()->getValueAPF();
    const bool IsHalf = &Value.getSemantics() == &APFloat::IEEEhalf();
    // Other formats, such as double, leave the record at None.
    if (!IsHalf && &Value.getSemantics() != &APFloat::IEEEsingle())
      return;
    bool LosesInfo;
    // Every finite half value is exact as a single, so LosesInfo needs no look.
    Value.convert(APFloat::IEEEsingle(), APFloat::rmNearestTiesToEven, &LosesInfo);
    Info.kind = IsHalf ? ZGPUOprndInfo::HalfImmediate : ZGPUOprndInfo::SingleImmediate;
    Info.Float = Value.convertToFloat();
    return;
  }
  case ZGPUOpdSet::GlobalAddress:
    Info.kind = ZGPUOprndInfo::GlobalAddress;
    Info.Global = Set.getGlobal();
    return;
  case ZGPUOpdSet::Block:
    Info.kind = ZGPUOprndInfo::Block;
    Info.MBB = Set.getMBB();
    return;
  case ZGPUOpdSet::LocalMemory:
    Info.kind = ZGPUOprndInfo::LocalMemory;
    Info.Reg = Set.isRegRelAddr() ? Register(ZGPU::HW_A0) : Register();
    Info.Offset = Set.getOffset();
    return;
  }
}

/// One record a component. Registers and integers advance when the operand does; a memory operand's
/// offset grows by ElementSize.
static ZGPUInstrInfo::OprndInfoList spread(const ZGPUOprndInfo &First, unsigned Count,
                                           bool Increments, unsigned ElementSize) {
  ZGPUInstrInfo::OprndInfoList List;
  // An operand that couldn't be described gives an empty list, whatever Count says.
  if (First.kind == ZGPUOprndInfo::None)
    return List;
  for (unsigned I = 0; I != Count; ++I) {
    ZGPUOprndInfo Info = First;
    if (Info.kind == ZGPUOprndInfo::Memory) {
      // With ElementSize 4 and a first offset of 8 the records have 8, 12 and 16.
      Info.Offset += I * ElementSize;
    } else if (Increments && I) {
      // Both fields are moved without asking for the kind, since a record uses one of them at
      // most. Component 0 is First itself.
      Info.Imm += I;
      Info.Reg = First.Reg + I;
      Info.HWEncoding = First.Reg.isPhysical() ? ZGPURegisterInfo::getHWEncoding(Info.Reg) : 0;
    }
    // First may have counted all registers of the vector; each record now stands for one.
    if (Increments)
      Info.NumRegs = 1;
    List.push_back(Info);
  }
  return List;
}

ZGPUInstrInfo::OprndInfoList ZGPUInstrInfo::getSrcOprndInfoList(const MachineInstr &MI,
                                                                unsigned Index) {
  // getOprndNumComponents numbers results before sources, so Index has to skip the results.
  // Outside loads and stores, all definitions together count as one result.
  const unsigned Results =
      isLoadStoreInstruction(MI) ? getNumISADstOpds(MI.getOpcode()) : getNumDefs(MI) != 0;
  const unsigned Count = getOprndNumComponents(MI, Results + Index);
  if (!Count)
    return {};
  ZGPUOprndInfo First;
  getSrcOprndInfo(First, MI, Index, true, true);
  // Texture and buffer instructions take their components from consecutive registers even without
  // a repeat flag.
  const bool Advances =
      getSrcRptFlag(MI, Index) || isTextureInstruction(MI) || isBufferMemoryInstruction(MI);
  return spread(First, Count, Advances, getMemTypeSizeInBytes(LDSTInstrInfo::getDataType(MI)));
}

//===----------------------------------------------------------------------===//
// Single machine operands
//===----------------------------------------------------------------------===//

const MachineOperand *ZGPUInstrInfo::getExplicitUseOperand(const MachineInstr &MI, unsigned Index) {
  const unsigned NumOperands = MI.getNumExplicitOperands();
  // Leaves out the last explicit operand, except for CALL, whose count is raised by one. Index
  // doesn't include the results yet.
  if (Index + 1 >= NumOperands + (MI.getOpcode() == ZGPU::CALL))
    return nullptr;
  const unsigned OpNum = Index + getNumDefs(MI);
  // Results can still push the operand past the end: with four explicit operands and two results,
  // Index 2 passes the first test but means operand 4.
  return OpNum < NumOperands ? &MI.getOperand(OpNum) : nullptr;
}

// For the instructions with optional definitions, the length of result 0 is the number of results.
unsigned ZGPUInstrInfo::getNumDefs(const MachineInstr &MI) {
  const MCInstrDesc &Desc = MI.getDesc();
  // LLVM counts results in one byte. Instructions with more have them as optional definitions.
  if (!Desc.getNumDefs() && Desc.getNumOperands() && Desc.OpInfo[0].isOptionalDef())
    return getOprndLayoutSpans(MI.getOpcode())[0];
  return Desc.getNumDefs();
}

const TargetRegisterClass *ZGPUInstrInfo::getRegClassOfRegInMF(const MachineFunction &MF,
                                                               Register Reg) {
  // A stack slot isn't virtual, so it would be looked up as a physical register.
  assert(!Register::isStackSlot(Reg) && "Not a register! Check isStackSlot() first.");
  return Reg.isVirtual() ? MF.getRegInfo().getRegClass(Reg)
                         : ZGPURegisterInfo::getPhysRegClass(Reg);
}

const TargetRegisterClass *ZGPUInstrInfo::getRegClassOfReg(const MachineInstr &MI, Register Reg) {
  // Physical registers are settled without the function, which getMF can find only for an
  // instruction that lies in one.
  if (Reg.isPhysical())
    return ZGPURegisterInfo::getPhysRegClass(Reg);
  return getRegClassOfRegInMF(*MI.getMF(), Reg);
}

bool ZGPUInstrInfo::isConstRegisterOperand(const MachineInstr &MI, const MachineOperand &Op) {
  // Register 0 has no class, so it must be sorted out before getRegClassOfReg.
  return Op.isReg() && Op.getReg() &&
         ZGPURegisterInfo::isConstRegisterClass(getRegClassOfReg(MI, Op.getReg()));
}

// Takes register operands alone; the base and index registers of memory operands aren't added.
static void appendRegisters(SmallVectorImpl<unsigned> &Regs, const ZGPUOpdSet &Set) {
  if (!Set.isRegisters())
    return;
  for (unsigned I = 0; I != Set.getNumElems(); ++I)
    Regs.push_back(Set.getRegister(I));
}

// Appends to Regs without clearing it. One set serves all results, as init resets it.
void ZGPUInstrInfo::collectDstRegs(SmallVectorImpl<unsigned> &Regs, const MachineInstr &MI) {
  ZGPUOpdSet Set;
  for (unsigned I = 0, Count = getNumISADstOpds(MI.getOpcode()); I != Count; ++I) {
    getDstOpdSet(Set, MI, I);
    appendRegisters(Regs, Set);
  }
}

// Duplicates are kept: a source that repeats three times without advancing adds its register four
// times.
void ZGPUInstrInfo::collectSrcRegs(SmallVectorImpl<unsigned> &Regs, const MachineInstr &MI) {
  ZGPUOpdSet Set;
  for (unsigned I = 0, Count = getNumISASrcOpds(MI.getOpcode()); I != Count; ++I) {
    getSrcOpdSet(Set, MI, I);
    appendRegisters(Regs, Set);
  }
}

} // namespace zgpu
