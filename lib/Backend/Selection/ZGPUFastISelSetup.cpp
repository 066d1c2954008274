//===- ZGPUFastISelSetup.cpp - What a function needs before its first block ===//
//
// Shader symbols and the system values of kernels get their registers, the layout
// of private memory is chosen, and kernels whose local memory is too large for the
// chip are told apart: theirs lies in global memory.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Optimizer/Pipeline/ImageReadMarker.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

void ZGPUFastISel::setUpFunction() {
  const Function &F = *FuncInfo.Fn;
  FuncInfo.MBB = nullptr; // there are no blocks yet
  if (!(ShaderKindFlags & OpenCLModule))
    ZTM.Functions.registerFunction(F, nullptr);
  setUpPrivateMemory();
  initSymbolRegs(*F.getParent());
  createPromotedGlobalSymbols();
  createSystemValueSymbols();
  markLocalMemoryKernels();
  createScratchLMBaseRegs();
  readBroadcastControl();
  // The places of arguments and results depend on it.
  if (ZTM.getRegAllocKind() != GlobalAllocator || ShaderKindFlags & OpenCLModule)
    decideRegFileMode(ZTM, *F.getParent());
  markTexturePathImageReads(const_cast<Module &>(*F.getParent()));
}

//===----------------------------------------------------------------------===//
// Private memory
//===----------------------------------------------------------------------===//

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
void ZGPUFastISel::setUpPrivateMemory() {
  const Function &F = *FuncInfo.Fn;
  const CompileOptions &Opts = ZTM.getCompileOptions();
  bool NeedsPerFiberLayout = Opts.PrivateMemLayout == ForcedPerFiber;
  for (const Instruction &I : instructions(F)) {
    NeedsPerFiberLayout = NeedsPerFiberLayout || needsPerFiberLayout(I);
    if (auto *Alloca = dyn_cast<AllocaInst>(&I); Alloca && OwnMapMode)
      createAllocaFrameIndex(*Alloca);
  }
  auto UsePerWaveLayout = [&] {
    if (NeedsPerFiberLayout)
      return false;
    // It is that of double waves.
    if (Opts.WaveSizeHint == Wavesize_Single && !(ShaderKindFlags & OpenCLModule))
      return false;
    if ((ShaderKindFlags & OpenCLModule) &&
        ZTM.Functions.getFunctionAttribute(&F, FuncPrivateLayout) == PrivatePerFiber)
      return false;
    return (ShaderKindFlags & (ForeignModule | OpenCLModule | OwnGraphics | DirectImageLoads)) &&
           getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS);
  };
  ZTM.Functions.setFunctionAttribute(&F, FuncPrivateLayout,
                                     UsePerWaveLayout() ? PerWaveMustEnable : PrivatePerFiber);
}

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

//===----------------------------------------------------------------------===//
// Globals in constant registers
//===----------------------------------------------------------------------===//

