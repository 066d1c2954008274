//===- GlobalComponents.cpp - Global memory by component ------------------===//
//
// An array of vectors in global memory: the instruction takes the index of a vector,
// the size of one and a component, and computes the address itself.
//
//   ldga(base, %i, 3 components, component 1)   =>   FLDGA32 %v, ..., base, %i, 3, 1, ...
//
// With an index that is known the address is known too, and an ordinary load or store
// does the work. Chips that take addresses in constant registers count in bytes: base,
// plus index, plus an offset.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;

namespace zgpu {

static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

static constexpr unsigned GroupSize = 4; ///< registers that an instruction reads or writes

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

namespace {

/// What a load and a store have in common. First is the operand with the pointer.
class ComponentAccess {
public:
  ComponentAccess(ZGPUFastISel &S, const CallInst &Call, unsigned First, Type *Ty);

  /// The address as an ordinary one, for an index that is known.
  ZGPUAddressMode getAddress() const;
  /// Prepares an instruction that begins at a component.
  void moveTo(unsigned Component);
  void addBase(InstrBuilder &MIB) const;
  void addIndex(InstrBuilder &MIB) const {
    MIB.addReg(GroupIndex).addImm(GroupOffset).addImm(GroupComponent);
  }

  const unsigned Count;        ///< registers of the value
  const unsigned ElementBytes; ///< of a component in memory
  Register Index;              ///< 0: it is ConstIndex

private:
  Register getBase(const Value *Pointer);

