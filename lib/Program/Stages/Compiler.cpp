//===- Compiler.cpp - One stage of a compile ------------------------------===//
//
// What the steps of a stage share. Each step has a file of its own: Optimize.cpp,
// GenerateCode.cpp, ExportStage.cpp.
//
//===----------------------------------------------------------------------===//

#include "Program/Stages/Compiler.h"
#include "Foundation/Context.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/TargetTriple.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Metadata/MetadataContext.h"
#include "Program/Stages/ModuleDumps.h"
#include "Request/CompilerContext.h"
#include "Symbols/SymbolManager.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

StageObjects listStageObjects(SymbolManager &Symbols) {
  StageObjects Objects;
  for (uint32_t Kind = 0; Kind != NumSymbolKinds; ++Kind)
    Objects[Kind] = &Symbols.getSymbolList(Kind);
  return Objects;
}

Compiler::Compiler(uint32_t ShaderType, uint32_t Stage, CompileData &Data)
    : mCompileData(Data), context(*Data.compilerContext), shaderType(ShaderType), mStage(Stage),
      metadata(std::make_unique<MetadataContext>()) {
  assert((mStage < NumShaderStages) && "Invalid mStage value!");
  metadata->attach(*Data.context);
  metadata->loadObjects();
}

Compiler::~Compiler() {
  // The builder still refers to the module.
  codeGenHelper.reset();
}

void Compiler::reportInternalError(const char *Text) {
  assert(Text && "StringRef cannot be built from a NULL argument");
  mCompileData.infoLog += std::string("Internal compiler error: ") + Text + "\n";
}

/// LLVM goes over the instructions of a module three times to delete it. From the last one to the
/// first, they go at once: hardly any has users left.
static void eraseInstructions(Module &M) {
  for (Function &F : M)
    for (BasicBlock &BB : reverse(F))
      for (Instruction &I : make_early_inc_range(reverse(BB))) {
        if (!I.use_empty())
          I.replaceAllUsesWith(UndefValue::get(I.getType()));
        I.eraseFromParent();
      }
}

void Compiler::setModule(std::unique_ptr<Module> M) {
  if (module)
    eraseInstructions(*module);
  module = std::move(M);
}

bool Compiler::isFastMathAllowed() const { return !mCompileData.DisableFastMath; }

bool Compiler::isLargeVulkanShader(const Module &M) const {
  constexpr unsigned MostInstructions = 31000;
  return isVulkanShader() && M.getInstructionCount() > MostInstructions;
}

void Compiler::readShaderData() { shaderData.read(*module); }

//===----------------------------------------------------------------------===//
// What travels with the module
//===----------------------------------------------------------------------===//

namespace {
enum ShaderDataFlag : uint32_t { CastsUniformsToFloat = 1, BlendsAdvanced = 2 };
}

void ShaderData::read(const Module &M) {
  shaderVersion = 5;
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::ShaderData);
  if (!List || !List->getNumOperands())
    return;
  const MDNode *Node = List->getOperand(0);
  uint32_t Words[3] = {};
  if (Node->getNumOperands()) {
    const Constant *C = getConstantOperand(Node, 0);
    if (!C || !C->getType()->isVectorTy() || !C->getType()->getScalarType()->isIntegerTy(32))
      return;
    readMetaWords(C, Words);
  }
  shaderVersion = Words[0];
  numViews = Words[1];
  castUniformsToFloat = Words[2] & CastsUniformsToFloat;
  isAdvancedBlendingEnabled = Words[2] & BlendsAdvanced;
}

static void addNumbers(Module &M, StringRef List, ArrayRef<uint32_t> Numbers) {
  SmallVector<Metadata *, 8> Operands;
  for (uint32_t Number : Numbers)
    Operands.push_back(
        ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(M.getContext()), Number)));
  M.getOrInsertNamedMetadata(List)->addOperand(MDNode::get(M.getContext(), Operands));
}

void ShaderData::write(Module &M) const {
  uint32_t Flags = (castUniformsToFloat ? CastsUniformsToFloat : 0) |
                   (isAdvancedBlendingEnabled ? BlendsAdvanced : 0);
  uint32_t Words[] = {shaderVersion, numViews, Flags};
  addNamedWords(M, ModuleName::ShaderData, Words);
}

/// How many constant registers of four words a stage has when the driver doesn't say it.
static uint32_t getDefaultConstLimit(uint32_t ShaderType) {
  assert(ShaderType < 14 && "Unknown shader type!");
  switch (ShaderType) {
  case Stage::Vertex:
    return 208;
  case Stage::TessControl:
  case Stage::Geometry:
    return 32;
  case Stage::TessEval:
    return 48;
  default:
    return 192;
  }
}

bool Compiler::hasWideAddresses(const Module &M) const {
  return mCompileData.Use64BitAddr || TargetTriple(M.getTargetTriple()).is64Bit();
}

void Compiler::createCodeGenHelper(bool WideAddresses) {
  WideAddresses |= mCompileData.Use64BitAddr;
  ShaderSetup Setup{getGlobalContext(),
                    mCompileData,
                    context.getTriple(WideAddresses),
                    StringRef(context.getDataLayoutString(WideAddresses, isVulkanShader())),
                    shaderType,
                    mStage,
                    isVulkanShader(),
                    !mCompileData.ForceHighpTempVariables,
                    mCompileData.EnableLineInfo,
                    context.getShaderLimits()};
  codeGenHelper = std::make_unique<CodeGenHelper>(Setup, getStageShaderName(mCompileData, mStage));
}

void Compiler::finishParsedModule() {
  module = codeGenHelper->releaseModule();
  Module &M = *module;
  shaderData.write(M);
  M.getOrInsertNamedMetadata(ModuleName::NoBasePointers);
  M.getOrInsertNamedMetadata(ModuleName::UavSizesInElements);

  uint32_t ConstLimit = mCompileData.stages[mStage].StageAvailableConstLimits;
  addNumbers(M, ModuleName::ConstantStoreLimits,
             ConstLimit ? ConstLimit : getDefaultConstLimit(shaderType));

  const ZGPUCompiler::Context &Driver = *mCompileData.context;
  if (isVulkanShader()) {
    auto OrDefault = [](uint32_t Size) { return Size ? Size : 64; };
    addNumbers(M, ModuleName::BindlessDescriptorSize,
               {OrDefault(Driver.SamplerDescriptorSizeInBytes),
                OrDefault(Driver.TextureDescriptorSizeInBytes),
                OrDefault(Driver.UBODescriptorSizeInBytes),
                OrDefault(Driver.UAVDescriptorSizeInBytes)});
  }
  if (mCompileData.EnableDeterministicBGE)
    addNumbers(M, ModuleName::BindlessDescriptorOffsets,
               {Driver.AuxDescOffsetOf16BitTypedBufForSsbo,
                Driver.AuxDescOffsetOf8BitTypedBufForSsbo, Driver.AuxDescOffsetOfTexForLargeUBO,
                Driver.AuxDescOffsetOfR32G32TypedBufForSsbo, 0,
                Driver.DescOffsetOfTexInCombinedImgSam, Driver.DescOffsetOfSamInCombinedImgSam,
                Driver.DescOffsetOfCBufInCombinedImgSam});
}

} // namespace zcc
