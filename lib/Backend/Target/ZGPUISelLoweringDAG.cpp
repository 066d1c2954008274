//===- ZGPUISelLoweringDAG.cpp - Operations of the selection DAG ----------===//
//
// Nearly all code is selected by ZGPUFastISel. What LLVM's own selection pass has to do
// itself comes here: a few operations become nodes of ours, which ZGPUISelDag.cpp turns
// into instructions. Each of our nodes ends with the modifier word of its instruction.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUFrameLowering.h"
#include "Backend/Target/ZGPUISelLowering.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Messages.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/CallingConvLower.h"
#include "llvm/CodeGen/SelectionDAG.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// What happens to which operation
//===----------------------------------------------------------------------===//

void ZGPUTargetLowering::setOperationActions() {
  using Types = std::initializer_list<MVT>;
  using Operations = std::initializer_list<unsigned>;
  auto Set = [this](Operations Ops, Types VTs, LegalizeAction Action) {
    for (unsigned Op : Ops)
      for (MVT VT : VTs)
        setOperationAction(Op, VT, Action);
  };
  const Types Integers = {MVT::i8, MVT::i16, MVT::i32},
              Words = {MVT::i8, MVT::i16, MVT::i32, MVT::f32},
              WordsAndOther = {MVT::Other, MVT::i8, MVT::i16, MVT::i32, MVT::f32};
  Set({ISD::GlobalAddress,
       ISD::JumpTable,
       ISD::ConstantPool,
       ISD::EXTRACT_ELEMENT,
       ISD::ADD,
       ISD::SUB,
       ISD::SDIV,
       ISD::BUILD_VECTOR,
       ISD::INSERT_VECTOR_ELT,
       ISD::EXTRACT_VECTOR_ELT,
       ISD::AND,
       ISD::OR,
       ISD::SELECT,
       ISD::SELECT_CC,
       ISD::SETCC,
       ISD::TRUNCATE,
       ISD::SINT_TO_FP,
       ISD::UINT_TO_FP,
       ISD::FP_TO_SINT,
       ISD::FP_TO_UINT,
       ISD::STORE,
       ISD::LOAD,
       ISD::ZERO_EXTEND},
      WordsAndOther, Custom);
  Set({ISD::LOAD}, {MVT::f16}, Custom);
  Set({ISD::ZERO_EXTEND, ISD::SIGN_EXTEND}, {MVT::i1}, Custom);
  Set({ISD::SREM, ISD::UREM, ISD::SMUL_LOHI, ISD::UMUL_LOHI, ISD::SDIVREM, ISD::UDIVREM, ISD::SHL,
       ISD::SRA, ISD::SRL, ISD::ROTL, ISD::ROTR, ISD::BSWAP, ISD::CTTZ, ISD::CTLZ, ISD::CTPOP,
       ISD::MUL},
      Integers, Custom);
  Set({ISD::MUL}, {MVT::i64}, Custom);
  Set({ISD::ADDC, ISD::SUBC, ISD::ADDE, ISD::SUBE, ISD::BRCOND, ISD::BR_CC}, Words, Custom);
  Set({ISD::ADDC, ISD::SUBC, ISD::ADDE, ISD::SUBE}, {MVT::Other}, Expand);
  Set({ISD::Constant}, {MVT::i1, MVT::i8, MVT::i16, MVT::i32}, Custom);
  Set({ISD::Constant}, {MVT::i64}, Expand);
  Set({ISD::ConstantFP, ISD::FADD, ISD::FSUB, ISD::FMUL, ISD::FDIV, ISD::SIGN_EXTEND_INREG},
      {MVT::f32}, Custom);
  Set({ISD::ConstantFP}, {MVT::f64}, Expand);
  Set({ISD::SIGN_EXTEND_INREG, ISD::DYNAMIC_STACKALLOC}, {MVT::i32}, Custom);
  Set({ISD::SIGN_EXTEND_INREG}, {MVT::Other, MVT::i1, MVT::i8, MVT::i16}, Expand);
  Set({ISD::CopyToReg}, {MVT::Other}, Custom);
  Set({ISD::STACKSAVE, ISD::STACKRESTORE, ISD::VAARG, ISD::VACOPY, ISD::VAEND}, {MVT::Other},
      Expand);
  for (MVT Memory : WordsAndOther)
    for (MVT Result : MVT::all_valuetypes())
      for (unsigned Kind : {ISD::EXTLOAD, ISD::SEXTLOAD, ISD::ZEXTLOAD})
        if (Memory != MVT::Other && Result != MVT::Other)
          setLoadExtAction(Kind, Result, Memory, Custom);
}

