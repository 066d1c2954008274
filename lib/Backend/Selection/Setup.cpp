//===- Setup.cpp - What a function needs before its first block -----------===//
//
// Shader symbols and the system values of kernels get their registers, the layout
// of private memory is chosen, and kernels whose local memory is too large for the
// chip are told apart: theirs lies in global memory.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Symbols.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/StableConstants.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Optimizer/Pipeline/ImageReadMarker.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Private memory
//===----------------------------------------------------------------------===//

void ZGPUFastISel::createAllocaFrameIndex(const AllocaInst &Alloca) {
  auto *Count = dyn_cast<ConstantInt>(Alloca.getArraySize());
  if (!Count)
    return;
  Type *Ty = Alloca.getAllocatedType();
  uint64_t Size = std::max<uint64_t>(1, DL.getTypeAllocSize(Ty) * Count->getZExtValue());
  Align Alignment = std::max(DL.getPrefTypeAlign(Ty), Alloca.getAlign());

  // Byte arrays are copied in words of eight bytes.
  auto *Array = dyn_cast<ArrayType>(Ty);
  if ((Alloca.isArrayAllocation() && Size > 16) ||
      (!Alloca.isArrayAllocation() && Size >= 8 && Array &&
       Array->getElementType()->isIntegerTy(8)))
    Alignment = std::max(Alignment, Align(8));

  // So are aggregates that end in an integer.
  SmallPtrSet<Type *, 8> Seen; // a structure may hold others many times
  std::function<bool(Type *)> EndsInInteger = [&](Type *T) {
    while (auto *A = dyn_cast<ArrayType>(T))
      T = A->getElementType();
    if (auto *S = dyn_cast<StructType>(T))
      return Seen.insert(S).second && any_of(S->elements(), [&](Type *E) {
               return E->isAggregateType() && EndsInInteger(E);
             });
    return T->isIntegerTy();
  };
  if (Ty->isAggregateType() && EndsInInteger(Ty))
    Alignment = std::max(Alignment, Align(8));

  FuncInfo.StaticAllocaMap[&Alloca] = MFI.CreateStackObject(Size, Alignment, false, &Alloca);
}

/// Accesses of at least four bytes in private memory work in both layouts. All others need a
/// fiber's bytes side by side.
static bool needsPerFiberLayout(const Instruction &I) {
  if (auto *Alloca = dyn_cast<AllocaInst>(&I)) {
    Type *Ty = Alloca->getAllocatedType();
    if (Ty->isFloatingPointTy() || Ty->isIntegerTy() || Ty->isPointerTy())
      return false;
    auto *Struct = dyn_cast<StructType>(Ty);
    return !Ty->isSized() || (Struct && Struct->isPacked());
  }
  const Value *Pointer = getLoadStorePointerOperand(&I);
  if (!Pointer)
    return false;
  unsigned Space = Pointer->getType()->getPointerAddressSpace();
  return Space == AddressSpace::Generic ||
         (Space == AddressSpace::Private &&
          getLoadStoreAlignment(const_cast<Instruction *>(&I)) < Align(4));
}

/// Gives variables their places, and chooses the layout of all of them.
static void setUpPrivateMemory(ZGPUFastISel &S) {
  const Function &F = *S.FuncInfo.Fn;
  const CompileOptions &Opts = S.ZTM.getCompileOptions();
  bool NeedsPerFiberLayout = Opts.PrivateMemLayout == ForcedPerFiber;
  for (const Instruction &I : instructions(F)) {
    NeedsPerFiberLayout = NeedsPerFiberLayout || needsPerFiberLayout(I);
    if (auto *Alloca = dyn_cast<AllocaInst>(&I); Alloca && S.OwnMapMode)
      S.createAllocaFrameIndex(*Alloca);
  }
  auto UsePerWaveLayout = [&] {
    if (NeedsPerFiberLayout)
      return false;
    // It is that of double waves.
    if (Opts.WaveSizeHint == Wavesize_Single && !(S.ShaderKindFlags & ZGPUFastISel::OpenCLModule))
      return false;
    if ((S.ShaderKindFlags & ZGPUFastISel::OpenCLModule) &&
        S.ZTM.Functions.getFunctionAttribute(&F, FuncPrivateLayout) == PrivatePerFiber)
      return false;
    return (S.ShaderKindFlags & (ZGPUFastISel::ForeignModule | ZGPUFastISel::OpenCLModule |
                                 ZGPUFastISel::OwnGraphics | ZGPUFastISel::DirectImageLoads)) &&
           getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS);
  };
  S.ZTM.Functions.setFunctionAttribute(&F, FuncPrivateLayout,
                                       UsePerWaveLayout() ? PerWaveMustEnable : PrivatePerFiber);
}

