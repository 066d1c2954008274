//===- ResourceUsage.cpp - Which descriptors an instruction may touch -------===//

#include "Foundation/ResourceUsage.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Metadata.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static constexpr StringLiteral Mark = ModuleName::ResourceUsage;

/// The fields in the order of a node's operands. In memory the stride stands elsewhere.
static constexpr uint32_t ResourceUsage::*const Fields[] = {
    &ResourceUsage::bindlessIndex,    &ResourceUsage::descriptorSetOffset,
    &ResourceUsage::samplerSetOffset, &ResourceUsage::descriptorCount,
    &ResourceUsage::readwriteMask,    &ResourceUsage::slotType,
    &ResourceUsage::elementType,      &ResourceUsage::descriptorStride,
    &ResourceUsage::bindingAttribute};

// Builds two levels: an outer node with one operand for each record, and in it nodes of nine i32
// constants in the order of Fields. The stride, for instance, is operand 7 although it is the
// third member of the struct. Readers rely on that order, so a change to Fields changes the
// format.
void setResourceUsageMetadata(Instruction &I, ArrayRef<ResourceUsage> Usage) {
  if (Usage.empty())
    return;
  LLVMContext &Context = I.getContext();
  Type *Int32 = Type::getInt32Ty(Context);
  auto GetNumber = [&](uint32_t N) { return ConstantAsMetadata::get(ConstantInt::get(Int32, N)); };
  Metadata *const Zero = GetNumber(0); // as most words are
  SmallVector<Metadata *, 4> Nodes;
  for (const ResourceUsage &Record : Usage) {
    SmallVector<Metadata *, array_lengthof(Fields)> Words;
    for (auto Field : Fields)
      Words.push_back(Record.*Field ? GetNumber(Record.*Field) : Zero);
    Nodes.push_back(MDNode::get(Context, Words));
  }
  I.setMetadata(Mark, MDNode::get(Context, Nodes));
}

// All or nothing: one bad node or word drops the records already read too, so a caller never works
// with half a list. Operands beyond the nine known ones are ignored.
SmallVector<ResourceUsage, 1> getResourceUsageMetadata(const Instruction &I) {
  SmallVector<ResourceUsage, 1> Usage;
  const MDNode *List = I.getMetadata(Mark);
  if (!List)
    return Usage;
  for (const MDOperand &Operand : List->operands()) {
    auto *Node = dyn_cast_or_null<MDNode>(Operand.get());
    if (!Node || Node->getNumOperands() < array_lengthof(Fields))
      return {};
    ResourceUsage &Record = Usage.emplace_back();
    for (unsigned I = 0; I < array_lengthof(Fields); ++I) {
      auto *Word = mdconst::dyn_extract_or_null<ConstantInt>(Node->getOperand(I));
      if (!Word)
        return {};
      Record.*Fields[I] = uint32_t(Word->getZExtValue());
    }
  }
  return Usage;
}

// Goes through the records instead of sharing the node. A broken mark on Source therefore reads as
// none: Destination keeps the mark it had, and the result is false.
bool copyResourceUsageMetadata(const Instruction &Source, Instruction &Destination) {
  // Without a location in Source, the one that Destination already has stays.
  if (Source.getDebugLoc())
    Destination.setDebugLoc(Source.getDebugLoc());
  SmallVector<ResourceUsage, 1> Usage = getResourceUsageMetadata(Source);
  setResourceUsageMetadata(Destination, Usage);
  return !Usage.empty();
}

//===----------------------------------------------------------------------===//
// Marks that were lost
//===----------------------------------------------------------------------===//

namespace {

/// Where a call says which resource it touches; null for the number of one that it chooses.
struct NamedResource {
  const ConstantInt *Set = nullptr, *Slot = nullptr;
};

} // namespace

// None means that the call is of no kind handled here. A result with null members means that the
// kind is known but the set or slot is computed at run time.
static Optional<NamedResource> getNamedResource(const CallInst &Call) {
  auto Number = [&](unsigned Operand) {
    return dyn_cast<ConstantInt>(Call.getArgOperand(Operand));
  };
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_atomic64_op_uav:
  case Intrinsic::zgpu_atomic_op_uav:
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_scalar_ldc:
  case Intrinsic::zgpu_store_uav:
  case Intrinsic::zgpu_texture_getbuf:
  case Intrinsic::zgpu_texture_getinfo:
  case Intrinsic::zgpu_texture_getpos:
  case Intrinsic::zgpu_texture_getsize:
  case Intrinsic::zgpu_uav_resfmt:
  case Intrinsic::zgpu_uav_resinfo:
    return NamedResource{Number(1), Number(2)};
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_texture_getlod: {
    auto *Slots = dyn_cast<Constant>(Call.getArgOperand(3)); // of the texture and the sampler
    // The texture's slot is element 0 of a constant vector. If the vector is not constant, the
    // slot stays null and later matches any record of the right set.
    if (Slots && Slots->getType()->isVectorTy())
      Slots = Slots->getAggregateElement(0u);
    return NamedResource{Number(1), dyn_cast_or_null<ConstantInt>(Slots)};
  }
  default:
    return None;
  }
}

