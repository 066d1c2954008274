#include "Analysis/OwnerCheck.h"
#include "Analysis/KnownBits.h"
#include "Analysis/LoopRounds.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

bool VerifyOwners = false;
static cl::opt<bool, true>
    VerifyOption("verify-owners", cl::location(VerifyOwners),
                 cl::desc("Check that shaders which nobody trusts have limits for their indices"));

namespace {

class OwnerCheck : public FunctionPass {
public:
  static char ID;
  OwnerCheck() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Check of owners"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    AU.addRequired<ScalarEvolutionOnDemand>();
  }
  bool runOnFunction(Function &F) override;

private:
  bool isSmall(Value &V, Instruction &Access);
  const Value *findUnlimited(Value &Place, Instruction &Access);

  const DataLayout *DL = nullptr;
  ScalarEvolutionOnDemand *Evolution = nullptr;
  bool TracesRays = false;
};

} // namespace

//===----------------------------------------------------------------------===//
// Which operand says where?
//===----------------------------------------------------------------------===//

/// The operand with the place that I accesses: a pointer, an index, the slot of an input, or the
/// number of a descriptor. Null when it accesses nothing.
static Value *findPlace(Instruction &I) {
  if (isa<LoadInst, AtomicRMWInst, AtomicCmpXchgInst>(I))
    return I.getOperand(0);
  if (isa<StoreInst, ExtractElementInst>(I))
    return I.getOperand(1);
  if (isa<InsertElementInst>(I))
    return I.getOperand(2);
  auto *Call = dyn_cast<CallInst>(&I);
  switch (getIntrinsicID(Call)) {
  case Intrinsic::zgpu_global_fget_reg:
  case Intrinsic::zgpu_global_iget_reg:
  case Intrinsic::zgpu_global_vec_get_reg:
    return Call->getArgOperand(1);
  case Intrinsic::zgpu_global_fset_reg:
  case Intrinsic::zgpu_global_iset_reg:
  case Intrinsic::zgpu_global_scalar_fset_reg:
  case Intrinsic::zgpu_global_scalar_iset_reg:
    return Call->getArgOperand(2);
  case Intrinsic::zgpu_gl_vk_ldlv:
    return Call->getArgOperand(0);
  case Intrinsic::zgpu_interp:
  case Intrinsic::zgpu_ldlv:
    return Call->getArgOperand(1);
  case Intrinsic::zgpu_interpolate:
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_store_uav:
    return Call->getArgOperand(2);
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_gather_4x:
    return Call->getArgOperand(3);
  }
  // All others that access memory have a pointer.
  if (Call)
    for (Value *Operand : Call->args())
      if (Operand->getType()->isPointerTy())
        return Operand;
  return nullptr;
}

//===----------------------------------------------------------------------===//
// What is it made of?
//===----------------------------------------------------------------------===//

/// Inputs and constants that no shader declares.
static bool isNameOfDriver(StringRef Name) {
  static constexpr StringLiteral Names[] = {
      "vRelPatchId",
#define MESH_CONSTANT(Name, Id, Stage, Register, IsAddress) #Name,
#include "Foundation/MeshConstants.def"
  };
  return Name.startswith("$zgpu.") || is_contained(Names, Name);
}

/// Numbers by which a wave finds its part of the memory that stages share.
static bool isFromDriver(const Instruction &I) {
  constexpr uint64_t SlotOfNamedConstants = 14;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_scalar_ldc:
    return match(I.getOperand(2), m_SpecificInt(SlotOfNamedConstants));
  case Intrinsic::zgpu_global_iget_reg:
    return isNameOfDriver(I.getOperand(0)->getName());
  case Intrinsic::opencl_get_group_id:
  case Intrinsic::zgpu_get_packed_group_id:
  case Intrinsic::zgpu_get_packed_relative_group_id:
    return true;
  default:
    return false;
  }
}

/// Is there a part among those that V is made of for which Is holds?
static bool hasPart(Value &V, function_ref<bool(const Instruction &)> Is) {
  SmallSetVector<Value *, 16> Parts;
  Parts.insert(&V);
  for (unsigned N = 0; N != Parts.size(); ++N)
    if (auto *I = dyn_cast<Instruction>(Parts[N])) {
      if (Is(*I))
        return true;
      Parts.insert(I->op_begin(), I->op_end());
    }
  return false;
}

