//===- SimplePipelineTest.cpp - Which shaders are simple enough? ----------===//
//
// One function of one short block, without anything that becomes several blocks,
// needs registers of its own kind, or shares work between fibers.
//
//===----------------------------------------------------------------------===//

#include "Backend/CodeGen/ZGPUSimplePipeline.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InlineAsm.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Looks at the instructions of the block in order.
class BlockTest {
public:
  BlockTest(const Module &M, const CompileOptions &Opts) : M(M), Opts(Opts) {}

  bool accepts(const Instruction &I) {
    if (isa<AllocaInst>(I))
      return false;
    if (auto *Atomic = dyn_cast<AtomicRMWInst>(&I); Atomic && needsExchangeLoop(*Atomic))
      return false; // one block isn't enough
    if (I.isIntDivRem() && isLong(I))
      return false; // neither is it for the loop of a long division
    if (auto *Extract = dyn_cast<ExtractElementInst>(&I))
      return !Opts.EnableLiteralPreloadViaPreamble || isSmallVector(*Extract);
    auto *Call = dyn_cast<CallInst>(&I);
    return !Call || acceptsCall(*Call);
  }

private:
  static bool isLong(const Instruction &I) {
    constexpr unsigned Word = 32;
    return I.getOperand(0)->getType()->getScalarSizeInBits() > Word;
  }

  static bool isSmallVector(const ExtractElementInst &Extract) {
    constexpr unsigned MaxElements = 32;
    auto *AggTy = dyn_cast<FixedVectorType>(Extract.getVectorOperandType());
    assert(AggTy);
    return AggTy->getNumElements() <= MaxElements;
  }

  bool acceptsCall(const CallInst &Call) {
    if (auto *Asm = dyn_cast<InlineAsm>(Call.getCalledOperand()))
      return !StringRef(Asm->getAsmString()).contains("tree_traversal");
    if (auto *Copy = dyn_cast<MemIntrinsic>(&Call))
      return !needsCopyLoop(*Copy);
    switch (getIntrinsicID(&Call)) {
    case Intrinsic::zgpu_ldc:
    case Intrinsic::zgpu_scalar_ldc:
      return acceptsConstantLoad(Call);
    case Intrinsic::fshl: // by a remainder, and these two test their product by a division
    case Intrinsic::fshr:
    case Intrinsic::smul_with_overflow:
    case Intrinsic::umul_with_overflow:
      return !isLong(Call);
    case Intrinsic::zgpu_global_fget_reg:
    case Intrinsic::zgpu_global_fset_reg:
    case Intrinsic::zgpu_global_iget_reg:
    case Intrinsic::zgpu_global_iset_reg:
      return ++GlobalRegisterCalls <= 36;
    case Intrinsic::zgpu_fsample:
    case Intrinsic::zgpu_gather_4x:
    case Intrinsic::zgpu_isample:
      return !hasNonUniformResource(Call);
    case Intrinsic::zgpu_sampler:
    case Intrinsic::zgpu_samplergq:
      return ++Samplers <= 1;
    case Intrinsic::opencl_reqd_work_group_size:
      return acceptsWorkGroup(Call);
    case Intrinsic::tessaly_barrier:
      return !(HasLargeWorkGroup && Opts.ShaderLangElement0 == ShaderType::Compute &&
               getTargetFeatureFlag(ChipFlag::ZF_REFUSES_BARRIER_IN_SIMPLE_PIPELINE));
    case Intrinsic::zgpu_sub_group_barrier:
      return false;
    default: // exchange between fibers can take several blocks
      return !Intrinsic::hasTrait(getIntrinsicID(&Call), Intrinsic::Subgroup);
    }
  }