//===----------------------------------------------------------------------===//
// Globals in constant registers
//===----------------------------------------------------------------------===//

static void createPromotedGlobalSymbols(ZGPUFastISel &S) {
  if (!(S.ShaderKindFlags &
        (ZGPUFastISel::OpenCLModule | ZGPUFastISel::ForeignModule | ZGPUFastISel::OwnGraphics)))
    return;
  for (auto It = S.ZTM.Globals.promotedGlobals_begin(), End = S.ZTM.Globals.promotedGlobals_end();
       It != End; ++It) {
    const auto &P = It->second;
    auto *G = dyn_cast<GlobalVariable>(P.global);
    assert(G && "only variables live in constant registers");
    ZGPUSymbolRegInfo Symbol;
    if (S.ZTM.Symbols.getSymbolRegByValue(G, Symbol))
      continue;

    // The location holds the number of components; the layout the bits of one and, above them, the
    // first constant register.
    uint32_t Components = P.location;
    bool IsAddress = P.location >> 32 & 1;
    bool Full =
        IsAddress || uint32_t(P.layout) > 16 || (S.ShaderKindFlags & ZGPUFastISel::OwnGraphics);
    const TargetRegisterClass *RC = Full ? &ZGPU::FullCCRegClass : &ZGPU::HalfCCRegClass;
    Register First = S.MRI.createVirtualRegister(RC);

    Symbol = ZGPUSymbolRegInfo();
    Symbol.value = const_cast<GlobalVariable *>(G);
    Symbol.hwReg =
        uint32_t(P.layout >> 32) + (Full ? ZGPU::FirstStableFull : ZGPU::FirstStableHalf);
    Symbol.numComponents = Components;
    Symbol.vreg = First;
    Symbol.flags = ZGPUSymbolRegInfo::TakesNoSlot | (IsAddress ? ZGPUSymbolRegInfo::OwnVec4 : 0);
    S.ZTM.Symbols.addSymbolReg(First, Symbol);
    for (unsigned I = 0; I != Components; ++I)
      S.MRI.createVirtualRegister(RC);
  }
}

//===----------------------------------------------------------------------===//
// System values of kernels
//===----------------------------------------------------------------------===//

namespace {

/// Kinds of modules that have system values.
enum SystemValueModules : uint8_t { K = 1, R = 2, R15 = 4 };

/// Where a system value comes from. The numbers are symbol categories.
enum SystemValueKind : uint8_t { Constant = 7, General = 8, Uniform = 28 };

struct SystemValue {
  const char *Name;
  SystemValueKind Kind;
  uint8_t Components; ///< 0: a global pointer
  uint8_t Modules;
  uint8_t Index; ///< of the first register in its class
  bool ForPrintf = false;
};

} // namespace

static constexpr SystemValue SystemValues[] = {
#define SYSTEM_VALUE(Name, Kind, Components, Modules, Index, ForPrintf)                            \
  {Name, Kind, Components, Modules, Index, ForPrintf},
#include "Backend/Selection/SystemValues.def"
};

/// Marks the globals that the selector itself makes for system values.
static constexpr char SystemValueMark[] = "zgpu.system.value";