/// Apps may compute with the addresses of their buffers. Those that the compiler makes begin where
/// the driver says.
static bool isAddressOfApp(Value &Place) {
  return Place.getType()->isPointerTy() &&
         Place.getType()->getPointerAddressSpace() == AddressSpace::Global &&
         hasPart(Place, [](const Instruction &I) { return isa<IntToPtrInst>(I); }) &&
         !hasPart(Place, isFromDriver);
}

/// x % 7 has become x - x / 7 * 7, and the quotient a product.
static bool isRemainder(const Instruction &I) {
  Value *X, *Multiple;
  return match(&I, m_NUWSub(m_Value(X), m_Value(Multiple))) &&
         hasPart(*Multiple, [X = X](const Instruction &Part) {
           return getIntrinsicID(&Part) == Intrinsic::zgpu_mulhi && Part.getOperand(0) == X &&
                  isa<Constant>(Part.getOperand(1));
         });
}

/// What needs no limit anywhere: numbers of the shader's text, of which the code generator keeps
/// long ones in registers, the shader's own registers and variables, and ids in a work group.
static bool isHarmless(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_global_iget_reg:
    return isa<Constant>(I.getOperand(1)) &&
           I.getOperand(0)->getType()->getPointerAddressSpace() == AddressSpace::Constant;
  case Intrinsic::zgpu_alloc_temp_regs:
  case Intrinsic::opencl_get_local_id:
  case Intrinsic::zgpu_get_packed_local_id:
    return true;
  default:
    return isa<AllocaInst>(I) || isRemainder(I);
  }
}

/// Where a number begins that the shader can have from anywhere.
static bool isSource(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_global_fget_reg:
  case Intrinsic::zgpu_global_iget_reg:
  case Intrinsic::zgpu_global_vec_get_reg:
    return true;
  default:
    return I.mayReadOrWriteMemory() || none_of(I.operands(), [](const Use &Operand) {
             return isa<Instruction, Argument>(Operand);
           });
  }
}

/// The end that Way has in `Way < End ? Way : Other`; null when there is none.
static Value *findEnd(const SelectInst &Choice, const Value *Way) {
  auto *Test = dyn_cast<ICmpInst>(Choice.getCondition());
  if (!Test || !is_contained(Test->operands(), Way))
    return nullptr;
  const bool IsFirst = Test->getOperand(0) == Way;
  auto Relation = Way == Choice.getTrueValue() ? Test->getPredicate() : Test->getInversePredicate();
  if (!IsFirst)
    Relation = CmpInst::getSwappedPredicate(Relation);
  return Relation == CmpInst::ICMP_ULT || Relation == CmpInst::ICMP_ULE ? Test->getOperand(IsFirst)
                                                                        : nullptr;
}

/// More elements than an array may have.
static constexpr int64_t MostElements = 1 << 16;

static bool hasSmallNumbers(const Constant &Numbers) {
  auto *Vector = dyn_cast<FixedVectorType>(Numbers.getType());
  for (unsigned I = 0, E = Vector ? Vector->getNumElements() : 1; I != E; ++I) {
    auto *Number =
        dyn_cast_or_null<ConstantInt>(Vector ? Numbers.getAggregateElement(I) : &Numbers);
    if (!Number || Number->getValue().uge(MostElements))
      return false;
  }
  return true;
}

/// Is V from a table of the shader's text that has small numbers only? The code generator keeps it
/// in registers; the preamble may have put it there.
static bool isFromSmallTable(const Value &V) {
  auto *Call = dyn_cast<CallInst>(&V);
  auto *Table = getIntrinsicID(Call) == Intrinsic::zgpu_global_iget_reg
                    ? dyn_cast<GlobalVariable>(Call->getArgOperand(0))
                    : nullptr;
  if (!Table || Table->getAddressSpace() != AddressSpace::Constant)
    return false;
  if (Table->isConstant())
    return Table->hasInitializer() && hasSmallNumbers(*Table->getInitializer());
  bool IsWritten = false;
  for (const User *U : Table->users())
    if (auto *Store = dyn_cast<StoreInst>(U)) {
      auto *Numbers = dyn_cast<Constant>(Store->getValueOperand());
      if (!Numbers || !hasSmallNumbers(*Numbers))
        return false;
      IsWritten = true;
    }
  return IsWritten;
}

