//===- VaryingPacking.cpp - Varyings that share a location ----------------===//

#include "Symbols/VaryingPacking.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Foundation/SymbolInfo.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/Locations.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

/// What lies in one component of a location.
struct Occupant {
  // Null marks a component that nothing lies in; collectMembers turns runs of such components into
  // gaps.
  GL_SYMBOL *Symbol = nullptr;
  // Set only for symbols that take their locations element by element; each element then has a
  // variable of its own name.
  std::optional<uint32_t> Element;

  // Must not be called on an empty component, as Symbol is dereferenced unchecked.
  std::string getGlobalName() const {
    return Element ? makeArrayElementName(Symbol->getName(), *Element) : Symbol->getName().str();
  }
};
using LocationOccupants = std::array<Occupant, ZGLC_NUM_CHANNELS>;

// Works in two phases: renumber gives each symbol its place and enters it in Occupants, then pack
// merges one location at a time. Packing has to wait for the last symbol, because one that comes
// late can still land beside an earlier one.
class Packer {
public:
  Packer(Module &M, uint32_t Kind, uint32_t ShaderStage, ModuleUpdaterHelper &Updater,
         PackingRules Rules)
      : M(M), Target(*Updater.getModule()), Kind(Kind), ShaderStage(ShaderStage), Updater(Updater),
        Rules(Rules), IsInput(Kind == SymbolKind::Input) {
    // Unlike IsInput, this includes patch inputs, whose nodes are looked up in the input list as
    // well.
    const bool IsRead = IsInput || Kind == SymbolKind::PatchInput;
    buildGlobalToMetadataMap(
        Nodes, M.getNamedMetadata(IsRead ? ModuleName::SymbolsInput : ModuleName::SymbolsOutput));
  }

  // The result is one past the highest location taken, so holes count: locations 0 and 5 alone
  // give 6.
  uint32_t run(VirtualLocations &Locations, ArrayRef<GL_SYMBOL *> Symbols, const BitVector *Skip) {
    // Skip runs parallel to Symbols. A skipped symbol still goes through renumber, so that its
    // metadata is updated with location -1.
    for (size_t I = 0; I != Symbols.size(); ++I)
      renumber(*Symbols[I], Skip && Skip->test(I), Locations);
    if (NumUsed && isPackingWanted())
      for (uint32_t Location = 0; Location != NumUsed; ++Location)
        pack(Location);
    return NumUsed;
  }

private:
  // Gives the hardware slot for a location of the program, or -1 if there is none. Slots are
  // handed out on first request: if location 5 is asked for first, it gets slot 0, and a later
  // request for 5 through the same Locations finds 0 again.
  int32_t mapVirtualSlot(VirtualLocations &Locations, int32_t Location) const;
  void renumber(GL_SYMBOL &Symbol, bool IsSkipped, VirtualLocations &Locations);
  // PackVaryings covers only vertex outputs and fragment inputs. PackAny covers every stage, yet
  // patch inputs and outputs stay unpacked under both rules.
  bool isPackingWanted() const;
  void pack(uint32_t Location);

  /// One variable of a packed location, or a gap without one.
  struct Member {
    // Without a Symbol this is a gap.
    Occupant What;
    // Null for a gap, but also for a symbol that has no variable of that name in Target.
    GlobalVariable *Global;
    // The range of components. Members follow each other without holes from component 0: a vec2 at
    // 0 and a float at 3 give (0, 2), the gap (2, 1) and (3, 1).
    uint32_t First, Count;
  };
  std::vector<Member> collectMembers(uint32_t Location) const;
  bool canMergeReads(ArrayRef<Member> Members) const;
  static bool canMergeWrites(ArrayRef<Member> Members);
  GlobalVariable *createPackedGlobal(uint32_t Location, ArrayRef<Member> Members, uint32_t Size);
  void mergeWrites(GlobalVariable &Packed, ArrayRef<Member> Members, uint32_t Size);
  void mergeReads(GlobalVariable &Packed, ArrayRef<Member> Members);

