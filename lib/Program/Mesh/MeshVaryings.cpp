//===- MeshVaryings.cpp - From the mesh shader to the fragments -----------===//
//
// The hardware reads the attributes of each vertex from memory into 32 slots of four
// components, where the fragment shader finds them. They stand there in this order:
//
//   attributes of vertices, packed by their interpolation
//   clip and cull distances, position, point size
//   numbers of the primitive that the hardware gives
//   attributes of primitives, as far as there is room; the rest is read from memory
//
//===----------------------------------------------------------------------===//

#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Program/Mesh/FragmentInputs.h"
#include "Program/Mesh/MeshStage.h"
#include "Symbols/InterfaceMatching.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/Support/MathExtras.h"
#include <bitset>

using namespace llvm;
using namespace zgpu;

namespace zcc {

constexpr uint32_t ComponentBytes = 4;
constexpr uint32_t AllComponents = SlotComponents * NumSlots;

namespace {

/// A varying on its way to its place.
struct MeshVarying {
  GL_SYMBOL *Output;
  GL_SYMBOL *Input; ///< null when the fragment shader doesn't read it
  uint32_t Components;
  uint32_t Group = 0; ///< only varyings of one group share a slot
  uint32_t Slot = 0, Component = 0;
};

class MeshLayout {
public:
  /// Who reads the outputs.
  enum class Reader {
    Known,    ///< this fragment shader, or none
    Library,  ///< one that the link of the libraries fits
    Separate, ///< one that must find everything by itself
  };

  MeshLayout(MeshInterface Mesh, MeshInterface Fragment, Reader R = Reader::Known)
      : Mesh(Mesh), Fragment(Fragment), Inputs(Fragment), M(*Mesh.updater->getModule()),
        F(Fragment.updater ? Fragment.updater->getModule() : nullptr),
        IsByLocation(R != Reader::Known), IsSeparate(R == Reader::Separate) {}

  void placeVertexAttributes();
  void placePrimitivesByLocation();
  void placePrimitivesInMemory();
  void placeDistances();
  void placeVertexBuiltIns();
  void placePrimitiveBuiltIns();
  void placeSystemValues();
  void placePrimitiveAttributes();
  void placeCoordinates();
  void writeSizes();
  StringRef getUnplaced() const { return Unplaced; }

private:
  SmallVector<MeshVarying, 16> collect(uint32_t OutputKind, uint32_t InputKind) const;
  static void pack(MutableArrayRef<MeshVarying> Varyings);
  uint32_t countComponents(const GL_SYMBOL &Output) const;
  uint32_t getInterpolationGroup(const MeshVarying &V) const;
  void recordOffset(StringRef Name, uint32_t Offset);
  std::string getName(const GL_SYMBOL &Symbol, const MeshVarying &V, uint32_t Location) const;
  void roundUp() { Next = alignTo(Next, SlotComponents); }
  uint32_t chooseHardwarePlace(StringRef Name);
  uint32_t checkFixedPlace(uint32_t Component, StringRef Name);
  void moveDistanceInputs(uint16_t Id, uint32_t Mask, ArrayRef<uint32_t> Places);
  void addSpecialInput(StringRef Name, uint32_t Semantic, uint32_t Component);
  void placeSystemValue(StringRef Name, uint32_t Semantic, uint16_t Id, unsigned EnabledWord);

