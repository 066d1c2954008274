//===- LocationRewrites.cpp - The module follows the linker ---------------===//

#include "Symbols/LocationRewrites.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/SymbolInfo.h"
#include "Symbols/Locations.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

// Carries the locations of symbols into the LLVM module, where they stand in metadata records and
// in operands of calls. updateSymbolGetRegLocations is the core: it moves a variable's record and,
// if asked, corrects the calls that read the variable or query its location. The functions for
// expanded symbols, the layer and resources each fill a SymbolMove and go through it. Records are
// replaced by new nodes, so a GlobalNodeMap that is used further has to be given the new one.
// Apart from this, updateInterpolateAtUses removes inputs whose reads come to nothing.
void buildGlobalToMetadataMap(GlobalNodeMap &Nodes, const NamedMDNode *List) {
  if (!List)
    return;
  // Entries without a variable are skipped, and for a variable that is listed twice the last node
  // wins.
  for (const MDNode *Node : List->operands())
    if (auto *Global = getListedVariable(Node))
      Nodes[Global] = const_cast<MDNode *>(Node);
}

//===----------------------------------------------------------------------===//
// Reads of an input
//===----------------------------------------------------------------------===//

static bool isRegisterGet(const Value *V) { return Intrinsic::isRegisterRead(getIntrinsicID(V)); }

/// Which operand of an instruction that consumes a register read is the location; -1 for others.
static int getLocationOperand(const Value *Consumer) {
  switch (getIntrinsicID(Consumer)) {
  case Intrinsic::zgpu_interpolate:
    return 2;
  case Intrinsic::zgpu_ldlv:
    return 1;
  default:
    return -1;
  }
}

static bool isScalar(const GlobalVariable &Global) {
  return Global.getValueType()->isFloatingPointTy() || Global.getValueType()->isIntegerTy();
}

/// Names the location Base, counted in components, in everything that consumes reads of an input.
static void rewriteReads(GlobalVariable &Global, uint32_t Base) {
  bool Scalar = isScalar(Global);
  for (User *U : Global.users()) {
    auto *Read = dyn_cast<CallInst>(U);
    // All users of the variable have to be register reads. An interpAt takes its location from a
    // query instead and must not arrive here.
    assert(Read && "Assert Index:[20] getRegInst is NULL");
    assert(getIntrinsicID(Read) != Intrinsic::zgpu_interpAt &&
           " InterpolateAt should use get_sym_loc");
    assert(isRegisterGet(Read) && "Assert Index:[21] get.reg instruction expected");
    // A scalar has no component index, so its location is Base itself. For a vector, Base 12 and
    // the constant index 2 give 14, while an index known only at run time needs an add.
    Value *Index = Scalar ? nullptr : Read->getArgOperand(1);
    // One read can be interpolated in several ways.
    for (User *V : Read->users()) {
      int Operand = getLocationOperand(V);
      assert(Operand != -1 && "Assert Index:[16] Bary instruction expected");
      auto *Consumer = cast<CallInst>(V);
      // An add goes directly before the consumer. The index is available there, since the read
      // that uses it comes earlier.
      Type *Int32 = Type::getInt32Ty(Global.getContext());
      Value *Location = ConstantInt::get(Int32, Base);
      if (auto *Component = dyn_cast_or_null<ConstantInt>(Index))
        Location = ConstantInt::get(Int32, Base + Component->getZExtValue());
      else if (Index)
        Location = BinaryOperator::CreateAdd(Index, Location, "", Consumer);
      Consumer->setArgOperand(Operand, Location);
    }
  }
}

//===----------------------------------------------------------------------===//
// Queries for a location
//===----------------------------------------------------------------------===//

namespace {

/// "lights[2]" is element 2 of lights; a name without an index is the whole variable.
struct ElementOfGlobal {
  GlobalVariable *Global;
  std::optional<uint32_t> Element;

  ElementOfGlobal(Module &M, GlobalVariable &Named) : Global(&Named) {
    // "lights[2]" splits into "lights" and "2]", and drop_back takes the bracket off. getAsInteger
    // returns true on failure, so "a[x]" leaves Element empty.
    auto [Base, Rest] = Named.getName().split('[');
    uint32_t Index;
    if (Rest.empty() || Rest.drop_back().getAsInteger(10, Index))
      return;
    // Element is set even if the module has no variable for the whole array; Global then stays the
    // one that was named.
    Element = Index;
    if (GlobalVariable *Whole = M.getNamedGlobal(Base))
      Global = Whole;
  }
};

} // namespace

