//===- Atomics.cpp - Atomics on pointers ----------------------------------===//
//
// An atomic reads a place in memory, computes a new value and writes it, and nobody
// comes between. Its result is the old value. Here are the atomic instructions of the
// IR and a few intrinsics for what the IR can't say.
//
// The fences that the ordering asks for stand around the atomic:
//
//   release fence   ...   AADDgu32   ...   acquire fence
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "llvm/Support/Debug.h"

using namespace llvm;

namespace zgpu {

// Atomics work on full registers: a value of 32 bits takes one, a value of 64 bits two
// neighbouring ones.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

//===----------------------------------------------------------------------===//
// The operations
//===----------------------------------------------------------------------===//

namespace {

// The values are indices into the rows of getRow. A new operation needs a row at the same place
// there, and None stays last with a row that has no opcodes.
enum class AtomicOp {
  Inc,
  Dec,
  IncRange,
  DecRange,
  Add,
  Sub,
  And,
  Or,
  Xor,
  UMin,
  Min,
  UMax,
  Max,
  Exchange,
  CompareExchange,
  None
};

/// One operation on global, local and generic memory. 0: there is no such instruction.
struct AtomicRow {
  // Counts the values read besides the address. Counting by one needs none, a compare-and-exchange
  // needs two.
  unsigned NumSources;
  // Index 0 is global, 1 local and 2 generic memory, the order that FORMS writes and getOpcode
  // reads.
  unsigned Opcodes32[3], Opcodes64[3];
  bool IsGlobal64Common = false; ///< every chip has it for 64 bits in global memory
};

} // namespace

// The rows are static, so the reference outlives the call.
static const AtomicRow &getRow(AtomicOp Op) {
// Pastes the letter of the memory between name and type: FORMS(AADD, u32) gives AADDgu32, AADDlu32
// and AADDgenu32.
#define FORMS(Name, Type)                                                                          \
  { ZGPU::Name##g##Type, ZGPU::Name##l##Type, ZGPU::Name##gen##Type }
  // In the order of AtomicOp: Xor has the value 8 and finds AXOR in the ninth row. Empty braces
  // fill a column with zeros, which getOpcode takes as missing, as for a sum of 64 bits.
  static constexpr AtomicRow Rows[] = {
      {0, FORMS(AINC, u32), FORMS(AINC, u64)},
      {0, FORMS(ADEC, u32), FORMS(ADEC, u64)},
      {1, FORMS(AINCRANGE, u32), FORMS(AINCRANGE, u64)},
      {1, FORMS(ADECRANGE, u32), FORMS(ADECRANGE, u64)},
      {1, FORMS(AADD, u32), {}},
      {1, FORMS(ASUB, u32), {}},
      {1, FORMS(AAND, u32), {}},
      {1, FORMS(AOR, u32), {}},
      {1, FORMS(AXOR, u32), {}},
      {1, FORMS(AMIN, u32), FORMS(AMIN, u64)},
      {1, FORMS(AMIN, s32), FORMS(AMIN, s64)},
      {1, FORMS(AMAX, u32), FORMS(AMAX, u64)},
      {1, FORMS(AMAX, s32), FORMS(AMAX, s64)},
      {1, FORMS(AXCHG, u32), FORMS(AXCHG, u64), true},
      {2, FORMS(ACMPXCHG, u32), FORMS(ACMPXCHG, u64), true},
      {0, {}, {}},
  };
#undef FORMS
  return Rows[unsigned(Op)];
}

static unsigned getOpcode(AtomicOp Op, unsigned Space, unsigned Bits) {
  const AtomicRow &Row = getRow(Op);
  // Any other address space gives -1, which must not be used as an index.
  const int Column = Space == AddressSpace::Global    ? 0
                     : Space == AddressSpace::Local   ? 1
                     : Space == AddressSpace::Generic ? 2
                                                      : -1;
  // Column is tested before it is used. Any width other than 64 reads the forms for 32 bits.
  const unsigned Opcode = Column < 0 ? 0 : (Bits == 64 ? Row.Opcodes64 : Row.Opcodes32)[Column];
  // Catches both an address space without a column and an operation without a form, such as Add
  // with 64 bits. The details are printed first because the assertion has a fixed text.
  if (!Opcode) {
    dbgs() << "IntrinsicOp: " << unsigned(Op) << Bits << " AddrSpace: " << Space << '\n';
    assert(false && "Invalid AtomicOp.");
  }
  // Having an opcode doesn't mean that the chip has the instruction. With 64 bits, an exchange in
  // global memory passes everywhere, while the same exchange in local memory or a minimum needs
  // SupportRowanAtomic64.
  const bool IsCommon = Bits == 32 || (Row.IsGlobal64Common && Space == AddressSpace::Global);
  assert((IsCommon || getTargetFeatureFlag(ChipFlag::SupportRowanAtomic64)) &&
         "This atomic op is not supported.");
  return Opcode;
}

//===----------------------------------------------------------------------===//
// The instruction
//===----------------------------------------------------------------------===//

namespace {

/// Which cache the atomic works in.
enum class MemLayer { System, GPU };

// Both ways in, the intrinsics and the instructions of the IR, fill one of these, and emitAtomicOp
// needs nothing else about where the atomic came from.
struct Atomic {
  AtomicOp Op;
  EVT VT; ///< of the value in memory
  // The first register of the old value. For a compare-and-exchange the register behind its last
  // word is the one for success.
  Register Result;
  const Value *Pointer;
  Register Operand; ///< 0 for operations without one; of an exchange what it compares with
  // Used only by a compare-and-exchange. A plain exchange has what it writes in Operand.
  Register NewValue;
  MemLayer Layer;
};

} // namespace

/// Do the registers form a group of two that nothing else needs in another one?
static bool canUseAsRegisterPair(ZGPUFastISel &S, Register First, Register Second) {
  // The instruction reads a run of registers, so the second must already be the next one.
  if (!First.isVirtual() || Second != First + 1)
    return false;
  // A hint of this kind is only a wish and is given up here. It is removed from the whole vector,
  // not just from this register: if Reg is two behind the head of a group of four, the range
  // starts at Reg - 2 and covers all four. The hint is read anew for the second register, as the
  // first round may have cleared it.
  for (Register Reg : {First, Second})
    if (S.getHintType(Reg) == ZGPURI::RegMayVec)
      S.clearRegAllocationHintRange(Reg - ZGPURI::VecRegHint{S.getHintWord(Reg)}.VecHeadDistance(),
                                    ZGPURI::VecRegHint{S.getHintWord(Reg)}.getNumRegs());
  // A group that must stay together is not broken up. In that case the answer is no, and the
  // caller copies.
  return none_of(std::array<Register, 2>{First, Second},
                 [&](Register Reg) { return ZGPURI::isMustVecHint(S.getHintType(Reg)); }) &&
         S.getRegClass(First) == Full && S.getRegClass(Second) == Full;
}

/// The new value and, behind it, the one that must be there.
static Register getExchangeGroup(ZGPUFastISel &S, Register New, Register Compare, unsigned Size) {
  // With one word each, the two registers may already lie in the right order, and the copies can
  // be saved. Values of two words are copied in any case.
  if (Size == 1 && canUseAsRegisterPair(S, New, Compare)) {
    S.setVectorRegHints(New, ZGPURI::RegMustVec, 2, 0);
    return New;
  }
  // All words of the new value come first, then all words to compare with. With a Size of 2 the
  // new value takes places 0 and 1 and the other takes 2 and 3.
  Register Group = S.createResultRegs(Full, 2 * Size, ZGPURI::RegMustVec);
  for (unsigned I = 0; I != Size; ++I) {
    S.buildInstr_r(ZGPU::FMOVrr, Group + I, Register(New + I));
    S.buildInstr_r(ZGPU::FMOVrr, Group + Size + I, Register(Compare + I));
  }
  return Group;
}

static bool emitAtomicOp(ZGPUFastISel &S, const Atomic &A) {
  const Function *F = S.FuncInfo.Fn;
  // Smaller values can't come this far: each component must fill a full register.
  assert((getRegComponentVT(A.VT) == MVT::i32 || A.VT == MVT::f32) &&
         "Full register only atomic instruction");
  ZGPUAddressMode AM;
  // Without an address nothing can be selected, and the failure is passed on to the caller.
  if (!computeAddress(S, A.Pointer, AM))
    return false;
  redirectLocalAddress(S, AM);
  prepareAddress(S, AM);

  // Read from the computed address and not from the type of the pointer, and only after the
  // address has been prepared. The opcode and the operands below follow the same answer.
  const bool IsLocal = AM.AddressSpace == AddressSpace::Local;
  S.ZTM.Functions.setFunctionAttribute(F, FuncUsesGlobalAtomics, 1);
  if (IsLocal)
    S.ZTM.Facts.setAtomicScopeFlag(true);
  const unsigned NumSources = getRow(A.Op).NumSources;
  if (IsLocal && NumSources == 2)
    S.ZTM.Functions.setFunctionAttribute(F, FuncUsesScopedAtomics, 0);

  // The opcode depends on the width of the whole value, while Size counts its registers.
  const unsigned Opcode = getOpcode(A.Op, AM.AddressSpace, A.VT.getSizeInBits());
  const unsigned Size = getNumRegComponents(A.VT);
  // The write mask is shifted to its field before the bit for the cache is added.
  const uint64_t Mods = Mod::Components.put(S.getWriteMaskForVT(A.VT)) |
                        (A.Layer == MemLayer::GPU ? Mod::GpuLayer : 0);
  Register Operand = A.Operand;
  // The three cases follow NumSources: two values are brought into one group, a single one gets
  // hints for its type, and with none Operand stays unused.
  if (NumSources == 2)
    Operand = getExchangeGroup(S, A.NewValue, A.Operand, Size);
  else if (NumSources == 1)
    setVectorHintsForVT(S, Operand, A.VT);
  // A result of two words must lie in neighbouring registers. A single register needs no hint.
  if (Size > 1)
    S.setVectorRegHints(A.Result, ZGPURI::RegMustVec, Size, 0);

  InstrBuilder MIB = S.emit(Opcode);
  // Results are added before the sources, as the operands of a machine instruction go by position.
  for (unsigned I = 0; I != Size; ++I)
    MIB.addDef(A.Result + I);
  MIB.addReg(AM.BaseReg);
  // Only a wide address outside local memory has a second word, and then the base must be a pair.
  // Otherwise the null register takes its place, so that the operands behind it keep their
  // positions.
  if (S.Is64Bit && !IsLocal) {
    S.setVectorRegHints(AM.BaseReg, ZGPURI::RegMustVec, 2, 0);
    MIB.addReg(AM.BaseReg + 1);
  } else {
    MIB.addReg(ZGPU::HW_NULL0);
  }
  MIB.addImm(AM.Disp);
  // Zero rounds for Inc and Dec, one for a sum of 32 bits, four for a compare-and-exchange of 64
  // bits.
  for (unsigned I = 0; I != NumSources * Size; ++I)
    MIB.addReg(Operand + I);
  MIB.addImm(1).addImm(Mods);
  return true;
}

//===----------------------------------------------------------------------===//
// Intrinsics
//===----------------------------------------------------------------------===//

bool ZGPUHandleAtomicIntrinsic(ZGPUFastISel &S, const CallInst &Call) {
  // The operation comes from the intrinsic alone. None has no opcode in any column, so an unknown
  // ID ends in the assertion of getOpcode.
  auto GetOp = [&] {
    switch (getIntrinsicID(&Call)) {
    case Intrinsic::tessaly_atomic_inc:
      return AtomicOp::Inc;
    case Intrinsic::tessaly_atomic_dec:
      return AtomicOp::Dec;
    case Intrinsic::zgpu_atomic_inc_range:
      return AtomicOp::IncRange;
    case Intrinsic::zgpu_atomic_dec_range:
      return AtomicOp::DecRange;
    case Intrinsic::tessaly_atomic_xchgf:
      return AtomicOp::Exchange;
    default:
      return AtomicOp::None;
    }
  };
  // Counting by one has only the pointer as argument, so the second is fetched only if it exists.
  Register Operand = Call.arg_size() > 1 ? S.getRegForValue(Call.getArgOperand(1)) : Register();
  // No fences are emitted on this path, in contrast to selectAtomicInstruction, and the layer is
  // fixed to the GPU.
  return emitAtomicOp(S, {GetOp(), S.getLegalVT(Call.getType()), S.getRegForValue(&Call),
                          Call.getArgOperand(0), Operand, Register(), MemLayer::GPU});
}

//===----------------------------------------------------------------------===//
// Instructions of the IR
//===----------------------------------------------------------------------===//

static AtomicOp getAtomicOp(const Instruction &I) {
  // Whatever isn't a read-modify-write is taken for a compare-and-exchange, so callers must pass
  // one of these two.
  auto *RMW = dyn_cast<AtomicRMWInst>(&I);
  if (!RMW)
    return AtomicOp::CompareExchange;

  auto *Number = dyn_cast<ConstantInt>(RMW->getValOperand());
  // Counting with 64 bits needs the chip's support; without it the constant is left as an ordinary
  // operand.
  const bool CanCount = Number && (Number->getBitWidth() == 32 ||
                                   getTargetFeatureFlag(ChipFlag::SupportRowanAtomic64));
  // Adding -1 is the same as Dec, and subtracting -1 the same as Inc. Both have no sources, so the
  // constant needs no register.
  const bool IsOne = CanCount && Number->isOne(), IsMinusOne = CanCount && Number->isMinusOne();
  switch (RMW->getOperation()) {
  case AtomicRMWInst::Add:
    return IsOne ? AtomicOp::Inc : IsMinusOne ? AtomicOp::Dec : AtomicOp::Add;
  case AtomicRMWInst::Sub:
    return IsOne ? AtomicOp::Dec : IsMinusOne ? AtomicOp::Inc : AtomicOp::Sub;
  case AtomicRMWInst::Xchg:
    return AtomicOp::Exchange;
  case AtomicRMWInst::And:
    return AtomicOp::And;
  case AtomicRMWInst::Or:
    return AtomicOp::Or;
  case AtomicRMWInst::Xor:
    return AtomicOp::Xor;
  case AtomicRMWInst::Max:
    return AtomicOp::Max;
  case AtomicRMWInst::Min:
    return AtomicOp::Min;
  case AtomicRMWInst::UMax:
    return AtomicOp::UMax;
  case AtomicRMWInst::UMin:
    return AtomicOp::UMin;
  // Operations without a row, such as nand, end here and are stopped by the assertion in
  // getOpcode.
  default:
    return AtomicOp::None;
  }
}

/// The second result of a compare-and-exchange: has it written the new value?
static void emitExchangeSuccess(ZGPUFastISel &S, const AtomicCmpXchgInst &I, const Atomic &A) {
  // A user that takes the pair as a whole may look at the flag, so it counts as a use. Only when
  // each user extracts the old value, index 0, can the comparison be left out.
  const bool IsUsed = any_of(I.users(), [](const User *U) {
    auto *Extract = dyn_cast<ExtractValueInst>(U);
    return !Extract || Extract->getIndices().front() == 1;
  });
  if (!IsUsed)
    return;
  // The flag lies behind the words of the old value: one register behind A.Result for 32 bits, two
  // for 64.
  const unsigned Size = getNumRegComponents(A.VT);
  const Register Success = A.Result + Size;
  // The exchange took place if the old value equals the expected one. The comparison reads
  // A.Operand, the registers of the value itself, and not the group built for the instruction.
  auto Compare = [&](Register Dst, unsigned Word) {
    emitTruth(S, Dst, A.Result + Word, MachineOperand::CreateReg(A.Operand + Word, false),
              Comparison::Equal);
  };
  if (Size == 1)
    return Compare(Success, 0);
  // Both words must match. If 0x100000005 is expected and 0x200000005 was there, the words with 5
  // are equal but the others are not, and the AND makes it false.
  Register Low = S.MRI.createVirtualRegister(Full), High = S.MRI.createVirtualRegister(Full);
  Compare(Low, 0);
  Compare(High, 1);
  S.buildInstr(ZGPU::ANDrr, Success, Low, High);
}

bool selectAtomicInstruction(ZGPUFastISel &S, const Instruction &I) {
  auto *Exchange = dyn_cast<AtomicCmpXchgInst>(&I);
  // For a read-modify-write operand 1 is the value to combine, for a compare-and-exchange the one
  // to compare with. The type of either is that of the value in memory.
  const Value *Operand = I.getOperand(1);
  assert(Operand->getType()->isIntegerTy() && "Now only support integer type for atomic op");
  const Sync Semantics = getSync(I);
  const unsigned Ordering = unsigned(getMemoryOrdering(I)), Scope = unsigned(getVisibleScope(I));
  const unsigned Space = I.getOperand(0)->getType()->getPointerAddressSpace();

  // Operand and NewValue start empty and are filled below only where the operation reads them. The
  // system layer is chosen only if the scope spans all SVM devices.
  Atomic A = {getAtomicOp(I),
              S.getLegalVT(Operand->getType()),
              S.getRegForValue(&I),
              I.getOperand(0),
              Register(),
              Register(),
              Semantics.Scope == MemoryScope::AllSVMDevices ? MemLayer::System : MemLayer::GPU};
  // Inc and Dec skip this, so no register is asked for their constant.
  if (getRow(A.Op).NumSources)
    A.Operand = S.getRegForValue(Operand);
  if (Exchange)
    A.NewValue = S.getRegForValue(Exchange->getNewValOperand());

  // The order of these steps is what gives the atomic its ordering: everything for release must
  // stand before it and everything for acquire behind it.
  emitPreAtomicFence(S, Space, Ordering, Scope);
  // A release concerns what is written, so an atomic that only reads needs none. A
  // compare-and-exchange counts as writing, whether or not it succeeds.
  if (Exchange || Semantics.HasWrite)
    emitReleaseSemanticsSync(S, Ordering, Semantics.MemoryTypes, Scope, needsSyncForGlobalFence(I));
  if (!emitAtomicOp(S, A))
    return false;
  // The counterpart for reading: later accesses must not move ahead of the value obtained here.
  if (Exchange || Semantics.HasRead)
    emitAcquireSemanticsSync(S, Ordering, Semantics.MemoryTypes, Scope);
  emitPostAtomicFence(S, Space, Ordering, Scope);
  // This works on registers only, so it can stand behind the fences. It needs the old value and
  // therefore comes after the atomic.
  if (Exchange)
    emitExchangeSuccess(S, *Exchange, A);
  return true;
}

} // namespace zgpu
