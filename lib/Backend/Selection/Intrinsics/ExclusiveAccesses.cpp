//===- ExclusiveAccesses.cpp - Exclusive and write-through accesses -------===//
//
//   Ldx, Stx       a store that fails when somebody else has written since the load;
//                  front ends build atomics of their own with them
//   ldthr, stthr   accesses that go through the caches to memory
//
// All of them are in global memory, and one or two words long.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"

using namespace llvm;

namespace zgpu {

static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

/// One or two words.
static bool isWordOrPair(EVT VT) {
  // The element decides first: <2 x i16> fills a word but is refused for its 16-bit scalars. Then
  // there may be at most two components. The handlers ask this in assertions only.
  return VT.getScalarSizeInBits() >= 32 && getNumRegComponents(VT) <= 2;
}

// The common start of the loads and stores here. It has to run before the access itself is begun,
// since computing an address may emit instructions that must stand in front of it. On false the
// handlers give up.
static bool getAddress(ZGPUFastISel &S, const Value *Pointer, ZGPUAddressMode &AM) {
  constexpr unsigned GLOBAL_ADDR_SPACE = AddressSpace::Global;
  // The options belong to the target machine and not to this call, so a single access of this kind
  // clears the flag for whoever reads it later.
  S.ZTM.getCompileOptions().SingleBlockShader = false;
  if (!computeAddress(S, Pointer, AM, /*GVOnly=*/false, DispBits,
                      /*UseAliasBase=*/true))
    return false;
  // The opcodes in these handlers exist for global memory alone, so a pointer to another address
  // space is an error of the caller.
  assert(AM.AddressSpace == GLOBAL_ADDR_SPACE);
  prepareAddress(S, AM);
  return true;
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

namespace {

/// For pointers of 32 and 64 bits.
struct LoadOpcodes {
  // Index 0 is for 32-bit pointers and index 1 for 64-bit ones, chosen by Is64Bit. Scalar loads
  // one register, Vector more than one.
  unsigned Scalar[2], Vector[2];
};

} // namespace

// Ldx and ldthr differ in their opcodes only, so both are built here.
static bool emitLoad(ZGPUFastISel &S, const CallInst &Call, const LoadOpcodes &Opcodes) {
  // The vector form has four results, although a pair uses two. addResults gets both numbers: with
  // Count 2 it has two real results and two places left to fill.
  constexpr unsigned NumVectorResults = 4;
  ZGPUAddressMode AM;
  if (!getAddress(S, Call.getArgOperand(0), AM))
    return false;
  const unsigned Count = S.getNumRegsForValue(&Call);
  const Register Dst = S.getRegForValue(&Call);
  // The registers of a pair must be neighbours, because the load writes them as one vector. A
  // single register needs no hint.
  if (Count > 1)
    S.setVectorRegHints(Dst, ZGPURI::RegMustVec, Count, 0);
  InstrBuilder MIB = S.emit((Count > 1 ? Opcodes.Vector : Opcodes.Scalar)[S.Is64Bit]);
  addResults(MIB, Dst, Count, Count > 1 ? NumVectorResults : 1);
  addAddressOperands(S, MIB, AM, S.Is64Bit).addImm(Count).addImm(Mod::ComponentX);
  return true;
}

bool ZGPUHandleLdx(ZGPUFastISel &S, const CallInst &Call) {
  assert(isWordOrPair(S.getLegalVT(Call.getType())) && "Unsupported data type in Ldx");
  return emitLoad(S, Call, {{ZGPU::ILOADXg, ZGPU::ILOADXg64}, {ZGPU::VLOADXg, ZGPU::VLOADXg64}});
}

bool ZGPUHandleLdthr(ZGPUFastISel &S, const CallInst &Call) {
  assert(isWordOrPair(S.getLegalVT(Call.getType())) && "Unsupported data type in ldthr");
  return emitLoad(S, Call,
                  {{ZGPU::ILOADTHRg, ZGPU::ILOADTHRg64}, {ZGPU::VLOADTHRg, ZGPU::VLOADTHRg64}});
}

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

void emitStoreExclusiveWorkaroundFence(ZGPUFastISel &S) {
  // Called behind the store by both Stx and stthr. Chips that don't have this workaround get no
  // fence.
  if (getTargetFeatures().getWorkarounds().has(Workaround::StxNeedsGpuFence))
    S.emit(ZGPU::FENCEggpu).addImm(Mod::ComponentX);
}

/// Address, data and what follows them.
static void addStore(ZGPUFastISel &S, InstrBuilder &MIB, const ZGPUAddressMode &AM, Register Data,
                     unsigned Count, uint64_t Mods) {
  // The instruction has four places for data, of which Count are used. Count is also an operand of
  // its own, so the number must agree with the registers given.
  constexpr unsigned NumSources = 4;
  addAddressOperands(S, MIB, AM, S.Is64Bit);
  addSources(MIB, Data, Count, NumSources);
  MIB.addImm(Count).addImm(Mods);
}

/// Whether the store has happened, in the register that the users of the call read.
static void emitStatus(ZGPUFastISel &S, Register Dst, Register Status) {
  // The register class of the call's result decides the form: a predicate is made by a comparison,
  // a full register by a copy, and what remains by narrowing to a short.
  const TargetRegisterClass *RC = S.getRegClass(Dst);
  // A status of 1 means that the store took place, so the predicate is true for exactly that
  // value.
  if (RC == &ZGPU::PredRCRegClass)
    S.buildInstr_rrr(ZGPU::ICMP32ri, Dst, Status, Source::imm(1), Source::imm(Comparison::Equal),
                     Mod::ComponentX | Mod::PredicateResult);
  else if (RC == Full)
    S.emitCopy(Dst, Status);
  else
    S.buildInstr(ZGPU::CVTr, Dst, Status, Source::imm(IntToShort));
}

/// The status comes back in the register behind the address.
bool ZGPUHandleStx(ZGPUFastISel &S, const CallInst &Call) {
  const Value *V = Call.getArgOperand(1);
  const EVT VT = S.getLegalVT(V->getType());
  assert(isWordOrPair(VT) && "Unsupported data type in Stx");
  ZGPUAddressMode AM;
  if (!getAddress(S, Call.getArgOperand(0), AM))
    return false;
  const unsigned AddressSize = S.Is64Bit ? 2 : 1, Count = getNumRegComponents(VT);
  // One register more than the address needs, as the status must directly follow it: {low, high,
  // status} with 64-bit pointers, {address, status} with 32-bit ones.
  Register Group = S.createResultRegs(Full, AddressSize + 1, ZGPURI::RegMustVec);
  // The address is copied because the register behind the original may hold something else, which
  // the status would overwrite.
  for (unsigned I = 0; I != AddressSize; ++I)
    S.emit(TargetOpcode::COPY, Group + I).addReg(AM.BaseReg + I);
  // From here on the address operands are taken from the copy, which keeps the status next to the
  // address that the instruction uses.
  AM.BaseReg = Group;
  const Register Status = Group + AddressSize, Data = getValueGroup(S, V);

  InstrBuilder MIB = S.emit(S.Is64Bit ? ZGPU::ISTOREXg64 : ZGPU::ISTOREXg, Status);
  // Two data registers need Source0Increments, one doesn't. LongSyncBehind depends on the status
  // being unread.
  addStore(S, MIB, AM, Data, Count,
           Mod::ComponentX | Mod::LongSync | (Count > 1 ? Mod::Source0Increments : 0) |
               (Call.use_empty() ? Mod::LongSyncBehind : 0));
  // The instruction writes a status in any case; it is brought into the result register only if
  // somebody reads it.
  if (!Call.use_empty())
    emitStatus(S, S.getRegForValue(&Call), Status);
  emitStoreExclusiveWorkaroundFence(S);
  return true;
}

bool ZGPUHandleStthr(ZGPUFastISel &S, const CallInst &Call) {
  const Value *V = Call.getArgOperand(1);
  const EVT VT = S.getLegalVT(V->getType());
  assert(isWordOrPair(VT) && "Unsupported data type in Stthr");
  // Order and scope choose the fences during selection, so both must be constants.
  auto *Order = dyn_cast<ConstantInt>(Call.getArgOperand(2));
  auto *Scope = dyn_cast<ConstantInt>(Call.getArgOperand(3));
  assert(Order && Scope && "Memory scope and order info expected in stthr intrinsic");
  ZGPUAddressMode AM;
  if (!getAddress(S, Call.getArgOperand(0), AM))
    return false;
  const Register Data = getValueGroup(S, V);
  const unsigned Ordering = Order->getZExtValue();
  // An order of 0 asks for no fences. Any other puts one step in front of the store and one behind
  // it, and both must get the same order and scope.
  if (Ordering)
    emitAtomicStoreLeadingFence(S, AM.AddressSpace, Ordering, Scope->getZExtValue());
  // Unlike the exclusive store, this one has no result: there is no status to hand back.
  InstrBuilder MIB = S.emit(S.Is64Bit ? ZGPU::ISTORETHRg64 : ZGPU::ISTORETHRg);
  addStore(S, MIB, AM, Data, getNumRegComponents(VT), Mod::ComponentX);
  if (Ordering)
    emitAtomicStoreTrailingFence(S, AM.AddressSpace, Ordering, Scope->getZExtValue());
  // Comes last, behind the trailing fence, and doesn't depend on the order: a store without fences
  // of its own gets it too.
  emitStoreExclusiveWorkaroundFence(S);
  return true;
}

} // namespace zgpu