  MeshInterface Mesh, Fragment;
  FragmentInputs Inputs;
  Module &M, *F;
  const bool IsByLocation; ///< the fragment shader comes later
  const bool IsSeparate;   ///< and nobody links the two
  uint32_t TakenSlots = 0; ///< a bit for each, when both are separate
  StringRef Unplaced;      ///< an output that finds no place between them
  uint32_t Next = 0;       ///< the first free component
  uint32_t VertexBytes = 0, PrimitiveBytes = 0;
  uint32_t PrimitiveNumber = 0; ///< where the hardware puts it, when the fragments need it
};

/// The mesh shader's own number for a primitive, which travels like any attribute.
/// LowerInt64InputOutput has renamed one of medium precision.
bool isPrimitiveId(const GL_SYMBOL &Output) {
  return Output.getName() == "gl_PrimitiveID" || Output.getName() == "gl_PrimitiveID_i32";
}

} // namespace

//===----------------------------------------------------------------------===//
// Lists of the module
//===----------------------------------------------------------------------===//

/// The shader's stores to a variable go there.
void MeshLayout::recordOffset(StringRef Name, uint32_t Offset) {
  LLVMContext &C = M.getContext();
  if (GlobalVariable *Global = M.getNamedGlobal(Name))
    M.getOrInsertNamedMetadata(ModuleName::MsGvOffsetMap)
        ->addOperand(MDNode::get(
            C, {ConstantAsMetadata::get(Global),
                ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(C), Offset))}));
}

/// A location of an array or a matrix is an element with a variable of its own.
std::string MeshLayout::getName(const GL_SYMBOL &Symbol, const MeshVarying &V,
                                uint32_t Location) const {
  std::string Element = makeArrayElementName(Symbol.getName(), Location);
  const Module *Owner = &Symbol == V.Output ? &M : F;
  return V.Output->has(RecordFlag::Array) || Owner->getNamedGlobal(Element)
             ? Element
             : Symbol.getName().str();
}

/// Words of an attribute for the hardware, which copies it from one component of the vertex in
/// memory to another one of the fragments.
static std::array<uint32_t, 8> describeAttribute(uint32_t From, uint32_t Count, uint32_t Semantic,
                                                 uint32_t To) {
  static constexpr uint32_t Formats[] = {0, 75, 104, 114, 131};
  assert(Count >= 1 && Count <= 4 && "Unexpected number of components!");
  uint32_t Mask = maskTrailingOnes<uint32_t>(Count) << To % SlotComponents;
  return {From * ComponentBytes, 0, Count, Formats[Count], To, Mask, To, Semantic};
}

//===----------------------------------------------------------------------===//
// Attributes of vertices
//===----------------------------------------------------------------------===//

SmallVector<MeshVarying, 16> MeshLayout::collect(uint32_t OutputKind, uint32_t InputKind) const {
  SmallVector<MeshVarying, 16> Varyings;
  for (GL_SYMBOL &Output : (*Mesh.symbols)[OutputKind]) {
    if (!Output.has(RecordFlag::Used))
      continue;
    GL_SYMBOL *Input = nullptr;
    if (F)
      Input =
          findMatchingSymbolRecord(Output, InputKind, (*Fragment.symbols)[InputKind], {false, true})
              .Symbol;
    if (isPrimitiveId(Output) && !(Input = Inputs.findBuiltIn(BuiltInIndex::PrimitiveId)) &&
        !IsByLocation)
      continue;
    Varyings.push_back({&Output, Input, countComponents(Output)});
  }
  return Varyings;
}

/// The record counts numbers; one of 64 bits has two components.
uint32_t MeshLayout::countComponents(const GL_SYMBOL &Output) const {
  const GlobalVariable *Global = M.getNamedGlobal(makeArrayElementName(Output.getName(), 0));
  if (!Global)
    Global = M.getNamedGlobal(Output.getName());
  return Global && !Global->getValueType()->isArrayTy() ? getVectorLength(Global->getValueType())
                                                        : getSymbolRecordComponentCount(Output);
}

/// How the fragment shader reads a varying. What the mesh shader says of it doesn't count.
uint32_t MeshLayout::getInterpolationGroup(const MeshVarying &V) const {
  constexpr uint32_t AtVertices = 100;
  if (!V.Input)
    return getInterpolationMode(*V.Output);
  if (const NamedMDNode *List = F->getNamedMetadata(ModuleName::SymbolsPervertexKHR))
    for (const MDNode *Node : List->operands())
      if (auto *Global = getListedVariable(Node);
          Global && Global->getName().split('[').first == V.Input->getName())
        return AtVertices;
  return getInterpolationMode(*V.Input);
}

