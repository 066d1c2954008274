//===- ZGPUISelLowering.h - Types, immediates and calling conventions -----===//
//
// What LLVM's code generator and our selector both ask: which register class holds a
// type, which float constants fit into an instruction, where arguments and results of
// a function go.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_ZGPUISELLOWERING_H
#define ZGPU_BACKEND_TARGET_ZGPUISELLOWERING_H

#include "llvm/CodeGen/CallingConvLower.h"
#include "llvm/CodeGen/TargetLowering.h"
#include <exception>

namespace zgpu {

class ZGPUTargetMachine;

/// Nodes of the selection DAG that are ours. LLVM knows those for memory by their numbers.
namespace ZGPUISD {
enum NodeType : unsigned {
  BeforeFirstNode = llvm::ISD::BUILTIN_OP_END - 1,
#define TARGET_NODE(Name, Text) Name,
#include "Backend/Target/TargetNodes.def"
  BeforeFirstMemoryNode = llvm::ISD::FIRST_TARGET_MEMORY_OPCODE - 1,
#define MEMORY_NODE(Name, Text) Name,
#include "Backend/Target/TargetNodes.def"
};
} // namespace ZGPUISD

class ZGPUTargetLowering : public llvm::TargetLowering {
public:
  ZGPUTargetLowering(const llvm::TargetMachine &TM, const llvm::TargetRegisterInfo &TRI);

  llvm::EVT getSetCCResultType(const llvm::DataLayout &DL, llvm::LLVMContext &Context,
                               llvm::EVT VT) const override {
    return llvm::MVT::i32;
  }
  bool isIntDivCheap(llvm::EVT VT, llvm::AttributeList Attributes) const override { return true; }
  // A choice for zero costs less than a way around it, and a preamble has no other ways.
  bool isCheapToSpeculateCttz() const override { return true; }
  bool isCheapToSpeculateCtlz() const override { return true; }
  /// No vector type is legal. LLVM would try all longer and wider ones for each before it comes to
  /// the same.
  llvm::TargetLoweringBase::LegalizeTypeAction
  getPreferredVectorAction(llvm::MVT VT) const override {
    return VT.getVectorElementCount().isScalar() ? TypeScalarizeVector : TypeSplitVector;
  }
  /// The sign doesn't matter.
  bool isFPImmLegal(const llvm::APFloat &Imm, llvm::EVT VT, bool ForCodeSize) const override;
  std::pair<const llvm::TargetRegisterClass *, uint8_t>
  findRepresentativeClass(const llvm::TargetRegisterInfo *TRI, llvm::MVT VT) const override;
  ConstraintType getConstraintType(llvm::StringRef Constraint) const override;
  llvm::FastISel *createFastISel(llvm::FunctionLoweringInfo &FuncInfo,
                                 const llvm::TargetLibraryInfo *LibInfo) const override;

  // What LLVM's selection pass asks for the few instructions that ZGPUFastISel leaves to it.
  const char *getTargetNodeName(unsigned Opcode) const override;
  llvm::SDValue LowerOperation(llvm::SDValue N, llvm::SelectionDAG &DAG) const override;
  void ReplaceNodeResults(llvm::SDNode *N, llvm::SmallVectorImpl<llvm::SDValue> &Results,
                          llvm::SelectionDAG &DAG) const override;
  llvm::SDValue LowerFormalArguments(llvm::SDValue Chain, llvm::CallingConv::ID CC, bool IsVarArg,
                                     const llvm::SmallVectorImpl<llvm::ISD::InputArg> &Ins,
                                     const llvm::SDLoc &Loc, llvm::SelectionDAG &DAG,
                                     llvm::SmallVectorImpl<llvm::SDValue> &Values) const override;
  llvm::SDValue LowerReturn(llvm::SDValue Chain, llvm::CallingConv::ID CC, bool IsVarArg,
                            const llvm::SmallVectorImpl<llvm::ISD::OutputArg> &Outs,
                            const llvm::SmallVectorImpl<llvm::SDValue> &Values,
                            const llvm::SDLoc &Loc, llvm::SelectionDAG &DAG) const override;
  llvm::MachineBasicBlock *
  EmitInstrWithCustomInserter(llvm::MachineInstr &MI, llvm::MachineBasicBlock *MBB) const override {
    return MBB;
  }

  static llvm::CCAssignFn *CCAssignFnForArguments(const ZGPUTargetMachine &TM);
  static llvm::CCAssignFn *CCAssignFnForReturn(const ZGPUTargetMachine &TM);

  /// Kernel arguments that were lowered in this compile. The numbers of a kernel's arguments begin
  /// where those of the kernel before it end.
  mutable unsigned ZGPULoweringFuncArgsCount = 0;
  /// What ended the selection of the last function where nothing may be thrown.
  mutable std::exception_ptr SelectionFailure;

private:
  void setOperationActions();
};

/// Bytes at the start of the argument area that the convention keeps for the call itself.
constexpr unsigned ReservedArgumentBytes = 12;

/// Where in its frame a function finds an argument to which the convention gives this offset.
constexpr int getArgumentSlotOffset(unsigned ConventionOffset) {
  return int(ConventionOffset) - int(ReservedArgumentBytes) + 8;
}

/// Reserves the words at the start of the frame that belong to the module's runtime.
void reserveFrameWords(const llvm::Module &M, llvm::MachineFunction &MF);

} // namespace zgpu

#endif
