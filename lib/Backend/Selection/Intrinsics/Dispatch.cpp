//===- Dispatch.cpp - From an intrinsic to the routine that lowers it -----===//
//
// Lowering.def says which routine it is. Some intrinsics are so short that they are
// lowered here: markers, debug values, copies of memory. Others must have been
// replaced before selection and are refused.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Meetings.h"
#include "Foundation/Recovery.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/IR/IntrinsicInst.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Markers
//===----------------------------------------------------------------------===//

static void emitMarker(ZGPUFastISel &S, unsigned Opcode) { S.emit(Opcode).addImm(0); }

static bool lowerDumpAllGPRs(ZGPUFastISel &S, const CallInst &Call) {
  Register BaseAddrReg = S.getRegForValue(Call.getArgOperand(0));
  assert(BaseAddrReg && "dumpallgprs intrinsic format error!!");
  S.emit(ZGPU::DUMPALLGPRS).addReg(BaseAddrReg);
  return true;
}

static bool lowerGetSubgroupSize(ZGPUFastISel &S, const CallInst &Call) {
  S.emit(ZGPU::PSEUDO_SUBGROUP_WAVESIZE, S.getRegForValue(&Call)).addImm(0).addImm(Mod::ComponentX);
  return true;
}

//===----------------------------------------------------------------------===//
// Debug information
//===----------------------------------------------------------------------===//