/// The places that the shader itself has given.
static void takeLocations(MutableArrayRef<MeshVarying> Varyings) {
  for (MeshVarying &V : Varyings) {
    V.Slot = V.Output->location;
    V.Component = std::max<int32_t>(V.Output->component, 0);
    assert(V.Slot + V.Output->numLocations <= NumSlots && "no enough space for MS output!");
  }
}

/// Large ones first, and in each group the next one fills the holes that these have left.
void MeshLayout::pack(MutableArrayRef<MeshVarying> Varyings) {
  stable_sort(Varyings, [&](const MeshVarying &A, const MeshVarying &B) {
    auto Key = [&](const MeshVarying &V) {
      return std::make_tuple(V.Group, -int(V.Output->numLocations), -int(V.Components));
    };
    return Key(A) < Key(B);
  });
  std::bitset<AllComponents> Taken;
  uint32_t Start = 0, End = 0;
  for (size_t I = 0; I != Varyings.size(); ++I) {
    MeshVarying &V = Varyings[I];
    if (I && V.Group != Varyings[I - 1].Group)
      Start = End;
    auto IsFree = [&](uint32_t First) {
      for (uint32_t L = 0; L != V.Output->numLocations; ++L)
        for (uint32_t C = 0; C != V.Components; ++C)
          if (First + L * SlotComponents + C >= AllComponents ||
              Taken[First + L * SlotComponents + C])
            return false;
      return true;
    };
    uint32_t First = Start * SlotComponents;
    while (First % SlotComponents + V.Components > SlotComponents || !IsFree(First)) {
      ++First;
      assert(First < AllComponents && "no enough space for MS output!");
    }
    for (uint32_t L = 0; L != V.Output->numLocations; ++L)
      for (uint32_t C = 0; C != V.Components; ++C)
        Taken.set(First + L * SlotComponents + C);
    V.Slot = First / SlotComponents;
    V.Component = First % SlotComponents;
    End = std::max<uint32_t>(End, V.Slot + V.Output->numLocations);
  }
}

void MeshLayout::placeVertexAttributes() {
  struct SlotUse {
    uint32_t First = AllComponents, End = 0;
  };
  std::array<SlotUse, NumSlots> Slots;
  SmallVector<MeshVarying, 16> Varyings = collect(SymbolKind::Output, SymbolKind::Input);
  for (MeshVarying &V : Varyings)
    V.Group = getInterpolationGroup(V);
  if (IsByLocation)
    takeLocations(Varyings);
  else
    pack(Varyings);
  for (const MeshVarying &V : Varyings)
    for (uint32_t L = 0; L != V.Output->numLocations; ++L) {
      uint32_t First = (V.Slot + L) * SlotComponents + V.Component;
      SlotUse &Slot = Slots[V.Slot + L];
      Slot.First = std::min(Slot.First, First);
      Slot.End = std::max(Slot.End, First + V.Components);
      Next = std::max(Next, First + V.Components);
      recordOffset(getName(*V.Output, V, L), First * ComponentBytes);
      if (V.Input)
        Inputs.move(SymbolKind::Input, getName(*V.Input, V, L), First);
    }
  for (const SlotUse &Slot : Slots)
    if (Slot.End) {
      addNamedWords(M, ModuleName::MsVertAttr,
                    describeAttribute(Slot.First, Slot.End - Slot.First, 0, Slot.First));
      TakenSlots |= 1u << Slot.First / SlotComponents;
    }
  VertexBytes = Next * ComponentBytes;
}

/// For what only the hardware reads. Separate fragment shaders may look for built-ins in the last
/// slots, so it gets one that neither these nor the shader's own attributes need.
uint32_t MeshLayout::chooseHardwarePlace(StringRef Name) {
  if (!IsSeparate)
    return Next;
  const uint32_t Slot = countTrailingOnes(TakenSlots | getFixedSlots());
  if (Slot == NumSlots) {
    Unplaced = Name;
    return 0;
  }
  TakenSlots |= 1u << Slot;
  return Slot * SlotComponents;
}

