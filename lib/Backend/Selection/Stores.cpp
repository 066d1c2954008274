//===- Stores.cpp - Stores ------------------------------------------------===//
//
// An instruction stores up to four registers in a row; longer vectors take several. A
// store to a constant that lives in registers writes those.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Symbols.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Recovery.h"

using namespace llvm;

namespace zgpu {

/// What the widest instruction stores.
static constexpr unsigned MaxGroup = 4;

//===----------------------------------------------------------------------===//
// Opcodes
//===----------------------------------------------------------------------===//

namespace {

// The opcodes for one component type, a field for each way to reach memory. getStoreOpcode picks
// the field from the address and the flags.
struct StoreOpcodes {
  unsigned p, c, gen, l, lw, THRg, Xg, g;
  unsigned gen64, THRg64, g64; ///< an address in two registers
};

} // namespace

// Pastes the suffixes onto the name: ISTORE gives ZGPU::ISTOREp first. The table is filled by
// position, so the order here must be that of the fields in StoreOpcodes.
#define STORE_OPCODES(Name)                                                                        \
  {                                                                                                \
    ZGPU::Name##p, ZGPU::Name##c, ZGPU::Name##gen, ZGPU::Name##l, ZGPU::Name##lw,                  \
        ZGPU::Name##THRg, ZGPU::Name##Xg, ZGPU::Name##g, ZGPU::Name##gen64, ZGPU::Name##THRg64,    \
        ZGPU::Name##g64                                                                            \
  }

// The tables are static, so the reference that is returned stays valid. Among floating-point types
// only 16 bits has a table of its own; other widths take that of Float32.
static const StoreOpcodes &getStoreOpcodes(EVT ComponentVT) {
  static constexpr StoreOpcodes Float32 = STORE_OPCODES(FSTORE), Float16 = STORE_OPCODES(HFSTORE),
                                Int32 = STORE_OPCODES(ISTORE), Int16 = STORE_OPCODES(HISTORE),
                                Int8 = STORE_OPCODES(HISTORE8);
  const unsigned scalarBits = ComponentVT.getSizeInBits();
  // Tests for whole bytes. An i1 would stop here, which is why emitStore makes it an i8 before it
  // asks for an opcode. An integer of 24 bits passes, since 24 & 7 is 0, and stops at the assert
  // for integers.
  assert((scalarBits & 0x7) == 0 && "scalarBits must be a power of 2");
  if (ComponentVT.isFloatingPoint())
    return scalarBits == 16 ? Float16 : Float32;
  if (scalarBits != 8 && scalarBits != 16 && scalarBits != 32)
    assert(false && "Unsupported integer type");
  return scalarBits == 8 ? Int8 : scalarBits == 16 ? Int16 : Int32;
}

static unsigned getStoreOpcode(EVT ComponentVT, const ZGPUAddressMode &AM, LoadFlags Flags,
                               bool Is64) {
  const StoreOpcodes &Table = getStoreOpcodes(ComponentVT);
  // Stack accesses are told by their base as well as by their address space, so this test must
  // come before those of the other spaces.
  if (AM.BaseType == ZGPUAddressMode::FrameIndexBase || AM.AddressSpace == AddressSpace::Private ||
      (AM.BaseType == ZGPUAddressMode::RegBase && AM.BaseReg == ZGPU::HW_SP))
    return Table.p;
  if (AM.AddressSpace == AddressSpace::Constant)
    return Table.c;
  if (AM.AddressSpace == AddressSpace::Generic)
    return Is64 ? Table.gen64 : Table.gen;
  if (AM.AddressSpace == AddressSpace::Local)
    return Flags.WideLocal ? Table.lw : Table.l;
  // Only addresses that no test above has claimed get here, so THR and X have no effect on
  // private, constant, generic or local stores. THR wins when both are set.
  if (Flags.THR)
    return Is64 ? Table.THRg64 : Table.THRg;
  if (Flags.X)
    return Table.Xg;
  return Is64 ? Table.g64 : Table.g;
}

//===----------------------------------------------------------------------===//
// Storing registers
//===----------------------------------------------------------------------===//

/// The constant registers that a store to a global writes.
static Register getConstDestination(ZGPUFastISel &S, const Instruction *instr, unsigned Bits) {
  assert(instr != NULL);
  // The pointer operand must be the global itself; an address computed from it would fail the
  // cast.
  auto &G = *cast<GlobalVariable>(instr->getOperand(1));
  Register First = getSymbolValueReg(S, &G);
  // In SSA form a virtual register has one definition. A scalar store to a symbol whose register
  // already has one therefore writes the hardware constant register of the symbol's slot instead.
  // Vectors, and symbols not yet written, use the symbol's own register.
  const bool IsDefined = First.isVirtual() && S.MRI.getVRegDef(First);
  if (instr->getOperand(0)->getType()->isVectorTy() || !IsDefined)
    return First;
  const SymbolEntry *Known = S.findSymbol(&G);
  assert(Known && "no GlobalInfo");
  const unsigned Slot = Known->Info.getLocation();
  return Bits == 32 ? ZGPU::constFull(Slot) : ZGPU::constHalf(Slot);
}

bool emitStore(ZGPUFastISel &S, EVT VT, Register Src, ZGPUAddressMode &AM, bool ClearSourceHints,
               LoadFlags Flags, const Instruction *I, unsigned ComponentOffset) {
  if (!VT.isInteger() && !VT.isFloatingPoint())
    return false;
  const unsigned Count = getNumRegComponents(VT);
  const EVT ComponentVT = VT == MVT::i1 ? EVT(MVT::i8) : getRegComponentVT(VT);
  if (AM.AddressSpace == AddressSpace::Generic)
    markPerFiberMode(S.ZTM, *S.FuncInfo.Fn);
  // Stands before the choice of the opcode, which must fit the address as it is after this call.
  redirectLocalAddress(S, AM);

  bool IntoConstants = false;
  if (AM.AddressSpace == AddressSpace::Constant) {
    const Register Reg = AM.BaseReg;
    assert(Reg && "this is not a register!");
    // The constant space can be written only where the base is a constant register.
    IntoConstants = ZGPU::isConstReg(Reg);
    if (!IntoConstants)
      return false; // memory that can't be written
  }
  // Uniform registers may be the source of a store to constant registers as they are. Each other
  // source has to be in general registers.
  if (!IntoConstants || S.getRegClass(Src) != &ZGPU::UGPRCRegClass)
    S.moveToGPR(Src, VT);

  const unsigned Opcode = getStoreOpcode(ComponentVT, AM, Flags, S.Is64Bit);
  const unsigned Bytes = ComponentVT.getStoreSize();
  // The per-wave layout doesn't keep a fiber's bytes side by side, so private stores write one
  // component each: four f32 take four stores, with displacements that grow by 4.
  const bool OneByOne =
      AM.AddressSpace == AddressSpace::Private &&
      S.ZTM.Functions.getFunctionAttribute(S.FuncInfo.Fn, FuncPrivateLayout) == PerWaveMustEnable;
  const uint64_t Mods = Count > 1 ? Mod::ComponentX | Mod::Source0Increments : Mod::ComponentX;
  const unsigned Step = OneByOne ? 1 : MaxGroup;
  // Six components with a Step of 4 give a group of four and one of two. A store to constants
  // should bring at most MaxGroup components per call, as selectStore does: its destination is
  // counted from ComponentOffset, not from First.
  for (unsigned First = 0; First < Count; First += Step) {
    const unsigned Size = std::min(Count - First, Step);
    InstrBuilder MIB;
    if (IntoConstants) {
      Register Dst = getConstDestination(S, I, ComponentVT.getSizeInBits());
      MIB = S.emit(Opcode);
      // The instruction has four destinations whatever the size. For three components they are
      // Dst, Dst + 1, Dst + 2 and the null register, each moved on by ComponentOffset.
      for (unsigned C = 0; C != MaxGroup; ++C)
        MIB.addDef(C < Size ? Register(Dst + ComponentOffset + C) : Register(ZGPU::HW_NULL0));
    } else {
      // Done anew for each group, because the displacement has grown since the last one.
      prepareAddress(S, AM);
      MIB = S.emit(Opcode);
      // The flag alone doesn't tell, since other address spaces and THR go before it in
      // getStoreOpcode. The definition has to be added ahead of the address, as definitions come
      // first among the operands.
      if (Flags.X && Opcode == getStoreOpcodes(ComponentVT).Xg)
        MIB.addDef(S.MRI.createVirtualRegister(&ZGPU::FullRCRegClass)); // whether it was stored
      addAddressOperands(S, MIB, AM, S.Is64Bit);
    }
    for (unsigned C = 0; C != MaxGroup; ++C)
      MIB.addReg(C < Size ? Register(Src + First + C) : Register(ZGPU::HW_NULL0));
    // Size tells how many of the four source operands count.
    MIB.addImm(Size).addImm(Mods);
    // Four components of 16 bits move the address on by 8 bytes.
    AM.Disp += Size * Bytes;
    if (ClearSourceHints)
      S.clearRegAllocationHintRange(Src + First, Size);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// The registers of a value that is stored
//===----------------------------------------------------------------------===//

/// May the value be loaded into uniform registers, since it goes on to constant ones?
static bool canLoadIntoUniform(const Value *V, const ZGPUAddressMode &AM) {
  switch (getIntrinsicID(V)) {
  case Intrinsic::zgpu_fldga:
  case Intrinsic::zgpu_ildga:
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_uldga:
    // The load must have no other user, as its register class is chosen for this store alone.
    return V->hasOneUse() && AM.AddressSpace == AddressSpace::Constant &&
           ZGPU::isConstReg(AM.BaseReg) &&
           cast<Instruction>(V)->getMetadata(ModuleName::UniformLoad);
  default:
    return false;
  }
}

// Brings the value to be stored into consecutive registers and returns the first, or no register
// on failure. Scalar constants are moved in as immediates; other values come from getRegForValue.
Register emitUniformLoad(ZGPUFastISel &S, EVT VT, const Value *V, ZGPUAddressMode &AM) {
  const EVT ComponentVT = getRegComponentVT(VT);
  const TargetRegisterClass *RC = S.getRegClassForScalarVT(ComponentVT);
  if (auto *Int = dyn_cast<ConstantInt>(V)) {
    // The immediate move below writes a single component, too little for an i64.
    if (VT == MVT::i64)
      return materializeInt(S, VT, Int->getZExtValue());
    return S.emitInst_r(S.TII.getMoveOpcodeForVT(ComponentVT, MoveForm::Immediate), RC,
                        Source::imm(Int->getZExtValue()));
  }
  if (auto *FP = dyn_cast<ConstantFP>(V)) {
    // The value may have a wider type in the IR than the one it is stored in. It is rounded to the
    // nearest half, ties to even, so 0.1 becomes 0x2E66; the loss of precision is accepted.
    if (ComponentVT == MVT::f16 && !FP->getType()->isHalfTy()) {
      APFloat Half = FP->getValueAPF();
      bool LosesInfo;
      Half.convert(APFloat::IEEEhalf(), APFloat::rmNearestTiesToEven, &LosesInfo);
      FP = ConstantFP::get(S.Context, Half);
    }
    Register Reg = S.MRI.createVirtualRegister(RC);
    S.emit(S.TII.getMoveOpcodeForVT(ComponentVT, MoveForm::Immediate), Reg)
        .addFPImm(FP)
        .addImm(Mod::ComponentX);
    return Reg;
  }
  // Here the address of the global is the value that is stored. Scratch is dropped; what counts is
  // that a global whose address can't be computed gives up before a register is asked for.
  if (isa<GlobalValue>(V)) {
    ZGPUAddressMode Scratch;
    if (!computeAddress(S, V, Scratch))
      return Register();
  }
  Register Reg = S.getRegForValue(V, canLoadIntoUniform(V, AM) ? &ZGPU::UGPRCRegClass : nullptr);
  // Values in constant registers are copied, component by component, into a new row of registers.
  // A failed lookup leaves here too, as no register.
  if (!Reg || !S.TRI.isConstRegisterClass(S.getRegClass(Reg)))
    return Reg;
  const unsigned Count = getNumRegComponents(VT);
  Register Copy = S.createResultRegs(RC, Count, ZGPURI::RegNone);
  for (unsigned C = 0; C != Count; ++C)
    S.TII.buildHWRegMove(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Copy + C,
                         MachineOperand::CreateReg(Reg + C, false),
                         S.TII.getMoveOpcodeForVT(ComponentVT));
  return Copy;
}

/// Such a vector is moved into registers number by number.
static bool isVectorOfNumbers(const Value &V, EVT VT) {
  // Wider elements are left out, as each gets just one register in materializeConstVectorElements.
  return VT.isVector() && VT.getScalarSizeInBits() <= 32 &&
         isa<ConstantAggregateZero, ConstantDataVector, ConstantVector>(V);
}

static void materializeConstVectorElements(ZGPUFastISel &S, const Constant *Vector,
                                           MutableArrayRef<Register> Regs) {
  if (!isa<ConstantAggregateZero>(Vector) && !isa<ConstantDataVector>(Vector) &&
      !isa<ConstantVector>(Vector))
    assert(false && "Invalid SrcOpd type");
  const EVT VT = getRegComponentVT(S.getLegalVT(Vector->getType()));
  // Regs decides how many elements are made. A vector <7, undef, 9> gives registers with 7, 0 and
  // 9.
  for (unsigned I = 0; I != Regs.size(); ++I) {
    const Constant *Element = Vector->getAggregateElement(I);
    // What isn't defined gets a register too, because the others must be in a row.
    if (!isa<ConstantInt>(Element) && !isa<ConstantFP>(Element))
      Element = Constant::getNullValue(VT.getTypeForEVT(S.Context));
    if (auto *Int = dyn_cast<ConstantInt>(Element))
      Regs[I] = materializeInt(S, VT, Int->getSExtValue());
    else
      Regs[I] = materializeFP(S, VT, cast<ConstantFP>(Element));
  }
}

/// The constant that a store moves into registers of its own. Others, such as null pointers, have
/// registers that their whole block shares.
static const ConstantData *getMovedConstant(const Value &V, EVT VT) {
  // More than MaxGroup components are not shared between stores. A ConstantVector, such as one
  // with an undefined element, isn't ConstantData and yields null, so each store makes its own
  // registers for it.
  const bool IsMoved = isa<ConstantInt, ConstantFP>(V) || isVectorOfNumbers(V, VT);
  return IsMoved && getNumRegComponents(VT) <= MaxGroup ? dyn_cast<ConstantData>(&V) : nullptr;
}

/// Stores of one constant that stand near each other share its registers: else the scheduler would
/// fill those of all stores first. The moves go up to the store that comes first.
static bool reuseConstant(ZGPUFastISel &S, const ConstantData &C, MutableArrayRef<Register> Regs) {
  // An earlier selected store must read the registers within the next 32 instructions of this
  // block, counted from the insertion point. Otherwise the caller makes new ones.
  constexpr unsigned Farthest = 32;
  const Register First = S.StoredConstants.lookup(&C);
  if (!First)
    return false;
  MachineBasicBlock &MBB = *S.FuncInfo.MBB;
  MachineBasicBlock::iterator &Here = S.FuncInfo.InsertPt;
  auto Reader = Here;
  for (unsigned Distance = 0; Reader == MBB.end() || !Reader->readsRegister(First); ++Reader)
    if (Reader == MBB.end() || ++Distance == Farthest)
      return false;
  // Here is a reference to the insertion point itself. A move that already stands there is stepped
  // over, the others are put in front of it, so the insertion point ends up behind all moves and
  // the new store comes after them.
  for (unsigned I = 0; I != Regs.size(); ++I) {
    Regs[I] = First + I;
    MachineInstr &Move = *S.MRI.getVRegDef(Regs[I]);
    if (Here == Move.getIterator())
      ++Here;
    else
      MBB.splice(Here, &MBB, Move.getIterator());
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

bool selectStore(ZGPUFastISel &S, const Instruction &I) {
  auto &Store = cast<StoreInst>(I);
  const Value *V = Store.getValueOperand();
  const EVT VT = S.getLegalVT(V->getType());
  const unsigned Space = Store.getPointerAddressSpace();
  ZGPUAddressMode AM;
  if (!computeAddress(S, Store.getPointerOperand(), AM))
    return false;
  noteMemoryAccess(S, Space, Store.getAlign(), VT);

  // Structures go out in words: 12 bytes take three i32 stores, and emitStore moves the address on
  // by 4 each time.
  if (V->getType()->isStructTy()) {
    const unsigned Size = S.DL.getTypeAllocSize(V->getType());
    if (Size % 4 != 0)
      jumpToRecoveryPoint("Size%4==0 && \"Currently only support structs with sizes that are "
                          "multiple of 4 bytes for load/store\"");
    // A constant structure is done only if it is empty, for then there is nothing to store.
    if (isa<Constant>(V))
      return Size == 0;
    // Blocks are selected from the bottom up, so the instruction that makes the structure comes
    // later. The value map makes it write these registers.
    Register First = S.createResultRegs(&ZGPU::FullRCRegClass, Size / 4, ZGPURI::RegNone);
    if (First)
      S.UpdateValueMap(V, First, Size / 4);
    for (unsigned Word = 0; Word != Size / 4; ++Word)
      if (!emitStore(S, MVT::i32, First + Word, AM, /*ClearSourceHints=*/true))
        return false;
    return true;
  }

  const unsigned Scope = unsigned(getVisibleScope(I)), Ordering = unsigned(getMemoryOrdering(I));
  const unsigned Count = getNumRegComponents(VT);
  SmallVector<Register, 16> Regs(Count);
  const ConstantData *Moved = getMovedConstant(*V, VT);
  if (Moved && reuseConstant(S, *Moved, Regs)) {
    // they are there
  } else if (isVectorOfNumbers(*V, VT)) {
    materializeConstVectorElements(S, cast<Constant>(V), Regs);
  } else {
    // The address has to be known by now, because a load may go to uniform registers only if AM
    // leads to a constant register.
    Register First = emitUniformLoad(S, VT, V, AM);
    if (!First)
      return false;
    for (unsigned C = 0; C != Count; ++C)
      Regs[C] = First + C;
  }
  // Also replaces registers that were too far away to share, so the next store of this constant
  // looks for the nearer ones.
  if (Moved)
    S.StoredConstants[Moved] = Regs[0];
  // emitStore gets only the first register of a group and counts up from it, so a gap would store
  // a wrong register.
  for (unsigned C = 1; C < Count; ++C)
    if (Regs[C] != Regs[C - 1] + 1)
      jumpToRecoveryPoint("VReg_Curr == (VReg_Prev+1) && \"Non consecutive registers\"");

  // A long vector falls into groups when nobody else needs it whole, as an instruction of an
  // earlier block does that writes all of it.
  const MachineInstr *Def = Regs[0].isVirtual() ? S.MRI.getVRegDef(Regs[0]) : nullptr;
  const bool ClearHints = VT.isVector() && VT.getVectorNumElements() > MaxGroup && V->hasOneUse() &&
                          !(Def && Def->getNumExplicitDefs() > MaxGroup);
  LoadFlags Flags;
  Flags.THR = Scope == unsigned(MemoryScope::AllSVMDevices);
  // The two fences enclose all groups of the store, however many there are. Both depend on the
  // same test, so they come as a pair or not at all.
  if (Ordering)
    emitAtomicStoreLeadingFence(S, Space, Ordering, Scope);
  // Six f32 make a group of four with First 0 and one of two with First 4. AM is shared by the
  // groups, and emitStore has moved it on by 16 bytes before the second.
  for (unsigned First = 0; First < Count; First += MaxGroup) {
    const unsigned Size = std::min(MaxGroup, Count - First);
    // An i1 is passed on as it is, since emitStore itself widens it to a byte.
    EVT GroupVT = VT == MVT::i1 ? VT : getRegComponentVT(VT);
    if (Size > 1)
      GroupVT = EVT::getVectorVT(S.Context, GroupVT, Size);
    if (!emitStore(S, GroupVT, Regs[First], AM, ClearHints, Flags, &Store, First))
      return false;
    // Must follow emitStore, which may clear the hints of these registers. The new ones tie
    // together just the registers of this group.
    if (Size > 1 && Regs[First].isVirtual())
      S.setVectorRegHints(Regs[First], ZGPURI::RegMustVec, Size, 0);
  }
  if (Ordering)
    emitAtomicStoreTrailingFence(S, Space, Ordering, Scope);
  return true;
}

} // namespace zgpu