/// Where a debugger finds a value. Without a place nothing is emitted.
static bool lowerDebugValue(ZGPUFastISel &S, const DbgVariableIntrinsic &Debug) {
  const DILocalVariable *Variable = Debug.getVariable();
  const DIExpression *Expression = Debug.getExpression();
  // A debug instruction needs a location, and LLVM demands that variable and location belong to
  // the same subprogram. Otherwise the call is dropped, which counts as success: missing debug
  // information must not stop selection.
  if (!S.MF->getMMI().hasDebugInfo() || !S.DbgLoc ||
      !Variable->isValidLocationForIntrinsic(S.DbgLoc))
    return true;
  const bool IsAddress = isa<DbgDeclareInst>(Debug);
  const MCInstrDesc &Desc = S.TII.get(TargetOpcode::DBG_VALUE);
  auto Build = [&](MachineBasicBlock::iterator Position) {
    return BuildMI(*S.FuncInfo.MBB, Position, S.DbgLoc, Desc);
  };
  auto Finish = [&](MachineInstrBuilder MIB) {
    // The second operand of DBG_VALUE tells how to read the first: an immediate 0 means that it is
    // the address of the variable, register 0 that it is the value. A declare gives the address,
    // dbg.value the value.
    IsAddress ? MIB.addImm(0) : MIB.addReg(0);
    MIB.addMetadata(Variable).addMetadata(Expression);
  };

  // The list of locations may be empty. That is treated like undef.
  const Value *V = Debug.getNumVariableLocationOps() ? Debug.getVariableLocationOp(0) : nullptr;
  if (!V || isa<UndefValue>(V)) {
    // Register 0 as the location ends the previous one, so that a debugger doesn't go on showing
    // an old value. A declare has no earlier value to end.
    if (!IsAddress)
      Finish(Build(S.FuncInfo.InsertPt).addReg(0));
  } else if (auto *Int = dyn_cast<ConstantInt>(V)) {
    MachineInstrBuilder MIB = Build(S.FuncInfo.InsertPt);
    // An immediate operand holds 64 bits. Wider integers, such as i128, are attached as the
    // constant itself.
    Finish(Int->getBitWidth() <= 64 ? MIB.addImm(Int->getZExtValue()) : MIB.addCImm(Int));
  } else if (auto *FP = dyn_cast<ConstantFP>(V)) {
    Finish(Build(S.FuncInfo.InsertPt).addFPImm(FP));
  } else if (Register Reg = S.lookUpRegForValue(V)) {
    // The register was looked up, not created, so that debug information doesn't change the code.
    // A value that has none yet gets no debug instruction.
    ZGPUKernelArgInfo Info;
    auto *Arg = dyn_cast<Argument>(V);
    // The result of an instruction is described where selection stands. An argument exists from
    // the start, so it is described behind the PHIs of the block. Kind 1 names the register noted
    // in Info, other kinds the virtual one, and kind 0 emits nothing.
    if (!Arg)
      Finish(Build(S.FuncInfo.InsertPt).addReg(Reg, RegState::Debug));
    else if (S.MF->getInfo<ZGPUMachineFunctionInfo>()->getKernelArgInfo(Arg->getArgNo(), Info) &&
             Info.kind)
      Finish(Build(S.FuncInfo.MBB->getFirstNonPHI())
                 .addReg(Info.kind == 1 ? ZGPU::fromStableReg(Info.reg) : unsigned(Reg),
                         RegState::Debug));
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Copies of memory
//===----------------------------------------------------------------------===//

/// Unrolled, element by element.
static bool lowerMemoryIntrinsic(ZGPUFastISel &S, const MemIntrinsic &Call) {
  const bool IsSet = isa<MemSetInst>(Call);
  // The length must be a constant, since the loop below runs during selection and emits one access
  // after another.
  uint64_t Length = cast<ConstantInt>(Call.getLength())->getZExtValue();
  ZGPUAddressMode To, From;
  if (!computeAddress(S, Call.getRawDest(), To))
    return false;

  EVT VT = MVT::i8;
  Align Alignment = Call.getDestAlign().valueOrOne();
  const Value *Source = nullptr;
  if (auto *Transfer = dyn_cast<MemTransferInst>(&Call)) {
    Source = Transfer->getRawSource();
    if (!computeAddress(S, Source, From))
      return false;
    // The weaker of both alignments counts, because the same type is used to load and to store.
    Alignment = std::min(Alignment, Transfer->getSourceAlign().valueOrOne());
    // Words need a length without a rest and both sides aligned to 4: 16 bytes become four words,
    // 18 bytes become eighteen single bytes. A memset doesn't get here and stays with bytes.
    if (Length % 4 == 0 && Alignment >= Align(4))
      VT = MVT::i32;
  }

  // The division is exact, as words are chosen for multiples of 4 alone. A length of 0 gives a
  // count of 0, so nothing is loaded or stored.
  const unsigned Size = VT.getStoreSize(), Count = Length / Size;
  // Works on a copy of the address, because To must remain the start for the next element. Element
  // 3 of a copy in words is stored at a displacement 12 higher.
  auto Store = [&](Register Reg, unsigned I) {
    ZGPUAddressMode AM = To;
    AM.Disp += I * Size;
    return emitStore(S, VT, Reg, AM, /*ClearSourceHints=*/false);
  };
  // The ranges of a memmove may overlap: everything is read before anything is written.
  const bool LoadAllFirst = isa<MemMoveInst>(Call);
  // Filled for a memmove only. The others store an element right after its load, which keeps fewer
  // registers alive at a time.
  SmallVector<Register, 16> Loaded;
  for (unsigned I = 0; I != Count; ++I) {
    Register Reg;
    if (IsSet) {
      Reg = emitUniformLoad(S, VT, cast<MemSetInst>(Call).getValue(), To);
    } else {
      Reg = S.MRI.createVirtualRegister(S.getRegClassForScalarVT(VT));
      ZGPUAddressMode AM = From;
      AM.Disp += I * Size;
      if (!emitLoad(S, &Call, VT, AM, 0, Reg, {}))
        return false;
    }
    if (LoadAllFirst)
      Loaded.push_back(Reg);
    else if (!Store(Reg, I))
      return false;
  }
  // The second half of a memmove. Loaded was filled in order, so the index still says which
  // element it is; for the other intrinsics it is empty and the loop does nothing.
  for (unsigned I = 0; I != Loaded.size(); ++I)
    if (!Store(Loaded[I], I))
      return false;
  return true;
}

namespace {

/// The opcodes of a copy between global and local memory by the type that is copied.
struct CopyOpcodes {
  unsigned I8, I16, I32, F32, F16;

  // An i1 is copied as a byte. The last line ends in F16 for whatever was not named before, so a
  // new type needs a test above it.
  unsigned get(EVT VT) const {
    if (VT == MVT::i8 || VT == MVT::i1)
      return I8;
    if (VT == MVT::i16)
      return I16;
    return VT == MVT::i32 ? I32 : VT == MVT::f32 ? F32 : F16;
  }
};

} // namespace

// Indexed by Is64Bit, then read by position: the columns must follow the fields of CopyOpcodes,
// where F32 stands before F16.
static constexpr CopyOpcodes GlobalToLocal[] = {
    {ZGPU::G2L8, ZGPU::G2L16, ZGPU::G2L32, ZGPU::G2Lf32, ZGPU::G2Lf16},
    {ZGPU::G2L64B8, ZGPU::G2L64B16, ZGPU::G2L64B32, ZGPU::G2L64Bf32, ZGPU::G2L64Bf16}};
static constexpr CopyOpcodes LocalToGlobal[] = {
    {ZGPU::L2G8, ZGPU::L2G16, ZGPU::L2G32, ZGPU::L2Gf32, ZGPU::L2Gf16},
    {ZGPU::L2G64B8, ZGPU::L2G64B16, ZGPU::L2G64B32, ZGPU::L2G64Bf32, ZGPU::L2G64Bf16}};

/// Operands: destination and source pointer, number of elements. The instructions have the number
/// in them, so it must be known.
static bool lowerGlobalLocalCopy(ZGPUFastISel &S, const CallInst &Call) {
  // When local memory has been placed in global memory, one side of the copy isn't local any more
  // and these opcodes don't fit. The other routine takes over completely.
  if (S.ZTM.Functions.isLocalMemoryInGlobal(*S.FuncInfo.Fn))
    return ZGPUHandleGlobalLocalCopy(S, Call);

  // The direction decides which pointer is the global one. That one alone can need two registers.
  const bool ToLocal = getIntrinsicID(&Call) == Intrinsic::zgpu_g2l;
  const Value *Dst = Call.getArgOperand(0), *Src = Call.getArgOperand(1);
  const Value *Global = ToLocal ? Src : Dst;
  EVT VT = getRegComponentVT(
      S.getLegalVT(cast<PointerType>(Dst->getType())->getNonOpaquePointerElementType()));
  // Checked before registers are asked for, so a refusal leaves nothing behind from this routine.
  auto *Count = dyn_cast<ConstantInt>(Call.getArgOperand(2));
  if (!Count)
    return false;
  Register DstReg = S.getRegForValue(Dst), SrcReg = S.getRegForValue(Src);
  assert(SrcReg && DstReg && "G2L intrinsic format error!!");

  // A reference on purpose: replacing GlobalReg below changes SrcReg or DstReg, from which the
  // operands are built.
  Register &GlobalReg = ToLocal ? SrcReg : DstReg;
  if (S.Is64Bit) {
    // A 64-bit address takes two neighbouring registers, low word first. If the pointer has just
    // one, a pair is made with zero as the high word: 0x1000 becomes {0x1000, 0}.
    if (S.getNumRegsForValue(Global) == 2) {
      S.setVectorRegHints(GlobalReg, ZGPURI::RegMustVec, 2, 0);
    } else {
      Register Pair = S.createResultRegs(&ZGPU::FullRCRegClass, 2, ZGPURI::RegMustVec);
      S.emit(ZGPU::IMOVrr, Pair).addReg(GlobalReg).addImm(0);
      S.emit(ZGPU::IMOVri, Pair + 1).addImm(0).addImm(0);
      GlobalReg = Pair;
    }
  }

  InstrBuilder MIB = S.emit((ToLocal ? GlobalToLocal : LocalToGlobal)[S.Is64Bit].get(VT));
  MIB.addReg(DstReg);
  // The high word directly follows the low word of the global pointer: behind the destination
  // here, behind the source in the test below. The local address remains a single register in both
  // directions.
  if (S.Is64Bit && !ToLocal)
    MIB.addReg(DstReg + 1);
  MIB.addImm(0).addReg(SrcReg);
  if (S.Is64Bit && ToLocal)
    MIB.addReg(SrcReg + 1);
  MIB.addImm(0).addImm(uint32_t(Count->getZExtValue())).addImm(0);
  return true;
}

//===----------------------------------------------------------------------===//
// The dispatch
//===----------------------------------------------------------------------===//

/// Notes that the function uses something. The flag has no value.
static void raise(ZGPUFastISel &S, FunctionAttribute Flag) {
  S.ZTM.Functions.setFunctionAttribute(S.FuncInfo.Fn, Flag, 0);
}

static bool lowerIntrinsic(ZGPUFastISel &S, const CallInst &Call, unsigned ID, bool Saturate,
                           bool Converted) {
  // Whole families of intrinsics are recognised by a predicate instead of being listed, so they
  // are handled ahead of the switch.
  if (Intrinsic::isCombineIntrinsic(ID))
    return ZGPUHandleCombine(S, Call);
  // A map that only combines read needs no code: they ask for the registers of its elements.
  if (Intrinsic::isCreateMapIntrinsic(ID))
    return !useCountDiffers(S, Call, /*CountAll=*/false) || ZGPUHandleCreateMap(S, Call);

  switch (ID) {
// For routines that can fail: their own result is the answer. The routine is pasted as an
// expression, so it can use the parameters of this function, such as Saturate and Converted.
#define ANSWERED(Name, Routine)                                                                    \
  case Intrinsic::Name:                                                                            \
    return Routine;
// For routines whose result doesn't matter: the answer is true. Lowering.def is included inside
// the switch, so an intrinsic listed there can't have a case below as well; the duplicate wouldn't
// compile.
#define SELECTED(Name, Routine)                                                                    \
  case Intrinsic::Name:                                                                            \
    Routine;                                                                                       \
    return true;
#include "Backend/Selection/Intrinsics/Lowering.def"

  // These say something to passes before selection, or nothing at all.
  case Intrinsic::assume:
  case Intrinsic::dbg_label:
  case Intrinsic::donothing:
  case Intrinsic::experimental_noalias_scope_decl:
  case Intrinsic::lifetime_end:
  case Intrinsic::lifetime_start:
  case Intrinsic::opencl_kernel_argument_samplert_fake_use:
  case Intrinsic::opencl_kernel_argument_type_hint:
  case Intrinsic::prefetch:
  case Intrinsic::trap:
  case Intrinsic::zgpu_get_offset:
  case Intrinsic::zgpu_straystk:
  case Intrinsic::zgpu_ttu_use:
  case Intrinsic::zgpu_vm_trap:
    // True without an instruction tells the caller that the call is dealt with.
    return true;

  case Intrinsic::infinite_loop:
    // No instruction is emitted for this one; the fact is left where code outside selection can
    // read it.
    S.ZTM.Facts.HasInfiniteLoop = true;
    return true;
  case Intrinsic::zgpu_resetAllGPRs:
    // emitMarker returns nothing, so the comma operator supplies the answer. The markers below do
    // the same.
    return emitMarker(S, ZGPU::RESETGPR), true;
  case Intrinsic::zgpu_unroll_begin:
    return emitMarker(S, ZGPU::UNROLL_BEGIN), true;
  case Intrinsic::zgpu_unroll_end:
    return emitMarker(S, ZGPU::UNROLL_END), true;
  case Intrinsic::zgpu_unroll_fence:
    return emitMarker(S, ZGPU::UNROLL_FENCE), true;
  case Intrinsic::zgpu_dumpallgprs:
    return lowerDumpAllGPRs(S, Call);
  case Intrinsic::zgpu_get_subgroup_size:
    return lowerGetSubgroupSize(S, Call);

  case Intrinsic::dbg_declare:
  case Intrinsic::dbg_value:
    return lowerDebugValue(S, cast<DbgVariableIntrinsic>(Call));
  case Intrinsic::memcpy:
  case Intrinsic::memmove:
  case Intrinsic::memset:
    return lowerMemoryIntrinsic(S, cast<MemIntrinsic>(Call));
  case Intrinsic::zgpu_g2l:
  case Intrinsic::zgpu_l2g:
    return lowerGlobalLocalCopy(S, Call);

  case Intrinsic::zgpu_ibfe:
  case Intrinsic::zgpu_ubfe:
    assert(false && "Unexpected, BFE intrinsics must be lowered before ISel");
  case Intrinsic::zgpu_image_query:
  case Intrinsic::zgpu_opencl_image_load:
    assert(0 && "LowerHighLevelIntrinsicsPass should replace this intrinsic");
  case Intrinsic::zgpu_ldx_add_stx:
    assert(false && "ZGPUHandleAtomicFetchOpIntrinsic(I) should be handled by CL builtins now");
  case Intrinsic::zgpu_ldx_compare_exchange_strong_stx:
  case Intrinsic::zgpu_ldx_compare_exchange_weak_stx:
    assert(false && "ZGPUHandleAtomicCmpExchgIntrinsic(I) should be handled by CL builtins now");
  default:
    assert(0 && "Unknown intrinsic in ZGPUFastISel::ZGPUSelectIntrinsic");
  }
}

bool ZGPUSelectIntrinsic(ZGPUFastISel &S, const Instruction &I, bool Saturate, bool Converted) {
  const unsigned ID = getIntrinsicID(&I);
  // An ID of 0 means that the instruction calls no intrinsic. The answer is then false before the
  // cast is reached, which holds for calls only.
  return ID && lowerIntrinsic(S, cast<CallInst>(I), ID, Saturate, Converted);
}

} // namespace zgpu
