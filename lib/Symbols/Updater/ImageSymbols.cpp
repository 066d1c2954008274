//===- ImageSymbols.cpp - Arrays of images become single images -----------===//
//
// Each element that the shader names gets a variable and a place of its own. An index
// that only the shader knows goes to the access, with the first element:
//
//   load(&images[3], ..., 0)    =>   load(@"images[3]", ..., 0)
//   load(&images[%i], ..., 0)   =>   load(@"images[0]", ..., %i)
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ResourceUsage.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"
#include <map>

using namespace llvm;
using namespace llvm::PatternMatch;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {
/// What an access to an image says beside the image itself.
struct ImageOperands {
  unsigned Set = 0; ///< the argument with the descriptor set; 0 for what accesses no image
  ResourceAccess Access = ResourceAccess::Query;
  unsigned getIndex() const { return Set + 1; }
};
} // namespace

static ImageOperands getImageOperands(const Value *V) {
  switch (getIntrinsicID(V)) {
  case Intrinsic::zgpu_image_atomics:
    return {6, ResourceAccess::ReadWrite};
  case Intrinsic::zgpu_image_atomics64:
    return {7, ResourceAccess::ReadWrite};
  case Intrinsic::zgpu_image_load:
    return {4, ResourceAccess::Read};
  case Intrinsic::zgpu_image_query:
    return {3, ResourceAccess::Query};
  case Intrinsic::zgpu_image_store:
    return {5, ResourceAccess::ReadWrite};
  default:
    return {};
  }
}

//===----------------------------------------------------------------------===//
// Chosen addresses
//===----------------------------------------------------------------------===//

namespace {

/// LLVM may choose between two elements of an array instead of between their indices:
///
///   load(phi [&images[%a]], [&images[%b]])   =>   load(&images[phi [%a], [%b]])
class ChosenElements {
public:
  explicit ChosenElements(GlobalVariable &Images)
      : Images(Images), Int32(Type::getInt32Ty(Images.getContext())) {
    for (Type *T = Images.getValueType(); T->isArrayTy(); T = T->getArrayElementType())
      ++Depth;
  }
  void run();

private:
  using Indices = SmallVector<Value *, 2>;
  Indices findIndices(Value *Address);

  GlobalVariable &Images;
  Type *Int32;
  unsigned Depth = 0; ///< indices of an element
  std::map<Value *, Indices> Known;
};

} // namespace

ChosenElements::Indices ChosenElements::findIndices(Value *Address) {
  auto Found = Known.find(Address);
  if (Found != Known.end())
    return Found->second;
  Indices Own;
  if (auto *Element = dyn_cast<GEPOperator>(Address)) {
    Own.append(Element->idx_begin() + 1, Element->idx_end());
  } else if (auto *Select = dyn_cast<SelectInst>(Address)) {
    const Indices IfTrue = findIndices(Select->getTrueValue()),
                  IfFalse = findIndices(Select->getFalseValue());
    for (unsigned N = 0; N != Depth; ++N)
      Own.push_back(SelectInst::Create(Select->getCondition(), IfTrue[N], IfFalse[N], "", Select));
  } else if (auto *Phi = dyn_cast<PHINode>(Address)) {
    const unsigned NumWays = Phi->getNumIncomingValues();
    for (unsigned N = 0; N != Depth; ++N)
      Own.push_back(PHINode::Create(Int32, NumWays, "", Phi));
    Known[Address] = Own; // a loop leads back to it
    for (unsigned I = 0; I != NumWays; ++I) {
      const Indices From = findIndices(Phi->getIncomingValue(I));
      for (unsigned N = 0; N != Depth; ++N)
        cast<PHINode>(Own[N])->addIncoming(From[N], Phi->getIncomingBlock(I));
    }
  }
  Own.resize(Depth, UndefValue::get(Int32)); // in code that never runs
  return Known[Address] = Own;
}

