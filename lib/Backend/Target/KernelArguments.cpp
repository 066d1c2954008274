#include "Backend/Target/KernelArguments.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/CodeGen/ValueTypes.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned ReservedComponents = 80;

//===----------------------------------------------------------------------===//
// Records
//===----------------------------------------------------------------------===//

bool KernelArguments::getKernelArgConstInfo(unsigned N, KernelArgConstInfo &Out) const {
  auto It = ArgConstants.find(N);
  if (It == ArgConstants.end())
    return false;
  Out = It->second;
  return true;
}

void KernelArguments::setSubgroupConstLoadArg(const Argument &Arg, uint32_t Length) {
  SubgroupConstLoadArgs[&Arg] = Length;
}

uint32_t KernelArguments::getSubgroupConstLoadArg(const Argument &Arg) const {
  auto It = SubgroupConstLoadArgs.find(&Arg);
  return It == SubgroupConstLoadArgs.end() ? Unset : It->second;
}

//===----------------------------------------------------------------------===//
// Sizes
//===----------------------------------------------------------------------===//

/// `max_constant_size` lists {kernel, {argument, bytes, argument, bytes, ...}}.
int getMaxConstantSize(const Function &F, unsigned N) {
  const NamedMDNode *List = F.getParent()->getNamedMetadata(ModuleName::MaxConstantSize);
  if (!List)
    return -1;
  for (const MDNode *Node : List->operands()) {
    if (Node->getNumOperands() < 2 ||
        mdconst::dyn_extract_or_null<Function>(Node->getOperand(0)) != &F)
      continue;
    const auto *Pairs = dyn_cast_or_null<MDNode>(Node->getOperand(1));
    for (unsigned I = 0; Pairs && I + 1 < Pairs->getNumOperands(); I += 2) {
      auto *Number = mdconst::dyn_extract_or_null<ConstantInt>(Pairs->getOperand(I));
      auto *Size = mdconst::dyn_extract_or_null<ConstantInt>(Pairs->getOperand(I + 1));
      if (Number && Size && Number->getValue() == N)
        return int(Size->getZExtValue());
    }
  }
  return -1;
}

unsigned countConstantGlobals(const Module &M) {
  bool IsCompute = isKernelModule(&M);
  unsigned Count = count_if(M.globals(), [&](const GlobalVariable &GV) {
    unsigned Space = GV.getAddressSpace();
    return GV.hasInitializer() &&
           (Space == AddressSpace::Constant || (IsCompute && Space == AddressSpace::Global));
  });

  const NamedMDNode *Preamble = M.getNamedMetadata(ModuleName::PreambleConst);
  if (!IsCompute || !Preamble)
    return Count;
  for (const MDNode *node : Preamble->operands()) {
    assert(node && "Preamble MDNode operand is NULL\n");
    ZGPUSymbolInfo symInfo;
    ZGPUSymbolInfo::readFromMDNode(node, symInfo);
    assert(symInfo.Category == LGT_PREAMBLE_CONST);
  }
  return Count - std::min(Count, Preamble->getNumOperands());
}

/// The element type of a pointer into constant memory, or null.
static Type *getConstantElement(const Argument &A) {
  auto *Pointer = dyn_cast<PointerType>(A.getType());
  return Pointer && Pointer->getAddressSpace() == AddressSpace::Constant
             ? Pointer->getPointerElementType()
             : nullptr;
}

static bool fitsConstRegister(Type *T) {
  unsigned Bits = T->getScalarSizeInBits();
  return Bits >= 16 && Bits <= 32;
}

static unsigned countComponents(Type *T, const DataLayout &DL) {
  unsigned Sum = 0;
  if (auto *Structure = dyn_cast<StructType>(T)) {
    for (Type *Member : Structure->elements())
      Sum += countComponents(Member, DL);
    return Sum;
  }
  if (T->isPointerTy())
    T = DL.getIntPtrType(T);
  return getNumRegComponents(EVT::getEVT(T, /*HandleUnknown=*/true));
}

unsigned getArgConstComponents(const Argument &A) {
  constexpr unsigned PipeComponents = 4;
  Type *Element = getConstantElement(A);
  if (!(Element && fitsConstRegister(Element)) && getIRAttribute(A, IRAttribute::_pipe_))
    return PipeComponents;
  return countComponents(A.getType(), A.getParent()->getParent()->getDataLayout());
}

//===----------------------------------------------------------------------===//
// Layout
//===----------------------------------------------------------------------===//

/// The most local memory, in bytes, that one function of M declares. Nothing when a variable isn't
/// named after its function, `function.variable`.
static std::optional<unsigned> getLargestLocalMemory(const Module &M) {
  std::map<StringRef, unsigned> Sizes;
  unsigned Largest = 0;
  for (const GlobalVariable &GV : M.globals()) {
    if (GV.getAddressSpace() != AddressSpace::Local)
      continue;
    StringRef Name = GV.getName().split('.').first;
    if (!M.getFunction(Name))
      return std::nullopt;
    unsigned Size = std::max(getGlobalValueSize(GV), 1u);
    Largest = std::max(Largest, Sizes[Name] += alignTo(Size, 16));
  }
  return Largest;
}

static bool hasLocalPointerArgument(const Module &M) {
  return any_of(M, [](const Function &F) {
    return any_of(F.args(), [](const Argument &A) {
      auto *Pointer = dyn_cast<PointerType>(A.getType());
      return Pointer && (Pointer->getAddressSpace() == AddressSpace::Local ||
                         Pointer->getAddressSpace() == AddressSpace::Generic);
    });
  });
}