  ZGPUFastISel &S;
  const bool CountsBytes;
  Register Base;
  int64_t ConstIndex = 0;
  unsigned VecSize, CompIdx; ///< the first one is the offset where bytes count
  Register GroupIndex;
  unsigned GroupOffset = 0, GroupComponent = 0;
};

} // namespace

ComponentAccess::ComponentAccess(ZGPUFastISel &S, const CallInst &Call, unsigned First, Type *Ty)
    : Count(getNumRegComponents(S.getLegalVT(Ty))),
      ElementBytes(std::max<unsigned>(1, Ty->getScalarSizeInBits() / 8)), S(S),
      CountsBytes(S.ZTM.getCompileOptions().EnableLoonplusLDGASTGA) {
  auto *VecSizeOrConstantOffsetOp = dyn_cast<ConstantInt>(Call.getArgOperand(First + 2));
  assert(VecSizeOrConstantOffsetOp && "VecSize/ConstantOffset needs to be immediate");
  auto *CompIdxOp = dyn_cast<ConstantInt>(Call.getArgOperand(First + 3));
  assert(CompIdxOp && "CompIdx needs to be immediate");
  VecSize = VecSizeOrConstantOffsetOp->getZExtValue();
  CompIdx = CompIdxOp->getZExtValue();

  const Value *IndexOp = Call.getArgOperand(First + 1);
  auto *Number = dyn_cast<ConstantInt>(IndexOp);
  Base = getBase(Call.getArgOperand(First));
  if (Number && !CountsBytes) {
    ConstIndex = Number->getSExtValue();
    return;
  }
  Index = S.getRegForValue(IndexOp);
  S.moveToGPR(Index, S.getLegalVT(IndexOp->getType()));

  // Offsets that the instruction has no room for go to the index.
  constexpr unsigned MaxOffset = 512;
  const bool Fits =
      VecSize < MaxOffset && (Count <= GroupSize || VecSize + ElementBytes * Count < MaxOffset);
  if (CountsBytes && !Fits) {
    Index = emitAddNumber(S, Index, VecSize);
    VecSize = 0;
  }
}

/// Wide addresses are a pair of neighbours. One that comes from another block gets a copy, made
/// from the constant registers in which it lies.
Register ComponentAccess::getBase(const Value *Pointer) {
  Register Reg = S.getRegForValue(Pointer);
  if (!S.Is64Bit) {
    S.moveToGPR(Reg, MVT::i32);
    return Reg;
  }
  const bool IsWide = S.getNumRegsForValue(Pointer) == 2;
  const MachineInstr *Def = Reg.isVirtual() ? S.MRI.getVRegDef(Reg) : nullptr;
  if (Def && Def->getParent() != S.FuncInfo.MBB)
    Reg =
        copyToRegPair(S, findFullConstRegSource(S, Reg),
                      IsWide ? findFullConstRegSource(S, Reg + 1) : materializeInt(S, MVT::i32, 0));
  else
    copyConstRegOperand(S, Reg, IsWide);
  S.setVectorRegHints(Reg, ZGPURI::RegMustVec, 2, 0);
  return Reg;
}

ZGPUAddressMode ComponentAccess::getAddress() const {
  ZGPUAddressMode AM;
  AM.BaseType = ZGPUAddressMode::RegBase;
  AM.BaseReg = Base;
  AM.AddressSpace = AddressSpace::Global;
  AM.Disp = (CompIdx + ConstIndex * VecSize) * ElementBytes;
  return AM;
}

void ComponentAccess::moveTo(unsigned Component) {
  GroupIndex = Index;
  GroupComponent = 0;
  if (CountsBytes) {
    GroupOffset = VecSize + Component * ElementBytes;
    return;
  }
  // The instruction has room for the components of a few vectors.
  const unsigned Vectors = VecSize ? Component / GroupSize * GroupSize / VecSize : 0;
  if (Vectors)
    GroupIndex = S.emitInst_rr(ZGPU::IADDri, Full, Index, Source::imm(Vectors), 0);
  GroupOffset = VecSize;
  GroupComponent = CompIdx + Component - Vectors * VecSize;
}

void ComponentAccess::addBase(InstrBuilder &MIB) const {
  MIB.addReg(Base).addReg(S.Is64Bit ? Register(Base + 1) : Base);
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

static unsigned getLoadOpcode(const CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  switch (Call.getType()->getScalarSizeInBits()) {
  case 1:
  case 8:
    return ID == Intrinsic::zgpu_ildga ? ZGPU::ILDGA8 : ZGPU::ULDGA8;
  case 16:
    return ID == Intrinsic::zgpu_fldga ? ZGPU::FLDGA16 : ZGPU::ULDGA16;
  case 32:
    return ID == Intrinsic::zgpu_fldga ? ZGPU::FLDGA32 : ZGPU::ULDGA32;
  default:
    assert(false && "unsupported size");
  }
}

/// An ordinary load for each component, from the first to the last that somebody uses.
static void emitKnownLoad(ZGPUFastISel &S, const CallInst &Call, const ComponentAccess &Access,
                          bool IsUnsignedByte) {
  const uint32_t Used = getUsedComponentMask(&Call);
  if (!Used)
    return;
  const Register Dst = S.getRegForValue(&Call);
  const EVT VT = getRegComponentVT(S.getLegalVT(Call.getType()));
  const unsigned First = countTrailingZeros(Used);
  ZGPUAddressMode AM = Access.getAddress();
  AM.Disp += First * Access.ElementBytes;
  SmallVector<Register, GroupSize> Group;
  for (unsigned I = First; Used >> I; ++I) {
    if (Group.size() == GroupSize) {
      emitCombineVec(S, Group, /*Volatile=*/false);
      Group.clear();
    }
    Register Reg =
        IsUnsignedByte ? S.MRI.createVirtualRegister(S.getRegClass(Dst)) : Register(Dst + I);
    ZGPUAddressMode ComponentAM = AM;
    emitLoad(S, &Call, VT, ComponentAM, 0, Reg, {});
    if (IsUnsignedByte) // bytes come with their sign
      S.buildInstr(ZGPU::HANDri, Dst + I, Reg, Source::imm(255));
    Group.push_back(Dst + I);
    AM.Disp += Access.ElementBytes;
  }
  emitCombineVec(S, Group, /*Volatile=*/false);
}

bool ZGPUHandleLdga(ZGPUFastISel &S, const CallInst &Call) {
  const unsigned Opcode = getLoadOpcode(Call);
  ComponentAccess Access(S, Call, 0, Call.getType());
  if (!Access.Index) {
    emitKnownLoad(S, Call, Access, Opcode == ZGPU::ULDGA8);
    return true;
  }

  const Register Dst = S.getRegForValue(&Call);
  const bool Uniform = S.ZTM.getCompileOptions().EnableLDGU &&
                       Call.getMetadata(ModuleName::UniformLoad) &&
                       !ZGPURegisterInfo::isUGPRRegisterClass(S.getRegClass(Dst));
  const TargetRegisterClass *UniformRC =
      isHalfPrecisionReg(S, Dst) ? &ZGPU::HUGPRCRegClass : &ZGPU::UGPRCRegClass;
  const uint32_t Used = getUsedComponentMask(&Call);
  for (unsigned Begin = 0; Begin < Access.Count; Begin += GroupSize) {
    const unsigned Mask = Used >> Begin & 15;
    if (!Mask)
      continue;
    const unsigned First = Begin + countTrailingZeros(Mask);
    const unsigned Size = Begin + Log2_32(Mask) + 1 - First;
    const Register Result =
        Uniform ? S.createResultRegs(UniformRC, Size, ZGPURI::RegMustVec) : Register(Dst + First);
    Access.moveTo(First);
    InstrBuilder MIB = S.emit(Opcode);
    addResults(MIB, Result, Size);
    Access.addBase(MIB);
    Access.addIndex(MIB);
    MIB.addImm(Size).addImm(Mod::ComponentX);
    for (unsigned I = 0; I != Size && Uniform; ++I)
      S.emitCopy(Dst + First + I, Result + I);
    if (!Uniform && Size > 1)
      S.setVectorRegHints(Result, ZGPURI::RegMustVec, Size, 0);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

static unsigned getStoreOpcode(const CallInst &Call, Type *Ty) {
  const bool IsFloat = getIntrinsicID(&Call) == Intrinsic::zgpu_fstga;
  switch (Ty->getScalarSizeInBits()) {
  case 1:
  case 8:
    return ZGPU::ISTGA8;
  case 16:
    return IsFloat ? ZGPU::FSTGA16 : ZGPU::ISTGA16;
  case 32:
    return IsFloat ? ZGPU::FSTGA32 : ZGPU::ISTGA32;
  default:
    assert(false && "unsupported store type");
  }
}

bool ZGPUHandleStga(ZGPUFastISel &S, const CallInst &Call) {
  const Value *Data = Call.getArgOperand(0);
  const EVT VT = S.getLegalVT(Data->getType());
  const unsigned Opcode = getStoreOpcode(Call, Data->getType());
  ComponentAccess Access(S, Call, 1, Data->getType());
  const Register Src = getValueGroup(S, Data);
  if (!Access.Index) {
    ZGPUAddressMode AM = Access.getAddress();
    return emitStore(S, VT, Src, AM, /*ClearSourceHints=*/Access.Count == 1 && Data->hasOneUse());
  }

  const uint64_t Mods =
      Access.Count > 1 ? Mod::ComponentX | Mod::Source0Increments : Mod::ComponentX;
  for (unsigned First = 0; First < Access.Count; First += GroupSize) {
    const unsigned Size = std::min(GroupSize, Access.Count - First);
    Access.moveTo(First);
    InstrBuilder MIB = S.emit(Opcode);
    Access.addBase(MIB);
    addSources(MIB, Src + First, Size, GroupSize);
    Access.addIndex(MIB);
    MIB.addImm(Size).addImm(Mods);
  }
  return true;
}

} // namespace zgpu
