//===- LocationQueries.cpp - The linker answers where a resource lies -----===//
//
// A front end doesn't know the slots of textures and samplers. It asks, and this step
// of the link answers:
//
//   %t = call i32 @llvm.zgpu.get.sym.loc.by.enum(i16* @image, i32 0, i32 2)
//   %s = call i32 @llvm.zgpu.get.sym.loc.by.enum(i16* @image, i32 0, i32 1)
//   %slots = call <2 x i32> @llvm.zgpu.icreate.map2(i32 %t, i32 %s)    =>    <i32 3, i32 3>
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ResourceUsage.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/Updater/LinkSteps.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

/// What a query wants to know: its third operand.
namespace LocationType {
// The values are 64 bits wide so that they compare directly with the zero-extended third operand
// of a query.
enum : uint64_t {
  VertexLayout = 0,
  SamplerSlot = 1,
  TextureSlot = 2,
  BufferSlot = 3,
  GatherSlot = 4,
  DescriptorSet = 5,
  SlotCount = 6
};
}

// Element i lies at Base + i * Stride, or at Base alone when AddsIndex is false. A braced list
// that names only the base keeps the other defaults: consecutive elements, index added, an
// ordinary slot.
struct SymbolLocation {
  uint32_t Base = 0;
  uint32_t Stride = 1; ///< from one element of an array to the next
  bool AddsIndex = true;
  bool IsDescriptor = false; ///< the place of a descriptor, not a slot
};

// Turns the size of one array element into a stride counted in descriptors. 192 bytes with
// descriptors of 64 give 3. The result is at least 1: sizes of 0 and ~0u give 1, and so does 32 /
// 64, which would round down to 0 and put all elements in one place.
uint32_t divideSize(uint32_t Bytes, uint32_t DescriptorBytes) {
  assert(DescriptorBytes && "Invalid sampler descriptor size!");
  return Bytes && Bytes != ~0u ? std::max(Bytes / DescriptorBytes, 1u) : 1;
}

} // namespace

// Only looks up the place and changes nothing, so a slot that is still to be allocated must be in
// Symbol before the call. A pair of Kind and Type without a case here ends in the unreachable at
// the bottom.
static SymbolLocation computeSymbolLocation(const ModuleUpdaterHelper &Updater,
                                            const GL_SYMBOL &Symbol, uint32_t Kind, uint64_t Type,
                                            bool IsConstantIndex) {
  const Module &M = *Updater.getModule();
  // These sizes belong to the whole module, not to the symbol: they come from named metadata,
  // which must be there before such a query is answered.
  auto FromList = [&](StringRef List) {
    uint32_t Size = 0;
    bool IsThere = readNamedMDInteger(M, List, Size);
    assert(IsThere && "Can't find builtin output size!");
    (void)IsThere;
    return SymbolLocation{Size, 1, true, false};
  };
  // A negative slot means that the symbol has none and lies among the descriptors. Slot has eight
  // bits with a sign, so it can carry 0 to 127. The stride counts only for descriptors; array
  // elements with slots follow one another directly.
  auto SlotOrDescriptor = [](int8_t Slot, uint32_t Descriptor, uint32_t Stride) {
    return Slot >= 0 ? SymbolLocation{uint32_t(Slot), 1, true, false}
                     : SymbolLocation{Descriptor, Stride, true, true};
  };

  if (Type == LocationType::VertexLayout)
    switch (Kind) {
    // Each location takes 16 units, and the index is added unscaled: index 2 at location 3 gives 3
    // * 16 + 2 = 50.
    case SymbolKind::PatchInput:
    case SymbolKind::PatchOutput:
      return {uint32_t(Symbol.location) * 16};
    case SymbolKind::Output:
      return FromList(ModuleName::OutputGlPervertexSize);
    case SymbolKind::Input:
      return FromList(ModuleName::InputGlPervertexSize);
    }
  // IsDescriptor stays false even when the buffer has no slot, so the caller adds the index to
  // bindlessOffset and doesn't scale the sum.
  if (Type == LocationType::BufferSlot && Kind == SymbolKind::BufferBlock)
    return {Symbol.UAVSlot >= 0 ? uint32_t(Symbol.UAVSlot) : Symbol.bindlessOffset};
  if (Kind == SymbolKind::Unknown) {
    if (Type == LocationType::TextureSlot)
      return {Symbol.bindlessOffset, divideSize(Symbol.descriptorCount, Updater.mUAVDescSize), true,
              true};
    if (Type == LocationType::DescriptorSet)
      return {Symbol.bindingSet, 1, false, true};
  }
  if (Kind == SymbolKind::Sampler)
    switch (Type) {
    case LocationType::SamplerSlot: {
      SymbolLocation Place =
          SlotOrDescriptor(Symbol.samplerSlot, Symbol.bindlessSamplerOffset,
                           divideSize(Symbol.descriptorCount, Updater.mSamplerDescSize));
      // With an input attachment index, all elements share one sampler place, and the index of the
      // query is dropped.
      Place.AddsIndex = Symbol.inputAttachmentIndex == ~0u;
      return Place;
    }
    case LocationType::TextureSlot:
      return SlotOrDescriptor(Symbol.textureSlot, Symbol.bindlessOffset,
                              divideSize(Symbol.descriptorCount, Updater.mTextureDescSize));
    case LocationType::GatherSlot:
      return {uint32_t(Symbol.textureSlotForIntGather)};
    // For a sampler, this type yields a texture slot and not a set. It pairs with SlotCount below
    // to describe a range. With texture slot 4 and three locations, the constant index 1 gives
    // slot 5 and count 1, while an index chosen at run time gives slot 4 and count 3.
    case LocationType::DescriptorSet:
      return {uint32_t(Symbol.textureSlot), 1, IsConstantIndex, false};
    case LocationType::SlotCount:
      return {IsConstantIndex ? 1u : Symbol.numLocations, 1, false, false};
    }
  llvm_unreachable("Unexpected symbol location type");
}