static GlobalVariable *getQueriedGlobal(const CallInst &Query) {
  const Value *Pointer = Query.getArgOperand(0);
  // A named pointer is traced by its type and the module's list of bases, any other by stripping
  // casts. The result is null if that doesn't end at a variable.
  if (ZGPUNamedPointer::IsNamedPointer(Pointer))
    return ZGPUNamedPointer::getAddrSpaceBase(
        Pointer->getType(), Query.getModule()->getNamedMetadata(ModuleName::NamedAddrspaceBases));
  return dyn_cast<GlobalVariable>(const_cast<Value *>(Pointer->stripPointerCasts()));
}

/// Where in its variable the query's pointer points, in bytes.
static Value *getByteOffset(CallInst &Query, IRBuilder<> &Builder) {
  Value *Pointer = Query.getArgOperand(0);
  // Only a named pointer has an offset that is worked out. Others, and null, count as the start of
  // the variable.
  if (!ZGPUNamedPointer::IsNamedPointer(Pointer) || isa<ConstantPointerNull>(Pointer))
    return Builder.getInt32(0);
  // A constant address is itself the offset. Taken as a number, it lets the arithmetic of the
  // caller fold.
  if (auto *Address = dyn_cast<ConstantExpr>(Pointer))
    if (Address->getOpcode() == llvm::Instruction::IntToPtr &&
        isa<ConstantInt>(Address->getOperand(0)))
      return Builder.getInt32(cast<ConstantInt>(Address->getOperand(0))->getZExtValue());
  return Builder.CreatePtrToInt(Pointer, Builder.getInt32Ty());
}

/// The hardware asks for the location of an input that it interpolates elsewhere. Replaces such
/// queries for the variable behind Named, whose first component lies at Base.
static void rewriteLocationQueries(Module &M, uint32_t Base, GlobalVariable &Named) {
  ElementOfGlobal Place(M, Named);
  Type *Element = Place.Global->getValueType();
  // Strips all array dimensions, so Size belongs to the innermost element.
  while (Element->isArrayTy())
    Element = Element->getArrayElementType();
  const DataLayout &Layout = M.getDataLayout();
  // The step from one element to the next, padding included: 12 bytes with an alignment of 16 take
  // 16.
  uint32_t Size = alignTo(Layout.getTypeStoreSize(Element), Layout.getABITypeAlign(Element));
  StringRef Name = Place.Global->getName();
  // The distances are packed one component after the other, while elements of other arrays lie
  // four components apart.
  uint32_t Stride = Name == "gl_ClipDistance" || Name == "gl_CullDistance" ? 1 : 4;
  // The location that element 0 would have. If element 2 lies at Base 20 with a stride of 4, this
  // is 12, and a query for byte 48 of 16-byte elements gives 48 / 16 * 4 + 12 = 24. Should the
  // unsigned subtraction wrap, the later addition undoes it.
  uint32_t First = Base - Stride * Place.Element.value_or(0);

  // Collected first, since erasing a call while walking the users would break the iteration. All
  // queries for the array are answered at once, so a later call for another of its elements finds
  // none.
  SmallVector<CallInst *, 8> Queries;
  for (Function &F : M)
    if (getIntrinsicID(F) == Intrinsic::zgpu_get_sym_loc_by_enum)
      for (User *U : F.users())
        if (auto *Query = dyn_cast<CallInst>(U))
          if (getQueriedGlobal(*Query) == Place.Global)
            Queries.push_back(Query);
  for (CallInst *Query : Queries) {
    // The builder folds what is constant.
    IRBuilder<> Builder(Query);
    Value *Location = Builder.getInt32(Base);
    if (Place.Element) {
      Value *Index = Builder.CreateUDiv(getByteOffset(*Query, Builder), Builder.getInt32(Size));
      Location = Builder.CreateAdd(Builder.CreateMul(Index, Builder.getInt32(Stride)),
                                   Builder.getInt32(First));
    }
    Query->replaceAllUsesWith(Builder.CreateZExtOrTrunc(Location, Query->getType()));
    Query->eraseFromParent();
  }
}

//===----------------------------------------------------------------------===//
// Moving a variable
//===----------------------------------------------------------------------===//