  Module &M;
  // Variables are matched between M and Target by name, since the two can be different modules.
  Module &Target; ///< whose code is rewritten
  uint32_t Kind, ShaderStage;
  ModuleUpdaterHelper &Updater;
  PackingRules Rules;
  bool IsInput;
  // Keyed by the variables of M, so a variable of Target must first be looked up in M by its name.
  GlobalNodeMap Nodes;
  // Indexed by hardware location, then by component.
  std::array<LocationOccupants, MAX_VARYING_COUNT> Occupants;
  uint32_t NumUsed = 0;
};

} // namespace

//===----------------------------------------------------------------------===//
// Renumbering
//===----------------------------------------------------------------------===//

int32_t Packer::mapVirtualSlot(VirtualLocations &Locations, int32_t Location) const {
  bool IsPatch = Kind == SymbolKind::PatchInput || Kind == SymbolKind::PatchOutput;
  if (!Rules.MapInputSlots || IsPatch || ShaderStage == Stage::TessControl)
    return Location;
  // The cast also turns a negative location into a huge one, which is refused here too.
  if (uint32_t(Location) >= Locations.Slots.size())
    return -1;
  // A reference, so that the choice made below is stored in the table.
  int32_t &Slot = Locations.Slots[Location];
  // Takes the lowest free slot. If none is left, the entry stays -1 and the symbol ends up
  // unplaced.
  if (Slot == -1 && (Slot = Locations.Free.find_first()) != -1)
    Locations.Free.reset(Slot);
  return Slot;
}

void Packer::renumber(GL_SYMBOL &Symbol, bool IsSkipped, VirtualLocations &Locations) {
  int32_t First = IsSkipped ? -1 : Symbol.location;
  // The second colour of dual-source blending goes behind the first one.
  const bool HasDualSource = Kind == SymbolKind::Output && ShaderStage == Stage::Fragment &&
                             M.getNamedMetadata(ModuleName::HasDualSrcBlending);
  // Each location becomes a pair: location 0 with index 1 moves to 1, location 1 with index 0
  // moves to 2.
  if (First != -1 && HasDualSource)
    First = Symbol.dualSrcBlendingIndex + 2 * First;
  // A negative component means that none was given, and the symbol starts at component 0.
  uint32_t Component = First == -1 ? 0 : std::max<int32_t>(Symbol.component, 0);
  uint32_t Width = getSymbolRecordComponentCount(Symbol);

  LocationCount Locs = getPerElementLocationCount(Symbol, ShaderStage, Kind, M);
  // A symbol that isn't cut goes through the loop once, under its own name and without an element
  // number.
  uint32_t Elements = Locs.IsPerElement ? Locs.Count : 1;
  for (uint32_t Element = 0; Element != Elements; ++Element) {
    // A further element would fall on the place of the second colour: element 1 of location 0
    // would be 1.
    const bool HasPlace = First != -1 && !(HasDualSource && Element); // it has one target
    int32_t Location = HasPlace ? mapVirtualSlot(Locations, First + Element) : -1;
    Occupant What{&Symbol, Locs.IsPerElement ? std::optional<uint32_t>(Element) : std::nullopt};

    std::string Name = What.getGlobalName();
    SymbolMove Move;
    Move.Kind = Kind;
    Move.Node = Nodes.lookup(M.getNamedGlobal(Name));
    Move.Location = Location;
    Move.Component = Component;
    Move.KeepComponent = Rules.PackVaryings || Rules.PackAny || Rules.IsPreliminary;
    Move.CheckPerVertex = IsInput && ShaderStage == Stage::Fragment;
    Move.IsPreliminary = Rules.IsPreliminary;
    MDNode *Node = updateSymbolGetRegLocations(M, Name, Move, &Updater);
    // Keeps the map current, because createPackedGlobal reads the symbol info from it after the
    // renumbering.
    if (Node)
      Nodes[M.getNamedGlobal(Name)] = Node;
    // An unplaced symbol has had its metadata updated, but it takes no component and doesn't raise
    // NumUsed.
    if (Location == -1)
      continue;

    // A matrix that isn't cut takes several locations in a row.
    uint32_t Count = Locs.IsPerElement ? 1 : std::max(Locs.Count, 1u);
    assert(Location + Count <= MAX_VARYING_COUNT && "Assert Index:[30]");
    // Only the first location is filled in, even if Count is larger. A vec2 at component 2 takes
    // components 2 and 3, and a later symbol on the same component replaces the earlier one.
    for (uint32_t C = Component; C != std::min(Component + Width, ZGLC_NUM_CHANNELS); ++C)
      Occupants[Location][C] = What;
    // Bits add up over the elements: elements at locations 2 and 3 give the mask 0b1100.
    for (uint32_t L = Location; L != Location + Count; ++L)
      Symbol.VIDMask |= 1u << L;
    NumUsed = std::max(NumUsed, Location + Count);
  }
}

