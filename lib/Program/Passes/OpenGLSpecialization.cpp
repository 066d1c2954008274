//===- OpenGLSpecialization.cpp - Values that come with the link ----------===//
//
// A shader can leave constants open until its program is linked. This writes them:
//
//   %n = call i32 @llvm.zgpu.get.special.const.int(i32 3, i32 1)    =>    i32 2
//
// with the value that the request gives for constant 3, or with the default. Sizes of
// work groups become known by that, too, and are written down for later steps.
//
// In the other mode a request names textures, and each read of one becomes a colour.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/ShaderStages.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Generic/Passes.h"
#include "Program/Passes/Passes.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/MDBuilder.h"
#include "llvm/IR/Module.h"
#include <map>

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

class OpenGLSpecialization : public ModulePass {
public:
  static char ID;
  OpenGLSpecialization() : OpenGLSpecialization({}, SpecializeBy::ConstantId, false) {}
  OpenGLSpecialization(ArrayRef<SpecializationElement> Values, SpecializeBy Mode, bool IsVulkan)
      : ModulePass(ID), Values(Values), Mode(Mode), IsVulkan(IsVulkan) {}

  StringRef getPassName() const override { return "OpenGL Specialization Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnModule(Module &M) override;

private:
  void collectSpecializations(const Module &M);
  void visit(CallInst &Call);
  void materializeSpecConstant(CallInst &Call);
  void replaceTextureRead(CallInst &Call);
  void findLiteralSizes(const Module &M);
  void recordWorkGroupSize(Module &M) const;
  void simplifyLocalIds();
  void replace(CallInst &Call, Value *By) {
    Call.replaceAllUsesWith(By);
    Dead.push_back(&Call);
  }
  bool isSizeKnown() const { return WorkGroupSize[0] && WorkGroupSize[1] && WorkGroupSize[2]; }

  ArrayRef<SpecializationElement> Values;
  SpecializeBy Mode;
  bool IsVulkan;

  std::map<uint32_t, const SpecializationElement *> ResourceBySlot, ConstantById;
  std::vector<CallInst *> LocalIds, LinearIds, Dead;
  uint32_t WorkGroupSize[3] = {}; ///< 0: not known
};

} // namespace

char OpenGLSpecialization::ID = 0;
static PassEntry<OpenGLSpecialization> Entry("opengl-specialization", "OpenGL Specialization Pass",
                                             true);

bool OpenGLSpecialization::runOnModule(Module &M) {
  ResourceBySlot.clear();
  ConstantById.clear();
  LocalIds.clear();
  LinearIds.clear();
  Dead.clear();
  std::fill(std::begin(WorkGroupSize), std::end(WorkGroupSize), 0);

  collectSpecializations(M);
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (auto *Call = dyn_cast<CallInst>(&I))
        visit(*Call);
  if (Mode == SpecializeBy::ConstantId) {
    findLiteralSizes(M);
    recordWorkGroupSize(M);
    simplifyLocalIds();
  }
  for (CallInst *Call : Dead)
    Call->eraseFromParent();
  return !Dead.empty();
}

//===----------------------------------------------------------------------===//
// What the request says about this stage
//===----------------------------------------------------------------------===//

/// SpecializationElement::resourceCategory
enum : uint32_t { SpecializationConstant = 0, NamedResource = 1 };

/// A bit for the module's stage; all bits when it isn't one of a program.
static uint32_t getStageBit(const Module &M) {
  unsigned Type = getShaderLangFirstElement(&M);
  const ShaderStageRow *Row = findShaderStage(&ShaderStageRow::Language, Type);
  return Row && Type != ShaderType::RayTracing ? 1u << Row->Type : ~0u;
}

void OpenGLSpecialization::collectSpecializations(const Module &M) {
  if (Values.empty())
    return;

  StringMap<uint32_t> Slots;
  if (Mode == SpecializeBy::Name) {
    const NamedMDNode *Uniforms = M.getNamedMetadata(ModuleName::SymbolsConst);
    if (!Uniforms)
      return; // a stage without uniforms beside those that have some
    for (const MDNode *Node : Uniforms->operands()) {
      ZGPUSymbolInfo Info;
      ZGPUSymbolInfo::readFromMDNode(Node, Info);
      if (Info.Var && (Info.Category == LGT_SAMPLER || Info.Category == LGT_CONST_27))
        Slots.try_emplace(Info.Var->getName(), Info.getLocation());
    }
  }

  uint32_t StageBit = getStageBit(M);
  for (const SpecializationElement &Value : Values) {
    if (!(Value.shaderStageMask & StageBit))
      continue;
    if (Mode == SpecializeBy::ConstantId) {
      if (Value.resourceCategory == SpecializationConstant)
        ConstantById.try_emplace(Value.resourceConstantId, &Value);
      continue;
    }
    if (Value.resourceCategory != NamedResource)
      continue;
    assert(Value.resourceIdentityType == 0 &&
           "pValue->resourceIdentityType == ZGLC_SPECIALIZATION_IDENTITY_TYPE_NAME");
    // Names of elements and members aren't those of variables.
    auto Found = Slots.find(Value.resourceName ? Value.resourceName : "");
    if (Found != Slots.end() && Found->first().find_first_of(".[") == StringRef::npos)
      ResourceBySlot.try_emplace(Found->second, &Value);
  }
}

