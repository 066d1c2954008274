//===- PerViewVaryings.cpp - Outputs that differ between the views --------===//
//
// Every output that depends on the view gets a variable for each view. What all views share
// comes first, then a block for each view, with the same order inside:
//
//   uv 0,  side (view 0) 4,  position (view 0) 8,  side (view 1) 12,  position (view 1) 16
//
// The fragment shader reads the block of view 0. The driver learns from the stage's record
// where the blocks begin and how far they are apart, and adds the distance for other views.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Foundation/SymbolInfo.h"
#include "Program/Passes/ViewExpansion.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include <map>

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

constexpr uint32_t LocationComponents = 4, NumSlots = 32, MostViewDependent = 30;

/// Built-ins that can differ, with the id of their copies and the flag that tells the driver.
struct BuiltInRow {
  uint32_t Id, CopyId, Flag;
};
constexpr BuiltInRow BuiltIns[] = {
    {0, 0, 0},
    {Semantic::PointSize, Semantic::ViewPointSize, 0x80},
    {Semantic::Position, Semantic::ViewPosition, 0},
    {Semantic::Layer, Semantic::ViewLayer, 0x20},
    {Semantic::Viewport, Semantic::ViewViewport, 0x10},
    {Semantic::ClipCullVector0, Semantic::ViewClipCullVector0, 0x100},
    {Semantic::ClipCullVector1, Semantic::ViewClipCullVector1, 0x200},
    {Semantic::ShadingRate, Semantic::ViewShadingRate, 0x40}};

const BuiltInRow *findBuiltIn(uint32_t Id) {
  const auto *Row = find_if(BuiltIns, [&](const BuiltInRow &Row) { return Row.Id == Id; });
  return Row == std::end(BuiltIns) ? nullptr : Row;
}

struct VertexOutput {
  MDNode *Node = nullptr;
  ZGPUSymbolInfo Info;
  CallInst *Write = nullptr;
  bool IsPerView = false;
  uint32_t Slot = 0; ///< of view 0, in components
  SmallVector<GlobalVariable *, 4> Copies;

  Type *getType() const { return Info.Var->getValueType(); }
};

struct FragmentInput {
  MDNode *Node;
  ZGPUSymbolInfo Info;
  const VertexOutput *Source = nullptr; ///< null: the hardware gives it
};

/// Inputs of a fragment shader that don't come from the vertex shader, in the order in which they
/// follow the varyings.
constexpr uint32_t HardwareInputs[] = {Semantic::PrimitiveId, Semantic::ViewId,
                                       Semantic::PointCoordinate, Semantic::BarycentricCoordinate};

class ViewVaryings {
public:
  ViewVaryings(const ViewDependence &Views, Module *Fragment, ViewSet Set)
      : Views(Views), M(*Views.getMain().getParent()), Fragment(Fragment), Set(Set) {}

  bool classifyOutputs();
  bool matchInputs();
  void assignSlots();
  void makeLoop();
  void moveInputs();
  void tellDriver();

private:
  const VertexOutput *findSource(const ZGPUSymbolInfo &Input) const;
  void place(Module &In, MDNode *Node, ZGPUSymbolInfo &Info, uint32_t Component, bool InVPC);

  const ViewDependence &Views;
  Module &M;
  Module *Fragment;
  ViewSet Set;
  std::vector<VertexOutput> Outputs;
  std::vector<FragmentInput> Inputs;
  uint32_t FirstViewComponent = 0, ViewStride = 0, Flags = 8;
};

} // namespace

//===----------------------------------------------------------------------===//
// Does the program allow it?
//===----------------------------------------------------------------------===//

bool ViewVaryings::classifyOutputs() {
  if (Set.Count < 2 || Views.getViewLoads().empty() || !fitsViewLimit(M, Set.Count))
    return false;
  std::map<const GlobalVariable *, SmallVector<CallInst *, 1>> Writes;
  for (Instruction &I : instructions(Views.getMain()))
    if (GlobalVariable *Output = getWrittenOutput(&I))
      Writes[Output].push_back(cast<CallInst>(&I));
  const BasicBlock *Last = getReturnBlock(Views.getMain());

  NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsOutput);
  if (!List)
    return false;
  uint32_t NumPerView = 0, NumPlaces = 0;
  for (MDNode *Node : List->operands()) {
    VertexOutput Output;
    Output.Node = Node;
    ZGPUSymbolInfo::readFromMDNode(Node, Output.Info);
    if (!Output.Info.Var)
      continue;
    ArrayRef<CallInst *> Own = Writes[Output.Info.Var];
    Output.IsPerView =
        any_of(Own, [&](CallInst *Write) { return Views.differs(Write->getArgOperand(1)); });
    // Only a whole value, written once at the end, can be collected for each view.
    if (!findBuiltIn(Output.Info.getId()) || Output.getType()->isAggregateType())
      return false;
    if (Output.IsPerView) {
      if (Own.size() != 1 || Own.front()->getParent() != Last ||
          Own.front()->getArgOperand(1)->getType() != Output.getType())
        return false;
      Output.Write = Own.front();
    }
    NumPerView += Output.IsPerView;
    NumPlaces += Output.IsPerView ? Set.Count : 1;
    Outputs.push_back(std::move(Output));
  }
  return NumPerView && NumPerView <= MostViewDependent && NumPlaces <= NumSlots;
}

