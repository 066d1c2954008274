//===- Loads.cpp - Loads --------------------------------------------------===//
//
// Each component of a value is loaded by an instruction of its own:
//
//   load <2 x float>, p   =>   %a = FLOADg p, 0
//                              %b = FLOADg p, 4
//                              COMBINEVEC2 %a, %b     they want registers in a row
//
// From global memory one instruction loads up to four. What lies in constant registers is read from
// there.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Recovery.h"
#include "llvm/Analysis/MemoryLocation.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IntrinsicInst.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Opcodes
//===----------------------------------------------------------------------===//

namespace {

// Turns IR loads into machine loads. selectLoad computes the address once and takes the first way
// that fits: words of a struct, constants held in registers, one grouped load, or a load for each
// component followed by emitCombineVec. Opcodes come from one table per value type, in which
// getLoadOpcode picks by address space, flags and pointer width. emitLoad and prepareAddress
// change the address they are given, so each load needs its own copy. Ordered loads that go by
// component stand between a leading and an acquire fence.
struct LoadOpcodes {
  unsigned p, gen, l, lw, THRCCHEg, THRg, Xg, g;
  unsigned gen64, THRCCHEg64, THRg64, g64; ///< an address in two registers
};

} // namespace

// The initializer is positional: its order has to match the members of LoadOpcodes, or a load
// silently gets the opcode of another address space.
#define LOAD_OPCODES(Name)                                                                         \
  {                                                                                                \
    ZGPU::Name##p, ZGPU::Name##gen, ZGPU::Name##l, ZGPU::Name##lw, ZGPU::Name##THRCCHEg,           \
        ZGPU::Name##THRg, ZGPU::Name##Xg, ZGPU::Name##g, ZGPU::Name##gen64,                        \
        ZGPU::Name##THRCCHEg64, ZGPU::Name##THRg64, ZGPU::Name##g64                                \
  }

// Rows exist for integers of 32, 16 and 8 bits and for floats of 32 and 16. Callers have to split
// wider values into components first.
static const LoadOpcodes &getLoadOpcodes(EVT VT) {
  static constexpr LoadOpcodes Int32 = LOAD_OPCODES(ILOAD), Int16 = LOAD_OPCODES(HILOAD),
                               Int8 = LOAD_OPCODES(BLOADS8), Float32 = LOAD_OPCODES(FLOAD),
                               Float16 = LOAD_OPCODES(HFLOAD);
  const unsigned Bits = VT.getSizeInBits();
  if (VT.isFloatingPoint() && (Bits == 32 || Bits == 16))
    return Bits == 32 ? Float32 : Float16;
  if (VT.isInteger() && (Bits == 32 || Bits == 16 || Bits == 8))
    return Bits == 32 ? Int32 : Bits == 16 ? Int16 : Int8;
  assert(false);
}

// The order of the tests decides. A frame index means private memory whatever the address space
// says, generic addresses ignore the flags, and THRCCHE wins over THR, which wins over X. Private,
// local and Xg loads use one opcode for both pointer widths.
static unsigned getLoadOpcode(EVT VT, const ZGPUAddressMode &AM, LoadFlags Flags, bool Is64) {
  const LoadOpcodes &Table = getLoadOpcodes(VT);
  if (AM.BaseType == ZGPUAddressMode::FrameIndexBase || AM.AddressSpace == AddressSpace::Private)
    return Table.p;
  if (AM.AddressSpace == AddressSpace::Generic)
    return Is64 ? Table.gen64 : Table.gen;
  if (AM.AddressSpace == AddressSpace::Local)
    return Flags.WideLocal ? Table.lw : Table.l;
  if (Flags.THRCCHE)
    return Is64 ? Table.THRCCHEg64 : Table.THRCCHEg;
  if (Flags.THR)
    return Is64 ? Table.THRg64 : Table.THRg;
  if (Flags.X)
    return Table.Xg;
  return Is64 ? Table.g64 : Table.g;
}

//===----------------------------------------------------------------------===//
// The instruction's operands
//===----------------------------------------------------------------------===//

