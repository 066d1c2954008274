//===- PointerQueries.cpp - Pointers that may point into several buffers ----===//

#include "Program/NamedPointers/PointerQueries.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ResourceUsage.h"

using namespace llvm;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

// Must name the same intrinsics as getAnswer handles, where any other one runs into
// llvm_unreachable.
bool PointerQueries::isQuery(const Instruction *I) {
  switch (zgpu::getIntrinsicID(I)) {
  case Intrinsic::zgpu_vkptr_cast_to_workgroup:
  case Intrinsic::zgpu_vkptr_get_base_address:
  case Intrinsic::zgpu_vkptr_get_binding_set:
  case Intrinsic::zgpu_vkptr_get_bindless_offset:
  case Intrinsic::zgpu_vkptr_get_offset:
  case Intrinsic::zgpu_vkptr_get_ssbo_offset:
  case Intrinsic::zgpu_vkptr_get_stride:
    return true;
  default:
    return false;
  }
}

/// Visits what the shader builds from a pointer, and what it builds from that as long as Visit
/// returns true.
static void forEachResult(Instruction *Query, function_ref<bool(Instruction *)> Visit) {
  // The walk starts with Query itself, so Visit sees it too and must return true for it to get any
  // further.
  SmallVector<Instruction *, 16> Work = {Query};
  SmallPtrSet<Instruction *, 16> Seen;
  while (!Work.empty()) {
    Instruction *I = Work.pop_back_val();
    // Seen ends the walk in loops of phis and keeps Visit from handling an instruction twice when
    // several paths lead to it. A false from Visit stops only the path through this instruction.
    if (Seen.insert(I).second && Visit(I))
      for (User *U : I->users())
        Work.push_back(cast<Instruction>(U));
  }
}

/// The accesses that the shader builds from a pointer say whether the buffer is a descriptor. Only
/// now it is known.
void PointerQueries::setDescriptorFlag(Instruction *Query) {
  forEachResult(Query, [&](Instruction *I) {
    const unsigned ID = zgpu::getIntrinsicID(I);
    // Replaces bit 0 of the flags and keeps the others: with bindless buffers 6 becomes 7, without
    // them 7 becomes 6. Flags that aren't constant stay as they are.
    if (ID == Intrinsic::zgpu_load_uav || ID == Intrinsic::zgpu_store_uav)
      if (auto *Flags = dyn_cast<ConstantInt>(I->getOperand(0)))
        I->setOperand(0, ConstantInt::get(Flags->getType(), (Flags->getZExtValue() & ~1ull) |
                                                                uint64_t(State.HasBindlessUAV)));
    return true;
  });
}

/// A pointer may lead into several buffers, and the driver must know of each that an access can
/// reach.
void PointerQueries::recordUsage(CallInst *Query, GlobalVariable *Buffer, Value *Binding) const {
  const Value *Block = Blocks.getBlockIndex(Query);
  forEachResult(Query, [&](Instruction *I) {
    const unsigned ID = zgpu::getIntrinsicID(I);
    const bool Reads = ID == Intrinsic::zgpu_load_uav || ID == Intrinsic::zgpu_uav_resinfo;
    // Address arithmetic, phis and selects are passed through on the way to the accesses.
    if (!Reads && ID != Intrinsic::zgpu_store_uav && !Intrinsic::hasTrait(ID, Intrinsic::Atomic))
      return true;
    // An access behind a phi or select can be reached from queries for several buffers. What
    // earlier ones have recorded is set aside, and joined with the new record below, so that no
    // buffer gets lost.
    SmallVector<zgpu::ResourceUsage, 1> Usage = zgpu::getResourceUsageMetadata(*I);
    I->setMetadata(ModuleName::ResourceUsage, nullptr);
    // Only a block index that isn't constant counts as dynamic. Atomics are recorded with 2 like
    // stores, as they write too.
    Resources.recordResourceUsage(Buffer, Resources.getDescriptorSet(Buffer),
                                  Block && !isa<ConstantInt>(Block), I, Reads ? 1 : 2, Binding);
    Usage.append(zgpu::getResourceUsageMetadata(*I));
    zgpu::setResourceUsageMetadata(*I, Usage);
    // What follows a load is built from its data and no longer from the pointer, so the walk ends
    // here.
    return false;
  });
}