/// The first of free texture slots in a row, for gathers of integers.
static uint32_t allocateTextureSlots(Module &M, uint32_t Count) {
  constexpr uint32_t MaxTextures = 128;
  GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV is Null");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  auto IsTaken = [&](uint32_t Slot) { return Info.textures[Slot / 32] >> (Slot % 32) & 1; };
  uint32_t First = 0;
  // First jumps behind each taken slot, and the loop ends once Count slots in a row were free.
  // With 0, 1 and 3 taken and Count 2, First goes from 0 to 1, 2 and 4; slots 4 and 5 are free, so
  // the result is 4.
  for (uint32_t Slot = 0; Slot < First + Count; ++Slot) {
    assert(First + Count <= MaxTextures && "Unable to allocate texture slots");
    if (IsTaken(Slot))
      First = Slot + 1;
  }
  for (uint32_t Slot = First; Slot != First + Count; ++Slot)
    Info.textures[Slot / 32] |= 1u << (Slot % 32);
  // Without this the next allocation would hand out the same slots, as it reads the taken ones
  // from the global again.
  writeDXMetaInfoGlobal(*metaGV, Info);
  return First;
}

// A map holds the texture's place, then the sampler's. The one with three operands has a second
// texture at the end.
static bool isMap(unsigned IntrinsicID) {
  return IntrinsicID == Intrinsic::zgpu_icreate_map2 || IntrinsicID == Intrinsic::zgpu_icreate_map3;
}
static bool isMap(const User *U) { return isMap(getIntrinsicID(U)); }

static bool isQuery(const Value *V) {
  auto *Call = dyn_cast<CallInst>(V);
  return Call && getIntrinsicID(Call) == Intrinsic::zgpu_get_sym_loc_by_enum;
}

//===----------------------------------------------------------------------===//
// What becomes of a slot
//===----------------------------------------------------------------------===//

namespace {

/// A query, and what the linker knows of its symbol.
struct QueriedSymbol {
  // Lives only while its query is being answered: the query is erased afterwards. Symbol is a
  // reference, so flags set through it reach the caller's table.
  CallInst &Query;
  GL_SYMBOL &Symbol;
  uint64_t Type;
  const SamplerLayout *Sampler; ///< null without a pipeline layout