const VertexOutput *ViewVaryings::findSource(const ZGPUSymbolInfo &Input) const {
  auto Find = [&](auto Matches) {
    auto Found = find_if(Outputs, Matches);
    return Found == Outputs.end() ? nullptr : &*Found;
  };
  if (const VertexOutput *Output = Find([&](const VertexOutput &Output) {
        return Output.Info.getId() == Input.getId() &&
               Output.Info.getLocation() == Input.getLocation();
      }))
    return Output;
  // Distances are an array here, and two vectors there.
  StringRef Index = Input.Var->getName();
  uint32_t Number;
  if (Input.getId() || !Index.consume_front("gl_ClipDistance[") || !Index.consume_back("]") ||
      Index.getAsInteger(10, Number) || Number > 7)
    return nullptr;
  const uint32_t Id = Number < 4 ? Semantic::ClipCullVector0 : Semantic::ClipCullVector1;
  return Find([&](const VertexOutput &Output) { return Output.Info.getId() == Id; });
}

bool ViewVaryings::matchInputs() {
  NamedMDNode *List = Fragment ? Fragment->getNamedMetadata(ModuleName::SymbolsInput) : nullptr;
  if (!List)
    return true;
  for (MDNode *Node : List->operands()) {
    FragmentInput Input{Node, {}};
    ZGPUSymbolInfo::readFromMDNode(Node, Input.Info);
    if (!Input.Info.Var || Input.Info.Category != LGT_INTERPOLATED_VARYING)
      continue;
    Input.Source = findSource(Input.Info);
    if (!Input.Source && !is_contained(HardwareInputs, Input.Info.getId()))
      return false;
    Inputs.push_back(std::move(Input));
  }
  return true;
}

//===----------------------------------------------------------------------===//
// The vertex shader
//===----------------------------------------------------------------------===//

void ViewVaryings::place(Module &In, MDNode *Node, ZGPUSymbolInfo &Info, uint32_t Component,
                         bool InVPC) {
  Info.LocationWord = LocationField::withLocation(Info.LocationWord, Component);
  if (InVPC)
    Info.LocationWord = LocationField::withVPCPlace(Info.LocationWord, Component);
  MDNode *New = ZGPUSymbolInfo::writeToMDNode(In.getContext(), Info);
  if (Node)
    replaceInNamedLists(In, Node, New);
  else
    In.getNamedMetadata(ModuleName::SymbolsOutput)->addOperand(New);
}

void ViewVaryings::assignSlots() {
  std::vector<VertexOutput *> Order;
  for (VertexOutput &Output : Outputs)
    Order.push_back(&Output);
  stable_sort(Order, [](const VertexOutput *A, const VertexOutput *B) {
    auto Key = [](const VertexOutput *Output) {
      return std::make_tuple(Output->IsPerView, Output->Info.getId() != 0,
                             Output->Info.getLocation());
    };
    return Key(A) < Key(B);
  });
  uint32_t Next = 0;
  for (VertexOutput *Output : Order) {
    if (Output->IsPerView && !ViewStride)
      FirstViewComponent = Next;
    ViewStride += LocationComponents * Output->IsPerView;
    Output->Slot = Next;
    Next += LocationComponents;
  }

  for (VertexOutput *Output : Order) {
    if (!Output->IsPerView) {
      place(M, Output->Node, Output->Info, Output->Slot, false);
      continue;
    }
    GlobalVariable *Global = Output->Info.Var;
    const BuiltInRow &Row = *findBuiltIn(Output->Info.getId());
    Flags |= Row.Flag;
    for (uint32_t View = 0; View != Set.Count; ++View) {
      auto *Copy =
          new GlobalVariable(M, Output->getType(), false, GlobalValue::ExternalLinkage, nullptr,
                             Global->getName() + "$$view_" + Twine(View) + "$$", nullptr,
                             GlobalValue::NotThreadLocal, Global->getAddressSpace());
      Copy->setAlignment(Global->getAlign());
      Output->Copies.push_back(Copy);
      ZGPUSymbolInfo Info = Output->Info;
      Info.Var = Copy;
      if (Row.Id) {
        Type *Element = Output->getType()->getScalarType();
        const unsigned Length = getVectorLength(Output->getType());
        Info.IdWord = makeSymbolIdWord(Row.CopyId, Length, Element->isIntegerTy(),
                                       ModuleUpdaterHelper::isHalfPrecisionType(Element));
      }
      place(M, nullptr, Info, Output->Slot + ViewStride * View, false);
    }
  }
}