void OpenGLSpecialization::visit(CallInst &Call) {
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_isample:
    if (Mode == SpecializeBy::Name)
      replaceTextureRead(Call);
    return;
  case Intrinsic::zgpu_get_special_const_bool:
  case Intrinsic::zgpu_get_special_const_float:
  case Intrinsic::zgpu_get_special_const_int:
    if (Mode == SpecializeBy::ConstantId)
      materializeSpecConstant(Call);
    return;
  case Intrinsic::opencl_get_local_id:
    LocalIds.push_back(&Call);
    return;
  case Intrinsic::opencl_get_local_linear_id:
  case Intrinsic::zgpu_get_fiber_index_in_wg:
    LinearIds.push_back(&Call);
    return;
  }
}

//===----------------------------------------------------------------------===//
// Constants by id
//===----------------------------------------------------------------------===//

void OpenGLSpecialization::materializeSpecConstant(CallInst &Call) {
  Value *Result = Call.getArgOperand(1);
  auto *Id = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  auto Found = Id ? ConstantById.find(Id->getZExtValue()) : ConstantById.end();
  if (Found != ConstantById.end()) {
    Type *T = Call.getType();
    assert((T->isFloatingPointTy() || T->isIntegerTy()) && "Scalar expected for OpSpecConstant");
    unsigned Bits = T->getPrimitiveSizeInBits();
    uint64_t Word = Found->second->readValue(0, Bits == 1 ? 8 : Bits / 8);
    if (T->isIntegerTy())
      Result = ConstantInt::get(T, Bits == 1 ? Word != 0 : Word);
    else
      Result = ConstantFP::get(T, APFloat(T->getFltSemantics(), APInt(Bits, Word)));
  }

  auto *Size = dyn_cast<ConstantInt>(Result);
  for (Use &U : Call.uses())
    if (getIntrinsicID(U.getUser()) == Intrinsic::opencl_reqd_work_group_size &&
        U.getOperandNo() < 3)
      WorkGroupSize[U.getOperandNo()] = Size ? Size->getZExtValue() : 0;
  replace(Call, Result);
}

//===----------------------------------------------------------------------===//
// Work groups
//===----------------------------------------------------------------------===//

/// Sizes that the shader itself gives beside those of the request.
void OpenGLSpecialization::findLiteralSizes(const Module &M) {
  const bool IsGiven = WorkGroupSize[0] || WorkGroupSize[1] || WorkGroupSize[2];
  for (const Function &F : M)
    if (getIntrinsicID(F) == Intrinsic::opencl_reqd_work_group_size)
      for (const User *U : F.users())
        for (unsigned I = 0; I != 3; ++I)
          if (auto *Size = dyn_cast<ConstantInt>(U->getOperand(I))) {
            assert(!Size->isZero() && "the shader has a work group of no invocations");
            // Without any from the request there is nothing new to write down.
            if (IsGiven && !WorkGroupSize[I])
              WorkGroupSize[I] = Size->getZExtValue();
          }
}

static void addNumbersOnce(Module &M, StringRef List, ArrayRef<uint32_t> Numbers) {
  NamedMDNode *Nodes = M.getOrInsertNamedMetadata(List);
  if (Nodes->getNumOperands())
    return;
  SmallVector<Metadata *, 3> Operands;
  for (uint32_t Number : Numbers)
    Operands.push_back(
        ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(M.getContext()), Number)));
  Nodes->addOperand(MDNode::get(M.getContext(), Operands));
}

void OpenGLSpecialization::recordWorkGroupSize(Module &M) const {
  if (!isSizeKnown())
    return;
  addNumbersOnce(M, ModuleName::WorkgroupSize,
                 WorkGroupSize[0] * WorkGroupSize[1] * WorkGroupSize[2]);
  addNumbersOnce(M, ModuleName::WorkgroupNumThreads, WorkGroupSize);
}