  // One missing slot is enough, so a symbol may have a texture slot and still take its sampler
  // from a descriptor.
  bool isInDescriptors() const { return Symbol.samplerSlot < 0 || Symbol.textureSlot < 0; }
};

} // namespace

/// Tells a call that takes the place of a descriptor which set that descriptor is in. IsSecond: the
/// place is that of the second of two textures.
static void passDescriptorSet(CallInst &Call, const QueriedSymbol &Queried, bool IsSecond,
                              ResourceLayout &Layout) {
  enum : uint64_t {
    HasDescriptorSet = 1,
    HasNamedConstants = 1 << 16,
    HasConstantBuffer = 1 << 17
  };
  const GL_SYMBOL &Symbol = Queried.Symbol;
  auto GetInt = [&](uint64_t Value) {
    return ConstantInt::get(Type::getInt32Ty(Call.getContext()), Value);
  };
  bool IsSampler = Queried.Type == LocationType::SamplerSlot;
  if (IsSampler && Symbol.textureSlot >= 0 && getIntrinsicID(&Call) == Intrinsic::zgpu_isample)
    return; // a fetch only reads the texture, which has a slot
  // Operand 0 of these calls holds flags. Behind it come the sets of the first texture, of the
  // sampler and of the second texture.
  unsigned SetOperand = IsSampler ? 2 : IsSecond ? 3 : 1;
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_icreate_map3:
    Call.setArgOperand(0, GetInt(Symbol.bindingSet));
    return;
  case Intrinsic::zgpu_get_resbase:
    SetOperand = 1;
    break;
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_texture_getbuf:
  case Intrinsic::zgpu_texture_getinfo:
  case Intrinsic::zgpu_texture_getlod:
  case Intrinsic::zgpu_texture_getpos:
  case Intrinsic::zgpu_texture_getsize:
  case Intrinsic::zgpu_texture_img:
    break;
  default:
    return;
  }
  // A sample is reached through the query of its texture and again through that of its sampler.
  // The bits are therefore added to those that are there, or the second visit would wipe out the
  // first.
  uint64_t Flags = cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue();
  // Only the half that was asked for counts: a texture with a slot gets no set, even when its
  // sampler comes from a descriptor.
  if ((IsSampler ? Symbol.samplerSlot : Symbol.textureSlot) < 0) {
    Call.setArgOperand(SetOperand, GetInt(Symbol.bindingSet));
    Flags |= HasDescriptorSet;
  }
  // Named constants go first, so a call is never given both flags here. Only samples with a
  // constant buffer are listed in the layout, with the sampler that they belong to.
  if (Queried.Sampler && Queried.Sampler->IsSubsampled) {
    Flags |= HasNamedConstants;
  } else if (Queried.Sampler && Queried.Sampler->ConstantBuffer) {
    Flags |= HasConstantBuffer;
    Layout.SubsampledSamples[&Call] = Queried.Sampler;
  }
  Call.setArgOperand(0, GetInt(Flags));
}

/// Marks slots that integer samples read, gathers, and special lookups.
/// An element that isn't known when the shader is compiled can be each one of the array.
static void markUse(const User &Use, GL_SYMBOL &Symbol, const Value &Element,
                    uint32_t (&IntegerSamples)[4]) {
  switch (getIntrinsicID(&Use)) {
  case Intrinsic::zgpu_isample: {
    if (Symbol.textureSlot < 0)
      break;
    constexpr uint64_t NumSlots = 128;
    auto *Known = dyn_cast<ConstantInt>(&Element);
    // With texture slot 30, four locations and an unknown index, this marks slots 30 to 33: the
    // two top bits of word 0 and the two lowest of word 1. A symbol with 0 locations still marks
    // one slot. The limit keeps a constant index that is too large from writing behind the fourth
    // word.
    uint64_t Slot = Symbol.textureSlot + (Known ? Known->getZExtValue() : 0);
    uint64_t End = Known ? Slot + 1 : Slot + std::max<uint64_t>(Symbol.numLocations, 1);
    for (End = std::min(End, NumSlots); Slot < End; ++Slot)
      IntegerSamples[Slot / 32] |= 1u << Slot % 32;
    break;
  }
  case Intrinsic::zgpu_gather_4x:
    Symbol.flags |= RecordFlag::SamplerForGather;
    break;
  case Intrinsic::zgpu_texture_img: {
    constexpr unsigned ModeArgument = 5;
    // A mode that isn't a constant counts as 0 and sets no flag.
    auto *Mode = dyn_cast<ConstantInt>(cast<CallInst>(Use).getArgOperand(ModeArgument));
    uint64_t Number = Mode ? Mode->getZExtValue() : 0;
    if (Number == 2 || Number == 3)
      Symbol.flags |= RecordFlag::SamplerForBlockMatch;
    else if (Number >= 6 && Number <= 9)
      Symbol.flags |= RecordFlag::SamplerForBlockMacro;
    break;
  }
  }
}

