//===- ZGPUISelDag.cpp - LLVM's selection pass for our target -------------===//
//
// -enable-zgpu-isel=2 selects kernels with it. It asks ZGPUFastISel for every
// instruction, so that there is hardly anything left for the patterns below.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUISelLowering.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/SelectionDAGISel.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Patterns
//===----------------------------------------------------------------------===//

namespace {

/// Nodes with one or two sources, by which of them are constants. 0: no pattern.
struct ArithmeticPattern {
  unsigned Node;
  MVT::SimpleValueType VT;
  unsigned ri, ir, rr;
};

/// Loads from the frame.
struct LoadPattern {
  unsigned Node;
  MVT::SimpleValueType VT;
  unsigned Opcode;
};

/// Nodes whose operands are those of the instruction, behind the chain.
struct ChainPattern {
  unsigned Node, Opcode;
};

} // namespace

static constexpr ArithmeticPattern ArithmeticPatterns[] = {
    {ZGPUISD::IADD, MVT::i16, ZGPU::HIADDri, ZGPU::HIADDir, ZGPU::HIADDrr},
    {ZGPUISD::LSHR, MVT::i16, ZGPU::HISHRri, ZGPU::HISHRir, ZGPU::HISHRrr},
    {ZGPUISD::AND, MVT::i16, ZGPU::HANDri, ZGPU::HANDir, ZGPU::HANDrr},
    {ZGPUISD::MOVE_I32, MVT::i32, ZGPU::IMOVri, 0, ZGPU::IMOVrr},
    {ZGPUISD::MOVE_I16, MVT::i16, ZGPU::HIMOVri, 0, ZGPU::HIMOVrr},
    {ZGPUISD::MOVE_F32, MVT::f32, ZGPU::FMOVri, 0, ZGPU::FMOVrr},
    {ZGPUISD::MOVE_F16, MVT::f16, ZGPU::HFMOVri, 0, ZGPU::HFMOVrr}};

static constexpr LoadPattern LoadPatterns[] = {
    {ZGPUISD::LOAD, MVT::i32, ZGPU::ILOADp},     {ZGPUISD::LOAD, MVT::f32, ZGPU::FLOADp},
    {ZGPUISD::LOAD16Z, MVT::i16, ZGPU::HILOADp}, {ZGPUISD::LOAD16Z, MVT::f16, ZGPU::HFLOADp},
    {ZGPUISD::LOAD8S, MVT::i8, ZGPU::BLOADS8p},  {ZGPUISD::LOAD8Z, MVT::i8, ZGPU::BLOADZ8p}};

static constexpr ChainPattern ChainPatterns[] = {{ZGPUISD::GETLAST, ZGPU::GETLAST},
                                                 {ZGPUISD::BRANCH, ZGPU::BRANCH},
                                                 {ZGPUISD::GETONE, ZGPU::GETONE},
                                                 {ZGPUISD::JUMP_BB, ZGPU::JUMP},
                                                 {ZGPUISD::KILL, ZGPU::KILLFIBER},
                                                 {ZGPUISD::RET, ZGPU::RETn},
                                                 {ISD::CALLSEQ_START, ZGPU::ADJCALLSTACKDOWN},
                                                 {ISD::CALLSEQ_END, ZGPU::ADJCALLSTACKUP}};