//===----------------------------------------------------------------------===//
// Merging
//===----------------------------------------------------------------------===//

bool Packer::isPackingWanted() const {
  bool BetweenVertexAndFragment = (Kind == SymbolKind::Output && ShaderStage == Stage::Vertex) ||
                                  (IsInput && ShaderStage == Stage::Fragment);
  bool IsVarying = IsInput || Kind == SymbolKind::Output;
  if (!(Rules.PackVaryings && BetweenVertexAndFragment) && !(Rules.PackAny && IsVarying))
    return false;
  // The presence of the named metadata is enough to turn packing off; its contents aren't read.
  return !Target.getNamedMetadata(IsInput ? ModuleName::DisableInCompPacking
                                          : ModuleName::DisableOutCompPacking);
}

/// The variables and gaps of a location. Gaps behind the last variable don't count. Empty when the
/// location must stay as it is.
std::vector<Packer::Member> Packer::collectMembers(uint32_t Location) const {
  const LocationOccupants &Components = Occupants[Location];
  std::vector<Member> Members;
  for (uint32_t C = 0; C < ZGLC_NUM_CHANNELS;) {
    if (!Components[C].Symbol) {
      uint32_t End = C;
      while (End != ZGLC_NUM_CHANNELS && !Components[End].Symbol)
        ++End;
      // Only a gap with a variable behind it becomes a member, which lets pack take the size from
      // the last member.
      if (End != ZGLC_NUM_CHANNELS)
        Members.push_back({{}, nullptr, C, End - C});
      C = End;
      continue;
    }
    const Occupant &What = Components[C];
    // Hardware reads these by themselves.
    if (What.Symbol->hasAny(RecordFlag::PositionCopy | RecordFlag::PointSizeCopy)) {
      assert(C == 0 && "Assert Index:[31] && HW symbols and TF should be in channel 0");
      return {};
    }
    uint32_t Width = getSymbolRecordComponentCount(*What.Symbol);
    Members.push_back({What, Target.getNamedGlobal(What.getGlobalName()), C, Width});
    C += Width;
  }
  bool HasGlobal = any_of(Members, [](const Member &Part) { return Part.Global; });
  // Gaps count as members, so a single float at component 1 has two and gets packed, while one at
  // component 0 stays as it is. At least one variable must exist in Target, since
  // createPackedGlobal takes its type from there.
  if (Members.size() < 2 || !HasGlobal ||
      !(IsInput ? canMergeReads(Members) : canMergeWrites(Members)))
    return {};
  return Members;
}

/// The writes to an output, directly or through a constant cast.
static void collectWrites(const Value &Pointer, SmallVectorImpl<CallInst *> &Writes) {
  // A user that is no call is entered as null, which makes canMergeWrites refuse the location.
  for (const User *U : Pointer.users()) {
    if (isa<ConstantExpr>(U))
      collectWrites(*U, Writes);
    else
      Writes.push_back(dyn_cast<CallInst>(const_cast<User *>(U)));
  }
}