/// Of an output that separate fragment shaders may look for there.
uint32_t MeshLayout::checkFixedPlace(uint32_t Component, StringRef Name) {
  if (TakenSlots >> Component / SlotComponents & 1)
    Unplaced = Name;
  return Component;
}

/// The shader's clip and cull distances are one array for the hardware, in two variables.
void MeshLayout::placeDistances() {
  constexpr uint32_t FirstSemantic = 208;
  roundUp();
  SmallVector<uint32_t, 8> Places; // components of the array's elements
  for (uint32_t K = 0; K != 2; ++K) {
    std::string Name = ("gl_CombinedClipCullDistances" + Twine(K)).str();
    GlobalVariable *Global = M.getNamedGlobal(Name);
    if (!Global)
      break;
    uint32_t Count = getVectorLength(Global->getValueType());
    addNamedWords(
        M, ModuleName::MsVertAttr,
        describeAttribute(Next, Count, FirstSemantic + K, chooseHardwarePlace("gl_ClipDistance")));
    recordOffset(Name, Next * ComponentBytes);
    for (uint32_t I = 0; I != Count; ++I)
      Places.push_back(Next++);
    VertexBytes = std::max(VertexBytes, Next * ComponentBytes);
  }
  const StageSummary Info = readDXMetaInfoGlobal(findDXMetaInfo(M));
  moveDistanceInputs(BuiltInIndex::ClipDistance, Info.clipMask, Places);
  moveDistanceInputs(BuiltInIndex::CullDistance, Info.cullMask, Places);
}

/// Mask has a bit for each element of the hardware's array that belongs to this one. A distance
/// that the mesh shader doesn't write is 0.
void MeshLayout::moveDistanceInputs(uint16_t Id, uint32_t Mask, ArrayRef<uint32_t> Places) {
  const uint32_t First = Mask ? countTrailingZeros(Mask) : 0, Count = countPopulation(Mask);
  const bool IsClip = Id == BuiltInIndex::ClipDistance;
  for (uint32_t I = 0; IsSeparate && I != Count; ++I) {
    const uint32_t Place =
        checkFixedPlace(getFixedPlace(Id, I), IsClip ? "gl_ClipDistance" : "gl_CullDistance");
    addNamedWords(M, ModuleName::MsVertAttr, describeAttribute(Places[First + I], 1, 0, Place));
  }
  const GL_SYMBOL *Input = Inputs.findBuiltIn(Id);
  if (!Input)
    return;
  for (uint32_t I = 0; I != std::max<uint32_t>(Input->arraySize, 1); ++I) {
    std::string Name = makeArrayElementName(Input->getName(), I);
    if (I < Count)
      Inputs.move(SymbolKind::BuiltInInput, Name, Places[First + I]);
    else
      removeUnwrittenBuiltinInput(*Fragment.updater, Name);
  }
}

void MeshLayout::placeVertexBuiltIns() {
  roundUp();
  for (uint16_t Id : {BuiltInIndex::Position, BuiltInIndex::PointSize})
    for (const GL_SYMBOL &Output : (*Mesh.symbols)[SymbolKind::BuiltInOutput]) {
      if (Output.symbolID != Id || !Output.has(RecordFlag::Used))
        continue;
      uint32_t Count = Id == BuiltInIndex::Position ? 4 : 1;
      addNamedWords(
          M, ModuleName::MsVertAttr,
          describeAttribute(Next, Count,
                            Id == BuiltInIndex::Position ? Semantic::Position : Semantic::PointSize,
                            chooseHardwarePlace(Output.getName())));
      recordOffset(Output.getName(), Next * ComponentBytes);
      VertexBytes = std::max(VertexBytes, (Next + Count) * ComponentBytes);
      Next += SlotComponents;
    }
}

//===----------------------------------------------------------------------===//
// Primitives
//===----------------------------------------------------------------------===//