Value *PointerQueries::castToWorkGroup(CallInst *Query, IRBuilder<> &Builder) {
  Value *Pointer = Query->getArgOperand(0);
  if (isa<UndefValue>(Pointer)) // on a way that nobody takes
    return UndefValue::get(Query->getType());
  GlobalVariable *GV = State.getBase(Pointer);
  assert(GV && "Named Variable not found");
  std::optional<uint32_t> Offset = Shared.getLocalOffset(GV);
  bool inLocalMem = Offset.has_value();
  assert(inLocalMem && "fail to put GV into local memory");
  // The variable's place in local memory goes into the constant part of the address: at offset 16,
  // byte 4 * %i + 4 of the variable becomes 4 * %i + 20.
  zgpu::AddressTerms Address = zgpu::decomposeAddressTerms(Pointer, State.DL);
  Address.Offset += *Offset;
  Value *Sum = zgpu::emitAddressOffset(Builder, Address);
  // Added separately, since it is a value of the running shader and not a constant; null means
  // that there is none.
  if (Value *PackedBase = Shared.getPackedLocalBase())
    Sum = Builder.CreateAdd(Sum, PackedBase);
  return Builder.CreateIntToPtr(Sum, Query->getType());
}

Value *PointerQueries::getAnswer(CallInst *Query, IRBuilder<> &Builder) {
  unsigned ID = zgpu::getIntrinsicID(Query);
  // castToWorkGroup handles undefined pointers itself, and the base address is zero for any
  // pointer, so neither needs the checks below.
  if (ID == Intrinsic::zgpu_vkptr_cast_to_workgroup)
    return castToWorkGroup(Query, Builder);
  if (ID == Intrinsic::zgpu_vkptr_get_base_address)
    return Constant::getNullValue(Query->getType());

  Value *Pointer = Query->getArgOperand(0);
  if (auto *Cast = dyn_cast<BitCastInst>(Pointer))
    Pointer = Cast->getOperand(0);
  GlobalVariable *Buffer = State.getBase(Pointer);
  // A null or undefined pointer without a variable has no place to report. Other pointers without
  // one go on: their binding set is ~0u and their stride 1, while a bindless offset requires a
  // variable.
  if (!Buffer && isa<ConstantPointerNull, UndefValue>(Pointer))
    return UndefValue::get(Query->getType());

  switch (ID) {
  case Intrinsic::zgpu_vkptr_get_binding_set:
    // Done for this query alone, whose result leads to the accesses that carry the flag.
    setDescriptorFlag(Query);
    return Builder.getInt32(Buffer ? Resources.getDescriptorSet(Buffer) : ~0u);
  case Intrinsic::zgpu_vkptr_get_bindless_offset: {
    assert(Buffer && "Named Variable not found");
    Descriptor Main = Resources.getDescriptorInfo(Buffer);
    // Turns the distance between blocks from bytes into descriptors: 128 bytes with descriptors of
    // 64 give 2, so block 3 behind binding 5 is descriptor 5 + 3 * 2 = 11. Without bindless
    // buffers or a known stride, blocks follow one another directly.
    uint32_t Stride =
        State.HasBindlessUAV && Main.StrideInBytes ? Main.StrideInBytes / State.UAVDescSize : 1;
    Value *Binding =
        getDescriptorOfBlock(Builder, Main.Binding, Blocks.getBlockIndex(Query), Stride);
    recordUsage(Query, Buffer, Binding);
    return Binding;
  }
  case Intrinsic::zgpu_vkptr_get_offset: // to the byte, for data that is shorter than a word
    return zgpu::emitAddressOffset(Builder, zgpu::decomposeAddressTerms(Pointer, State.DL));
  case Intrinsic::zgpu_vkptr_get_ssbo_offset:
    // The same address in words: byte 4 * %i + 8 becomes %i + 2.
    return zgpu::emitAddressInUnits(Builder, zgpu::decomposeAddressTerms(Pointer, State.DL), 2);
  case Intrinsic::zgpu_vkptr_get_stride:
    // The first record of the buffer decides. Without one, or without a number in it, the stride
    // is 1.
    if (const NamedMDNode *Strides = State.M.getNamedMetadata(ModuleName::VkptrStride))
      for (const MDNode *Node : Strides->operands())
        if (Buffer && zgpu::getConstantOperand(Node, 0) == Buffer)
          return Builder.getInt32(zgpu::getIntOperand(Node, 1).value_or(1));
    return Builder.getInt32(1);
  default:
    llvm_unreachable("not a query for a part of a pointer");
  }
}

void PointerQueries::lower(CallInst *Query) {
  IRBuilder<> Builder(Query);
  // getAnswer has to finish before replace moves the uses of Query to the answer:
  // setDescriptorFlag and recordUsage find the accesses through those uses.
  State.replace(Query, getAnswer(Query, Builder));
}

} // namespace zcc