unsigned computeConstRegBudget(const ZGPUTargetMachine &TM, const Module &M) {
  constexpr unsigned Ordinary = 1024, WithLockVariables = 512, Extended = 2048;
  const GpuCapabilities &Chip = getTargetFeatures();
  unsigned FileSize = Chip.getUnsignedValue(ChipValue::ZV_CONST_FILE_BYTES) / 4;
  unsigned Base = std::min(FileSize, Ordinary);
  TM.Arguments.ExtendedConstKernels.clear();

  SmallVector<const Function *, 8> Kernels;
  for (const Function &F : M)
    if (!F.isDeclaration() && isKernel(F))
      Kernels.push_back(&F);
  auto AnyHas = [&](FunctionAttribute Kind) {
    return any_of(Kernels,
                  [&](const Function *K) { return TM.Functions.getFunctionAttribute(K, Kind); });
  };
  if (AnyHas(FuncNeedsMoreLocalMem))
    return std::min(FileSize, WithLockVariables);
  if (!isKernelModule(&M) || AnyHas(FuncUsesDeviceQueue) ||
      !Chip.getFlag(ChipFlag::ZF_SUPPORTS_EXTENDED_CONST_FILE) ||
      !AnyHas(FuncLoadsConstantBlocks) || hasLocalPointerArgument(M))
    return Base;

  std::optional<unsigned> LocalMemory = getLargestLocalMemory(M);
  if (!LocalMemory || *LocalMemory >= Chip.getUnsignedValue(ChipValue::ZV_LOCAL_MEM_CLASS3) * 16)
    return Base;
  TM.Arguments.ExtendedConstKernels.insert(Kernels.begin(), Kernels.end());
  return Extended;
}

/// An address may take a whole register of four components. Where the variables are so many that
/// the arguments have no room then, their addresses stand side by side.
unsigned getConstsPerGlobal(const ZGPUTargetMachine &TM, const Module &M, int Budget) {
  unsigned Arguments = 0;
  for (const Function &F : M) {
    unsigned Components = 0;
    for (const Argument &A : F.args())
      if (isKernel(F) && !F.isDeclaration())
        Components += alignTo(getArgConstComponents(A), TM.is64Bit() ? 2 : 1);
    Arguments = std::max(Arguments, Components);
  }
  const unsigned Ordinary = getChipValue(ChipValue::ZV_CONSTS_PER_GLOBAL);
  const int Needed = ReservedComponents + countConstantGlobals(M) * Ordinary + Arguments;
  return Needed < Budget ? Ordinary : std::min(Ordinary, TM.is64Bit() ? 2u : 1u);
}

int planKernelArgConstants(const ZGPUTargetMachine &TM, const Module &M, unsigned &FirstOut,
                           unsigned &BaseOut, unsigned &UsedOut,
                           std::vector<KernelArgConstInfo> *Placements, bool EstimateOnly) {
  if (M.empty())
    return 0;
  const GpuCapabilities &Chip = getTargetFeatures();
  int Budget = computeConstRegBudget(TM, M);
  unsigned Granule = std::max(Chip.getValue(ChipValue::ZV_CONST_GRANULE), 1);
  unsigned Globals = countConstantGlobals(M) * getConstsPerGlobal(TM, M, Budget);
  if (Budget - int(ReservedComponents) <= int(Globals))
    assert(false && "Not enough constant registers for kernel arguments!");
  FirstOut = ReservedComponents;
  BaseOut = Globals + ReservedComponents;
  UsedOut = 0;

  unsigned LargestBuffers = 0;
  uint16_t KernelIndex = 0, Number = 0;
  for (const Function &F : M) {
    if (F.isDeclaration() || !isKernel(F))
      continue;
    unsigned Offset = BaseOut, Buffers = 0;
    for (const Argument &A : F.args()) {
      Type *Element = getConstantElement(A);
      int Bytes = Element && (fitsConstRegister(Element) || Element->isStructTy())
                      ? getMaxConstantSize(F, A.getArgNo())
                      : 0;
      if (Bytes > 0) {
        unsigned Components = (unsigned(Bytes) + 3) / 4;
        Buffers += alignTo(Components, Granule);
        if (!EstimateOnly) {
          KernelArgConstInfo Info{&A, Components, 0, 0, KernelIndex, Number};
          if (Placements)
            Placements->push_back(Info);
          TM.Arguments.setKernelArgConstInfo(Number, Info);
        }
      }
      // The driver also writes the padding behind a vector's last element.
      const unsigned Written = divideCeil(M.getDataLayout().getTypeAllocSize(A.getType()), 4);
      UsedOut = std::max(UsedOut, Offset + Written);
      Offset += getArgConstComponents(A);
      if (TM.is64Bit())
        Offset = alignTo(Offset, 2);
      ++Number;
    }
    UsedOut = std::max(UsedOut, Offset + 1);
    LargestBuffers = std::max(LargestBuffers, Buffers);
    ++KernelIndex;
  }

  if (!EstimateOnly)
    return Budget - int(UsedOut);
  unsigned End = LargestBuffers ? alignTo(UsedOut, Granule) : UsedOut;
  return Budget - int(End) - int(LargestBuffers);
}

} // namespace zgpu