const char *ZGPUTargetLowering::getTargetNodeName(unsigned Opcode) const {
  const char *Text = nullptr;
  switch (Opcode) {
#define TARGET_NODE(Name, ItsText)                                                                 \
  case ZGPUISD::Name:                                                                              \
    Text = ItsText;                                                                                \
    break;
#define MEMORY_NODE(Name, ItsText) TARGET_NODE(Name, ItsText)
#include "Backend/Target/TargetNodes.def"
  }
  return Text ? Text : "WF::unknown";
}

//===----------------------------------------------------------------------===//
// Operations
//===----------------------------------------------------------------------===//

namespace {

/// Makes our nodes for one of LLVM's.
struct NodeBuilder {
  SelectionDAG &DAG;
  SDLoc Loc;

  SDValue modifier() const { return DAG.getTargetConstant(1, Loc, MVT::i64); }
  SDValue operator()(unsigned Kind, EVT VT, std::initializer_list<SDValue> Operands) const {
    SmallVector<SDValue, 4> All(Operands);
    All.push_back(modifier());
    return DAG.getNode(Kind, Loc, VT, All);
  }
  SDValue toFloat(SDValue V) const { return (*this)(ZGPUISD::I2F, MVT::f32, {V}); }
  SDValue toInt(SDValue V) const { return (*this)(ZGPUISD::F2I, MVT::i32, {V}); }
  SDValue multiply(SDValue A, SDValue B) const { return (*this)(ZGPUISD::FMUL, MVT::f32, {A, B}); }
  SDValue divide(SDValue A, SDValue B) const {
    return toInt(multiply(toFloat(A), (*this)(ZGPUISD::RCP, MVT::f32, {toFloat(B)})));
  }
};

} // namespace

static SDValue lowerLoad(const NodeBuilder &Make, LoadSDNode &Load) {
  const EVT VT = Load.getValueType(0), Memory = Load.getMemoryVT();
  const bool IsSigned = Load.getExtensionType() == ISD::SEXTLOAD;
  unsigned Kind = ZGPUISD::LOAD;
  if (Memory == MVT::f16)
    Kind = ZGPUISD::LOAD16Z;
  else if (Memory == MVT::i16)
    Kind = IsSigned ? ZGPUISD::LOAD16S : ZGPUISD::LOAD16Z;
  else if (Memory == MVT::i8)
    Kind = IsSigned ? ZGPUISD::LOAD8S : ZGPUISD::LOAD8Z;
  unsigned Count = 1;
  if (VT.isVector() && VT.getScalarSizeInBits() <= 32 &&
      (VT.getVectorNumElements() == 2 || VT.getVectorNumElements() == 4))
    Count = VT.getVectorNumElements();
  SDValue Operands[] = {Load.getChain(), Load.getBasePtr(),
                        Make.DAG.getTargetConstant(Count, Make.Loc, MVT::i32), Make.modifier()};
  return Make.DAG.getMemIntrinsicNode(Kind, Make.Loc, Make.DAG.getVTList(VT, MVT::Other), Operands,
                                      Memory, Load.getMemOperand());
}

static SDValue lowerStore(const NodeBuilder &Make, StoreSDNode &Store) {
  const EVT Memory = Store.getMemoryVT();
  SDValue Operands[] = {Store.getChain(), Store.getValue(), Store.getBasePtr(),
                        Make.DAG.getTargetConstant(1, Make.Loc, MVT::i32), Make.modifier()};
  return Make.DAG.getMemIntrinsicNode(Memory == MVT::i8 ? ZGPUISD::STORE8 : ZGPUISD::STORE,
                                      Make.Loc, Make.DAG.getVTList(MVT::Other), Operands, Memory,
                                      Store.getMemOperand());
}