void ZGPUFastISel::createPromotedGlobalSymbols() {
  if (!(ShaderKindFlags & (OpenCLModule | ForeignModule | OwnGraphics)))
    return;
  for (auto It = ZTM.Globals.promotedGlobals_begin(), End = ZTM.Globals.promotedGlobals_end();
       It != End; ++It) {
    const auto &P = It->second;
    auto *G = dyn_cast<GlobalVariable>(P.global);
    assert(G && "only variables live in constant registers");
    ZGPUSymbolRegInfo Symbol;
    if (ZTM.Symbols.getSymbolRegByValue(G, Symbol))
      continue;

    // The location holds the number of components; the layout the bits of one and, above them, the
    // first constant register.
    uint32_t Components = P.location;
    bool IsAddress = P.location >> 32 & 1;
    bool Full = IsAddress || uint32_t(P.layout) > 16 || (ShaderKindFlags & OwnGraphics);
    const RegClass *RC = Full ? &ZGPU::FullCCRegClass : &ZGPU::HalfCCRegClass;
    Register First = MRI.createVirtualRegister(RC);

    Symbol = ZGPUSymbolRegInfo();
    Symbol.value = const_cast<GlobalVariable *>(G);
    Symbol.hwReg = uint32_t(P.layout >> 32) + (Full ? 0x20000000 : 0x30000000);
    Symbol.numComponents = Components;
    Symbol.vreg = First;
    Symbol.flags = ZGPUSymbolRegInfo::TakesNoSlot | (IsAddress ? ZGPUSymbolRegInfo::OwnVec4 : 0);
    ZTM.Symbols.addSymbolReg(First, Symbol);
    for (unsigned I = 0; I != Components; ++I)
      MRI.createVirtualRegister(RC);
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

void ZGPUFastISel::createSystemValueSymbols() {
  Module &M = const_cast<Module &>(*FuncInfo.Fn->getParent());
  uint8_t Kinds = ShaderKindFlags & OpenCLModule ? K : 0;
  if (hasComputeRegisters(StageCode, getShaderKind(&M)))
    Kinds |= ShaderKindFlags & OwnGraphics ? R15 : R;
  if (!Kinds)
    return;
  bool HasPrintf = Kinds & K && (ZTM.getCompileOptions().PrintfInfo || asksForPrintfBuffer(M));
  Type *I32 = Type::getInt32Ty(Context);

  for (const SystemValue &Row : SystemValues) {
    GlobalVariable *G = M.getGlobalVariable(Row.Name, /*AllowInternal=*/true);
    if ((G && !G->hasExternalLinkage()) || (Row.Modules & Kinds) != Kinds ||
        (Row.ForPrintf && !HasPrintf))
      continue;

    bool IsPointer = Row.Components == 0;
    unsigned Count = IsPointer ? (Is64Bit ? 2 : 1) : Row.Components;
    if (!G) {
      Type *Ty = IsPointer   ? I32->getPointerTo(AddressSpace::Global)
                 : Count > 1 ? cast<Type>(FixedVectorType::get(I32, Count))
                             : I32;
      G = new GlobalVariable(M, Ty, /*isConstant=*/true, GlobalValue::ExternalLinkage, nullptr,
                             Row.Name, nullptr, GlobalValue::NotThreadLocal,
                             IsPointer ? AddressSpace::Global : AddressSpace::Private);
      G->addAttribute(SystemValueMark);
    }

    const RegClass *RC = TRI.getRegClassForSymbolKind(Row.Kind, MVT::i32);
    if (!RC)
      assert(0 && "cannot infer Register class from global");
    bool IsConst = TRI.isConstRegisterClass(RC);

    ZGPUSymbolRegInfo Symbol;
    Symbol.location = Row.Index | LocationField::IsPlaced;
    Symbol.category = Row.Kind;
    Symbol.value = G;
    Symbol.hwReg = IsConst ? 0x20000000 + Row.Index : unsigned(RC->getRegister(Row.Index));
    Symbol.numComponents = Count;
    Symbol.vreg = MRI.createVirtualRegister(RC);
    ZTM.Symbols.addSymbolReg(Symbol.vreg, Symbol);

    ZGPUSymbolInfo &Info = getSymbol(G).Info;
    Info.Var = G;
    Info.Category = Row.Kind;
    Info.ElementCount = Count;
    Info.LocationWord = Symbol.location;
    NamedMDNode *List =
        M.getOrInsertNamedMetadata(IsConst ? ModuleName::SymbolsConst : ModuleName::SymbolsInput);
    MDNode *Node = ZGPUSymbolInfo::writeToMDNode(Context, Info);
    // Another function of the module may have added it.
    if (SymbolNodes.lookup(G) != Node && !is_contained(List->operands(), Node))
      List->addOperand(Node);
  }
}

//===----------------------------------------------------------------------===//
// Local memory
//===----------------------------------------------------------------------===//

/// Marks each kernel whose local memory the chip can't hold, or may not be able to hold because
/// callers choose its size.
void ZGPUFastISel::markLocalMemoryKernels() {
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
  for (const Function &Kernel : *FuncInfo.Fn->getParent()) {
    if (Kernel.isDeclaration() || !isKernel(Kernel))
      continue;
    int Room = ZTM.Functions.getFunctionAttribute(&Kernel, FuncNeedsMoreLocalMem) ? Budget - Extra
                                                                                  : Budget;
    if (any_of(Kernel.args(), IsLocalPointer) ||
        int(ZTM.Functions.getLocalMemSize(Kernel.getName())) > Room)
      ZTM.Functions.setLargeLocalMemory(Kernel, true);
  }
  markKernelsWithSharedFunctions();
}

/// A function looks for local memory in one place only, so all kernels that call it must agree.
void ZGPUFastISel::markKernelsWithSharedFunctions() {
  bool IsChanged;
  do {
    IsChanged = false;
    for (const Function &F : *FuncInfo.Fn->getParent()) {
      if (isKernel(F) || !ZTM.Functions.isLocalMemoryInGlobal(F))
        continue;
      SmallVector<const Function *, 4> Callers;
      ZTM.Functions.getCallers(F, Callers);
      for (const Function *Caller : Callers)
        if (!ZTM.Functions.isLocalMemoryInGlobal(*Caller)) {
          ZTM.Functions.setLargeLocalMemory(*Caller, true);
          IsChanged = true;
        }
    }
  } while (IsChanged);
}

void ZGPUFastISel::createScratchLMBaseRegs() {
  if (ZTM.Functions.isLocalMemoryInGlobal(*FuncInfo.Fn))
    ScratchLMBaseReg = createResultRegs(
        &ZGPU::FullRCRegClass, DL.getPointerSize(AddressSpace::Global) / 4, ZGPURI::RegMustVec);
}

void ZGPUFastISel::readBroadcastControl() {
  const NamedMDNode *List =
      FuncInfo.Fn->getParent()->getNamedMetadata(ModuleName::LmBroadcastControl);
  if (!List)
    return;
  for (const MDNode *Node : List->operands()) {
    auto *GV = mdconst::dyn_extract_or_null<GlobalVariable>(Node->getOperand(0));
    auto *V = mdconst::dyn_extract_or_null<ConstantInt>(Node->getOperand(1));
    assert(GV && V && V->getZExtValue() <= 2);
    LMBroadcastSets[V->getZExtValue()].insert(GV);
  }
}

} // namespace zgpu
