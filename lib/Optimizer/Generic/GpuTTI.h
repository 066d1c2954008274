//===- GpuTTI.h - What LLVM's optimisers ask about the GPU ----------------===//
//
// The cost model: which operations are cheap, how far an immediate offset reaches,
// and which loops are unrolled.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_GPUTTI_H
#define ZGPU_OPTIMIZER_GENERIC_GPUTTI_H

#include "llvm/Analysis/TargetTransformInfoImpl.h"

namespace llvm {
class ImmutablePass;
}

namespace zgpu {

/// What LLVM assumes of a target that it knows nothing about.
class PlainTTI final : public llvm::TargetTransformInfoImplCRTPBase<PlainTTI> {
public:
  explicit PlainTTI(const llvm::DataLayout &DL) : TargetTransformInfoImplCRTPBase(DL) {}
};

class GpuTTI final : public llvm::TargetTransformInfoImplCRTPBase<GpuTTI> {
  using Base = llvm::TargetTransformInfoImplCRTPBase<GpuTTI>;
  using TTI = llvm::TargetTransformInfo;

public:
  explicit GpuTTI(const llvm::DataLayout &DL) : Base(DL), Plain(DL) {}

  // What vectorizers ask: costs that grow with the number of lanes.
  llvm::InstructionCost getVectorInstrCost(unsigned Opcode, llvm::Type *Ty, unsigned Index) const;
  llvm::InstructionCost getShuffleCost(TTI::ShuffleKind Kind, llvm::VectorType *Ty,
                                       llvm::ArrayRef<int> Mask, int Index,
                                       llvm::VectorType *SubType) const;
  llvm::InstructionCost getMemoryOpCost(unsigned Opcode, llvm::Type *Ty, llvm::MaybeAlign Alignment,
                                        unsigned AddressSpace, TTI::TargetCostKind Kind,
                                        const llvm::Instruction *I = nullptr) const;
  llvm::InstructionCost getCastInstrCost(unsigned Opcode, llvm::Type *To, llvm::Type *From,
                                         TTI::CastContextHint Hint, TTI::TargetCostKind Kind,
                                         const llvm::Instruction *I = nullptr) const;
  llvm::InstructionCost
  getArithmeticInstrCost(unsigned Opcode, llvm::Type *Ty, TTI::TargetCostKind Kind,
                         TTI::OperandValueKind Kind1 = TTI::OK_AnyValue,
                         TTI::OperandValueKind Kind2 = TTI::OK_AnyValue,
                         TTI::OperandValueProperties Properties1 = TTI::OP_None,
                         TTI::OperandValueProperties Properties2 = TTI::OP_None,
                         llvm::ArrayRef<const llvm::Value *> Operands = {},
                         const llvm::Instruction *I = nullptr) const;
  llvm::InstructionCost getCmpSelInstrCost(unsigned Opcode, llvm::Type *Ty, llvm::Type *ConditionTy,
                                           llvm::CmpInst::Predicate Predicate,
                                           TTI::TargetCostKind Kind,
                                           const llvm::Instruction *I = nullptr) const;
  llvm::TypeSize getRegisterBitWidth(TTI::RegisterKind Kind) const;

  /// Volatile accesses may leave the generic address space as others do.
  bool hasVolatileVariant(llvm::Instruction *, unsigned) const { return true; }

  /// Is the address the sum of a register and an offset that fits into an instruction?
  bool isLegalAddressingMode(llvm::Type *Ty, llvm::GlobalValue *BaseGV, int64_t BaseOffset,
                             bool HasBaseReg, int64_t Scale, unsigned AddressSpace = 0,
                             llvm::Instruction *I = nullptr) const;

  void getUnrollingPreferences(llvm::Loop *L, llvm::ScalarEvolution &SE,
                               TTI::UnrollingPreferences &Preferences,
                               llvm::OptimizationRemarkEmitter *ORE) const;
  void getPeelingPreferences(llvm::Loop *L, llvm::ScalarEvolution &SE,
                             TTI::PeelingPreferences &Preferences) const;

  // What the combiner asks about calls of our intrinsics. None: it goes on by itself.
  llvm::Optional<llvm::Instruction *> instCombineIntrinsic(llvm::InstCombiner &IC,
                                                           llvm::IntrinsicInst &II) const;
  llvm::Optional<llvm::Value *>
  simplifyDemandedUseBitsIntrinsic(llvm::InstCombiner &IC, llvm::IntrinsicInst &II,
                                   llvm::APInt DemandedMask, llvm::KnownBits &Known,
                                   bool &KnownBitsComputed) const;

  /// The size and latency of single instructions, which unroller, inliner and if-conversion ask
  /// for. The costs above are for comparing vectors with scalars and would count most of them
  /// twice.
  llvm::InstructionCost getUserCost(const llvm::User *U,
                                    llvm::ArrayRef<const llvm::Value *> Operands,
                                    TTI::TargetCostKind Kind);

private:
  PlainTTI Plain;
};

/// The pass through which others find the cost model.
llvm::ImmutablePass *createZGPUTargetTransformInfoPass();

} // namespace zgpu

#endif