/// The calls that take the queried place, directly or within a map of places.
static SmallVector<std::pair<CallInst *, bool>, 8> collectSamples(const CallInst &Query) {
  // Looks through one map and no further. Samples behind a PHI are missed, which is why
  // repeatChosenMaps has to run first.
  SmallVector<std::pair<CallInst *, bool>, 8> Samples;
  for (const User *U : Query.users()) {
    if (!isMap(U)) {
      if (auto *Call = dyn_cast<CallInst>(U))
        Samples.emplace_back(const_cast<CallInst *>(Call), false);
      continue;
    }
    // The flag says that the query fills the last operand of a map of three. Callers use it to
    // pick the operand for the set and the usage record of the second texture.
    bool IsSecond = getIntrinsicID(U) == Intrinsic::zgpu_icreate_map3 && U->getOperand(2) == &Query;
    for (const User *Sample : U->users())
      if (auto *Call = dyn_cast<CallInst>(Sample))
        Samples.emplace_back(const_cast<CallInst *>(Call), IsSecond);
  }
  return Samples;
}

/// Notes which slots a call touches: one, or the whole array where the shader chooses.
static void markRange(CallInst &Sample, bool IsSecond, const QueriedSymbol &Queried,
                      const SymbolLocation &First) {
  // This is a copy, one record for each texture of the sample. A sample without a record for this
  // texture is left alone, and changes count only once they are written back at the end.
  SmallVector<ResourceUsage, 1> Usage = getResourceUsageMetadata(Sample);
  if (Usage.size() <= IsSecond)
    return;
  ResourceUsage &Range = Usage[IsSecond];
  const auto *Index = dyn_cast<ConstantInt>(Queried.Query.getArgOperand(1));
  // With base 5 and stride 1, the constant index 2 marks slot 7 with a count of 1. An index chosen
  // at run time skips nothing, so the range starts at slot 5 and spans the whole array.
  const uint32_t Skipped = Index && First.AddsIndex ? Index->getZExtValue() * First.Stride : 0;
  switch (Queried.Type) {
  case LocationType::SamplerSlot:
    Range.samplerSetOffset = First.Base + Skipped;
    break;
  case LocationType::TextureSlot:
  case LocationType::GatherSlot:
    Range.descriptorSetOffset = First.Base + Skipped;
    Range.descriptorCount = Index ? 1 : Queried.Symbol.getSlotCount();
    break;
  default:
    return;
  }
  setResourceUsageMetadata(Sample, Usage);
}