/// One write each, all in one block: else there is no place where all values are known.
bool Packer::canMergeWrites(ArrayRef<Member> Members) {
  const BasicBlock *Block = nullptr;
  for (const Member &Part : Members) {
    if (!Part.Global)
      continue;
    SmallVector<CallInst *, 2> Writes;
    collectWrites(*Part.Global, Writes);
    // A variable without a write is refused like one with several. mergeWrites relies on this when
    // it takes the first write it finds.
    if (Writes.size() != 1 || !Writes[0] || (Block && Writes[0]->getParent() != Block))
      return false;
    Block = Writes[0]->getParent();
  }
  return true;
}

/// Only reads of components that are known. What lies in memory is read by address: there the
/// variable has no users.
bool Packer::canMergeReads(ArrayRef<Member> Members) const {
  return all_of(Members, [&](const Member &Part) {
    if (!Part.Global)
      return true;
    // With more than one component the index has to be a constant, because mergeReads adds it to
    // the member's first component while rewriting. For a single component the index isn't looked
    // at.
    return !Part.Global->getAddressSpace() && !isReadByQueries(Target, Part.Global->getName()) &&
           all_of(Part.Global->users(), [&](const User *U) {
             return Intrinsic::isRegisterRead(getIntrinsicID(U)) &&
                    (Part.Count == 1 || isa<ConstantInt>(U->getOperand(1)));
           });
  });
}

// The order matters: the packed variable takes its type and info from the old ones, then their
// users are rewritten, and only then can they be deleted.
void Packer::pack(uint32_t Location) {
  std::vector<Member> Members = collectMembers(Location);
  if (Members.empty())
    return;
  uint32_t Size = Members.back().First + Members.back().Count;
  assert(Size <= ZGLC_NUM_CHANNELS && "Assert Index:[32] packSize must be less than or equal to 4");
  GlobalVariable *Packed = createPackedGlobal(Location, Members, Size);
  if (IsInput)
    mergeReads(*Packed, Members);
  else
    mergeWrites(*Packed, Members, Size);

  LLVMContext &C = Target.getContext();
  SmallVector<Metadata *, 5> Operands{ConstantAsMetadata::get(Packed)};
  for (const Member &Part : Members) {
    // Members are recorded by name, as their variables are deleted below. A gap is listed as
    // "dummy", whatever its width.
    Operands.push_back(
        MDString::get(C, Part.What.Symbol ? Part.What.getGlobalName() : std::string("dummy")));
    if (Part.What.Symbol)
      Part.What.Symbol->flags |= RecordFlag::Packed;
  }
  Target.getOrInsertNamedMetadata(ModuleName::SymbolsPacked)->addOperand(MDNode::get(C, Operands));
  for (const Member &Part : Members)
    if (Part.Global) {
      // Constant casts can outlive the calls that used them and would still count as uses.
      Part.Global->removeDeadConstantUsers();
      assert(Part.Global->use_empty() && "a packed variable is still in use");
      // Has to happen before the deletion, or the map would keep a dangling key.
      Nodes.erase(Part.Global);
      Part.Global->eraseFromParent();
    }
}

