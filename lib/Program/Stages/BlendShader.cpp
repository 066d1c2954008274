//===- BlendShader.cpp - Blending for pipeline libraries ------------------===//
//
// The fragment shader of a library has its code already. So a blend shader is one of its own, whose
// code is put behind the other's. All that it needs lies in its first registers, and no constant
// register is free for it:
//
//   r0 = blend(r0, the pixel at r2.xy)
//
//===----------------------------------------------------------------------===//

#include "Program/Stages/BlendShader.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/IREmitter.h"
#include "Metadata/Containers/LibraryBlending.h"
#include "Program/Passes/AdvancedBlend.h"
#include "Program/Stages/BackendOptions.h"
#include "Request/CompilerContext.h"
#include "ShaderObject/ShaderObject.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/ADT/ScopeExit.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

static GlobalVariable *addSymbol(Module &M, StringRef Name, SymbolCategory Category,
                                 uint32_t Count) {
  Type *T = ArrayType::get(Type::getFloatTy(M.getContext()), Count);
  ZGPUSymbolInfo Info;
  Info.Var = new GlobalVariable(M, T, false, GlobalValue::ExternalLinkage, nullptr, Name);
  Info.Category = Category;
  Info.ElementCount = Count;
  Info.IdWord = makeSymbolIdWord(Semantic::User, 4, /*IsInteger=*/false);
  M.getOrInsertNamedMetadata(ZGPUSymbolInfo::getListName(Category))
      ->addOperand(ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info));
  return Info.Var;
}

static void writeBlendShader(Module &M, const CompileData &Data, bool PerSample) {
  constexpr unsigned NumComponents = 4, LogOfUnits = 4;
  IRBuilder<> B(M.getContext());
  Function *Main = Function::Create(FunctionType::get(B.getVoidTy(), false),
                                    GlobalValue::ExternalLinkage, ModuleName::Main, M);
  B.SetInsertPoint(BasicBlock::Create(M.getContext(), "", Main));
  auto GetAddress = [&](GlobalVariable *G) {
    return B.CreateConstInBoundsGEP2_32(G->getValueType(), G, 0, 0);
  };
  Value *Given = GetAddress(addSymbol(M, "given", LGT_BUILTIN_INPUT, NumBlendRegisters));
  auto Read = [&](uint32_t Register) {
    return B.CreateCall(Intrinsic::getDeclaration(&M, Intrinsic::zgpu_global_fget_reg,
                                                  {B.getFloatTy(), Given->getType()}),
                        {Given, B.getInt32(Register), B.getInt32(1)});
  };

  Value *Color = UndefValue::get(FixedVectorType::get(B.getFloatTy(), NumComponents));
  for (unsigned I = 0; I != NumComponents; ++I)
    Color = B.CreateInsertElement(Color, Read(BlendColor + I), I);
  SmallVector<Value *, 3> Place;
  for (unsigned I = 0; I != 2; ++I)
    Place.push_back(
        B.CreateLShr(B.CreateBitCast(Read(BlendPlace + I), B.getInt32Ty()), LogOfUnits));
  if (PerSample)
    Place.push_back(B.CreateBitCast(Read(BlendSample), B.getInt32Ty()));

  const uint32_t Size = Data.context->TextureDescriptorSizeInBytes;
  const uint32_t Descriptor = Data.ABTexDescriptorOffset / (Size ? Size : 64);
  Value *Descriptors = ConstantDataVector::get(M.getContext(), ArrayRef({Descriptor, Descriptor}));
  Value *Pixel = emitFramebufferRead(B, Place, Data.ABTexDescriptorBase, Descriptors);
  Value *Blended = emitAdvancedBlend(B, Color, Pixel, BlendEquation(Data.ABOpcode));
  Value *Result = GetAddress(addSymbol(M, "result", LGT_BUILTIN_OUTPUT, NumComponents));
  B.CreateCall(Intrinsic::getDeclaration(&M, Intrinsic::zgpu_global_fset_reg,
                                         {Result->getType(), Blended->getType()}),
               {Result, Blended, B.getInt32(0), B.getInt32(NumComponents)});
  B.CreateRetVoid();
}

bool makeBlendShader(const CompileData &Data, bool PerSample, ShaderObject &Shader) {
  if (Data.ABOpcode > uint32_t(BlendEquation::HslLuminosity))
    return false;
  CompilerContext &Compiler = *Data.compilerContext;
  LLVMContext &Context = *Data.context->llvmContext;
  const ThreadContextScope Thread(Context);
  IREmitter Emitter(Context, "blending", Compiler.getTriple(Data.Use64BitAddr),
                    Compiler.getDataLayoutString(Data.Use64BitAddr, /*IsVulkan=*/true));
  Emitter.initLang(Stage::Fragment);
  const std::unique_ptr<Module> M = Emitter.releaseModule();
  setModuleShaderStage(*M, Stage::Fragment);
  Constant *Summary = ConstantDataArray::get(Context, getMetaWords(StageSummary()));
  new GlobalVariable(*M, Summary->getType(), true, GlobalValue::ExternalLinkage, Summary,
                     ModuleName::DXMetaInfo);
  setNamedInt(*M, ModuleName::ConstantStoreLimits, 0);
  writeBlendShader(*M, Data, PerSample);

  LlcInterface LLC = {};
  LoadLLC(&LLC);
  const uint32_t Chip = getTargetFeatures().getChipId();
  LlcOptions *Options = LLC.createCompiler(formatChipName(Chip, Data.Use64BitAddr).c_str());
  const auto Free = make_scope_exit([&] { LLC.destroyCompiler(Options); });
  BackendStageInfo Info;
  Info.stage = Stage::Fragment;
  Info.chipId = Chip;
  Info.module = M.get();
  Info.apiFlag = true;
  setBackendCompileOptions(LLC, Options, Info, Data);
  std::vector<char> Object;
  return !runBackend(LLC, Options, *M, Data, Object) &&
         readShaderObject({Object.data(), Object.size()}, Shader);
}

} // namespace zcc