/// Once all slots of a map are known, the map is a constant, and the samples say what they touch.
static void foldMap(CallInst &Map, bool IsVulkan) {
  SmallVector<Constant *, 3> Slots;
  for (Value *Slot : Map.args()) {
    // In code that never runs, nobody may have said which texture it is. There any does.
    if (isa<UndefValue>(Slot))
      Slot = ConstantInt::get(Slot->getType(), 0);
    auto *Known = dyn_cast<ConstantInt>(Slot);
    // Another query of this map is still open. The map is tried again when that one is answered,
    // and the last answer folds it.
    if (!Known)
      return;
    Slots.push_back(Known);
  }
  auto GetSlot = [&](unsigned I) { return cast<ConstantInt>(Slots[I])->getZExtValue(); };
  for (User *U : Map.users()) {
    auto *Sample = dyn_cast<CallInst>(U);
    if (!Sample || IsVulkan)
      continue;
    SmallVector<ResourceUsage, 1> Usage = getResourceUsageMetadata(*Sample);
    if (Usage.empty())
      continue;
    // For the slots <3, 5, 4>, the first record gets texture 3 and the second gets texture 4, both
    // with sampler 5.
    for (unsigned I = 0; I != Usage.size() && I < 2; ++I) {
      Usage[I].descriptorSetOffset = GetSlot(I ? Slots.size() - 1 : 0);
      Usage[I].samplerSetOffset = GetSlot(1);
      Usage[I].descriptorCount = 1;
    }
    setResourceUsageMetadata(*Sample, Usage);
  }
  // The call itself stays in the module without uses. Hence it does no harm when the caller lists
  // a map twice because one query fills two of its operands.
  Map.replaceAllUsesWith(ConstantVector::get(Slots));
}

/// The variable whose place of this type V is.
static const GlobalVariable *getQueriedVariable(const Value *V, uint64_t Type) {
  // Null for anything but a query of exactly this type about a global variable. Casts are stripped
  // because queries may take the variable under another pointer type.
  if (!isQuery(V))
    return nullptr;
  auto *Query = cast<CallInst>(V);
  if (cast<ConstantInt>(Query->getArgOperand(2))->getZExtValue() != Type)
    return nullptr;
  return dyn_cast<GlobalVariable>(Query->getArgOperand(0)->stripPointerCasts());
}

/// Texel fetches need no sampler. Jump threading can put PHIs between a map and its samples.
static bool isSampled(const Value *Map) {
  // The set grows during the walk, hence the index instead of an iterator. Each PHI enters it
  // once, so a loop of PHIs comes to an end. Any user other than a PHI or a fetch counts as
  // sampling.
  SmallSetVector<const Value *, 4> Maps;
  Maps.insert(Map);
  for (unsigned I = 0; I != Maps.size(); ++I)
    for (const User *U : Maps[I]->users())
      if (isa<PHINode>(U))
        Maps.insert(U);
      else if (getIntrinsicID(U) != Intrinsic::zgpu_isample)
        return true;
  return false;
}

// Recognizes pairs by their queries, so it must run before resolveSymbolLocations replaces them
// with numbers. A pair is listed once for each map, so it can occur several times.
SmallVector<SampledTexture, 8> collectSampledTextures(const Module &M) {
  SmallVector<SampledTexture, 8> Pairs;
  for (const Function &F : M) {
    if (!isMap(getIntrinsicID(F)))
      continue;
    for (const User *Map : F.users()) {
      const SampledTexture Pair = {
          getQueriedVariable(Map->getOperand(0), LocationType::TextureSlot),
          getQueriedVariable(Map->getOperand(1), LocationType::SamplerSlot),
          getIntrinsicID(F) == Intrinsic::zgpu_icreate_map3};
      if (Pair.Texture && Pair.Sampler && isSampled(Map))
        Pairs.push_back(Pair);
    }
  }
  return Pairs;
}

/// Do both hold the same places?
static bool isSameMap(const Value *A, const Value *B) {
  // Copies of a query are different values, so operands also match when both are queries with
  // identical operands.
  auto *One = dyn_cast<CallInst>(A), *Other = dyn_cast<CallInst>(B);
  return One && Other && isMap(One) && isMap(Other) &&
         One->getCalledFunction() == Other->getCalledFunction() &&
         all_of(zip(One->args(), Other->args()), [](auto Places) {
           const Value *X = std::get<0>(Places), *Y = std::get<1>(Places);
           return X == Y ||
                  (isQuery(X) && isQuery(Y) && cast<CallInst>(X)->isIdenticalTo(cast<CallInst>(Y)));
         });
}