SDValue ZGPUTargetLowering::LowerOperation(SDValue N, SelectionDAG &DAG) const {
  const NodeBuilder Make{DAG, SDLoc(N)};
  const EVT VT = N.getValueType();
  const SDValue A = N.getNumOperands() > 0 ? N.getOperand(0) : SDValue(),
                B = N.getNumOperands() > 1 ? N.getOperand(1) : SDValue();
  switch (N.getOpcode()) {
  case ISD::EntryToken:
  case ISD::TokenFactor:
  case ISD::CopyFromReg:
  case ISD::UNDEF:
  case ISD::SUBE:
  case ISD::FSUB:
  case ISD::BUILD_VECTOR:
    return N;
  case ISD::Constant: {
    const int64_t Value = int32_t(cast<ConstantSDNode>(N)->getZExtValue());
    return Make(VT == MVT::i8 || VT == MVT::i16 ? ZGPUISD::MOVE_I16 : ZGPUISD::MOVE_I32, VT,
                {DAG.getTargetConstant(Value, Make.Loc, VT)});
  }
  case ISD::ConstantFP:
    return DAG.getTargetConstantFP(cast<ConstantFPSDNode>(N)->getValueAPF(), Make.Loc, VT);
  case ISD::CopyToReg: {
    const SDValue V = N.getOperand(2);
    if (V.getOpcode() == ISD::TargetConstant)
      return Make(ZGPUISD::MOVE_I32, V.getValueType(), {V});
    return V.getOpcode() == ISD::TargetConstantFP ? Make(ZGPUISD::MOVE_F32, V.getValueType(), {V})
                                                  : N;
  }
  case ISD::ADD:
    return Make(ZGPUISD::IADD, VT, {A, B});
  case ISD::SUB:
    return VT == MVT::f32 ? Make(ZGPUISD::FADD, VT, {A, Make(ZGPUISD::FNEG, VT, {B})})
                          : Make(ZGPUISD::IADD, VT, {A, Make(ZGPUISD::INEG, VT, {B})});
  case ISD::MUL:
    return VT == MVT::i16 ? N : Make.toInt(Make.multiply(Make.toFloat(A), Make.toFloat(B)));
  case ISD::SDIV:
  case ISD::UDIV:
    return VT.isInteger() ? Make.divide(A, B) : N;
  case ISD::SREM:
  case ISD::UREM: {
    SDValue Product = Make.toInt(Make.multiply(Make.toFloat(Make.divide(A, B)), Make.toFloat(B)));
    return Make(ZGPUISD::IADD, VT, {A, Make(ZGPUISD::INEG, MVT::i32, {Product})});
  }
  case ISD::FADD:
    return Make(ZGPUISD::FADD, VT, {A, B});
  case ISD::FMUL:
    return Make(ZGPUISD::FMUL, VT, {A, B});
  case ISD::FDIV:
    return Make(ZGPUISD::FMUL, VT, {A, Make(ZGPUISD::RCP, VT, {B})});
  case ISD::AND:
    return Make(ZGPUISD::AND, VT, {A, B});
  case ISD::SRA:
    return Make(ZGPUISD::ASHR, VT, {A, B});
  case ISD::SRL:
    return Make(ZGPUISD::LSHR, VT, {A, B});
  case ISD::ZERO_EXTEND:
    if (A.getValueType() != MVT::i1)
      return Make(ZGPUISD::MOVE, VT, {A});
    return Make(
        VT == MVT::i16 ? ZGPUISD::BSEL16 : ZGPUISD::BSEL32, VT,
        {A, DAG.getTargetConstant(1, Make.Loc, VT), DAG.getTargetConstant(0, Make.Loc, VT)});
  case ISD::TRUNCATE: {
    SDValue V = A.getValueType() == MVT::i32 ? Make(ZGPUISD::TRUNC16, MVT::i16, {A}) : A;
    return VT == MVT::i8
               ? Make(ZGPUISD::AND, MVT::i16, {V, DAG.getTargetConstant(255, Make.Loc, MVT::i16)})
               : V;
  }
  case ISD::LOAD:
    return lowerLoad(Make, *cast<LoadSDNode>(N));
  case ISD::STORE:
    return lowerStore(Make, *cast<StoreSDNode>(N));
  default:
    messages() << "Custom lowering code for this instruction is not implemented yet: "
               << N.getOpcode() << '\n';
    assert(false && "back-end lowering failure");
  }
}