GlobalVariable *Packer::createPackedGlobal(uint32_t Location, ArrayRef<Member> Members,
                                           uint32_t Size) {
  const Member &First = *find_if(Members, [](const Member &Part) { return Part.Global; });
  Type *Element = First.Global->getValueType()->getScalarType();
  // The widest element type wins, so a half next to a float gives a float vector.
  for (const Member &Part : Members) // relaxed ones may be narrower
    if (Type *Own = Part.Global ? Part.Global->getValueType()->getScalarType() : nullptr)
      if (Own->getPrimitiveSizeInBits() > Element->getPrimitiveSizeInBits())
        Element = Own;

  ZGPUSymbolInfo Info;
  Info.Category = LGT_VARYING;
  // If no node is found, the info keeps its defaults and the category set above.
  if (MDNode *Node = Nodes.lookup(M.getNamedGlobal(First.Global->getName())))
    ZGPUSymbolInfo::readFromMDNode(Node, Info);

  // A vertex shader's attributes are always four components wide.
  uint32_t Width = IsInput && ShaderStage == Stage::Vertex ? ZGLC_NUM_CHANNELS : Size;
  Type *T = Width == 1 ? Element : FixedVectorType::get(Element, Width);
  // Inputs and outputs of the same location may both be packed. Others look for outputs by name.
  std::string Name = ((IsInput ? "$gvin" : "$gv") + Twine(Location)).str();
  GlobalVariable *Packed = Updater.getOrInsertSymbolGlobal(&Target, ShaderStage, Name, false, T,
                                                           Info.Category, nullptr, false);
  // The place is counted in components: location 3 becomes 12. The rest of the word comes from the
  // first variable.
  uint64_t Place = LocationField::withLocation(Info.LocationWord, ZGLC_NUM_CHANNELS * Location);
  bool IsHalf = Element->getPrimitiveSizeInBits() == 16;
  uint32_t TypeWord =
      zgpu::makeSymbolIdWord(zgpu::Semantic::User, Width, Element->isIntegerTy(), IsHalf);
  Updater.addSymbolInfo(&Target, Packed, Place, TypeWord, Width, Info.Category);
  return Packed;
}

// Decides how a narrow integer is widened. Four components needn't be listed: such a variable
// fills its location alone and is never packed.
static bool isUnsignedInteger(uint32_t DataType) {
  return DataType == DriverType::GL_UNSIGNED_INT || DataType == DriverType::GL_UNSIGNED_INT_VEC2 ||
         DataType == DriverType::GL_UNSIGNED_INT_VEC3;
}

/// The values that were written one by one are written as a vector, where the last of them was.
void Packer::mergeWrites(GlobalVariable &Packed, ArrayRef<Member> Members, uint32_t Size) {
  Type *Element = Packed.getValueType()->getScalarType();
  SmallVector<CallInst *, 4> Writes;
  BasicBlock *Block = nullptr;
  // Writes stays parallel to Members, with null where nothing is written.
  for (const Member &Part : Members) {
    CallInst *Write = nullptr;
    if (Part.Global) {
      SmallVector<CallInst *, 1> Found;
      collectWrites(*Part.Global, Found);
      Write = Found.front();
    }
    Writes.push_back(Write);
    if (Write)
      Block = Write->getParent();
  }
  assert(Block && "Assert Index:[37] basic block expected");

  // At the end of the block, behind each of the old writes, every written value is already
  // defined.
  IRBuilder<> Builder(Block->getTerminator());
  SmallVector<Value *, 4> Values;
  for (size_t I = 0; I != Members.size(); ++I) {
    if (!Writes[I]) {
      // One undefined value per component keeps the later members in their places.
      Values.append(Members[I].Count, UndefValue::get(Element));
      continue;
    }
    Value *Written = Writes[I]->getArgOperand(1);
    if (Written->getType()->getScalarType() != Element) {
      Type *Wide = Written->getType()->getWithNewType(Element);
      // LLVM integers carry no sign, so it comes from the symbol's type: 16 bits of ones become
      // 65535 if unsigned, otherwise -1.
      const bool IsUnsigned = isUnsignedInteger(Members[I].What.Symbol->dataType);
      Written = Element->isFloatingPointTy() ? Builder.CreateFPExt(Written, Wide)
                                             : Builder.CreateIntCast(Written, Wide, !IsUnsigned);
    }
    // The map call takes scalars, so vectors are taken apart first.
    if (Written->getType()->isVectorTy())
      for (uint32_t C = 0; C != Members[I].Count; ++C)
        Values.push_back(Builder.CreateExtractElement(Written, C));
    else
      Values.push_back(Written);
  }

  bool IsInteger = Element->isIntegerTy();
  static constexpr unsigned FloatMaps[] = {
      Intrinsic::zgpu_fcreate_map2, Intrinsic::zgpu_fcreate_map3, Intrinsic::zgpu_fcreate_map4};
  static constexpr unsigned IntegerMaps[] = {
      Intrinsic::zgpu_icreate_map2, Intrinsic::zgpu_icreate_map3, Intrinsic::zgpu_icreate_map4};
  assert(Size >= 2 && Size <= 4 && "Assert Index:[36] packSize must be 2/3/4");
  // Size 2 picks the first entry, size 4 the last.
  Function *Map = Intrinsic::getDeclaration(
      &Target, (IsInteger ? IntegerMaps : FloatMaps)[Size - 2], {Packed.getValueType(), Element});
  Value *Vector = Builder.CreateCall(Map, Values);
  Updater.emitRegisterSet(&Packed, Size, Vector, Block->getTerminator());
  // Leaves the old variables without live users, as pack needs before it deletes them.
  for (CallInst *Write : Writes)
    if (Write)
      Write->eraseFromParent();
}