/// Does a kernel of the module print? Then the driver must tell where to.
static bool asksForPrintfBuffer(const Module &M) {
  return any_of(M, [](const Function &F) {
    return F.isDeclaration() && !F.use_empty() &&
           getIntrinsicID(F) == Intrinsic::zgpu_get_printf_buffer_reg;
  });
}

static void createSystemValueSymbols(ZGPUFastISel &S) {
  Module &M = const_cast<Module &>(*S.FuncInfo.Fn->getParent());
  uint8_t Kinds = S.ShaderKindFlags & ZGPUFastISel::OpenCLModule ? K : 0;
  if (hasComputeRegisters(S.StageCode, getShaderKind(&M)))
    Kinds |= S.ShaderKindFlags & ZGPUFastISel::OwnGraphics ? R15 : R;
  if (!Kinds)
    return;
  bool HasPrintf = Kinds & K && (S.ZTM.getCompileOptions().PrintfInfo || asksForPrintfBuffer(M));
  Type *I32 = Type::getInt32Ty(S.Context);

  for (const SystemValue &Row : SystemValues) {
    GlobalVariable *G = M.getGlobalVariable(Row.Name, /*AllowInternal=*/true);
    if ((G && !G->hasExternalLinkage()) || (Row.Modules & Kinds) != Kinds ||
        (Row.ForPrintf && !HasPrintf))
      continue;

    bool IsPointer = Row.Components == 0;
    unsigned Count = IsPointer ? (S.Is64Bit ? 2 : 1) : Row.Components;
    if (!G) {
      Type *Ty = IsPointer   ? I32->getPointerTo(AddressSpace::Global)
                 : Count > 1 ? cast<Type>(FixedVectorType::get(I32, Count))
                             : I32;
      G = new GlobalVariable(M, Ty, /*isConstant=*/true, GlobalValue::ExternalLinkage, nullptr,
                             Row.Name, nullptr, GlobalValue::NotThreadLocal,
                             IsPointer ? AddressSpace::Global : AddressSpace::Private);
      G->addAttribute(SystemValueMark);
    }

    const TargetRegisterClass *RC = S.TRI.getRegClassForSymbolKind(Row.Kind, MVT::i32);
    if (!RC)
      assert(0 && "cannot infer Register class from global");
    bool IsConst = S.TRI.isConstRegisterClass(RC);

    ZGPUSymbolRegInfo Symbol;
    Symbol.location = Row.Index | LocationField::IsPlaced;
    Symbol.category = Row.Kind;
    Symbol.value = G;
    Symbol.hwReg =
        IsConst ? ZGPU::FirstStableFull + Row.Index : unsigned(RC->getRegister(Row.Index));
    Symbol.numComponents = Count;
    Symbol.vreg = S.MRI.createVirtualRegister(RC);
    S.ZTM.Symbols.addSymbolReg(Symbol.vreg, Symbol);

    ZGPUSymbolInfo &Info = S.getSymbol(G).Info;
    Info.Var = G;
    Info.Category = Row.Kind;
    Info.ElementCount = Count;
    Info.LocationWord = Symbol.location;
    NamedMDNode *List =
        M.getOrInsertNamedMetadata(IsConst ? ModuleName::SymbolsConst : ModuleName::SymbolsInput);
    MDNode *Node = ZGPUSymbolInfo::writeToMDNode(S.Context, Info);
    // Another function of the module may have added it.
    if (S.SymbolNodes.lookup(G) != Node && !is_contained(List->operands(), Node))
      List->addOperand(Node);
  }
}

//===----------------------------------------------------------------------===//
// Local memory
//===----------------------------------------------------------------------===//

