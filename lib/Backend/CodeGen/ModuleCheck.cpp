//===- ModuleCheck.cpp - Can the module be a shader? ----------------------===//
//
// Some modules would compile to a program that can't run, or end in a check deep in the
// code generator. Whoever wrote them learns here what is wrong:
//
//   shader.cl:12: 'blur' uses double, which isn't supported
//
//===----------------------------------------------------------------------===//

#include "Backend/CodeGen/ModuleCheck.h"
#include "Backend/Preparation/Passes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MathEmulation.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/DebugInfoMetadata.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu {

/// "shader.cl:12: " when the module says so, and the function.
static std::string describePlace(const Instruction &I) {
  std::string Place;
  if (const DILocation *Location = I.getDebugLoc())
    Place = (Location->getFilename() + ":" + Twine(Location->getLine()) + ": ").str();
  return Place + "'" + I.getFunction()->getName().str() + "' ";
}

/// A group has a size of its own in each of three directions.
static std::string checkWorkGroup(const CallInst &Call) {
  constexpr uint64_t MaxItems = 1024;
  uint64_t Items = 1;
  for (const Value *Size : Call.args())
    if (auto *Number = dyn_cast<ConstantInt>(Size))
      Items *= std::min<uint64_t>(Number->getLimitedValue(), MaxItems + 1);
  if (Items && Items <= MaxItems)
    return "";
  return describePlace(Call) + "has a work group of " +
         (Items ? "more than " + std::to_string(MaxItems) : "no") + " invocations";
}

/// The first type in I that has floats of more than 32 bits; null without any.
static const Type *findLongFloat(const Instruction &I) {
  auto IsLong = [](const Type *T) {
    const Type::TypeID ID = T->getScalarType()->getTypeID();
    return ID == Type::DoubleTyID || ID == Type::X86_FP80TyID || ID == Type::FP128TyID ||
           ID == Type::PPC_FP128TyID;
  };
  if (IsLong(I.getType()))
    return I.getType();
  if (isa<BinaryOperator>(I)) // its operands have the same type
    return nullptr;
  for (const Use &U : I.operands())
    if (IsLong(U->getType()))
      return U->getType();
  return nullptr;
}

namespace {
struct TypeSize {
  uint64_t Bytes, Elements;
};

/// Measures types, also those that are larger than any memory.
class TypeSizes {
public:
  explicit TypeSizes(const DataLayout &DL) : DL(DL) {}

  TypeSize get(Type *Ty) {
    if (auto *Array = dyn_cast<ArrayType>(Ty)) {
      const TypeSize Element = get(Array->getElementType());
      const uint64_t Count = Array->getNumElements();
      return {SaturatingMultiply(Count, Element.Bytes),
              std::max<uint64_t>(SaturatingMultiply(Count, Element.Elements), 1)};
    }
    auto *Structure = dyn_cast<StructType>(Ty);
    if (!Structure)
      return {DL.getTypeAllocSize(Ty).getFixedSize(), 1};
    if (auto Known = Structures.find(Structure); Known != Structures.end())
      return Known->second;
    TypeSize Sum = {0, 0};
    for (Type *Member : Structure->elements()) {
      const TypeSize Size = get(Member);
      Sum = {SaturatingAdd(Sum.Bytes, Size.Bytes), SaturatingAdd(Sum.Elements, Size.Elements)};
    }
    constexpr uint64_t Countable = uint64_t(1) << 48; // LLVM counts up to here, with gaps
    if (Sum.Bytes < Countable)
      Sum.Bytes = DL.getTypeAllocSize(Ty).getFixedSize();
    return Structures[Structure] = Sum;
  }

private:
  const DataLayout &DL;
  DenseMap<StructType *, TypeSize> Structures;
};
} // namespace

/// Constants and what is only copied go from memory to memory, or into it.
static bool needsNoRegisters(const Instruction &I) {
  auto *Store = dyn_cast<StoreInst>(&I);
  if (Store && isa<Constant>(Store->getValueOperand()))
    return true;
  auto *Load = dyn_cast<LoadInst>(Store ? Store->getValueOperand() : &I);
  return Load && isStoredWhole(*Load);
}

/// How large is what no registers can hold? 0 for all else.
static uint64_t getExcessiveSize(Type *Ty, TypeSizes &Sizes, bool NeedsNoRegisters = false) {
  // Each element has an access or a register of its own.
  constexpr uint64_t MaxBytes = 1 << 18, MaxElements = 1 << 13;
  if (!Ty->isAggregateType() && !isa<FixedVectorType>(Ty))
    return 0;
  const TypeSize Size = Sizes.get(Ty);
  NeedsNoRegisters &= Size.Elements <= Size.Bytes; // members without a size are taken one by one
  if (Size.Bytes <= MaxBytes && Size.Elements <= (NeedsNoRegisters ? MaxBytes : MaxElements))
    return 0;
  return std::max(Size.Bytes, Size.Elements); // also of members without a size
}