/// Tells the driver that the hardware must write a value of its own to this component.
void MeshLayout::addSpecialInput(StringRef Name, uint32_t Semantic, uint32_t Component) {
  constexpr uint32_t SpecialInput = 37;
  if (M.getNamedGlobal(Name))
    return;
  Type *Int32 = Type::getInt32Ty(M.getContext());
  ZGPUSymbolInfo Info;
  Info.Var = new GlobalVariable(M, Int32, false, GlobalValue::ExternalLinkage,
                                UndefValue::get(Int32), Name);
  Info.Category = SpecialInput;
  Info.ElementCount = 1;
  Info.LocationWord = Component / SlotComponents | uint64_t(Component % SlotComponents)
                                                       << LocationField::Component;
  Info.IdWord = makeIntegerIdWord(Semantic);
  M.getOrInsertNamedMetadata(ModuleName::SymbolsInput)
      ->addOperand(ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info));
}

/// Layer, viewport and shading rate go with the indices; the hardware passes them on. Reading one
/// that the mesh shader doesn't write gives 0.
void MeshLayout::placeSystemValue(StringRef Name, uint32_t Semantic, uint16_t Id,
                                  unsigned EnabledWord) {
  GL_SYMBOL *Input = Inputs.findBuiltIn(Id);
  if (!Input && !IsSeparate)
    return;
  uint32_t Enabled[3] = {};
  if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::MsPrimAttrEnabled);
      List && List->getNumOperands())
    readMetaWords(getConstantOperand(List->getOperand(0), 0), Enabled);
  if (IsSeparate) {
    const bool IsLayer = Id == BuiltInIndex::Layer;
    if (Enabled[EnabledWord] && getFixedLocation(Id))
      addSpecialInput(
          Name, Semantic,
          checkFixedPlace(getFixedPlace(Id), IsLayer ? "gl_Layer" : "gl_ViewportIndex"));
    return;
  }
  if (!Enabled[EnabledWord]) {
    Input->flags &= ~(RecordFlag::Used | RecordFlag::Active);
    removeUnwrittenBuiltinInput(*Fragment.updater, Input->getName());
    return;
  }
  addSpecialInput(Name, Semantic, Next);
  Inputs.move(SymbolKind::BuiltInInput, Input->getName(), Next++);
}

void MeshLayout::placePrimitiveBuiltIns() {
  roundUp();
  if (Inputs.findBuiltIn(BuiltInIndex::ViewIndex))
    bindViewIndexInputSlot(*Fragment.updater, Next++);
  const GL_SYMBOL *Id = Inputs.findBuiltIn(BuiltInIndex::PrimitiveId);
  if (F && (Id || !(*Fragment.symbols)[SymbolKind::PatchInput].empty())) {
    PrimitiveNumber = Next++;
    F->addModuleFlag(Module::Override, ModuleName::MeshprimidVpcIndex, PrimitiveNumber);
    if (Id && none_of((*Mesh.symbols)[SymbolKind::PatchOutput], isPrimitiveId)) {
      addSpecialInput(ModuleName::MeshPrimitiveID, Semantic::MeshPrimitiveId, PrimitiveNumber);
      Inputs.move(SymbolKind::BuiltInInput, Id->getName(), PrimitiveNumber);
    }
  }
  placeSystemValues();
  assert(Next <= AllComponents && "Ran out of VPC space allocating mesh shader outputs.");
}

void MeshLayout::placeSystemValues() {
  placeSystemValue(ModuleName::LayerOutput, 153, BuiltInIndex::Layer, 1);
  placeSystemValue(ModuleName::ViewportOutput, 154, BuiltInIndex::Viewport, 0);
  placeSystemValue(ModuleName::ShadingRateOutput, 217, BuiltInIndex::ShadingRate, 2);
}