void ChosenElements::run() {
  SmallSetVector<Value *, 8> Addresses;
  for (User *U : Images.users())
    if (isa<GEPOperator>(U))
      Addresses.insert(U);
  std::vector<CallInst *> Accesses;
  for (unsigned N = 0; N != Addresses.size(); ++N)
    for (User *U : Addresses[N]->users()) {
      if (isa<PHINode>(U) || isa<SelectInst>(U))
        Addresses.insert(U);
      else if (!isa<GEPOperator>(Addresses[N]) && getImageOperands(U).Set)
        Accesses.push_back(cast<CallInst>(U));
    }
  for (CallInst *Access : Accesses) {
    Indices Path = findIndices(Access->getArgOperand(0));
    Path.insert(Path.begin(), ConstantInt::get(Int32, 0));
    Access->setArgOperand(
        0, GetElementPtrInst::Create(Images.getValueType(), &Images, Path, "", Access));
  }
}

//===----------------------------------------------------------------------===//
// Descriptor sets
//===----------------------------------------------------------------------===//

void setImageDescriptorSets(Module &M, ArrayRef<GL_SYMBOL> Images) {
  Type *Int32 = Type::getInt32Ty(M.getContext());
  for (const GL_SYMBOL &Image : Images) {
    GlobalVariable *Global = M.getNamedGlobal(Image.getName());
    if (!Global)
      continue;
    ChosenElements(*Global).run();
    auto SetInUsers = [&](Value *Address) {
      for (User *U : Address->users())
        if (unsigned Operand = getImageOperands(U).Set)
          cast<CallInst>(U)->setArgOperand(Operand, ConstantInt::get(Int32, Image.bindingSet));
    };
    SetInUsers(Global);
    for (User *U : Global->users())
      if (isa<GEPOperator>(U))
        SetInUsers(U);
  }
}

//===----------------------------------------------------------------------===//
// Elements
//===----------------------------------------------------------------------===//

namespace {

class ImageArray {
public:
  ImageArray(const ModuleUpdaterHelper &Updater, GlobalVariable &Global, const GL_SYMBOL &Image);
  void unroll();

private:
  Value *getFlatIndex(const GEPOperator &Address) const;
  GlobalVariable *getElement(uint64_t Index);
  void passIndex(GEPOperator &Address, Value *Index);

  const ModuleUpdaterHelper &Updater;
  Module &M;
  GlobalVariable &Global;
  const GL_SYMBOL &Image;
  Type *ElementType;
  uint64_t Count = 1;
  bool HasSize = true; ///< otherwise the application's layout knows it
  uint32_t FirstPlace, Stride = 1;
  bool IsTexture = false;                ///< has a slot among the textures
  NamedMDNode *ReadOnlyImages = nullptr; ///< the list, when it has this one
  DenseMap<uint64_t, GlobalVariable *> Elements;
};

} // namespace

/// Has it a slot among the textures?
static bool isTexture(const GL_SYMBOL &Image) {
  return Image.has(RecordFlag::ReadOnly) &&
         !Image.hasAny(RecordFlag::WriteOnly | RecordFlag::UseUAVSlot);
}

ImageArray::ImageArray(const ModuleUpdaterHelper &Updater, GlobalVariable &Global,
                       const GL_SYMBOL &Image)
    : Updater(Updater), M(*Updater.getModule()), Global(Global), Image(Image),
      ElementType(Global.getValueType()) {
  for (; auto *Array = dyn_cast<ArrayType>(ElementType); ElementType = Array->getElementType()) {
    Count *= std::max<uint64_t>(Array->getNumElements(), 1);
    HasSize &= Array->getNumElements() != 0;
  }

  if (M.getNamedMetadata(ModuleName::BindlessUav)) {
    FirstPlace = Image.bindlessOffset;
    Stride = std::max(Image.descriptorCount / Updater.mUAVDescSize, 1u);
  } else {
    IsTexture = isTexture(Image);
    FirstPlace = IsTexture ? Image.textureSlot : Image.UAVSlot;
  }
  if (isListed(M, ModuleName::ReadOnlyImage, &Global))
    ReadOnlyImages = M.getNamedMetadata(ModuleName::ReadOnlyImage);
}

