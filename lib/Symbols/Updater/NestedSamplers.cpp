//===- NestedSamplers.cpp - Samplers in structures --------------------------===//
//
// A front end puts the samplers of a structure into one array. Of a large structure a
// stage may read few, and only these take slots:
//
//   uniform Material { sampler2D colour, normals; } m[12];
//
//   m[3].normals     @"m$nestedSamplers"[7] of 24   =>   [0] of 1
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/ADT/BitVector.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

static StringRef getStructureName(const GL_SYMBOL &Array) {
  StringRef Name = Array.getName();
  return Name.consume_back(NestedSamplersSuffix) ? Name : StringRef();
}

/// Questions of the shader for the places of an array's elements.
static SmallVector<CallInst *, 8> collectQueries(const Module &M, const GL_SYMBOL &Array) {
  SmallVector<CallInst *, 8> Queries;
  const GlobalVariable *Global = M.getNamedGlobal(Array.getName());
  for (const Function &F : M)
    if (Global && getIntrinsicID(F) == Intrinsic::zgpu_get_sym_loc_by_enum)
      for (const User *U : F.users())
        if (U->getOperand(0)->stripPointerCasts() == Global)
          Queries.push_back(const_cast<CallInst *>(cast<CallInst>(U)));
  return Queries;
}

/// Those that lie in the array, in the order of their slots.
static SmallVector<NestedSampler, 8> findMembers(const GL_SYMBOL &Array,
                                                 MutableArrayRef<GL_SYMBOL> Members) {
  SmallVector<NestedSampler, 8> Found;
  for (GL_SYMBOL &Member : Members) {
    StringRef Path = Member.getName();
    if (DriverType::isSampler(Member.dataType) && Path.consume_front(getStructureName(Array)) &&
        (Path.startswith(".") || Path.startswith("[")))
      Found.push_back({&Member, uint8_t(Member.samplerSlot - Array.samplerSlot)});
  }
  return Found;
}

/// The elements that the stage reads. A member that is an array stays whole, as the driver knows
/// only where it begins. All are read when the GPU chooses one.
static BitVector findReadElements(const Module &M, const GL_SYMBOL &Array,
                                  ArrayRef<NestedSampler> Members) {
  constexpr uint32_t MostMembers = 256; // whose slots are numbers of 8 bits
  const uint32_t Count = Array.getSlotCount();
  BitVector Read(Count);
  for (const CallInst *Query : collectQueries(M, Array)) {
    const auto *Element = dyn_cast<ConstantInt>(Query->getArgOperand(1));
    if (!Element || Count > MostMembers)
      return BitVector(Count, true);
    if (Element->getValue().ult(Count)) // others stand in code that never runs
      Read.set(Element->getZExtValue());
  }
  for (const NestedSampler &Member : Members) {
    const uint32_t End = std::min(Member.Element + Member.Symbol->getSlotCount(), Count);
    if (Member.Element < End && Read.find_first_in(Member.Element, End) != -1)
      Read.set(Member.Element, End);
  }
  return Read;
}

uint32_t countReadSamplers(const Module &M, const StageSymbolTable &Symbols,
                           const GL_SYMBOL &Sampler) {
  if (getStructureName(Sampler).empty())
    return Sampler.numLocations;
  return findReadElements(M, Sampler, findMembers(Sampler, Symbols[SymbolKind::UniformSubElement]))
      .count();
}

SmallVector<NestedSampler, 8> dropUnreadSamplers(Module &M, const StageSymbolTable &Symbols,
                                                 GL_SYMBOL &Array) {
  if (getStructureName(Array).empty())
    return {};
  SmallVector<NestedSampler, 8> Members =
      findMembers(Array, Symbols[SymbolKind::UniformSubElement]);
  const BitVector Read = findReadElements(M, Array, Members);
  if (Read.all())
    return Members;
  SmallVector<uint32_t, 16> Places; // of what is read, when it lies together
  for (uint32_t I = 0, Next = 0; I != Read.size(); ++I) {
    Places.push_back(Next);
    Next += Read.test(I);
  }
  erase_if(Members, [&](const NestedSampler &Member) {
    return Member.Element >= Read.size() || !Read.test(Member.Element);
  });
  for (NestedSampler &Member : Members)
    Member.Element = Places[Member.Element];
  for (CallInst *Query : collectQueries(M, Array)) {
    auto *Element = cast<ConstantInt>(Query->getArgOperand(1));
    const bool IsThere = Element->getValue().ult(Places.size());
    Query->setArgOperand(
        1, ConstantInt::get(Element->getType(), IsThere ? Places[Element->getZExtValue()] : 0));
  }
  Array.arraySize = Array.declaredArraySize = Array.numLocations = std::max(Read.count(), 1u);
  if (Array.numDimensions)
    Array.arrayDimensions[0] = Array.arraySize;
  return Members;
}

} // namespace zcc
