//===- UniformityRules.cpp - How uniform single instructions are ----------===//
//
// What both uniformity analyses know without looking at the rest of the function:
// where the contents of a variable are the same for everybody, what a call gives
// when its operands are uniform, and which calls give something uniform whatever
// their operands are.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/SymbolLookups.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

using Level = UniformityLevel;

/// The id of the input that counts instances.
static constexpr unsigned InstanceIndexId = 141;

//===----------------------------------------------------------------------===//
// What the module says
//===----------------------------------------------------------------------===//

void UniformityAnalysisBase::readInstancePolicy() {
  // The module flag counts by being there; its value isn't read. Without the flag, the instances
  // count as packed only when the chip is known, the first shader in the module isn't a fragment
  // shader and the chip has the feature.
  bool IsPacked =
      M->getModuleFlag(ModuleName::EnableFsinstancePacking) ||
      (getTargetFeatures().hasChip() && getShaderLangFirstElement(M) != ShaderType::Fragment &&
       getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_INSTANCE_PACKING));
  // TreatInstanceAsWaveUniform overrules the packing. Returning here leaves InstanceSymbol null,
  // so a register read of the instance input gets no PerWave from getIntrinsicLevel.
  if (IsPacked && !M->getNamedMetadata(ModuleName::TreatInstanceAsWaveUniform))
    return;
  // A missing symbol list is created empty, so reading the policy can change the module. The
  // lookup then finds no variable and the next check leaves.
  InstanceSymbol =
      findSymbolGlobalById(M->getOrInsertNamedMetadata(ModuleName::SymbolsInput), InstanceIndexId);
  if (!InstanceSymbol)
    return;
  // The node carries no operands; that it exists is the message. It is made only after an instance
  // symbol was found.
  M->getOrInsertNamedMetadata(ModuleName::UseInstanceBasedPerwaveUniform);
  // The symbol also joins the general set, so code that wants PerWave for it has to compare with
  // InstanceSymbol before it asks UniformGlobals.
  UniformGlobals.insert(InstanceSymbol);
}

void UniformityAnalysisBase::readModuleInputs(Module &Module) {
  // M has to be set before readInstancePolicy, which reads it. The sets and the symbol are emptied
  // first, so that nothing from a module read earlier stays behind.
  M = &Module;
  UniformGlobals.clear();
  PreambleConstants.clear();
  InstanceSymbol = nullptr;
  readInstancePolicy();

  for (const MDNode *Node : M->getOrInsertNamedMetadata(ModuleName::SymbolsConst)->operands())
    if (GlobalVariable *Variable = getListedVariable(Node))
      UniformGlobals.insert(Variable);
  for (const MDNode *Node : M->getOrInsertNamedMetadata(ModuleName::PreambleConst)->operands())
    if (GlobalVariable *Variable = getListedVariable(Node))
      PreambleConstants.insert(Variable);

  // All read-only buffers stand in one node.
  NamedMDNode *Buffers = M->getNamedMetadata(ModuleName::SymbolsRoBuffer);
  // The list may be absent or empty. Operands that are null or hold something other than a global
  // variable are passed over.
  if (Buffers && Buffers->getNumOperands())
    for (const MDOperand &Operand : Buffers->getOperand(0)->operands())
      if (auto *Variable = mdconst::dyn_extract_or_null<GlobalVariable>(Operand))
        UniformGlobals.insert(Variable);

  if (NamedMDNode *Locations = M->getNamedMetadata(ModuleName::CbLocations))
    for (const MDNode *Node : Locations->operands()) {
      assert(Node && "MDNode is Null");
      CBLocation Location;
      // A node that can't be decoded, or that names no global, adds nothing.
      if (decodeCBLocation(Node, Location) && Location.Global)
        UniformGlobals.insert(Location.Global);
    }
}

//===----------------------------------------------------------------------===//
// Single instructions
//===----------------------------------------------------------------------===//

/// A front end or an earlier pass knows better than we do.
static bool hasPerShaderHint(const Instruction &I) {
  // The hint counts only as a single constant integer of this value. A hint with two operands or
  // with another number is ignored, and the instruction is judged as usual.
  constexpr unsigned PerShaderHint = 4;
  const MDNode *Hint = I.getMetadata(ModuleName::ScalarAnalysisHint);
  if (!Hint || Hint->getNumOperands() != 1)
    return false;
  auto *Value = mdconst::dyn_extract_or_null<ConstantInt>(Hint->getOperand(0));
  return Value && Value->equalsInt(PerShaderHint);
}

// Chooses between the two outer answers. PerWave and PerQuad are named directly where they apply.
static Level perShaderIf(bool Condition) {
  return Condition ? Level::PerShader : Level::NotUniform;
}