/// Variables between stages count their location in components.
static bool isInterfaceKind(uint32_t Kind) {
  switch (Kind) {
  case SymbolKind::Input:
  case SymbolKind::Output:
  case SymbolKind::PatchInput:
  case SymbolKind::PatchOutput:
  case SymbolKind::BuiltInInput:
  case SymbolKind::BuiltInOutput:
    return true;
  default:
    return false;
  }
}

static MDNode *moveRecord(Module &M, GlobalVariable &Global, const SymbolMove &Move,
                          uint32_t Stored, const ModuleUpdaterHelper *Updater) {
  constexpr unsigned ComponentMaskShift = 18;
  if (!Move.Node)
    return nullptr;
  ZGPUSymbolInfo Info;
  ZGPUSymbolInfo::readFromMDNode(Move.Node, Info);
  // A record of another variable is left alone. One that already has the location is returned as
  // it is, with its mask and its VPC place.
  if (Info.Var != &Global || Info.getLocation() == (Stored & LocationField::Location))
    return Move.Node;

  bool IsPatch = Move.Kind == SymbolKind::PatchInput || Move.Kind == SymbolKind::PatchOutput;
  bool MayShare =
      !IsPatch || Move.KeepComponent ||
      (Move.Kind == SymbolKind::PatchInput && Updater && Updater->getStage() == Stage::Fragment);
  // A patch variable that may not share its location has to begin at component 0. Without an
  // Updater this isn't tested.
  assert((MayShare || !Updater || !Move.Component) &&
         "Assert Index:[17] merging symbols at link time not yet supported");
  Info.LocationWord = LocationField::withLocation(Info.LocationWord, Stored);
  if (Move.ClearVPCPlace)
    Info.LocationWord &= ~LocationField::HasVPCPlace;
  // Variables that share a location say which components they have.
  const bool IsFragmentInput =
      Updater && Updater->getStage() == Stage::Fragment &&
      (Move.Kind == SymbolKind::Input || Move.Kind == SymbolKind::PatchInput);
  bool IsMeshFragment = Updater && Updater->getStageKind() == Stage::MeshFragment;
  if (Move.Kind == SymbolKind::BuiltInInput || IsMeshFragment ||
      (IsFragmentInput && Move.Component)) {
    // Two components from component 1 on give ((1 << 2) - 1) << 1 = 0b0110. The & applies after
    // the shifts and cuts off what would go beyond the fourth component.
    uint32_t Mask = ((1u << Info.ElementCount) - 1) << Move.Component & 0xF;
    // The old four bits are cleared first, because an OR alone would keep the components of the
    // former place.
    Info.IdWord = (Info.IdWord & ~(0xFu << ComponentMaskShift)) | Mask << ComponentMaskShift;
  }
  MDNode *Node = ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info);
  // The lists have to lead to the new node, and the caller needs it for its map.
  replaceInNamedLists(M, Move.Node, Node);
  return Node;
}

MDNode *updateSymbolGetRegLocations(Module &M, StringRef Name, const SymbolMove &Move,
                                    ModuleUpdaterHelper *Updater) {
  GlobalVariable *Global = M.getNamedGlobal(Name);
  // A variable that the module lacks is no error: nothing is moved, and the caller gets its own
  // node back.
  if (!Global)
    return Move.Node;
  // With four channels, location 3 and component 2 are stored as 14. Resources such as images and
  // buffers keep the plain slot number, and their component is ignored.
  uint32_t Stored = isInterfaceKind(Move.Kind) ? ZGLC_NUM_CHANNELS * Move.Location + Move.Component
                                               : Move.Location;
  MDNode *Node = moveRecord(M, *Global, Move, Stored, Updater);

  // A stride of 1 isn't recorded. Each call with another one adds an entry and replaces none.
  if (Move.Stride != 1) {
    LLVMContext &C = M.getContext();
    Constant *Stride = ConstantInt::get(Type::getInt32Ty(C), Move.Stride);
    M.getOrInsertNamedMetadata(ModuleName::VkptrStride)
        ->addOperand(
            MDNode::get(C, {ConstantAsMetadata::get(Global), ConstantAsMetadata::get(Stride)}));
  }
  if (!Move.CheckPerVertex)
    return Node;
  // The calls get the location in components whatever the kind is, which Stored is only for
  // interface kinds.
  rewriteReads(*Global, ZGLC_NUM_CHANNELS * Move.Location + Move.Component);
  bool HasQueries = M.getNamedMetadata(ModuleName::SymbolsPervertexKHR) ||
                    M.getNamedMetadata(ModuleName::SymbolsInterpolateAt);
  // Answering a query erases it, so this waits for the final location. After a preliminary move
  // there would be nothing left to correct.
  if (!Move.IsPreliminary && Updater && HasQueries && Updater->getStage() == Stage::Fragment)
    rewriteLocationQueries(M, Stored, *Global);
  return Node;
}