// LLVM keeps one metadata object for each constant in a context, so findListedUsage can compare
// kinds by pointer.
static ConstantAsMetadata *getKind(const CallInst &Call) {
  return ConstantAsMetadata::get(
      ConstantInt::get(Type::getInt32Ty(Call.getContext()), getIntrinsicID(&Call)));
}

// Each entry pairs the intrinsic's number with the whole mark of a call. Has to run while the
// calls still have their marks, since a call without one adds nothing.
void listResourceUsage(Module &M) {
  SmallDenseSet<const MDNode *, 16> Listed;
  NamedMDNode *List = nullptr;
  for (const Function &F : M)
    for (const Instruction &I : instructions(F)) {
      auto *Call = dyn_cast<CallInst>(&I);
      MDNode *Usage = Call ? Call->getMetadata(Mark) : nullptr;
      if (!Usage || !getNamedResource(*Call))
        continue;
      MDNode *Node = MDNode::get(M.getContext(), {getKind(*Call), Usage});
      // Equal nodes are one object in a context, so the pointer is enough to find repeats: two
      // loads with the same mark give one entry.
      if (!Listed.insert(Node).second)
        continue;
      if (!List)
        List = M.getOrInsertNamedMetadata(ModuleName::ListedResourceUsage);
      List->addOperand(Node);
    }
}

/// Does the record of a resource stand for the one that a call names?
static bool describes(const MDNode &Record, const NamedResource &Named) {
  // A missing word or one that is no integer counts as 0 here, whereas getResourceUsageMetadata
  // gives up the whole mark.
  auto Get = [&Record](uint32_t ResourceUsage::*Field) -> uint64_t {
    const unsigned Place = find(Fields, Field) - Fields;
    auto *Word = Place < Record.getNumOperands()
                     ? mdconst::dyn_extract_or_null<ConstantInt>(Record.getOperand(Place))
                     : nullptr;
    return Word ? Word->getZExtValue() : 0;
  };
  // Count and stride of 0 count as 1, and 64 bits keep the product from overflowing.
  const uint64_t Size = std::max<uint64_t>(Get(&ResourceUsage::descriptorCount), 1) *
                        std::max<uint64_t>(Get(&ResourceUsage::descriptorStride), 1);
  // A null set or slot matches everything. The unsigned subtraction checks both ends of the range
  // at once: with offset 4, count 3 and stride 2 the size is 6, so slots 4 to 9 match. Slot 10
  // gives 6, which is too large, and slot 3 wraps around to a huge number.
  return (!Named.Set || Named.Set->getZExtValue() == Get(&ResourceUsage::bindlessIndex)) &&
         (!Named.Slot ||
          Named.Slot->getZExtValue() - Get(&ResourceUsage::descriptorSetOffset) < Size);
}

// Gives candidates, not one answer: a call that computes both set and slot gets every listed
// record of its kind. A record that occurs in several listed marks is found once for each. The
// result points to the nodes of the list itself.
SmallVector<const MDNode *, 2> findListedUsage(const CallInst &Call) {
  SmallVector<const MDNode *, 2> Found;
  const NamedMDNode *List = Call.getModule()->getNamedMetadata(ModuleName::ListedResourceUsage);
  const Optional<NamedResource> Named = List ? getNamedResource(Call) : None;
  if (!Named)
    return Found;
  for (const MDNode *Node : List->operands()) {
    // The kind must agree as well, so a load never picks up a record that was listed only for
    // stores.
    auto *Usage = Node->getNumOperands() == 2 && Node->getOperand(0) == getKind(Call)
                      ? dyn_cast_or_null<MDNode>(Node->getOperand(1))
                      : nullptr;
    if (!Usage)
      continue;
    for (const MDOperand &Operand : Usage->operands())
      if (auto *Record = dyn_cast_or_null<MDNode>(Operand); Record && describes(*Record, *Named))
        Found.push_back(Record);
  }
  return Found;
}

} // namespace zgpu