/// The element that Address denotes. The first index steps over whole variables: it is 0.
Value *ImageArray::getFlatIndex(const GEPOperator &Address) const {
  auto *I = dyn_cast<Instruction>(&Address);
  IRBuilder<> Builder(M.getContext());
  if (I)
    Builder.SetInsertPoint(const_cast<Instruction *>(I));
  Value *Flat = Builder.getInt32(0);
  Type *T = Global.getValueType();
  for (Value *Index : drop_begin(Address.indices())) {
    auto *Array = cast<ArrayType>(T);
    Value *Outer = Builder.CreateMul(Flat, Builder.getInt32(Array->getNumElements()));
    Index = Builder.CreateZExtOrTrunc(Index, Builder.getInt32Ty());
    Flat = match(Outer, m_Zero()) ? Index : Builder.CreateAdd(Outer, Index);
    T = Array->getElementType();
  }
  return Flat;
}

GlobalVariable *ImageArray::getElement(uint64_t Index) {
  GlobalVariable *&Element = Elements[Index];
  if (Element)
    return Element;
  std::string Name = makeArrayElementName(Image.getName(), Index);
  Element = M.getNamedGlobal(Name);
  if (!Element) {
    Element =
        new GlobalVariable(M, ElementType, Global.isConstant(), Global.getLinkage(),
                           Global.hasInitializer() ? Constant::getNullValue(ElementType) : nullptr,
                           Name, nullptr, Global.getThreadLocalMode(), Global.getAddressSpace());
    Element->copyAttributesFrom(&Global);
  }
  constexpr uint64_t PlacedImage = 6ull << LocationField::Qualifier | LocationField::IsPlaced;
  const uint64_t Place = LocationField::withLocation(PlacedImage, FirstPlace + Index * Stride);
  ModuleUpdaterHelper::addSymbolInfo(&M, Element, Place, makeIntegerIdWord(Semantic::User), 1,
                                     LGT_TEXTURE, Image.bindingSet, Image.binding);
  if (ReadOnlyImages)
    ReadOnlyImages->addOperand(MDNode::get(M.getContext(), ConstantAsMetadata::get(Element)));
  return Element;
}

void ImageArray::passIndex(GEPOperator &Address, Value *Index) {
  if (Stride > 1) {
    IRBuilder<> Builder(cast<Instruction>(&Address));
    Index = Builder.CreateMul(Index, Builder.getInt32(Stride));
  }
  for (User *U : Address.users()) {
    ImageOperands Operands = getImageOperands(U);
    if (!Operands.Set)
      continue;
    auto *Access = cast<CallInst>(U);
    Access->setArgOperand(Operands.getIndex(), Index);
    if (Updater.isVulkan())
      continue; // gets its mark from the pipeline layout
    SmallVector<ResourceUsage, 1> Usage = getResourceUsageMetadata(*Access);
    assert(Usage.size() <= 1 && "Expects one resource usage");
    Usage.resize(1);
    Usage[0].descriptorCount = Count;
    Usage[0].descriptorSetOffset = FirstPlace;
    if (IsTexture)
      Usage[0].slotType = 1;
    setResourceUsageMetadata(*Access, Usage);
  }
}

/// Accesses have marks with the slots that the front end counted.
static void markPlace(const Value &Image, uint32_t Place) {
  for (const User *U : Image.users()) {
    if (!getImageOperands(U).Set)
      continue;
    auto *Access = const_cast<CallInst *>(cast<CallInst>(U));
    SmallVector<ResourceUsage, 1> Usage = getResourceUsageMetadata(*Access);
    for (ResourceUsage &Resource : Usage) {
      Resource.descriptorSetOffset = Place;
      Resource.descriptorCount = 0;
    }
    setResourceUsageMetadata(*Access, Usage);
  }
}