void expandSymbolLocations(GL_SYMBOL &Symbol, uint32_t ShaderStage, uint32_t Kind, Module &M,
                           GlobalNodeMap &Nodes, ModuleUpdaterHelper *Updater, bool ClearVPCPlace,
                           bool FromEnd) {
  LocationCount Elements = getPerElementLocationCount(Symbol, ShaderStage, Kind, M);
  uint32_t Width = getSymbolRecordComponentCount(Symbol);
  for (uint32_t Element = 0; Element != Elements.Count; ++Element) {
    // Three elements of width 4 at location 5 get the locations 5, 6 and 7 with four channels.
    // FromEnd turns this into 7, 6 and 5.
    const uint32_t Before = FromEnd ? Elements.Count - 1 - Element : Element;
    // An unset component counts as 0. The sum may exceed the channels of one location; the
    // division below carries it on, so component 6 becomes component 2 of the next location.
    const uint32_t Component = std::max<int32_t>(Symbol.component, 0) + Width * Before;
    const uint32_t Location = Symbol.location + Component / ZGLC_NUM_CHANNELS;
    // Marked before clip and cull distances are skipped, so the mask has their locations although
    // no variable is moved for them. Locations 0 and 32 share a bit.
    Symbol.VIDMask |= 1u << (Location % 32);
    // The hardware has one array for both, which is written elsewhere.
    if (Kind == SymbolKind::BuiltInOutput && isClipOrCullDistance(Symbol))
      continue;
    std::string Name = Elements.IsPerElement ? makeArrayElementName(Symbol.getName(), Element)
                                             : Symbol.getName().str();
    GlobalVariable *Global = M.getNamedGlobal(Name);
    SymbolMove Move;
    Move.Kind = Kind;
    // Null when the variable is missing or has no record; then no record is moved.
    Move.Node = Nodes.lookup(Global);
    Move.Location = Location;
    Move.Component = Component % ZGLC_NUM_CHANNELS;
    Move.CheckPerVertex = Kind == SymbolKind::BuiltInInput;
    Move.ClearVPCPlace = ClearVPCPlace;
    MDNode *Node = updateSymbolGetRegLocations(M, Name, Move, Updater);
    if (Global)
      Nodes[Global] = Node;
  }
}

void updateLayerLocation(Module &M, GlobalNodeMap &Nodes, uint32_t Location, uint32_t Component) {
  GlobalVariable *Layer = M.getNamedGlobal("gl_Layer");
  MDNode *Node = Layer ? Nodes.lookup(Layer) : nullptr;
  if (Node) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    if (Info.Var == Layer) {
      // The VPC place has a field of its own beside the location, so it is written in a step of
      // its own before the move below.
      Info.LocationWord =
          LocationField::withVPCPlace(Info.LocationWord, ZGLC_NUM_CHANNELS * Location + Component);
      MDNode *New = ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info);
      replaceInNamedLists(M, Node, New);
      // The move below has to start from this node, because the old one has just been replaced in
      // the lists.
      Nodes[Layer] = Node = New;
    }
  }
  SymbolMove Move;
  Move.Kind = SymbolKind::BuiltInInput;
  Move.Node = Node;
  Move.Location = Location;
  Move.Component = Component;
  // Without gl_Layer the null node comes back, which keeps a null variable out of the map.
  if (MDNode *New = updateSymbolGetRegLocations(M, "gl_Layer", Move, nullptr))
    Nodes[Layer] = New;
}