void MeshLayout::placePrimitiveAttributes() {
  SmallVector<MeshVarying, 16> Varyings = collect(SymbolKind::PatchOutput, SymbolKind::PatchInput);
  roundUp();
  if (Varyings.empty())
    return;
  uint32_t Room = (AllComponents - Next) * ComponentBytes, Fitting = 0;
  bool IsInMemory = false;
  pack(Varyings);
  for (const MeshVarying &V : Varyings)
    for (uint32_t L = 0; L != V.Output->numLocations; ++L) {
      uint32_t Offset = ((V.Slot + L) * SlotComponents + V.Component) * ComponentBytes;
      uint32_t End = Offset + V.Components * ComponentBytes;
      recordOffset(getName(*V.Output, V, L), Offset);
      PrimitiveBytes = std::max(PrimitiveBytes, End);
      if (End <= Room)
        Fitting = std::max(Fitting, End);
      if (!V.Input)
        continue;
      std::string Name = getName(*V.Input, V, L);
      if (End <= Room) {
        Inputs.move(SymbolKind::PatchInput, Name, Next + Offset / ComponentBytes);
        if (isPrimitiveId(*V.Output))
          Inputs.makeOrdinary(Name);
      } else if (GlobalVariable *Input = F->getNamedGlobal(Name)) {
        replaceGetRegInterpolation(*Fragment.updater, *Input, Offset);
        IsInMemory = true;
      }
    }
  if (Fitting) {
    addNamedWords(M, ModuleName::MsPrimAttr, {0, 0, Fitting / ComponentBytes, Next});
    Next += Fitting / ComponentBytes;
  }
  if (IsInMemory) {
    F->addModuleFlag(Module::Override, ModuleName::MfsPrimattrstride, PrimitiveBytes);
    addSpecialInput(ModuleName::MeshPrimitiveID, Semantic::MeshPrimitiveId, PrimitiveNumber);
  }
  assert(Next <= AllComponents && "Ran out of VPC space allocating mesh shader outputs.");
}

/// The hardware copies them in one piece, so the fragment shader has them in the same order: see
/// LibraryInputs.cpp. What is recorded counts from the shader's own number for the primitive, which
/// stands in front of location 0.
void MeshLayout::placePrimitivesByLocation() {
  SmallVector<MeshVarying, 16> Varyings = collect(SymbolKind::PatchOutput, SymbolKind::PatchInput);
  if (Varyings.empty())
    return;
  uint32_t First = ~0u, End = 0;
  for (MeshVarying &V : Varyings) {
    const bool IsId = isPrimitiveId(*V.Output);
    V.Slot = IsId ? 0 : V.Output->location + 1;
    V.Component = IsId ? 0 : std::max<int32_t>(V.Output->component, 0);
    assert(V.Slot + V.Output->numLocations <= NumSlots + 1 && "no enough space for MS output!");
    First = std::min(First, V.Slot * SlotComponents);
    End = std::max(End, IsId ? 1 : (V.Slot + V.Output->numLocations) * SlotComponents);
  }
  for (const MeshVarying &V : Varyings)
    for (uint32_t L = 0; L != V.Output->numLocations; ++L)
      recordOffset(getName(*V.Output, V, L),
                   ((V.Slot + L) * SlotComponents + V.Component - First) * ComponentBytes);
  PrimitiveBytes = (End - First) * ComponentBytes;
  addNamedWords(M, ModuleName::MsPrimAttr, {0, 0, End - First, First});
}

/// Separate fragment shaders read them there: see SeparateInputs.cpp.
void MeshLayout::placePrimitivesInMemory() {
  for (MeshVarying &V : collect(SymbolKind::PatchOutput, SymbolKind::PatchInput)) {
    if (isPrimitiveId(*V.Output)) {
      recordOffset(V.Output->getName(), 0);
      addNamedWords(
          M, ModuleName::MsPrimAttr,
          {0, 0, 1,
           checkFixedPlace(getFixedPlace(BuiltInIndex::PrimitiveId), V.Output->getName())});
      PrimitiveBytes = std::max(PrimitiveBytes, SeparatePrimitive::LocationBytes);
      continue;
    }
    for (uint32_t L = 0; L != V.Output->numLocations; ++L)
      recordOffset(getName(*V.Output, V, L), SeparatePrimitive::getOffset(*V.Output, L));
    PrimitiveBytes = SeparatePrimitive::Bytes;
    addSpecialInput(ModuleName::MeshPrimitiveID, Semantic::MeshPrimitiveId,
                    checkFixedPlace(SeparatePrimitive::getNumberPlace(), V.Output->getName()));
  }
}