void ImageArray::unroll() {
  SmallVector<GEPOperator *, 8> Addresses;
  for (User *U : Global.users())
    if (auto *Address = dyn_cast<GEPOperator>(U))
      Addresses.push_back(Address);
  for (GEPOperator *Address : Addresses) {
    if (Address->getResultElementType() != ElementType)
      continue;
    Value *Index = getFlatIndex(*Address);
    uint64_t Element = 0;
    if (auto *Number = dyn_cast<ConstantInt>(Index)) {
      // An index outside can stand in code that never runs. There any element does.
      if (!HasSize || Number->getValue().ult(Count))
        Element = Number->getZExtValue();
      // Where the shader computed the index, the mark names the first element, even if the index
      // has become a number since.
      if (!Updater.isVulkan())
        markPlace(*Address, FirstPlace + Element * Stride);
    } else {
      passIndex(*Address, Index);
    }
    Address->replaceAllUsesWith(getElement(Element));
  }
}

void unrollImageArrays(const ModuleUpdaterHelper &Updater, ArrayRef<GL_SYMBOL> Images) {
  for (const GL_SYMBOL &Image : Images) {
    GlobalVariable *Global = Updater.getModule()->getNamedGlobal(Image.getName());
    if (!Global)
      continue;
    if (isa<ArrayType>(Global->getValueType())) {
      ChosenElements(*Global).run();
      ImageArray(Updater, *Global, Image).unroll();
    } else if (!Updater.isVulkan()) {
      markPlace(*Global, isTexture(Image) ? Image.textureSlot : Image.UAVSlot);
    }
  }
}

void setImageStoreAttributeFlag(const Module &M, const GL_SYMBOL &Image) {
  constexpr uint32_t IsPacked = 0x1000;
  const GlobalVariable *Global = M.getNamedGlobal(Image.getName());
  if (!Global)
    return;
  SmallSetVector<const Value *, 8> Addresses; // of the image, or of elements
  Addresses.insert(Global);
  for (unsigned N = 0; N != Addresses.size(); ++N)
    for (const User *U : Addresses[N]->users()) {
      if (isa<GEPOperator>(U) || isa<PHINode>(U) || isa<SelectInst>(U))
        Addresses.insert(U);
      if (getIntrinsicID(U) != Intrinsic::zgpu_image_store)
        continue;
      auto *Store = const_cast<CallInst *>(cast<CallInst>(U));
      auto *Attributes = cast<Constant>(Store->getArgOperand(4));
      std::optional<uint64_t> Type = getConstantElement(Attributes, 0),
                              Word = getConstantElement(Attributes, 1);
      assert(Type && Word && "constant value expected");
      Store->setArgOperand(
          4, ConstantDataVector::get(
                 M.getContext(), ArrayRef<uint32_t>{uint32_t(*Type), uint32_t(*Word) | IsPacked}));
    }
}

void attachImageAccessResourceUsage(const ModuleUpdaterHelper &Updater,
                                    const DescriptorBindings &Bindings) {
  Module &M = *Updater.getModule();
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsConst);
  if (!Updater.isVulkan() || !List)
    return;
  for (const MDNode *Node : List->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    if (!Info.Var || Info.Category != LGT_TEXTURE)
      continue;
    auto Entries = Bindings.find(Info.DescriptorSet, Info.Binding);
    if (Entries.empty())
      continue;
    for (User *U : Info.Var->users()) {
      ImageOperands Operands = getImageOperands(U);
      if (!Operands.Set || cast<CallInst>(U)->getArgOperand(0) != Info.Var)
        continue;
      std::optional<uint32_t> Index;
      if (auto *Number =
              dyn_cast<ConstantInt>(cast<CallInst>(U)->getArgOperand(Operands.getIndex())))
        Index = Number->getZExtValue() - Entries[0]->descriptorSetOffset + Info.getLocation();
      setDescriptorResourceUsage(Updater, *cast<CallInst>(U), *Entries[0], Index, Operands.Access,
                                 *Info.Var);
    }
  }
}

} // namespace zcc