/// Does the shader's text say that V isn't larger than an array may be? Those who count from the
/// end of something have negative numbers, and add its length later.
bool OwnerCheck::isSmall(Value &V, Instruction &Access) {
  if (!V.getType()->isIntegerTy())
    return false;
  if (isFromSmallTable(V))
    return true;
  const ConstantRange Range = getIndexRange(&V, *DL);
  if (Range.getSignedMin().sge(-MostElements) && Range.getSignedMax().slt(MostElements))
    return true;
  ScalarEvolution &SE = Evolution->get();
  return SE.isKnownPredicateAt(CmpInst::ICMP_ULT, SE.getSCEV(&V),
                               SE.getConstant(V.getType(), MostElements), &Access);
}

/// The number without a limit that Place is made of; null when there is none.
const Value *OwnerCheck::findUnlimited(Value &Place, Instruction &Access) {
  const bool IsAddress = Place.getType()->isPointerTy();
  // What our own code keeps of a ray has the scene's descriptor, which was chosen with a limit.
  const bool MayBeKept = TracesRays && getIntrinsicID(&Access) == Intrinsic::zgpu_load_uav;
  SmallSetVector<Value *, 16> Parts;
  auto Add = [&](Value *V) {
    if (isa<Instruction, Argument>(V))
      Parts.insert(V);
  };
  Add(&Place);
  for (unsigned N = 0; N != Parts.size(); ++N) {
    Value *Part = Parts[N];
    if (isSmall(*Part, Access))
      continue;
    auto *I = dyn_cast<Instruction>(Part);
    if (!I && !Part->getType()->isPointerTy())
      return Part;
    if (!I || isHarmless(*I) || (IsAddress && isFromDriver(*I)) || (MayBeKept && isa<LoadInst>(I)))
      continue;
    const unsigned ID = getIntrinsicID(I);
    if (ID == Intrinsic::zgpu_umin || ID == llvm::Intrinsic::umin) {
      if (findUnlimited(*I->getOperand(0), Access) && findUnlimited(*I->getOperand(1), Access))
        return I;
      continue;
    }
    if (auto *Choice = dyn_cast<SelectInst>(I)) {
      for (Value *Way : {Choice->getTrueValue(), Choice->getFalseValue()}) {
        Value *End = findEnd(*Choice, Way);
        if (!End || findUnlimited(*End, Access))
          Add(Way);
      }
      continue;
    }
    if (isSource(*I))
      return I;
    for (Value *Operand : I->operands())
      Add(Operand);
  }
  return nullptr;
}

/// Our own code follows a ray through trees, tables and stacks in global memory.
static bool tracesRays(const Module &M) {
  return M.getNamedGlobal("$zgpu.misc.const.raylist") || any_of(M, [](const Function &F) {
           return getIntrinsicID(F) == Intrinsic::zgpu_rtu && !F.use_empty();
         });
}

bool OwnerCheck::runOnFunction(Function &F) {
  if (!isOwnGraphicsModule(F.getParent()))
    return false; // others have pointers of their own
  DL = &F.getParent()->getDataLayout();
  Evolution = &getAnalysis<ScalarEvolutionOnDemand>();
  TracesRays = tracesRays(*F.getParent());
  for (Instruction &I : instructions(F)) {
    Value *Place = findPlace(I);
    if (TracesRays && Place && Place->getType()->isPointerTy() &&
        Place->getType()->getPointerAddressSpace() == AddressSpace::Global)
      continue;
    const Value *Unlimited = Place ? findUnlimited(*Place, I) : nullptr;
    if (!Unlimited || isAddressOfApp(*Place))
      continue;
    std::string Text;
    raw_string_ostream(Text) << I << " has a place without a limit, made of " << *Unlimited;
    report_fatal_error(Twine(Text), /*gen_crash_diag=*/false);
  }
  return false;
}

char OwnerCheck::ID = 0;

static PassEntry<OwnerCheck> Entry("OwnerCheck", "Check of owners");

FunctionPass *createOwnerCheck() { return new OwnerCheck; }

} // namespace zgpu
