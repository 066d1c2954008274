//===- ZGPUISelLowering.h - Types, immediates and calling conventions -----===//
//
// What LLVM's code generator and our selector both ask: which register class holds a
// type, which float constants fit into an instruction, where arguments and results of
// a function go.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SELECTION_ZGPUISELLOWERING_H
#define ZGPU_BACKEND_SELECTION_ZGPUISELLOWERING_H

#include "llvm/CodeGen/CallingConvLower.h"
#include "llvm/CodeGen/TargetLowering.h"

namespace zgpu {

class ZGPUTargetMachine;

class ZGPUTargetLowering : public llvm::TargetLowering {
public:
  ZGPUTargetLowering(const llvm::TargetMachine &TM, const llvm::TargetRegisterInfo &TRI);

  llvm::EVT getSetCCResultType(const llvm::DataLayout &DL, llvm::LLVMContext &Context,
                               llvm::EVT VT) const override {
    return llvm::MVT::i32;
  }
  bool isIntDivCheap(llvm::EVT VT, llvm::AttributeList Attributes) const override { return true; }
  /// The sign doesn't matter.
  bool isFPImmLegal(const llvm::APFloat &Imm, llvm::EVT VT, bool ForCodeSize) const override;
  std::pair<const llvm::TargetRegisterClass *, uint8_t>
  findRepresentativeClass(const llvm::TargetRegisterInfo *TRI, llvm::MVT VT) const override;
  ConstraintType getConstraintType(llvm::StringRef Constraint) const override;
  llvm::FastISel *createFastISel(llvm::FunctionLoweringInfo &FuncInfo,
                                 const llvm::TargetLibraryInfo *LibInfo) const override;

  static llvm::CCAssignFn *CCAssignFnForArguments(const ZGPUTargetMachine &TM);
  static llvm::CCAssignFn *CCAssignFnForReturn(const ZGPUTargetMachine &TM);

  /// Kernel arguments that were lowered in this compile. The numbers of a kernel's arguments begin
  /// where those of the kernel before it end.
  mutable unsigned ZGPULoweringFuncArgsCount = 0;
};

} // namespace zgpu

#endif
