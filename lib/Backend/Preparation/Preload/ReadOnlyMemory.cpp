//===- ReadOnlyMemory.cpp - Global memory that nobody writes --------------===//
//
//   %v = load.readonly.memory(%base, 16, 0, 16)      =>
//
//        ldgk(slot 64, @ldgk_c64_c67, %base, 16, 0, 1 row)        in the preamble
//        global.iget.reg(@ldgk_c64_c67, component)                for each component that is read
//
// A load that can't move becomes an ordinary one, and says that it reads what nobody writes.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Preload/Preamble.h"
#include "Backend/Preparation/Preload/Steps.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ResourceUsage.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

namespace zgpu {

namespace {

/// The operands of a load, checked.
struct ReadOnlyLoad {
  explicit ReadOnlyLoad(CallInst &Call)
      : Call(Call), Base(dyn_cast<Instruction>(Call.getArgOperand(0))),
        Index(dyn_cast<ConstantInt>(Call.getArgOperand(1))) {
    auto *AddrStartOffsetCI = dyn_cast<ConstantInt>(Call.getArgOperand(2));
    assert(Call.getType()->isVectorTy() && "Ty->isVectorTy()");
    assert(Base && AddrStartOffsetCI && "BaseAddrI && AddrStartOffsetCI");
    assert(Base->getType()->isPointerTy() &&
           Base->getType()->getPointerAddressSpace() == AddressSpace::Global && "must be global*");
    Offset = AddrStartOffsetCI->getZExtValue() + (Index ? Index->getZExtValue() : 0);
  }

  unsigned getNumComponents() const {
    return cast<FixedVectorType>(Call.getType())->getNumElements();
  }

  CallInst &Call;
  Instruction *Base;
  const ConstantInt *Index;
  uint32_t Offset; ///< in bytes, without an index that the shader computes
};

/// A load that moves into constant registers.
struct Blob {
  CallInst *Load;
  Instruction *BaseAddr;
  unsigned GroupId; ///< numbers the base
  uint32_t StartOffset;
  unsigned Rows;
};

class ReadOnlyMemory {
public:
  explicit ReadOnlyMemory(PreloadState &State) : State(State) {}

  void run() {
    State.Cursor.alignTo(State.Unit / RowComponents);
    uint64_t End = State.Cursor.next;
    std::vector<Blob> Blobs;
    for (CallInst *Call : State.ReadOnlyLoads) {
      const ReadOnlyLoad Load(*Call);
      const unsigned Rows = divideCeil(Load.getNumComponents(), RowComponents);
      if (!canMove(Load) || End + Rows * RowComponents >= State.ConstLimit) {
        lower(Load);
        continue;
      }
      End += Rows * RowComponents;
      Blobs.push_back({Call, Load.Base, State.getValueNumber(Load.Base), Load.Offset, Rows});
    }
    State.ReadOnlyLoads.clear();
    llvm::stable_sort(Blobs, [](const Blob &A, const Blob &B) {
      return std::tie(A.GroupId, A.StartOffset) < std::tie(B.GroupId, B.StartOffset);
    });
    for (const Blob &B : Blobs)
      move(B);
  }

private:
  bool canMove(const ReadOnlyLoad &Load) const {
    constexpr uint32_t FirstFarOffset = 4096;
    return Load.Index && Load.Offset < FirstFarOffset && Load.Offset % 4 == 0 &&
           !Load.Call.getMetadata(ModuleName::PotentiallyUnboundResourceUsage) &&
           State.Uniformity->isPerShaderUniform(Load.Base) && !isa<PHINode>(Load.Base) &&
           !dependsOnPhi(*Load.Base) && all_of(Load.Call.users(), [](const User *U) {
             auto *Extract = dyn_cast<ExtractElementInst>(U);
             return (Extract && isa<ConstantInt>(Extract->getIndexOperand())) ||
                    isa<ShuffleVectorInst>(U);
           });
  }

  static bool dependsOnPhi(const Instruction &From) {
    SmallVector<const Instruction *, 8> Worklist{&From};
    SmallPtrSet<const Instruction *, 8> Visited{&From};
    while (!Worklist.empty()) {
      const Instruction *I = Worklist.pop_back_val();
      if (isa<PHINode>(I))
        return true;
      for (const Value *Operand : I->operands())
        if (auto *Def = dyn_cast<Instruction>(Operand); Def && Visited.insert(Def).second)
          Worklist.push_back(Def);
    }
    return false;
  }