/// A function looks for local memory in one place only, so all kernels that call it must agree.
static void markKernelsWithSharedFunctions(ZGPUFastISel &S) {
  bool IsChanged;
  do {
    IsChanged = false;
    for (const Function &F : *S.FuncInfo.Fn->getParent()) {
      if (isKernel(F) || !S.ZTM.Functions.isLocalMemoryInGlobal(F))
        continue;
      SmallVector<const Function *, 4> Callers;
      S.ZTM.Functions.getCallers(F, Callers);
      for (const Function *Caller : Callers)
        if (!S.ZTM.Functions.isLocalMemoryInGlobal(*Caller)) {
          S.ZTM.Functions.setLargeLocalMemory(*Caller, true);
          IsChanged = true;
        }
    }
  } while (IsChanged);
}

/// Marks each kernel whose local memory the chip can't hold, or may not be able to hold because
/// callers choose its size.
static void markLocalMemoryKernels(ZGPUFastISel &S) {
  const GpuCapabilities &Chip = getTargetFeatures();
  int Extra = std::max(0, Chip.getValue(ChipValue::ExtraLocalMemBytes));
  int Budget = Chip.getValue(ChipValue::ZV_SHARED_MEM_BYTES);
  if (Budget >= 32768 + Extra)
    return;
  auto IsLocalPointer = [](const Argument &A) {
    auto *Ty = dyn_cast<PointerType>(A.getType());
    return Ty && (Ty->getAddressSpace() == AddressSpace::Local ||
                  Ty->getAddressSpace() == AddressSpace::Generic);
  };
  for (const Function &Kernel : *S.FuncInfo.Fn->getParent()) {
    if (Kernel.isDeclaration() || !isKernel(Kernel))
      continue;
    int Room = S.ZTM.Functions.getFunctionAttribute(&Kernel, FuncNeedsMoreLocalMem) ? Budget - Extra
                                                                                    : Budget;
    if (any_of(Kernel.args(), IsLocalPointer) ||
        int(S.ZTM.Functions.getLocalMemSize(Kernel.getName())) > Room)
      S.ZTM.Functions.setLargeLocalMemory(Kernel, true);
  }
  markKernelsWithSharedFunctions(S);
}

static void createScratchLMBaseRegs(ZGPUFastISel &S) {
  if (S.ZTM.Functions.isLocalMemoryInGlobal(*S.FuncInfo.Fn))
    S.ScratchLMBaseReg = S.createResultRegs(
        &ZGPU::FullRCRegClass, S.DL.getPointerSize(AddressSpace::Global) / 4, ZGPURI::RegMustVec);
}

static void readBroadcastControl(ZGPUFastISel &S) {
  const NamedMDNode *List =
      S.FuncInfo.Fn->getParent()->getNamedMetadata(ModuleName::LmBroadcastControl);
  if (!List)
    return;
  for (const MDNode *Node : List->operands()) {
    auto *GV = getListedVariable(Node);
    auto *V = mdconst::dyn_extract_or_null<ConstantInt>(Node->getOperand(1));
    assert(GV && V && V->getZExtValue() <= 2);
    S.LMBroadcastSets[V->getZExtValue()].insert(GV);
  }
}

//===----------------------------------------------------------------------===//
// All steps
//===----------------------------------------------------------------------===//

void setUpFunction(ZGPUFastISel &S) {
  const Function &F = *S.FuncInfo.Fn;
  S.FuncInfo.MBB = nullptr; // there are no blocks yet
  if (!(S.ShaderKindFlags & ZGPUFastISel::OpenCLModule))
    S.ZTM.Functions.registerFunction(F, nullptr);
  setUpPrivateMemory(S);
  initSymbolRegs(S, *F.getParent());
  createPromotedGlobalSymbols(S);
  createSystemValueSymbols(S);
  markLocalMemoryKernels(S);
  createScratchLMBaseRegs(S);
  readBroadcastControl(S);
  // The places of arguments and results depend on it.
  if (S.ZTM.getRegAllocKind() != GlobalAllocator || S.ShaderKindFlags & ZGPUFastISel::OpenCLModule)
    decideRegFileMode(S.ZTM, *F.getParent());
  markTexturePathImageReads(const_cast<Module &>(*F.getParent()));
}

} // namespace zgpu