void ZGPUTargetLowering::ReplaceNodeResults(SDNode *, SmallVectorImpl<SDValue> &,
                                            SelectionDAG &) const {
  assert(!"Not ported to 2_6");
}

//===----------------------------------------------------------------------===//
// Arguments and results
//===----------------------------------------------------------------------===//

SDValue ZGPUTargetLowering::LowerFormalArguments(SDValue Chain, CallingConv::ID CC, bool IsVarArg,
                                                 const SmallVectorImpl<ISD::InputArg> &Ins,
                                                 const SDLoc &Loc, SelectionDAG &DAG,
                                                 SmallVectorImpl<SDValue> &Values) const {
  MachineFunction &MF = DAG.getMachineFunction();
  const Function &F = MF.getFunction();
  if (isKernel(F))
    assert(0 && "DAG lower not supported");
  const ZGPUTargetMachine &TM = zgpu::getTargetMachine(MF);
  SmallVector<CCValAssign, 16> Locations;
  CCState State(CC, IsVarArg, MF, Locations, *DAG.getContext());
  State.AllocateStack(ReservedArgumentBytes, Align(4));
  State.AnalyzeFormalArguments(Ins, CCAssignFnForArguments(TM));
  reserveFrameWords(*F.getParent(), MF);
  auto &Info = *MF.getInfo<ZGPUMachineFunctionInfo>();
  Info.beginKernelArgInfo(Ins.size());
  Info.initSamplerLiterals(F);

  auto Location = Locations.begin();
  for (const Argument &A : F.args()) {
    const unsigned Count = getNumRegComponents(getValueType(DAG.getDataLayout(), A.getType()));
    for (unsigned C = 0; C != Count && Location != Locations.end(); ++C, ++Location) {
      const MVT VT = Location->getLocVT();
      ZGPUKernelArgInfo Record;
      if (Location->isRegLoc()) {
        const bool IsFull = VT == MVT::i32 || VT == MVT::f32;
        Register Reg = MF.addLiveIn(Location->getLocReg(),
                                    IsFull ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass);
        Record.kind = 1;
        Record.reg = Location->getLocReg();
        Values.push_back(DAG.getCopyFromReg(Chain, Loc, Reg, VT));
      } else {
        const int Offset = getArgumentSlotOffset(Location->getLocMemOffset());
        Record.reg = Offset;
        SDValue Slot = DAG.getFrameIndex(createFixedSlot(MF, VT.getStoreSize(), Offset), MVT::i32);
        Values.push_back(DAG.getLoad(VT, Loc, Chain, Slot, MachinePointerInfo()));
      }
      Info.addKernelArgInfo(Record, Count - C, 0);
    }
  }
  return Chain;
}

SDValue ZGPUTargetLowering::LowerReturn(SDValue Chain, CallingConv::ID CC, bool IsVarArg,
                                        const SmallVectorImpl<ISD::OutputArg> &Outs,
                                        const SmallVectorImpl<SDValue> &Values, const SDLoc &Loc,
                                        SelectionDAG &DAG) const {
  MachineFunction &MF = DAG.getMachineFunction();
  SmallVector<CCValAssign, 8> Locations;
  CCState State(CC, IsVarArg, MF, Locations, *DAG.getContext());
  CCAssignFn *Assign = CCAssignFnForReturn(zgpu::getTargetMachine(MF));
  for (unsigned I = 0; I != Outs.size(); ++I) // without a register, a value isn't returned
    Assign(I, Outs[I].VT, Outs[I].VT, CCValAssign::Full, Outs[I].Flags, State);

  const NodeBuilder Make{DAG, Loc};
  SDValue Glue;
  SmallVector<SDValue, 8> Operands(1);
  for (const CCValAssign &Location : Locations) {
    SDValue V = Make(ZGPUISD::MOVE_I32, MVT::i32, {Values[Location.getValNo()]});
    Chain = DAG.getCopyToReg(Chain, Loc, Location.getLocReg(), V, Glue);
    Glue = Chain.getValue(1);
    Operands.push_back(DAG.getRegister(Location.getLocReg(), MVT::i32));
  }
  Operands[0] = Chain;
  Operands.push_back(Make.modifier());
  if (Glue)
    Operands.push_back(Glue);
  return DAG.getNode(ZGPUISD::RET, Loc, MVT::Other, Operands);
}

} // namespace zgpu