static std::string checkInstruction(const Instruction &I, TypeSizes &Sizes) {
  // Passes go over all elements of a vector long before one lacks registers.
  constexpr unsigned MaxElements = 1024;
  if (auto *Vector = dyn_cast<FixedVectorType>(I.getType());
      Vector && Vector->getNumElements() > MaxElements)
    return describePlace(I) + "computes a vector of " + std::to_string(Vector->getNumElements()) +
           " elements, which no registers can hold";
  if (const Type *Long = findLongFloat(I))
    return describePlace(I) + (Long->getScalarType()->isDoubleTy()
                                   ? "uses double, which isn't supported"
                                   : "uses floats of more than 64 bits, which aren't supported");
  if (auto *Slot = dyn_cast<AllocaInst>(&I); Slot && !isa<ConstantInt>(Slot->getArraySize()))
    return describePlace(I) + "has an array whose size only run time knows; private memory is "
                              "divided before";
  if (auto *Slot = dyn_cast<AllocaInst>(&I))
    if (const uint64_t Bytes = Sizes.get(Slot->getAllocatedType()).Bytes;
        Bytes > Most::PrivateBytes)
      return describePlace(I) + "has a variable of " + std::to_string(Bytes) +
             " bytes; private memory isn't that large";
  if (const Value *Pointer = getLoadStorePointerOperand(&I)) {
    if (const uint64_t Bytes = getExcessiveSize(getLoadStoreType(const_cast<Instruction *>(&I)),
                                                Sizes, needsNoRegisters(I)))
      return describePlace(I) + "reads or writes " + std::to_string(Bytes) +
             " bytes at once, which takes a copy of memory";
    const unsigned Space = Pointer->getType()->getPointerAddressSpace();
    if (Space > AddressSpace::SRV && !isNamedAddressSpace(Space))
      return describePlace(I) + "uses address space " + std::to_string(Space) +
             "; there are 0 to " + std::to_string(AddressSpace::SRV);
  }
  if (getIntrinsicID(&I) == Intrinsic::fma && !roundsProductsWithSums())
    return describePlace(I) +
           "calls fma, which this chip can't compute, as it rounds each product; "
           "fmuladd allows that";
  if (getIntrinsicID(&I) == Intrinsic::opencl_reqd_work_group_size)
    return checkWorkGroup(cast<CallInst>(I));
  return "";
}

/// The elements of a vector, or of an array that is read at once, when no registers can hold it.
/// Each goes to private memory and comes back.
static uint64_t countSpilledElements(const Instruction &I, TypeSizes &Sizes) {
  constexpr uint64_t HeldElements = 64;
  uint64_t Elements = 0;
  if (auto *Vector = dyn_cast<FixedVectorType>(I.getType()))
    Elements = Vector->getNumElements();
  else if (isa<LoadInst>(I) && I.getType()->isAggregateType())
    Elements = Sizes.get(I.getType()).Elements;
  if (Elements > HeldElements && Sizes.get(I.getType()).Bytes > MostBytesInRows &&
      needsNoRegisters(I))
    return 0;
  return Elements > HeldElements ? Elements : 0;
}

/// Registers hold a structure that is passed to a kernel if each member takes one full or one half
/// register, or is alone.
static bool isPassedInRegisters(const Argument &A, const DataLayout &DL) {
  auto *Structure = dyn_cast<StructType>(A.getType());
  if (!Structure || A.use_empty())
    return !A.getType()->isArrayTy();
  if (Structure->getNumElements() == 0)
    return false;
  const uint64_t Bytes = DL.getTypeStoreSize(Structure->getElementType(0));
  const bool IsAlone = Structure->getNumElements() == 1;
  return none_of(Structure->elements(), [&](Type *Member) {
    return Member->isAggregateType() ||
           (!IsAlone && (Member->isVectorTy() || DL.getTypeStoreSize(Member) != Bytes ||
                         (Bytes != 2 && Bytes != 4)));
  });
}

static std::string checkArgument(const Argument &A, TypeSizes &Sizes) {
  const Function &F = *A.getParent();
  auto Start = [&] { return "'" + F.getName().str() + "' has an argument "; };
  if (const uint64_t Bytes = getExcessiveSize(A.getType(), Sizes))
    return Start() + "of " + std::to_string(Bytes) + " bytes, which no registers can hold";
  if (!isPassedInRegisters(A, F.getParent()->getDataLayout()) && isKernel(F))
    return Start() + "that is an array or a structure of other than equally large numbers; kernels "
                   "get the address of those, with the attribute byval";
  return "";
}

std::string findImpossibleUse(const Module &M) {
  uint64_t SpilledElements = 0;
  TypeSizes Sizes(M.getDataLayout());
  for (const Function &F : M) {
    if (F.hasLocalLinkage() && F.use_empty())
      continue; // it is left out
    for (const Argument &A : F.args())
      if (std::string Problem = checkArgument(A, Sizes); !Problem.empty())
        return Problem;
    for (const Instruction &I : instructions(F)) {
      if (std::string Problem = checkInstruction(I, Sizes); !Problem.empty())
        return Problem;
      SpilledElements += countSpilledElements(I, Sizes);
      if (SpilledElements > Most::SpilledElements)
        return describePlace(I) +
               "is too large: its vectors and the arrays that it reads at once "
               "have more than " +
               std::to_string(Most::SpilledElements) + " elements, which no registers can hold";
    }
  }
  return "";
}

std::string findModuleProblem(const Module &M) {
  if (all_of(M, [](const Function &F) { return F.isDeclaration(); }))
    return "there is no function in it to compile";
  const unsigned Language = getShaderKind(&M);
  if (Language == ShaderLanguage::None)
    return "the module doesn't say what kind of shader it is: it needs a constant "
           "@__tessaly_gShaderLang, as the files in examples/ have";
  if (Language > ShaderLanguage::None)
    return "@__tessaly_gShaderLang names language " + std::to_string(Language) +
           "; there are 0 to 15";
  if (isOwnGraphicsModule(&M) && !M.getNamedMetadata(ModuleName::ConstantStoreLimits))
    return "the module doesn't say how many constant registers the shader may use: it needs a list "
           "!zgpu.constant_store.limits, as the files in examples/ have";
  if (isKernelModule(&M) && none_of(M, [](const Function &F) { return isKernel(F); }))
    return "the module has no kernel: a function needs the attribute \"kernel\"";
  return "";
}

} // namespace zgpu