  void lower(const ReadOnlyLoad &Load) {
    CallInst &Call = Load.Call;
    IRBuilder<> Builder(&Call);
    Instruction *New;
    if (Load.Index && Load.Offset % 4 == 0) {
      // These count components, or bytes where the base can be a constant register.
      const bool CountsBytes = State.Options.EnableLoonplusLDGASTGA;
      const unsigned ID =
          Call.getType()->isIntOrIntVectorTy() ? Intrinsic::zgpu_uldga : Intrinsic::zgpu_fldga;
      New = Builder.CreateCall(
          Intrinsic::getDeclaration(&State.M, ID, {Call.getType(), Load.Base->getType()}),
          {Load.Base, State.getInt(CountsBytes ? Load.Offset : Load.Offset / 4),
           State.getInt(!CountsBytes), State.getInt(0)});
    } else {
      Value *Offset = State.getInt(Load.Offset);
      if (!Load.Index)
        Offset = Builder.CreateAdd(Call.getArgOperand(1), Offset);
      Value *Bytes = Builder.CreateBitCast(Load.Base, Builder.getInt8PtrTy(AddressSpace::Global));
      Value *Address = Builder.CreateGEP(Builder.getInt8Ty(), Bytes, Offset);
      New = Builder.CreateAlignedLoad(
          Call.getType(),
          Builder.CreateBitCast(Address, Call.getType()->getPointerTo(AddressSpace::Global)),
          Align(4));
    }
    if (!State.IsComputeKind)
      State.Uniformity->copyUniformity(New, Load.Index ? cast<Value>(Load.Base) : &Call);
    copyResourceUsageMetadata(Call, *New);
    State.mark(*New, ModuleName::ReadOnlyGlobalUniformLoad);
    Call.replaceAllUsesWith(New);
    State.erase(Call);
  }

  void move(const Blob &B) {
    Type *I32 = State.getInt(0)->getType();
    GlobalVariable *Registers =
        createPreambleConstant(State, FixedVectorType::get(I32, B.Rows * RowComponents), "ldgk");
    const unsigned First = State.Cursor.last;
    Function *Callee = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_ldgk,
                                                 {Registers->getType(), B.BaseAddr->getType()});
    CallInst *Copy = CallInst::Create(Callee, {State.getInt(First), Registers, B.BaseAddr,
                                               State.getInt(B.StartOffset), State.getInt(0),
                                               State.getInt(B.Rows)});
    setResourceUsageMetadata(*Copy, getResourceUsageMetadata(*B.Load));
    Copy->insertAfter(B.BaseAddr);
    State.setPerShaderUniform(*Copy);
    State.PreambleInserts.insert(Copy);

    Type *Element = B.Load->getType()->getScalarType();
    // Selection takes longer numbers for places that are known at run time only.
    auto Read = [&](uint64_t Component, Instruction &Place) {
      return createConstantRead(State, *Registers, Element, *State.getInt(Component), /*Count=*/1,
                                Place);
    };
    for (User *U : make_early_inc_range(B.Load->users())) {
      auto *Use = cast<Instruction>(U);
      if (auto *Extract = dyn_cast<ExtractElementInst>(Use)) {
        Extract->replaceAllUsesWith(
            Read(cast<ConstantInt>(Extract->getIndexOperand())->getZExtValue(), *Extract));
        State.erase(*Extract);
        continue;
      }
      assert(isa<ShuffleVectorInst>(Use) &&
             "isa<ExtractElementInst>(Use) || isa<ShuffleVectorInst>(Use)");
      Value *Vector = UndefValue::get(B.Load->getType());
      for (unsigned I = 0, E = cast<FixedVectorType>(B.Load->getType())->getNumElements(); I != E;
           ++I)
        Vector = InsertElementInst::Create(Vector, Read(I, *Use), State.getInt(I), "", Use);
      Use->replaceUsesOfWith(B.Load, Vector);
    }
    State.erase(*B.Load);
  }

  PreloadState &State;
};

} // namespace

void loadReadOnlyMemory(PreloadState &State) {
  if (!State.ReadOnlyLoads.empty())
    ReadOnlyMemory(State).run();
}

} // namespace zgpu
