//===- ZGPUInstrInfoVariants.cpp - Other forms of an opcode ---------------===//
//
// Many rewrites change only the form of an instruction: a register becomes an immediate, a sample
// gets a predicate, an addition takes in a multiplication by two. The new opcode belongs to the
// same family or to a related one, and has the same form there.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;
using namespace llvm::ZGPU::Family;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Forms of operands
//===----------------------------------------------------------------------===//

unsigned ZGPUInstrInfo::getOperandFormOpcode(unsigned Opcode, unsigned Source, char Letter) {
  const InstrClass Class = getInstrClass(Opcode);
  if (Class != ZGPU::ZIC_MOV && Class != ZGPU::ZIC_ALU2 && Class != ZGPU::ZIC_ALU3)
    return 0;
  std::string Form = ZGPU::getForm(Opcode).str();
  // The first letter of a plain move is that of its result.
  const unsigned Position = Source + isFamily(Opcode, FMOV, HFMOV, HIMOV, IMOV);
  if (Position >= Form.size())
    return 0;
  Form[Position] = Letter;
  return ZGPU::getOpcode(ZGPU::getFamily(Opcode), Form);
}

unsigned ZGPUInstrInfo::getALU2OperandFormOpcode(unsigned Opcode, unsigned Source, char Letter) {
  assert(getInstrClass(Opcode) == ZGPU::ZIC_ALU2 && "not an arithmetic opcode with two sources");
  return getOperandFormOpcode(Opcode, Source, Letter);
}

//===----------------------------------------------------------------------===//
// Related families
//===----------------------------------------------------------------------===//

namespace {
struct FamilyPair {
  uint16_t From, To;
};
} // namespace

/// The opcode of the same form in the family that the pairs map to, 0 when there is none.
static unsigned mapFamily(ArrayRef<FamilyPair> Pairs, unsigned Opcode) {
  const unsigned Family = ZGPU::getFamily(Opcode);
  for (FamilyPair Pair : Pairs)
    if (Pair.From == Family)
      return ZGPU::getOpcode(Pair.To, ZGPU::getForm(Opcode));
  return 0;
}

unsigned ZGPUInstrInfo::getMUL2Opcode(unsigned Opcode) {
  static constexpr FamilyPair Pairs[] = {
      {FADD, FADDMUL2}, {FMUL, FMULMUL2}, {FMAD16, FMAD16MUL2}, {FMAD32, FMAD32MUL2}};
  assert(hasMul2Variant(Opcode) &&
         "Attempting to get mul2 opcode for an instruction with no corresponding vairant");
  return mapFamily(Pairs, Opcode);
}

unsigned ZGPUInstrInfo::getDIV2Opcode(unsigned Opcode) {
  static constexpr FamilyPair Pairs[] = {
      {FADD, FADDDIV2}, {FMUL, FMULDIV2}, {FMAD16, FMAD16DIV2}, {FMAD32, FMAD32DIV2}};
  assert(hasMul2Variant(Opcode) &&
         "Attempting to get mul2 opcode for an instruction with no corresponding vairant");
  return mapFamily(Pairs, Opcode);
}

unsigned ZGPUInstrInfo::getVectorCompareOpcode(unsigned Opcode) {
  static constexpr FamilyPair Pairs[] = {{FCMP16, FCMPv16}, {FCMP32, FCMPv32}, {ICMP16, ICMPv16},
                                         {ICMP32, ICMPv32}, {UCMP16, UCMPv16}, {UCMP32, UCMPv32}};
  if (ZGPU::getForm(Opcode).startswith("p")) // the result is a predicate
    return Opcode;
  const unsigned Found = mapFamily(Pairs, Opcode);
  return Found ? Found : Opcode;
}

unsigned ZGPUInstrInfo::getVectorLoadOpcode(unsigned Opcode) {
  static constexpr FamilyPair Pairs[] = {{BLOADS8, VBLOADS8}, {BLOADZ8, VBLOADZ8},
                                         {FLOAD, VLOAD},      {ILOAD, VLOAD},
                                         {HFLOAD, VLOAD16},   {HILOAD, VLOAD16}};
  if (ZGPU::getForm(Opcode).startswith("THRCCHE"))
    return 0;
  return mapFamily(Pairs, Opcode);
}

unsigned ZGPUInstrInfo::getScalarLoadOpcode(unsigned Opcode) {
  static constexpr FamilyPair Pairs[] = {{VBLOADS8, BLOADS8}, {VBLOADZ8, BLOADZ8},
                                         {VFLOAD, FLOAD},     {VLOAD, FLOAD},
                                         {VHFLOAD, HFLOAD},   {VLOAD16, HFLOAD}};
  const unsigned Found = mapFamily(Pairs, Opcode);
  assert(Found && !ZGPU::getForm(Opcode).startswith("THRCCHE") && "Invalid vector load opcode");
  return Found;
}