  /// The preamble could preload what the call reads.
  bool acceptsConstantLoad(const CallInst &Call) const {
    constexpr unsigned SharedConstantSlot = 19;
    auto *Slot = dyn_cast<ConstantInt>(Call.getArgOperand(2));
    if (Slot && Slot->equalsInt(SharedConstantSlot) &&
        getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS) &&
        M.getNamedMetadata(ModuleName::EnableSharedConstant))
      return false;
    return !Opts.EnableLegacyCBPreloadViaPreamble && !Opts.EnableLiteralPreloadViaPreamble &&
           !M.getNamedMetadata(ModuleName::BindlessCb);
  }

  static bool hasNonUniformResource(const CallInst &Call) {
    constexpr uint64_t NonUniform = 1 << 23;
    auto *Flags = dyn_cast<ConstantInt>(Call.getArgOperand(0));
    return Flags && Flags->getZExtValue() & NonUniform;
  }

  bool acceptsWorkGroup(const CallInst &Call) {
    constexpr unsigned TooLarge = 256, Large = 128;
    uint32_t Items = 1;
    for (const Value *Dimension : Call.args())
      if (auto *Size = dyn_cast<ConstantInt>(Dimension))
        Items *= uint32_t(Size->getZExtValue());
    HasLargeWorkGroup |= Items >= Large;
    return Items < TooLarge;
  }

  const Module &M;
  const CompileOptions &Opts;
  unsigned GlobalRegisterCalls = 0, Samplers = 0;
  bool HasLargeWorkGroup = false;
};

} // namespace

/// A lighting shader that many programs have. The full pipeline makes better code of it.
static bool isKnownPattern(const BasicBlock &BB, unsigned Instructions) {
  if (Instructions < 185 || Instructions > 195)
    return false;
  std::map<unsigned, unsigned> Calls;
  unsigned Divisions = 0, MemoryAccesses = 0;
  for (const Instruction &I : BB) {
    ++Calls[getIntrinsicID(&I)];
    Divisions += I.getOpcode() == Instruction::FDiv;
    MemoryAccesses += isa<LoadInst, StoreInst>(I);
  }
  for (unsigned ID : {Intrinsic::zgpu_ildga, Intrinsic::zgpu_ldck, Intrinsic::zgpu_ldlv,
                      Intrinsic::zgpu_noptr_ldck, Intrinsic::zgpu_uldga, Intrinsic::zgpu_stga,
                      Intrinsic::zgpu_fldga, Intrinsic::zgpu_fstga})
    MemoryAccesses += Calls[ID];
  return MemoryAccesses == 0 && Divisions == 6 &&
         Calls[Intrinsic::zgpu_sampler] + Calls[Intrinsic::zgpu_samplergq] == 0 &&
         Calls[Intrinsic::zgpu_fsample] == 4 && Calls[Intrinsic::zgpu_rsq] == 4 &&
         Calls[Intrinsic::exp2] == 1 && Calls[Intrinsic::log2] == 1 &&
         Calls[Intrinsic::zgpu_kill] == 2;
}

bool isSimplePipelineCandidate(const Module &M, CompileOptions &Opts) {
  if (countDefinedFunctions(M) != 1)
    return false;
  const Function &F = *find_if(M, [](const Function &F) { return !F.isDeclaration(); });
  if (F.size() != 1)
    return false;

  constexpr unsigned FrontEndLimit = 50; // for modules that say themselves what they need
  unsigned Limit = isForeignModule(&M) ? FrontEndLimit : BackendSwitch::SimplePipelineSize;
  const BasicBlock &BB = F.front();
  unsigned Instructions = count_if(BB, [](const Instruction &I) { return !isCombineCall(&I); });
  // Base pointers are computed by instructions that come later.
  unsigned BasePointers = !M.getNamedMetadata(ModuleName::NoBasePointers)        ? 0
                          : getTargetFeatureFlag(ChipFlag::ZF_HAS_KITE_ENCODING) ? 3
                                                                                 : 1;
  if (Instructions + BasePointers > Limit)
    return false;

  BlockTest Test(M, Opts);
  if (!all_of(BB, [&](const Instruction &I) { return Test.accepts(I); }))
    return false;
  Opts.KnownShaderPattern = Opts.ShaderLangElement0 == ShaderType::Fragment &&
                            getTargetFeatureFlag(ChipFlag::ZF_KNOWS_SHADER_PATTERN) &&
                            isKnownPattern(BB, Instructions);
  return !Opts.KnownShaderPattern;
}

} // namespace zgpu