static bool getLoadMemOperandInfo(ZGPUFastISel &S, const Value *V, unsigned &Alignment,
                                  MachineMemOperand::Flags &Flags) {
  // Outside OpenCL modules, only nonvolatile loads from local and private memory get a memory
  // operand. In OpenCL modules only the two component load intrinsics do, and an alignment that
  // isn't constant leaves the caller's 1 in place.
  if (!(S.ShaderKindFlags & ZGPUFastISel::OpenCLModule)) {
    auto *Load = dyn_cast<LoadInst>(V);
    if (!Load || (Load->getPointerAddressSpace() != AddressSpace::Local &&
                  Load->getPointerAddressSpace() != AddressSpace::Private))
      return false;
    Alignment = Load->getAlign().value();
    if (Load->isVolatile())
      Flags |= MachineMemOperand::MOVolatile;
    return !Load->isVolatile();
  }
  unsigned ID = getIntrinsicID(V);
  if (ID != Intrinsic::zgpu_iload_component && ID != Intrinsic::zgpu_fload_component)
    return false;
  auto *Call = cast<CallInst>(V);
  if (auto *Align = dyn_cast<ConstantInt>(Call->getArgOperand(2)))
    Alignment = Align->getZExtValue();
  auto *IsVolatile = dyn_cast<ConstantInt>(Call->getArgOperand(3));
  if (IsVolatile && IsVolatile->isOne())
    Flags |= MachineMemOperand::MOVolatile;
  return true;
}

/// The global that a pointer into local memory leads to, or null.
static const GlobalVariable *findLocalGlobal(const Value *Pointer) {
  // Where getUnderlyingObject stops at an instruction, the walk goes on with operand 0, which for
  // a phi is the first incoming value. Visited ends it when a loop of phis leads back. A chain
  // that ends at an argument gives null.
  SmallPtrSet<const Value *, 8> Visited;
  for (;;) {
    const Value *Object = getUnderlyingObject(Pointer);
    auto *I = dyn_cast<Instruction>(Object);
    if (!I || I->getNumOperands() == 0 || !Visited.insert(I).second)
      return dyn_cast<GlobalVariable>(Object);
    Pointer = I->getOperand(0);
  }
}

/// What V reads from. Copies have the place that they write to in front of it.
static const Value *getLoadedPointer(const Value *V) {
  const unsigned ID = getIntrinsicID(V);
  const bool IsCopy =
      isa<MemTransferInst>(V) || ID == Intrinsic::zgpu_g2l || ID == Intrinsic::zgpu_l2g;
  return cast<Instruction>(V)->getOperand(IsCopy ? 1 : 0);
}

/// How a load from local memory may be shared by the fibers of a wave.
static uint64_t getLocalLoadMods(ZGPUFastISel &S, const Value *V) {
  const Value *Pointer = getLoadedPointer(V);
  uint64_t Mods = Mod::Uniformity.with(Mod::ComponentX,
                                       S.askUniformity(isa<Instruction>(Pointer) ? *Pointer : *V));
  // The field holds the set's index plus one: a global in the second set gets 2, and one that is
  // in no set leaves the field untouched.
  if (const GlobalVariable *G = findLocalGlobal(Pointer))
    for (unsigned Way = 0; Way != array_lengthof(S.LMBroadcastSets); ++Way)
      if (S.LMBroadcastSets[Way].count(G))
        Mods = Mod::Broadcast.with(Mods, Way + 1);
  return Mods;
}

/// Brings the base of an address into general registers of full width.
static void prepareBase(ZGPUFastISel &S, ZGPUAddressMode &AM) {
  if (AM.BaseType != ZGPUAddressMode::RegBase)
    return;
  constexpr unsigned ShortToWord = 0x203;
  // RC keeps the class of the original base, so a byte base takes both steps: HANDri cuts it to 0
  // to 255 in a half register, then CVTr widens that to a full one. Without the mask, bits above
  // the byte could end up in the address.
  const TargetRegisterClass *RC = S.getRegClass(AM.BaseReg);
  if (RC == &ZGPU::ByteRCRegClass)
    AM.BaseReg = S.emitInst_rr(ZGPU::HANDri, &ZGPU::HalfRCRegClass, AM.BaseReg, Source::imm(255));
  if (RC == &ZGPU::ByteRCRegClass || RC == &ZGPU::HalfRCRegClass)
    AM.BaseReg =
        S.emitInst_rr(ZGPU::CVTr, &ZGPU::FullRCRegClass, AM.BaseReg, Source::imm(ShortToWord));
  else
    S.moveToGPR(AM.BaseReg, S.TLI.getPointerTy(S.DL, AM.AddressSpace));
}

