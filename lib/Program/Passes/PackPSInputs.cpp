//===- PackPSInputs.cpp - Inputs of a fragment shader without gaps --------===//
//
// Between two stages a location takes four components, whatever is in it. When the
// linker allows it, each location keeps only as many as somebody writes or reads:
//
//   vec2 uv         components 0, 1        =>   0, 1
//   vec4 colour     components 4 to 7      =>   2 to 5
//
// The new places stand in the records of the inputs, from where the linker moves the
// outputs of the stage before. Only reads that interpolate a component known now can
// follow; a shader with any other read stays as it is.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/SymbolInfo.h"
#include "Program/Passes/Passes.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

constexpr unsigned NumChannels = 4;

/// A read, and which of its operands is the component.
struct InputRead {
  CallInst *Call;
  unsigned ComponentOperand;
};

struct PackedInput {
  MDNode *Node = nullptr;
  ZGPUSymbolInfo Info;
  SmallVector<InputRead, 4> Reads;
  bool IsRead = false;
};

class PackPSInputs : public ModulePass {
public:
  static char ID;
  explicit PackPSInputs(VaryingWidths Written = {}) : ModulePass(ID), Widths(std::move(Written)) {}
  StringRef getPassName() const override { return "ZCC Pack PS Inputs"; }
  bool runOnModule(Module &M) override;

private:
  void collectInputs(Module &M);
  bool collectRead(CallInst &Call);
  bool assignPlaces(Module &M);
  void moveReads();

  MapVector<GlobalVariable *, PackedInput> Inputs;
  VaryingWidths Widths; ///< components that a location needs
};

} // namespace

void PackPSInputs::collectInputs(Module &M) {
  Inputs.clear();
  if (NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsInput))
    for (MDNode *Node : List->operands()) {
      PackedInput Input;
      ZGPUSymbolInfo::readFromMDNode(Node, Input.Info);
      Input.Node = Node;
      if (GlobalVariable *Global = Input.Info.Var)
        Inputs[Global] = std::move(Input);
    }
}

/// Returns false for a read that can't be moved.
bool PackPSInputs::collectRead(CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  const bool Interpolates = ID == Intrinsic::zgpu_interpolate;
  const bool IsRegister = Intrinsic::isRegisterRead(ID);
  if (ID == Intrinsic::zgpu_gl_vk_ldlv)
    return false;
  if (!Interpolates && !IsRegister && ID != Intrinsic::zgpu_ldlv)
    return true;

  const unsigned SourceOperand = Interpolates;
  auto *Register = IsRegister ? &Call : dyn_cast<CallInst>(Call.getArgOperand(SourceOperand));
  if (!Intrinsic::isRegisterRead(getIntrinsicID(Register)))
    return false;
  auto *Global = dyn_cast<GlobalVariable>(Register->getArgOperand(0)->stripPointerCasts());
  auto *First = dyn_cast<ConstantInt>(Register->getArgOperand(1));
  auto *Count = dyn_cast<ConstantInt>(Register->getArgOperand(2));
  auto Found = Inputs.find(Global);
  if (!First || !Count || Found == Inputs.end())
    return false;
  PackedInput &Input = Found->second;
  if (Input.Info.Category != LGT_INTERPOLATED_VARYING)
    return true;

  const uint32_t Location = Input.Info.getLocation();
  const uint32_t End = Location % NumChannels + First->getZExtValue() + Count->getZExtValue();
  uint32_t &Width = Widths[Location / NumChannels];
  auto *Vector = dyn_cast<FixedVectorType>(Global->getValueType());
  Width = std::max({Width, End, Vector ? Vector->getNumElements() : 1});
  Input.IsRead = true;
  if (IsRegister)
    return true;
  auto *Component = dyn_cast<ConstantInt>(Call.getArgOperand(SourceOperand + 1));
  if (!Component)
    return false;
  assert(Component->getZExtValue() == Location + First->getZExtValue() &&
         "srcMemoryID->getZExtValue() == (getLogicalRegFromVID(srcMeta->data.Vid) + "
         "srcOffset->getZExtValue())");
  Input.Reads.push_back({&Call, SourceOperand + 1});
  return true;
}

/// One location after the other. Returns false, and changes nothing, when there is no gap.
bool PackPSInputs::assignPlaces(Module &M) {
  std::map<uint32_t, SmallVector<PackedInput *, 2>> Locations;
  for (auto &[Global, Input] : Inputs)
    if (Input.IsRead)
      Locations[Input.Info.getLocation() / NumChannels].push_back(&Input);

  uint32_t Next = 0;
  bool HasChanged = false;
  for (auto &[Location, Group] : Locations) {
    const uint32_t Width = Widths[Location];
    HasChanged |= Next != Location * NumChannels;
    for (PackedInput *Input : Group) {
      const uint32_t Component = Input->Info.getLocation() % NumChannels;
      if (Width < Component + Input->Info.ElementCount) {
        Input->Info.ElementCount = Width - Component;
        HasChanged = true;
      }
      Input->Info.LocationWord =
          LocationField::withVPCPlace(Input->Info.LocationWord, Next + Component) |
          LocationField::HasVPCPlace;
    }
    Next += Width;
  }
  if (HasChanged)
    for (auto &[Location, Group] : Locations)
      for (PackedInput *Input : Group)
        replaceInNamedLists(M, Input->Node,
                            ZGPUSymbolInfo::writeToMDNode(M.getContext(), Input->Info));
  return HasChanged;
}

void PackPSInputs::moveReads() {
  for (auto &[Global, Input] : Inputs) {
    const uint32_t Distance = Input.Info.getLocation() - Input.Info.getVPCLocation();
    for (const InputRead &Read : Input.Reads) {
      auto *Old = cast<ConstantInt>(Read.Call->getArgOperand(Read.ComponentOperand));
      Read.Call->setArgOperand(Read.ComponentOperand,
                               ConstantInt::get(Old->getType(), Old->getZExtValue() - Distance));
    }
    // The others have no place any more.
    if (!Input.IsRead && Input.Info.Category == LGT_INTERPOLATED_VARYING)
      Global->replaceAllUsesWith(ConstantPointerNull::get(Global->getType()));
  }
}

bool PackPSInputs::runOnModule(Module &M) {
  constexpr unsigned FragmentShader = 1;
  if (getShaderLangFirstElement(&M) != FragmentShader)
    return false;
  collectInputs(M);
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (auto *Call = dyn_cast<CallInst>(&I); Call && !collectRead(*Call))
        return false;
  if (!assignPlaces(M))
    return false;
  moveReads();
  return true;
}

char PackPSInputs::ID = 0;
static PassEntry<PackPSInputs> Entry("PackPSInputs", "ZCC Pack PS Inputs");

ModulePass *createPackPSInputsPass(VaryingWidths Written) {
  return new PackPSInputs(std::move(Written));
}

} // namespace zcc
