//===- WorkingAttributes.cpp - How LLVM's passes see our intrinsics -------===//
//
// The catalogue says `readnone` of a ballot, and LLVM would merge two equal ones
// from both arms of a branch, where they have different results. While LLVM's passes
// run, declarations and calls bear other attributes:
//
//   exchange between fibers     stays where it is; loads and stores pass it
//   `ttu`, barriers             stay where they are, and no memory access passes
//   texture samples             those that find their level by a derivative stay, loads and stores
//                               pass them; equal others are merged
//   texel fetches               those from images stay on their side of a write
//   cheap and harmless calls    may run where the program wouldn't run them; reads of a buffer that
//                               the program chooses aren't: its number can be wrong there
//   stores                      come to an end, so that loops with them can be counted
//
// `convergent` alone isn't enough: only `nomerge` keeps calls in two branches apart.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Generic/WorkingAttributes.h"
#include "Analysis/GpuPredicates.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static bool isBarrier(unsigned ID) {
  return ID == Intrinsic::tessaly_barrier || ID == Intrinsic::zgpu_work_group_barrier ||
         ID == Intrinsic::zgpu_sub_group_barrier;
}

/// Samples whose calls differ: operand 4 says whether the level comes from a derivative.
static bool isSample(unsigned ID) {
  return ID == Intrinsic::zgpu_fsample || ID == Intrinsic::zgpu_fsample16_packed;
}

static void add(Function &F, std::initializer_list<Attribute::AttrKind> Kinds) {
  AttrBuilder Attributes(F.getContext());
  for (Attribute::AttrKind Kind : Kinds)
    Attributes.addAttribute(Kind);
  F.addFnAttrs(Attributes);
}

static void remove(Function &F, std::initializer_list<Attribute::AttrKind> Kinds) {
  AttributeMask Attributes;
  for (Attribute::AttrKind Kind : Kinds)
    Attributes.addAttribute(Kind);
  F.removeFnAttrs(Attributes);
}

static void markSamples(Function &F) {
  // With `readonly` here, derivative samples would sink into branches.
  remove(F, {Attribute::ReadOnly, Attribute::ReadNone});
  add(F, {Attribute::WillReturn});
  LLVMContext &Context = F.getContext();
  AttrBuilder Derivative(Context), Plain(Context);
  for (Attribute::AttrKind Kind :
       {Attribute::Convergent, Attribute::NoMerge, Attribute::InaccessibleMemOnly})
    Derivative.addAttribute(Kind);
  Plain.addAttribute(Attribute::ReadOnly);
  for (User *U : F.users())
    if (auto *Call = dyn_cast<CallBase>(U))
      Call->setAttributes(Call->getAttributes().addFnAttributes(
          Context, isDerivativeIntrinsicCall(Call) ? Derivative : Plain));
}

static void unmarkSamples(Function &F) {
  AttributeMask Marks;
  for (Attribute::AttrKind Kind : {Attribute::Convergent, Attribute::NoMerge,
                                   Attribute::InaccessibleMemOnly, Attribute::ReadOnly})
    Marks.addAttribute(Kind);
  for (User *U : F.users())
    if (auto *Call = dyn_cast<CallBase>(U))
      Call->removeFnAttrs(Marks);
}

/// Textures don't change while a shader runs, but images do.
static void markFetches(Function &F) {
  remove(F, {Attribute::ReadNone});
  add(F, {Attribute::ReadOnly});
  for (User *U : F.users())
    if (auto *Call = dyn_cast<CallBase>(U); Call && !readsImageAsTexture(Call))
      Call->addFnAttr(Attribute::ReadNone);
}

static void unmarkFetches(Function &F) {
  for (User *U : F.users())
    if (auto *Call = dyn_cast<CallBase>(U))
      Call->removeFnAttr(Attribute::ReadNone);
}

static bool choosesBuffer(const User *Load) {
  constexpr unsigned Buffer = 2;
  return !isa<Constant>(Load->getOperand(Buffer));
}

void setWorkingAttributes(Module &M) {
  auto AreAllResourcesBound = [&] { return !M.getModuleFlag(ModuleName::NotAllResourcesBound); };
  for (Function &F : M) {
    const unsigned ID = getIntrinsicID(F);
    if (!Intrinsic::isGpuIntrinsic(ID))
      continue;

    F.setAttributes(Intrinsic::getAttributes(M.getContext(), ID, F.getFunctionType()));
    if (ID == Intrinsic::zgpu_isample)
      markFetches(F);
    if (isSample(ID)) {
      markSamples(F);
    } else if (ID == Intrinsic::zgpu_ttu || isBarrier(ID)) {
      add(F, {Attribute::Convergent, Attribute::NoMerge});
    } else if (Intrinsic::hasTrait(ID, Intrinsic::Subgroup) ||
               Intrinsic::hasTrait(ID, Intrinsic::Derivative)) {
      remove(F, {Attribute::ReadNone, Attribute::ReadOnly});
      add(F, {Attribute::InaccessibleMemOnly, Attribute::Convergent, Attribute::NoMerge,
              Attribute::WillReturn, Attribute::NoFree});
    } else if (Intrinsic::hasTrait(ID, Intrinsic::Speculatable) ||
               (Intrinsic::hasTrait(ID, Intrinsic::SpeculatableIfBound) && AreAllResourcesBound() &&
                none_of(F.users(), choosesBuffer))) {
      add(F, {Attribute::Speculatable, Attribute::WillReturn});
    } else if (ID == Intrinsic::zgpu_store_uav || ID == Intrinsic::zgpu_image_store) {
      add(F, {Attribute::WillReturn});
    }
  }
}

void restoreCatalogueAttributes(Module &M) {
  for (Function &F : M) {
    const unsigned ID = getIntrinsicID(F);
    if (!Intrinsic::isGpuIntrinsic(ID))
      continue;
    F.setAttributes(Intrinsic::getAttributes(M.getContext(), ID, F.getFunctionType()));
    if (isSample(ID))
      unmarkSamples(F);
    else if (ID == Intrinsic::zgpu_isample)
      unmarkFetches(F);
  }
}

} // namespace zgpu