// Offsets have to be added to the displacement before this call, since rebaseDisplacement works on
// it. Widening comes last, on a base that prepareBase has already brought to full width.
void prepareAddress(ZGPUFastISel &S, ZGPUAddressMode &AM) {
  rebaseDisplacement(S, AM);
  prepareBase(S, AM);
  if (AM.BaseType == ZGPUAddressMode::RegBase)
    widenAddressTo64(S, AM);
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

bool emitLoad(ZGPUFastISel &S, const Value *V, EVT VT, ZGPUAddressMode &AM,
              unsigned ComponentOffset, Register &Result, LoadFlags Flags) {
  // The opcode tables have no row for i1, so a boolean is loaded as a byte.
  if (VT == MVT::i1)
    VT = MVT::i8;
  const unsigned Count = getNumRegComponents(VT);
  // A caller that passes a register gets the value there; a null Result is replaced by the
  // register of V.
  if (!Result)
    Result = S.getRegForValue(V);
  auto *I = dyn_cast<Instruction>(V);
  // This takes both the option and the metadata. The load then writes uniform registers, and the
  // copies at the end bring the value to Result, where its users read it.
  const bool IntoUniform =
      S.ZTM.getCompileOptions().EnableLDGU && I && I->getMetadata(ModuleName::UniformLoad);
  Register Dst =
      IntoUniform ? S.createResultRegs(&ZGPU::UGPRCRegClass, Count, ZGPURI::RegNone) : Result;

  if (AM.AddressSpace == AddressSpace::Generic)
    markPerFiberMode(S.ZTM, *S.FuncInfo.Fn);
  redirectLocalAddress(S, AM);
  const unsigned Opcode = getLoadOpcode(VT, AM, Flags, S.Is64Bit);
  // Component 1 of a float vector lies at 4 * 1 = 4, component 3 of a half vector at 2 * 3 = 6.
  // The displacement changes in place, so a second call with the same AM would start from the
  // first one's offset.
  const int64_t Offset = int64_t(VT.getStoreSize()) * ComponentOffset;
  AM.Disp += Offset;
  prepareAddress(S, AM);

  uint64_t Mods = Mod::ComponentX;
  if (AM.AddressSpace == AddressSpace::Local && AM.BaseType == ZGPUAddressMode::RegBase)
    Mods = getLocalLoadMods(S, V);
  InstrBuilder MIB = S.emit(Opcode, Dst);
  addAddressOperands(S, MIB, AM, S.Is64Bit).addImm(Count).addImm(Mods);

  unsigned Alignment = 1;
  MachineMemOperand::Flags MemFlags = MachineMemOperand::MOLoad;
  if (getLoadMemOperandInfo(S, V, Alignment, MemFlags)) {
    // The address of a call is the start of what it loads from.
    const bool IsCall = isa<CallInst>(V);
    // commonAlignment lowers the claim to what holds at the offset: a load aligned to 16 gives 4
    // for the component at 4 and 8 for the one at 8. The max is there because an Align can't be
    // made from 0.
    MIB.addMemOperand(S.MF->getMachineMemOperand(
        MachinePointerInfo(cast<User>(V)->getOperand(0), IsCall ? 0 : Offset), MemFlags,
        IsCall ? MemoryLocation::UnknownSize : uint64_t(VT.getStoreSize()),
        commonAlignment(Align(std::max(1u, Alignment)), IsCall ? 0 : Offset)));
  }
  if (IntoUniform)
    for (unsigned C = 0; C != Count; ++C)
      S.emitCopy(Result + C, Dst + C, true, true);
  return true;
}

// Makes registers that were loaded one by one want neighbouring places. With fewer than two there
// is nothing to combine; it returns false and emits nothing, which selectLoad ignores for scalars.
bool emitCombineVec(ZGPUFastISel &S, ArrayRef<Register> Regs, bool Volatile) {
  static constexpr unsigned Opcodes[] = {ZGPU::COMBINEVEC2, ZGPU::COMBINEVEC3, ZGPU::COMBINEVEC4};
  if (Regs.size() < 2)
    return false;
  if (Regs.size() > 4)
    assert(false && "wrong NumRetEles !");
  InstrBuilder MIB = S.emit(Opcodes[Regs.size() - 2]);
  for (Register Reg : Regs)
    MIB.addReg(Reg);
  MIB.addImm(Mod::AllComponents);
  // Hints from an earlier group stay as they are. Otherwise each register gets its index and the
  // group's size, so the middle one of three gets (1, 3).
  if (!isAlreadyHinted(S, Regs.front()))
    for (unsigned I = 0; I != Regs.size(); ++I)
      S.setRegAllocationHint(Regs[I], Volatile ? ZGPURI::RegMustVec : ZGPURI::RegMayVec,
                             ZGPURI::VecRegHint::get(I, Regs.size()));
  return true;
}

// Only private and generic accesses can mark the function. A private i64 aligned to 4 doesn't,
// while a private <4 x i8> with the same alignment does, because its scalars have 8 bits.
void noteMemoryAccess(ZGPUFastISel &S, unsigned Space, Align Alignment, EVT VT) {
  if (Space != AddressSpace::Private && Space != AddressSpace::Generic)
    return;
  // Private memory that is laid out for a whole wave has room for words only.
  const unsigned Bits = VT.getScalarSizeInBits();
  if (Space == AddressSpace::Generic || Alignment < Align(4) || (Bits != 32 && Bits != 64))
    markPerFiberMode(S.ZTM, *S.FuncInfo.Fn);
}

/// Loads all components at once. Returns false when it takes a load for each.
static bool loadGroup(ZGPUFastISel &S, const LoadInst &Load, EVT VT, ZGPUAddressMode AM) {
  const unsigned Count = getNumRegComponents(VT);
  const EVT Element = getRegComponentVT(VT);
  const bool IsHalf = Element.getSizeInBits() == 16, IsFloat = Element.isFloatingPoint();
  const unsigned Space = Load.getPointerAddressSpace();
  // Each component has to fill its register exactly: an i64 is refused, since its scalar is wider
  // than the components of 16 or 32 bits accepted here. AM came by value, so a refusal leaves the
  // caller's address unchanged.
  if ((Space != AddressSpace::Global && Space != AddressSpace::Local) || Load.isVolatile() ||
      Count < 2 || VT.getScalarSizeInBits() != Element.getSizeInBits() ||
      (!IsHalf && Element.getSizeInBits() != 32) || Load.getMetadata(ModuleName::UniformLoad))
    return false;
  const Register First = S.getRegForValue(&Load);
  const ZGPURI::VecRegHint Group{S.getHintWord(First)};
  // One instruction writes all the registers in a row. If the first already belongs to a group,
  // that group must be binding and of the same size: a load of two can't take over a group of
  // four.
  if (isAlreadyHinted(S, First) &&
      (!ZGPURI::isMustVecHint(S.getHintType(First)) || Group.getNumRegs() != Count))
    return false;
  redirectLocalAddress(S, AM);
  prepareAddress(S, AM);
  static constexpr unsigned Opcodes[][2][2] = {
      {{ZGPU::VLOADg, ZGPU::VLOAD16g}, {ZGPU::VFLOADg, ZGPU::VHFLOADg}},
      {{ZGPU::VLOADg64, ZGPU::VLOAD16g64}, {ZGPU::VFLOADg64, ZGPU::VHFLOADg64}},
      {{ZGPU::VLOADl, ZGPU::VLOAD16l}, {ZGPU::VFLOADl, ZGPU::VHFLOADl}}};
  const bool IsLocal = AM.AddressSpace == AddressSpace::Local;
  // Is64Bit picks row 0 or 1 for global memory; local memory uses row 2 for both widths. A local
  // <2 x half> ends at [2][1][1], VHFLOADl.
  const unsigned Opcode = Opcodes[IsLocal ? 2 : S.Is64Bit][IsFloat][IsHalf];
  const uint64_t Mods = IsLocal && AM.BaseType == ZGPUAddressMode::RegBase
                            ? getLocalLoadMods(S, &Load)
                            : uint64_t(Mod::ComponentX);
  InstrBuilder MIB = S.emit(Opcode);
  addResults(MIB, First, Count);
  addAddressOperands(S, MIB, AM, S.Is64Bit).addImm(Count).addImm(Mods);
  S.setVectorRegHints(First, ZGPURI::RegMustVec, Count, 0);
  return true;
}

bool selectLoad(ZGPUFastISel &S, const Instruction &I) {
  auto &Load = cast<LoadInst>(I);
  const EVT VT = S.getLegalVT(Load.getType());
  const unsigned Space = Load.getPointerAddressSpace();
  const unsigned Scope = unsigned(getVisibleScope(I)), Ordering = unsigned(getMemoryOrdering(I));
  LoadFlags Flags;
  Flags.THR = Scope == unsigned(MemoryScope::AllSVMDevices);
  Flags.THRCCHE = Ordering && Scope == unsigned(MemoryScope::Device) &&
                  getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CCINV);

  ZGPUAddressMode AM;
  if (!computeAddress(S, Load.getPointerOperand(), AM, /*GVOnly=*/false, DispBits,
                      /*UseAliasBase=*/true))
    return false;
  noteMemoryAccess(S, Space, Load.getAlign(), VT);

  // Structs are read as i32 words into full registers: a size of 12 gives three loads at 0, 4 and
  // 8. The registers are entered in the value map as one run that stands for the whole struct.
  if (Load.getType()->isStructTy()) {
    const unsigned Size = S.DL.getTypeAllocSize(Load.getType());
    if (Size % 4 != 0)
      jumpToRecoveryPoint(
          "Size%4==0 && \"Only support structs with sizes that are multiples of 4 bytes\"");
    Register First = S.createResultRegs(&ZGPU::FullRCRegClass, Size / 4, ZGPURI::RegNone);
    if (First)
      S.UpdateValueMap(&Load, First, Size / 4);
    for (unsigned Word = 0; Word != Size / 4; ++Word) {
      // emitLoad changes the address it gets, so every word starts from the untouched AM.
      ZGPUAddressMode WordAM = AM;
      WordAM.Disp += 4 * Word;
      Register Reg = First + Word;
      if (!emitLoad(S, &Load, MVT::i32, WordAM, 0, Reg, LoadFlags()))
        return false;
    }
    return true;
  }

  if (Ordering)
    emitAtomicLoadLeadingFence(S, Space, Ordering, Scope);
  if (const MDNode *Promoted = Load.getMetadata(ModuleName::PromoteToBuffer))
    return LoadFromMetadata(S, Promoted, &Load, AM, /*OffsetInComponents=*/false);
  // A constant whose symbol has registers is read from them, unless the symbol is marked OwnVec4.
  // Other globals are flagged and then loaded from memory like the rest.
  if (Space == AddressSpace::Constant && AM.GV) {
    ZGPUSymbolRegInfo Symbol;
    if (S.ZTM.Symbols.getSymbolRegByValue(AM.GV, Symbol) &&
        !(Symbol.flags & ZGPUSymbolRegInfo::OwnVec4))
      return emitPromotedConstLoad(S, &Load, AM, ZGPU::toStableReg(AM.BaseReg),
                                   /*OffsetInComponents=*/false, /*Static=*/false);
    S.ZTM.Symbols.addSymbolRegFlags(AM.GV, ZGPUSymbolRegInfo::TakesNoSlot);
  }

  // loadGroup takes no flags, so loads with an ordering or THR go by component. THRCCHE requires
  // an ordering, so the same test covers it.
  if (!Ordering && !Flags.THR && loadGroup(S, Load, VT, AM))
    return true;
  const unsigned Count = getNumRegComponents(VT);
  Register First = S.getRegForValue(&Load);
  if (Count > 4)
    assert(false && "NumRetEles exceed 4");
  SmallVector<Register, 4> Regs;
  for (unsigned C = 0; C != Count; ++C) {
    ZGPUAddressMode ComponentAM = AM;
    Regs.push_back(First + C);
    // Regs.back() isn't null, so emitLoad writes to First + C instead of the load's first register
    // each time.
    if (!emitLoad(S, &Load, getRegComponentVT(VT), ComponentAM, C, Regs.back(), Flags))
      return false;
  }
  emitCombineVec(S, Regs, Load.isVolatile());
  if (Ordering)
    emitAtomicLoadAcquireFence(S, Space, Ordering, Scope, Flags.THRCCHE);
  return true;
}

} // namespace zgpu