// The order of the tests matters: global memory is settled by its metadata alone, before volatile
// and atomic loads are turned away for the other spaces. What is left at the end is a load from a
// named space, judged by the variable that the space stands for.
UniformityLevel UniformityAnalysisBase::getLoadLevel(const LoadInst &Load) const {
  unsigned Space = Load.getPointerAddressSpace();
  if (Space == AddressSpace::Global)
    return perShaderIf(Load.getMetadata(ModuleName::ReadOnlyGlobalUniformLoad));
  if (Load.isVolatile() || Load.isAtomic())
    return Level::NotUniform;
  if (Space == AddressSpace::Constant)
    return Level::PerShader;
  if (Space == AddressSpace::Local) {
    const Value *Pointer = Load.getPointerOperand();
    auto *Variable = dyn_cast<GlobalVariable>(Pointer);
    // A fixed address is a constant expression or a global variable marked unnamed_addr. A plain
    // global variable without that mark, or an address computed by an instruction, gives
    // NotUniform.
    bool IsFixed = isa<ConstantExpr>(Pointer) || (Variable && Variable->hasGlobalUnnamedAddr());
    return EnhancedLocalLoads && IsFixed ? Level::PerWave : Level::NotUniform;
  }
  if (!isNamedAddressSpace(Space))
    return Level::NotUniform;
  const NamedMDNode *mAddrSpaceToSymbolMD = M->getNamedMetadata(ModuleName::NamedAddrspaceBases);
  assert(mAddrSpaceToSymbolMD && "Missing metadata");
  // The type of the pointer leads to the base variable of its space, and the load is uniform if
  // readModuleInputs collected that variable. The address itself isn't examined here.
  return perShaderIf(UniformGlobals.count(
      ZGPUNamedPointer::getAddrSpaceBase(Load.getPointerOperandType(), mAddrSpaceToSymbolMD)));
}

/// The operands differ, but all fibers of a subgroup get the same of them.
static bool isSharedBySubgroup(const Instruction &I) {
  // The first test is cheap and spares most instructions the lookup by name.
  return I.hasMetadataOtherThanDebugLoc() && I.getMetadata(ModuleName::UniformSubGroupId);
}

UniformityLevel UniformityAnalysisBase::getOwnLevel(const Instruction &I) const {
  // Metadata goes before the kind of instruction: a hint makes even a volatile load PerShader, and
  // the subgroup mark below is asked only when there is no such hint.
  if (I.hasMetadataOtherThanDebugLoc() && hasPerShaderHint(I))
    return Level::PerShader;
  if (isSharedBySubgroup(I))
    return Level::PerWave;
  if (auto *Load = dyn_cast<LoadInst>(&I))
    return getLoadLevel(*Load);
  if (isa<GetElementPtrInst>(I)) {
    unsigned Space = I.getType()->getPointerAddressSpace();
    // The node is fetched for the assertion only; the answer depends on the address space alone.
    const NamedMDNode *mAddrSpaceToSymbolMD =
        isNamedAddressSpace(Space) ? M->getNamedMetadata(ModuleName::NamedAddrspaceBases) : nullptr;
    assert((!isNamedAddressSpace(Space) || mAddrSpaceToSymbolMD) && "Missing metadata");
    return perShaderIf(Space != AddressSpace::Private && Space != AddressSpace::Generic);
  }
  if (auto *Call = dyn_cast<CallInst>(&I))
    return getIntrinsicLevel(*Call);
  // An alloca neither reads nor writes memory in LLVM's terms, so it needs a test of its own. An
  // add passes and is PerShader as far as the instruction itself goes.
  return perShaderIf(!I.mayReadFromMemory() && !I.mayWriteToMemory() && !isa<AllocaInst>(I));
}

