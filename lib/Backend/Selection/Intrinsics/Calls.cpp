//===- Calls.cpp - Calls of functions -------------------------------------===//
//
// Most functions were inlined long before. What is left goes through registers, and
// through the stack when those run out:
//
//   stores at SP + offset | moves into registers | ADJCALLSTACKDOWN, CALL, ADJCALLSTACKUP
//
// Intrinsics and inline assembly are handed on.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUISelLowering.h"
#include "Foundation/Intrinsics.h"
#include "llvm/CodeGen/CallingConvLower.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

namespace {

/// One register of an argument.
struct ArgumentPiece {
  Register Reg;
  const Value *V; ///< the part of a constant that this register holds, or the whole argument
};

/// What goes to the callee, a piece for each register.
struct CallArguments {
  SmallVector<ArgumentPiece, 16> Pieces;
  SmallVector<MVT, 16> Types;
  SmallVector<ISD::ArgFlagsTy, 16> Flags;
};

} // namespace

/// Component C of a constant that takes Count registers.
static const Value *getArgumentPart(const Value *V, unsigned C, unsigned Count) {
  if (auto *Int = dyn_cast<ConstantInt>(V); Int && Int->getBitWidth() == 64)
    return ConstantInt::get(Type::getInt32Ty(V->getContext()),
                            uint32_t(Int->getZExtValue() >> (32 * C)));
  auto *Vector = dyn_cast<FixedVectorType>(V->getType());
  if (!Vector || !isa<Constant>(V))
    return V;
  const unsigned PerElement = Count / Vector->getNumElements();
  return getArgumentPart(cast<Constant>(V)->getAggregateElement(C / PerElement), C % PerElement,
                         PerElement);
}

/// Moves an argument into the register where the callee expects it.
static void passInRegister(ZGPUFastISel &S, const ArgumentPiece &Arg, MVT VT, Register To,
                           bool Saturate) {
  if (VT == MVT::i8 || VT == MVT::i1) {
    Register Reg = Arg.Reg;
    S.moveToGPR(Reg, VT);
    S.buildInstr(ZGPU::HANDri, To, Reg, Source::imm(255), 1 | uint64_t(Saturate) << 11);
  } else if (auto *Int = dyn_cast<ConstantInt>(Arg.V)) {
    S.emit(VT == MVT::i32 ? ZGPU::IMOVri : ZGPU::HIMOVri, To).addImm(Int->getSExtValue()).addImm(0);
  } else if (auto *FP = dyn_cast<ConstantFP>(Arg.V)) {
    S.emit(VT == MVT::f32 ? ZGPU::FMOVri : ZGPU::HFMOVri, To).addFPImm(FP).addImm(0);
  } else {
    S.emitCopy(To, Arg.Reg);
  }
}

/// What the frame of a callee wants where it begins, which is the end of its caller's. Callees are
/// compiled first. LLVM computes addresses with `or` where it knows that low bits are 0.
static Align getFrameAlign(const ZGPUTargetMachine &TM, const Function &Callee) {
  const MachineFunction *MF = TM.getMachineFunction(Callee);
  return std::max(Align(4), MF ? MF->getFrameInfo().getMaxAlign() : Align());
}

static bool collectArguments(ZGPUFastISel &S, const CallInst &Call, CallArguments &Arguments) {
  for (unsigned A = 0; A != Call.arg_size(); ++A) {
    const Value *V = Call.getArgOperand(A);
    Register Reg = S.getRegForValue(V);
    if (!Reg || Call.paramHasAttr(A, Attribute::InReg) || Call.paramHasAttr(A, Attribute::Nest))
      return false;
    ISD::ArgFlagsTy ArgFlags;
    if (Call.paramHasAttr(A, Attribute::SExt))
      ArgFlags.setSExt();
    if (Call.paramHasAttr(A, Attribute::ZExt))
      ArgFlags.setZExt();
    ArgFlags.setOrigAlign(S.DL.getABITypeAlign(V->getType()));
    for (unsigned C = 0, E = S.getNumRegsForValue(V); C != E; ++C) {
      Arguments.Pieces.push_back({Reg + C, getArgumentPart(V, C, E)});
      Arguments.Types.push_back(getRegComponentVT(S.getLegalVT(V->getType())).getSimpleVT());
      Arguments.Flags.push_back(ArgFlags);
    }
  }
  return true;
}