static bool isTargetConstant(SDValue V) {
  return V.getOpcode() == ISD::TargetConstant || V.getOpcode() == ISD::TargetConstantFP;
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

namespace {

class ZGPUDAGToDAGISel : public SelectionDAGISel {
public:
  explicit ZGPUDAGToDAGISel(ZGPUTargetMachine &TM) : SelectionDAGISel(TM, CodeGenOpt::Default) {}

  StringRef getPassName() const override { return "ZGPU DAG->DAG Pattern Instruction Selection"; }
  bool runOnMachineFunction(MachineFunction &MF) override;
  void Select(SDNode *N) override;
  bool CheckComplexPattern(SDNode *Root, SDNode *Parent, SDValue Address, unsigned Pattern,
                           SmallVectorImpl<std::pair<SDValue, SDNode *>> &Result) override;

private:
  bool selectArithmetic(SDNode *N);
  bool selectLoad(SDNode *N);
  bool selectChained(SDNode *N);
};

} // namespace

/// Before our selector gets the end of a block, LLVM makes the PHIs behind it, and gives the whole
/// block to the DAG when it can't. So PHIs of types that it doesn't know go through the frame.
static void demoteWidePHIs(Function &F, const TargetLowering &TLI) {
  SmallVector<PHINode *, 8> Wide;
  for (BasicBlock &B : F)
    for (PHINode &PHI : B.phis()) {
      const EVT VT = TLI.getValueType(F.getParent()->getDataLayout(), PHI.getType(), true);
      if (VT != MVT::i1 && VT != MVT::i8 && VT != MVT::i16 && !TLI.isTypeLegal(VT))
        Wide.push_back(&PHI);
    }
  for (PHINode *PHI : Wide)
    DemotePHIToStack(PHI);
}

/// LLVM gives a variable a fixed place in the frame only if it stands in the first block. A copy in
/// a loop in front of it has split that block.
static void moveVariablesToEntry(Function &F) {
  Instruction *First = &*F.getEntryBlock().getFirstInsertionPt();
  for (BasicBlock &B : drop_begin(F))
    for (Instruction &I : make_early_inc_range(B))
      if (auto *Alloca = dyn_cast<AllocaInst>(&I);
          Alloca && isa<ConstantInt>(Alloca->getArraySize()))
        Alloca->moveBefore(First);
}

/// The selector finishes the function when LLVM lets go of it. Failures of that wait until here.
bool ZGPUDAGToDAGISel::runOnMachineFunction(MachineFunction &MF) {
  moveVariablesToEntry(MF.getFunction());
  demoteWidePHIs(MF.getFunction(), *MF.getSubtarget().getTargetLowering());
  const bool Changed = SelectionDAGISel::runOnMachineFunction(MF);
  auto &Lowering = *static_cast<const ZGPUTargetLowering *>(TLI);
  if (std::exception_ptr Failure = std::exchange(Lowering.SelectionFailure, nullptr))
    std::rethrow_exception(Failure);
  return Changed;
}

/// An object in the frame, as a base and an offset.
bool ZGPUDAGToDAGISel::CheckComplexPattern(SDNode *, SDNode *, SDValue Address, unsigned,
                                           SmallVectorImpl<std::pair<SDValue, SDNode *>> &Result) {
  auto *Slot = dyn_cast<FrameIndexSDNode>(Address);
  if (!Slot)
    return false;
  Result.emplace_back(CurDAG->getTargetFrameIndex(Slot->getIndex(), MVT::i32), nullptr);
  Result.emplace_back(CurDAG->getTargetConstant(0, SDLoc(Address), MVT::i32), nullptr);
  return true;
}

bool ZGPUDAGToDAGISel::selectArithmetic(SDNode *N) {
  for (const ArithmeticPattern &P : ArithmeticPatterns) {
    if (N->getOpcode() != P.Node || N->getValueType(0) != P.VT)
      continue;
    const bool HasTwo = N->getNumOperands() == 3;
    const bool Constant0 = isTargetConstant(N->getOperand(0)),
               LastIsConstant = HasTwo ? isTargetConstant(N->getOperand(1)) : Constant0;
    const unsigned Opcode = LastIsConstant ? P.ri : HasTwo && Constant0 ? P.ir : P.rr;
    SmallVector<SDValue, 3> Operands(N->op_begin(), N->op_end());
    CurDAG->SelectNodeTo(N, Opcode, P.VT, Operands);
    return true;
  }
  return false;
}

bool ZGPUDAGToDAGISel::selectLoad(SDNode *N) {
  for (const LoadPattern &P : LoadPatterns) {
    if (N->getOpcode() != P.Node || N->getValueType(0) != P.VT)
      continue;
    SmallVector<std::pair<SDValue, SDNode *>, 2> Address;
    if (!CheckComplexPattern(N, N, N->getOperand(1), 0, Address))
      return false;
    CurDAG->SelectNodeTo(
        N, P.Opcode, P.VT, MVT::Other,
        {Address[0].first, Address[1].first, N->getOperand(2), N->getOperand(3), N->getOperand(0)});
    return true;
  }
  return false;
}

bool ZGPUDAGToDAGISel::selectChained(SDNode *N) {
  for (const ChainPattern &P : ChainPatterns) {
    if (N->getOpcode() != P.Node)
      continue;
    // The chain goes behind the operands, and glue behind the chain.
    SmallVector<SDValue, 4> Operands(drop_begin(N->op_values()));
    const bool HasGlue = !Operands.empty() && Operands.back().getValueType() == MVT::Glue;
    Operands.insert(HasGlue ? std::prev(Operands.end()) : Operands.end(), N->getOperand(0));
    CurDAG->SelectNodeTo(N, P.Opcode, N->getVTList(), Operands);
    return true;
  }
  return false;
}

void ZGPUDAGToDAGISel::Select(SDNode *N) {
  if (N->isMachineOpcode()) {
    N->setNodeId(-1);
    return;
  }
  const SDLoc Loc(N);
  auto Constant = [&](uint64_t Value, MVT VT) { return CurDAG->getTargetConstant(Value, Loc, VT); };
  if (N->getOpcode() == ISD::BR) {
    CurDAG->SelectNodeTo(N, ZGPU::BRANCH, MVT::Other,
                         {N->getOperand(1), Constant(0, MVT::i64), N->getOperand(0)});
    return;
  }
  if (auto *Slot = dyn_cast<FrameIndexSDNode>(N); Slot && N->getOpcode() == ISD::FrameIndex) {
    CurDAG->SelectNodeTo(N, ZGPU::IADDri, MVT::i32,
                         {CurDAG->getTargetFrameIndex(Slot->getIndex(), MVT::i32),
                          Constant(0, MVT::i32), Constant(1, MVT::i64)});
    return;
  }
  if (selectArithmetic(N) || selectLoad(N) || selectChained(N))
    return;
  // LLVM knows what to do with nodes of its own that need no instruction. This table matches
  // nothing, which ends the compile for all others.
  static constexpr unsigned char NoPattern[] = {OPC_CheckOpcode, 0xFF, 0xFF, 0};
  SelectCodeCommon(N, NoPattern, sizeof(NoPattern));
}

FunctionPass *createZGPUISelDag(ZGPUTargetMachine &TM) { return new ZGPUDAGToDAGISel(TM); }

} // namespace zgpu