/// Where jump threading has copied a map, a PHI chooses among the copies. The samples behind it get
/// a map of their own, as they must know which texture they read.
static void repeatChosenMaps(Module &M) {
  // The PHIs are collected first, because the second loop adds and erases users of the maps. Maps
  // without an open query need no copy.
  SmallSetVector<PHINode *, 4> Choices;
  for (Function &F : M) {
    if (!isMap(getIntrinsicID(F)))
      continue;
    for (User *Map : F.users())
      for (User *U : Map->users())
        if (auto *Choice = dyn_cast<PHINode>(U);
            Choice && Choice->getIncomingValue(0) == Map && any_of(Map->operands(), isQuery))
          Choices.insert(Choice);
  }
  for (PHINode *Choice : Choices) {
    Value *First = Choice->getIncomingValue(0);
    // Copies that name different textures can't become one map, so such a PHI stays.
    if (!all_of(Choice->incoming_values(), [&](Value *V) { return isSameMap(First, V); }))
      continue;
    // The new map must stand behind all PHIs of the block, as these have to come first.
    Instruction *Place = &*Choice->getParent()->getFirstInsertionPt();
    Instruction *Map = cast<Instruction>(First)->clone();
    Map->insertBefore(Place);
    for (Use &Slot : cast<CallInst>(Map)->args())
      if (isQuery(Slot)) {
        // The old queries may lie in the blocks that lead here, where they don't dominate this
        // one. The map therefore needs copies of its own, placed ahead of it.
        Instruction *Copy = cast<Instruction>(Slot)->clone();
        Copy->insertBefore(Map);
        Slot = Copy;
      }
    Choice->replaceAllUsesWith(Map);
    Choice->eraseFromParent();
  }
}

