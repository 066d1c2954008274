//===- ResourceHandles.cpp - How matrices reach their memory ----------------===//

#include "Program/NamedPointers/ResourceHandles.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;
namespace AddressSpace = zgpu::AddressSpace;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

/// The first operand of a handle.
enum HandleFlag : uint32_t {
  // The values share bits, so they are joined with | and never added: a bindless read-write buffer
  // with another view gets 1 | 10 | 12 = 15.
  IsBindless = 1,
  IsReadWrite = 10,
  IsReadOnlyBuffer = 20,
  HasOtherViews = 12
};

/// The code generator may read such data through another unit.
static void markBalanceCandidate(Instruction &I) {
  constexpr uint32_t TextureOrBuffer = 2;
  LLVMContext &C = I.getContext();
  auto GetWord = [&](uint32_t Word) {
    return ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(C), Word));
  };
  I.setMetadata(ModuleName::BalanceCandidate,
                MDNode::get(C, {GetWord(TextureOrBuffer), GetWord(0)}));
  // The list stays without operands; it only tells for the whole module that some call carries the
  // mark.
  I.getModule()->getOrInsertNamedMetadata(ModuleName::HasBalanceCandidate);
}

// Each handle takes the one made before it as its last operand. The caller gets the last one, from
// which the others are reached.
CallInst *ResourceHandles::createBufferHandles(CallInst *Handle, GlobalVariable *Buffer,
                                               bool IsReadOnly) {
  IRBuilder<> Builder(Handle);
  Descriptor Main = Resources.getDescriptorInfo(Buffer);
  Value *Block = Blocks.getBlockIndex(Handle);
  assert((!Block || State.HasBindlessUAV) && "not supported");
  unsigned Space = IsReadOnly ? AddressSpace::SRV : AddressSpace::UAV;
  uint32_t Flags = uint32_t(State.HasBindlessUAV) | (IsReadOnly ? IsReadOnlyBuffer : IsReadWrite);

  CallInst *Last = nullptr;
  // Flags is read at the time of the call. The 16-bit handle is made before GetView runs and so
  // lacks HasOtherViews; once a view is found, all later handles have it, even one made from Main.
  auto Append = [&](const Descriptor &View, Type *Element) {
    // The stride counts descriptors, not bytes: 64 bytes with descriptors of 32 give 2. A stride
    // of 0 stays 0 in the handle, but the block index is then scaled by 1.
    uint32_t Stride = View.StrideInBytes / State.UAVDescSize;
    Value *Previous =
        Last ? static_cast<Value *>(Last)
             : ConstantPointerNull::get(Builder.getInt32Ty()->getPointerTo(AddressSpace::Global));
    Type *Result = Element->getPointerTo(Space);
    Function *Create = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_create_resource_handle,
                                                 {Result, Previous->getType()});
    Last = Builder.CreateCall(
        Create, {Builder.getInt32(Flags), Builder.getInt32(View.Set),
                 getDescriptorOfBlock(Builder, View.Binding, Block, std::max(Stride, 1u)),
                 Builder.getInt32(Stride), Previous});
    if (IsReadOnly)
      markBalanceCandidate(*Last);
  };
  auto GetView = [&](uint32_t Type) {
    std::optional<Descriptor> View = Resources.getAuxDescriptorInfo(Buffer, Type);
    if (View)
      Flags |= HasOtherViews;
    return View;
  };

  Append(Main, Builder.getInt16Ty());
  if (std::optional<Descriptor> Plain = GetView(AuxDescriptor::ZGLC_AUX_DESC_TYPE_PLAIN))
    Append(*Plain, Builder.getInt32Ty());
  // Without a view for bytes the main descriptor serves again, if the target has byte buffers;
  // otherwise this link is left out and the chain is shorter.
  if (std::optional<Descriptor> Bytes = GetView(AuxDescriptor::ZGLC_AUX_DESC_TYPE_8BIT_SSBO))
    Append(*Bytes, Builder.getInt8Ty());
  else if (State.HasByteBuffers)
    Append(Main, Builder.getInt8Ty());
  if (std::optional<Descriptor> Pairs =
          GetView(AuxDescriptor::ZGLC_AUX_DESC_TYPE_RAW_VEC2_ACCESS_TO_TYPED))
    Append(*Pairs, FixedVectorType::get(Builder.getInt32Ty(), 2));
  return Last;
}

CallInst *ResourceHandles::createLocalHandle(CallInst *Handle, GlobalVariable *Variable) {
  // A variable that was moved to global memory has no local offset and ends at the assertion.
  std::optional<uint32_t> LMOffset = Shared.getLocalOffset(Variable);
  assert(LMOffset && "LM Exceeds Limit");
  IRBuilder<> Builder(Handle);
  Value *Offset = Builder.getInt32(*LMOffset);
  if (Value *Base = Shared.getPackedLocalBase())
    Offset = Builder.CreateAdd(Base, Offset);
  Type *Pointer = Builder.getInt8PtrTy(AddressSpace::Local);
  Function *Create = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_create_resource_handle,
                                               {Pointer, Pointer});
  Value *Zero = Builder.getInt32(0);
  return Builder.CreateCall(Create, {Zero, Offset, Zero, Zero, UndefValue::get(Pointer)});
}

void ResourceHandles::replaceHandle(CallInst *Old, CallInst *New) {
  // A copy, because replacing a load or store changes the list of users while the loop walks it.
  SmallVector<User *, 8> Users(Old->users());
  for (User *U : Users) {
    auto *Access = dyn_cast<CallInst>(U);
    if (!Access)
      continue;
    unsigned ID = zgpu::getIntrinsicID(Access);
    bool IsLoad = ID == Intrinsic::zgpu_malu_layout_load;
    assert((IsLoad || ID == Intrinsic::zgpu_malu_layout_store) &&
           "only matrices are reached through handles");
    SmallVector<Value *, 6> Arguments(Access->args());
    Arguments[1] = New;
    // A load is overloaded on its result and then the handle, a store on the handle and then the
    // type of operand 5.
    Type *Types[] = {IsLoad ? Access->getType() : New->getType(),
                     IsLoad ? New->getType() : Arguments[5]->getType()};
    IRBuilder<> Builder(Access);
    Value *Replacement =
        Builder.CreateCall(Intrinsic::getDeclaration(&State.M, ID, Types), Arguments);
    State.replace(Access, IsLoad ? Replacement : nullptr);
  }
  State.replace(Old, nullptr);
}

// The new handle is built where the old one stands, so it comes before all loads and stores that
// are then rewritten.
void ResourceHandles::lower(CallInst *Handle, GlobalVariable *Variable, bool IsReadOnly) {
  assert((State.isBuffer(Variable) || State.isShared(Variable)) && "Not handled");
  replaceHandle(Handle, State.isBuffer(Variable) ? createBufferHandles(Handle, Variable, IsReadOnly)
                                                 : createLocalHandle(Handle, Variable));
}

} // namespace zcc