/// Each component is read from its place in the vector.
void Packer::mergeReads(GlobalVariable &Packed, ArrayRef<Member> Members) {
  Type *Element = Packed.getValueType()->getScalarType();
  Type *Read = Element;
  // A fragment shader interpolates, and only floats can be interpolated.
  bool AsFloat = Element->isFloatingPointTy() || ShaderStage == Stage::Fragment;
  // Integers are read as floats of their own width: 16 bits as half, others as float. The pointer
  // below is cast to match.
  if (!Element->isFloatingPointTy() && AsFloat)
    Read = Element->isIntegerTy(16) ? Type::getHalfTy(Target.getContext())
                                    : Type::getFloatTy(Target.getContext());
  Constant *Pointer = ConstantExpr::getPointerCast(&Packed, Read->getPointerTo());
  Function *Get = Intrinsic::getDeclaration(
      &Target, AsFloat ? Intrinsic::zgpu_global_fget_reg : Intrinsic::zgpu_global_iget_reg,
      {Read, Pointer->getType()});
  for (const Member &Part : Members) {
    if (!Part.Global)
      continue;
    // The loop erases the user it stands on, so the iterator has to move on beforehand.
    for (User *U : make_early_inc_range(Part.Global->users())) {
      auto *Old = cast<CallInst>(U);
      uint64_t Component = 0;
      if (Part.Count > 1)
        Component = cast<ConstantInt>(Old->getArgOperand(1))->getZExtValue();
      assert(Component < Part.Count && "Assert Index:[38] components cannot exceeds 4");
      IRBuilder<> Builder(Old);
      // The index counts from the start of the packed vector: component 1 of a member that starts
      // at 2 is read from 3.
      CallInst *New = Builder.CreateCall(
          Get, {Pointer, Builder.getInt32(Part.First + Component), Builder.getInt32(1)});
      New->takeName(Old);
      Old->replaceAllUsesWith(New);
      Old->eraseFromParent();
    }
  }
}

uint32_t packVaryingComponents(Module &M, uint32_t Kind, uint32_t ShaderStage,
                               VirtualLocations &Locations, ArrayRef<GL_SYMBOL *> Symbols,
                               const BitVector *Skip, ModuleUpdaterHelper &Updater,
                               PackingRules Rules) {
  assert((Kind == SymbolKind::Input || Kind == SymbolKind::Output ||
          Kind == SymbolKind::PatchInput || Kind == SymbolKind::PatchOutput) &&
         "Assert Index:[40] unexpected symbol type");
  // The Packer lives for this one call; slot choices carry over to the next interface through
  // Locations.
  return Packer(M, Kind, ShaderStage, Updater, Rules).run(Locations, Symbols, Skip);
}

} // namespace zcc