/// Puts the arguments where the callee looks for them. Returns what they take of the stack, or
/// nothing when that can't be selected.
static Optional<int> passArguments(ZGPUFastISel &S, const CallInst &Call, const Function &Fn,
                                   CallArguments &Arguments, bool Saturate,
                                   SmallVectorImpl<Register> &UsedRegs) {
  SmallVector<CCValAssign, 16> Locations;
  CCState State(Call.getCallingConv(), /*IsVarArg=*/false, *S.MF, Locations, S.Context);
  State.AnalyzeCallOperands(Arguments.Types, Arguments.Flags,
                            ZGPUTargetLowering::CCAssignFnForArguments(S.ZTM));
  const Align FrameAlign = getFrameAlign(S.ZTM, Fn);
  S.MF->getFrameInfo().ensureMaxAlignment(FrameAlign);
  const int StackSize = alignTo(State.getNextStackOffset(), FrameAlign);
  for (const CCValAssign &Location : Locations) {
    assert(Location.getLocInfo() == CCValAssign::Full && "Unknown loc info!");
    const ArgumentPiece &Arg = Arguments.Pieces[Location.getValNo()];
    MVT VT = Location.getLocVT();
    if (Location.isRegLoc()) {
      passInRegister(S, Arg, VT, Location.getLocReg(), Saturate);
      UsedRegs.push_back(Location.getLocReg());
      continue;
    }
    // The stack pointer hasn't moved yet.
    ZGPUAddressMode AM;
    AM.BaseType = ZGPUAddressMode::RegBase;
    AM.BaseReg = ZGPU::HW_SP;
    AM.Disp = Location.getLocMemOffset() + 8 - StackSize;
    Register Reg = Arg.Reg;
    S.moveToGPR(Reg, VT);
    if (!emitStore(S, VT, Reg, AM, /*ClearSourceHints=*/false))
      return None;
  }
  return StackSize;
}

/// The first of the registers in which the result comes back, and how many there are.
static std::pair<Register, unsigned> getResultRegs(ZGPUFastISel &S, const CallInst &Call) {
  if (Call.getType()->isVoidTy())
    return {Register(), 0};
  EVT VT = S.getLegalVT(Call.getType());
  SmallVector<CCValAssign, 4> Locations;
  CCState State(Call.getCallingConv(), /*IsVarArg=*/false, *S.MF, Locations, S.Context);
  State.AnalyzeCallResult(getRegComponentVT(VT).getSimpleVT(),
                          ZGPUTargetLowering::CCAssignFnForReturn(S.ZTM));
  return {Locations.front().getLocReg(), getNumRegComponents(VT)};
}

/// The registers that the callee keeps. Callers note whom they call for that.
static const uint32_t *getKeptRegs(ZGPUFastISel &S, const Function &Fn) {
  if (S.ZTM.getCompileOptions().EnableFunctionCallMode) {
    std::vector<const Function *> &Callees = S.ZTM.Functions.CalleeSets[S.FuncInfo.Fn];
    if (!is_contained(Callees, &Fn))
      Callees.push_back(&Fn);
    const std::vector<uint32_t> &Recorded = S.ZTM.Functions.RegUsageMasks[&Fn];
    if (!Recorded.empty())
      return Recorded.data();
  }
  return S.TRI.getReturnRegList(Fn, S.ZTM);
}

bool ZGPUSelectCall(ZGPUFastISel &S, const Instruction &I, bool Saturate, bool Converted) {
  const CallInst &Call = cast<CallInst>(I);
  if (ZGPUSelectInlineAsm(S, Call))
    return true;
  if (getIntrinsicID(&I))
    return ZGPUSelectIntrinsic(S, I, Saturate, Converted);

  const Value *Callee = Call.getCalledOperand();
  if (isa<BitCastInst>(Callee))
    return ZGPUHandleAddressCalc(S, Call);
  auto *Fn = dyn_cast<Function>(Callee->stripPointerCasts());
  assert((Fn || !isa<ConstantExpr>(Callee)) && "Indirect calls are not supported");
  CallArguments Arguments;
  if (!Fn || !collectArguments(S, Call, Arguments))
    return false;
  SmallVector<Register, 8> UsedRegs;
  Optional<int> StackSize = passArguments(S, Call, *Fn, Arguments, Saturate, UsedRegs);
  if (!StackSize)
    return false;

  auto [FirstResult, NumResults] = getResultRegs(S, Call);
  if (*StackSize)
    S.emit(ZGPU::ADJCALLSTACKDOWN).addImm(*StackSize).addImm(0);
  InstrBuilder MIB = S.emit(ZGPU::CALL).addGlobalAddress(Fn);
  for (unsigned C = 0; C != NumResults; ++C)
    MIB.addReg(FirstResult + C, RegState::Define);
  for (Register Reg : UsedRegs)
    MIB.addReg(Reg);
  MIB.addRegMask(getKeptRegs(S, *Fn)).addImm(0);
  if (*StackSize)
    S.emit(ZGPU::ADJCALLSTACKUP).addImm(*StackSize).addImm(0);

  if (!NumResults)
    return true;
  Register Result = S.getRegForValue(&Call);
  for (unsigned C = 0; C != NumResults; ++C)
    S.emitCopy(Result + C, FirstResult + C);
  return Result.isValid();
}

} // namespace zgpu