// Answers the queries about Symbols and leaves those about other variables in the module. For each
// query, the samples are marked first, then the place is computed and put in, and at last the maps
// that have become complete are folded. The marking steps find the samples through the users of
// the query, so they can't move behind its replacement.
void ModuleUpdaterHelper::resolveSymbolLocations(MutableArrayRef<GL_SYMBOL> Symbols, uint32_t Kind,
                                                 ResourceLayout *Layout) {
  repeatChosenMaps(*mLLVMModule);
  // One walk over the queries serves all symbols.
  DenseMap<const GlobalVariable *, GL_SYMBOL *> SymbolOf;
  // Symbols without a variable in the module are skipped. Of two with the same name, the first one
  // counts.
  for (GL_SYMBOL &Symbol : Symbols)
    if (GlobalVariable *Global = mLLVMModule->getNamedGlobal(Symbol.getName()))
      SymbolOf.try_emplace(Global, &Symbol);
  if (SymbolOf.empty())
    return;

  uint32_t IntegerSamples[4] = {};
  SmallVector<CallInst *, 16> Queries;
  // Collected up front, since each answered query is erased, which would break a walk over the
  // users.
  for (Function &F : *mLLVMModule)
    if (getIntrinsicID(F) == Intrinsic::zgpu_get_sym_loc_by_enum)
      for (User *U : F.users())
        Queries.push_back(cast<CallInst>(U));
  for (CallInst *Query : Queries) {
    auto *Global = dyn_cast<GlobalVariable>(Query->getArgOperand(0)->stripPointerCasts());
    GL_SYMBOL *Symbol = Global ? SymbolOf.lookup(Global) : nullptr;
    if (!Symbol)
      continue;
    auto *Type = dyn_cast<ConstantInt>(Query->getArgOperand(2));
    assert(Type && "unexpected location type operand");
    // An index outside can stand in code that never runs. There any element does.
    if (auto *Known = dyn_cast<ConstantInt>(Query->getArgOperand(1)); Known && !Layout)
      if (const uint32_t Count = Symbol->getSlotCount(); Count && Known->getValue().uge(Count))
        Query->setArgOperand(1, ConstantInt::get(Known->getType(), 0));
    bool IsImage = Kind == SymbolKind::Unknown;
    if (Kind == SymbolKind::Sampler || IsImage) {
      QueriedSymbol Queried{*Query, *Symbol, Type->getZExtValue(),
                            Layout ? Layout->findSampler(*Symbol) : nullptr};
      for (auto [Sample, IsSecond] : collectSamples(*Query)) {
        markUse(*Sample, *Symbol, *Query->getArgOperand(1), IntegerSamples);
        if (Layout && (IsImage || Queried.isInDescriptors()))
          passDescriptorSet(*Sample, Queried, IsSecond, *Layout);
        // The same sample is also reached through its texture's query. Acting on the sampler's
        // query alone keeps its colours from being converted twice.
        if (Queried.Sampler && Queried.Type == LocationType::SamplerSlot &&
            !Queried.Sampler->ColorSpaces.empty()) {
          // Each element can have its own transform, and the code for it is chosen now, so the
          // element has to be known.
          auto *Element = dyn_cast<ConstantInt>(Query->getArgOperand(1));
          assert(Element && "constant expression is expected for indexing YUV samplers");
          assert(Element->getZExtValue() < Queried.Sampler->ColorSpaces.size() &&
                 "access out of bound of cst array");
          applyColorSpaceConversion(*this, *Sample,
                                    Queried.Sampler->ColorSpaces[Element->getZExtValue()]);
        }
      }
      if (Layout && Type->getZExtValue() == LocationType::TextureSlot)
        attachQueryResourceUsage(*this, Layout->Bindings, *Query, *Symbol, IsImage, *Global);
    }
    // Allocated on the first gather query and kept in the symbol, so that later queries get the
    // same slots. It has to come before computeSymbolLocation, which reads the field.
    if (Type->getZExtValue() == LocationType::GatherSlot && Symbol->textureSlotForIntGather == -1)
      Symbol->textureSlotForIntGather = allocateTextureSlots(*mLLVMModule, Symbol->numLocations);

    Value *Index = Query->getArgOperand(1);
    SymbolLocation Place =
        computeSymbolLocation(*this, *Symbol, Kind, Type->getZExtValue(), isa<Constant>(Index));
    if (Kind == SymbolKind::Sampler && !IsVulkan && !Place.IsDescriptor)
      for (auto [Sample, IsSecond] : collectSamples(*Query))
        markRange(*Sample, IsSecond, {*Query, *Symbol, Type->getZExtValue(), nullptr}, Place);
    IRBuilder<> Builder(Query);
    Value *Location = ConstantInt::get(Query->getType(), Place.Base);
    // The builder folds constants: base 3 and index 2 become the plain constant 5, which foldMap
    // can recognize. An index known only at run time leaves an addition in the shader, and its map
    // stays a call.
    if (Place.AddsIndex) {
      Index = Builder.CreateZExtOrTrunc(Index, Query->getType());
      if (Place.Stride > 1)
        Index = Builder.CreateMul(Index, ConstantInt::get(Query->getType(), Place.Stride));
      Location = Builder.CreateAdd(Index, Location);
    }
    // Scales the place by 16 for a sampler and by 64 otherwise: place 2 becomes 32 or 128. Chips
    // with this feature take the bare number.
    if (Place.IsDescriptor && !getTargetFeatureFlag(ChipFlag::ZF_DESCRIPTOR_INDEX_IS_UNSCALED))
      Location =
          Builder.CreateShl(Location, Type->getZExtValue() == LocationType::SamplerSlot ? 4 : 6);
    // Must be noted before the replacement, after which the query has no users left to ask.
    SmallVector<CallInst *, 4> Maps;
    for (User *U : Query->users())
      if (isMap(U))
        Maps.push_back(cast<CallInst>(U));
    Query->replaceAllUsesWith(Location);
    Query->eraseFromParent();
    for (CallInst *Map : Maps)
      foldMap(*Map, IsVulkan);
  }

  if (Kind != SymbolKind::Sampler ||
      all_of(IntegerSamples, [](uint32_t Word) { return Word == 0; }))
    return;
  // Read only now, because allocateTextureSlots may have changed the same global during the loop.
  // A copy read earlier would undo its marks when written back. The four words replace the old
  // ones rather than adding to them.
  GlobalVariable *metaGV = findDXMetaInfo(*mLLVMModule);
  assert(metaGV && "GV for ZCC_METADATA_SYMBOL_DX should be present");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  llvm::copy(IntegerSamples, Info.fetchedTextures);
  writeDXMetaInfoGlobal(*metaGV, Info);
}

} // namespace zcc