void ViewVaryings::makeLoop() {
  ViewLoop Loop(Views.getMain(), Set.Count);
  Loop.keepInputsAndOutputsOutside();

  IRBuilder<> Builder(M.getContext());
  for (VertexOutput &Output : Outputs) {
    if (!Output.IsPerView)
      continue;
    Type *T = Output.getType();
    auto *Array = ArrayType::get(T, Set.Count);
    Builder.SetInsertPoint(Loop.Preheader->getTerminator());
    Value *Memory = Builder.CreateAlloca(Array);
    auto GetElement = [&](Value *View) {
      return Builder.CreateInBoundsGEP(Array, Memory, {Builder.getInt32(0), View});
    };
    Builder.SetInsertPoint(Loop.End);
    Builder.CreateStore(Output.Write->getArgOperand(1), GetElement(Loop.View));

    Builder.SetInsertPoint(Output.Write);
    for (uint32_t View = 0; View != Set.Count; ++View) {
      Value *V =
          Set.contains(View)
              ? static_cast<Value *>(Builder.CreateLoad(T, GetElement(Builder.getInt32(View))))
              : Constant::getNullValue(T);
      Type *Element = T->getScalarType();
      Constant *Pointer = ConstantExpr::getPointerBitCastOrAddrSpaceCast(Output.Copies[View],
                                                                         Element->getPointerTo());
      const unsigned ID = getIntrinsicID(Output.Write);
      CallInst *Write = Builder.CreateCall(
          Intrinsic::getDeclaration(&M, ID, {Pointer->getType(), T}),
          {Pointer, V, Builder.getInt32(0), Builder.getInt32(getVectorLength(T))});
      Write->copyMetadata(*Output.Write);
      Write->setDoesNotThrow();
    }
  }
  for (VertexOutput &Output : Outputs)
    if (Output.IsPerView) {
      Output.Write->eraseFromParent();
      eraseGlobal(Output.Info.Var);
    }
  for (LoadInst *Load : Views.getViewLoads()) {
    Load->replaceAllUsesWith(Loop.View);
    Load->eraseFromParent();
  }
  eraseGlobal(Views.getViewInput());
}

//===----------------------------------------------------------------------===//
// The fragment shader and the driver
//===----------------------------------------------------------------------===//

/// Reads of an input name its place, which has moved on by Distance.
static void moveReads(GlobalVariable &Input, uint32_t Distance) {
  SmallVector<User *, 8> Worklist(Input.users());
  while (!Worklist.empty()) {
    User *U = Worklist.pop_back_val();
    if (isa<Constant>(U)) {
      Worklist.append(U->user_begin(), U->user_end());
      continue;
    }
    if (!isInputRead(U))
      continue;
    for (User *Read : U->users()) {
      const unsigned ID = getIntrinsicID(Read);
      if (ID != Intrinsic::zgpu_ldlv && ID != Intrinsic::zgpu_interpolate)
        continue;
      auto *Call = cast<CallInst>(Read);
      const unsigned Operand = ID == Intrinsic::zgpu_ldlv ? 1 : 2;
      IRBuilder<> Builder(Call);
      Call->setArgOperand(
          Operand, Builder.CreateAdd(Call->getArgOperand(Operand), Builder.getInt32(Distance)));
    }
  }
}

void ViewVaryings::moveInputs() {
  uint32_t Next = FirstViewComponent + ViewStride;
  for (const FragmentInput &Input : Inputs)
    if (Input.Source)
      Next = std::max(Next, Input.Source->Slot + LocationComponents);
  for (FragmentInput &Input : Inputs) {
    const uint32_t Old = Input.Info.getLocation();
    uint32_t Component =
        Next + LocationComponents * (find(HardwareInputs, Input.Info.getId()) - HardwareInputs);
    if (Input.Source) // a distance is one component of its vector
      Component = Input.Source->Slot +
                  (Input.Source->Info.getId() == Input.Info.getId() ? 0 : Old % LocationComponents);
    moveReads(*Input.Info.Var, Component - Old);
    place(*Fragment, Input.Node, Input.Info, Component, true);
  }
}

void ViewVaryings::tellDriver() {
  GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV is Null");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  Info.moreFlags |= Flags;
  Info.firstViewVarying = FirstViewComponent;
  Info.viewStride = ViewStride;
  writeDXMetaInfoGlobal(*metaGV, Info);
}

bool expandVaryingsPerView(const ViewDependence &Views, Module *Fragment, ViewSet Set) {
  ViewVaryings Varyings(Views, Fragment, Set);
  if (!Varyings.classifyOutputs() || !Varyings.matchInputs())
    return false;
  Varyings.assignSlots();
  Varyings.makeLoop();
  Varyings.moveInputs();
  Varyings.tellDriver();
  return true;
}

} // namespace zcc