void OpenGLSpecialization::simplifyLocalIds() {
  for (CallInst *Call : LocalIds) {
    auto *Dimension = dyn_cast<ConstantInt>(Call->getArgOperand(0));
    if (!Dimension || Dimension->getZExtValue() > 2)
      continue;
    uint32_t Size = WorkGroupSize[Dimension->getZExtValue()];
    if (Size == 1) {
      replace(*Call, ConstantInt::get(Call->getType(), 0));
      continue;
    }
    // An unknown size leaves the range that the front end knew.
    unsigned Bits = Call->getType()->getIntegerBitWidth();
    if (Size)
      Call->setMetadata(
          LLVMContext::MD_range,
          MDBuilder(Call->getContext()).createRange(APInt(Bits, 0), APInt(Bits, Size)));
  }
  if (IsVulkan && WorkGroupSize[0] == 1 && WorkGroupSize[1] == 1 && WorkGroupSize[2] == 1)
    for (CallInst *Call : LinearIds)
      replace(*Call, ConstantInt::get(Call->getType(), 0));
}

//===----------------------------------------------------------------------===//
// Textures by name
//===----------------------------------------------------------------------===//

/// The element of a texture's colour, which the request gives in the elements of the read's type.
static Constant *getColourElement(Type *T, const SpecializationElement &Value, unsigned Lane) {
  if (T->isFloatingPointTy()) {
    uint32_t Bits = Value.readValue(4 * Lane, 4);
    bool LosesInfo;
    APFloat Number(APFloat::IEEEsingle(), APInt(32, Bits));
    Number.convert(T->getFltSemantics(), APFloat::rmNearestTiesToEven, &LosesInfo);
    return ConstantFP::get(T, Number);
  }
  unsigned Size = T->getIntegerBitWidth() / 8;
  assert((Size == 1 || Size == 2 || Size == 4 || Size == 8) && "unexpected resourceValueSize!");
  return ConstantInt::get(T, Value.readValue(uint64_t(Size) * Lane, Size));
}

void OpenGLSpecialization::replaceTextureRead(CallInst &Call) {
  auto *Slots = dyn_cast<Constant>(Call.getArgOperand(3));
  std::optional<uint64_t> Slot = Slots ? getConstantElement(Slots, 0) : std::nullopt;
  auto Found = Slot ? ResourceBySlot.find(*Slot) : ResourceBySlot.end();
  if (Found == ResourceBySlot.end())
    return;
  Type *T = Call.getType();
  auto *Vector = dyn_cast<FixedVectorType>(T);
  if (!Vector)
    return replace(Call, getColourElement(T, *Found->second, 0));
  SmallVector<Constant *, 4> Elements;
  for (unsigned I = 0; I != Vector->getNumElements(); ++I)
    Elements.push_back(getColourElement(Vector->getElementType(), *Found->second, I));
  replace(Call, ConstantVector::get(Elements));
}

ModulePass *createOpenGLSpecializationPass(ArrayRef<SpecializationElement> Values,
                                           SpecializeBy Mode, bool IsVulkan) {
  return new OpenGLSpecialization(Values, Mode, IsVulkan);
}

std::string checkSpecializedSizes(const Module &M, ArrayRef<SpecializationElement> Values) {
  const uint32_t StageBit = getStageBit(M);
  for (const Function &F : M) {
    const unsigned ID = getIntrinsicID(F);
    if (ID != Intrinsic::zgpu_get_special_const_bool &&
        ID != Intrinsic::zgpu_get_special_const_float &&
        ID != Intrinsic::zgpu_get_special_const_int)
      continue;
    for (const User *Query : F.users()) {
      auto *Id = dyn_cast<ConstantInt>(Query->getOperand(0));
      const auto *Value = find_if(Values, [&](const SpecializationElement &V) {
        return Id && V.resourceCategory == SpecializationConstant && V.shaderStageMask & StageBit &&
               V.resourceConstantId == Id->getZExtValue();
      });
      if (Value == Values.end())
        continue;
      std::string Problem = Value->checkSize(F.getReturnType()->getPrimitiveSizeInBits());
      if (!Problem.empty())
        return Problem;
    }
  }
  return "";
}

void addConstantSpecialization(GpuPassManager &PM, ArrayRef<SpecializationElement> Values,
                               bool IsVulkan) {
  PM.add(createDefinedResultsPass()); // or LLVM takes some of them for undefined
  PM.add(createOpenGLSpecializationPass(Values, SpecializeBy::ConstantId, IsVulkan));
  PM.add(createGpuConstantPropagationPass()); // or LLVM folds them as the host would
}

} // namespace zcc