void updateResourceSymbolLocations(Module &M, uint32_t Kind, uint32_t ShaderStage,
                                   MutableArrayRef<GL_SYMBOL> Symbols,
                                   bool ReadOnlyBuffersAreTextures) {
  bool IsBuffer = Kind == SymbolKind::BufferBlock;
  assert((IsBuffer || Kind == SymbolKind::Image || Kind == SymbolKind::AtomicCounter) &&
         "Assert Index:[41] unexpected symbol type");
  GlobalNodeMap Nodes;
  buildGlobalToMetadataMap(
      Nodes, M.getNamedMetadata(IsBuffer ? ModuleName::SymbolsBuffer : ModuleName::SymbolsConst));
  for (GL_SYMBOL &Symbol : Symbols) {
    if (IsBuffer && ReadOnlyBuffersAreTextures && ShaderStage == Stage::Compute &&
        Symbol.has(RecordFlag::ReadOnly)) {
      // Only the flag is cleared; the record in the module keeps its location.
      Symbol.flags &= ~uint64_t(RecordFlag::UseUAVSlot);
      continue;
    }
    SymbolMove Move;
    Move.Kind = Kind;
    Move.Node = Nodes.lookup(M.getNamedGlobal(Symbol.getName()));
    const bool IsTexture = Kind == SymbolKind::Image && !Symbol.has(RecordFlag::UseUAVSlot);
    // Stored without conversion, since these kinds don't count in components.
    Move.Location = IsTexture ? Symbol.textureSlot : Symbol.UAVSlot;
    updateSymbolGetRegLocations(M, Symbol.getName(), Move, nullptr);
  }
}

//===----------------------------------------------------------------------===//
// Inputs that nobody needs
//===----------------------------------------------------------------------===//

/// Do all uses of a read end in nothing? Collects them, users before what they use.
static bool collectDeadReads(CallInst &Read, bool IsScalar, SmallVectorImpl<CallInst *> &Dead) {
  if (!isRegisterGet(&Read))
    return false;
  for (User *U : Read.users()) {
    // A use without a location operand is of an unknown sort, so the input has to stay.
    if (getLocationOperand(U) == -1)
      return false;
    for (User *Combine : U->users()) {
      // For a scalar any use of the result means that it is needed. For a vector a combine is
      // tolerated as long as nobody uses what it yields.
      if (IsScalar || !isCombineCall(Combine) || !Combine->use_empty())
        return false;
      // One combine takes several components and can turn up with each of them, but it may be
      // erased only once.
      if (!is_contained(Dead, Combine))
        Dead.push_back(cast<CallInst>(Combine));
    }
    Dead.push_back(cast<CallInst>(U));
  }
  Dead.push_back(&Read);
  return true;
}

bool isReadByQueries(const Module &M, StringRef InputName) {
  const GlobalVariable *Global = M.getNamedGlobal(InputName);
  // For "lights[2]" the whole array lights is looked up as well. Without a bracket both are the
  // same variable.
  const GlobalVariable *Whole = M.getNamedGlobal(InputName.split('[').first);
  return any_of(
      ArrayRef<StringRef>{ModuleName::SymbolsInterpolateAt, ModuleName::SymbolsPervertexKHR},
      [&](StringRef List) { return isListed(M, List, Global) || isListed(M, List, Whole); });
}

bool updateInterpolateAtUses(Module &M, StringRef InputName, uint32_t ShaderStage) {
  GlobalVariable *Global = M.getNamedGlobal(InputName);
  // True says that the module has no such input any more, which holds from the start if there is
  // none.
  if (!Global)
    return true;
  if (ShaderStage == Stage::TessControl || ShaderStage == Stage::TessEval ||
      ShaderStage == Stage::Geometry)
    return false;
  if (ShaderStage == Stage::Fragment && isReadByQueries(M, InputName))
    return false;

  // Nothing is erased before every read has passed, so a result of false leaves the module
  // unchanged.
  SmallVector<CallInst *, 16> Dead;
  bool Scalar = isScalar(*Global);
  for (User *U : Global->users()) {
    auto *Read = dyn_cast<CallInst>(U);
    if (!Read || !collectDeadReads(*Read, Scalar, Dead))
      return false;
  }
  // A combine of several reads is found with the first of them, so it goes before all.
  std::stable_partition(Dead.begin(), Dead.end(),
                        [](const CallInst *Call) { return isCombineCall(Call); });
  for (CallInst *Call : Dead)
    Call->eraseFromParent();
  // The variable goes last, as LLVM doesn't allow a value to be erased while it still has uses.
  Global->eraseFromParent();
  return true;
}

} // namespace zcc
