//===- BufferAtomics.cpp - Atomics on buffers and images ------------------===//
//
// Result and operands share a group of registers: the instruction reads the operands
// from the ones behind the result's.
//
//   old = atomicAdd(buffer 1, element %i, %x)   =>   COPY %g1, %x
//                                                    AADDBAs32i %g0, ..., %i, ..., 1, %g1, ...
//                                                    COPY %old, %g0
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/Recovery.h"
#include "llvm/Support/Debug.h"

using namespace llvm;

namespace zgpu {

// Turns an atomic operation on a buffer or image into one machine instruction. The operation's
// number in the call finds a row of opcodes; width, sign and chip choose among them, and the way
// the resource is named picks the final form. Operands are copied into a register group behind the
// room for the result, the place is worked out, and then the instruction is built. Synchronization
// asked for by the call's semantics stands before and behind all this. Calls without operands
// write straight into their result and need no group.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

//===----------------------------------------------------------------------===//
// The operations
//===----------------------------------------------------------------------===//

namespace {

/// Their numbers in the intrinsics.
enum BufferAtomic : unsigned {
  Increment = 1,
  Decrement = 2,
  Add = 3,
  // The number 4 has no operation, and a call with it ends in the assertion of getRow. A new
  // operation needs a number here and a row there.
  Exchange = 5,
  CompareExchange = 6,
  And = 7,
  Or = 8,
  Xor = 9,
  Minimum = 10,
  Maximum = 11
};

struct AtomicRow {
  BufferAtomic Operation;
  // How many values the call brings, from its argument 5 on: none to step up or down, two to
  // compare and exchange.
  unsigned NumSources;
  // One set of opcodes for each width and sign, in the order in which ROW writes them.
  AccessOpcodes Signed32, Unsigned32, Signed64, Unsigned64;
  const char *Missing64 = nullptr; ///< what to say on chips that don't have it for 64 bits
};

} // namespace

static const AtomicRow &getRow(const CallInst &Call) {
// The order is that of the fields in AccessOpcodes. For example, ROW(AADD) begins with AADDBAs32i,
// AADDBAs32r, AADDBAs32Mi and AADDBAs32Mr, and goes on with u32, s64 and u64. The initializers are
// positional, so a change of order would silently select other instructions.
#define FORMS(Name)                                                                                \
  { ZGPU::Name##i, ZGPU::Name##r, ZGPU::Name##Mi, ZGPU::Name##Mr }
#define ROW(Name) FORMS(Name##BAs32), FORMS(Name##BAu32), FORMS(Name##BAs64), FORMS(Name##BAu64)
  static constexpr AtomicRow Rows[] = {{Increment, 0, ROW(AINC), "64-bit Atomic INC not supported"},
                                       {Decrement, 0, ROW(ADEC), "64-bit Atomic DEC not supported"},
                                       {Add, 1, ROW(AADD)},
                                       {Exchange, 1, ROW(AXCHG)},
                                       {CompareExchange, 2, ROW(ACMPXCHG)},
                                       {And, 1, ROW(AAND)},
                                       {Or, 1, ROW(AOR)},
                                       {Xor, 1, ROW(AXOR)},
                                       {Minimum, 1, ROW(AMIN), "64-bit Atomic MIN not supported"},
                                       {Maximum, 1, ROW(AMAX), "64-bit Atomic MAX not supported"}};
#undef ROW
#undef FORMS
  // The row is found by its number, not by its position, so the gap in the numbers does no harm.
  // The table is static, and the reference stays valid after the return.
  const uint64_t Operation = cast<ConstantInt>(Call.getArgOperand(3))->getZExtValue();
  const AtomicRow *Row =
      find_if(Rows, [&](const AtomicRow &R) { return R.Operation == Operation; });
  if (Row == std::end(Rows)) {
    dbgs() << Call << '\n';
    assert(false && "Unsupported opcode in zgpu_atomic_op_uav intrinsic");
  }
  return *Row;
}

/// The sign matters for the extremes only; the others have one form that all chips know.
static const AccessOpcodes &getOpcodes(const AtomicRow &Row, BufferDescriptor Descriptor,
                                       bool Is64) {
  const bool IsExtreme = Row.Operation == Minimum || Row.Operation == Maximum;
  const bool IsExchange = Row.Operation == Exchange || Row.Operation == CompareExchange;
  // Without SignedData the extremes compare as unsigned: a 32-bit minimum then uses AMINBAu32.
  const bool IsUnsigned = IsExtreme && !Descriptor.has(BufferDescriptor::SignedData);
  if (Is64) {
    // A row without a message is taken to be available on every chip, and the feature isn't asked
    // for.
    if (Row.Missing64 && !getTargetFeatureFlag(ChipFlag::SupportRowanAtomic64))
      jumpToRecoveryPoint(Row.Missing64);
    // The exchanges use the unsigned form at 64 bits but the signed one at 32: AXCHGBAu64 and
    // AXCHGBAs32.
    return IsUnsigned || IsExchange ? Row.Unsigned64 : Row.Signed64;
  }
  // An addition to a raw buffer changes to the unsigned form on chips with untyped access. This
  // holds for 32 bits only, as the wide forms have returned above.
  const bool AddsToRawBuffer = Row.Operation == Add &&
                               Descriptor.getKind() == BufferDescriptor::RawBuffer &&
                               getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_UNTYPED_BUFFER_ACCESS);
  return IsUnsigned || AddsToRawBuffer ? Row.Unsigned32 : Row.Signed32;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// The place of the atomic. An element of a structured buffer, without more, is its first word.
static TexelCoordinates getPlace(ZGPUFastISel &S, const CallInst &Call, const AtomicRow &Row,
                                 BufferDescriptor Descriptor) {
  const Value *Coordinate = Call.getArgOperand(4);
  const unsigned Available = getNumRegComponents(S.getLegalVT(Coordinate->getType()));
  const unsigned Dimensions = Descriptor.getDimensions();
  assert(Available && Dimensions <= 4 && "Unknown dim in zgpu_atomic_op_uav");
  // For images the descriptor says how many coordinates count, with one more for the sample.
  // Buffers have no dimensions, so all components that the call gives are used.
  const unsigned Count =
      Dimensions ? Descriptor.getNumCoordinates() + Descriptor.has(BufferDescriptor::Multisampled)
                 : Available;
  TexelCoordinates At = getTexelCoordinates(S, Coordinate, Count);
  // Only operations without sources get the added 0; with sources, a single coordinate stays
  // alone.
  if (!Dimensions && Descriptor.getKind() == BufferDescriptor::StructuredBuffer && At.Count == 1 &&
      !Row.NumSources)
    return {copyToRegPair(S, At.First, materializeInt(S, MVT::i32, 0)), 2};
  return At;
}

/// The group of result and operands, with the operands in it.
static Register fillGroup(ZGPUFastISel &S, const CallInst &Call, unsigned NumSources,
                          unsigned Size) {
  // A 64-bit compare and exchange needs (1 + 2) * 2 = 6 registers: 0 and 1 for the result, 2 and 3
  // for the first operand, 4 and 5 for the second. The result's part is left unwritten here.
  const unsigned Count = (1 + NumSources) * Size;
  Register Group = S.createResultRegs(Full, Count, ZGPURI::RegMustVec);
  S.setVectorRegHints(Group, ZGPURI::RegMustVec, Count, 0);
  for (unsigned Operand = 0; Operand != NumSources; ++Operand) {
    Register Src = S.getRegForValue(Call.getArgOperand(5 + Operand));
    for (unsigned I = 0; I != Size; ++I)
      S.emit(TargetOpcode::COPY, Group + (1 + Operand) * Size + I).addReg(Src + I);
  }
  return Group;
}

// Buffers need no modifiers. Images get AllComponents, and those with two dimensions
// TwoDimensional as well.
static uint64_t getDimensionMods(unsigned Dimensions) {
  constexpr unsigned Buffer = 0, Plane = 2;
  return Dimensions == Buffer
             ? 0
             : Mod::AllComponents | (Dimensions == Plane ? Mod::TwoDimensional : 0);
}

bool ZGPUHandleAtomicOpUAV(ZGPUFastISel &S, const CallInst &Call) {
  const BufferDescriptor Descriptor(Call);
  const uint32_t Semantics = cast<ConstantInt>(Call.getArgOperand(7))->getZExtValue();
  // Size counts 32-bit registers per value; it sets the layout of the group, the number of results
  // and the copies at the end.
  const unsigned Size = S.getLegalVT(Call.getType()).getSizeInBits() == 64 ? 2 : 1;
  emitAtomicSemanticsSync(S, Semantics, Call, /*Before=*/true);

  const AtomicRow &Row = getRow(Call);
  const bool IsMultisampled = Descriptor.has(BufferDescriptor::Multisampled);
  const Register Dst = S.getRegForValue(&Call);
  // Group, resource and place come before the instruction, because the copies and constants they
  // emit must stand in front of it.
  const Register Group = Row.NumSources ? fillGroup(S, Call, Row.NumSources, Size) : Dst;
  const ResourceAccess Resource = getResourceAccess(S, Call, S.HasBindlessUAV);
  const TexelCoordinates At = getPlace(S, Call, Row, Descriptor);

  InstrBuilder MIB = S.emit(getOpcodes(Row, Descriptor, Size == 2).get(Resource, IsMultisampled));
  addResults(MIB, Group, Size, Size);
  MIB.addReg(ZGPU::HW_NULL0).addReg(ZGPU::HW_NULL0);
  addSources(MIB, At.First, At.Count, IsMultisampled ? 4 : 3);
  Resource.addNumber(MIB);
  // The operands start behind the result's registers: Group + 2 to Group + 5 for the 64-bit
  // compare and exchange. This must agree with the layout in fillGroup.
  for (unsigned I = 0; I != Row.NumSources * Size; ++I)
    MIB.addReg(Group + Size + I);
  MIB.addImm(Descriptor.getKind()).addImm(1);
  Resource.addHeapAndMode(MIB);
  MIB.addImm(getDimensionMods(Descriptor.getDimensions()));
  // If the result was written in place, Group is Dst and the loop doesn't run.
  for (unsigned I = 0; I != Size && Group != Dst; ++I)
    S.emit(TargetOpcode::COPY, Dst + I).addReg(Group + I);
  emitAtomicSemanticsSync(S, Semantics, Call, /*Before=*/false);
  return true;
}

} // namespace zgpu