UniformityLevel UniformityAnalysisBase::getIntrinsicLevel(const CallInst &Call) const {
  // An indirect call has no called function and gets the number 0. That case returns at once, so
  // Callee isn't null in the default case.
  const Function *Callee = Call.getCalledFunction();
  unsigned ID = Callee ? getIntrinsicID(*Callee) : 0;
  // The cast demands a constant integer, so this is only for operands that must be immediates.
  // Where a mode may be a variable, dyn_cast is used instead.
  auto Constant = [&](unsigned I) { return cast<ConstantInt>(Call.getArgOperand(I)); };
  // The shift binds tighter than the mask: with the value 0x80000 and bit 19, the shift leaves 1
  // and the result is true.
  auto IsBitSet = [&](unsigned Operand, unsigned Bit) {
    return Constant(Operand)->getZExtValue() >> Bit & 1;
  };

  switch (ID) {
  case 0:
    return Level::NotUniform;

// Each row of the table becomes a case. An intrinsic listed there can't have a case below as well,
// because the compiler rejects duplicate cases.
#define UNIFORMITY(Sharing, Name)                                                                  \
  case Intrinsic::Name:                                                                            \
    return Level::Sharing;
#include "Analysis/UniformityLevels.def"
#undef UNIFORMITY

  case Intrinsic::zgpu_fldga:
  case Intrinsic::zgpu_ildga:
  case Intrinsic::zgpu_fload_component:
  case Intrinsic::zgpu_iload_component:
    return perShaderIf(Call.getMetadata(ModuleName::ReadOnlyGlobalUniformLoad));

  case Intrinsic::zgpu_global_fget_reg:
  case Intrinsic::zgpu_global_iget_reg: {
    auto *Variable = dyn_cast<GlobalVariable>(Call.getArgOperand(0));
    if (!Variable)
      return Level::NotUniform;
    // This has to come before the next test: the instance symbol is in UniformGlobals too and
    // would come out as PerShader. As a preamble constant it does get PerShader.
    if (Variable == InstanceSymbol && !PreambleConstants.count(Variable))
      return Level::PerWave;
    return perShaderIf(PreambleConstants.count(Variable) || UniformGlobals.count(Variable));
  }

  case Intrinsic::zgpu_fsample: {
    // An explicit level or gradient: no comparison with the neighbours.
    uint64_t Mode = Constant(4)->getZExtValue();
    return perShaderIf(Mode == 2 || Mode == 3);
  }
  case Intrinsic::zgpu_isample:
    // The two bits have opposite senses. 0x400000 in the first operand makes isample NotUniform,
    // while 0x80000 makes load_uav PerShader.
    return perShaderIf(!IsBitSet(0, 22));
  case Intrinsic::zgpu_load_uav:
    return perShaderIf(IsBitSet(0, 19));

  case Intrinsic::zgpu_subgroup_fquadshuffle:
  case Intrinsic::zgpu_subgroup_iquadshuffle: {
    const Value *Lane = Call.getArgOperand(1);
    auto *I = dyn_cast<Instruction>(Lane);
    // llvm::Constant is written in full because the lambda Constant hides the name here. A lane
    // that is a function argument is neither a constant nor an instruction and gives NotUniform.
    bool IsSameLane = isa<llvm::Constant>(Lane) || (I && getOwnLevel(*I) != Level::NotUniform);
    return IsSameLane ? Level::PerQuad : Level::NotUniform;
  }
  case Intrinsic::zgpu_subgroup_fshuffle:
  case Intrinsic::zgpu_subgroup_ishuffle: {
    constexpr unsigned FromOneLane = 5;
    auto *Mode = dyn_cast<ConstantInt>(Call.getArgOperand(4));
    return Mode && Mode->equalsInt(FromOneLane) ? Level::PerWave : Level::NotUniform;
  }

  // For a function that isn't a GPU intrinsic its attributes decide; one that merely reads memory
  // is already NotUniform.
  default:
    // While passes run, our declarations can have fewer attributes than the catalogue says.
    return perShaderIf(Intrinsic::isGpuIntrinsic(ID) ? Intrinsic::isReadNone(ID)
                                                     : Callee->doesNotAccessMemory());
  }
}

bool UniformityAnalysisBase::propagatesNonUniformity(const Instruction &User,
                                                     const Value *Operand) {
  // The mark says that the result is shared whatever goes in, so a differing operand changes
  // nothing.
  if (isSharedBySubgroup(User))
    return false;
  switch (getIntrinsicID(&User)) {
  case Intrinsic::zgpu_sub_group_broadcast_first_float:
  case Intrinsic::zgpu_sub_group_broadcast_first_int:
  case Intrinsic::zgpu_sub_group_broadcast_float:
  case Intrinsic::zgpu_sub_group_broadcast_int:
  case Intrinsic::zgpu_subgroup_ball:
  case Intrinsic::zgpu_subgroup_ballot:
  case Intrinsic::zgpu_subgroup_bany:
  case Intrinsic::zgpu_subgroup_reduce_float:
  case Intrinsic::zgpu_subgroup_reduce_int:
  case Intrinsic::zgpu_subgroup_wavematch_float:
  case Intrinsic::zgpu_subgroup_wavematch_int:
  case Intrinsic::zgpu_dsx:
  case Intrinsic::zgpu_dsy:
    return false;
  case Intrinsic::zgpu_subgroup_fshuffle:
  case Intrinsic::zgpu_subgroup_ishuffle:
    // Values are compared, not operand positions. If the same value is both the data and the lane,
    // the answer is true.
    return cast<CallInst>(User).getArgOperand(1) == Operand; // the lane
  default:
    return true;
  }
}

} // namespace zgpu