unsigned ZGPUInstrInfo::getFenceOpcode(bool Global, unsigned Kind) {
  if (Global)
    return Kind == 1 ? ZGPU::FENCEgr : Kind == 2 ? ZGPU::FENCEgw : ZGPU::FENCEg;
  return Kind == 1 ? ZGPU::FENCElr : Kind == 2 ? ZGPU::FENCElw : ZGPU::FENCEl;
}

unsigned ZGPUInstrInfo::getCOMBINEOpcode(unsigned Count) {
  return Count >= 2 && Count <= 4 ? ZGPU::COMBINEVEC2 - 2 + Count : 0;
}

unsigned ZGPUInstrInfo::getMoveOpcodeForVT(EVT VT, MoveForm Kind) {
  constexpr const char *Forms[] = {"rr", "ri", "ra", "ar"};
  const char *Form = Forms[unsigned(Kind)];
  const EVT Element = VT.getScalarType();
  if (Element == MVT::i1 || Element == MVT::i8 || Element == MVT::i16)
    return ZGPU::getOpcode(HIMOV, Form);
  if (Element == MVT::i32)
    return ZGPU::getOpcode(IMOV, Form);
  if (Element == MVT::f16)
    return ZGPU::getOpcode(HFMOV, Form);
  return Element == MVT::f32 ? ZGPU::getOpcode(FMOV, Form) : 0;
}

unsigned ZGPUInstrInfo::getMoveOpcodeForRegClass(const RegClass *RC, MoveForm Form) {
  for (MVT VT : {MVT::f32, MVT::i32, MVT::f16, MVT::i16, MVT::i8})
    if (ZGPURegisterInfo::classSupportsScalarType(RC, VT))
      return getMoveOpcodeForVT(VT, Form);
  return 0;
}

unsigned ZGPUInstrInfo::getUnderlyingOpcode(const MachineInstr &MI) {
  return isMovInstruction(MI) && hasFlag(MI, ZGPU::MOV_MultiRegister) ? getPenultimateOperandImm(MI)
                                                                      : MI.getOpcode();
}

//===----------------------------------------------------------------------===//
// Predicates
//===----------------------------------------------------------------------===//

MachineInstr *ZGPUInstrInfo::buildPredicatedInstr(MachineFunction &MF, const MachineInstr &MI,
                                                  const MachineOperand &Predicate,
                                                  bool Sense) const {
  if (isTextureInstruction(MI))
    assert(TEXInstrInfo::supportPredication(MI));
  else if (LDSTInstrInfo::isLDIB(MI))
    assert(LDSTInstrInfo::supportPredication(MI));
  else
    assert(false && "Unupported Instruction for predication");
  const unsigned PredOpCode =
      ZGPU::getOpcode(ZGPU::getFamily(MI.getOpcode()), (ZGPU::getForm(MI.getOpcode()) + "p").str());
  assert(PredOpCode);

  MachineInstrBuilder New = BuildMI(MF, MI.getDebugLoc(), get(PredOpCode));
  for (unsigned I = 0; I + 1 < MI.getNumExplicitOperands(); ++I)
    New.add(MI.getOperand(I));
  const uint64_t Word = getInstrModifiers(MI) & ~Mod::PredicateSense;
  New.add(Predicate).addImm(Word | (Sense ? Mod::PredicateSense : 0));
  return New;
}

MachineInstr *ZGPUInstrInfo::buildUnpredicatedInstr(MachineFunction &MF, const MachineInstr &MI,
                                                    SetVector<unsigned> *LiveRegs) const {
  assert((TEXInstrInfo::isPredicated(MI) ||
          (LDSTInstrInfo::isLDIB(MI) && LDSTInstrInfo::isPredicated(MI))) &&
         "Unupported Instruction for predication");
  const unsigned UnpredOpCode =
      ZGPU::getOpcode(ZGPU::getFamily(MI.getOpcode()), ZGPU::getForm(MI.getOpcode()).drop_back());
  assert(UnpredOpCode);

  MachineInstrBuilder New = BuildMI(MF, MI.getDebugLoc(), get(UnpredOpCode));
  const unsigned NumOperands = MI.getNumExplicitOperands();
  for (unsigned I = 0; I + 2 < NumOperands; ++I) {
    const MachineOperand &Op = MI.getOperand(I);
    New.add(Op);
    if (!LiveRegs || !Op.isReg() || !Op.getReg().isPhysical() ||
        (Op.getReg() >= ZGPU::HW_NULL0 && Op.getReg() <= ZGPU::HW_NULL3))
      continue;
    if (Op.isDef())
      LiveRegs->insert(Op.getReg());
    else
      LiveRegs->remove(Op.getReg());
  }
  New.add(MI.getOperand(NumOperands - 1));
  return New;
}

} // namespace zgpu