/// The hardware writes how near a fragment is to each corner, with or without perspective, and
/// where it lies in a point.
void MeshLayout::placeCoordinates() {
  for (uint16_t Id : {BuiltInIndex::Barycentric, BuiltInIndex::PointCoordinate}) {
    if (!Inputs.findBuiltIn(Id))
      continue;
    roundUp();
    assert(Next < AllComponents && "Ran out of VPC space allocating mesh shader outputs.");
    for (const GL_SYMBOL &Input : (*Fragment.symbols)[SymbolKind::BuiltInInput])
      if (Input.symbolID == Id)
        Inputs.move(SymbolKind::BuiltInInput, Input.getName(), Next);
    Next += SlotComponents;
  }
}

//===----------------------------------------------------------------------===//
// Buffers
//===----------------------------------------------------------------------===//

void MeshLayout::writeSizes() {
  MeshStageRecord Sizes = readMeshRecord(M);
  Sizes.vertexStride = VertexBytes;
  Sizes.primitiveStride = PrimitiveBytes;
  Sizes.vertexBytes = Sizes.maxVertices * VertexBytes;
  Sizes.primitiveBytes = Sizes.maxPrimitives * PrimitiveBytes;
  Sizes.indexBytes = Sizes.maxPrimitives * Sizes.getEntryBytes();
  for (StringRef Flag :
       {ModuleName::MsHasViewDependentVertAttr, ModuleName::MsHasViewDependentIndexBuf,
        ModuleName::MsHasViewDependentVisStream, ModuleName::MsHasViewDependentPrimAttr})
    M.addModuleFlag(Module::Error, Flag, 1);

  const GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV bogus Null check");
  if (uint32_t Views = readDXMetaInfoGlobal(metaGV).numViews; Views > 1) {
    Sizes.vertexViewStride = Sizes.vertexBytes;
    Sizes.primitiveViewStride = Sizes.primitiveBytes;
    Sizes.indexViewStride = Sizes.indexBytes;
    Sizes.visibilityViewStride = Sizes.visibilityBytes;
    Sizes.vertexBytes *= Views;
    Sizes.primitiveBytes *= Views;
    Sizes.indexBytes *= Views;
  }
  Sizes.outputBytes =
      Sizes.vertexBytes + Sizes.primitiveBytes + Sizes.indexBytes + Sizes.visibilityBytes;
  writeMeshRecord(M, Sizes);
}

void layoutMeshOutputs(MeshInterface Mesh, MeshInterface Fragment) {
  MeshLayout Layout(Mesh, Fragment);
  Layout.placeVertexAttributes();
  Layout.placeDistances();
  Layout.placeVertexBuiltIns();
  Layout.placePrimitiveBuiltIns();
  Layout.placePrimitiveAttributes();
  Layout.placeCoordinates();
  Layout.writeSizes();
}

void layoutMeshOutputsByLocation(MeshInterface Mesh) {
  MeshLayout Layout(Mesh, {}, MeshLayout::Reader::Library);
  Layout.placeVertexAttributes();
  Layout.placePrimitivesByLocation();
  Layout.placeDistances();
  Layout.placeVertexBuiltIns();
  Layout.writeSizes();
}

StringRef layoutSeparateMeshOutputs(MeshInterface Mesh) {
  MeshLayout Layout(Mesh, {}, MeshLayout::Reader::Separate);
  Layout.placeVertexAttributes();
  Layout.placePrimitivesInMemory();
  Layout.placeDistances();
  Layout.placeVertexBuiltIns();
  Layout.placeSystemValues();
  Layout.writeSizes();
  return Layout.getUnplaced();
}

} // namespace zcc
